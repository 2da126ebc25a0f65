// Row by row the page becomes gray, through a gamma table where the paper is dark, and every k rows make one row of
// the thumbnail while they are still at hand.
#include "bilevel/blocks/Thumbnail.h"

#include "base/Threads.h"
#include "bilevel/CountLevels.h"
#include "bilevel/Wording.h"
#include "image/DebugImage.h"
#include "image/levels/GrayRows.h"
#include "image/Record.h"
#include "platform/Vectors.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace bilevel
{
namespace
{
constexpr int PAPER_LEVEL = 165;

// Convert and IsGrayPlane both ask here, so that they agree on whether levels change. Above 165
// only convertgamma brings in the table, which then darkens.
bool NeedsGamma(std::uint8_t byMean, std::uint8_t convertgamma)
{
    return byMean <= PAPER_LEVEL || convertgamma != 0;
}

// Gray rows

using GrayRow = void (*)(std::uint8_t *pDst, const std::uint8_t *pSrc, int nCount);

void CopyRow(std::uint8_t *pDst, const std::uint8_t *pSrc, int nCount)
{
    std::memcpy(pDst, pSrc, std::size_t(nCount));
}

template <int PIXEL_BYTES>
VECTOR_FORMS void ChannelRow(std::uint8_t *__restrict pDst, const std::uint8_t *pSrc, int nCount)
{
#pragma omp simd
    for (int i = 0; i < nCount; ++i)
        pDst[i] = pSrc[i * PIXEL_BYTES];
}

// How the page's rows become gray.
struct GraySource {
    const std::uint8_t *pFirst;
    std::uint32_t unStride;
    GrayRow pfnRow;
    const std::uint8_t *pTable; // null: levels stay as they are

    void GetRow(std::uint8_t *pDst, int y, int nCount) const
    {
        const std::uint8_t *pRow = pFirst + std::int64_t(y) * unStride;
        // A source that is gray already is not copied first when there is a table: MapLevels reads
        // the page's row directly. Otherwise the gray row goes into pDst and any table is applied
        // there in place.
        if (!pTable || pfnRow != CopyRow) {
            pfnRow(pDst, pRow, nCount);
            pRow = pDst;
        }
        if (pTable)
            MapLevels(pDst, pRow, nCount, pTable);
    }
};

GraySource GraySourceOf(const std::uint8_t *pSrc, const NIDATA &ni)
{
    // A filter above 3 counts as 3, which keeps the offset nFilter - 1 within the three channels.
    // Below 24 bits the filter has no effect.
    const int nBits = ni.InImage.BitsPerPixel, nFilter = std::min<int>(ni.OutImage.BW.ColorFilter, 3);
    GraySource source{pSrc, ni.InImage.BytesPerLine, CopyRow, nullptr};
    if (nBits < 24)
        return source;
    if (nBits != 24 && (ni.InImage.ScanMode & COLORIMAGE_XRGB))
        ++source.pFirst;
    if (nFilter == 0) {
        source.pfnRow = nBits == 24 ? LuminanceRow<3> : LuminanceRow<4>;
    } else {
        source.pfnRow = nBits == 24 ? ChannelRow<3> : ChannelRow<4>;
        // This adds to the step over the X byte: on a 32-bit XRGB page filter 2 starts at byte 2
        // of the pixel.
        source.pFirst += nFilter - 1;
    }
    return source;
}

// The gamma table that carries the level nMean to PAPER_LEVEL. The constants are ln(165 / 255) and 1 / 255, the latter
// once as a float.
void MakeGammaTable(std::uint8_t (&abyTable)[256], int nMean)
{
    abyTable[255] = 255;
    if (nMean == 255) // no exponent carries the highest level down
        return;
    // Solves (nMean / 255) ^ e = 165 / 255. A mean of 100 gives e = 0.465, and level 50 becomes
    // 120; a mean of 200 gives 1.79, and level 100 becomes 48. For a mean of 0 the logarithm is
    // minus infinity, so e is 0 and the whole table 255.
    const double dExponent = -0.4353180712578455 / std::log(nMean * 0.00392156862745098);
    for (int i = 0; i < 256; ++i)
        abyTable[i] = std::uint8_t(std::pow(double(float(i) * 0.003921569f), dExponent) * 255.0 + 0.5);
}

// Thumbnail

// The means of one row of K by K blocks.
template <int K>
VECTOR_FORMS void MeanRow(std::uint8_t *__restrict pDst, const std::uint8_t *pRows, std::int64_t llStride, int nBlocks)
{
    constexpr int CHUNK = 256;
    // 16 bits hold the sum of a whole block: at most 64 * 255 = 16320 for K = 8. From K = 17 on it
    // could pass 65535.
    std::uint16_t aunSums[K * CHUNK];
    for (int nDone = 0; nDone < nBlocks; nDone += CHUNK) {
        const std::uint8_t *pChunk = pRows + nDone * K;
        const int nCount = std::min(CHUNK, nBlocks - nDone);
#pragma omp simd
        // Columns are summed over the K rows first, then K neighbouring sums make a block. With K
        // = 2, the rows 10 20 and 30 41 give 40 and 61, and 101 / 4 is cut to 25.
        for (int i = 0; i < K * nCount; ++i) {
            std::uint16_t unSum = 0;
            for (int y = 0; y < K; ++y)
                unSum = std::uint16_t(unSum + pChunk[y * llStride + i]);
            aunSums[i] = unSum;
        }
#pragma omp simd
        for (int i = 0; i < nCount; ++i) {
            std::uint16_t unSum = 0;
            for (int x = 0; x < K; ++x)
                unSum = std::uint16_t(unSum + aunSums[K * i + x]);
            pDst[nDone + i] = std::uint8_t(unSum / (K * K));
        }
    }
}

// One above the lowest level up to which the thumbnail has more pixels than 1 % of the page's (not of its own). It is
// 0.5 % when bHalve is set and the thumbnail has pure black. 1 when there is no such level.
std::uint8_t BlackPoint(const std::uint8_t *pThumbnail, std::int64_t llCount, std::int64_t llPixels, bool bHalve)
{
    // As the limit is measured on the page, its share of the thumbnail grows with the blocks: 1 %
    // of the page is about 4 % of the thumbnail for K = 2, but 64 % for K = 8.
    const std::int64_t llDark = llPixels / (bHalve && CountUpTo(pThumbnail, llCount, 0) != 0 ? 200 : 100);
    // Catches an empty thumbnail too, and a tiny page: 15 by 15 pixels with K = 8 give one
    // thumbnail pixel against a limit of 2. Past this test level 255 must qualify, which the
    // search relies on.
    if (llCount <= llDark)
        return 1;
    int nLow = 0, nHigh = 255;
    // The count cannot fall as the level rises, so the lowest level that qualifies stays within
    // nLow to nHigh while the range is halved.
    while (nLow < nHigh) {
        const int nMiddle = (nLow + nHigh) / 2;
        if (CountUpTo(pThumbnail, llCount, std::uint8_t(nMiddle)) > llDark)
            nHigh = nMiddle;
        else
            nLow = nMiddle + 1;
    }
    return std::uint8_t(nLow + 1);
}

// Returns the black point.
template <int K>
std::uint8_t Reduce(std::uint8_t *pImage, std::uint8_t *pThumbnail, const GraySource &source, const NIDATA &ni)
{
    const int nWidth = int(ni.InImage.Pixel), nHeight = int(ni.InImage.Line);
    const int nThumbWidth = nWidth / K, nThumbHeight = nHeight / K;
    // Without pImage the page itself is averaged, as rows of nWidth bytes without padding, filter
    // or table. IsGrayPlane tells when that is right.
    const std::uint8_t *pGray = pImage ? pImage : source.pFirst;
    ForRows(nThumbHeight, [&](int y) {
        const std::int64_t llRows = std::int64_t(y) * K * nWidth;
        for (int i = 0; i < K && pImage; ++i)
            source.GetRow(pImage + llRows + std::int64_t(i) * nWidth, y * K + i, nWidth);
        MeanRow<K>(pThumbnail + std::int64_t(y) * nThumbWidth, pGray + llRows, nWidth, nThumbWidth);
    });
    // Rows that fill no block still belong to the image: of 100 rows with K = 3, row 99 is
    // converted here and has no part in the thumbnail.
    for (int y = nThumbHeight * K; y < nHeight && pImage; ++y)
        source.GetRow(pImage + std::int64_t(y) * nWidth, y, nWidth);

    return BlackPoint(pThumbnail, std::int64_t(nThumbWidth) * nThumbHeight, std::int64_t(nWidth) * nHeight,
                      ni.InImage.BitsPerPixel < 24 && !source.pTable);
}

// pMean brings the mean level in and takes the black point out, so the table must be made before
// Reduce returns.
template <int K>
void Convert(std::uint8_t *pImage, const std::uint8_t *pSrc, std::uint8_t *pThumbnail, const NIDATA &ni,
             std::uint8_t *pMean, std::uint8_t convertgamma)
{
    GraySource source = GraySourceOf(pSrc, ni);
    // The zeros count for a mean of 255: MakeGammaTable then sets the last entry alone, and every
    // lower level becomes 0.
    std::uint8_t abyTable[256]{};
    const bool bGamma = NeedsGamma(*pMean, convertgamma);
    if (bGamma) {
        MakeGammaTable(abyTable, *pMean);
        source.pTable = abyTable;
    }
    *pMean = Reduce<K>(pImage, pThumbnail, source, ni);
    if (K == 8 && bGamma && ni.InImage.BitsPerPixel < 24)
        SaveDebugImage(0, PackedView(pImage, int(ni.InImage.Pixel), int(ni.InImage.Line)), ResolutionOf(ni),
                       "dynamic_gray1.tif");
}
} // namespace

// Tells whether pImage may be null in the conversions below. Ask before converting, as that
// overwrites the mean.
bool IsGrayPlane(const NIDATA &ni, std::uint8_t byMean, std::uint8_t convertgamma)
{
    return ni.InImage.BitsPerPixel < 24 && ni.InImage.BytesPerLine == ni.InImage.Pixel &&
           !NeedsGamma(byMean, convertgamma);
}

// pThumbnail takes (Pixel / 2) * (Line / 2) bytes, and pImage, unless null, Pixel * Line.
void Convert200dpiGamma(std::uint8_t *pImage, const std::uint8_t *pSrc, std::uint8_t *pThumbnail, const NIDATA *pNi,
                        std::uint8_t *pMean, std::uint8_t convertgamma)
{
    const LogScope scope(LOG_PLAIN, LOG_HERE, STEP);
    Convert<2>(pImage, pSrc, pThumbnail, *pNi, pMean, convertgamma);
}

void Convert300dpiGamma(std::uint8_t *pImage, const std::uint8_t *pSrc, std::uint8_t *pThumbnail, const NIDATA *pNi,
                        std::uint8_t *pMean, std::uint8_t convertgamma)
{
    const LogScope scope(LOG_PLAIN, LOG_HERE, STEP);
    Convert<3>(pImage, pSrc, pThumbnail, *pNi, pMean, convertgamma);
}

void Convert600dpiGamma(std::uint8_t *pImage, const std::uint8_t *pSrc, std::uint8_t *pThumbnail, const NIDATA *pNi,
                        std::uint8_t *pMean, std::uint8_t convertgamma)
{
    const LogScope scope(LOG_PLAIN, LOG_HERE, STEP);
    Convert<4>(pImage, pSrc, pThumbnail, *pNi, pMean, convertgamma);
}

// Of the four, only this one, with its 8 by 8 blocks, can reach SaveDebugImage.
void ConvertNdpiGamma(std::uint8_t *pImage, const std::uint8_t *pSrc, std::uint8_t *pThumbnail, const NIDATA *pNi,
                      std::uint8_t *pMean, std::uint8_t convertgamma)
{
    const LogScope scope(LOG_PLAIN, LOG_HERE, STEP);
    Convert<8>(pImage, pSrc, pThumbnail, *pNi, pMean, convertgamma);
}
} // namespace bilevel
