// Three passes over a stretch, so that all arithmetic runs on vectors: positions become offsets and weights, the four
// pixels round each are fetched, and they are blended. The blend is exact, and rounds down once at its end.
#include "marks/forms/correction/Sampling.h"

#include "platform/Vectors.h"

#include <algorithm>

namespace omr
{
namespace
{
constexpr int WEIGHT_BITS = 12, WHOLE = 1 << WEIGHT_BITS;

// Where the pixels of a stretch come from.
struct Taps {
    std::uint32_t aunOffset[STRETCH];                   // of the upper left one of the four
    std::uint32_t aunRight[STRETCH], aunLower[STRETCH]; // weights, of WHOLE
    std::uint32_t aunInside[STRETCH];
};

// In the last column and row the four pixels are those that end there, with all weight on the last.
VECTOR_FORMS int FindTaps(const Sampling &sampling, const Positions &positions, int nCount, Taps &taps)
{
    const double dLastX = sampling.dLastX, dLastY = sampling.dLastY;
    const int nLastX = sampling.page.nWidth - 1, nLastY = sampling.page.nHeight - 1;
    const std::uint32_t unStride = sampling.page.nBytesPerLine, unPixel = sampling.page.PixelBytes();
    const int nKeptBits = -1 << (WEIGHT_BITS - sampling.nFractionBits);
    int nInside = 0;
#pragma omp simd reduction(+ : nInside)
    for (int i = 0; i < nCount; ++i) {
        const double dAskedX = positions.adX[i], dAskedY = positions.adY[i];
        const double dFromX = dAskedX > 0 ? dAskedX : 0, dX = dFromX < dLastX ? dFromX : dLastX;
        const double dFromY = dAskedY > 0 ? dAskedY : 0, dY = dFromY < dLastY ? dFromY : dLastY;
        const int x = int(dX), y = int(dY);
        const int nRight = int((dX - x) * WHOLE) & nKeptBits, nLower = int((dY - y) * WHOLE) & nKeptBits;
        taps.aunOffset[i] = std::min(y, nLastY - 1) * unStride + std::min(x, nLastX - 1) * unPixel;
        taps.aunRight[i] = std::max(nRight, (x == nLastX) * WHOLE);
        taps.aunLower[i] = std::max(nLower, (y == nLastY) * WHOLE);
        const int nIsInside = (dX == dAskedX) & (dY == dAskedY);
        taps.aunInside[i] = nIsInside;
        nInside += nIsInside;
    }
    return nInside;
}

// The four pixels round each position, a channel to a byte.
struct Neighbours {
    std::uint32_t aunUpperLeft[STRETCH], aunUpperRight[STRETCH], aunLowerLeft[STRETCH], aunLowerRight[STRETCH];
};

template <class T> T Load(const std::uint8_t *pBytes)
{
    T value;
    std::memcpy(&value, pBytes, sizeof value);
    return value;
}

// No load reaches beyond the right pixel, which may be the last of the caller's buffer.
template <int CHANNELS> void LoadPair(const std::uint8_t *pLeft, std::uint32_t &unLeft, std::uint32_t &unRight)
{
    unLeft = CHANNELS == 1 ? pLeft[0] : Load<std::uint32_t>(pLeft);
    unRight = CHANNELS == 1 ? pLeft[1] : Load<std::uint32_t>(pLeft + 2) >> 8;
}

// The differences may wrap round; the sum does not.
constexpr std::uint32_t Mix(std::uint32_t unFirst, std::uint32_t unSecond, std::uint32_t unWeight)
{
    return (unFirst << WEIGHT_BITS) + (unSecond - unFirst) * unWeight;
}

VECTOR_FORMS void BlendChannel(const Neighbours &four, const Taps &taps, int nCount, int nShift,
                               std::uint32_t *punPixels)
{
#pragma omp simd
    for (int i = 0; i < nCount; ++i) {
        const auto level = [=](std::uint32_t unPixel) { return unPixel >> nShift & 255; };
        const std::uint32_t unUpper = Mix(level(four.aunUpperLeft[i]), level(four.aunUpperRight[i]), taps.aunRight[i]);
        const std::uint32_t unLower = Mix(level(four.aunLowerLeft[i]), level(four.aunLowerRight[i]), taps.aunRight[i]);
        punPixels[i] |= Mix(unUpper, unLower, taps.aunLower[i]) >> 2 * WEIGHT_BITS << nShift;
    }
}

template <int CHANNELS>
void Sample(const ConstPage &page, const Taps &taps, int nCount, bool bAllInside, std::uint8_t *pDst)
{
    const std::uint8_t *const pUpper = page.Row(0), *const pLower = page.Row(1);
    if (nCount < 1)
        return;
    // The next stretch below this one needs the row after these two. Waiting for it took a third of the time.
    constexpr int PIXELS_PER_PREFETCH = 16;
    for (int i = 0; i < nCount; i += PIXELS_PER_PREFETCH)
        __builtin_prefetch(reinterpret_cast<void *>(std::uintptr_t(pLower) + page.nBytesPerLine + taps.aunOffset[i]));
    Neighbours four;
    for (int i = 0; i < nCount; ++i) {
        LoadPair<CHANNELS>(pUpper + taps.aunOffset[i], four.aunUpperLeft[i], four.aunUpperRight[i]);
        LoadPair<CHANNELS>(pLower + taps.aunOffset[i], four.aunLowerLeft[i], four.aunLowerRight[i]);
    }
    std::uint32_t aunPixels[STRETCH];
    std::fill_n(aunPixels, nCount, 0);
    for (int nChannel = 0; nChannel < CHANNELS; ++nChannel)
        BlendChannel(four, taps, nCount, 8 * nChannel, aunPixels);
    // A colour pixel takes one store where its fourth byte may fall on the next.
    const int nQuick = !bAllInside ? 0 : CHANNELS == 1 ? nCount : nCount - 1;
#pragma GCC unroll 4
    for (int i = 0; i < nQuick; ++i)
        std::memcpy(pDst + i * CHANNELS, &aunPixels[i], CHANNELS == 1 ? 1 : 4);
    for (int i = nQuick; i < nCount; ++i)
        if (taps.aunInside[i])
            std::memcpy(pDst + i * CHANNELS, &aunPixels[i], CHANNELS);
}
} // namespace

void SampleStretch(const Sampling &sampling, const Positions &positions, int nCount, std::uint8_t *pDst)
{
    Taps taps;
    if (const int nInside = FindTaps(sampling, positions, nCount, taps))
        (sampling.page.IsColor() ? Sample<3> : Sample<1>)(sampling.page, taps, nCount, nInside == nCount, pDst);
}
} // namespace omr
