/*
 * Scales by looking up the source position of each destination column and row in a table and
 * copying that pixel with a change of format. CheckAndScale validates both images, fetches the
 * channel offsets and fills the two tables, and goes on only while the results are DONE. Scale
 * then picks a reader and a writer for the formats, and ScaleRows runs them over bands of rows
 * through ForRows. The bands share the tables and offsets, which are only read by then.
 */
#include "base/ScaleRGB.h"

#include "base/Buffer.h"
#include "base/ChannelSequence.h"
#include "base/Log.h"
#include "base/PositionTables.h"
#include "base/Threads.h"

#include <algorithm>
#include <cstddef>

namespace
{
// DONE is also the success value expected of comGetRGBChannelSequence and comGetPosition, whose
// other results go to the caller unchanged.
constexpr int DONE = 1, WRONG_ARGUMENT = -2, LOW_MEMORY = -9;
constexpr std::uint32_t LOG_SCALE = 0x80000004;
constexpr std::int64_t PIXELS_WORTH_A_THREAD = 1 << 18;
constexpr int BORDER = 16, SHIFT = 12; // of the position tables

template <class Byte> struct Image {
    Byte *pPixels;
    int nBits, nChannels, nSequence, nWidth, nHeight, nBytesPerLine, nXRes, nYRes;

    // Widened before the multiplication, as the offset of a low row on a large page can exceed an
    // int.
    Byte *Row(int y) const { return pPixels + std::ptrdiff_t(y) * nBytesPerLine; }
    bool IsKnown(int nMaxChannels, int nMaxSequence) const
    {
        const bool bColor = nBits == 8 && nChannels >= 3 && nChannels <= nMaxChannels;
        return pPixels && (bColor || (nChannels == 1 && (nBits == 1 || nBits == 8))) && nSequence <= nMaxSequence &&
               nWidth >= 1 && nHeight >= 1 && nBytesPerLine >= 0;
    }
};

// A pixel is a Color or, of a black-and-white or gray page, its level.
struct Color {
    std::uint8_t byRed, byGreen, byBlue;
};
// Level and AsColor are overloaded for both kinds of pixel, so each writer can take what any
// reader gives.
std::uint8_t Level(std::uint8_t byLevel)
{
    return byLevel;
}
std::uint8_t Level(Color color)
{
    // Weights in 1/256, with 128 added to round. Pure red gives (76 * 255 + 128) >> 8 = 76, which
    // is below 128 and so black in a black-and-white destination.
    return std::uint8_t((76 * color.byRed + 150 * color.byGreen + 29 * color.byBlue + 128) >> 8);
}
Color AsColor(std::uint8_t byLevel)
{
    return {byLevel, byLevel, byLevel};
}
Color AsColor(Color color)
{
    return color;
}

// read(pRow, x) gives a pixel of a source row, write(pRow, x, pixel) puts it into a destination row.
template <class Read, class Write>
void ScaleRows(const Image<const std::uint8_t> &src, const Image<std::uint8_t> &dst, const std::int32_t *panColumns,
               const std::int32_t *panRows, Read read, Write write)
{
    const std::int64_t llWorth = std::int64_t(dst.nWidth) * dst.nHeight / PIXELS_WORTH_A_THREAD;
    // At least one band, and no more bands than rows, so none is empty. A destination of 2480 x
    // 3508 pixels gives 8699840 / 262144 = 33 bands.
    const std::int64_t llBands = std::clamp<std::int64_t>(llWorth, 1, dst.nHeight);
    ForRows(int(llBands), [&](int nBand) {
        // A band ends where the next one begins, so each row belongs to exactly one band. The
        // first of 33 bands over 3508 rows takes rows 0 to 105.
        const int yEnd = int(dst.nHeight * std::int64_t(nBand + 1) / llBands);
        for (int y = int(dst.nHeight * std::int64_t(nBand) / llBands); y < yEnd; ++y) {
            const std::uint8_t *pFrom = src.Row(panRows[y]);
            std::uint8_t *pTo = dst.Row(y);
            for (int x = 0; x < dst.nWidth; ++x)
                write(pTo, x, read(pFrom, panColumns[x]));
        }
    });
}

void Scale(const Image<const std::uint8_t> &src, const Image<std::uint8_t> &dst, const std::int32_t *panSrcOffsets,
           const std::int32_t *panDstOffsets, const std::int32_t *panColumns, const std::int32_t *panRows)
{
    // The formats are tested once, here. Each pairing of reader and writer gets its own ScaleRows
    // loop, without a format test for every pixel.
    const auto scaleFrom = [&](auto read) {
        const auto scaleTo = [&](auto write) { ScaleRows(src, dst, panColumns, panRows, read, write); };
        if (dst.nBits == 1)
            scaleTo([](std::uint8_t *pRow, int x, auto pixel) {
                // The leftmost pixel is the highest bit: x = 10 clears 0x20 in byte 1. A level of
                // 128 or more leaves the bit alone.
                if (Level(pixel) < 128)
                    pRow[x >> 3] &= std::uint8_t(~(0x80 >> (x & 7)));
            });
        else if (dst.nChannels == 1)
            scaleTo([](std::uint8_t *pRow, int x, auto pixel) { pRow[x] = Level(pixel); });
        else
            scaleTo([nRed = panDstOffsets[0], nGreen = panDstOffsets[1], nBlue = panDstOffsets[2]](std::uint8_t *pRow,
                                                                                                   int x, auto pixel) {
                const Color color = AsColor(pixel);
                pRow[3 * x + nRed] = color.byRed;
                pRow[3 * x + nGreen] = color.byGreen;
                pRow[3 * x + nBlue] = color.byBlue;
            });
    };
    if (src.nBits == 1)
        scaleFrom([](const std::uint8_t *pRow, int x) {
            // A set bit is white. The levels 0 and 255 lie on either side of the writer's
            // threshold, so black and white survive the way through Level.
            return std::uint8_t((pRow[x >> 3] >> (7 - (x & 7)) & 1) ? 255 : 0);
        });
    else if (src.nChannels == 1)
        scaleFrom([](const std::uint8_t *pRow, int x) { return pRow[x]; });
    else
        scaleFrom([nPixel = src.nChannels, nRed = panSrcOffsets[0], nGreen = panSrcOffsets[1],
                   nBlue = panSrcOffsets[2]](const std::uint8_t *pRow, int x) {
            const std::uint8_t *pPixel = pRow + x * nPixel;
            return Color{pPixel[nRed], pPixel[nGreen], pPixel[nBlue]};
        });
}

std::int32_t CheckAndScale(const Image<const std::uint8_t> &src, const Image<std::uint8_t> &dst)
{
    if (!src.IsKnown(4, 5) || !dst.IsKnown(3, 1)) {
        QM_LOG_AS(LOG_API, "comScaleRGB", "Error!! Wrong parameters.\n");
        return WRONG_ARGUMENT;
    }
    std::int32_t anSrcOffsets[4] = {}, anDstOffsets[4] = {};
    std::int32_t lResult = comGetRGBChannelSequence(src.nChannels, src.nSequence, anSrcOffsets);
    if (lResult == DONE)
        lResult = comGetRGBChannelSequence(dst.nChannels, dst.nSequence, anDstOffsets);
    if (lResult != DONE)
        return lResult;

    // Both tables share one block, each with BORDER entries before and after it. The sum is made
    // in 64 bits because comAllocateRetry takes 32: 2480 x 3508 needs (5988 + 64) * 4 = 24208
    // bytes. A size beyond 32 bits ends like a failed allocation.
    const std::uint64_t unSize = (std::uint64_t(dst.nWidth) + std::uint64_t(dst.nHeight) + 4 * BORDER) * 4;
    const Buffer<std::int32_t> tables(
        unSize > UINT32_MAX ? nullptr : static_cast<std::int32_t *>(comAllocateRetry(nullptr, std::uint32_t(unSize))));
    if (!tables) {
        QM_LOG_AS(LOG_API, "comScaleRGB", "Error!! - Memory allocated. AllocatedSize=%u\n", std::uint32_t(unSize));
        return LOW_MEMORY;
    }
    // Both pointers stand on entry 0, behind their border. panRows skips two borders, the one
    // after the columns and its own.
    std::int32_t *const panColumns = tables.get() + BORDER, *const panRows = panColumns + dst.nWidth + 2 * BORDER;
    lResult = comGetPosition(panColumns, dst.nXRes, src.nXRes, dst.nWidth, src.nWidth, BORDER, SHIFT);
    if (lResult == DONE)
        lResult = comGetPosition(panRows, dst.nYRes, src.nYRes, dst.nHeight, src.nHeight, BORDER, SHIFT);
    if (lResult == DONE)
        Scale(src, dst, anSrcOffsets, anDstOffsets, panColumns, panRows);
    return lResult;
}
} // namespace

std::int32_t comScaleRGB(const std::uint8_t *pSrc, std::uint8_t *pDst, std::int32_t nSrcBits, std::int32_t nSrcChannels,
                         std::int32_t nSrcSequence, std::int32_t nSrcWidth, std::int32_t nSrcHeight,
                         std::int32_t nSrcBytesPerLine, std::int32_t nSrcXRes, std::int32_t nSrcYRes,
                         std::int32_t nDstBits, std::int32_t nDstChannels, std::int32_t nDstSequence,
                         std::int32_t nDstWidth, std::int32_t nDstHeight, std::int32_t nDstBytesPerLine,
                         std::int32_t nDstXRes, std::int32_t nDstYRes)
{
    QM_LOG(LOG_SCALE, "In\n");
    // The braces fill Image in the order of its fields. All but the pointer are ints, so a swapped
    // pair would still compile.
    const std::int32_t lResult = CheckAndScale(
        {pSrc, nSrcBits, nSrcChannels, nSrcSequence, nSrcWidth, nSrcHeight, nSrcBytesPerLine, nSrcXRes, nSrcYRes},
        {pDst, nDstBits, nDstChannels, nDstSequence, nDstWidth, nDstHeight, nDstBytesPerLine, nDstXRes, nDstYRes});
    QM_LOG(LOG_SCALE, "MSGOut: %d\n", lResult);
    return lResult;
}
