/*
 * Loads the shared flag from the settings, where a missing key leaves it unchanged, and resets it.
 */
#include "base/DeviceGroup.h"

#include "base/Settings.h"

void ReadDeviceGroup()
{
    if (const std::optional<std::int32_t> nFlag = ReadScannerSettings(nullptr, "DeviceGroupFlag"))
        DeviceGroupFlag = *nFlag != 0;
}

void ClearDeviceGroup()
{
    DeviceGroupFlag = false;
}
