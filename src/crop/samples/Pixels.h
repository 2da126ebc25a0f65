// Luminance and chroma of source pixels, as the samples and the searches for bad columns weigh them.
#pragma once

#include "image/Page.h"

#include <cstdint>

namespace crop
{
// The weights add up to 1023: white is 254.
constexpr int SampleLuminance(int nRed, int nGreen, int nBlue)
{
    return (306 * nRed + 601 * nGreen + 116 * nBlue) >> 10;
}

// Both from -128 to 127.
constexpr int SampleCb(int nRed, int nGreen, int nBlue)
{
    return (-172 * nRed - 338 * nGreen + 510 * nBlue) >> 10;
}

constexpr int SampleCr(int nRed, int nGreen, int nBlue)
{
    return (512 * nRed - 429 * nGreen - 82 * nBlue) >> 10;
}

// Reads pixel x of a gray or colour row. A gray level is all three channels, and its own luminance.
struct PixelReader {
    int nBytes, nRed, nGreen, nBlue;

    constexpr explicit PixelReader(Format format)
        : nBytes(LayoutOf(format).nBits / 8), nRed(LayoutOf(format).nRed), nGreen(LayoutOf(format).nGreen),
          nBlue(LayoutOf(format).nBlue)
    {
    }

    constexpr bool IsColor() const { return nBytes > 1; }
    int Red(const std::uint8_t *pRow, int x) const { return pRow[x * nBytes + nRed]; }
    int Green(const std::uint8_t *pRow, int x) const { return pRow[x * nBytes + nGreen]; }
    int Blue(const std::uint8_t *pRow, int x) const { return pRow[x * nBytes + nBlue]; }

    int Luminance(const std::uint8_t *pRow, int x) const
    {
        return IsColor() ? SampleLuminance(Red(pRow, x), Green(pRow, x), Blue(pRow, x)) : pRow[x];
    }
    int Cb(const std::uint8_t *pRow, int x) const { return SampleCb(Red(pRow, x), Green(pRow, x), Blue(pRow, x)); }
    int Cr(const std::uint8_t *pRow, int x) const { return SampleCr(Red(pRow, x), Green(pRow, x), Blue(pRow, x)); }

    // The backing is measured with weights that add up to 256, truncated or rounded.
    int Level(const std::uint8_t *pRow, int x) const { return IsColor() ? Weighed(pRow, x) >> 8 : pRow[x]; }
    int RoundedLevel(const std::uint8_t *pRow, int x) const
    {
        return IsColor() ? (Weighed(pRow, x) + 128) >> 8 : pRow[x];
    }

  private:
    int Weighed(const std::uint8_t *pRow, int x) const
    {
        return 77 * Red(pRow, x) + 150 * Green(pRow, x) + 29 * Blue(pRow, x);
    }
};

template <class Sum> constexpr int RoundedMean(Sum sum, Sum count)
{
    return int((sum + count / 2) / count);
}
} // namespace crop
