// A blurred zone leaves billions of ways to put a line together. So the search first works backwards from the check
// digit, and notes for each field the sums from which the digit can still be reached; going forwards it then enters no
// branch without a line at its end. The digit of a card also covers two fields of the first line, which are not part of
// the result: any of their readings may make the sum agree.
#include "mrz/fields/MRDComposite.h"

#include "mrz/fields/MRDChecks.h"

#include <bitset>

namespace mrz
{
namespace
{
// Characters that were not read make a sum negative. Its remainder is then negative too, so sums are kept whole.
constexpr int LOWEST_SUM = -256, SUMS = 8192;
using Sums = std::bitset<SUMS>;

struct CompositeSearch {
    const MRDWorkRecord &work;
    Readings &lines;
    int nLine;
    int anWeights[MOST_LINES][LONGEST_LINE] = {};
    // Those of the line come first.
    const Field *apFields[MOST_FIELDS] = {};
    int nFields = 0, nFieldsOfLine = 0;
    Buffer<std::int16_t> sums[MOST_FIELDS] = {}; // of each reading
    Sums promising[MOST_FIELDS + 1] = {};        // sums of all that comes before the field
    char achLine[LONGEST_LINE] = {};

    const Readings &ReadingsOf(int nField) const { return work.ResultOf(*apFields[nField]).readings; }
};

void SetWeights(CompositeSearch &search)
{
    int nCovered = 0;
    for (const Stretch &stretch : search.work.form.composite)
        for (int i = 0; i < stretch.nLength; ++i)
            search.anWeights[stretch.nLine][stretch.nFirst + i] = WeightOf(nCovered++);
}

// The sex is taken as it was read.
void ChooseFields(CompositeSearch &search)
{
    for (const Field &field : search.work.form.fields)
        if (field.nLine == search.nLine && field.test != Test::SEX && field.test != Test::COMPOSITE)
            search.apFields[search.nFields++] = &field;
    search.nFieldsOfLine = search.nFields;
    for (const Field &field : search.work.form.fields)
        if (field.nLine != search.nLine && search.anWeights[field.nLine][field.nFirst] != 0)
            search.apFields[search.nFields++] = &field;
}

int SumOfCheckDigits(const CompositeSearch &search)
{
    int nSum = 0;
    for (const Field *pField : std::span(search.apFields, search.nFields))
        if (pField->HasCheckDigit())
            nSum += ValueOf(search.work.CheckDigitOf(*pField).chChar) *
                    search.anWeights[pField->nLine][pField->nFirst + pField->nLength];
    return nSum;
}

bool WorkBackwards(CompositeSearch &search, int nField)
{
    const Field &field = *search.apFields[nField];
    const Readings &readings = search.ReadingsOf(nField);
    search.sums[nField] = MakeBuffer<std::int16_t>(readings.Count());
    if (!search.sums[nField])
        return false;
    Sums seen;
    for (int n = 0; n < readings.Count(); ++n) {
        int nSum = 0;
        for (int i = 0; i < field.nLength; ++i)
            nSum += ValueOf(readings[n][i]) * search.anWeights[field.nLine][field.nFirst + i];
        search.sums[nField][n] = std::int16_t(nSum);
        if (!seen[nSum - LOWEST_SUM]) {
            const Sums &after = search.promising[nField + 1];
            search.promising[nField] |= nSum >= 0 ? after >> nSum : after << -nSum;
            seen.set(nSum - LOWEST_SUM);
        }
    }
    return true;
}

// False without memory.
bool WalkForwards(CompositeSearch &search, int nField, int nSum)
{
    if (nField == search.nFieldsOfLine)
        return search.lines.Add(search.achLine);
    const Readings &readings = search.ReadingsOf(nField);
    for (int n = 0, nCount = readings.Count(); n < nCount; ++n) {
        const int nNewSum = nSum + search.sums[nField][n];
        if (!search.promising[nField + 1][nNewSum - LOWEST_SUM])
            continue;
        std::ranges::copy(readings[n], search.achLine + search.apFields[nField]->nFirst);
        if (!WalkForwards(search, nField + 1, nNewSum))
            return false;
        if (search.lines.Count() == MOST_WHOLE_LINES)
            break;
    }
    return true;
}
} // namespace

int MRDCompositeSearch(MRDWorkRecord &work)
{
    const Field &whole = *std::ranges::find(work.form.fields, Test::COMPOSITE, &Field::test);
    CompositeSearch search{work, work.ResultOf(whole).readings, whole.nLine};
    SetWeights(search);
    ChooseFields(search);
    for (int i = 0; i < search.nFields; ++i)
        if (search.ReadingsOf(i).Count() == 0) {
            QM_LOG_AT(LOG_API, "MRD Not support.\n");
            return ERR_NOTSUPPORT;
        }

    std::ranges::transform(work.PositionsOf(whole), search.achLine, &MRDCharCandidates::chChar);
    const int nDigit = ValueOf(search.achLine[whole.nLength - 1]);
    for (int i = 0; i < SUMS; ++i)
        search.promising[search.nFields][i] = (i + LOWEST_SUM) % 10 == nDigit;
    for (int i = search.nFields - 1; i >= 0; --i)
        if (!WorkBackwards(search, i))
            return ERR_LOWMEMORY;
    return WalkForwards(search, 0, SumOfCheckDigits(search)) ? 0 : ERR_LOWMEMORY;
}
} // namespace mrz
