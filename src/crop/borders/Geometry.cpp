// The geometry of a page. First its skew is measured (edges/SkewAngle.cpp). Then a line of that slant is moved across
// the edge map from the left, the right, the top and the bottom, until enough marks lie on it (search/). Before the
// bottom search the beginning of the next sheet is cleared from the map. Finishing.cpp turns the four points into the
// borders at which the page is cut, and MirroredRear.cpp does so for a rear that is cut like its front.
//
// Borders are found in samples, that is in steps of 0.01 inch. Without a skew the page counts as straight, and a border
// that is not found stays at the first guess. A document of less than 0.8 inch either way is not cropped.
#include "crop/borders/Finishing.h"
#include "crop/borders/MirroredRear.h"
#include "crop/borders/search/Corners.h"

namespace crop
{
namespace
{

constexpr LogForm GEOMETRY = {LOG_VALUES, "cdcCropDeskew"};

int Samples(const PageGeometry &page, double dInches)
{
    return rd(dInches * page.bank.info.SampleResolution);
}

double InchesOfGuess(const CDCInfo &info)
{
    return double(info.nDocPos_Bottom - info.nDocPos_Top) / info.SampleResolution;
}

double InchesOfScan(const CDCInfo &info)
{
    return double(info.SampleHeight) / info.SampleResolution;
}

int NoMemory(std::uint64_t unBytes)
{
    QM_LOG_AS(LOG_API, "cdcCropDeskew", "Error!! - MemoryAllocatedSize=%u\n", unsigned(unBytes));
    return MSG_LOWMEMORY;
}

// ---- The skew

bool MeasureSkew(const PageGeometry &page, double *pdAngle)
{
    const CDCInfo &info = page.bank.info;
    const double dWidth = page.LeastWidth(), dHeight = page.LeastHeight();
    const double dSupport = InchesOfGuess(info) < 6.0 ? dWidth * 0.6 + dHeight * 0.3 : dWidth * 0.9 + dHeight * 0.45;
    QM_LOG(GEOMETRY, "cdcGetSkewedAngle\n");
    return cdcGetSkewedAngle(
        info.Edges(),
        {.byEdgeMask = page.bank.Backing().nDoDetectHorizontal ? CELL_ANY_MARK : CELL_ANY_EDGE,
         .position = {info.nDocPos_Top, info.nDocPos_Left, info.nDocPos_Right, info.nDocPos_Bottom},
         .bHasJunction = info.nHasJunction,
         .nJunctionRow = info.nJunctionRow,
         .nSeamHalf = tr(0.05 * info.SampleResolution),
         .nMinSupport = tr(dSupport * info.SampleResolution)},
        pdAngle);
}

// With DoDeskewReferFront a rear takes the angle of its front, with the opposite sign, if one was found there.
Slant FindSkew(const PageGeometry &page)
{
    CDCStateBank &bank = page.bank;
    const bool bRear = bank.in.IsRearSide;
    if (bRear && bank.info.DoDeskewReferFront && bank.front.bHasSkew)
        return Slant(-bank.info.side[CDC_FRONT].dSkewAngle);
    double dAngle = 0;
    const bool bFound = MeasureSkew(page, &dAngle);
    if (!bRear)
        bank.front.bHasSkew = bFound;
    return Slant(dAngle);
}

// ---- What the searches take for a border

constexpr double WINDOW = 0.08, BAND_DEPTH = 0.24, MARGIN = 0.04; // inches

ShadowLimits SideShadowLimits(const PageGeometry &page, double dAlong)
{
    return {.nShadowRows = Samples(page, dAlong),
            .nProfileIn = Samples(page, WINDOW),
            .nProfileOut = 2,
            .nPhaseEnd = Samples(page, WINDOW),
            .nRunCount = Samples(page, MARGIN),
            .nFlatCount = Samples(page, MARGIN)};
}

// The limits are numbers of marks, taken as shares of the cells along the shortest document that is accepted. A
// document touches the rim of the scan only if 90 % of that many cells are marked in the band at the rim. A side is
// found where 40 % are marked in the window, or 25 % where steps from column to column leave no marks. Scans shorter
// than 7 inches need 0.7 of that, and those shorter than 4 inches 0.4.
SideLimits SideLimitsOf(const PageGeometry &page)
{
    const CDCInfo &info = page.bank.info;
    const CDCBacking &backing = page.bank.Backing();
    const int nWindow = Samples(page, WINDOW), nBand = std::max(2, (nWindow + 1) / 2);
    const int nOfLongScan =
        rd((backing.nDoDetectHorizontal ? 0.4 : 0.25) * nWindow * page.LeastHeight() * info.SampleResolution);
    return {.nBand = nBand,
            .nTouchMin = tr(nBand * 0.9 * page.LeastHeight() * info.SampleResolution),
            .nWindow = nWindow,
            .nHitLimit = rd(nOfLongScan * (InchesOfScan(info) < 4.0   ? 0.4
                                           : InchesOfScan(info) < 7.0 ? 0.7
                                                                      : 1.0)),
            .nDoKeepShadow = info.ErodesAtReadOut() || backing.nDoGetBackground || info.DoKeepShadow,
            .shadow = SideShadowLimits(page, BAND_DEPTH)};
}

CornerLimits CornerLimitsOf(const PageGeometry &page)
{
    const CDCInfo &info = page.bank.info;
    const CDCBacking &backing = page.bank.Backing();
    return {.nCornerCount = rd(info.SampleResolution * page.LeastWidth() * 0.2),
            .bFollowOutward = !backing.nDoDetectHorizontal || (backing.nDoDetectSide && !backing.nDoDetectSideDiff),
            .nCornerGap = Samples(page, MARGIN),
            .nRowReach = Samples(page, BAND_DEPTH),
            .nDoDetectHorizontal = backing.nDoDetectHorizontal,
            .nSideMargin = Samples(page, backing.IsLight() ? 0.12 : MARGIN),
            .nCornerDiffMax = Samples(page, WINDOW),
            .nCornerDiffLow = Samples(page, 0.05),
            .nCornerDiffHigh = Samples(page, 0.15),
            .nDoKeepSideShadow = info.ErodesAtReadOut() || backing.IsLight() || info.DoKeepShadow,
            .nShadowDistance = Samples(page, WINDOW) + 5,
            .shadow = SideShadowLimits(page, WINDOW)};
}

// As at the sides, a sharp border is found where 40 % of the window is marked along a given length; 32 % do for the top
// of a run's first page in page mode. A faint border is a band of twice nBandDepth lines with at least half that
// density of marks on a dim backing, and 0.3 of it on any other. A line with less than 12 % of a border's marks counts
// as empty.
EndLimits EndLimitsOf(const PageGeometry &page, CDCBorder end)
{
    const CDCInfo &info = page.bank.info;
    const CDCIn &in = page.bank.in;
    const CDCBacking &backing = page.bank.Backing();
    const bool bTop = end == CDC_TOP, bShort = InchesOfScan(info) < 7.0 || InchesOfGuess(info) < 6.0;
    const int nWindow = Samples(page, WINDOW), nBandDepth = Samples(page, BAND_DEPTH);
    // The length of edge that is asked for, in samples.
    const double dLength = (bShort ? double(backing.IsDim() ? 0.8f : 0.4f) : page.LeastWidth()) * info.SampleResolution;
    const int nRunLimit = rd(dLength * nWindow * 0.4);
    return {.nCenterHalf = backing.IsLight() ? 0 : Samples(page, MARGIN),
            .nWindow = nWindow,
            .nHitLimit = bTop ? rd(dLength * (in.nIsNewDoc && in.IsPageMode ? 0.32 : 0.4) * nWindow) : nRunLimit,
            .nBandDepth = nBandDepth,
            .nBandLimit = rd(nBandDepth * (backing.IsDim() ? 1.0 : 0.6) / nWindow * nRunLimit),
            .nCornerRun = rd(nRunLimit * 0.12),
            .nDoKeepShadow = info.DoKeepShadow,
            .shadow = {.nShadowRows = nWindow,
                       .nProfileIn = nWindow,
                       .nProfileOut = 5,
                       .nPhaseEnd = nWindow,
                       .nRunCount = Samples(page, bTop ? MARGIN : 0.06),
                       .nFlatCount = Samples(page, MARGIN),
                       .nRunMax = Samples(page, bTop ? 0.06 : MARGIN)},
            .nDoCropCorners = bTop ? page.request.nCropWithCornersT : page.request.nCropWithCornersB,
            .corners = CornerLimitsOf(page),
            .nTopReach = Samples(page, in.nIsNewDoc ? 1.0 : 0.3),
            .nDoWaitTopClear = !in.nIsNewDoc && in.IsPageMode};
}

// ---- The next sheet, which must not pass for the bottom of this one

constexpr double GAP_KEPT = 0.35; // inches of the gap between two sheets that may still show this one

// On a steep page the next sheet's corner comes up beside this one's side.
void ClearBesideSide(const PageGeometry &page, double dGap)
{
    const CDCInfo &info = page.bank.info;
    const double dAngle = page.search.slant.dAngle, dRows = info.SampleResolution * (dGap - GAP_KEPT);
    const double dSteep = tr(dRows) > 0 ? std::atan(dRows / info.SampleWidth) * 57.2957805 : 1.0;
    if (std::abs(dAngle) <= dSteep)
        return;
    const SamplePoint side = info.nBorderPos[dAngle > 0 ? CDC_LEFT : CDC_RIGHT];
    QM_LOG(GEOMETRY, "cdcRemoveEdgeSide\n");
    cdcRemoveEdgeSide(info.Edges(), dAngle, side.x, side.y + tr(GAP_KEPT * info.SampleResolution));
}

// The column in which the rows of the gap between two sheets are counted: the middle of the map. On a map wider than 6
// inches it moves by up to an inch, according to where the side that leads to the lowest corner meets the bottom of the
// map.
int ColumnOfGap(const PageGeometry &page)
{
    const CDCInfo &info = page.bank.info;
    const int nInch = info.SampleResolution, nWidth = info.SampleWidth, xMiddle = nWidth / 2;
    const double dSlope = page.search.slant.dSlope;
    const SamplePoint left = info.nBorderPos[CDC_LEFT], right = info.nBorderPos[CDC_RIGHT];
    if (3 * nInch >= xMiddle)
        return xMiddle;
    if (page.search.slant.dAngle > 0)
        return std::clamp(rd(rd(left.y * dSlope + left.x) - info.SampleHeight * dSlope), xMiddle, xMiddle + nInch);
    const int nFromRight = rd(rd(nWidth - right.x - 1 + right.y * dSlope) - info.SampleHeight * dSlope);
    return std::clamp(nWidth - nFromRight - 1, xMiddle - nInch, xMiddle);
}

void ClearNextSheet(const PageGeometry &page)
{
    const CDCInfo &info = page.bank.info;
    const double dGap = page.bank.in.SzEOPGap; // 0 in page mode
    if (dGap > 0.2)
        ClearBesideSide(page, dGap);
    const int nDepth = dGap > 0.4 ? tr((dGap - GAP_KEPT) * info.SampleResolution) : 0;
    if (nDepth <= 0)
        return;
    const int nGapRows = tr(info.SampleResolution * dGap), nWindowRows = std::min(nGapRows - 1, Samples(page, 0.3));
    QM_LOG(GEOMETRY, "cdcSeekAndRemoveEdgeBottom\n");
    cdcSeekAndRemoveEdgeBottom(info.Edges(), {.dAngle = page.search.slant.dAngle,
                                              .nCentreX = ColumnOfGap(page),
                                              .nFallbackRow = info.SampleHeight - nDepth,
                                              .nSearchRows = nGapRows,
                                              .nWindowRows = nWindowRows,
                                              .nMaxBusyRows = std::min(nWindowRows, 4)});
}

// ---- The searches

// Where the sides leave no marks, the corners alone tell where they are.
bool SidesComeFromCorners(const PageGeometry &page)
{
    return !page.bank.Backing().nDoDetectHorizontal && page.request.nCropWithCornersT && page.request.nCropWithCornersB;
}

int SearchSides(PageGeometry &page)
{
    CDCInfo &info = page.bank.info;
    if (SidesComeFromCorners(page)) {
        for (const CDCBorder side : {CDC_LEFT, CDC_RIGHT})
            info.nBorderPos[side] = GuessedPoint(info, side);
        return MSG_SUCCESS;
    }
    const SideLimits limits = SideLimitsOf(page);
    QM_LOG(GEOMETRY, "cdcCroppingLeft\n");
    if (const int nMessage = cdcCroppingLeft(page.search, limits);
        nMessage < MSG_SUCCESS || page.bank.TakesAfterFront())
        return nMessage;
    QM_LOG(GEOMETRY, "cdcCroppingRight\n");
    return cdcCroppingRight(page.search, limits);
}

// The search within a carrier sheet needs to know what the top corners and the bottom corners each say of the sides. So
// the bottom search starts from the sides as they were before the top search, and afterwards the two are reconciled.
int SearchBottomOfCarrierSheet(PageGeometry &page, const PerBorder<bool> &foundBeforeTop)
{
    CDCInfo &info = page.bank.info;
    BorderSearch &search = page.search;
    const PerBorder<bool> foundAfterTop = search.nSideFound;
    const PerBorder<int> shadowAfterTop = search.nSideShadow;
    info.nCSPosAfterTop = info.nBorderPos;
    for (const CDCBorder side : {CDC_LEFT, CDC_RIGHT}) {
        info.nBorderPos[side].x = info.nCSPosBeforeTop[side].x;
        search.nSideFound[side] = foundBeforeTop[side];
    }
    const int nMessage = cdcCroppingBottom(search, EndLimitsOf(page, CDC_BOTTOM));
    info.nCSPosAfterBottom = info.nBorderPos;

    for (const CDCBorder side : {CDC_LEFT, CDC_RIGHT}) {
        SamplePoint &point = info.nBorderPos[side];
        const SamplePoint afterTop = info.nCSPosAfterTop[side];
        if (!search.nSideFound[side]) {
            point.x = afterTop.x;
            search.nSideFound[side] = foundAfterTop[side];
            search.nSideShadow[side] = shadowAfterTop[side];
        } else if (foundAfterTop[side]) {
            const int x = afterTop.x - rd((point.y - afterTop.y) * search.slant.dSlope);
            if (!page.bank.Backing().nDoDetectHorizontal || (side == CDC_LEFT ? x < point.x : x > point.x))
                point.x = x;
        }
    }
    return nMessage;
}

int FindBorders(PageGeometry &page)
{
    CDCInfo &info = page.bank.info;
    BorderSearch &search = page.search;
    const bool bCarrierSheet = page.request.nCDCUseCSBank;
    search.slant = FindSkew(page);
    QM_LOG(GEOMETRY, "Ing: Deskewing-Angle=%f\n", search.slant.dAngle);
    search.frame = MakeFrameProfiles(info.SampleWidth, info.SampleHeight);
    if (!search.frame.block)
        return NoMemory(std::uint64_t(info.SampleWidth + info.SampleHeight) * 2 * sizeof(int));
    QM_LOG(GEOMETRY, "cdcCompensateRotatedBorder\n");
    cdcCompensateRotatedBorder(info.Edges(), search.slant.dAngle, Samples(page, 0.1), Samples(page, 0.6), search.frame);

    if (const int nMessage = SearchSides(page); nMessage < MSG_SUCCESS)
        return nMessage;
    const PerBorder<bool> foundBeforeTop = search.nSideFound;
    if (bCarrierSheet)
        info.nCSPosBeforeTop = info.nBorderPos;
    QM_LOG(GEOMETRY, "cdcCroppingTop\n");
    if (const int nMessage = cdcCroppingTop(search, EndLimitsOf(page, CDC_TOP)); nMessage < MSG_SUCCESS)
        return nMessage;
    if (bCarrierSheet && SidesComeFromCorners(page))
        info.nCSPosBeforeTop = info.nBorderPos;
    LogBorderPoints(GEOMETRY, info.nBorderPos, "Ing", {CDC_TOP, CDC_LEFT, CDC_RIGHT});
    if (page.bank.TakesAfterFront()) {
        MirrorFrontBorders(page);
        return MSG_SUCCESS;
    }

    ClearNextSheet(page);
    QM_LOG(GEOMETRY, "cdcCroppingBottom\n");
    const int nMessage = bCarrierSheet ? SearchBottomOfCarrierSheet(page, foundBeforeTop)
                                       : cdcCroppingBottom(search, EndLimitsOf(page, CDC_BOTTOM));
    LogBorderPoints(GEOMETRY, info.nBorderPos, "Ing", {CDC_BOTTOM});
    return nMessage < MSG_SUCCESS ? nMessage : FinishOwnBorders(page);
}

// The document inside a carrier sheet is looked for on the same map later, with all its marks.
int FindBordersKeepingEdges(PageGeometry &page)
{
    const Page plane = page.bank.info.EdgePlane();
    const PageBuffer backup = CopyOfPage(plane);
    if (!backup)
        return NoMemory(plane.Extent());
    const int nMessage = FindBorders(page);
    CopyPixels(backup, plane);
    return nMessage;
}

// The borders as they stand in the end, for the log and for a rear.
template <class Point>
void LeaveCut(const CDCStateBank &bank, const PerBorder<Point> &borders, CDCFrontCut<Point> &front)
{
    LogBorderPoints(GEOMETRY, borders, "Out");
    if (!bank.LeavesCutForRear())
        return;
    front.borders = borders;
    front.dBottomGap = bank.info.dBottomGap;
}

} // namespace

void SearchFarBorders(PageGeometry &page)
{
    if (!SidesComeFromCorners(page))
        cdcCroppingRight(page.search, SideLimitsOf(page));
    ClearNextSheet(page);
    cdcCroppingBottom(page.search, EndLimitsOf(page, CDC_BOTTOM));
}

template <class Point>
void LogBorderPoints(const LogForm &form, const PerBorder<Point> &points, const char *szStage,
                     std::initializer_list<CDCBorder> borders)
{
    for (const CDCBorder border : borders) {
        QM_LOG(form, "%s: Cropping-Info->nBorderPos_%c_X=%d\n", szStage, "TLRB"[border], points[border].x);
        QM_LOG(form, "%s: Cropping-Info->nBorderPos_%c_Y=%d\n", szStage, "TLRB"[border], points[border].y);
    }
}
template void LogBorderPoints(const LogForm &, const PerBorder<SamplePoint> &, const char *,
                              std::initializer_list<CDCBorder>);
template void LogBorderPoints(const LogForm &, const PerBorder<CDCPoint> &, const char *,
                              std::initializer_list<CDCBorder>);

GeometryResult cdcCropDeskew(CDCStateBank &bank, const GeometryRequest &request)
{
    QM_LOG(LOG_INNER, "In.\n");
    CDCInfo &info = bank.info;
    PageGeometry page = {bank, request, {.info = info, .SzEOPGap = bank.in.SzEOPGap}};
    info.dBottomGap = 0;
    int nMessage = CDC_TOOSMALL;
    if (info.pEdgeOrigin && !info.Edges().IsEmpty())
        nMessage = request.nCDCUseCSBank ? FindBordersKeepingEdges(page) : FindBorders(page);
    if (nMessage == CDC_TOOSMALL)
        QM_LOG(LOG_API, "Warning!! Too small document.\n");

    CDCSideResults &results = bank.Results();
    results.nErrorFlag = nMessage != MSG_SUCCESS || (bank.TakesAfterFront() && info.side[CDC_FRONT].nErrorFlag);
    results.dSkewAngle = results.nErrorFlag ? 0 : page.search.slant.dAngle;
    if (results.nErrorFlag) {
        FallBackToGuess(page);
        page.RequestHeightLast = 0;
        info.pROI = nullptr;
        info.pROIOrigin = nullptr;
    }
    QM_LOG(GEOMETRY, "Out: Deskewing-Angle=%f\n", results.dSkewAngle);
    if (request.nCDCUseCSBank)
        LeaveCut(bank, info.nBorderPos, bank.front.outline);
    else
        LeaveCut(bank, info.nCutPos, bank.front.document);
    QM_LOG(GEOMETRY, "Out: RequestHeightLast=%d\n", page.RequestHeightLast);
    QM_LOG(LOG_INNER, "MSGOut: %d\n", nMessage);
    return {nMessage, page.RequestHeightLast};
}
} // namespace crop
