// The best characters of a field stand when they pass its test. Otherwise all ways to pick one candidate at each
// position are tried, and the caller gets those that pass. A check digit lets a tenth of all wrong readings through,
// and cannot tell characters apart whose values differ by ten, such as "3" and "D".
#include "mrz/fields/MRDChecks.h"

#include "mrz/fields/MRDComposite.h"
#include "mrz/fields/MRDCountries.h"

namespace mrz
{
namespace
{
// Stops at the first visit that answers false and is then false itself, so a visitor can end the
// walk on a match as well as on a failure.
template <class Visit> bool AllCountries(Visit visit)
{
    for (std::size_t i = 0; i < MRDCountryCodeTable.size(); i += COUNTRY_STEP)
        if (!visit(&MRDCountryCodeTable[i]))
            return false;
    return true;
}

bool CanSpell(Positions positions, const char *pText)
{
    return std::ranges::all_of(positions, [&](const MRDCharCandidates &position) {
        return std::ranges::count(position.Candidates(), *pText++) > 0;
    });
}

// Sums each character's value times the weights 7, 3, 1 in turn. "850312" gives 56 + 15 + 0 + 21 +
// 3 + 2 = 97, so its digit must be 7. An unread character would count -1 and could make a wrong
// sum agree, so it fails the field at once.
bool PassesCheckDigit(Positions positions, const MRDCharCandidates &digit)
{
    int nSum = 0;
    for (int i = 0; i < std::ssize(positions); ++i) {
        if (positions[i].chChar == UNREAD)
            return false;
        nSum += ValueOf(positions[i].chChar) * WeightOf(i);
    }
    return digit.bSure && nSum % 10 == ValueOf(digit.chChar);
}

// A filler counts as much as a "0", so no check digit tells them apart. In a date fillers stand for what is unknown:
// the day, the month with its day, or all.
bool MayBeDate(Positions positions)
{
    const auto isFiller = [](const MRDCharCandidates &position) { return position.chChar == FILLER; };
    const auto unknown = std::ranges::find_if(positions, isFiller);
    // Without a filler the index is the length, 6, and a full date passes. "8503<<" gives 4 and
    // passes, "85031<" gives 5 and fails, and "85<<12" fails because digits follow the fillers.
    return (unknown - positions.begin()) % 2 == 0 && std::all_of(unknown, positions.end(), isFiller);
}

// Only the country and the untested fields need every position to be sure; a check digit can vouch
// for doubtful characters. Names and whole lines have no digit behind them, so they end in the
// default case and stay unconfirmed.
bool BestReadingPasses(const MRDWorkRecord &work, const Field &field)
{
    const Positions positions = work.PositionsOf(field);
    const bool bSure = std::ranges::all_of(positions, &MRDCharCandidates::bSure);
    switch (field.test) {
    case Test::COUNTRY:
        // The visitor goes on while a code does not fit, so a walk that was cut short means a
        // match.
        return bSure && !AllCountries([&](const char *pCode) { return !CanSpell(positions, pCode); });
    case Test::SEX:
        return positions[0].chChar == 'F' || positions[0].chChar == 'M' || positions[0].chChar == FILLER;
    case Test::NONE:
        return bSure;
    default:
        return field.HasCheckDigit() && PassesCheckDigit(positions, work.CheckDigitOf(field));
    }
}

struct DigitSearch {
    Positions positions;
    int nDigit;
    Readings &readings;
    char achText[LONGEST_LINE] = {};
};

// Goes one position deeper with each call, carrying the weighted sum so far; all levels share
// achText, each writing only its own place. It is false only when a passing text could not be
// added, never because none passed.
bool TryCandidates(DigitSearch &search, int nPosition, int nSum)
{
    const bool bLast = nPosition + 1 == std::ssize(search.positions);
    const int nWeight = WeightOf(nPosition);
    for (const char chChar : search.positions[nPosition].Candidates()) {
        search.achText[nPosition] = chChar;
        const int nNewSum = nSum + ValueOf(chChar) * nWeight;
        if (bLast ? nNewSum % 10 == search.nDigit && !search.readings.Add(search.achText)
                  : !TryCandidates(search, nPosition + 1, nNewSum))
            return false;
    }
    return true;
}

// False means no memory or too many ways, and the caller treats both alike. Zero ways means a
// position without candidates, and one leaves no alternative. A country is not limited, since the
// table is walked and not the combinations.
bool SearchField(const MRDWorkRecord &work, const Field &field, Readings &readings)
{
    const Positions positions = work.PositionsOf(field);
    const std::int64_t llCombinations = CountCombinations(positions);
    if (llCombinations <= 1)
        return true;
    if (field.test == Test::COUNTRY)
        return MRDCheckCountryCode(positions, readings);
    if (field.test == Test::NONE)
        return llCombinations <= MOST_LISTED && MRDCombineCandidates(positions, readings);
    if (field.HasCheckDigit() && (field.test == Test::ANY_DIGIT || work.CheckDigitOf(field).bSure))
        return llCombinations <= MOST_TRIED && MRDCheckSum(positions, work.CheckDigitOf(field).chChar, readings);
    return true;
}

bool SearchAllFields(MRDWorkRecord &work)
{
    for (const Field &field : work.form.fields)
        if (MRDFieldResult &result = work.ResultOf(field);
            !result.bConfirmed && !SearchField(work, field, result.readings))
            return false;
    // The composite search builds on the readings listed above, so it must come last. Its
    // ERR_NOTSUPPORT, for a field without readings, still counts as success here.
    return work.form.composite.empty() || MRDCompositeSearch(work) != ERR_LOWMEMORY;
}
} // namespace

std::int64_t CountCombinations(Positions positions)
{
    std::int64_t llCount = 1;
    // The cap at every step keeps the product from overflowing: 13 positions with four candidates
    // each stop at 16777217, which is over both limits. A position with none still makes it 0.
    for (const MRDCharCandidates &position : positions)
        llCount = std::min(llCount * position.nCount, MOST_TRIED + 1);
    return llCount;
}

bool AddBestReading(Positions positions, Readings &readings)
{
    char achText[LONGEST_LINE];
    std::ranges::transform(positions, achText, &MRDCharCandidates::chChar);
    return readings.Add(achText);
}

bool MRDCheckCountryCode(Positions positions, Readings &readings)
{
    return AllCountries([&](const char *pCode) { return !CanSpell(positions, pCode) || readings.Add(pCode); });
}

bool MRDCheckSum(Positions positions, char chCheckDigit, Readings &readings)
{
    DigitSearch search{positions, ValueOf(chCheckDigit), readings};
    return TryCandidates(search, 0, 0);
}

// The number of the combination is taken apart like a number with mixed bases. With two candidates
// and then three, number 4 picks 4 % 2 = 0 and, from the rest 2, 2 % 3 = 2. A position without
// candidates makes the count 0, so the division by nCount is never reached.
bool MRDCombineCandidates(Positions positions, Readings &readings)
{
    const int nCombinations = int(CountCombinations(positions));
    for (int nCombination = 0; nCombination < nCombinations; ++nCombination) {
        char achText[LONGEST_LINE];
        for (int i = 0, nRest = nCombination; i < std::ssize(positions); nRest /= positions[i++].nCount)
            achText[i] = positions[i].achCandidates[nRest % positions[i].nCount];
        if (!readings.Add(achText))
            return false;
    }
    return true;
}

// Must run before MRDSearchFields, which relies on bConfirmed and adds to the readings that are
// set up here with the length of their field.
bool MRDCheckFields(MRDWorkRecord &work)
{
    for (const Field &field : work.form.fields) {
        MRDFieldResult &result = work.ResultOf(field);
        result = {BestReadingPasses(work, field), {field.nLength, {}}};
        if (result.bConfirmed && !AddBestReading(work.PositionsOf(field), result.readings))
            return false;
    }
    QM_LOG_AT(LOG_API, "MRD %s action success.\n", work.form.names.szCheck);
    return true;
}

// Meant for a form with a composite digit, which is taken from the end of the second line.
bool MRDAllDigitsAgree(const MRDWorkRecord &work)
{
    for (const Field &field : work.form.fields) {
        if (!field.HasCheckDigit())
            continue;
        const Positions positions = work.PositionsOf(field);
        const bool bDate = field.group == MRD_MODE_DIGIT;
        if (!PassesCheckDigit(positions, work.CheckDigitOf(field)) || (bDate && !MayBeDate(positions)))
            return false;
    }
    // The stretches are laid end to end because the weights run on across the gaps between them; a
    // passport has 10 + 7 + 22 = 39 such characters.
    MRDCharCandidates covered[MOST_LINES * LONGEST_LINE], *pEnd = covered;
    for (const Stretch &stretch : work.form.composite)
        pEnd = std::copy_n(&work.positions[stretch.nLine][stretch.nFirst], stretch.nLength, pEnd);
    const MRDCharCandidates &digit = work.positions[1][work.form.nLength - 1];
    // A filler counts 0 and would agree with any sum that ends in 0, so it is refused here.
    return digit.chChar != FILLER && PassesCheckDigit({covered, pEnd}, digit);
}

int MRDSearchFields(MRDWorkRecord &work)
{
    if (SearchAllFields(work)) {
        QM_LOG_AT(LOG_API, "MRD %s action success.\n", work.form.names.szSearch);
        return 0;
    }
    LogNoMemory(LOG_HERE);
    // Lists may have been cut off halfway, so all unconfirmed fields lose theirs, even those whose
    // search was complete.
    for (MRDFieldResult &result : work.results)
        if (!result.bConfirmed)
            result.readings.characters = {};
    QM_LOG_AT(LOG_API, "MRD %s action fail.\n", work.form.names.szSearch);
    return ERR_LOWMEMORY;
}
} // namespace mrz
