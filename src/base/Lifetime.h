// The number of InitializeLib calls that no TerminateLib has matched yet.
#pragma once

#include <atomic>
#include <cstdint>

// How many InitializeLib have not met their TerminateLib.
inline std::atomic<std::int32_t> nQMInitializeCount{0};

inline std::int32_t GetInitializeCount()
{
    return nQMInitializeCount;
}
