// What the reader keeps from the start of the library to its end.
#include "base/Log.h"
#include "mrz/MachineReadable.h"
#include "mrz/MRDChip.h"
#include "mrz/network/MRDDatabase.h"
#include "platform/Locks.h"

using namespace mrz;

namespace
{
using Networks = std::shared_ptr<const MRDNetworkTable>;

// Never destroyed: a host may still call, or even start the library again, while its process ends.
union Loaded {
    Networks pNetworks; // under LOCK_NETWORKS

    constexpr Loaded() : pNetworks() {}
    ~Loaded() {}
};
constinit Loaded loaded;

// Gives the earlier ones, to be freed outside the lock.
Networks Replace(Networks pNetworks)
{
    const platform::Hold lock(platform::LOCK_NETWORKS);
    return std::exchange(loaded.pNetworks, std::move(pNetworks));
}

int MRDInitialize()
{
    if (!LoadedNetworks()) {
        const auto pTable = std::make_shared<MRDNetworkTable>();
        if (const int nResult = MRDInitAllDatabase(*pTable)) {
            QM_LOG_AT(LOG_API, "MRD Initialize failed.\n");
            return nResult;
        }
        Replace(pTable);
    }
    QM_LOG_AT(LOG_API, "MRD Initialize Success.\n");
    return 0;
}

void MRDDatabaseTerminal()
{
    ReleaseNetworks();
    for (int i = 0; i < GROUPS * VOTERS; ++i)
        QM_LOG_AT(LOG_API, "MRD RD success.\n");
    QM_LOG_AT(LOG_API, "MRD Terminal finish.\n");
}
} // namespace

void ReleaseNetworks()
{
    Replace(nullptr);
}

Networks LoadedNetworks()
{
    const platform::Hold lock(platform::LOCK_NETWORKS);
    return loaded.pNetworks;
}

int MRTDReaderInitialize()
{
    if (const int nResult = MRDInitialize()) {
        QM_LOG(LOG_API, "MRD database load in failed, error is %d\n", nResult);
        return nResult;
    }
    QM_LOG(LOG_API, "MRD database load in Success\n");
    return StartChipReader();
}

void MRTDReaderTerminal()
{
    MRDDatabaseTerminal();
    QM_LOG(LOG_API, "MRD database free buffer Success\n");
    EndChipReader();
}
