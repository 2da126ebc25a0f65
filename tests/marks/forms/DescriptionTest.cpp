#include "marks/forms/description/Description.h"

#include "support/Files.h"
#include "support/Forms.h"

#include <gtest/gtest.h>

using namespace omr;

namespace
{
// The result, the numbers, the points and the sizes of the areas.
std::string Parsed(int (*pfnParse)(const char *, Description &), const std::string &text)
{
    const TestFolder folder;
    WriteFile(folder.File("form.json"), text);
    Description d;
    std::ostringstream out;
    out << pfnParse(folder.File("form.json").c_str(), d) << ": " << d.size.nWidth << 'x' << d.size.nHeight << " pick "
        << d.nPickNumber;
    for (const OMRPoint point : d.points)
        out << ' ' << point.x << ',' << point.y;
    for (const OMRTemplateArea &area : d.areas)
        out << " [" << area.llWidth << 'x' << area.llHeight << ']';
    return out.str();
}

std::string Times(int nTimes, const std::string &text)
{
    return nTimes > 0 ? text + Times(nTimes - 1, text) : "";
}
} // namespace

TEST(FormFiles, ATemplateIsSearchedLineByLine)
{
    const std::string point = R"({"x":"1","y":"-2"},)"
                              "\n",
                      oneMark = "mark\npos\":\n]\n";
    const std::pair<std::string, const char *> CASES[] = {
        {"", "0: 0x0 pick 0"},
        {FormFile().Text(), "0: 400x500 pick 0 40,40 360,40 40,460 360,460 40,200 40,300 200,40 [121x121]"},
        {"full size\r\nwidth\": \"7\"\r\nheight\":\"8\r\n],", "0: 0x-1 pick 0"},
        {"full size\nwidth\":\"99999999999999999999999\"\n],\nheight\":\"8\"", "0: 2147483647x0 pick 0"},
        {"pick point\nnumber\":\"5\"\nnumber\":\"3\"\nnumber\":\"7\"\n],", "0: 0x0 pick 3"},
        {"sort\n" + point + "]\n" + oneMark, "0: 0x0 pick 0"},
        {oneMark + "sort\n{\"x\":\"1\"}\nno entry\n" + Times(9, point), "0: 0x0 pick 0 0,0 1,-2 1,-2 1,-2 1,-2"},
        {"image data\nfull size\nwidth\":\"7\"\n],", "0: 0x0 pick 0"},
        {Times(25, "          ") + "full size\nwidth\":\"7\"\n],", "0: 0x0 pick 0"},
        {"template size:\"2\"\ntemplate\":\n" + Times(3, "{\"startX\":\"5\"}\n"), "0: 0x0 pick 0 [1x1] [1x1]"},
        {"template size:\"200000000\"\ntemplate\":\n]", "-4001: 0x0 pick 0"},
    };
    for (const auto &[text, szExpected] : CASES)
        EXPECT_EQ(Parsed(OMRParseTemplateJson, text), szExpected) << text;
}

TEST(FormFiles, ARangeFileIsSearchedAsOneText)
{
    const std::string point = R"({"x": "1", "y": "2"})", twoMarks = "mark [{range [{pos}]},{range [{pos}]}] sort ";
    const std::pair<std::string, const char *> CASES[] = {
        {FormFile().Text(), "0: 400x500 pick 0 40,40 360,40 40,460 360,460 40,200 40,300 200,40"},
        {R"(full size "height": "8", "width": " +7")", "0: 7x0 pick 0"},
        {R"(pick point {x0":,number":"5"},{x0":,number":"3"} ,{x0":,number":"1"})", "0: 0x0 pick 3"},
        {R"(pick point {number":"5"} full size width":"7")", "-1: 7x0 pick 0"},
        {twoMarks + Times(9, point + ',') + point, "0: 0x0 pick 0 1,2 1,2 1,2 1,2 1,2 1,2"},
        {twoMarks + R"({"x":"1","y":"2)", "-1: 0x0 pick 0"},
        {"sort " + point, "0: 0x0 pick 0"},
    };
    for (const auto &[text, szExpected] : CASES)
        EXPECT_EQ(Parsed(OMRParseRangeJson, text), szExpected) << text;
}

TEST(FormFiles, AFolderGivesThoseThatEndInJsonByTheirNames)
{
    const TestFolder folder;
    OMRTemplateTable table;
    const auto load = [&](const std::string &path) { return OMRCheckAndLoadJson(path.c_str(), table); };
    EXPECT_EQ(load(folder.Path()), ERR_ENGINE);
    EXPECT_EQ(load(folder.File("FORMS.JSON")), ERR_ENGINE);
    EXPECT_EQ(load(folder.File("forms.json")), 0);
    for (const char *szName : {"b.JSON", ".json", "c.json.bak"})
        WriteFile(folder.File(szName), "");
    EXPECT_EQ(load(folder.Path()), ERR_LOWMEMORY);
    std::filesystem::create_directory(folder.File("e.json"));
    WriteFile(folder.File("z.json"), FormFile{.nDpi = 200}.Text());
    WriteFile(folder.File("a.json"), FormFile().Text());
    ASSERT_EQ(load(folder.Path()), 0);
    ASSERT_EQ(table.templates.Count(), 2);
    EXPECT_STREQ(table.templates[0].szName, "a.json");
    EXPECT_EQ(table.PointsOf(table.templates[1])[1].x, 720);
}
