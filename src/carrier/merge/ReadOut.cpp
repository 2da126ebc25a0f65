// The end of a merged sheet: its sides are joined and forgotten, and the borders of the whole are cleaned.
#include "carrier/sides/SideEngine.h"

namespace carrier
{
namespace
{
constexpr double LEAST_EDGE_FILL = 0.005; // inches: with less at any border, the depth of all has no limit

BorderErosion ErosionOf(const CSMergeInfo &merge, const CDCStateBank &bank)
{
    const int nMode = merge.nDoErodeDarkBorder;
    const EdgeBands<double> &depth = merge.dEdgeFill;
    const bool bDocumentColor = nMode == DARK_BORDERS_IN_DOC_COLOR || nMode == DARK_BORDERS_TORN_IN_DOC_COLOR;
    const bool nIsUnlimit = std::min({depth.top, depth.left, depth.right, depth.bottom}) < LEAST_EDGE_FILL;
    if (nIsUnlimit && !bDocumentColor)
        QM_LOG_AS(LOG_VALUES, "QMReadCDCSMergeImage", "Enable nDoPadDocColor by setting nIsUnlimit = 1.\n");
    const CDCBacking &backing = bank.bg.side[bank.bg.side[CDC_FRONT].nDoGetBackground ? CDC_FRONT : CDC_REAR];
    return {.bAdaptive = bank.info.AdaptiveMode, // which the rendering of the rear has cleared
            .bStrong = nMode == DARK_BORDERS_TORN,
            .bUnlimited = nIsUnlimit,
            .paint = bDocumentColor ? BorderPaint::DOCUMENT_COLOR
                     : nIsUnlimit   ? BorderPaint::GIVEN_COLOR
                                    : BorderPaint::PAPER_BESIDE,
            .color = bank.bg.padding.PaddedColor,
            .depth = depth,
            .nBacking = backing.nDoGetBackground ? backing.backgroundVal : -1,
            .dFactor = merge.dEdgeFillBGFactorScale};
}

// At twice the resolution across the seam, the image measures as much as one side.
int CleanBorders(const CDCSState &state, const Page &output)
{
    const CSMergeLayout &layout = state.layout;
    const bool bStacked = layout.FirstPlacement.cell.Width() == layout.nWidth;
    Resolution resolution = state.merge.resolution;
    if (layout.FirstPlacement.nAngle % 180)
        std::swap(resolution.nX, resolution.nY);
    (bStacked ? resolution.nY : resolution.nX) *= 2;
    return QMEdgeClean(output, resolution, ErosionOf(state.merge, cdcEngine().carrierSheetBank));
}

int MakeImage(CDCSState &state, const Page &output, const LogPlace &place)
{
    if (!state.merge.nIsMergeMode)
        return WrongCallingSequence(place);
    if (!state.First().IsReady() || !state.Second().IsReady())
        return NoOutputImage(place);
    if (output.IsColor() != state.First().whole.IsColor())
        return cdcWrongParameters(place, MSG_NOTSUPPORT);
    QM_LOG_FROM(LOG_INNER, place, "cdcsGetCSMergeImage\n");
    const int nMessage = cdcsGetCSMergeImage(output, state.merge, state.First(), state.Second(), state.layout);
    for (CSSideImage &holder : state.holders)
        cdcsResetImageHolder(holder);
    return nMessage >= MSG_SUCCESS && state.merge.nDoErodeDarkBorder ? CleanBorders(state, output) : nMessage;
}
} // namespace

CDCImage QMReadCDCSMergeImage(const Page &output)
{
    LogScope scope(LOG_ENGINE, LOG_HERE, MESSAGES);
    CDCSState &state = TheState();
    CDCImage image = {MSG_SUCCESS, state.layout.nWidth, state.layout.nHeight, state.First().padding};
    image.nMessage = scope.Out(MakeImage(state, output, LOG_HERE));
    QM_LOG(LOG_ENGINE, "DstWidth=%d\n", image.nWidth);
    QM_LOG(LOG_ENGINE, "DstHeight=%d\n", image.nHeight);
    return image;
}
} // namespace carrier
