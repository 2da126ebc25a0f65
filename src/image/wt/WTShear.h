// Shears. Moving every row of a box a little further sideways than the one above makes the lines of a steep angle
// vertical; moving every column up or down makes the lines of a flat angle horizontal. Angles are in thousandths of a
// degree, of any size: 0 is horizontal, 90000 vertical, and half a turn more is the same angle.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

constexpr double WT_RADIANS = 1.7453292519943296e-5; // in a thousandth of a degree

// From 0 up to, not including, 180000.
int WTFoldAngle(int nAngle);

// Whether the rows move at this angle, and not the columns.
bool WTIsSteep(int nAngle);

// By how many pixels the box grows when its nLines rows, or columns, are moved.
int WTShearSpread(int nAngle, int nLines);

// How far each of them moves: 0 to WTShearSpread.
void WTShearShifts(int nAngle, int nLines, std::int32_t *pShifts);

// Pixels of a byte map, without the map they lie in.
struct WTPixels {
    const std::uint8_t *pFirst;
    std::ptrdiff_t nBytesPerLine;
    int nWidth, nHeight;

    const std::uint8_t *Row(int y) const { return pFirst + y * nBytesPerLine; }
};

// Counts pixels along the lines of a steep angle: pProfile has one bin for each column of the sheared box.
template <class Test>
void WTCountSteep(const WTPixels &pixels, const std::int32_t *pShifts, std::int32_t *pProfile, Test isCounted)
{
    for (int y = 0; y < pixels.nHeight; ++y) {
        const std::uint8_t *const pRow = pixels.Row(y);
        std::int32_t *const pBins = pProfile + pShifts[y];
#pragma omp simd
        for (int x = 0; x < pixels.nWidth; ++x)
            pBins[x] += isCounted(pRow[x]) ? 1 : 0;
    }
}

// Calls body(yFrom, yEnd, x, nPixels) for all stretches of columns that move by the same shift, and for bands of rows
// that the cache can hold until the last column.
template <class Body> void WTForStretches(int nWidth, int nHeight, const std::int32_t *pShifts, Body body)
{
    constexpr int BAND = 32;
    for (int yFrom = 0; yFrom < nHeight; yFrom += BAND) {
        for (int x = 0, xEnd; x < nWidth; x = xEnd) {
            for (xEnd = x + 1; xEnd < nWidth && pShifts[xEnd] == pShifts[x];)
                ++xEnd;
            body(yFrom, std::min(yFrom + BAND, nHeight), x, xEnd - x);
        }
    }
}

// The same along the lines of a flat angle: one bin for each row of the sheared box.
template <class Test>
void WTCountFlat(const WTPixels &pixels, const std::int32_t *pShifts, std::int32_t *pProfile, Test isCounted)
{
    WTForStretches(pixels.nWidth, pixels.nHeight, pShifts, [&](int yFrom, int yEnd, int x, int nPixels) {
        std::int32_t *const pBins = pProfile + pShifts[x];
        if (nPixels < 8) { // too few to count together
            for (int xEnd = x + nPixels; x < xEnd; ++x) {
                for (int y = yFrom; y < yEnd; ++y)
                    pBins[y] += isCounted(pixels.Row(y)[x]) ? 1 : 0;
            }
            return;
        }
        for (int y = yFrom; y < yEnd; ++y) {
            const std::uint8_t *const pRow = pixels.Row(y) + x;
            int nCounted = 0;
#pragma omp simd reduction(+ : nCounted)
            for (int i = 0; i < nPixels; ++i)
                nCounted += isCounted(pRow[i]) ? 1 : 0;
            pBins[y] += nCounted;
        }
    });
}
