// Stands in for "MRTDReader.dll". Its chip holds one entry, the number that has opened it.
#include "MRTDReader.h"

#include "../../include/Quillmarch.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>

extern "C" {
ChipStandIn chip;

int MRTDInitializeLibs()
{
    ++chip.nStarts;
    return chip.nStartAnswer;
}

void MRTDTerminateLibs()
{
    ++chip.nEnds;
}

__attribute__((no_sanitize("undefined"))) int MRTDReader(const char *szNumber, const char *szBirth,
                                                         const char *szExpiry, MRDResultRecord *pRecord)
{
    // Each attempt goes behind the earlier ones; what no longer fits in the 1024 bytes is cut off,
    // still terminated.
    const std::size_t nUsed = std::strlen(chip.szAsked);
    std::snprintf(chip.szAsked + nUsed, sizeof chip.szAsked - nUsed, "%s %s %s;", szNumber, szBirth, szExpiry);
    // Volatile, so that the compiler cannot foresee the null and drop the read that has to crash.
    const int *volatile pNowhere = nullptr;
    if (chip.bCrashes)
        return *pNowhere;
    // Counts down on each attempt: with 2, the first two are refused and the third opens the chip.
    if (chip.nRefusals-- > 0)
        return ChipStandIn::REFUSED;
    *pRecord = {};
    pRecord->byChip[11] = 1;
    // The entry points into this same text, so MRTDFreeMemory frees the text once, through the
    // pool.
    pRecord->pTextPool = strdup(szNumber);
    pRecord->pEntry = new MRDResultEntry{103, 9, pRecord->pTextPool};
    pRecord->List[MRD_LIST_NUMBER] = {1, pRecord->pEntry};
    ++chip.nLiveRecords;
    return 0;
}

void MRTDFreeMemory(MRDResultRecord *pRecord)
{
    std::free(pRecord->pTextPool);
    delete pRecord->pEntry;
    --chip.nLiveRecords;
}
}
