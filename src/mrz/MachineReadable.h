// Reads the machine-readable zone of passports, visas and identity cards, and through an outside library the chip of a
// passport. Any number of zones are read side by side, chips one after the other.
#pragma once

#include "base/Outcome.h"
#include "image/Page.h"

#include <memory>

namespace mrz
{
struct MRDNetworkTable;
}

// Loads the character networks and the chip reader. 0, -8 without networks, ERR_LOADLIBRARY without a chip reader, or
// what that one has answered. Zones can be read in all cases but the second.
int MRTDReaderInitialize();
void MRTDReaderTerminal();
void ReleaseNetworks(); // the part of it that is safe while the library is being unloaded

// Null while none are loaded. A request that holds them can finish whenever the library ends. Ask outside a guard.
std::shared_ptr<const mrz::MRDNetworkTable> LoadedNetworks();

struct ZoneRequest {
    ConstPage page; // a zone is found only in GRAY and RGB
    int nDpi;
    const mrz::MRDNetworkTable *pNetworks;
};

void MRDDataInitialize(MRDResultRecord &record);

// Fills a cleared record. 0, ERR_ENGINE without networks, ERR_NOTSUPPORT without a zone, or ERR_LOWMEMORY.
int MRDDetectMain(const ZoneRequest &request, MRDResultRecord &record);

// Replaces the zone of a passport with what its chip holds. After any failure the record is as it was, and the status
// is 0 unless the chip reader has crashed.
Outcome MRDNFCMain(MRDResultRecord &record);

// 0, or ERR_EXCEPTION when the chip reader has crashed.
int MRDFreeMemory(MRDResultRecord *pRecord);
