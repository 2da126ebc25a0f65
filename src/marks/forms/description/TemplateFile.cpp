// A template is read line by line, and a key counts wherever it stands in its line. The line that ends a block is no
// entry of it, but is still searched for the keys that come later in the order of ReadKeys.
#include "marks/forms/Common.h"
#include "marks/forms/description/Description.h"
#include "marks/forms/description/Text.h"

#include <optional>

namespace omr
{
namespace
{
constexpr int MOST_AREAS = UINT32_MAX / (6 * sizeof(std::int32_t)); // that a block could hold, of six numbers each

class Lines
{
  public:
    explicit Lines(const List<char> &text) : m_rest(text.begin(), text.end()) {}

    // A longer line comes in pieces, and a key that is cut in two is not found.
    bool Next()
    {
        constexpr std::size_t LONGEST = 255;
        const std::string_view piece =
            m_rest.substr(0, std::min(m_rest.substr(0, LONGEST).find('\n'), LONGEST - 1) + 1);
        m_rest.remove_prefix(piece.size());
        line = piece.substr(0, piece.find('\0'));
        return !piece.empty();
    }
    bool NextBefore(std::string_view blockEnd) { return Next() && !Has(blockEnd); }
    bool Has(std::string_view key) const { return line.find(key) != NOWHERE; }

    // What stands in the line's braces.
    std::optional<std::string_view> Entry() const
    {
        const std::size_t nOpen = line.find('{'), nClose = line.find('}', nOpen);
        return nClose == NOWHERE ? std::nullopt : std::optional(line.substr(nOpen, nClose - nOpen));
    }

    std::string_view line;

  private:
    std::string_view m_rest;
};

// The value begins two characters after the colon, whatever stands between.
int OMRParseQuotedValue(std::string_view line)
{
    const std::size_t nColon = line.find(':');
    if (nColon == NOWHERE || line.find('"', nColon + 2) == NOWHERE)
        return -1;
    return ReadNumber(line.substr(nColon + 2));
}

std::optional<int> NumberAfter(std::string_view entry, std::string_view key)
{
    const std::size_t nKey = entry.find(key);
    return nKey == NOWHERE ? std::nullopt : std::optional(ReadNumber(entry.substr(nKey + key.size())));
}

OMRPoint OMRParseSortPoint(std::string_view entry)
{
    const std::optional<int> x = NumberAfter(entry, R"("x":")"), y = NumberAfter(entry, R"("y":")");
    return x && y ? OMRPoint{*x, *y} : OMRPoint{};
}

OMRTemplateArea OMRParseTemplateArea(std::string_view entry)
{
    const std::optional<int> x0 = NumberAfter(entry, R"("startX":")"), y0 = NumberAfter(entry, R"("startY":")");
    const std::optional<int> x1 = NumberAfter(entry, R"("endX":")"), y1 = NumberAfter(entry, R"("endY":")");
    if (!x0 || !y0 || !x1 || !y1)
        return {0, 0, 0, 0, 1, 1};
    return {*x0, *y0, *x1, *y1, std::int64_t(*x1) - *x0 + 1, std::int64_t(*y1) - *y0 + 1};
}

// Entries beyond the room are ignored. False when there is no memory.
template <class T> bool ReadList(Lines &lines, std::int64_t llRoom, T (*pfnParse)(std::string_view), List<T> &list)
{
    list.Clear();
    while (lines.NextBefore("]"))
        if (const std::optional<std::string_view> entry = lines.Entry(); entry && list.Count() < llRoom)
            if (!list.Add(pfnParse(*entry)))
                return false;
    return true;
}

void ReadValue(const Lines &lines, std::string_view key, int &nValue)
{
    if (lines.Has(key))
        nValue = OMRParseQuotedValue(lines.line);
}

bool ReadKeys(Lines &lines, std::int64_t &llMarks, Description &description)
{
    if (lines.Has("pick point"))
        while (lines.NextBefore("],"))
            if (lines.Has("number\":"))
                description.nPickNumber = LowerPickNumber(description.nPickNumber, OMRParseQuotedValue(lines.line));
    if (lines.Has("full size"))
        while (lines.NextBefore("],")) {
            ReadValue(lines, "width\":", description.size.nWidth);
            ReadValue(lines, "height\":", description.size.nHeight);
            ReadValue(lines, "resolution\":", description.nResolution);
        }
    if (lines.Has("mark"))
        for (llMarks = 0; lines.NextBefore("]");)
            llMarks += lines.Has("pos\":");
    if (lines.Has("sort") && llMarks > 0) {
        llMarks += CORNERS;
        if (!ReadList(lines, llMarks, OMRParseSortPoint, description.points))
            return false;
    }
    ReadValue(lines, "template size", description.nAreaCount);
    ReadValue(lines, "template mode", description.nMode);
    if (lines.Has("template\":") && description.nAreaCount > 0)
        return description.nAreaCount <= MOST_AREAS &&
               ReadList(lines, description.nAreaCount, OMRParseTemplateArea, description.areas);
    return true;
}
} // namespace

int OMRParseTemplateJson(const char *szPath, Description &description)
{
    List<char> text;
    if (const int nResult = ReadText(szPath, text))
        return nResult;
    std::int64_t llMarks = 0;
    for (Lines lines(text); lines.NextBefore("image data");)
        if (!ReadKeys(lines, llMarks, description)) {
            QM_LOG(TIMED, "allocate fail.\n");
            return ERR_LOWMEMORY;
        }
    return 0;
}
} // namespace omr
