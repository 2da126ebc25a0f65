// The engine has found the outline of a carrier sheet, or here and there already the edge of the document where the
// film does not show. The document begins below the pattern and ends before the sheet does, whose length is known. Each
// border that may be the sheet's own is searched again, on an edge map from which the pattern, the sheet's edges and
// the film are cleared. Unless it is said not to, the document is taken to touch the pattern and to be as straight as
// the sheet. Where a search finds nothing, as with paper that looks like the film, that border of the sheet stays.
// Lengths are samples.
#include "carrier/document/Film.h"

namespace carrier
{
namespace
{
constexpr LogForm VALUES = {LOG_VALUES, "cdcsCSCropDeskew"};
constexpr int INCH = CDC_SAMPLE_RESOLUTION;
constexpr std::uint8_t CELL_OFF_FILM = 0x01; // a mark of this search alone
constexpr CDCBorder SIDES[] = {CDC_LEFT, CDC_RIGHT};

// All that one call works on.
struct Search {
    CDCStateBank &bank;
    const SheetCrop &sheet;
    CDCInfo &info = bank.info;
    const CDCBacking &backing = bank.Backing();
    PerBorder<SamplePoint> &points = info.nBorderPos;
    PerBorder<SamplePoint> outline = points; // what stands where no document is found
    const double dOutlineGap = info.dBottomGap;
    BorderSearch borders = {info, Slant(bank.Results().dSkewAngle), bank.in.SzEOPGap};
    const Slant &slant = borders.slant;
    PerBorder<bool> bSearched = {};
    Film film = {};
    FilmRange filmRange = {};
    bool bReachesSeam = false; // the document does, or ends just above it
    std::uint8_t byEndMask = CELL_STRONG_EDGE, bySideMask = CELL_STRONG_EDGE | CELL_COLORFUL;
    double dExtraLength = 0;
    bool bComplete = false;

    // Only the small sheet is ever black, and there the pattern tells the skew of a document that touches it.
    bool HasOwnSkew() const
    {
        return sheet.nIsBlackSheet && (!AsksFor(sheet.IsCarrierSheet, SHEET_TYPE_6) || sheet.nIsNotTopAlignedDoc);
    }
    int FilmThreshold() const { return backing.BackgroundLumDiff + 20; }
};

int Distance(SamplePoint from, SamplePoint to)
{
    const std::int64_t dx = to.x - from.x, dy = to.y - from.y;
    return tr(std::sqrt(double(float(dx * dx + dy * dy))));
}

SamplePoint DownTheSheet(SamplePoint point, int nLength, const Slant &slant)
{
    return {point.x - rd(nLength * slant.dSin), point.y + rd(nLength * slant.dCos)};
}

void SaveEdges(const CDCInfo &info, const Page &plane, const char *szName)
{
    cdcSaveSamples(plane.Region(0, 0, info.SampleWidth, info.SampleHeight + info.SmpHeightMemDiff), szName);
}

// ---- What the sheet tells

// In the column of the bottom point: the row that lies so far below the top border.
int RowAtLength(const Search &work, int nLength)
{
    const SamplePoint top = work.points[CDC_TOP];
    const Slant &slant = work.slant;
    return rd(nLength * slant.dCos) + top.y +
           rd((rd(nLength * slant.dSin) - top.x + work.points[CDC_BOTTOM].x) * slant.dSlope);
}

// From the pattern to the seam that closes the sheet. One that ends early, near the end of the scan, is the short kind.
int LengthOfPocket(const Search &work)
{
    constexpr int LONG = 1259, SHORT = 620, SMALL = 407, SEAM = 20, FAR_FROM_END = 4 * INCH;
    constexpr int OTHER_TYPES = SHEET_TYPE_1 | SHEET_TYPE_2 | SHEET_TYPE_4;
    const int nNominal = (work.sheet.IsCarrierSheet & (SHEET_TYPE_6 | OTHER_TYPES)) == SHEET_TYPE_6 ? SMALL : LONG;
    const int yShort = RowAtLength(work, SHORT), yFound = work.points[CDC_BOTTOM].y;
    const int nTolerance = rd(SEAM / std::abs(work.slant.dCos));
    const bool bEndsEarly = yFound < yShort + (work.sheet.nIsA5Sheet ? nTolerance : -nTolerance);
    const bool bShort =
        RowAtLength(work, nNominal) > yShort && bEndsEarly && work.info.SampleHeight - yShort < FAR_FROM_END;
    return (bShort ? SHORT : nNominal) - SEAM;
}

// A point beside the pattern or beyond the pocket says nothing of the document: false, and another takes its place.
// One just below the pattern moves down.
bool KeepSideBesidePocket(Search &work, CDCBorder side, int nPocket, int nPattern)
{
    const Slant &slant = work.slant;
    SamplePoint &point = work.points[side];
    const SamplePoint top = work.points[CDC_TOP], end = DownTheSheet(top, nPocket, slant);
    const int yTop = top.y - rd((top.x - point.x) * slant.dSlope), yEnd = rd((point.x - end.x) * slant.dSlope) + end.y;
    if (point.y < yTop || point.y >= yEnd) {
        point = work.info.nCSPosAfterTop[side];
        return false;
    }
    if (point.y < yTop + nPattern / 2) {
        const SamplePoint moved = DownTheSheet(point, rd((point.y - yTop) * slant.dCos) + nPattern / 2, slant);
        work.info.nCSPosBeforeTop[side].x += moved.x - point.x;
        point = moved;
    }
    return true;
}

// The end of the sheet's top edge, as the side in hand sees it.
SamplePoint CornerOfSheet(const Search &work, CDCBorder side)
{
    const SheetCrop &sheet = work.sheet;
    if (!sheet.nIsDuplex || !work.bank.in.IsRearSide)
        return side == CDC_LEFT ? sheet.left : sheet.right;
    const SamplePoint front = side == CDC_LEFT ? sheet.right : sheet.left;
    return {work.info.SampleWidth - front.x + sheet.nCSMirrorOffset, front.y};
}

SheetEdges EdgesOfSheet(const Search &work)
{
    return {work.points, work.bSearched, CornerOfSheet(work, CDC_LEFT), CornerOfSheet(work, CDC_RIGHT),
            work.slant.dAngle};
}

bool MayBeEdgeOfSheet(const Search &work, CDCBorder side)
{
    constexpr int NEAR_EDGE = 30;
    if (work.sheet.nIsDarkBacking && work.sheet.nDoBlackBGPassCrop)
        return false;
    const Slant &slant = work.slant;
    const SamplePoint point = work.points[side], corner = CornerOfSheet(work, side);
    const int dx = rd(NEAR_EDGE * slant.dCos), dy = rd(NEAR_EDGE * slant.dSin);
    if (side == CDC_LEFT)
        return point.x < corner.x + dx - rd((point.y - dy - corner.y) * slant.dSlope);
    return point.x >= corner.x - dx - rd((point.y + dy - corner.y) * slant.dSlope);
}

// A bottom border above the end of the pocket is the document's, or the end of the scan.
void CutAtEndOfPocket(Search &work, int nPocket)
{
    constexpr int NEAR_END_OF_SCAN = 10;
    int &yBottom = work.points[CDC_BOTTOM].y;
    const int yEnd = RowAtLength(work, nPocket);
    work.bSearched[CDC_BOTTOM] = yBottom >= yEnd;
    if (yBottom < yEnd) {
        work.dExtraLength = double(yEnd - yBottom) / INCH;
    } else {
        work.info.dBottomGap += double(yBottom - yEnd) / INCH;
        yBottom = yEnd;
    }
    const CDCBacking &backing = work.backing;
    const bool bFilmMayShow = backing.IsLinePair || (backing.nDoGetBackground && backing.backgroundVal >= 64 &&
                                                     yBottom >= work.info.SampleHeight - NEAR_END_OF_SCAN);
    work.bSearched[CDC_BOTTOM] |= work.bank.bg.nDoUseBackgroundLum && bFilmMayShow;
}

// A side with paper just inside it is the document's, however near the edge of the sheet it lies.
void LookAtFilm(Search &work, const PerBorder<bool> &bReplaced)
{
    const std::optional<Film> film =
        MeasureFilm(work.bank, work.slant, work.bSearched[CDC_BOTTOM], work.sheet.nIsBlackSheet);
    if (!film)
        return;
    work.film = *film;
    if (work.backing.IsAtMost(LIGHTEST_BLACK_BACKING) && film->nSheetLum < 30)
        work.bySideMask |= CELL_OFF_BACKING;
    for (const CDCBorder side : SIDES)
        if (work.bSearched[side] && !bReplaced[side])
            work.bSearched[side] = cdcsCheckCSBackground(work.info, side, *film, work.FilmThreshold()).bInside;
    QM_LOG_VALUES(LOG_VALUES, VALUES.szFunction, "Out", {"nDoCropLeft", work.bSearched[CDC_LEFT]},
                  {"nDoCropRight", work.bSearched[CDC_RIGHT]});
}

bool ShowsDocument(const Search &work, CDCBorder end, int nBelow)
{
    return ShowsDocument(work.info.Luminance(), EdgesOfSheet(work), work.filmRange, work.points[end], nBelow);
}

// An edge of the document that lies against the pattern or the seam is cleared together with those, and a search would
// take the outermost print for it. Where both ends are to be searched, the border of the sheet stays at one that is
// reached: the skew is then measured anew, and needs the edges there. Otherwise SearchBottom judges what it finds.
void FindEndsReached(Search &work)
{
    constexpr int CLEAR_OF_BORDER = 6;
    if (!work.bSearched[CDC_TOP] && !work.bSearched[CDC_BOTTOM])
        return;
    // On a light backing, uneven film can pass for paper. Below a document that touches the pattern, it would be kept.
    const int nLeastToPaper = work.backing.BackgroundLumDiff * (work.bSearched[CDC_TOP] ? 1 : 2);
    work.filmRange = MeasureFilmRange(work.bank, EdgesOfSheet(work), work.film, work.FilmThreshold(), nLeastToPaper);
    work.bReachesSeam = ShowsDocument(work, CDC_BOTTOM, -CLEAR_OF_BORDER);
    if (work.bSearched[CDC_TOP]) {
        work.bSearched[CDC_TOP] = !ShowsDocument(work, CDC_TOP, CLEAR_OF_BORDER);
        work.bSearched[CDC_BOTTOM] &= !work.bReachesSeam;
    }
}

void ChooseBorders(Search &work, int nPattern)
{
    const int nPocket = LengthOfPocket(work);
    PerBorder<bool> bReplaced = {};
    for (const CDCBorder side : SIDES) {
        bReplaced[side] = !KeepSideBesidePocket(work, side, nPocket, nPattern);
        work.bSearched[side] = bReplaced[side] || MayBeEdgeOfSheet(work, side);
    }
    work.bSearched[CDC_TOP] = work.HasOwnSkew() || work.sheet.nIsNotTopAlignedDoc;
    CutAtEndOfPocket(work, nPocket);
    LookAtFilm(work, bReplaced);
    if (!work.HasOwnSkew())
        FindEndsReached(work);
    for (const CDCBorder border : {CDC_LEFT, CDC_RIGHT, CDC_BOTTOM})
        work.borders.nSideFound[border] = !work.bSearched[border];
}

// ---- The edge map

// A dark film is as good a guide as a dark backing.
void MarkWhatIsOffFilm(Search &work)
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
    work.byEndMask |= CELL_OFF_FILM;
    work.bySideMask |= CELL_OFF_FILM;
    SaveEdges(info, info.Edges(), "QMCDC_CDCS_edge_BlackCS.tif");
}

void RemoveSheet(const Search &work)
{
    const CDCInfo &info = work.info;
    cdcsCSRemoveEdge(info.Luminance(), info.Edges(), EdgesOfSheet(work), work.film,
                     work.backing.BackgroundLumDiff + 32);
    SaveEdges(info, info.Edges(), "QMCDC_CDCS_edge.tif");
}

void MeasureSkew(Search &work)
{
    const CDCInfo &info = work.info;
    const SkewSearch search = {
        .byEdgeMask = work.byEndMask,
        .position = {info.nDocPos_Top, info.nDocPos_Left, info.nDocPos_Right, info.nDocPos_Bottom},
        .bHasJunction = info.nHasJunction,
        .nJunctionRow = info.nJunctionRow,
        .nMinSupport = info.nDocPos_Bottom - info.nDocPos_Top >= 6 * INCH ? 144 : 96};
    if (double dAngle = 0; cdcGetSkewedAngle(info.Edges(), search, &dAngle))
        work.borders.slant = Slant(dAngle);
}

// ---- The searches

constexpr int WINDOW = 8, CORNER_COUNT = 20;

SideLimits SideLimitsOf(const Search &work)
{
    return {.byEdgeMask = work.bySideMask,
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

EndLimits EndLimitsOf(const Search &work, CDCBorder end)
{
    const bool bTop = end == CDC_TOP, bLight = work.backing.nDoGetBackground && work.backing.backgroundVal >= 96;
    return {.byEdgeMask = std::uint8_t(work.byEndMask | CELL_ANY_EDGE),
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

int Inwards(CDCBorder side)
{
    return side == CDC_LEFT ? 1 : -1;
}

constexpr int CORNER_REACH = 12; // corners that have moved a side out by so much were those of the sheet

// The column to which a side goes back if the search runs into the document. With the end of the sheet in the scan, it
// is the one from before the corners had their say.
int ColumnToFallBackOn(Search &work, CDCBorder side)
{
    const int x = work.points[side].x, xBeforeCorners = work.info.nCSPosBeforeTop[side].x;
    if (!work.bSearched[CDC_BOTTOM])
        return x;
    work.bSearched[side] |= (xBeforeCorners - x) * Inwards(side) >= CORNER_REACH;
    return work.bSearched[side] ? xBeforeCorners : x;
}

// A side that has moved in a little, and has no film outside it, has lost a strip of the document.
void ReconcileSide(Search &work, CDCBorder side, int xFallBack)
{
    const int nMovedIn = (work.points[side].x - xFallBack) * Inwards(side);
    FilmBeside beside = {false, true};
    if (nMovedIn > 0 && nMovedIn < CORNER_REACH + 4)
        beside = cdcsCheckCSBackground(work.info, side, work.film, work.FilmThreshold());
    const char *szSide = side == CDC_LEFT ? "Left" : "Right";
    QM_LOG(VALUES, "Out: nDoCheck%s=%d\n", szSide, beside.bInside);
    QM_LOG(VALUES, "Out: nDoCheckOut%s=%d\n", szSide, beside.bOutside);
    if (!beside.bOutside)
        work.points[side].x = xFallBack;
}

// Where a document that reaches the seam goes on below the border that was found, that was print. Then the border of
// the sheet stays.
int SearchBottom(Search &work)
{
    constexpr int CLEAR_OF_EDGE = 3;
    const SamplePoint seam = work.points[CDC_BOTTOM];
    bool &bFound = work.borders.nSideFound[CDC_BOTTOM];
    const int nMessage = cdcCroppingBottom(work.borders, EndLimitsOf(work, CDC_BOTTOM));
    if (nMessage >= MSG_SUCCESS && work.bReachesSeam && (!bFound || ShowsDocument(work, CDC_BOTTOM, CLEAR_OF_EDGE))) {
        work.points[CDC_BOTTOM] = seam;
        work.bSearched[CDC_BOTTOM] = false;
        bFound = true;
    }
    return nMessage;
}

int SearchBorders(Search &work)
{
    BorderSearch &borders = work.borders;
    PerBorder<int> xFallBack = {};
    for (const CDCBorder side : SIDES)
        xFallBack[side] = ColumnToFallBackOn(work, side);
    for (const CDCBorder side : SIDES)
        if (work.bSearched[side])
            if (const int nMessage =
                    (side == CDC_LEFT ? cdcCroppingLeft : cdcCroppingRight)(borders, SideLimitsOf(work));
                nMessage < MSG_SUCCESS)
                return nMessage;
    LogBorderPoints(VALUES, work.info.nBorderPos, "Ing", {CDC_LEFT, CDC_RIGHT});
    if (work.bSearched[CDC_TOP])
        if (const int nMessage = cdcCroppingTop(borders, EndLimitsOf(work, CDC_TOP)); nMessage < MSG_SUCCESS)
            return nMessage;
    if (work.bSearched[CDC_BOTTOM])
        if (const int nMessage = SearchBottom(work); nMessage < MSG_SUCCESS)
            return nMessage;
    if (!work.bSearched[CDC_BOTTOM])
        cdcDetectBottomCorner(borders, work.byEndMask | CELL_ANY_EDGE, WINDOW, CORNER_COUNT);
    if (work.film.nEnable)
        for (const CDCBorder side : SIDES)
            ReconcileSide(work, side, xFallBack[side]);
    LogBorderPoints(VALUES, work.info.nBorderPos, "Ing", {CDC_TOP, CDC_BOTTOM});
    return MSG_SUCCESS;
}

// ---- The final points

constexpr int TRIM = 2, TOP_TRIM = 4; // by which borders move in for safety

// How far a border moves out, or in if negative: by the shadow that the caller names or the one that was measured.
int ShadowShift(const Search &work, CDCBorder border)
{
    if (!work.bSearched[border])
        return 0;
    const int x = work.points[border].x;
    const bool bAtRim = (border == CDC_LEFT && x <= TRIM) || (border == CDC_RIGHT && work.info.SampleWidth - x <= TRIM);
    const int nMeasured = work.borders.nSideShadow[border], nNamed = tr(work.info.Shadow[border] * INCH);
    const int nTolerance = work.backing.IsAtMost(63) ? 1 : 0;
    const bool bNamedIsWider =
        std::abs(nMeasured) < std::abs(nNamed) && (nNamed > 0 ? nMeasured >= nTolerance : nMeasured <= -nTolerance);
    return work.info.DoKeepShadow || bAtRim || bNamedIsWider ? nNamed : nMeasured;
}

int CutShadowOfCard(Search &work, PerBorder<int> &shifts)
{
    constexpr double LEAST_BRIGHT_SHARE = 0.45000000000000007; // exactly 45 % is not enough
    if (!IsCardWithShadow(work.backing, work.borders, LEAST_BRIGHT_SHARE))
        return MSG_SUCCESS;
    QM_LOG_AS(LOG_INNER, VALUES.szFunction, "cdcCutDarkBorder\n");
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

int ShapeRegion(const Search &work, const PerBorder<int> &shifts)
{
    const CDCInfo &info = work.info;
    const PerBorder<bool> &found = work.borders.nSideFound;
    const auto planes = [&](int nMask) { return RegionPlanes{info.Region(), info.Edges(), std::uint8_t(nMask), INCH}; };
    cdcSetROIBorders(planes(work.bySideMask), {false, found[CDC_LEFT], found[CDC_RIGHT], false}, work.points,
                     work.slant.dSlope);
    cdcSetROIBorders(planes(work.byEndMask | CELL_ANY_EDGE), {found[CDC_TOP], false, false, found[CDC_BOTTOM]},
                     work.points, work.slant.dSlope);
    const int nMessage =
        cdcFillROIBorders(planes(CELL_ANY_MARK | CELL_OFF_FILM),
                          {info.Luminance(), work.backing.backgroundVal + 6, shifts[CDC_TOP], shifts[CDC_BOTTOM]});
    SaveEdges(info, info.Region(), "QMCDC_BorderROI_CDCS.tif");
    return nMessage;
}

// Two borders that have come too close go back to the outline.
void TrimBorders(Search &work, const PerBorder<int> &shifts)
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
    work.bComplete = true;
}

int FinishBorders(Search &work)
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

// ---- The steps in their order

int FindDocument(Search &work)
{
    const CDCInfo &info = work.info;
    work.borders.frame = MakeFrameProfiles(info.SampleWidth, info.SampleHeight);
    if (!work.borders.frame.block)
        return cdcNoMemory(LOG_HERE, std::uint64_t(info.SampleWidth + info.SampleHeight) * 2 * sizeof(int));
    const int nPattern = rd(work.sheet.CSPtnHeight * INCH);
    SamplePoint &top = work.points[CDC_TOP];
    top = DownTheSheet(top, nPattern, work.slant);
    if (Distance(top, work.points[CDC_BOTTOM]) < LEAST_HEIGHT) {
        QM_LOG_AS(LOG_API, VALUES.szFunction, "Warning!! Too small document.\n");
        return CDC_TOOSMALL;
    }
    work.outline[CDC_TOP] = top;

    ChooseBorders(work, nPattern);
    MarkWhatIsOffFilm(work);
    RemoveSheet(work);
    if (work.bSearched[CDC_TOP])
        MeasureSkew(work);
    const int nMessage = SearchBorders(work);
    return nMessage < MSG_SUCCESS ? nMessage : FinishBorders(work);
}

// The read-out may need the map with all its marks.
int FindDocumentKeepingEdges(Search &work)
{
    if (!work.info.pEdgeOrigin) {
        QM_LOG_AS(LOG_API, VALUES.szFunction, "Error!! - No CDCInfo.pEdge.\n");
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
bool IsSheetInvisible(const Search &work)
{
    return work.sheet.nIsBlackSheet && !AsksFor(work.sheet.IsCarrierSheet, SHEET_TYPE_6) &&
           work.backing.IsAtMost(LIGHTEST_BLACK_BACKING);
}
} // namespace

DocumentInSheet cdcsCSCropDeskew(CDCStateBank &bank, const SheetCrop &sheet)
{
    LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    CDCInfo &info = bank.info;
    CDCSideResults &results = bank.Results();
    Search work{bank, sheet};
    for (const CDCBorder side : SIDES)
        work.points[side].x = info.nCSPosAfterBottom[side].x;

    int nMessage = MSG_SUCCESS;
    if (bank.TakesAfterFront()) {
        work.dExtraLength = bank.front.dExtraLength;
        results.nErrorFlag = info.side[CDC_FRONT].nErrorFlag;
    } else if (!IsSheetInvisible(work)) {
        nMessage = FindDocumentKeepingEdges(work);
        results.nErrorFlag |= nMessage != MSG_SUCCESS;
    }

    if (work.HasOwnSkew() && !results.nErrorFlag)
        results.dSkewAngle = work.slant.dAngle;
    if (results.nErrorFlag && !work.bComplete) {
        work.points = work.outline;
        info.dBottomGap = work.dOutlineGap;
    }
    if (bank.LeavesCutForRear())
        bank.front.dExtraLength = work.dExtraLength;
    LogBorderPoints(VALUES, info.nBorderPos, "Out");
    return {scope.Out(nMessage), work.dExtraLength};
}
} // namespace carrier
