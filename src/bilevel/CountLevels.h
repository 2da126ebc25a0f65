// Counting levels over a whole plane, at the speed of reading it.
#pragma once

#include <cstdint>

namespace bilevel
{
// How many of the bytes are at most byLevel.
std::int64_t CountUpTo(const std::uint8_t *pLevels, std::int64_t llCount, std::uint8_t byLevel);
} // namespace bilevel
