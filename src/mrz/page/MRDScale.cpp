// Bilinear, with the corners of both pages on one another, and without smoothing: from 400 dpi on, some source pixels
// are never looked at. Another order of the products would round differently, and so would float.
#include "mrz/page/MRDScale.h"

#include "base/Threads.h"
#include "mrz/MRDRecords.h"
#include "platform/Vectors.h"

#include <algorithm>
#include <cmath>

namespace mrz
{
namespace
{
constexpr double MOST_PIXELS = (1 << 30) - 1; // the labels of the objects take four bytes for each
// A wrong resolution would make gigabytes of a small page. This is some 800 square inches, far beyond any document.
constexpr double MOST_ENLARGED_PIXELS = 1 << 25;

// Between a source pixel and the next.
struct Position {
    int nPixel;
    double dFraction;
};

Position PositionOf(int i, int nSource, int nScaled)
{
    const double dAt = i * (double(nSource - 1) / (nScaled - 1));
    const int nPixel = std::min(int(dAt), nSource - 2);
    return {nPixel, dAt - nPixel};
}

// An entry for each byte of a scaled row.
struct Columns {
    Buffer<int> offsets;
    Buffer<double> fractions;
};

// The four neighbours are first collected in the bytes of a word, so that the arithmetic runs on whole vectors.
template <int PIXEL_BYTES>
VECTOR_FORMS void ScaleRow(std::uint8_t *pDst, const std::uint8_t *pUpper, const std::uint8_t *pLower, double dDown,
                           const int *pnOffsets, const double *pdFractions, int nBytes)
{
    constexpr int CHUNK = 256;
    for (int nFirst = 0; nFirst < nBytes; nFirst += CHUNK) {
        const int nCount = std::min(CHUNK, nBytes - nFirst);
        std::uint32_t aunCorners[CHUNK];
        for (int i = 0; i < nCount; ++i) {
            const auto pair = [&](const std::uint8_t *p) { return std::uint32_t(p[0] | p[PIXEL_BYTES] << 8); };
            aunCorners[i] = pair(pUpper + pnOffsets[nFirst + i]) | pair(pLower + pnOffsets[nFirst + i]) << 16;
        }
#pragma omp simd
        for (int i = 0; i < nCount; ++i) {
            const auto corner = [&](int n) { return int(aunCorners[i] >> 8 * n & 255); };
            const double dLevel = Bilinear(corner(0), corner(1), corner(2), corner(3), pdFractions[nFirst + i], dDown);
            pDst[nFirst + i] = std::uint8_t(std::clamp(int(dLevel), 0, 255));
        }
    }
}
} // namespace

int MRDScaleImage(const ConstPage &src, int nDpi, PageBuffer &scaled)
{
    if ((src.format != Format::GRAY && src.format != Format::RGB) || nDpi < 1)
        return ERR_NOTSUPPORT;
    const double dFactor = double(WORKING_DPI) / nDpi;
    const double dWidth = std::trunc(src.nWidth * dFactor), dHeight = std::trunc(src.nHeight * dFactor);
    if (std::min(dWidth, dHeight) < 2 || std::min(src.nWidth, src.nHeight) < 2)
        return ERR_NOTSUPPORT;
    const double dMost = nDpi < WORKING_DPI ? MOST_ENLARGED_PIXELS : MOST_PIXELS;
    PageBuffer page = dWidth * dHeight > dMost ? PageBuffer{} : MakePage(int(dWidth), int(dHeight), src.format);
    const int nBytes = page.RowBytes(), nPixelBytes = src.PixelBytes();
    const Columns columns = {MakeBuffer<int>(nBytes), MakeBuffer<double>(nBytes)};
    if (!page || !columns.offsets || !columns.fractions)
        return LogNoMemory(LOG_HERE);

    for (int i = 0; i < nBytes; ++i) {
        const Position column = PositionOf(i / nPixelBytes, src.nWidth, page.nWidth);
        columns.offsets[i] = column.nPixel * nPixelBytes + i % nPixelBytes;
        columns.fractions[i] = column.dFraction;
    }
    ForRows(page.nHeight, [&](int y) {
        const Position row = PositionOf(y, src.nHeight, page.nHeight);
        const auto scale = [&](auto... arguments) {
            src.IsColor() ? ScaleRow<3>(arguments...) : ScaleRow<1>(arguments...);
        };
        scale(page.Row(y), src.Row(row.nPixel), src.Row(row.nPixel + 1), row.dFraction, columns.offsets.get(),
              columns.fractions.get(), nBytes);
    });
    scaled = std::move(page);
    QM_LOG_AT(LOG_API, "MRD scale image finish.\n");
    return 0;
}
} // namespace mrz
