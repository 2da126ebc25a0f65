#include "api/Modules.h"

#include "base/DeviceGroup.h"
#include "image/wt/WTPool.h"

namespace
{
// In this order, at the start as at the end. A null does nothing. Each end leaves what it released cleared, so that it
// can run again.
constexpr struct {
    const char *szModule;
    void (*pfnStart)();
    void (*pfnReset)();
    void (*pfnEnd)();
    bool bEndsAtUnload;
} MODULES[] = {
    {"device group", ReadDeviceGroup, nullptr, ClearDeviceGroup, true},
    {"WT pools", nullptr, nullptr, PoolFreeAll, true},
};
} // namespace

void StartModules()
{
    for (const auto &module : MODULES)
        if (module.pfnStart)
            module.pfnStart();
}

void ResetModules()
{
    for (const auto &module : MODULES)
        if (module.pfnReset)
            module.pfnReset();
}

void EndModules()
{
    for (const auto &module : MODULES)
        if (module.pfnEnd)
            module.pfnEnd();
}

void EndModulesAtUnload()
{
    for (const auto &module : MODULES)
        if (module.pfnEnd && module.bEndsAtUnload)
            module.pfnEnd();
}
