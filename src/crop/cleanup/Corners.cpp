// The corners of a card, where the dark backing shows. In a small square at each corner the depth of the backing is
// measured column by column; that profile is cleaned, compared with a quarter circle or a straight line if corners of
// such a shape are asked for, and painted.
//
// Only pages of a card's size or proportions are treated. Backing is what is darker than a fixed level, so on a light
// backing nothing is painted, and a side that is dark all along keeps its corners.
#include "crop/cleanup/EdgeView.h"

#include <cmath>
#include <numeric>

namespace crop
{
namespace
{
constexpr double CORNER_RANGE = 0.16;
constexpr int BACKING_BELOW = 64, DOCUMENT_FROM = 96; // levels

using CornerView = EdgeView<std::uint8_t>;

// Lengths in pixels, which are square by now.
struct CornerScale {
    int nDpi;
    int nRange = Pixels(CORNER_RANGE); // side of the square that is painted
    int nMargin = Pixels(0.4);         // the backing is followed so much deeper; profiles go on so far at both ends

    int Pixels(double dInches) const { return rd(nDpi * dInches); }
    int ProfileSize() const { return nRange + 2 * nMargin; }
};

struct Corner {
    int *pnProfile = nullptr;
    bool bDetect = true, bDetected = false, bChecked = false;
};

using Corners = std::array<Corner, PAGE_CORNERS>;

// ---- Is it a card? ----

bool HasCardSize(const Page &page, Resolution resolution)
{
    const double dWidth = double(page.nWidth) / resolution.nX, dHeight = double(page.nHeight) / resolution.nY;
    const bool bLandscape = page.nWidth >= page.nHeight;
    return std::abs((bLandscape ? dWidth : dHeight) - CDC_CARD_LONG) < 0.48 &&
           std::abs((bLandscape ? dHeight : dWidth) - CDC_CARD_SHORT) < 0.48;
}

// The resolution at which a page of a card's shape has a card's size; 0 for another shape. The two factors are
// CDC_CARD_SHORT / CDC_CARD_LONG and 1 / (CDC_CARD_SHORT + CDC_CARD_LONG).
int ResolutionByShape(const Page &page)
{
    const double dRatio = double(std::max(page.nWidth, page.nHeight)) / std::min(page.nWidth, page.nHeight);
    if (std::abs(1 - dRatio * 0.6305637982195845) >= 0.12)
        return 0;
    return rd((page.nWidth + page.nHeight) * 0.18198362147406733);
}

// ---- Measuring ----

// Whether the backing runs all along the side, so that it has no corners to mend.
bool cdcCheckBorderColor(const CornerView &side, int nLines)
{
    int nBackingLines = 0;
    for (int k = 0; k < nLines; ++k) {
        int nDark = 0, nNearlyDark = 0;
        for (int i = 0; i < side.nLength; ++i) {
            const auto [nRed, nGreen, nBlue] = side.ColorAt(i, k);
            const int nLevel = (2 * nRed + 5 * nGreen + nBlue + 4) >> 3;
            nDark += nLevel < BACKING_BELOW;
            nNearlyDark += nLevel >= BACKING_BELOW && nLevel < BACKING_BELOW + 8;
        }
        nBackingLines += nDark + rd(nNearlyDark * 0.8) >= rd(side.nLength * 0.85);
    }
    return nBackingLines >= rd(nLines * 0.9);
}

// For a pixel whose level lies between backing and document: the document begins there if the pixel is coloured, or
// differs much from the one further in.
bool BeginsDocument(const Rgb &pixel, const Rgb &ahead, bool bColor)
{
    const auto [nRed, nGreen, nBlue] = pixel;
    const int anChange[] = {std::abs(nRed - ahead.byRed), std::abs(nGreen - ahead.byGreen),
                            std::abs(nBlue - ahead.byBlue)};
    if (!bColor)
        return anChange[0] >= 24;
    const int nSpread = std::abs(nRed - nGreen) + std::abs(nGreen - nBlue) + std::abs(nBlue - nRed);
    return ((nRed + nGreen + nBlue) / 3 >= 24 && nSpread >= 48) || std::ranges::max(anChange) >= 48 ||
           anChange[0] + anChange[1] + anChange[2] >= 72;
}

int DepthOfBacking(const CornerView &view, int i, const CornerScale &scale)
{
    const int nAhead = scale.Pixels(0.02);
    int nDepth = 0;
    for (int k = 0; k < scale.nRange + scale.nMargin; ++k) {
        const Rgb pixel = view.ColorAt(i, k);
        const int nBrightest = std::max({pixel.byRed, pixel.byGreen, pixel.byBlue});
        if (nBrightest < BACKING_BELOW)
            nDepth = k + 1;
        else if (nBrightest >= DOCUMENT_FROM)
            return k;
        else if (BeginsDocument(pixel, view.ColorAt(i, k + nAhead), view.IsColor()))
            return k + 1;
    }
    return nDepth;
}

// Whether so many columns, or rows, that are backing right across the square make a dark border and not a corner.
bool AreDarkBorder(int nLines, const CornerScale &scale)
{
    const int nPercent = RoundedMean(100 * nLines, scale.nRange);
    const int nMany = scale.Pixels(0.06), nSome = nMany + tr(0.5 - scale.nDpi * 0.02);
    return (nLines >= nMany && nPercent >= 25) || (nLines >= nSome && nPercent >= 40);
}

void SetMargins(int *pnProfile, const CornerScale &scale, CornerShape shape)
{
    const bool bShaped = shape != CornerShape::ANY;
    const int nBefore = bShaped ? (pnProfile[0] + 1 + scale.nRange + scale.nMargin) >> 1 : pnProfile[0];
    std::fill_n(pnProfile - scale.nMargin, scale.nMargin, nBefore);
    std::fill_n(pnProfile + scale.nRange, scale.nMargin, bShaped ? 0 : pnProfile[scale.nRange - 1]);
}

// A depth that stands out from the lowest ones on both sides becomes their mean.
int WithoutPeak(const int *pnDepth, const CornerScale &scale)
{
    const int nWindow = scale.Pixels(0.02);
    const int nLeft = *std::min_element(pnDepth - nWindow, pnDepth);
    const int nRight = *std::min_element(pnDepth + 1, pnDepth + 1 + nWindow);
    return *pnDepth - std::max(nLeft, nRight) >= scale.Pixels(0.04) ? (nLeft + nRight + 1) >> 1 : *pnDepth;
}

// A depth with much greater ones on both sides becomes the mean of the nearest two.
int WithoutDip(const int *pnDepth, const CornerScale &scale)
{
    const int nWindow = scale.Pixels(0.02), nRise = nWindow;
    const auto nearestDeeper = [&](int nStep) -> const int * {
        for (int n = 1; n <= nWindow; ++n)
            if (pnDepth[n * nStep] - *pnDepth >= nRise)
                return pnDepth + n * nStep;
        return nullptr;
    };
    const int *pnLeft = nearestDeeper(-1), *pnRight = nearestDeeper(1);
    return pnLeft && pnRight ? (*pnLeft + *pnRight + 1) >> 1 : *pnDepth;
}

// Fills the profile. False where there is a dark border in place of a corner.
bool cdcDetectCornerOfImage(const CornerView &view, const CornerScale &scale, CornerShape shape, int *pnProfile,
                            int *pnScratch)
{
    const int nRange = scale.nRange;
    for (int i = 0; i < nRange; ++i)
        pnProfile[i] = DepthOfBacking(view, i, scale);
    const auto nColumns = int(std::count_if(pnProfile, pnProfile + nRange, [&](int n) { return n >= nRange; }));
    const int nRows = std::min(*std::min_element(pnProfile, pnProfile + nRange), nRange);
    if (AreDarkBorder(nColumns, scale) || AreDarkBorder(nRows, scale)) {
        QM_LOG(LOG_API, "Warning!!No corner is detected!!\n");
        return false;
    }
    for (const auto pfnClean : {WithoutPeak, WithoutDip}) {
        SetMargins(pnProfile, scale, shape);
        for (int i = 0; i < nRange; ++i)
            pnScratch[i] = pfnClean(pnProfile + i, scale);
        std::copy_n(pnScratch, nRange, pnProfile);
    }
    for (int i = 0; i < nRange; ++i)
        pnProfile[i] = std::min(pnProfile[i], nRange);
    return true;
}

// ---- Has it the shape? ----

std::int64_t AreaOf(const int *pnProfile, int nLength)
{
    return std::accumulate(pnProfile, pnProfile + nLength, std::int64_t(0));
}

// The profile of a quarter circle that leaves out about as much as the measured one. The factor is three quarters of 1
// / (1 - pi / 4), which would give exactly the same area.
void DrawRoundFilter(const int *pnProfile, const CornerScale &scale, int *pnFilter)
{
    const int nMeasured = rd(std::sqrt(double(AreaOf(pnProfile, scale.nRange)) * 3.49485));
    const int nRadius = nMeasured >= scale.Pixels(0.04) ? std::min(nMeasured, scale.nRange) : scale.nRange;
    for (int x = 0; x < nRadius; ++x) {
        const double dFromCentre = double(x) / nRadius - 1;
        pnFilter[x] = nRadius - std::min(rd(std::sqrt(1 - dFromCentre * dFromCentre) * nRadius), nRadius);
    }
}

// The profile of a corner that is cut off straight. Its legs are measured where the profile is some pixels thick, and
// then lengthened by the thin tips.
void DrawCutFilter(const int *pnProfile, const CornerScale &scale, int *pnFilter)
{
    const int nRange = scale.nRange, nLeast = scale.Pixels(0.04), nTip = rd(nLeast * 0.7);
    const auto nColumns = int(std::count_if(pnProfile, pnProfile + nRange, [&](int n) { return n >= nTip; }));
    const int nRows = std::min(*std::min_element(pnProfile, pnProfile + nTip) + 1, nRange);
    const bool bMeasured = nColumns > nLeast && nRows > nLeast;
    const int nWidth = bMeasured ? std::min(nColumns + nTip, nRange) : nRange;
    const int nDepth = bMeasured ? std::min(nRows + nTip, nRange) : nRange;
    for (int x = 0; x < nWidth; ++x)
        pnFilter[x] = nDepth - std::min(rd(double(x) * nDepth / nWidth), nDepth);
}

void cdcCreateCornerFilter(CornerShape shape, const int *pnProfile, const CornerScale &scale, int *pnFilter)
{
    std::fill_n(pnFilter, scale.nRange + scale.nMargin, 0);
    (shape == CornerShape::ROUND ? DrawRoundFilter : DrawCutFilter)(pnProfile, scale, pnFilter);
    std::fill_n(pnFilter - scale.nMargin, scale.nMargin, pnFilter[0]);
}

bool FallsFromCorner(const int *pnProfile, const CornerScale &scale)
{
    const int nPart = scale.Pixels(0.01), nRise = nPart;
    const auto meanFrom = [&](int i) { return RoundedMean<std::int64_t>(AreaOf(pnProfile + i, nPart), nPart); };
    const int nHead = meanFrom(0), nMiddle = meanFrom(scale.nRange / 2 - nPart / 2);
    const int nTail = meanFrom(scale.nRange - nPart);
    return nMiddle < nHead + nRise && nTail < nMiddle + nRise && nTail < nHead + nRise;
}

// Whether the measured profile matches the ideal one. Their common area, less the area by which the measured one goes
// deeper, must be 80 % of the measured area and 70 % of the ideal one.
bool MatchesFilter(const int *pnProfile, std::int64_t llProfileArea, const int *pnFilter, int nDeeper,
                   const CornerScale &scale)
{
    const int nLeast = scale.Pixels(0.01);
    std::int64_t llFilterArea = 0, llCommon = 0, llExcess = 0;
    for (int i = 0; i < scale.nRange; ++i) {
        const int nIdeal = std::clamp(pnFilter[i] + nDeeper, 0, scale.nRange);
        llFilterArea += nIdeal;
        llCommon += std::min(pnProfile[i], nIdeal);
        if (pnProfile[i] >= nIdeal && (i >= nLeast || nIdeal < scale.nRange) && nIdeal >= nLeast)
            llExcess += pnProfile[i] - nIdeal;
    }
    const std::int64_t llMatch = 100 * (llCommon - llExcess);
    return llMatch > 0 && RoundedMean(llMatch, llProfileArea) >= 80 && RoundedMean(llMatch, llFilterArea) >= 70;
}

bool cdcCheckCorner(const int *pnProfile, const int *pnFilter, const CornerScale &scale)
{
    const std::int64_t llArea = AreaOf(pnProfile, scale.nRange);
    if (llArea < 1 || !FallsFromCorner(pnProfile, scale))
        return false;
    const int nShift = scale.Pixels(0.06);
    for (int nAlong = -nShift; nAlong <= nShift; ++nAlong)
        for (int nDeeper = -nShift; nDeeper <= nShift; ++nDeeper)
            if (MatchesFilter(pnProfile, llArea, pnFilter + nAlong, nDeeper, scale))
                return true;
    return false;
}

// If three corners have the shape, all that were detected are painted. If two on the same side have it, only these are.
// Anything less may be chance, and none is painted.
void KeepCornersOfShape(Corners &corners, CornerShape shape, const CornerScale &scale, int *pnFilter)
{
    int nChecked = 0;
    for (Corner &corner : corners) {
        if (!corner.bDetected)
            continue;
        cdcCreateCornerFilter(shape, corner.pnProfile, scale, pnFilter);
        corner.bChecked = cdcCheckCorner(corner.pnProfile, pnFilter, scale);
        QM_LOG_AS(LOG_COM, "cdcCheckCorner", "pnHasChecked[0] = %d\n", corner.bChecked);
        nChecked += corner.bChecked;
    }
    if (nChecked >= 3) {
        QM_LOG_AS(LOG_API, "QMFillCorner", "Warning!!Fill all corners. nHasCheckedCornerCount=%d\n", nChecked);
        return;
    }
    const bool bOneSide = nChecked == 2 && corners[CORNER_TOP_LEFT].bChecked != corners[CORNER_BOTTOM_RIGHT].bChecked;
    for (Corner &corner : corners)
        corner.bDetected = bOneSide && corner.bChecked;
}

// ---- Painting ----

void cdcFillCornerOfImage(const CornerView &view, int *pnProfile, const CornerScale &scale,
                          const std::array<std::uint8_t, 4> &abyPixel)
{
    const int nHalf = scale.Pixels(0.005), nWindow = 2 * nHalf + 1;
    SetMargins(pnProfile, scale, CornerShape::ANY);
    for (int i = 0; i < scale.nRange; ++i) {
        const int nDepth = RoundedMean<std::int64_t>(AreaOf(pnProfile + i - nHalf, nWindow), nWindow);
        for (int k = 0; k < nDepth; ++k)
            std::copy_n(abyPixel.data(), view.layout.nBits / 8, view.At(i, k));
    }
}

void LeaveOutDarkSides(const Page &page, const CornerScale &scale, Corners &corners)
{
    constexpr struct {
        CDCBorder side;
        PageCorner first, second;
    } SIDES[] = {
        {CDC_TOP, CORNER_TOP_LEFT, CORNER_TOP_RIGHT},
        {CDC_BOTTOM, CORNER_BOTTOM_LEFT, CORNER_BOTTOM_RIGHT},
        {CDC_LEFT, CORNER_TOP_LEFT, CORNER_BOTTOM_LEFT},
        {CDC_RIGHT, CORNER_TOP_RIGHT, CORNER_BOTTOM_RIGHT},
    };
    for (const auto &[side, first, second] : SIDES) {
        if (cdcCheckBorderColor(ViewFromSide(page, side), scale.nRange))
            corners[first].bDetect = corners[second].bDetect = false;
        QM_LOG_AS(LOG_COM, "cdcCheckBorderColor", "pnDoDetect1[0] = %d, pnDoDetect2[0] = %d\n", corners[first].bDetect,
                  corners[second].bDetect);
    }
}

// The page is at least 1.6 inches each way, which holds every square with its margin.
int FillCorners(const Page &page, const CornerScale &scale, CornerShape shape, const Rgb &color)
{
    Corners corners;
    LeaveOutDarkSides(page, scale, corners);
    if (std::ranges::none_of(corners, &Corner::bDetect)) {
        QM_LOG_AS(LOG_API, "QMFillCorner", "Warning!! Detect corner range is set to 0.\n");
        return MSG_SUCCESS;
    }
    const std::uint64_t unEntries = std::uint64_t(PAGE_CORNERS + 1) * scale.ProfileSize();
    const Buffer<int> profiles = MakeBufferRetry<int>(unEntries);
    if (!profiles)
        return cdcNoMemory(LOG_HERE, unEntries * sizeof(int));
    int *pnScratch = &profiles[PAGE_CORNERS * scale.ProfileSize() + scale.nMargin];
    for (int n = 0; n < PAGE_CORNERS; ++n) {
        Corner &corner = corners[n];
        corner.pnProfile = &profiles[n * scale.ProfileSize() + scale.nMargin];
        corner.bDetected = corner.bDetect &&
                           cdcDetectCornerOfImage(ViewFromCorner(page, n), scale, shape, corner.pnProfile, pnScratch);
        QM_LOG_AS(LOG_COM, "cdcDetectCornerOfImage", "pnHasDetected[0] = %d\n", corner.bDetected);
    }
    if (shape != CornerShape::ANY)
        KeepCornersOfShape(corners, shape, scale, pnScratch);
    for (int n = 0; n < PAGE_CORNERS; ++n)
        if (corners[n].bDetected)
            cdcFillCornerOfImage(ViewFromCorner(page, n), corners[n].pnProfile, scale,
                                 PixelOfPaint(color, page.format));
    return MSG_SUCCESS;
}
} // namespace

int QMFillCorner(const Page &page, Resolution resolution, CornerShape shape, const Rgb &color)
{
    LogScope scope(LOG_ENGINE, LOG_HERE, MESSAGES);
    if (page.IsEmpty())
        return scope.Out(cdcWrongParameters(LOG_HERE));
    const auto [nLower, nHigher] = std::minmax(resolution.nX, resolution.nY);
    const bool bCardSize = nLower >= LOWEST_CLEANUP_DPI && HasCardSize(page, resolution);
    if (bCardSize && double(nHigher) / nLower - 1 >= 0.1) {
        QM_LOG(LOG_API, "Error!! Unsupport document. ResolutionX != ResolutionY.\n");
        return scope.Out(MSG_NOTSUPPORT);
    }
    const int nDpi = bCardSize ? (nLower + nHigher + 1) / 2 : ResolutionByShape(page);
    if (!bCardSize)
        QM_LOG(LOG_API, "Warning!! Unsupported document size.\n");
    if (nDpi < LOWEST_CLEANUP_DPI)
        return scope.Out(CDC_TOOSMALL);
    if (double(std::min(page.nWidth, page.nHeight)) / nDpi < 1.6) {
        QM_LOG(LOG_API, "Warning!! Unsupport document.\n");
        return scope.Out(CDC_TOOSMALL);
    }
    return scope.Out(FillCorners(page, {nDpi}, shape, color));
}
} // namespace crop
