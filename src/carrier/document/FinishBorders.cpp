// From the borders that the searches have found to those at which the document is cut.
#include "carrier/document/DocumentSearch.h"

namespace carrier
{
namespace
{
constexpr int TRIM = 2, TOP_TRIM = 4; // by which borders move in for safety

// Faint paper that begins slowly can pass for a shadow, and millimetres of it would go. But a shadow is no lighter than
// film.
int MeasuredShadow(const DocumentSearch &work, CDCBorder border)
{
    constexpr int WIDE = 6, CLEAR_OF_EDGE = 3;
    const int nShadow = work.borders.nSideShadow[border];
    if (nShadow > -WIDE || border == CDC_LEFT || border == CDC_RIGHT)
        return nShadow;
    const FilmRange upToFilm = {0, work.filmRange.nLightest};
    const bool bPaper = ShowsDocument(work.info.Luminance(), EdgesOfSheet(work), upToFilm, work.points[border],
                                      CLEAR_OF_EDGE * Inwards(border));
    return bPaper ? 0 : nShadow;
}

// How far a border moves out, or in if negative: by the shadow that the caller names or the one that was measured.
int ShadowShift(const DocumentSearch &work, CDCBorder border)
{
    if (!work.bSearched[border])
        return 0;
    const int x = work.points[border].x;
    const bool bAtRim = (border == CDC_LEFT && x <= TRIM) || (border == CDC_RIGHT && work.info.SampleWidth - x <= TRIM);
    const int nMeasured = MeasuredShadow(work, border), nNamed = tr(work.info.Shadow[border] * INCH);
    const int nTolerance = work.backing.IsAtMost(63) ? 1 : 0;
    const bool bNamedIsWider =
        std::abs(nMeasured) < std::abs(nNamed) && (nNamed > 0 ? nMeasured >= nTolerance : nMeasured <= -nTolerance);
    return work.info.DoKeepShadow || bAtRim || bNamedIsWider ? nNamed : nMeasured;
}

int CutShadowOfCard(DocumentSearch &work, PerBorder<int> &shifts)
{
    constexpr double LEAST_BRIGHT_SHARE = 0.45000000000000007; // exactly 45 % is not enough
    if (!IsCardWithShadow(work.backing, work.borders, LEAST_BRIGHT_SHARE))
        return MSG_SUCCESS;
    QM_LOG_AS(LOG_INNER, CROP_VALUES.szFunction, "cdcCutDarkBorder\n");
    const auto [nMessage, cuts] =
        cdcCutDarkBorder(work.info.Luminance(), INCH, work.slant.dAngle, work.points, {true, true, true, true});
    work.points[CDC_TOP].y += cuts[CDC_TOP];
    work.points[CDC_LEFT].x += cuts[CDC_LEFT];
    work.points[CDC_RIGHT].x -= cuts[CDC_RIGHT];
    work.points[CDC_BOTTOM].y -= cuts[CDC_BOTTOM];
    for (int &nShift : shifts) // the shadows went with the bands
        nShift = std::max(nShift, 0);
    return nMessage;
}

int ShapeRegion(const DocumentSearch &work, const PerBorder<int> &shifts)
{
    const CDCInfo &info = work.info;
    const PerBorder<bool> &found = work.borders.nSideFound;
    const auto planes = [&](int nMask) { return RegionPlanes{info.Region(), info.Edges(), std::uint8_t(nMask), INCH}; };
    cdcSetROIBorders(planes(work.SideMarks()), {false, found[CDC_LEFT], found[CDC_RIGHT], false}, work.points,
                     work.slant.dSlope);
    cdcSetROIBorders(planes(END_MARKS), {found[CDC_TOP], false, false, found[CDC_BOTTOM]}, work.points,
                     work.slant.dSlope);
    const int nMessage =
        cdcFillROIBorders(planes(CELL_ANY_MARK | CELL_OFF_FILM),
                          {info.Luminance(), work.backing.backgroundVal + 6, shifts[CDC_TOP], shifts[CDC_BOTTOM]});
    SaveEdges(info, info.Region(), "QMCDC_BorderROI_CDCS.tif");
    return nMessage;
}

// Two borders that have come too close go back to the outline.
void TrimBorders(DocumentSearch &work, const PerBorder<int> &shifts)
{
    SamplePoint &top = work.points[CDC_TOP], &bottom = work.points[CDC_BOTTOM];
    if (Distance(top, bottom) < LEAST_HEIGHT) {
        top = work.outline[CDC_TOP];
        bottom = work.outline[CDC_BOTTOM];
        work.info.dBottomGap = work.dOutlineGap;
    } else {
        top.y += TOP_TRIM - shifts[CDC_TOP];
        if (work.bSearched[CDC_BOTTOM]) {
            bottom.y += shifts[CDC_BOTTOM] - TRIM;
            work.info.dBottomGap -= double(-TRIM) / INCH + double(shifts[CDC_BOTTOM]) / INCH;
        }
    }
    const bool bTooNarrow = (work.bSearched[CDC_LEFT] || work.bSearched[CDC_RIGHT]) &&
                            Distance(work.points[CDC_LEFT], work.points[CDC_RIGHT]) < LEAST_WIDTH;
    for (const CDCBorder side : SIDES)
        if (bTooNarrow)
            work.points[side] = work.outline[side];
        else if (work.bSearched[side])
            work.points[side].x += (TRIM - shifts[side]) * Inwards(side);
}

} // namespace

int FinishBorders(DocumentSearch &work)
{
    PerBorder<int> shifts;
    for (const CDCBorder border : CDC_BORDERS)
        shifts[border] = ShadowShift(work, border);
    if (const int nMessage = CutShadowOfCard(work, shifts); nMessage < MSG_SUCCESS)
        return nMessage;
    if (work.info.HasRegion())
        if (const int nMessage = ShapeRegion(work, shifts); nMessage < MSG_SUCCESS)
            return nMessage;
    TrimBorders(work, shifts);
    return MSG_SUCCESS;
}
} // namespace carrier
