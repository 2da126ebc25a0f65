// Random images, the same on every run.
#pragma once

#include <cstddef>
#include <cstdint>
#include <random>
#include <vector>

inline std::vector<std::uint8_t> RandomBytes(std::size_t nSize, unsigned unSeed)
{
    std::minstd_rand random(unSeed);
    std::vector<std::uint8_t> bytes(nSize);
    for (std::uint8_t &by : bytes)
        by = std::uint8_t(random() >> 8);
    return bytes;
}

// Each byte is one of the values; a value given twice comes twice as often.
inline std::vector<std::uint8_t> RandomBytes(std::size_t nSize, unsigned unSeed,
                                             const std::vector<std::uint8_t> &values)
{
    std::vector<std::uint8_t> bytes = RandomBytes(nSize, unSeed);
    for (std::uint8_t &by : bytes)
        by = values[by % values.size()];
    return bytes;
}
