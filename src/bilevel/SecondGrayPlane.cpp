// The page as gray levels, and its thumbnail.
#include "bilevel/SecondSteps.h"

#include "base/Threads.h"

#include <algorithm>
#include <cstring>

namespace
{
// Turns the page into gray levels, shrinks these to a thumbnail with margins and draws the black
// and paper levels from a histogram. PrepareGrayPlane first points pGray and llGrayStride at the
// source, or at the converted plane for colour, because the reduction reads through them.
// PadReduce then converts and averages the rows in parallel, and FillVerticalMargins follows,
// since it copies finished rows. The histogram and its analysis come last.
template <int PIXEL_BYTES>
[[gnu::target_clones("arch=x86-64-v4", "avx2", "default")]] void
ConvertRow(std::uint8_t *pDst, const std::uint8_t *pSrc, int nPixels, int nChannel)
{
    // A channel from 1 to 3 is taken alone as the gray level, so 2 reads the byte at offset 1; 0
    // mixes all three.
    if (nChannel != 0) {
        for (int x = 0; x < nPixels; ++x)
            pDst[x] = pSrc[std::int64_t(x) * PIXEL_BYTES + nChannel - 1];
        return;
    }
    for (int x = 0; x < nPixels; ++x) {
        const std::uint8_t *pPixel = pSrc + std::int64_t(x) * PIXEL_BYTES;
        // The weights add up to 10: three bytes of 255 make 2550, which fits 16 bits, and give 255
        // again.
        pDst[x] = std::uint8_t(std::uint16_t(3 * pPixel[0] + 6 * pPixel[1] + pPixel[2]) / 10);
    }
}

// One row of the thumbnail without its margins, from N rows of the page.
template <int N>
[[gnu::target_clones("arch=x86-64-v4", "avx2", "default")]] void ReduceRow(std::uint8_t *pDst, const std::uint8_t *pSrc,
                                                                           std::int64_t llStride, int nPixels)
{
    constexpr int CHUNK = 256;
    std::uint16_t aunSums[CHUNK * N];
    for (int nFirst = 0; nFirst < nPixels; nFirst += CHUNK) {
        const int nCount = std::min(CHUNK, nPixels - nFirst);
        // Sums each column over N rows first; six rows reach 6 * 255 = 1530 at most, so 16 bits
        // are enough.
        for (int x = 0; x < nCount * N; ++x) {
            std::uint16_t unSum = 0;
            for (int y = 0; y < N; ++y)
                unSum = std::uint16_t(unSum + pSrc[y * llStride + x]);
            aunSums[x] = unSum;
        }
        for (int x = 0; x < nCount; ++x) {
            unsigned unSum = 0;
            for (int i = 0; i < N; ++i)
                unSum += aunSums[x * N + i];
            // Rounds down: for N = 2, the levels 10, 10, 11 and 12 add up to 43 and give 10.
            pDst[x] = std::uint8_t(unSum / (N * N));
        }
        pSrc += CHUNK * N;
        pDst += CHUNK;
    }
}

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
    // Only a reduction of 6 may arrive here, as PadReduce steps through the page by nReduction
    // itself.
    default:
        return ReduceRow<6>;
    }
}

// The rows of the thumbnail, its left and right margins included. Colour pixels become gray on the way.
void PadReduce(SecondPage &page, const std::uint8_t *pPixels, std::int64_t llBytesPerLine, int nPixelBytes,
               int nChannel)
{
    const auto pfnConvert = nPixelBytes == 3 ? ConvertRow<3> : ConvertRow<4>;
    const auto pfnReduce = RowReducer(page.nReduction);
    const int N = page.nReduction, nMargin = page.nMargin, nPixels = page.nWidth / N, nRows = page.nHeight / N;
    ForRows(nRows + 1, [&](int Y) { // after the last row of the thumbnail a few of the page may be left
        // With 103 rows and N = 4 there are 25 thumbnail rows, and Y = 25 merely converts rows 100
        // to 102.
        const int nEnd = Y < nRows ? N * (Y + 1) : page.nHeight;
        // Has to precede pfnReduce, which reads these rows. Each Y converts just its own, so no
        // task waits for another.
        if (nPixelBytes > 1)
            for (int y = N * Y; y < nEnd; ++y)
                pfnConvert(page.converted.get() + y * page.llGrayStride, pPixels + y * llBytesPerLine, page.nWidth,
                           nChannel);
        if (Y == nRows)
            return;
        std::uint8_t *pRow = page.thumbnail.get() + page.ThumbnailPlace(Y + nMargin, nMargin);
        pfnReduce(pRow, page.GrayRow(N * Y), page.llGrayStride, nPixels);
        // Repeats the outermost pixels sideways, which needs nPixels to be at least 1.
        std::memset(pRow - nMargin, pRow[0], std::size_t(nMargin));
        std::memset(pRow + nPixels, pRow[nPixels - 1], std::size_t(nMargin));
    });
}

void FillVerticalMargins(SecondPage &page)
{
    const std::size_t nWidth = std::size_t(page.nThumbnailWidth);
    const auto row = [&](int y) { return page.thumbnail.get() + page.ThumbnailPlace(y, 0); };
    // With a margin of 2 and a height of 10, rows 0 and 1 repeat row 2, and rows 9 and 8 repeat
    // row 7.
    for (int i = 0; i < page.nMargin; ++i) {
        std::memcpy(row(i), row(page.nMargin), nWidth);
        std::memcpy(row(page.nThumbnailHeight - 1 - i), row(page.nThumbnailHeight - 1 - page.nMargin), nWidth);
    }
}
} // namespace

bool PrepareGrayPlane(SecondPage &page, const std::uint8_t *pSrc, const NIDATA &ni)
{
    const int nPixelBytes = ni.InImage.BitsPerPixel / 8;
    const std::int64_t llBytesPerLine = ni.InImage.BytesPerLine;
    int nChannel = 0;
    page.pGray = pSrc;
    page.llGrayStride = llBytesPerLine;
    if (nPixelBytes > 1) {
        // Steps over the unused leading byte, so that the colours lie at offsets 0 to 2, where
        // ConvertRow reads.
        if (nPixelBytes == 4 && (ni.InImage.ScanMode & COLORIMAGE_XRGB))
            ++pSrc;
        page.pGray = page.converted.get();
        page.llGrayStride = page.nWidth;
        nChannel = std::min<int>(ni.OutImage.BW.ColorFilter, 3);
        if (nChannel == 0) {
            nChannel = ChooseChannel(page, pSrc, llBytesPerLine, nPixelBytes);
            if (nChannel != 0)
                page.context.nSensitivity += 5;
        }
    }
    PadReduce(page, pSrc, llBytesPerLine, nPixelBytes, nChannel);
    FillVerticalMargins(page);

    std::uint32_t hist[PEAK_HISTOGRAM]{};
    std::uint32_t unTotal = 0;
    // On failure the gray plane and thumbnail are already filled, but the levels are not analysed.
    if (!MeasurePaperHistogram(page, hist, &unTotal))
        return false;
    AnalyseHistogramLevels(page, hist, unTotal);
    // Can only lower byBlack.
    page.byBlack = std::uint8_t(std::min<int>(page.byBlack, page.context.valley[9]));
    return true;
}
