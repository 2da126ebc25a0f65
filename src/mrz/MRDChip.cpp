// A chip opens to the document number and the two dates, so the readings of these are tried until one set fits. The
// chip reader fills a record with blocks of its own, and only it can free them. Every call into it is made under its
// lock and under a guard of its own, so that the lock opens again when it crashes.
#include "mrz/MRDChip.h"

#include "base/Guard.h"
#include "base/Log.h"
#include "mrz/MachineReadable.h"
#include "platform/Locks.h"
#include "platform/OutsideEngine.h"

#include <cstddef>

namespace
{
struct ChipReader {
    platform::OutsideEngine library;
    std::int32_t (*pfnInitialize)() = nullptr;
    void (*pfnTerminate)() = nullptr;
    std::int32_t (*pfnRead)(const char *szNumber, const char *szBirth, const char *szExpiry,
                            MRDResultRecord *) = nullptr;
    void (*pfnFree)(MRDResultRecord *) = nullptr;
} MRTDReaderLib; // under LOCK_CHIP_READER

constexpr LogForm START = {LOG_API, "MRTDReaderInitialize"};

void Unload()
{
    MRTDReaderLib.library.Unload();
    MRTDReaderLib = {};
}

void ForgetBlocks(MRDResultRecord &record)
{
    constexpr std::size_t KEPT = offsetof(MRDResultRecord, nForm);
    std::memset(reinterpret_cast<std::uint8_t *>(&record) + KEPT, 0, sizeof record - KEPT);
}

void MRDDataTerminal(MRDResultRecord &record)
{
    const MRDResultRecord given = record;
    ForgetBlocks(record);
    FreeMemoryInternal(given.pTextPool);
    FreeMemoryInternal(given.pEntry);
    FreeMemoryInternal(given.pNamePartBuf);
    QM_LOG_AT(LOG_API, "MRD data Terminal.\n");
}

bool IsFromChip(const MRDResultRecord &record)
{
    const bool bEmpty = !record.pEntry && !record.pTextPool && !record.pNamePartBuf;
    return !bEmpty && (!record.pEntry || OriginOfLiveBlock(record.pEntry) == NO_ORIGIN);
}

// The last answer, which is 0 for the first set that fits.
std::int32_t TryReadings(const MRDResultRecord &zone, MRDResultRecord &chip)
{
    const auto entriesOf = [&](int nList) { return std::span(zone.List[nList].pFirst, zone.List[nList].nCount); };
    std::int32_t lAnswer = 0;
    for (const MRDResultEntry &number : entriesOf(MRD_LIST_NUMBER))
        for (const MRDResultEntry &birth : entriesOf(MRD_LIST_BIRTHDATE))
            for (const MRDResultEntry &expiry : entriesOf(MRD_LIST_EXPIRYDATE))
                if (lAnswer = MRTDReaderLib.pfnRead(number.pText, birth.pText, expiry.pText, &chip); lAnswer == 0)
                    return 0;
    return lAnswer;
}

Outcome ReadChip(const MRDResultRecord &zone, MRDResultRecord &chip)
{
    const platform::Hold lock(platform::LOCK_CHIP_READER);
    if (!MRTDReaderLib.library)
        return {ERR_LOADLIBRARY};
    Outcome outcome;
    if (!Guarded([&] { outcome.lResult = TryReadings(zone, chip); }))
        return outcome;
    ReportException("MachineReadableDetection", "MachineReadableDetection:MRDMain");
    return FAULTED;
}

// A record that has outlived the chip reader can only be forgotten.
int GiveBackToChipReader(MRDResultRecord &record)
{
    const platform::Hold lock(platform::LOCK_CHIP_READER);
    return MRTDReaderLib.library && Guarded([&] { MRTDReaderLib.pfnFree(&record); }) ? ERR_EXCEPTION : 0;
}
} // namespace

int mrz::StartChipReader()
{
    const platform::Hold lock(platform::LOCK_CHIP_READER);
    ChipReader &reader = MRTDReaderLib;
    if (!reader.library.LoadFromAnywhere("MRTDReader.dll")) {
        QM_LOG(START, "MRTD NFC dll load in failed\n");
        return ERR_LOADLIBRARY;
    }
    if (!reader.library.Find("MRTDInitializeLibs", reader.pfnInitialize) ||
        !reader.library.Find("MRTDTerminateLibs", reader.pfnTerminate) ||
        !reader.library.Find("MRTDReader", reader.pfnRead) || !reader.library.Find("MRTDFreeMemory", reader.pfnFree)) {
        QM_LOG(START, "MRTD NFC load in failed\n");
        Unload();
        return ERR_LOADLIBRARY;
    }
    const std::int32_t lAnswer = reader.pfnInitialize();
    if (lAnswer != 0) {
        QM_LOG(START, "MRTD NFC Initialize failed, error is %d\n", lAnswer);
        Unload();
    }
    QM_LOG(START, "MRTD NFC load in Success\n"); // also after that failure
    return lAnswer;
}

void mrz::EndChipReader()
{
    const platform::Hold lock(platform::LOCK_CHIP_READER);
    if (!MRTDReaderLib.library)
        return;
    MRTDReaderLib.pfnTerminate();
    Unload();
    QM_LOG_AS(LOG_API, "MRTDReaderTerminal", "MRTD NFC free buffer Success\n");
}

Outcome MRDNFCMain(MRDResultRecord &record)
{
    QM_LOG(LOG_API, "MRTD NFC Start\n");
    if (record.nForm != MRD_PASSPORT) {
        QM_LOG_AT(LOG_API, "MRTD Not support.\n");
        return {ERR_NOTSUPPORT};
    }
    for (const int nList : {MRD_LIST_NUMBER, MRD_LIST_BIRTHDATE, MRD_LIST_EXPIRYDATE})
        if (record.List[nList].nCount == 0) {
            QM_LOG_AT(LOG_API, "MRTD failure.\n");
            return {ERR_ENGINE};
        }
    MRDResultRecord chip = record;
    MRDDataInitialize(chip);
    if (const Outcome outcome = ReadChip(record, chip); outcome != SUCCESS) {
        QM_LOG(LOG_API, "MRTD NFC End\n");
        return outcome;
    }
    chip.byReadChip = record.byReadChip;
    chip.nForm = MRD_PASSPORT;
    MRDDataTerminal(record);
    record = chip;
    QM_LOG(LOG_API, "MRTD NFC load in data success\n");
    return SUCCESS;
}

int MRDFreeMemory(MRDResultRecord *pRecord)
{
    QM_LOG(LOG_API, "MRD Free Memory Start\n");
    int nResult = 0;
    if (pRecord && IsFromChip(*pRecord)) {
        nResult = GiveBackToChipReader(*pRecord);
        ForgetBlocks(*pRecord);
    } else if (pRecord) {
        MRDDataTerminal(*pRecord);
    }
    QM_LOG(LOG_API, "MRD Free Memory End\n");
    return nResult;
}
