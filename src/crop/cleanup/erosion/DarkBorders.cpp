// Dark borders of a cropped page: shadows, the backing behind a torn edge, what lay outside the scan. The page's
// colours tell what is dark; then each side is planned by itself, and all four are painted.
//
// PageSurvey.cpp finds the threshold, DarkDepth.cpp measures the border at one position, BorderProfile.cpp cleans the
// profile along a side, and BorderPaint.cpp paints. Unless the erosion is unlimited, cards and small pages with much
// dark or colourful print are left alone, and so is a side that is dark as a whole: there a border cannot be told from
// the page's own design.
#include "base/MemoryWatch.h"
#include "crop/cleanup/erosion/PageSurvey.h"
#include "crop/cleanup/erosion/SideErosion.h"
#include "image/DebugImage.h"

namespace crop
{
namespace
{
constexpr CDCBorder PAINTING_ORDER[] = {CDC_TOP, CDC_BOTTOM, CDC_LEFT, CDC_RIGHT};

template <class Test> int RunFromEdge(const EdgeView<const std::uint8_t> &plane, int i, int nMost, Test test)
{
    int nRun = 0;
    while (nRun < nMost && test(*plane.At(i, nRun)))
        ++nRun;
    return nRun;
}

void MeasureOutside(SideErosion &side, const EdgeView<const std::uint8_t> &mask, bool bBackingToo)
{
    const int nEndZone = side.Along(0.12);
    for (int i = 0; i < mask.nLength; ++i) {
        const bool bAtEnd = i < nEndZone || i >= mask.nLength - nEndZone;
        const int nAllowed = side.Inward(bAtEnd ? 0.12 + side.dDeepest + 0.06 : side.dDeepest);
        const int nMost = side.bUnlimited ? mask.nDepth : std::min(nAllowed, mask.nDepth);
        side.strokes[i].nOutside = std::max(cdcDetectOutOfImage(mask, i, OUT_PADDING, nMost),
                                            bBackingToo ? cdcDetectOutOfImage(mask, i, OUT_BACKING, nMost) : 0);
    }
}

bool IsDarkStrip(const ConstPage &page, Resolution resolution, const SideErosion &side, CDCBorder which)
{
    constexpr const char *NAMES[] = {"Top", "Left", "Right", "Bottom"};
    const int nDepth = std::clamp(side.Inward(side.dDeepest + 0.16), 0, side.view.nDepth);
    const int nFrom = which == CDC_TOP || which == CDC_LEFT || nDepth == 0 ? 0 : side.view.nDepth - nDepth;
    const DarkStrip strip = cdcDetectDarkBorder(side.bTopOrBottom ? page.Region(0, nFrom, page.nWidth, nDepth)
                                                                  : page.Region(nFrom, 0, nDepth, page.nHeight),
                                                resolution);
    if (strip.nMessage < MSG_SUCCESS)
        QM_LOG_AS(LOG_API, "cdcErodeDarkBorder", "Warning!! %s: cdcDetectDarkBorder failed!! Continue. Msg=%d.\n",
                  NAMES[which], strip.nMessage);
    else
        QM_LOG_AS(LOG_VALUES, "cdcErodeDarkBorder", "%s: cdcDetectDarkBorder detected, nDisableBorderDetect%c=%d.\n",
                  NAMES[which], NAMES[which][0], strip.bDark);
    return strip.bDark;
}

// Plans one side. Without strokes when there is no memory.
SideErosion cdcErodeDarkBorderIndep(const Page &page, Resolution resolution, CDCBorder which,
                                    const BorderErosion &erosion, const PageSurvey &survey)
{
    const LogScope scope(LOG_INNER, LOG_HERE);
    const EdgeView<std::uint8_t> view = ViewFromSide(page, which);
    SideErosion side{.view = view,
                     .bTopOrBottom = IsTopOrBottom(which),
                     .nDpiAlong = IsTopOrBottom(which) ? resolution.nX : resolution.nY,
                     .nDpiInward = IsTopOrBottom(which) ? resolution.nY : resolution.nX,
                     .dDeepest = BandAt(erosion.depth, which),
                     .bStrong = erosion.bStrong,
                     .bUnlimited = erosion.bUnlimited,
                     .nThreshold = survey.nThreshold,
                     .strokes = MakeBufferRetry<BorderStroke>(std::uint64_t(view.nLength), ZERO_FILLED)};
    if (!side.strokes)
        return {};
    if (erosion.mask)
        MeasureOutside(side, ViewFromSide(erosion.mask, which),
                       erosion.bStrong && erosion.nBacking >= 0 && erosion.nBacking < survey.nThreshold);
    side.bSeekBorder =
        erosion.bUnlimited || ((erosion.bStrong || !survey.bMixed) && !IsDarkStrip(page, resolution, side, which));
    if (!FindBorderDepths(side))
        return {};

    if (erosion.paint == BorderPaint::PAPER_BESIDE)
        ChoosePaperBeside(side);
    else
        ChooseOneColor(side, page.IsColor() ? survey.color : RgbOfLevel(GrayOfPaint(survey.color)));
    return side;
}

// The darkest level of paper: far enough above the backing's level to be clear of its noise.
int ThresholdAbove(int nBacking)
{
    return std::min(nBacking + (nBacking < 64 ? 24 : nBacking < 96 ? 23 : 21), 255);
}
} // namespace

int cdcDetectOutOfImage(const EdgeView<const std::uint8_t> &mask, int i, std::uint8_t byMark, int nMost)
{
    return RunFromEdge(mask, i, nMost, [=](std::uint8_t by) {
        return byMark == OUT_PADDING ? by == byMark : by != OUT_DOCUMENT && (by & byMark);
    });
}

int cdcDetectOutOfIRImage(const EdgeView<const std::uint8_t> &infrared, int i, std::uint8_t byThreshold, int nMost)
{
    return RunFromEdge(infrared, i, nMost, [=](std::uint8_t by) { return by >= byThreshold; });
}

int cdcErodeDarkBorder(const Page &page, Resolution resolution, const BorderErosion &erosion)
{
    LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    if (std::min(resolution.nX, resolution.nY) < LOWEST_CLEANUP_DPI) {
        QM_LOG(LOG_API,
               "Warning!! Wrong resolution, nResolutionX=%d, nResolutionY=%d, set into the default value: 200\n",
               resolution.nX, resolution.nY);
        resolution = {200, 200};
    }
    // This also leaves room for the deepest border and all that is read behind it.
    if (!page || page.nWidth < rd(float(resolution.nX) * 0.8f) || page.nHeight < rd(float(resolution.nY) * 0.8f)) {
        QM_LOG(LOG_API, "Warning!! Too small document.\n");
        return scope.Out(CDC_TOOSMALL);
    }
    SaveDebugImage(7, page, resolution, "QMCDC_cdcErodeDarkBorder-In.tif");
    const MemoryWatch memory;
    const PageSurvey survey = SurveyPage(page, resolution, erosion);
    if (survey.nMessage != MSG_SUCCESS)
        return scope.Out(survey.nMessage);

    PerBorder<SideErosion> sides;
    for (const CDCBorder which : PAINTING_ORDER) {
        sides[which] = cdcErodeDarkBorderIndep(page, resolution, which, erosion, survey);
        if (!sides[which].strokes || memory.RanOut())
            return scope.Out(cdcNoMemory(LOG_HERE, ViewFromSide(page, which).nLength * sizeof(BorderStroke)));
    }
    for (const CDCBorder which : PAINTING_ORDER) {
        PaintBorder(sides, which, erosion.paint);
        if (which == CDC_BOTTOM)
            SaveDebugImage(7, page, resolution, "QMCDC_cdcErodeDarkBorder-TB.tif");
    }
    SaveDebugImage(7, page, resolution, "QMCDC_cdcErodeDarkBorder-Out.tif");
    return scope.Out(MSG_SUCCESS);
}

int QMEdgeClean(const Page &page, Resolution resolution, BorderErosion erosion)
{
    LogScope scope(LOG_ENGINE, LOG_HERE, MESSAGES);
    if (page.IsEmpty())
        return scope.Out(cdcWrongParameters(LOG_HERE));
    if (std::min(resolution.nX, resolution.nY) < LOWEST_CLEANUP_DPI)
        return scope.Out(cdcWrongParameters(LOG_HERE, MSG_NOTSUPPORT));
    erosion.nThreshold = erosion.bUnlimited && erosion.nBacking >= 0 ? ThresholdAbove(erosion.nBacking) : -1;
    for (double *pdDepth : {&erosion.depth.top, &erosion.depth.left, &erosion.depth.right, &erosion.depth.bottom})
        *pdDepth = std::clamp(*pdDepth, 0.02, 0.5);
    return scope.Out(cdcErodeDarkBorder(page, resolution, erosion));
}
} // namespace crop
