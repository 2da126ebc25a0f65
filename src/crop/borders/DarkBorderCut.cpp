// The strip inside each border is laid out straight and thresholded. A band is cut as far as its rows hold a long dark
// run, provided that the strip also has light rows. The threshold is a fixed level, so dark print that runs along a
// border passes for a band too.
#include "crop/borders/DarkBorderCut.h"

#include "crop/borders/Slant.h"

#include <cstdio>
#include <cstring>

namespace crop
{
namespace
{

constexpr int DARK_BELOW = 101;
// Cells of a strip. The erosion and dilation that remove specks can give a cell both bits.
constexpr std::uint8_t LIGHT = 0, DARK = 1, NOT_EXAMINED = 128;

// Inches across the border.
constexpr double STRIP_DEPTH = 0.4, START_DEPTH = 0.036, LARGEST_CUT = 0.16, LEAST_LIGHT_DEPTH = 0.08, SPECK = 0.008;

// Inches along it.
struct BorderLengths {
    double dCornerMargin, dLeastRun, dLeastCount;
};
constexpr BorderLengths SHORT_BORDER = {0.3, 0.7, 1.8}, LONG_BORDER = {0.8, 1.5, 4.0};

struct Border {
    CDCBorder border;
    SamplePoint point;
    int nFirst, nEnd; // the columns (top, bottom) or rows to examine
    int nLeastRun, nLeastCount;

    bool IsHorizontal() const { return IsTopOrBottom(border); }
};

// Where the side through a point meets the top or bottom border through another.
SamplePoint CornerOf(SamplePoint onEnd, SamplePoint onSide, const Slant &slant)
{
    const double dAlong = (onSide.x - onEnd.x) * slant.dCos + (onSide.y - onEnd.y) * slant.dSin;
    return {rd(onEnd.x + dAlong * slant.dCos), rd(onEnd.y + dAlong * slant.dSin)};
}

Border BorderOf(CDCBorder border, const PerBorder<SamplePoint> &points, const Slant &slant, int nResolution)
{
    const SamplePoint point = points[border];
    const bool bHorizontal = IsTopOrBottom(border);
    const bool bShort = bHorizontal ? points[CDC_RIGHT].x - points[CDC_LEFT].x < 5 * nResolution
                                    : points[CDC_BOTTOM].y - points[CDC_TOP].y < 6 * nResolution;
    const BorderLengths &lengths = bShort ? SHORT_BORDER : LONG_BORDER;
    const int nFirst =
        bHorizontal ? CornerOf(point, points[CDC_LEFT], slant).x : CornerOf(points[CDC_TOP], point, slant).y;
    const int nEnd =
        bHorizontal ? CornerOf(point, points[CDC_RIGHT], slant).x : CornerOf(points[CDC_BOTTOM], point, slant).y;
    const int nMargin = rd(nResolution * lengths.dCornerMargin);
    return {border,
            point,
            nFirst + nMargin,
            nEnd - nMargin,
            rd(nResolution * lengths.dLeastRun),
            rd(nResolution * lengths.dLeastCount)};
}

// Row 0 of the strip is the border line, its columns are the positions along it.
void ThresholdStrip(const ConstPage &luminance, const Border &border, double dAngle, const Page &strip)
{
    const bool bHorizontal = border.IsHorizontal();
    const LineShift shift(std::tan((bHorizontal ? dAngle : -dAngle) * -CDC_RADIANS));
    const int nInwards = border.border == CDC_TOP || border.border == CDC_LEFT ? 1 : -1;
    for (int i = border.nFirst; i < border.nEnd; ++i) {
        const int nLine =
            bHorizontal ? border.point.y + shift(i - border.point.x) : border.point.x + shift(i - border.point.y);
        for (int nDepth = 0; nDepth < strip.nHeight; ++nDepth) {
            const int nAcross = nLine + nDepth * nInwards;
            if (nAcross >= 0 && nAcross < (bHorizontal ? luminance.nHeight : luminance.nWidth))
                strip.Row(nDepth)[i] =
                    (bHorizontal ? luminance.Row(nAcross)[i] : luminance.Row(i)[nAcross]) < DARK_BELOW;
        }
    }
}

// One erosion or dilation by a cross. Both strips have a frame of one cell.
void SpreadOnce(const ConstPage &src, const Page &dst, bool bErode)
{
    for (int y = 0; y < src.nHeight; ++y) {
        const std::uint8_t *pUp = src.Row(y - 1), *pMid = src.Row(y), *pLow = src.Row(y + 1);
        for (int x = 0; x < src.nWidth; ++x) {
            const bool bWornAway = bErode && std::min({pUp[x], pLow[x], pMid[x - 1], pMid[x], pMid[x + 1]}) == LIGHT;
            dst.Row(y)[x] = bWornAway ? LIGHT : pUp[x] | pLow[x] | pMid[x - 1] | pMid[x] | pMid[x + 1];
        }
    }
}

void DumpStrip(const ConstPage &strip, CDCBorder border, const char *szStage)
{
    if (!(DebugLevel & DEBUG_IMAGES))
        return;
    const PageBuffer picture = MakePage(strip.nWidth, strip.nHeight);
    if (!picture)
        return;
    for (int y = 0; y < strip.nHeight; ++y)
        for (int x = 0; x < strip.nWidth; ++x)
            picture.Row(y)[x] = strip.Row(y)[x] & DARK ? 255 : strip.Row(y)[x];
    char szName[48];
    std::snprintf(szName, sizeof szName, "QMCDC_CutBorder_%04d_%s.tif", int(border), szStage);
    cdcSaveSamples(picture, szName);
}

struct RowRuns {
    int nCells = 0, nLongest = 0;
};

// A cell that was not examined passes for dark and for light.
RowRuns RunsIn(const std::uint8_t *pRow, const Border &border, bool bDark)
{
    RowRuns runs;
    for (int i = border.nFirst, nRun = 0; i < border.nEnd; ++i) {
        const bool bCounts = bDark ? pRow[i] != LIGHT : !(pRow[i] & DARK);
        nRun = bCounts ? nRun + 1 : 0;
        runs.nCells += bCounts;
        runs.nLongest = std::max(runs.nLongest, nRun);
    }
    return runs;
}

int DepthOfBand(const ConstPage &strip, const Border &border, int nResolution)
{
    const int nStart = rd(nResolution * START_DEPTH);
    int nLightRows = 0;
    for (int nDepth = nStart; nDepth < strip.nHeight; ++nDepth)
        nLightRows += RunsIn(strip.Row(nDepth), border, false).nLongest >= border.nLeastRun;
    if (nLightRows < rd(nResolution * LEAST_LIGHT_DEPTH))
        return 0;

    int nLastDark = 0, nLastWellFilled = 0;
    for (int nDepth = nStart; nDepth < strip.nHeight; ++nDepth) {
        const RowRuns runs = RunsIn(strip.Row(nDepth), border, true);
        if (runs.nLongest < border.nLeastRun)
            break;
        nLastDark = nDepth;
        if (runs.nCells >= border.nLeastCount)
            nLastWellFilled = nDepth;
    }
    return nLastWellFilled ? nLastWellFilled : nLastDark;
}

int cdcCutBorderIndep(const ConstPage &luminance, int nResolution, double dAngle, Border border, int *pnCutLength)
{
    LogScope scope(LOG_COM, LOG_HERE, MESSAGES);
    const int nLength = border.IsHorizontal() ? luminance.nWidth : luminance.nHeight;
    border.nFirst = std::max(border.nFirst, 0);
    border.nEnd = std::min(border.nEnd, nLength);
    if (border.nEnd <= border.nFirst) {
        QM_LOG(LOG_COM, "Small image. Skip the procedure.\n");
        return scope.Out(MSG_SUCCESS);
    }
    const int nDepth = rd(nResolution * STRIP_DEPTH), nSpeck = rd(nResolution * SPECK);
    const PageBuffer both = MakePageRetry(nLength + 2, 2 * nDepth + 3); // one above the other, each in a frame
    if (!both)
        return scope.Out(cdcNoMemory(LOG_HERE, std::uint64_t(nLength + 2) * (2 * nDepth + 3)));
    std::memset(both.pPixels, NOT_EXAMINED, both.Extent());
    Page strip = both.Region(1, 1, nLength, nDepth), spare = both.Region(1, nDepth + 2, nLength, nDepth);

    ThresholdStrip(luminance, border, dAngle, strip);
    DumpStrip(strip, border.border, "Border");
    for (int nPass = 0; nPass < 2 * nSpeck; ++nPass) {
        SpreadOnce(strip, spare, nPass < nSpeck);
        std::swap(strip, spare);
    }
    DumpStrip(strip, border.border, "Processed");
    *pnCutLength = std::clamp(DepthOfBand(strip, border, nResolution) - nSpeck, 0, rd(nResolution * LARGEST_CUT));
    QM_LOG(LOG_COM, "pnCutLength[0]: %d\n", *pnCutLength);
    return scope.Out(MSG_SUCCESS);
}

} // namespace

DarkBorderCuts cdcCutDarkBorder(const ConstPage &luminance, int nResolution, double dAngle,
                                const PerBorder<SamplePoint> &points, const PerBorder<bool> &doSide)
{
    LogScope scope(LOG_VALUES, LOG_HERE, MESSAGES);
    if (std::min(luminance.nWidth, luminance.nHeight) < rd(nResolution * double(CDC_LEAST_SIDE))) {
        QM_LOG(LOG_API, "Warning!! Too small document.\n");
        return {scope.Out(CDC_TOOSMALL)};
    }
    DarkBorderCuts cuts;
    for (const CDCBorder border : CDC_BORDERS) {
        if (doSide[border])
            cuts.nMessage =
                cdcCutBorderIndep(luminance, nResolution, dAngle, BorderOf(border, points, Slant(dAngle), nResolution),
                                  &cuts.pnDoCutSize[border]);
        if (cuts.nMessage < MSG_SUCCESS)
            return {scope.Out(cuts.nMessage)};
        QM_LOG(LOG_VALUES, "pnDoCutSize[%d]: %d\n", int(border), cuts.pnDoCutSize[border]);
    }
    scope.Out(MSG_SUCCESS);
    return cuts;
}
} // namespace crop
