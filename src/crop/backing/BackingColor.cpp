// The colour of the backing, its level in the middle and at both ends, and whether these can be trusted in the search
// for edges.
//
// All is measured on a sample of the band of backing: the white balance as the most frequent Cb and Cr, the level as a
// mean without outliers, and the ends as the means of their outermost columns. The measurement fails where the band has
// no single level, is too rough, or contradicts the level that the caller has declared.
#include "crop/backing/Backing.h"
#include "crop/backing/BackingSteps.h"
#include "crop/backing/Belief.h"
#include "crop/samples/Pixels.h"
#include "crop/samples/Samples.h"

#include <array>
#include <cstdlib>
#include <numeric>

namespace crop
{
namespace
{

constexpr int END_COLUMNS = 20; // of a sample
constexpr int BLACK_UP_TO = 24;

using Histogram = std::array<std::int64_t, 256>;

// The peak of the histogram after smoothing over five bins; of equal peaks the first.
int ModeOf(const Histogram &histogram)
{
    int nMode = 128;
    std::int64_t llMost = 0;
    for (int nLevel = 0; nLevel < 256; ++nLevel) {
        const int nFrom = std::max(nLevel - 2, 0), nTo = std::min(nLevel + 3, 256);
        const std::int64_t llMean =
            std::accumulate(histogram.begin() + nFrom, histogram.begin() + nTo, std::int64_t(0)) / (nTo - nFrom);
        if (llMean > llMost) {
            llMost = llMean;
            nMode = nLevel;
        }
    }
    return nMode;
}

// Half an inch in the middle is left out: a calibration line may run there.
void cdcGetWBPoint(const ConstPage &rows, Resolution resolution, CDCBacking &backing)
{
    LogScope scope(LOG_VALUES, LOG_HERE);
    if (!rows.IsColor())
        return;
    const PixelReader pixels(rows.format);
    const int nGap = tr((resolution.nX + 1.0) * 0.5), xGap = rows.nWidth / 2 - nGap / 2;
    Histogram cb = {}, cr = {};
    const auto count = [&](const std::uint8_t *pRow, int xFrom, int xTo) {
        for (int x = xFrom; x < xTo; ++x) {
            ++cb[pixels.Cb(pRow, x) + 128];
            ++cr[pixels.Cr(pRow, x) + 128];
        }
    };
    for (int y = 0; y < rows.nHeight; ++y) {
        count(rows.Row(y), 0, xGap);
        count(rows.Row(y), xGap + nGap, rows.nWidth);
    }
    backing.backgroundWBCbStep = 128 - ModeOf(cb);
    backing.backgroundWBCrStep = 128 - ModeOf(cr);
    QM_LOG(LOG_VALUES, "backgroundWB: CbStep=%d, CrStep=%d\n", backing.backgroundWBCbStep, backing.backgroundWBCrStep);
}

// Room for the sample of a page.
int MakeSample(const ConstPage &page, Resolution resolution, PageBuffer &sample)
{
    const SampleSize size = cdcGetResizeInfo(page.nWidth, page.nHeight, SampleScaleOf(resolution));
    if (size.nMessage != MSG_SUCCESS)
        return size.nMessage;
    sample = MakePageRetry(size.nWidth, size.nHeight);
    return sample ? MSG_SUCCESS : cdcNoMemory(LOG_HERE, std::uint64_t(size.nWidth) * size.nHeight);
}

int SampleLuminanceOf(const ConstPage &page, Resolution resolution, PageBuffer &sample)
{
    const int nMessage = MakeSample(page, resolution, sample);
    return nMessage == MSG_SUCCESS ? cdcResize(page, {SampleScaleOf(resolution)}, sample) : nMessage;
}

template <class Term> std::int64_t SumOf(const ConstPage &sample, Term term)
{
    std::int64_t llSum = 0;
    for (int y = 0; y < sample.nHeight; ++y)
        for (int x = 0; x < sample.nWidth; ++x)
            llSum += term(sample.Row(y)[x]);
    return llSum;
}

// The mean of the pixels within nReach of a level; negative when there are none.
int MeanNear(const ConstPage &sample, int nCentre, int nReach)
{
    const auto isNear = [=](int nLevel) { return std::abs(nLevel - nCentre) <= nReach; };
    const std::int64_t llCount = SumOf(sample, isNear);
    const std::int64_t llSum = SumOf(sample, [=](int nLevel) { return isNear(nLevel) ? nLevel : 0; });
    return llCount ? int(float(llSum) / float(llCount) + 0.5f) : -1;
}

struct BackingEnd {
    int nLevel, nDeviation;
};

BackingEnd MeasureEnd(const ConstPage &sample, bool bLeft)
{
    const int nColumns = std::min(END_COLUMNS, sample.nWidth);
    const ConstPage end = sample.Region(bLeft ? 0 : sample.nWidth - nColumns, 0, nColumns, sample.nHeight);
    const auto meanDistanceFrom = [&](int nFrom) {
        const std::int64_t llSum = SumOf(end, [=](int nLevel) { return std::abs(nLevel - nFrom); });
        return int(float(llSum) * (1 / float(nColumns * end.nHeight)) + 0.5f);
    };
    const int nLevel = meanDistanceFrom(0);
    return {nLevel, meanDistanceFrom(nLevel)};
}

// False when the sample shows no one level, or not the one that the caller has declared.
bool MeasureLevel(const ConstPage &sample, const CDCDefaultBacking &defaults, CDCBacking &backing)
{
    int nLevel = MeanNear(sample, 0, 255);
    if (nLevel <= 160)
        nLevel = MeanNear(sample, nLevel, 38); // without bright dust and streaks
    if (nLevel < 0) {
        QM_LOG(LOG_API, "Warning!! No background!\n");
        return false;
    }
    if (ContradictsCaller(nLevel, defaults)) {
        QM_LOG(LOG_API, "Warning!! No background! BackgroundVal=%d, UserDefinedBGColor=%d, InitBackgroundVal=%d\n",
               backing.backgroundVal, defaults.nDefaultSetUserDefinedBGColor, defaults.DefaultBackgroundColor);
        return false;
    }
    backing.nDoGetBackground = true;
    backing.backgroundVal = nLevel;
    backing.backgroundValL = backing.nDoDetectSide ? MeasureEnd(sample, true).nLevel : nLevel;
    backing.backgroundValR = backing.nDoDetectSide ? MeasureEnd(sample, false).nLevel : nLevel;
    return true;
}

// Measures the backing's level and the steps that count as an edge on it. A backing that is too rough to give a step
// keeps the default one.
int cdcGetBackgroundValue(const BackingRequest &request, bool bUseLuminance, CDCBacking &backing)
{
    LogScope scope(LOG_VALUES, LOG_HERE, MESSAGES);
    PageBuffer luminance, chroma;
    if (const int nSampled = SampleLuminanceOf(request.backing, request.resolution, luminance); nSampled != MSG_SUCCESS)
        return scope.Out(nSampled);
    if (!MeasureLevel(luminance, request.defaults, backing))
        return scope.Out(CDC_NOBACKGROUND);
    const int nMessage = FindLuminanceSteps(luminance, bUseLuminance, backing);
    if (nMessage < MSG_SUCCESS || !request.bUseChroma || !request.firstRows.IsColor())
        return scope.Out(nMessage);

    if (const int nMade = MakeSample(request.firstRows, request.resolution, chroma); nMade != MSG_SUCCESS)
        return scope.Out(nMade);
    const Sampling sampling = {.scale = SampleScaleOf(request.resolution),
                               .nCbStep = backing.backgroundWBCbStep,
                               .nCrStep = backing.backgroundWBCrStep};
    QM_LOG(LOG_COM, "cdcResizeChrominance\n");
    cdcResizeChrominance(request.firstRows, sampling, chroma);
    return scope.Out(FindChromaStep(chroma, luminance, backing));
}

// Judges the two ends of the first rows. *pbEven: they are smooth, and of the backing's level.
int cdcGetBackgroundValueSide(const BackingRequest &request, CDCBacking &backing, bool *pbEven)
{
    LogScope scope(LOG_VALUES, LOG_HERE, MESSAGES);
    QM_LOG(LOG_COM, "cdcResize\n");
    PageBuffer sample;
    if (const int nSampled = SampleLuminanceOf(request.firstRows, request.resolution, sample); nSampled != MSG_SUCCESS)
        return scope.Out(nSampled);
    const BackingEnd left = MeasureEnd(sample, true), right = MeasureEnd(sample, false);
    if (!backing.nDoDetectSide) {
        backing.backgroundValL = left.nLevel;
        backing.backgroundValR = right.nLevel;
    }
    const int nOff =
        std::max(std::abs(left.nLevel - backing.backgroundVal), std::abs(right.nLevel - backing.backgroundVal));
    const bool bSmooth = std::max(left.nDeviation, right.nDeviation) <= backing.BackgroundLumDiff;
    *pbEven = bSmooth && nOff <= std::min(rd(0.6 * backing.BackgroundLumDiff), 28);
    backing.nDoDetectSide = bSmooth && (*pbEven || backing.nDoDetectSide);
    return scope.Out(MSG_SUCCESS);
}

// The fallback where no level could be measured: the backing is black if most of the rim of the first rows is.
bool cdcCheckBlackBackground(const BackingRequest &request, CDCBacking &backing)
{
    LogScope scope(LOG_VALUES, LOG_HERE);
    const ConstPage &rows = request.firstRows;
    const int nWidth = rows.nWidth, nHeight = rows.nHeight;
    const int nColumns = std::min(rd(0.02 * request.resolution.nX), nWidth),
              nRows = std::min(rd(0.02 * request.resolution.nY), nHeight);
    const PixelReader pixels(rows.format);
    std::int64_t llDark = 0, llSum = 0;
    for (const ConstPage &rim :
         {rows.Region(0, 0, nWidth, nRows), rows.Region(0, nHeight - nRows, nWidth, nRows),
          rows.Region(0, 0, nColumns, nHeight), rows.Region(nWidth - nColumns, 0, nColumns, nHeight)})
        for (int y = 0; y < rim.nHeight; ++y)
            for (int x = 0; x < rim.nWidth; ++x)
                if (const int nLevel = pixels.Luminance(rim.Row(y), x); nLevel <= BLACK_UP_TO + 6) {
                    ++llDark;
                    llSum += nLevel;
                }

    const bool bMostlyDark = llDark > rd(0.6 * 2 * (double(nRows) * nWidth + double(nColumns) * nHeight));
    const int nLevel = bMostlyDark ? RoundedMean(llSum, llDark) : 255;
    if (nLevel <= BLACK_UP_TO && ContradictsCaller(nLevel, request.defaults))
        QM_LOG(LOG_API, "Warning!! No background!\n");
    else if (nLevel <= BLACK_UP_TO) {
        backing.nDoGetBackground = true;
        backing.backgroundVal = backing.backgroundValL = backing.backgroundValR = nLevel;
    }
    QM_LOG(LOG_VALUES, "pnDoGetBackground[0]=%d\n", backing.nDoGetBackground);
    if (!backing.nDoGetBackground)
        return false;
    for (const char *szEnd : {"", "L", "R"})
        QM_LOG(LOG_VALUES, "pnBackgroundVal%s[0]=%d\n", szEnd, nLevel);
    return true;
}

int StoreLinePairs(CDCStateBank &bank, const BackingRequest &request, CDCBacking &&backing, bool *pbUseLuminance)
{
    const int nWidth = request.backing.nWidth;
    const RowTable rows = MakeRowTable(request.backing);
    const Buffer<int> line = MakeBufferRetry<int>(nWidth);
    if (!rows || !line)
        return cdcNoMemory(LOG_HERE, sizeof(int) * nWidth);
    const int nMessage = cdcGetLinePairsBackground(rows, request.resolution, line.get());
    *pbUseLuminance = nMessage == MSG_SUCCESS;
    if (nMessage != MSG_SUCCESS)
        return nMessage;
    backing.IsLinePair = true;
    backing.nDoDetectHorizontal = false;
    return cdcSetBackgroundInfo(bank, request.IsRearSide, std::move(backing), line.get(), nWidth, request.padding);
}

int MeasureAndStore(CDCStateBank &bank, const BackingRequest &request, bool *pbUseLuminance)
{
    const bool bFullWidth = request.backing.nWidth == request.firstRows.nWidth;
    CDCBacking backing;
    backing.nDoDetectSide = bFullWidth;
    backing.backgroundVal = backing.backgroundValL = backing.backgroundValR = request.defaults.DefaultBackgroundColor;
    backing.BackgroundLumDiff = backing.BackgroundLumVDiff = request.defaults.nDefaultBGLumDiff;

    cdcGetWBPoint(request.firstRows, request.resolution, backing);
    int nMessage = cdcGetBackgroundValue(request, *pbUseLuminance, backing);
    if (nMessage < MSG_SUCCESS)
        return nMessage;
    bool bEven = false;
    if (backing.nDoGetBackground)
        nMessage = cdcGetBackgroundValueSide(request, backing, &bEven);
    else
        bEven = cdcCheckBlackBackground(request, backing);
    if (nMessage < MSG_SUCCESS)
        return nMessage;
    *pbUseLuminance |= bEven && bFullWidth;

    if (request.IsLinePair)
        return StoreLinePairs(bank, request, std::move(backing), pbUseLuminance);
    if (nMessage != MSG_SUCCESS)
        return nMessage;
    return cdcSetBackgroundInfo(bank, request.IsRearSide, std::move(backing), nullptr, 0, request.padding);
}

} // namespace

int cdcFindBackgroundColor(CDCStateBank &bank, const BackingRequest &request, bool *pbUseLuminance)
{
    LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    BackingRequest sameRows = request;
    sameRows.firstRows.nHeight = request.backing.nHeight;
    const bool bWished = *pbUseLuminance;
    const bool bEmpty = request.firstRows.IsEmpty() || request.backing.IsEmpty();
    const int nMessage = bEmpty ? cdcNoBackground(LOG_HERE) : MeasureAndStore(bank, sameRows, pbUseLuminance);
    QM_LOG(LOG_INNER, "Out: nDoUseBackgroundLum=%d, nDoUseBackgroundLumFinal=%d\n", bWished, *pbUseLuminance);
    return scope.Out(nMessage);
}
} // namespace crop
