// The page as gray levels, and its thumbnail.
#include "bilevel/regions/Steps.h"

#include "image/levels/GrayRows.h"
#include "image/levels/LevelCounter.h"
#include "platform/Vectors.h"

#include <algorithm>
#include <cstring>

namespace bilevel
{
namespace
{
// Copies the first byte of each pixel; the caller picks the channel by moving pSrc.
template <int PIXEL_BYTES>
VECTOR_FORMS void TakeChannel(std::uint8_t *__restrict pDst, const std::uint8_t *__restrict pSrc, int nPixels)
{
    for (int x = 0; x < nPixels; ++x)
        pDst[x] = pSrc[std::int64_t(x) * PIXEL_BYTES];
}

// Channel 0 stands for luminance, 1 to 3 for that byte of the pixel alone.
template <int PIXEL_BYTES> void ConvertRow(std::uint8_t *pDst, const std::uint8_t *pSrc, int nPixels, int nChannel)
{
    if (nChannel == 0)
        LuminanceRow<PIXEL_BYTES>(pDst, pSrc, nPixels);
    else
        TakeChannel<PIXEL_BYTES>(pDst, pSrc + nChannel - 1, nPixels);
}

// One row of the thumbnail without its margins, from N rows of the page.
template <int N>
VECTOR_FORMS void ReduceRow(std::uint8_t *pDst, const std::uint8_t *pSrc, std::int64_t llStride, int nPixels)
{
    // The row is done in pieces so that the column sums fit a small fixed buffer on the stack,
    // whatever the page width.
    constexpr int CHUNK = 256;
    alignas(64) std::uint16_t aunSums[CHUNK * N];
    for (int nFirst = 0; nFirst < nPixels; nFirst += CHUNK) {
        const int nCount = std::min(CHUNK, nPixels - nFirst);
        for (int x = 0; x < nCount * N; ++x) {
            // 16 bits are enough: with N = 6 the largest sum is 36 * 255 = 9180.
            std::uint16_t unSum = 0;
            for (int y = 0; y < N; ++y)
                unSum = std::uint16_t(unSum + pSrc[y * llStride + x]);
            aunSums[x] = unSum;
        }
        for (int x = 0; x < nCount; ++x) {
            std::uint16_t unSum = 0;
            for (int i = 0; i < N; ++i)
                unSum = std::uint16_t(unSum + aunSums[x * N + i]);
            // Rounds down: 10, 11, 11 and 11 add up to 43 and give 10.
            pDst[x] = std::uint8_t(unSum / (N * N));
        }
        pSrc += CHUNK * N;
        pDst += CHUNK;
    }
}

// The reduction must be 1, 2, 3, 4 or 6: any other value, 5 included, gets the reducer for 6,
// which would read more pixels than the caller steps over.
auto RowReducer(int nReduction)
{
    switch (nReduction) {
    case 1:
        return ReduceRow<1>;
    case 2:
        return ReduceRow<2>;
    case 3:
        return ReduceRow<3>;
    case 4:
        return ReduceRow<4>;
    default:
        return ReduceRow<6>;
    }
}

// Both ends belong to the band.
struct Band {
    int nLow, nHigh;
    bool Has(std::uint8_t byLevel) const { return byLevel >= nLow && byLevel <= nHigh; }
};

// The range bkmin to bkmax, or the single level byBacking where bkmax is 0, widened by 10 each way
// and kept within 0 to 255. A backing of 5 alone gives 0 to 15.
Band BackingBand(const PageStudy &page)
{
    const ThresholdContext &context = page.context;
    const int nLow = context.bkmax != 0 ? context.bkmin : page.byBacking;
    const int nHigh = context.bkmax != 0 ? context.bkmax : page.byBacking;
    return {std::max(nLow - 10, 0), std::min(nHigh + 10, 255)};
}

// Counts the part of a row that lies between the backing at its ends.
void CountPaper(LevelCounter &counter, const std::uint8_t *pFirst, const std::uint8_t *pEnd, const Band &band)
{
    // All of 16 pixels at once, as a whole row may look like the backing.
    const auto areBacking = [&](const std::uint8_t *pPixels) {
        int nOther = 0;
        for (int i = 0; i < 16; ++i)
            nOther |= !band.Has(pPixels[i]);
        return nOther == 0;
    };
    // Whole blocks first, then single pixels up to the exact edge. Only the ends are trimmed:
    // pixels of the same levels between them are counted.
    while (pEnd - pFirst >= 16 && areBacking(pFirst))
        pFirst += 16;
    while (pFirst < pEnd && band.Has(*pFirst))
        ++pFirst;
    // The right end stops at pFirst, so a row that is all backing leaves an empty stretch and adds
    // nothing.
    while (pEnd - pFirst >= 16 && areBacking(pEnd - 16))
        pEnd -= 16;
    while (pEnd > pFirst && band.Has(pEnd[-1]))
        --pEnd;
    counter.Count(pFirst, pEnd);
}

// Repeats the first and the last row of the picture. They are copied at full width, so their side
// margins must have been filled before.
void FillVerticalMargins(PageStudy &page)
{
    const std::size_t nWidth = std::size_t(page.nThumbnailWidth);
    const auto row = [&](int y) { return page.thumbnail.get() + page.ThumbnailPlace(y, 0); };
    for (int i = 0; i < page.nMargin; ++i) {
        std::memcpy(row(i), row(page.nMargin), nWidth);
        std::memcpy(row(page.nThumbnailHeight - 1 - i), row(page.nThumbnailHeight - 1 - page.nMargin), nWidth);
    }
}
} // namespace

// Converts, reduces and counts in one pass, a thumbnail row at a time. The counts are added to
// hist, which the caller has to clear first.
void PadReduce(PageStudy &page, const std::uint8_t *pPixels, std::int64_t llBytesPerLine, int nPixelBytes, int nChannel,
               std::uint32_t (&hist)[PEAK_HISTOGRAM])
{
    const auto pfnConvert = nPixelBytes == 3 ? ConvertRow<3> : ConvertRow<4>;
    const auto pfnReduce = RowReducer(page.nReduction);
    const int N = page.nReduction, nMargin = page.nMargin, nPixels = page.nWidth / N, nRows = page.nHeight / N;
    const PaperRect &area = page.context.ImageArea;
    const Band band = BackingBand(page);
    // After the last row of the thumbnail a few of the page may be left.
    CountRows(nRows + 1, {hist}, [&](int Y, LevelCounter *pCounters) {
        // With 1003 rows and N = 4 there are 250 thumbnail rows, and the extra turn takes page
        // rows 1000 to 1002. It is empty when the height divides evenly.
        const int nFirst = N * Y, nEnd = Y < nRows ? nFirst + N : page.nHeight;
        // Has to come before the reducing and counting, which read these rows back through
        // GrayRow. Pages of one byte per pixel are read where they are.
        if (nPixelBytes > 1) {
            for (int y = nFirst; y < nEnd; ++y)
                pfnConvert(page.converted.get() + y * page.llGrayStride, pPixels + y * llBytesPerLine, page.nWidth,
                           nChannel);
            Prefetch(pPixels + nEnd * llBytesPerLine, N * llBytesPerLine);
        }
        if (Y < nRows) {
            std::uint8_t *pRow = page.thumbnail.get() + page.ThumbnailPlace(Y + nMargin, nMargin);
            InVectors(nPixels, [&](int x, int nCount) {
                pfnReduce(pRow + x, page.GrayRow(nFirst) + N * x, page.llGrayStride, nCount);
            });
            // The side margins repeat the outermost pixels, so this has to wait until the row is
            // reduced.
            std::memset(pRow - nMargin, pRow[0], std::size_t(nMargin));
            std::memset(pRow + nPixels, pRow[nPixels - 1], std::size_t(nMargin));
        }
        // The row area.bottom counts as well, as far as it is on the page.
        for (int y = std::max(nFirst, area.top); y < std::min(nEnd, area.bottom + 1); ++y)
            CountPaper(pCounters[0], page.GrayRow(y) + area.left, page.GrayRow(y) + area.right, band);
    });
    // If 0 lies in the band, CountPaper would have trimmed such a row away completely, so nothing
    // is added.
    if (area.bottom == page.nHeight && !band.Has(0)) // the area's last row lies below the page, which is black there
        hist[0] += std::uint32_t(area.right - area.left);
}

// Sets up the gray rows first, as PadReduce reads them through the page, then the thumbnail with
// its margins, and last the levels drawn from the histogram.
void PrepareGrayPlane(PageStudy &page, const std::uint8_t *pSrc, const NIDATA &ni)
{
    const int nPixelBytes = ni.InImage.BitsPerPixel / 8;
    const std::int64_t llBytesPerLine = ni.InImage.BytesPerLine;
    int nChannel = 0;
    // A gray page is used in place, without a copy, so pSrc has to stay valid for as long as page
    // reads its rows.
    page.pGray = pSrc;
    page.llGrayStride = llBytesPerLine;
    if (nPixelBytes > 1) {
        // Skips the leading byte that is not a colour, so that channels 1 to 3 are the colours
        // here too.
        if (nPixelBytes == 4 && (ni.InImage.ScanMode & COLORIMAGE_XRGB))
            ++pSrc;
        page.pGray = page.converted.get();
        page.llGrayStride = page.nWidth;
        // A filter in the record decides the channel; only with 0 is it chosen from the page, and
        // only then can the sensitivity go up.
        nChannel = std::min<int>(ni.OutImage.BW.ColorFilter, 3);
        if (nChannel == 0) {
            nChannel = ChooseChannel(page, pSrc, llBytesPerLine, nPixelBytes);
            if (nChannel != 0)
                page.context.nSensitivity += 5;
        }
    }
    std::uint32_t hist[PEAK_HISTOGRAM]{};
    PadReduce(page, pSrc, llBytesPerLine, nPixelBytes, nChannel, hist);
    FillVerticalMargins(page);

    // 32 bits would not hold the sum: about 17 million white pixels are enough to overflow them.
    std::uint64_t ullCount = 0, ullSum = 0;
    for (int i = 0; i < 256; ++i) {
        ullCount += hist[i];
        ullSum += std::uint64_t(hist[i]) * std::uint64_t(i);
    }
    // The count is 0 when every row was all backing; the mean is then 0.
    page.byMean = ullCount ? std::uint8_t(ullSum / ullCount) : 0;
    AnalyseHistogramLevels(page, hist, std::uint32_t(ullCount));
    page.byBlack = std::uint8_t(std::min<int>(page.byBlack, page.context.valley[9]));
}
} // namespace bilevel
