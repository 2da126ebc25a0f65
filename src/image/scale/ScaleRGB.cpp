/*
 * Scales a page and converts its format in one pass, taking one whole source pixel for each
 * destination pixel. The parameters are checked first, then one buffer takes the position tables
 * of both axes. From the two formats a reader and a writer are chosen, and bands of destination
 * rows run through them in parallel. The bands share the source and the tables, which they only
 * read.
 */
#include "image/scale/ScaleRGB.h"

#include "base/Log.h"
#include "base/Outcome.h"
#include "base/Threads.h"
#include "image/scale/PositionTables.h"

#include <algorithm>
#include <cstddef>

namespace
{
constexpr std::int64_t PIXELS_WORTH_A_THREAD = 1 << 18;
constexpr int BORDER = 16, SHIFT = 12; // of the position tables

// A pixel is a Color or, of a black-and-white or gray page, its level.
struct Color {
    std::uint8_t byRed, byGreen, byBlue;
};
std::uint8_t Level(std::uint8_t byLevel)
{
    return byLevel;
}
std::uint8_t Level(Color color)
{
    // The weights add up to 255, so the sum fits a byte after the shift: white gives 65153 >> 8 =
    // 254.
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
void ScaleRows(const ConstPage &src, const Page &dst, const std::int32_t *panColumns, const std::int32_t *panRows,
               Read read, Write write)
{
    // A page of 1000 x 1000 gives 3 bands, which start at rows 0, 333 and 666. The upper bound
    // keeps a band from being empty, and needs a height of at least 1.
    const std::int64_t llWorth = std::int64_t(dst.nWidth) * dst.nHeight / PIXELS_WORTH_A_THREAD;
    const std::int64_t llBands = std::clamp<std::int64_t>(llWorth, 1, dst.nHeight);
    ForRows(int(llBands), [&](int nBand) {
        const int yEnd = int(dst.nHeight * std::int64_t(nBand + 1) / llBands);
        for (int y = int(dst.nHeight * std::int64_t(nBand) / llBands); y < yEnd; ++y) {
            const std::uint8_t *pFrom = src.Row(panRows[y]);
            std::uint8_t *pTo = dst.Row(y);
            for (int x = 0; x < dst.nWidth; ++x)
                write(pTo, x, read(pFrom, panColumns[x]));
        }
    });
}

void Scale(const ConstPage &src, const Page &dst, const std::int32_t *panColumns, const std::int32_t *panRows)
{
    // Reader and writer are template arguments of ScaleRows, so the formats are tested once a page
    // and not for each pixel.
    const auto scaleFrom = [&](auto read) {
        const auto scaleTo = [&](auto write) { ScaleRows(src, dst, panColumns, panRows, read, write); };
        if (dst.format == Format::BW)
            scaleTo([](std::uint8_t *pRow, int x, auto pixel) {
                // Only dark pixels are written, by clearing their bit. A light one leaves the bit
                // as it was, so the rows must hold ones beforehand.
                if (Level(pixel) < 128)
                    pRow[x >> 3] &= std::uint8_t(~(0x80 >> (x & 7)));
            });
        else if (dst.format == Format::GRAY)
            scaleTo([](std::uint8_t *pRow, int x, auto pixel) { pRow[x] = Level(pixel); });
        else
            scaleTo([](std::uint8_t *pRow, int x, auto pixel) {
                const Color color = AsColor(pixel);
                pRow[3 * x] = color.byRed;
                pRow[3 * x + 1] = color.byGreen;
                pRow[3 * x + 2] = color.byBlue;
            });
    };
    if (src.format == Format::BW)
        scaleFrom([](const std::uint8_t *pRow, int x) {
            // The highest bit is the leftmost pixel: x = 10 is bit 5 of byte 1. A set bit is
            // white.
            return std::uint8_t((pRow[x >> 3] >> (7 - (x & 7)) & 1) ? 255 : 0);
        });
    else if (src.format == Format::GRAY)
        scaleFrom([](const std::uint8_t *pRow, int x) { return pRow[x]; });
    else
        scaleFrom([nPixel = src.PixelBytes(), layout = LayoutOf(src.format)](const std::uint8_t *pRow, int x) {
            const std::uint8_t *pPixel = pRow + x * nPixel;
            return Color{pPixel[layout.nRed], pPixel[layout.nGreen], pPixel[layout.nBlue]};
        });
}

bool IsPage(const ConstPage &page)
{
    return page && page.format != Format::NONE && !page.IsEmpty() && page.nBytesPerLine >= 0;
}

std::int32_t CheckAndScale(const ConstPage &src, const Page &dst, Resolution from, Resolution to)
{
    // The writers know one bit, one byte or three bytes a pixel, so formats beyond RGB can only be
    // a source.
    if (!IsPage(src) || !IsPage(dst) || dst.format > Format::RGB) {
        QM_LOG_AS(LOG_API, "comScaleRGB", "Error!! Wrong parameters.\n");
        return ERR_BADVALUE;
    }
    // Each table has a border at both ends. For 100 x 50 that makes 214 entries, with the columns
    // from 16 and the rows from 148.
    const std::uint64_t unEntries = std::uint64_t(dst.nWidth) + std::uint64_t(dst.nHeight) + 4 * BORDER;
    const Buffer<std::int32_t> tables = MakeBufferRetry<std::int32_t>(unEntries);
    if (!tables) {
        QM_LOG_AS(LOG_API, "comScaleRGB", "Error!! - Memory allocated. AllocatedSize=%u\n",
                  std::uint32_t(4 * unEntries));
        return ERR_LOWMEMORY;
    }
    std::int32_t *const panColumns = tables.get() + BORDER, *const panRows = panColumns + dst.nWidth + 2 * BORDER;
    // The destination's resolution goes first. Each axis falls back to the ratio of the lengths by
    // itself if one of its resolutions is 0.
    comGetPosition(panColumns, to.nX, from.nX, dst.nWidth, src.nWidth, BORDER, SHIFT);
    comGetPosition(panRows, to.nY, from.nY, dst.nHeight, src.nHeight, BORDER, SHIFT);
    Scale(src, dst, panColumns, panRows);
    return 0;
}
} // namespace

std::int32_t comScaleRGB(const ConstPage &src, const Page &dst, Resolution srcResolution, Resolution dstResolution)
{
    QM_LOG(LOG_INNER, "In\n");
    const std::int32_t lResult = CheckAndScale(src, dst, srcResolution, dstResolution);
    // The MSG codes go only to the log; the caller gets the ERR code.
    QM_LOG(LOG_INNER, "MSGOut: %d\n",
           lResult == 0               ? MSG_SUCCESS
           : lResult == ERR_LOWMEMORY ? MSG_LOWMEMORY
                                      : MSG_BADPARAMETER);
    return lResult;
}
