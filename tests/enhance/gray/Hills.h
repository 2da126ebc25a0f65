// Pages with a histogram made to measure.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <vector>

struct HistogramHill {
    int nLevel, nHalfWidth, nHeight; // a triangle
};

// From dark to bright.
inline std::vector<std::uint8_t> LevelsOfHills(const std::vector<HistogramHill> &hills)
{
    std::vector<std::uint8_t> levels;
    for (int nLevel = 0; nLevel < 256; ++nLevel)
        for (const auto &[nMiddle, nHalfWidth, nHeight] : hills)
            levels.insert(levels.end(),
                          nHeight * std::max(nHalfWidth + 1 - std::abs(nLevel - nMiddle), 0) / (nHalfWidth + 1),
                          std::uint8_t(nLevel));
    return levels;
}
