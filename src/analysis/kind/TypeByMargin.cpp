// A photo is printed up to its edges, where a document has a margin of bare paper. Only the outer tenth of an inch is
// looked at: the page is a photo when the main level of that margin is dark, or when less than 68 % of it lies within
// 15 levels of the main one. A photo with a white border therefore passes for a document, and dark backing round an
// uncropped sheet makes it a photo.
#include "analysis/kind/TypeSteps.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace pagekind
{
namespace
{
void CountLuminance(GrayHistogram &histogram, const ConstPage &part)
{
    const PixelLayout layout = LayoutOf(part.format);
    const int nStep = part.PixelBytes();
    for (int y = 0; y < part.nHeight; ++y) {
        const std::uint8_t *pPixel = part.Row(y);
        for (int x = 0; x < part.nWidth; ++x, pPixel += nStep) // the weights leave a gray level as it is
            ++histogram[(612 * pPixel[layout.nRed] + 1202 * pPixel[layout.nGreen] + 233 * pPixel[layout.nBlue] + 1024) /
                        2048];
    }
}

GrayHistogram HistogramOfMargin(const ConstPage &page, int nColumns, int nRows)
{
    const int nBetween = page.nHeight - 2 * nRows;
    GrayHistogram histogram = {};
    for (const int y : {0, page.nHeight - nRows})
        CountLuminance(histogram, page.Region(0, y, page.nWidth, nRows));
    for (const int x : {0, page.nWidth - nColumns})
        CountLuminance(histogram, page.Region(x, nRows, nColumns, nBetween));
    return histogram;
}

// Both levels included.
std::int64_t PixelsOf(const GrayHistogram &histogram, int nFrom, int nTo)
{
    return std::accumulate(histogram.begin() + std::max(nFrom, 0), histogram.begin() + std::min(nTo, 255) + 1,
                           std::int64_t(0));
}

// All 0 where there is only one level.
struct TwoClasses {
    int nSplit = 0; // the last level of the lower one
    double dLowerMean = 0, dUpperMean = 0;
};

// Otsu's method. HistogramStatistics rounds the variance in another order, and so picks the other of two splits that
// are equally good, as those of an even ramp are.
TwoClasses dtGetHistogramStatistics(const GrayHistogram &histogram)
{
    double dPixels = 0, dSum = 0; // whole numbers, and exact
    for (int nLevel = 0; nLevel < 256; ++nLevel) {
        dPixels += histogram[nLevel];
        dSum += double(nLevel) * histogram[nLevel];
    }
    TwoClasses best;
    double dBestVariance = 0, dLower = 0, dLowerSum = 0;
    for (int nLevel = 0; nLevel < 256; ++nLevel) {
        dLower += histogram[nLevel];
        dLowerSum += double(nLevel) * histogram[nLevel];
        const double dUpper = dPixels - dLower;
        if (dLower == 0 || dUpper == 0)
            continue;
        const TwoClasses classes{nLevel, dLowerSum / dLower, (dSum - dLowerSum) / dUpper};
        const double dApart = classes.dUpperMean - classes.dLowerMean;
        if (const double dVariance = dApart * dApart * dLower * dUpper / (dPixels * dPixels);
            dVariance > dBestVariance) {
            dBestVariance = dVariance;
            best = classes;
        }
    }
    return best;
}

// The peak next to the mean of the larger one of two classes, and not beyond the level that parts them.
int MainLevel(const GrayHistogram &histogram)
{
    const auto [nSplit, dLowerMean, dUpperMean] = dtGetHistogramStatistics(histogram);
    if (dUpperMean == 0) // all pixels are alike
        return int(std::ranges::max_element(histogram) - histogram.begin());
    const bool bMostlyLower = PixelsOf(histogram, 0, nSplit - 1) > PixelsOf(histogram, nSplit, 255);
    int nLevel = int(std::lround(bMostlyLower ? dLowerMean : dUpperMean));
    const auto rises = [&](int nStep) {
        const int nNext = nLevel + nStep;
        return nNext >= 0 && nNext <= 255 && histogram[nNext] > histogram[nLevel];
    };
    const int nStep = rises(1) ? 1 : -1;
    while (nLevel != nSplit && rises(nStep))
        nLevel += nStep;
    return nLevel;
}

int PixelsOfInches(double dInches, int nDpi)
{
    return int(dInches * nDpi + 0.5);
}
} // namespace

bool dtCheckPhoto(const GrayHistogram &margin, int nPhotoThreshold)
{
    constexpr int SAME_TONE = 15, EVEN_FROM_PERCENT = 68;
    const int nLevel = MainLevel(margin);
    const bool bPhoto = nLevel < nPhotoThreshold || 100 * PixelsOf(margin, nLevel - SAME_TONE, nLevel + SAME_TONE) <
                                                        EVEN_FROM_PERCENT * PixelsOf(margin, 0, 255);
    QM_LOG(LOG_ENGINE, "Out: pnIsPhoto[0]=%d\n", bPhoto);
    return bPhoto;
}

DocType TypeByMargin(const ConstPage &page, Resolution resolution, int nPhotoThreshold, const LogPlace &entry)
{
    constexpr double MARGIN_INCHES = 0.1;
    if (PixelsOfInches(2 * MARGIN_INCHES, resolution.nX) >= page.nWidth ||
        PixelsOfInches(2 * MARGIN_INCHES, resolution.nY) >= page.nHeight) {
        QM_LOG_FROM(LOG_API, entry,
                    "Warning!! Detect range is bigger than image size. No need to check document type.\n");
        return QMDTType_None;
    }
    const int nColumns = PixelsOfInches(MARGIN_INCHES, resolution.nX),
              nRows = PixelsOfInches(MARGIN_INCHES, resolution.nY);
    QM_LOG_FROM(LOG_ENGINE, entry, "lSampleWidth=%d, lSampleHeight=%d\n", nColumns, nRows);
    return dtCheckPhoto(HistogramOfMargin(page, nColumns, nRows), nPhotoThreshold) ? QMDTType_Photo : QMDTType_None;
}
} // namespace pagekind
