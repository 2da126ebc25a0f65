// A range file is searched as one text: each block from the first place where its name stands, and a list goes on while
// a comma follows right after the brace that closes an entry.
#include "marks/forms/description/Description.h"
#include "marks/forms/description/Text.h"

#include <optional>

namespace omr
{
namespace
{
// A search that fails leaves the cursor where it was.
struct Cursor {
    std::string_view rest;

    bool Pass(std::string_view key)
    {
        const std::size_t nKey = rest.find(key);
        if (nKey != NOWHERE)
            rest.remove_prefix(nKey + key.size());
        return nKey != NOWHERE;
    }

    // Between the next two quotes after the key, and after so many more characters.
    std::optional<int> ValueOf(std::string_view key, std::size_t nSkipped = 0)
    {
        Cursor ahead = *this;
        if (!ahead.Pass(key))
            return std::nullopt;
        ahead.rest.remove_prefix(std::min(nSkipped, ahead.rest.size()));
        if (!ahead.Pass("\""))
            return std::nullopt;
        const int nValue = ReadNumber(ahead.rest);
        if (!ahead.Pass("\""))
            return std::nullopt;
        *this = ahead;
        return nValue;
    }

    bool EntryFollows() { return Pass("}") && rest.starts_with(','); }
};

bool ReadPickNumber(Cursor cursor, int &nPickNumber)
{
    for (bool bMore = cursor.Pass("pick point"); bMore; bMore = cursor.EntryFollows()) {
        const std::optional<int> number = cursor.Pass("x0\":") ? cursor.ValueOf("number\":") : std::nullopt;
        if (!number)
            return false;
        nPickNumber = LowerPickNumber(nPickNumber, *number);
    }
    return true;
}

void ReadFullSize(Cursor cursor, FormValues &values)
{
    if (!cursor.Pass("full size"))
        return;
    values.size.nWidth = cursor.ValueOf("width\":").value_or(values.size.nWidth);
    values.size.nHeight = cursor.ValueOf("height\":").value_or(values.size.nHeight);
    values.nResolution = cursor.ValueOf("resolution\":").value_or(values.nResolution);
}

// Each mark has a list "range" of positions, and it is these that count.
int CountMarks(Cursor cursor)
{
    int nMarks = 0;
    for (bool bMore = cursor.Pass("mark") && cursor.Pass("range"); bMore && cursor.Pass("pos"); ++nMarks)
        bMore = cursor.EntryFollows() || (cursor.EntryFollows() && cursor.Pass("range"));
    return nMarks;
}

int ReadSortPoints(Cursor cursor, int nMarks, List<OMRPoint> &points)
{
    for (bool bMore = nMarks > 0 && cursor.Pass("sort"); bMore; bMore = cursor.EntryFollows()) {
        const std::optional<int> x = cursor.ValueOf("\"x\""), y = cursor.ValueOf("y", 2);
        if (!x || !y)
            return MALFORMED_FILE;
        if (points.Count() < nMarks + CORNERS && !points.Add({*x, *y}))
            return ERR_LOWMEMORY;
    }
    return 0;
}
} // namespace

int OMRParseRangeJson(const char *szPath, Description &description)
{
    List<char> text;
    if (const int nResult = ReadText(szPath, text))
        return nResult;
    const Cursor start{{text.begin(), std::ranges::find(text, '\0')}};
    const bool bSoundPick = ReadPickNumber(start, description.nPickNumber);
    ReadFullSize(start, description);
    return bSoundPick ? ReadSortPoints(start, CountMarks(start), description.points) : MALFORMED_FILE;
}
} // namespace omr
