// A result is three blocks: the entries, their texts, and the parts of the name. They hang on the call until the
// caller's record has been written, so a fault leaves no address of a freed block in it.
#include "mrz/fields/MRDResult.h"

#include "mrz/fields/MRDChecks.h"

namespace mrz
{
namespace
{
struct Name {
    Readings parts[LONGEST_LINE / 2];
    int nParts = 0;
};

// Nothing tests a name, so a part has as many readings as its candidates give; beyond reason, only its best.
bool AddNamePart(Positions part, Name &name)
{
    Readings &readings = name.parts[name.nParts++];
    readings.nLength = int(part.size());
    return CountCombinations(part) > MOST_LISTED ? AddBestReading(part, readings)
                                                 : MRDCombineCandidates(part, readings);
}

// A position that was not read neither begins a part nor ends one.
bool SplitName(Positions positions, Name &name)
{
    const auto isLetter = [](char chChar) { return chChar != FILLER && chChar != UNREAD; };
    for (auto end = positions.begin();;) {
        const auto begin = std::ranges::find_if(end, positions.end(), isLetter, &MRDCharCandidates::chChar);
        if (begin == positions.end())
            return true;
        end = std::ranges::find(begin, positions.end(), FILLER, &MRDCharCandidates::chChar);
        if (!AddNamePart({begin, end}, name))
            return false;
    }
}

// Calls visit(field, readings) in the order of the result, for a name with each of its parts.
template <class Visit> void ForReadings(const MRDWorkRecord &work, const Name &name, Visit visit)
{
    for (const Field &field : work.form.fields) {
        if (field.test != Test::NAME)
            visit(field, work.ResultOf(field).readings);
        else
            for (const Readings &part : std::span(name.parts, name.nParts))
                visit(field, part);
    }
}

struct Blocks {
    Buffer<char> text;
    Buffer<MRDResultEntry> entries;
    Buffer<MRDNamePartRef> nameParts;
};

Blocks MakeBlocks(const MRDWorkRecord &work, const Name &name)
{
    std::uint64_t unEntries = 0, unCharacters = 0;
    ForReadings(work, name, [&](const Field &, const Readings &readings) {
        unEntries += readings.Count();
        unCharacters += readings.characters.Count();
    });
    if (unEntries == 0)
        return {};
    return {MakeBuffer<char>(unCharacters + unEntries, ZERO_FILLED), MakeBuffer<MRDResultEntry>(unEntries),
            name.nParts > 0 ? MakeBuffer<MRDNamePartRef>(name.nParts) : nullptr};
}

void Fill(const MRDWorkRecord &work, const Name &name, const Blocks &blocks, MRDResultRecord &record)
{
    char *pText = record.pTextPool = blocks.text.get();
    MRDResultEntry *pEntry = record.pEntry = blocks.entries.get();
    record.pNamePart = record.pNamePartBuf = blocks.nameParts.get();
    ForReadings(work, name, [&](const Field &field, const Readings &readings) {
        if (field.test == Test::NAME)
            blocks.nameParts[record.nNamePartCount++] = {std::uint32_t(readings.Count()), pEntry};
        else if (readings.Count() > 0)
            record.List[field.nList] = {readings.Count(), pEntry};
        for (int i = 0; i < readings.Count(); ++i) {
            *pEntry++ = {field.unCode, std::uint32_t(readings.nLength), pText};
            pText = std::ranges::copy(readings[i], pText).out + 1;
        }
    });
}
} // namespace

int MRDInfoTransform(const MRDWorkRecord &work, MRDResultRecord &result)
{
    result.nForm = work.form.unCode;
    Name name;
    if (!SplitName(work.PositionsOf(*std::ranges::find(work.form.fields, Test::NAME, &Field::test)), name))
        return ERR_LOWMEMORY;
    Blocks blocks = MakeBlocks(work, name);
    if (!blocks.text || !blocks.entries || (name.nParts > 0 && !blocks.nameParts))
        return ERR_LOWMEMORY;
    MRDResultRecord record = result;
    Fill(work, name, blocks, record);
    result = record;
    blocks.text.release();
    blocks.entries.release();
    blocks.nameParts.release();
    return 0;
}
} // namespace mrz
