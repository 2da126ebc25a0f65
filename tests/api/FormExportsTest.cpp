// The checksums pin the results to the last bit. A second, independent implementation gives the same ones.
#include "support/DebugLog.h"
#include "support/Forms.h"
#include "support/Team.h"

#include <algorithm>
#include <cmath>
#include <gtest/gtest.h>
#include <zlib.h>

namespace
{
// Takes the page by value, so changes to the pixels or the record stay out of the caller's table.
// The status starts at 12345, which shows up in the comparison if the export leaves it unwritten.
Outcome Measure(DrawnPage page, OMRDetectResult *pResult)
{
    Outcome outcome = {0, 12345};
    outcome.lResult = OMRAutoDetection(page.data(), nullptr, &page.ni, pResult, nullptr, &outcome.lStatus);
    return outcome;
}

// Runs OMRCorrection in its constructor and keeps the codes and the corrected page. The form stays
// empty after a failure.
struct Corrected {
    Outcome outcome = {0, 12345};
    DrawnPage form;

    // Takes the scan by reference because the export writes the result's description into its
    // record and may change its pixels, which a test can then compare.
    Corrected(DrawnPage &scan, const std::string &path)
    {
        Result result;
        outcome.lResult = OMRCorrection(scan.data(), &result.pDes, &scan.ni, path.c_str(), &outcome.lStatus);
        // A buffer must come back exactly when the call succeeded.
        EXPECT_EQ(result.pDes == nullptr, outcome.Failed());
        if (result.pDes)
            form = DrawnPage(result.View(scan.ni, FormatOfMode(scan.ni.OutImage.OutMode)));
    }
    // For temporaries. The named parameter is an lvalue, so this delegates to the constructor
    // above, and what the call did to the scan is lost.
    Corrected(DrawnPage &&scan, const std::string &path) : Corrected(scan, path) {}
};

// How far from a point the dark pixels round it have their centre.
double MissOf(const DrawnPage &page, OMRPoint point, int nDpi)
{
    double dx = 0, dy = 0, dDark = 0;
    for (int y = -nDpi / 5; y <= nDpi / 5; ++y)
        for (int x = -nDpi / 5; x <= nDpi / 5; ++x)
            if (page.At(point.x * nDpi / 100 + x, point.y * nDpi / 100 + y).Level() < 128)
                dx += x, dy += y, ++dDark;
    return std::hypot(dx, dy) / dDark;
}

// The missing corners are a set of bits: 2 leaves out the top right mark, 8 the bottom right one,
// and 6 takes away two marks.
DrawnPage TurnedForm(int nDpi, Format format = Format::GRAY, int nMissingCorners = 0)
{
    return ScanOf(DrawnForm(nDpi, format, nMissingCorners), {1.5, 255, 5, 0});
}

class OMRCorrections : public testing::Test
{
  protected:
    // Returns the path, to be used as a single description file. A later call with the same name
    // overwrites the file, so the folder then holds the new text alone.
    std::string Written(const std::string &text, const char *szName = "form.json") const
    {
        WriteFile(folder.File(szName), text);
        return folder.File(szName);
    }

    // Each test gets its own fixture and so its own folder. Its path also serves as the folder of
    // templates to choose from.
    const TestFolder folder;
};
} // namespace

TEST(OMRAutoDetection, FindsMarksLabelsAndBoxes)
{
    // The second page has another pixel layout and padded lines, and it must give the same numbers
    // down to the checksum.
    for (const DrawnPage &page : {DrawnForm(200), DrawnForm(200, Format::XRGB).Padded(7)}) {
        MeasuredForm form;
        ASSERT_EQ(Measure(DrawnPage(page).Fill(700, 700, 31, 21, 0), &form), SUCCESS);
        EXPECT_EQ(+form.lCornerCode, OMRCORNERS_ALL);
        // Stops the test on a wrong count, because the lines below index these arrays and read 8
        // regions and 2 templates from them.
        ASSERT_EQ((std::array<int, 5>{form.lRegionCount, form.lMarkCount, form.lPointCount, form.lLabelCount,
                                      form.lTemplateCount}),
                  (std::array{8, 4, 4, 4, 2}));
        for (int n = 0; n < 4; ++n)
            EXPECT_TRUE(form.pPointInfo[n].x == 2 * FORM_MARKS[n].x && form.pPointInfo[n].y == 2 * FORM_MARKS[n].y);
        // The block drawn above is 31 by 21 at 700, 700. One pixel is lost on each side, which
        // leaves 29 by 19 at 701, 701.
        const OMRMarkInfo label = form.pLabelInfo[3];
        EXPECT_EQ((std::array<int, 4>{label.left, label.top, label.width, label.height}),
                  (std::array{701, 701, 29, 19})); // the margin is a pixel short of what the dilation took
        const OMRRegionInfo box = form.pTemplateInfo[0];
        EXPECT_EQ(box.kind, OMRKIND_BOX);
        EXPECT_NEAR(+box.left, 40, 1);
        EXPECT_NEAR(+box.bottom, 160, 1);
        // The inner checksum is the starting value of the outer one, so this equals one checksum
        // over the regions followed by the templates.
        EXPECT_EQ(crc32(crc32(0, reinterpret_cast<const Bytef *>(form.pRegionInfo), 8 * sizeof box),
                        reinterpret_cast<const Bytef *>(form.pTemplateInfo), 2 * sizeof box),
                  0x0D22573Bu);
    }
}

TEST(OMRAutoDetection, AnswersByModeAndByWhatThePageLacks)
{
    const DrawnPage square = DrawnPage(300, 300, Format::GRAY, 255, 200).Fill(100, 100, 40, 40, 0);
    DrawnPage shortLines = DrawnForm(100, Format::RGB);
    // The record now claims one byte less per line than the drawn page has, so a line no longer
    // holds all its pixels.
    shortLines.ni.InImage.BytesPerLine -= 1;
    // Marks and corner code are compared after failures too. The form whose inside is painted over
    // fails with ERR_LOWMEMORY but still reports 4 marks and all corners.
    const struct {
        DrawnPage page;
        int nMode;
        Outcome outcome;
        int nMarks = 0, nCode = 0;
    } CASES[] = {
        {square, OMRMODE_ALL_MARKS, SUCCESS, 1},
        {square, OMRMODE_LAYOUT, {ERR_NOTSUPPORT}},
        {DrawnPage(300, 300), OMRMODE_ALL_MARKS, {ERR_NOTSUPPORT}},
        {DrawnForm(200), 2, NO_MEMORY},
        {DrawnForm(200, Format::GRAY, 8), OMRMODE_LAYOUT, SUCCESS, 3, OMRCORNERS_NOT_BOTTOMRIGHT},
        {DrawnForm(200, Format::GRAY, 6), OMRMODE_LAYOUT, {ERR_ENGINE}},
        {DrawnForm(200).Fill(180, 200, 450, 600, 253), OMRMODE_LAYOUT, {ERR_LOWMEMORY}, 4, OMRCORNERS_ALL},
        {shortLines, OMRMODE_LAYOUT, {ERR_NOTSUPPORT, ERR_BADVALUE}},
        {DrawnForm(100, Format::BW), OMRMODE_LAYOUT, BAD_SCAN_MODE},
    };
    for (const auto &c : CASES) {
        MeasuredForm form(c.nMode);
        EXPECT_EQ(Measure(c.page, &form), c.outcome) << &c - CASES;
        EXPECT_EQ(std::pair(+form.lMarkCount, +form.lCornerCode), std::pair(c.nMarks, c.nCode)) << &c - CASES;
        // The region array is there exactly when the call succeeded, even if marks were counted
        // before it failed.
        EXPECT_EQ(form.pRegionInfo == nullptr, c.outcome.Failed());
    }
    EXPECT_EQ(Measure(square, nullptr), NO_RECORD);
}

TEST_F(OMRCorrections, BringATurnedFormBackOntoItsDescription)
{
    const std::string rangeFile = Written(FormFile{.nDpi = 200}.Text());
    // The first path names a description file, the others the folder that holds it. The
    // description is made for 200 dpi, and the last scan has 150.
    const struct {
        std::string path;
        int nDpi;
        Format format;
        uLong ulChecksum;
    } CASES[] = {
        {rangeFile, 200, Format::GRAY, 0x7E310BC4},
        {folder.Path(), 200, Format::RGB, 0xACC1B61E},
        {folder.Path(), 150, Format::GRAY, 0x6BB646E5},
    };
    for (const auto &c : CASES) {
        SCOPED_TRACE(&c - CASES);
        const DrawnPage turned = TurnedForm(c.nDpi, c.format);
        // The same picture with padded lines, and with a fourth byte per pixel where it is in
        // colour. Neither may change the result.
        DrawnPage scan = turned, other = turned.As(c.format == Format::RGB ? Format::XRGB : c.format).Padded(5);
        const auto [outcome, form] = Corrected(scan, c.path);
        ASSERT_EQ(outcome, SUCCESS);
        // The size follows the resolution of the scan, not that of the description: 800 by 1000 at
        // 200 dpi, 600 by 750 at 150.
        ASSERT_EQ(std::pair(form.Width(), form.Height()), std::pair(4 * c.nDpi, 5 * c.nDpi));
        for (const OMRPoint mark : FORM_MARKS)
            EXPECT_LT(MissOf(form, mark, c.nDpi), 3);
        EXPECT_LT(MissOf(form, FORM_DOT, c.nDpi), 3);
        EXPECT_EQ(crc32(0, form.data(), uInt(form.pixels.size())), c.ulChecksum);
        // With a description file the source stays as it was. With a folder the call changes the
        // caller's pixels, so a scan needed later has to be copied first.
        EXPECT_EQ(scan.pixels == turned.pixels, c.path == rangeFile);

        // Comes after the first call, so that the second runs with a team of one and has to match
        // it bit for bit.
        const OnTeam team(1);
        EXPECT_TRUE(Corrected(other, c.path).form.pixels == form.pixels);
        // The source must also end up changed in the same way, once the padding and the extra byte
        // are taken off.
        EXPECT_TRUE(other.As(c.format).pixels == scan.pixels);
    }
}

// Each template has a width of its own, so the width of the result tells which one was chosen.
TEST_F(OMRCorrections, TakeTheFirstOfTheTemplatesThatFitBest)
{
    Written(FormFile{.size = {410, 500}, .nBoxFrom = 70}.Text(), "a.json");
    Written(FormFile{.size = {420, 500}, .nMode = OMRCORNERS_NOT_TOPRIGHT}.Text(), "b.json");
    Written("\"template mode\":\"101\"", "c.json");
    // None fits yet: the first has its box elsewhere, the second expects a missing corner and the
    // third is broken.
    EXPECT_EQ(Corrected(TurnedForm(100), folder.Path()).outcome, (Outcome{ERR_NOTSUPPORT}));
    // Written before d.json although it sorts after it. Both fit equally well, so d.json must win
    // by its name and not by its age.
    Written(FormFile{.size = {440, 500}}.Text(), "e.json");
    Written(FormFile{.size = {430, 500}}.Text(), "d.json");
    const DebugLog log(LOG_API);
    EXPECT_EQ(Corrected(TurnedForm(100), folder.Path()).form.Width(), 430);
    // The index counts from 0 in order of name, and the broken c.json keeps its place, so d.json
    // is 3.
    EXPECT_NE(log.Text("Template.log").find("final detection index 3, d.json"), std::string::npos);
    // Without the top right mark the template made for that case wins, although it lost to d.json
    // on the full form.
    EXPECT_EQ(Corrected(TurnedForm(100, Format::GRAY, 2), folder.Path()).form.Width(), 420);
    EXPECT_EQ(Corrected(TurnedForm(100, Format::GRAY, 6), folder.Path()).outcome, (Outcome{ERR_ENGINE}));
}

TEST_F(OMRCorrections, GiveACodeForABrokenDescription)
{
    constexpr Outcome NO_FRAME = {ERR_NOTSUPPORT, SS_NOTHINGFOUND};
    const std::string sound = FormFile().Text();
    const std::vector<OMRPoint> threePoints(FORM_MARKS, FORM_MARKS + 3), coinciding(4, FORM_MARKS[0]);
    // Replaces the first occurrence in the sound text. If the old text is not found, replace
    // throws, so a changed file format cannot turn a case into a test of the sound form.
    const auto with = [&](const std::string &old, const std::string &text) {
        return std::string(sound).replace(sound.find(old), old.size(), text);
    };
    // The two ways of giving a description can answer differently. A text cut off in the middle
    // gives -1 as a file but ERR_NOTSUPPORT in a folder, and a 0 in place of the first 100 passes
    // as a file but finds no frame in a folder.
    const struct {
        std::string text;
        Outcome asRangeFile, inFolder;
    } CASES[] = {
        {"", NO_FRAME, {ERR_NOTSUPPORT}},
        {sound.substr(0, sound.find("460")), {-1}, {ERR_NOTSUPPORT}},
        {FormFile{.points = threePoints}.Text(), NO_FRAME, NO_FRAME},
        {FormFile{.points = coinciding}.Text(), NO_FRAME, NO_FRAME},
        {with("\"400\"", "\"-400\""), NO_MEMORY, NO_MEMORY},
        {with("\"400\"", "\"2000000000\""), NO_MEMORY, NO_MEMORY},
        {with("\"100\"", "\"0\""), SUCCESS, NO_FRAME},
        {with("number\":\"0", "number\":\"5000"), {ERR_NOTSUPPORT}, {ERR_NOTSUPPORT}},
        {with("\"360\"", "\"2000000000\""), SUCCESS, SUCCESS},
    };
    for (const auto &c : CASES) {
        // Has to come before the folder check, since it writes the file that the folder check then
        // finds.
        EXPECT_EQ(Corrected(DrawnForm(100), Written(c.text)).outcome, c.asRangeFile) << &c - CASES;
        EXPECT_EQ(Corrected(DrawnForm(100), folder.Path()).outcome, c.inFolder) << &c - CASES;
    }
    // Both paths lead to nothing, but the one ending in .json is answered as a missing template
    // and the other with ERR_ENGINE.
    EXPECT_EQ(Corrected(DrawnForm(100), folder.File("none.json")).outcome,
              (Outcome{ERR_LOADLIBRARY, SS_OMRTEMPLATEFAILED}));
    EXPECT_EQ(Corrected(DrawnForm(100), folder.File("none")).outcome, (Outcome{ERR_ENGINE}));
}

TEST_F(OMRCorrections, RefuseMarksThatFrameNothing)
{
    const std::string path = Written(FormFile().Text());
    DrawnPage page(400, 500, Format::GRAY, 255, 100);
    // Fill draws on the page itself, so the marks add up from one to five. They all lie in one
    // row, and even four or more of them enclose no area.
    for (int x = 30; x < 400; x += 80) {
        EXPECT_EQ(Corrected(page.Fill(x, 30, 20, 20, 0), path).outcome, (Outcome{ERR_NOTSUPPORT}));
    }
}

TEST_F(OMRCorrections, RefuseAPageWhoseOtherMarksLieElsewhere)
{
    // Adds five described points at heights 150 to 350 that the drawn page does not show. The
    // sound page must still be accepted with them.
    std::vector<OMRPoint> withAnswers = FormFile{}.points; // none of them filled in
    for (int y = 150; y <= 350; y += 50)
        withAnswers.push_back({250, y});
    DrawnPage upsideDown = DrawnForm(100);
    // A gray pixel is one byte, so reversing the bytes turns the page by half a turn. In colour it
    // would also swap the channels.
    std::ranges::reverse(upsideDown.pixels);
    const struct {
        const char *szName;
        DrawnPage page;
        Outcome outcome;
    } CASES[] = {
        {"as described", DrawnForm(100), SUCCESS},
        {"a corner mark torn off", DrawnForm(100, Format::GRAY, 1), {ERR_NOTSUPPORT}},
        {"upside down", upsideDown, {ERR_NOTSUPPORT}},
    };
    // Each case runs against both descriptions, on a copy of its page, because the table is
    // constant and the export writes to the record.
    for (const FormFile &file : {FormFile{}, FormFile{.points = withAnswers}})
        for (const auto &c : CASES)
            EXPECT_EQ(Corrected(DrawnPage(c.page), Written(file.Text())).outcome, c.outcome) << c.szName;
}
