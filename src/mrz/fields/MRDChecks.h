// Decides among the candidates of a field by country code and check digit.
#pragma once

#include "mrz/fields/MRDWorkRecord.h"

namespace mrz
{
// What a character counts in a check sum. One that was not read counts -1, and so does such a check digit.
constexpr int ValueOf(char chChar)
{
    return chChar == UNREAD ? -1 : chChar == FILLER ? 0 : chChar <= '9' ? chChar - '0' : chChar - 'A' + 10;
}

constexpr int WeightOf(int nPosition)
{
    constexpr int WEIGHTS[] = {7, 3, 1};
    return WEIGHTS[nPosition % 3];
}

// So many ways to pick candidates are tried where a check digit thins them out, and listed where nothing does.
constexpr std::int64_t MOST_TRIED = 1 << 24, MOST_LISTED = 1 << 16;

std::int64_t CountCombinations(Positions positions); // or any number above MOST_TRIED

// Each adds readings, and is false without memory.
bool AddBestReading(Positions positions, Readings &readings);
bool MRDCheckCountryCode(Positions positions, Readings &readings);
bool MRDCheckSum(Positions positions, char chCheckDigit, Readings &readings); // the last position changes fastest
bool MRDCombineCandidates(Positions positions, Readings &readings);           // the first does

// Confirms the fields whose best characters pass their test. False without memory.
bool MRDCheckFields(MRDWorkRecord &work);

// Whether the best characters agree with all check digits, that of the whole second line included, and the dates have
// fillers only where one may be unknown.
bool MRDAllDigitsAgree(const MRDWorkRecord &work);

// Lists the readings that pass for the other fields, and then for the whole second line. ERR_LOWMEMORY, also for too
// many candidates: only the confirmed fields have readings then.
int MRDSearchFields(MRDWorkRecord &work);
} // namespace mrz
