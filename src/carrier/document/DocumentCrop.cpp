// The engine has found the outline of a carrier sheet, or here and there already the edge of the document where the
// film does not show. What lies on the sheet is searched again, on an edge map from which the pattern, the sheet's
// edges and the film are cleared:
//
//            The outline's border stands if       Else one is searched for, and corrected where
//   top      the document touches the pattern     its sides go on above it
//   sides    there is paper just inside it        it has no film outside, or the page is folded there
//   bottom   it lies above the end of the sheet   the document goes on to the seam, or its sides go on below it
//
// Last, each border moves out to the widest part of a torn document. Outline.cpp tells what stands, and HiddenEdges.cpp
// has the measures behind the corrections. Where a search finds nothing, as with paper that looks like the film, the
// sheet's border stays.
#include "carrier/document/DocumentSearch.h"

namespace carrier
{
namespace
{
// ---- The edge map

// A dark film is as good a guide as a dark backing.
void MarkWhatIsOffFilm(const DocumentSearch &work)
{
    const CDCInfo &info = work.info;
    const bool bDarkFilm = work.film.nEnable && work.film.nSheetLum < 91;
    if (!bDarkFilm && !work.HasOwnSkew())
        return;
    const bool bUniform = work.HasOwnSkew() || work.backing.nDoDetectSideDiff;
    cdcGetBlackBackgroundEdge(
        info.Luminance(), info.Region(), info.Edges(),
        {.nLumDiff = bDarkFilm ? work.FilmThreshold() : 6,
         .nSideRange = bUniform ? 0 : rd(std::max(work.sheet.dEdgeGap, CDC_USUAL_SIDE_RANGE) * INCH),
         .nBacking = bDarkFilm ? work.film.nSheetLum : 64},
        CELL_OFF_FILM);
    SaveEdges(info, info.Edges(), "QMCDC_CDCS_edge_BlackCS.tif");
}

void RemoveSheet(const DocumentSearch &work)
{
    const CDCInfo &info = work.info;
    cdcsCSRemoveEdge(info.Luminance(), info.Edges(), EdgesOfSheet(work), work.film,
                     work.backing.BackgroundLumDiff + 32);
    SaveEdges(info, info.Edges(), "QMCDC_CDCS_edge.tif");
}

void MeasureSkew(DocumentSearch &work)
{
    const CDCInfo &info = work.info;
    const SkewSearch search = {
        .byEdgeMask = CELL_STRONG_EDGE | CELL_OFF_FILM,
        .position = {info.nDocPos_Top, info.nDocPos_Left, info.nDocPos_Right, info.nDocPos_Bottom},
        .bHasJunction = info.nHasJunction,
        .nJunctionRow = info.nJunctionRow,
        .nMinSupport = info.nDocPos_Bottom - info.nDocPos_Top >= 6 * INCH ? 144 : 96};
    if (double dAngle = 0; cdcGetSkewedAngle(info.Edges(), search, &dAngle))
        work.borders.slant = Slant(dAngle);
}

// ---- The searches

constexpr int WINDOW = 8, CORNER_COUNT = 20;

SideLimits SideLimitsOf(const DocumentSearch &work)
{
    return {.byEdgeMask = work.SideMarks(),
            .byEdgeMask2 = CELL_EDGE,
            .nBand = 2,
            .nTouchMin = 216,
            .nWindow = WINDOW,
            .nHitLimit = work.backing.nDoDetectHorizontal ? 384 : 240,
            .nDoKeepShadow = work.info.ErodesAtReadOut() || work.backing.nDoGetBackground || work.info.DoKeepShadow,
            .shadow = {.nShadowRows = WINDOW,
                       .nProfileIn = 2 * WINDOW,
                       .nProfileOut = 1,
                       .nPhaseEnd = WINDOW,
                       .nRunCount = 18,
                       .nRunSum = 4,
                       .nFlatCount = 16,
                       .nStepThreshold = 4}};
}

EndLimits EndLimitsOf(const DocumentSearch &work, CDCBorder end)
{
    const bool bTop = end == CDC_TOP, bLight = work.backing.nDoGetBackground && work.backing.backgroundVal >= 96;
    return {.byEdgeMask = END_MARKS,
            .nCenterHalf = bTop || bLight ? 0 : 4,
            .nWindow = WINDOW,
            .nHitLimit = 320,
            .nBandDepth = 24,
            .nBandLimit = 672,
            .nCornerRun = 48,
            .nDoKeepShadow = work.info.DoKeepShadow,
            .shadow = {.nShadowRows = WINDOW,
                       .nProfileIn = 2 * WINDOW,
                       .nProfileOut = 5,
                       .nPhaseEnd = WINDOW,
                       .nRunCount = bTop ? 4 : 6,
                       .nFlatCount = 4,
                       .nRunMax = bTop ? 6 : 4},
            .nDoCropCorners = true,
            .corners = {.nCornerCount = CORNER_COUNT,
                        .bFollowOutward = true,
                        .nCornerGap = 4,
                        .nRowReach = 24,
                        .nCornerDiffMax = 2 * WINDOW,
                        .nCornerDiffLow = 5,
                        .nCornerDiffHigh = 20}};
}

// In place of what a search has found: the document reaches this point of the sheet.
void StandOnSheet(DocumentSearch &work, CDCBorder border, SamplePoint point)
{
    work.points[border] = point;
    work.bSearched[border] = false;
    work.borders.nSideFound[border] = border != CDC_TOP;
}

// ---- The sides

constexpr int CORNER_REACH = 12; // corners that have moved a side out by so much were those of the sheet

int SearchSide(DocumentSearch &work, CDCBorder side)
{
    const int nMovedOut = (work.info.nCSPosBeforeTop[side].x - work.points[side].x) * Inwards(side);
    work.bSearched[side] = work.bOnSheet[side] || (work.bOnSheet[CDC_BOTTOM] && nMovedOut >= CORNER_REACH);
    if (!work.bSearched[side])
        return MSG_SUCCESS;
    return (side == CDC_LEFT ? cdcCroppingLeft : cdcCroppingRight)(work.borders, SideLimitsOf(work));
}

// A side that has moved in a little, and has no film outside it, has lost a strip of the document.
bool HasLostStrip(const DocumentSearch &work, CDCBorder side)
{
    const int nMovedIn = (work.points[side].x - work.outermost[side].x) * Inwards(side);
    FilmBeside beside = {false, true};
    if (nMovedIn > 0 && nMovedIn < CORNER_REACH + 4)
        beside = cdcsCheckCSBackground(work.info, side, work.film, work.FilmThreshold());
    const char *szSide = side == CDC_LEFT ? "Left" : "Right";
    QM_LOG(CROP_VALUES, "Out: nDoCheck%s=%d\n", szSide, beside.bInside);
    QM_LOG(CROP_VALUES, "Out: nDoCheckOut%s=%d\n", szSide, beside.bOutside);
    return !beside.bOutside;
}

void SettleSide(DocumentSearch &work, CDCBorder side)
{
    if (!work.film.nEnable)
        return;
    if (HasLostStrip(work, side))
        work.points[side].x = work.outermost[side].x;
    if (work.sheet.bMerged)
        if (const std::optional<SamplePoint> fold = FoldBeside(work, side))
            StandOnSheet(work, side, *fold);
}

// ---- The ends

int SearchTop(DocumentSearch &work)
{
    work.bSearched[CDC_TOP] = work.bOnSheet[CDC_TOP];
    return work.bSearched[CDC_TOP] ? cdcCroppingTop(work.borders, EndLimitsOf(work, CDC_TOP)) : MSG_SUCCESS;
}

// Where a document that reaches the seam goes on below the border that was found, that was print.
int SearchBottom(DocumentSearch &work)
{
    constexpr int CLEAR_OF_EDGE = 3;
    work.bSearched[CDC_BOTTOM] = work.bOnSheet[CDC_BOTTOM];
    if (work.bSearched[CDC_BOTTOM]) {
        if (const int nMessage = cdcCroppingBottom(work.borders, EndLimitsOf(work, CDC_BOTTOM)); nMessage < MSG_SUCCESS)
            return nMessage;
        const bool bFound = work.borders.nSideFound[CDC_BOTTOM];
        if (work.bReachesSeam && (!bFound || ShowsDocument(work, CDC_BOTTOM, CLEAR_OF_EDGE)))
            StandOnSheet(work, CDC_BOTTOM, work.outermost[CDC_BOTTOM]);
    }
    if (!work.bSearched[CDC_BOTTOM])
        cdcDetectBottomCorner(work.borders, END_MARKS, WINDOW, CORNER_COUNT);
    return MSG_SUCCESS;
}

// Where paper or a dark letterhead looks like film, the end may not show, or is cleared together with the pattern or
// the seam that it touches. Print then passes for it. But the document reaches as far as its sides do.
void SettleEnd(DocumentSearch &work, CDCBorder end)
{
    constexpr int LEAST = 8;              // fewer rows may belong to a corner
    constexpr int NEAR_END_OF_SHEET = 12; // where marks are cleared
    const int nBeyond = work.bSearched[end] ? RowsBeyond(work, end) : 0;
    if (nBeyond < LEAST)
        return;
    SamplePoint &point = work.points[end];
    const SamplePoint outermost = work.outermost[end];
    point.y -= nBeyond * Inwards(end);
    work.borders.nSideShadow[end] = 0;
    if (std::abs(outermost.y + rd((point.x - outermost.x) * work.slant.dSlope) - point.y) < NEAR_END_OF_SHEET)
        StandOnSheet(work, end, outermost);
}

// ---- All four

void KeepWidestPart(DocumentSearch &work, CDCBorder border)
{
    SamplePoint &point = work.points[border];
    if (const int nBeyond = PaperBeyond(work, border)) {
        (IsTopOrBottom(border) ? point.y : point.x) -= nBeyond * Inwards(border);
        work.borders.nSideShadow[border] = 0;
    }
}

// ---- The steps in their order

// The corners at the ends can still move the sides, which are settled after them. Only then the sides tell how far the
// ends reach, and they do so where their marks are, not at the widest part.
int SearchBorders(DocumentSearch &work)
{
    work.borders.nSideFound = {false, true, true, true}; // where there is no search
    for (const CDCBorder side : SIDES)
        if (const int nMessage = SearchSide(work, side); nMessage < MSG_SUCCESS)
            return nMessage;
    LogBorderPoints(CROP_VALUES, work.info.nBorderPos, "Ing", {CDC_LEFT, CDC_RIGHT});
    if (const int nMessage = SearchTop(work); nMessage < MSG_SUCCESS)
        return nMessage;
    if (const int nMessage = SearchBottom(work); nMessage < MSG_SUCCESS)
        return nMessage;
    for (const CDCBorder side : SIDES)
        SettleSide(work, side);
    for (const CDCBorder end : {CDC_TOP, CDC_BOTTOM})
        SettleEnd(work, end);
    for (const CDCBorder border : {CDC_LEFT, CDC_RIGHT, CDC_TOP, CDC_BOTTOM})
        KeepWidestPart(work, border);
    LogBorderPoints(CROP_VALUES, work.info.nBorderPos, "Ing", {CDC_TOP, CDC_BOTTOM});
    return MSG_SUCCESS;
}

int FindDocument(DocumentSearch &work)
{
    const CDCInfo &info = work.info;
    work.borders.frame = MakeFrameProfiles(info.SampleWidth, info.SampleHeight);
    if (!work.borders.frame.block)
        return cdcNoMemory(LOG_HERE, std::uint64_t(info.SampleWidth + info.SampleHeight) * 2 * sizeof(int));
    if (const int nMessage = ReadOutline(work); nMessage != MSG_SUCCESS)
        return nMessage;
    MarkWhatIsOffFilm(work);
    RemoveSheet(work);
    if (work.filmRange.IsClearOfPaper())
        ClearStreaks(info.Luminance(), info.Edges(), EdgesOfSheet(work), work.filmRange);
    if (work.bOnSheet[CDC_TOP])
        MeasureSkew(work);
    const int nMessage = SearchBorders(work);
    return nMessage < MSG_SUCCESS ? nMessage : FinishBorders(work);
}

// The read-out may need the map with all its marks.
int FindDocumentKeepingEdges(DocumentSearch &work)
{
    if (!work.info.pEdgeOrigin) {
        QM_LOG_AS(LOG_API, CROP_VALUES.szFunction, "Error!! - No CDCInfo.pEdge.\n");
        return CDC_WRONGORDER;
    }
    const Page plane = work.info.EdgePlane();
    const PageBuffer backup = CopyOfPage(plane);
    if (!backup)
        return cdcNoMemory(LOG_HERE, plane.Extent());
    for (std::uint8_t &byCell : std::span(plane.pPixels, plane.Extent()))
        byCell &= CELL_ANY_MARK;
    const int nMessage = FindDocument(work);
    CopyPixels(backup, plane);
    return nMessage;
}

// A large black sheet does not show on a black backing: the outline is that of the document.
bool IsSheetInvisible(const DocumentSearch &work)
{
    return work.sheet.nIsBlackSheet && !AsksFor(work.sheet.IsCarrierSheet, SHEET_TYPE_6) &&
           work.backing.IsAtMost(LIGHTEST_BLACK_BACKING);
}
} // namespace

void SaveEdges(const CDCInfo &info, const Page &plane, const char *szName)
{
    cdcSaveSamples(plane.Region(0, 0, info.SampleWidth, info.SampleHeight + info.SmpHeightMemDiff), szName);
}

DocumentInSheet cdcsCSCropDeskew(CDCStateBank &bank, const SheetCrop &sheet)
{
    LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    CDCInfo &info = bank.info;
    CDCSideResults &results = bank.Results();
    DocumentSearch work{bank, sheet};
    for (const CDCBorder side : SIDES)
        work.points[side].x = info.nCSPosAfterBottom[side].x;

    int nMessage = MSG_SUCCESS;
    bool bFound = false;
    if (bank.TakesAfterFront()) {
        work.dExtraLength = bank.front.dExtraLength;
        results.nErrorFlag = info.side[CDC_FRONT].nErrorFlag;
    } else if (!IsSheetInvisible(work)) {
        nMessage = FindDocumentKeepingEdges(work);
        bFound = nMessage == MSG_SUCCESS;
        results.nErrorFlag |= !bFound;
    }

    if (work.HasOwnSkew() && !results.nErrorFlag)
        results.dSkewAngle = work.slant.dAngle;
    if (results.nErrorFlag && !bFound) {
        work.points = work.outline;
        info.dBottomGap = work.dOutlineGap;
    }
    if (bank.LeavesCutForRear())
        bank.front.dExtraLength = work.dExtraLength;
    LogBorderPoints(CROP_VALUES, info.nBorderPos, "Out");
    return {scope.Out(nMessage), work.dExtraLength};
}
} // namespace carrier
