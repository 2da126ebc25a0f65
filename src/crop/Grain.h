// The light grain that keeps a painted area from looking flat beside scanned paper. It is drawn from the position of
// the pixel, so a page comes out the same whichever thread paints which row.
#pragma once

#include <algorithm>
#include <cstdint>

namespace crop
{
constexpr int PAPER_GRAIN = 6; // levels up and down

// Evenly one of -nAmplitude to nAmplitude. Channels with the same number get the same grain.
constexpr int GrainAt(int x, int y, int nChannel = 0, int nAmplitude = PAPER_GRAIN)
{
    std::uint32_t unMixed =
        (std::uint32_t(x) * 4 + std::uint32_t(nChannel)) * 0x9E3779B1u + std::uint32_t(y) * 0x85EBCA77u;
    unMixed = (unMixed ^ unMixed >> 15) * 0x2C1B3C6Du;
    unMixed = (unMixed ^ unMixed >> 13) * 0x297A2D39u;
    return int((unMixed >> 16) * std::uint32_t(2 * nAmplitude + 1) >> 16) - nAmplitude;
}

constexpr std::uint8_t WithGrain(int nLevel, int nGrain)
{
    return std::uint8_t(std::clamp(nLevel + nGrain, 0, 255));
}
} // namespace crop
