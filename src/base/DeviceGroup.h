// One group of scanner models has variants of its own: of the blank-page method, the document type and the photo tones.
#pragma once

#include <atomic>

inline std::atomic<bool> DeviceGroupFlag{false};

void ReadDeviceGroup(); // the key DeviceGroupFlag of [Quillmarch], at the start of the library
void ClearDeviceGroup();
