// A page leaves by moving the origin. The rows behind it are moved to the start of the block when the next strip comes,
// so a stream of any length lives in the same memory. Luminance is computed once, as a row comes in.
#include "carrier/formpaper/StreamRows.h"

#include "base/Threads.h"
#include "platform/Vectors.h"

#include <cstring>

namespace formpaper
{
namespace
{
template <int PIXEL_BYTES>
[[gnu::always_inline]] inline void WeighPixels(std::uint8_t *pLum, const std::uint8_t *pColors, int nWidth,
                                               bool bBlueFirst)
{
    // The weights add up to 256, so a gray pixel of level v gives (256 * v + 128) >> 8 = v. White
    // makes 65408, which still fits the 16 bits of the sum.
    const std::uint16_t unFirst = bBlueFirst ? 29 : 77, unLast = bBlueFirst ? 77 : 29;
#pragma omp simd
    for (int x = 0; x < nWidth; ++x) {
        const std::uint8_t *p = pColors + std::ptrdiff_t(x) * PIXEL_BYTES;
        pLum[x] = std::uint8_t(std::uint16_t(unFirst * p[0] + 150 * p[1] + unLast * p[2] + 128) >> 8);
    }
}

VECTOR_FORMS void WeighRow(std::uint8_t *pLum, const std::uint8_t *pColors, Format format, int nWidth)
{
    const PixelLayout layout = LayoutOf(format);
    if (layout.nBits == 24)
        WeighPixels<3>(pLum, pColors, nWidth, layout.nBlue < layout.nRed);
    else
        WeighPixels<4>(pLum, pColors, nWidth, layout.nBlue < layout.nRed);
}

// Between packed pages, which may be the same.
void MoveRows(const ConstPage &from, Span rows, const Page &to)
{
    // Before the first block there is nothing to move, and gray has no luminance page. Rows moved
    // within one block may overlap their old place, hence memmove.
    if (from)
        std::memmove(to.pPixels, from.Row(rows.nBegin), std::size_t(rows.Length()) * from.nBytesPerLine);
}
} // namespace

bool StreamRows::Start(int nWidth, Format format, int nRoom)
{
    *this = {};
    return MoveToNewBlock(nWidth, format, nRoom);
}

bool StreamRows::MoveToNewBlock(int nWidth, Format format, std::int64_t llRoom)
{
    const int nRoom = int(std::min<std::int64_t>(llRoom, INT32_MAX));
    PageBuffer pixels = MakePageRetry(nWidth, nRoom, format);
    PageBuffer lum = pixels.IsColor() ? MakePageRetry(nWidth, nRoom) : PageBuffer();
    // Both pages are there before a member changes, so an Append that fails here keeps its old
    // rows.
    if (!pixels || (pixels.IsColor() && !lum))
        return LackOfMemory(LOG_HERE, std::uint64_t(nRoom) * BytesOfPixels(nWidth, format));
    const Span held = {m_nOrigin - m_nHeightTop, m_nOrigin + m_nHeight};
    MoveRows(m_pixels, held, pixels);
    MoveRows(m_lum, held, lum);
    m_pixels = Keep(std::move(pixels));
    m_lum = Keep(std::move(lum));
    m_nOrigin = m_nHeightTop;
    return true;
}

void StreamRows::MoveToStart()
{
    const Span held = {m_nOrigin - m_nHeightTop, m_nOrigin + m_nHeight};
    MoveRows(m_pixels, held, m_pixels);
    MoveRows(m_lum, held, m_lum);
    m_nOrigin = m_nHeightTop;
}

bool StreamRows::Append(const ConstPage &strip, int nSpare)
{
    const std::int64_t llNeeded = std::int64_t(m_nHeightTop) + m_nHeight + strip.nHeight;
    const int nLeft = m_nOrigin - m_nHeightTop; // rows that have left
    // With room for 1000 rows, origin 350, 50 rows above it and 600 below, 300 rows have left. A
    // strip of 100 needs 750 rows in all, but 750 + 300 is too many, so the held rows move first:
    // the origin becomes 50 and the strip starts at row 650.
    if (llNeeded > Room()) {
        if (!MoveToNewBlock(Width(), PixelFormat(), llNeeded + nSpare))
            return false;
    } else if (nLeft > m_nHeight || llNeeded + nLeft > Room()) {
        MoveToStart();
    }
    // Bytes are copied without conversion, so the strip must have the stream's format.
    const int yFirst = m_nOrigin + m_nHeight, nBytes = std::min(strip.RowBytes(), m_pixels.RowBytes());
    const Area whole = {m_pixels, m_lum};
    ForRows(strip.nHeight, [&](int i) {
        const int y = yFirst + i;
        std::memcpy(m_pixels.Row(y), strip.Row(i), nBytes);
        std::memset(m_pixels.Row(y) + nBytes, 0, m_pixels.RowBytes() - nBytes);
        if (m_lum)
            WeighRow(m_lum.Row(y), whole.Colors(0, y), PixelFormat(), Width());
    });
    m_nHeight += strip.nHeight;
    return true;
}

int StreamRows::Shift(int nRows, int nKept)
{
    // With 300 rows in hand and 50 kept above, a shift of 400 becomes 300, and one of -80 becomes
    // -50.
    const int nShift = std::clamp(nRows, -std::min(nKept, m_nHeightTop), m_nHeight);
    m_nOrigin += nShift;
    m_nHeight -= nShift;
    // Going down, the rows passed join those above, up to nKept: 10 above, a shift of 100 and
    // nKept 40 leave 40. Going back, they become part of the page again.
    m_nHeightTop = nShift > 0 ? std::min(m_nHeightTop + nShift, nKept) : m_nHeightTop + nShift;
    return nShift;
}

Area StreamRows::Rows(Span rows) const
{
    // Gray pixels are their own luminance. Negative row numbers reach above the origin, down to
    // -HeightTop().
    const Area whole = {m_pixels, m_lum ? m_lum : m_pixels};
    return whole.Part({0, Width()}, {m_nOrigin + rows.nBegin, m_nOrigin + rows.nEnd});
}
} // namespace formpaper
