// For coordinates that come from a file, an engine or a projection, and may be anything.
#pragma once

#include <cstdint>

namespace marks
{
constexpr std::int32_t NO_NUMBER = INT32_MIN;

// Towards zero. NO_NUMBER for NaN and for what 32 bits do not hold.
constexpr std::int32_t Truncated(double dValue)
{
    return dValue > INT32_MIN && dValue < INT32_MAX + 1.0 ? std::int32_t(dValue) : NO_NUMBER;
}
} // namespace marks
