// Folded corners. From each corner the depth at which the paper begins is measured along the top or bottom edge, and a
// line is fitted to that profile. If the line cuts off 0.4 inch or more, its shorter leg decides whether the fold is as
// large as was asked for. Otherwise 92 % of the triangle of that size must be missing.
//
// Missing paper is told by its luminance alone, which must be near that of the fill colour or the backing, and nearer
// to it than to the paper's. So a corner that is torn off, or printed in that level, passes for a fold too.
#include "crop/cleanup/EdgeView.h"

#include <cmath>
#include <optional>
#include <span>

namespace crop
{
namespace
{
constexpr double SHORTEST_FOLD = 0.04, LONGEST_FOLD = 2.0; // inches that may be asked for
constexpr double LINE_DECIDES_FROM = 0.4;
constexpr double COVERED_SHARE = 0.92;

constexpr double RIM_DEPTH = 0.2;   // inches; most of what the page shows there is paper
constexpr double PAPER_SHARE = 0.4; // of that rim, which no fold takes up

// The levels that show where there is no paper.
struct Outside {
    int nLevel, nTolerance;

    bool Holds(int nPixel) const { return std::abs(nLevel - nPixel) < nTolerance; }
};

struct FoldSearch {
    Resolution resolution;
    double dLength;
    Outside fill, backing;
    int nWidth, nHeight; // of the window at a corner
};

// Depth = dSlope x position + dAtCorner
struct FoldLine {
    double dSlope, dAtCorner;
};

double LengthInBounds(double dLength)
{
    if (dLength > LONGEST_FOLD) {
        QM_LOG_AS(LOG_INNER, "QMDetectDogEar", "Warning!! Use too big dDetectLength=%f, reset by default value %f.\n",
                  dLength, LONGEST_FOLD);
        return LONGEST_FOLD;
    }
    if (dLength >= SHORTEST_FOLD)
        return dLength;
    QM_LOG_AS(LOG_INNER, "QMDetectDogEar", "Warning!! Set a too small dDetectLength=%f, reset by default value %f.\n",
              dLength, SHORTEST_FOLD);
    return SHORTEST_FOLD;
}

// Where the paper itself would pass for missing, only what is nearer to the outside's level than to the paper's does.
Outside ApartFromPaper(const ConstPage &page, Resolution resolution, Outside outside)
{
    int nCount = 0, nHeld = 0, nDistance = 0;
    for (const CDCBorder side : {CDC_TOP, CDC_LEFT, CDC_RIGHT, CDC_BOTTOM}) {
        const EdgeView<const std::uint8_t> view = ViewFromSide(page, side);
        const int nDepth = rd(RIM_DEPTH * (IsTopOrBottom(side) ? resolution.nY : resolution.nX));
        for (int i = 0; i < view.nLength; ++i)
            if (const int nPixel = LevelAt(view, i, nDepth); outside.Holds(nPixel)) {
                ++nHeld;
                nDistance += outside.nLevel - nPixel;
            }
        nCount += view.nLength;
    }
    if (nHeld > PAPER_SHARE * nCount)
        outside.nTolerance = (std::abs(nDistance) + nHeld) / (2 * nHeld); // half the mean, rounded
    return outside;
}

FoldSearch PrepareSearch(const ConstPage &page, Resolution resolution, const DogEarSearch &search)
{
    const double dLength = LengthInBounds(search.dLength);
    const int nFill = GrayOfPaint(search.fill), nBacking = GrayOfPaint(search.backing);
    const int nFillNoise = nFill < 95 ? 8 : nFill < 160 ? 10 : 14;
    const int nBackingNoise = nBacking < 64 ? 28 : nBacking < 95 ? 22 : 18;
    const auto outside = [&](const Rgb &color, int nNoise) {
        const int nLevel = page.IsColor() ? LevelOfPixel(color) : GrayOfPaint(color);
        return search.bExactColors ? Outside{nLevel, 1} : ApartFromPaper(page, resolution, {nLevel, nNoise});
    };
    const int nWidth = std::min(rd(2.0 * resolution.nX) + rd(resolution.nX * dLength), page.nWidth);
    const int nHeight = std::min(rd(2.0 * resolution.nY) + rd(resolution.nY * dLength), page.nHeight);
    return {resolution, dLength, outside(search.fill, nFillNoise), outside(search.backing, nBackingNoise),
            nWidth,     nHeight};
}

// How deep the paper begins in this column: behind the fill colour and the backing, at the first run of nPaperRun other
// pixels.
int DepthOfPaper(const EdgeView<const std::uint8_t> &view, int x, const FoldSearch &search, int nPaperRun)
{
    int nDepth = 0;
    while (nDepth < search.nHeight && search.fill.Holds(LevelAt(view, x, nDepth)))
        ++nDepth;
    for (int k = nDepth; k < search.nHeight && k - nDepth < nPaperRun; ++k)
        if (search.backing.Holds(LevelAt(view, x, k)))
            nDepth = k + 1;
    return nDepth;
}

// Closes dips: a depth that has one at least as great on each side, within the window, becomes the mean of the greatest
// on each side.
void CloseDips(std::span<const int> measured, int nWindow, std::span<int> profile)
{
    const int nLast = int(measured.size()) - 1, nBefore = nWindow / 2, nAfter = nWindow - nBefore - 1;
    const auto greatest = [&](int xFrom, int nCount) {
        int nGreatest = -1;
        for (int x = xFrom; x < xFrom + nCount; ++x)
            nGreatest = std::max(nGreatest, measured[std::clamp(x, 0, nLast)]);
        return nGreatest;
    };
    for (int x = 0; x <= nLast; ++x) {
        const int nLeft = greatest(x - nBefore, nBefore), nRight = greatest(x + 1, nAfter);
        profile[x] = std::min(nLeft, nRight) >= measured[x] ? (nLeft + nRight + 1) >> 1 : measured[x];
    }
}

// The measuring ends where the paper has reached the edge for a stretch.
void cdcGetPaperCorner(const EdgeView<const std::uint8_t> &view, const FoldSearch &search, std::span<int> measured,
                       std::span<int> profile)
{
    const int nRunAlong = rd(search.resolution.nX * 0.02), nRunInward = rd(search.resolution.nY * 0.02);
    std::ranges::fill(measured, 0);
    for (int x = 0, nAtEdge = 0; x < search.nWidth && nAtEdge < nRunAlong; ++x) {
        measured[x] = DepthOfPaper(view, x, search, nRunInward);
        nAtEdge = measured[x] < nRunInward ? nAtEdge + 1 : 0;
    }
    CloseDips(measured, nRunAlong, profile);
}

// Least squares, without the ends of the fold, which are often rounded.
std::optional<FoldLine> cdcGetDogEarLine(std::span<const int> profile, const FoldSearch &search)
{
    const int nRim = rd(search.resolution.nY * 0.08), nDetectCountMin = rd(search.resolution.nX * 0.2);
    const auto forPoints = [&](auto take) {
        for (int x = rd(search.resolution.nX * 0.08); x < search.nWidth; ++x)
            if (profile[x] >= nRim && profile[x] < search.nHeight - nRim)
                take(x, profile[x]);
    };
    int nCount = 0;
    double dSumX = 0, dSumY = 0;
    forPoints([&](int x, int y) {
        ++nCount;
        dSumX += x;
        dSumY += y;
    });
    if (nCount < nDetectCountMin) {
        QM_LOG(LOG_HELPERS, "Detect not enough counting points. nCount=%d, nDetectCountMin=%d\n", nCount,
               nDetectCountMin);
        return {};
    }
    const double dMeanX = dSumX / nCount, dMeanY = dSumY / nCount;
    double dSumXY = 0, dSumXX = 0;
    forPoints([&](int x, int y) {
        dSumXY += (x - dMeanX) * (y - dMeanY);
        dSumXX += (x - dMeanX) * (x - dMeanX);
    });
    const double dSlope = dSumXY / dSumXX;
    return FoldLine{dSlope, dMeanY - dSlope * dMeanX};
}

// In inches; 0 for a line that cuts off no corner.
double ShorterLeg(const FoldLine &line, Resolution resolution)
{
    if (line.dAtCorner < 0 || line.dSlope >= 0.01)
        return 0;
    const double dSlopeAt45Degrees = -double(resolution.nY) / resolution.nX;
    return line.dSlope >= dSlopeAt45Degrees ? line.dAtCorner / resolution.nY
                                            : -line.dAtCorner / line.dSlope / resolution.nX;
}

// The share of the triangle between the line and the corner that is not paper.
double cdcCheckLineArea(std::span<const int> profile, const FoldLine &line)
{
    const int nStep = tr(line.dSlope * 1024 + 0.5);
    std::int64_t llDepthQ10 = std::int64_t(line.dAtCorner * 1024 + 0.5) + 512, llArea = 0, llCovered = 0;
    for (std::size_t x = 0; x < profile.size() && llDepthQ10 >= 0; ++x, llDepthQ10 += nStep) {
        llArea += llDepthQ10 >> 10;
        llCovered += std::min<std::int64_t>(llDepthQ10 >> 10, profile[x]);
    }
    return llArea > 0 ? double(llCovered) / double(llArea) : 0;
}

void LogFoldLine(const std::optional<FoldLine> &line, int nCorner)
{
    if (DebugLevel == 0)
        return;
    const auto [dSlope, dAtCorner] = line.value_or(FoldLine{});
    QM_LOG_AS(LOG_COM, "cdcGetDogEarLine", "Out: pdLineA[0]=%f, pdLineB[0]=%f\n", dSlope, dAtCorner);
    QM_LOG_AS(LOG_COM, "cdcGetDogEarLine", "Out: nDoGetDogEarLine=%d\n", line.has_value());
    QM_LOG_AS(LOG_VALUES, "QMDetectDogEar", "Detect %d Corner line, nDoGetDogEarLine=%d, dLineA=%f, dLineB=%f\n",
              nCorner, line.has_value(), dSlope, dAtCorner);
}

void LogDogEar(bool bOnTriangle, double dMeasure, int nCorner)
{
    QM_LOG_AS(LOG_ENGINE, "QMDetectDogEar",
              "Out: Found dog-ear. pnDoHaveDogEar[0]=1, nDoGetDogEarOnIsoTriangle=%d, %s=%f, found at %d position.\n",
              bOnTriangle, bOnTriangle ? "dDogEarAreaRatio" : "dDogEarLength", dMeasure, nCorner);
}

bool IsFolded(std::span<const int> profile, const FoldSearch &search, int nCorner)
{
    const std::optional<FoldLine> line = cdcGetDogEarLine(profile, search);
    LogFoldLine(line, nCorner);
    const Resolution resolution = search.resolution;
    if (const double dLeg = line ? ShorterLeg(*line, resolution) : 0; dLeg >= LINE_DECIDES_FROM) {
        if (dLeg < search.dLength - 0.02)
            return false;
        LogDogEar(false, dLeg, nCorner);
        return true;
    }
    const FoldLine smallest{-double(resolution.nY) / resolution.nX, double(rd(resolution.nY * search.dLength))};
    const double dCovered = cdcCheckLineArea(profile, smallest);
    const bool bFolded = dCovered >= COVERED_SHARE;
    QM_LOG_AS(LOG_COM, "cdcCheckLineArea", "Out: pnDoHaveDogEar[0]=%d\n", bFolded);
    QM_LOG_AS(LOG_COM, "cdcCheckLineArea", "Out: pdDogEarAreaRatio[0]=%f\n", dCovered);
    if (bFolded)
        LogDogEar(true, dCovered, nCorner);
    return bFolded;
}
} // namespace

DogEarResult QMDetectDogEar(const ConstPage &page, Resolution resolution, const DogEarSearch &request)
{
    const LogScope scope(LOG_ENGINE, LOG_HERE);
    if (page.IsEmpty() || std::min(resolution.nX, resolution.nY) < LOWEST_CLEANUP_DPI)
        return {cdcWrongParameters(LOG_HERE)};
    if (page.nWidth < resolution.nX || page.nHeight < resolution.nY) {
        QM_LOG(LOG_API, "Warning!! Unsupport document.\n");
        return {CDC_TOOSMALL};
    }
    const FoldSearch search = PrepareSearch(page, resolution, request);
    const auto unWidth = std::size_t(search.nWidth);
    const Buffer<int> depths = MakeBufferRetry<int>(2 * unWidth);
    if (!depths)
        return {cdcNoMemory(LOG_HERE, 2 * unWidth * sizeof(int))};
    const std::span<int> measured(depths.get(), unWidth), profile(depths.get() + unWidth, unWidth);

    for (int nCorner = 0; nCorner < PAGE_CORNERS; ++nCorner) {
        if (request.unCorners != 0 && !(request.unCorners >> nCorner & 1))
            continue;
        cdcGetPaperCorner(ViewFromCorner(page, nCorner), search, measured, profile);
        if (IsFolded(profile, search, nCorner))
            return {MSG_SUCCESS, true};
    }
    QM_LOG(LOG_ENGINE, "Out: No any dog-ear. pnDoHaveDogEar[0]=0\n");
    return {MSG_SUCCESS};
}
} // namespace crop
