// The borders move in by their shadows, by dark bands and by 0.02 inch for safety, and out to print that lies outside
// them and by what the caller adds. Then they become the lines at which the source is cut. In the carrier-sheet bank
// they are only trimmed: the search within the sheet goes on from there.
#include "crop/borders/Finishing.h"

#include "crop/borders/DarkBorderCut.h"
#include "crop/borders/RegionBorders.h"
#include "crop/borders/RoomForPrint.h"

namespace crop
{
namespace
{

using Points = PerBorder<SamplePoint>;

constexpr double TRIM = 0.02; // inches that each border moves in, unless it lies so near the rim

int WholeSamples(const CDCInfo &info, double dInches)
{
    return tr(info.SampleResolution * dInches);
}

// The copies of the borders that the carrier-sheet search kept from before the top search, after
// it and after the bottom search. The pointers lead into info, so whatever is done through them
// changes the bank itself.
std::array<Points *, 3> StageCopies(CDCInfo &info)
{
    return {&info.nCSPosBeforeTop, &info.nCSPosAfterTop, &info.nCSPosAfterBottom};
}

// A left or right border in this column is the rim of the scan, where no shadow can be measured.
bool IsAtRim(const CDCInfo &info, CDCBorder border, int x)
{
    // At 100 samples an inch the margin is 2, so a left border in columns 0 to 2 is at the rim. A
    // top or bottom border never counts as such.
    const int nMargin = rd(TRIM * info.SampleResolution);
    return (border == CDC_LEFT && x <= nMargin) || (border == CDC_RIGHT && info.SampleWidth - x <= nMargin);
}

// ---- Dark borders and the region

int CutDarkBorders(PageGeometry &page, PerBorder<int> &shifts)
{
    CDCInfo &info = page.bank.info;
    const PerBorder<bool> sides = info.DoErodeDarkBorder == DARK_BORDERS_CUT_UNLESS_NAMED
                                      ? info.nNoShadow
                                      : PerBorder<bool>{true, true, true, true};
    QM_LOG_AS(LOG_INNER, "cdcCropDeskew", "cdcCutDarkBorder\n");
    // If the call fails, its cuts are all 0, so the additions below leave the borders where they
    // are and the message alone goes back to the caller.
    const auto [nMessage, cuts] =
        cdcCutDarkBorder(info.Luminance(), info.SampleResolution, page.search.slant.dAngle, info.nBorderPos, sides);
    info.nBorderPos[CDC_TOP].y += cuts[CDC_TOP];
    info.nBorderPos[CDC_BOTTOM].y -= cuts[CDC_BOTTOM];
    // A structured binding cannot be captured by its bare name before C++20, hence the capture
    // with an initializer.
    const auto CutSides = [&cuts = cuts](Points &points) {
        points[CDC_LEFT].x += cuts[CDC_LEFT];
        points[CDC_RIGHT].x -= cuts[CDC_RIGHT];
    };
    CutSides(info.nBorderPos);
    if (page.request.nCDCUseCSBank)
        for (Points *pStage : StageCopies(info))
            CutSides(*pStage);
    // A negative shift moves a border inwards past its shadow. The band that was just cut includes
    // that shadow, so keeping the shift would take it off twice. Shifts outwards stay.
    for (int &nShift : shifts) // the shadows went with the bands
        nShift = std::max(nShift, 0);
    return nMessage;
}

// Needs the shifts as CutDarkBorders leaves them, and the region outlined before its borders are
// filled.
int ShapeRegion(const PageGeometry &page, const PerBorder<int> &shifts)
{
    const CDCInfo &info = page.bank.info;
    OutlineRegion(page.search);
    return cdcFillROIBorders(
        PlanesOf(info), {info.Luminance(), page.bank.Backing().backgroundVal + 6, shifts[CDC_TOP], shifts[CDC_BOTTOM]});
}

// ---- The final points

// False for a document that is too short.
bool FinishEnds(PageGeometry &page, const PerBorder<int> &shifts)
{
    CDCInfo &info = page.bank.info;
    const Slant &slant = page.search.slant;
    SamplePoint &top = info.nBorderPos[CDC_TOP], &bottom = info.nBorderPos[CDC_BOTTOM];
    const int nLeast = WholeSamples(info, page.LeastHeight());
    // Nothing has been moved yet when this fails, so FallBackToGuess can replace both ends as a
    // pair. The height is measured before the trim and the shadow shifts.
    if (rd(HeightBetween(info.nBorderPos, slant)) < nLeast)
        return false;
    // The trim points inwards and a positive shift outwards. With a trim of 2 and a shift of 5 the
    // top moves up by 3 samples.
    top.y += TrimOf(info) - shifts[CDC_TOP];
    bottom.y -= TrimOf(info) - shifts[CDC_BOTTOM];
    // Inches by which the bottom has moved in from where it was found, negative if it has moved
    // out. AddExtraCropAtEnds goes on counting from this value.
    info.dBottomGap = double(TrimOf(info) - shifts[CDC_BOTTOM]) / info.SampleResolution;
    if (page.request.nCDCUseCSBank)
        return true;

    // Has to come before the conversion: top and bottom refer to the very points that it moves.
    AddExtraCropAtEnds(page.bank, slant, nLeast);
    info.nCutPos[CDC_TOP] = InSource(info, top);
    info.nCutPos[CDC_BOTTOM] = InSource(info, bottom);
    return true;
}

// With a trim of 2, a left border in column 1 stays and one in column 2 goes to 4. On a scan 850
// wide, a right border moves if it lies before column 848.
void TrimSides(const CDCInfo &info, Points &points)
{
    if (points[CDC_LEFT].x >= TrimOf(info))
        points[CDC_LEFT].x += TrimOf(info);
    if (points[CDC_RIGHT].x < info.SampleWidth - TrimOf(info))
        points[CDC_RIGHT].x -= TrimOf(info);
}

void FinishStageCopy(const CDCInfo &info, const PerBorder<int> &shifts, Points &points)
{
    TrimSides(info, points);
    // The shifts were worked out for the columns in nBorderPos, and a copy may have its side
    // elsewhere. So each copy is tested for the rim by itself, after its trim, and there takes the
    // shadow that the caller names.
    for (const CDCBorder side : {CDC_LEFT, CDC_RIGHT}) {
        const int nShift = IsAtRim(info, side, points[side].x) ? WholeSamples(info, info.Shadow[side]) : shifts[side];
        points[side].x += side == CDC_LEFT ? -nShift : nShift;
    }
}

// False for a document that is too narrow.
bool FinishSides(PageGeometry &page, const PerBorder<int> &shifts)
{
    CDCInfo &info = page.bank.info;
    const Slant &slant = page.search.slant;
    SamplePoint &left = info.nBorderPos[CDC_LEFT], &right = info.nBorderPos[CDC_RIGHT];
    const int nLeast = WholeSamples(info, page.LeastWidth());
    if (rd(WidthBetween(info.nBorderPos, slant)) < nLeast)
        return false;
    // Trimmed before the shift, so that the test for the rim sees the column that was found and
    // not one moved by a shadow.
    TrimSides(info, info.nBorderPos);
    left.x -= shifts[CDC_LEFT];
    right.x += shifts[CDC_RIGHT];
    if (page.request.nCDCUseCSBank) {
        for (Points *pStage : StageCopies(info))
            FinishStageCopy(info, shifts, *pStage);
        return true;
    }

    AddExtraCropAtSides(page.bank, slant, nLeast);
    info.nCutPos[CDC_LEFT] = InSource(info, left);
    info.nCutPos[CDC_RIGHT] = InSource(info, right);
    return true;
}

// Takes the shifts by value and works on a copy of the points, so neither changes for the caller.
// With a trim of 2, a shift of 5 becomes 3 outwards and a shift of 0 becomes 2 inwards.
Points TrimmedBorders(const CDCInfo &info, PerBorder<int> shifts)
{
    for (int &nShift : shifts)
        nShift -= TrimOf(info);
    Points borders = info.nBorderPos;
    MoveOut(borders, shifts);
    return borders;
}

// Tells the rear how far the extra crops have moved these borders of its front.
void NoteWidening(CDCStateBank &bank, const Points &found, std::initializer_list<CDCBorder> borders)
{
    if (!bank.LeavesCutForRear())
        return;
    const CDCInfo &info = bank.info;
    for (const CDCBorder border : borders) {
        // Both positions are converted before they are subtracted, so the difference is one
        // between whole source pixels, as in the cut itself.
        const CDCPoint from = InSource(info, found[border]), to = InSource(info, info.nBorderPos[border]);
        bank.front.document.widening[border] = {to.x - from.x, to.y - from.y};
    }
}

// The middle of each border of the first guess, on the lines through the middle of the scan.
template <class Point>
void TakeGuess(const PageGeometry &page, Point middle, float fScaleX, float fScaleY, PerBorder<Point> &points)
{
    const CDCInfo &info = page.bank.info;
    // Whichever pair is finished keeps its points. The scales turn the guess, which is in samples,
    // into source pixels; a scale of 1 leaves it in samples.
    if (!page.bEndsFinished) {
        points[CDC_TOP] = {middle.x, tr(float(info.nDocPos_Top) * fScaleY)};
        points[CDC_BOTTOM] = {middle.x, tr(float(info.nDocPos_Bottom) * fScaleY)};
    }
    if (!page.bSidesFinished) {
        points[CDC_LEFT] = {tr(float(info.nDocPos_Left) * fScaleX), middle.y};
        points[CDC_RIGHT] = {tr(float(info.nDocPos_Right) * fScaleX), middle.y};
    }
}

} // namespace

CDCPoint InSource(const CDCInfo &info, SamplePoint sample)
{
    // Rows count from nJunctionRow, so a sample in that row falls on source row 0 and one above it
    // gets a negative row.
    return {tr(float(sample.x) * info.fScaleX + 0.5f), tr(float(sample.y - info.nJunctionRow) * info.fScaleY + 0.5f)};
}

int TrimOf(const CDCInfo &info)
{
    return tr(TRIM * info.SampleResolution);
}

int ShadowShift(const PageGeometry &page, CDCBorder border, SamplePoint point)
{
    const CDCInfo &info = page.bank.info;
    const int nMeasured = page.search.nSideShadow[border], nNamed = WholeSamples(info, info.Shadow[border]);
    const int nTolerance = page.bank.Backing().IsDark() ? rd(0.01 * info.SampleResolution) : 0;
    // The named shadow wins if it is larger and the measured one points the same way. With a
    // tolerance of 1, named 8 and measured 3 give the named one, but named -8 and measured 3 keep
    // the 3. A named 0 never wins here.
    const bool bNamedIsWider =
        std::abs(nMeasured) < std::abs(nNamed) && (nNamed > 0 ? nMeasured >= nTolerance : nMeasured <= -nTolerance);
    if (info.DoKeepShadow || IsAtRim(info, border, point.x) || bNamedIsWider)
        return tr(nNamed / page.search.slant.dCos + (nNamed > 0 ? 0.5 : -0.5));
    return nMeasured;
}

SamplePoint MovedOut(SamplePoint point, CDCBorder border, int nDistance)
{
    const int nStep = border == CDC_TOP || border == CDC_LEFT ? -nDistance : nDistance;
    (IsTopOrBottom(border) ? point.y : point.x) += nStep;
    return point;
}

void MoveOut(PerBorder<SamplePoint> &borders, const PerBorder<int> &distances)
{
    for (const CDCBorder border : CDC_BORDERS)
        borders[border] = MovedOut(borders[border], border, distances[border]);
}

void AskForBottomCorner(PageGeometry &page)
{
    if (page.request.nCDCUseCSBank)
        return;
    QM_LOG_AS(LOG_VALUES, "cdcCropDeskew", "cdcFindBottomCorner\n");
    // Reads nCutPos, so FinishEnds and FinishSides must both have succeeded.
    page.RequestHeightLast = cdcFindBottomCorner(page.bank.info.nCutPos, page.search.slant.dAngle,
                                                 page.bank.in.Resolutions(), page.request.nWidth, page.request.nHeight);
}

void AddExtraCropAtEnds(CDCStateBank &bank, const Slant &slant, int nLeast)
{
    CDCInfo &info = bank.info;
    SamplePoint &top = info.nBorderPos[CDC_TOP], &bottom = info.nBorderPos[CDC_BOTTOM];
    // Kept from before the extra crop and the limits, so that NoteWidening reports the sum of
    // both.
    const Points found = info.nBorderPos;
    const int nExtraTop = WholeSamples(info, info.ExtraCrop[CDC_TOP]),
              nExtraBottom = WholeSamples(info, info.ExtraCrop[CDC_BOTTOM]);
    // Extra crop can be negative and then narrows the page. With top 100, bottom 200, -15 at each
    // end and nLeast 80, only 70 rows would remain, so neither end moves.
    if (bottom.y + nExtraBottom - (top.y - nExtraTop) >= nLeast) {
        // The point moves square to the slanted border, which is why its column changes too.
        top = {top.x + rd(nExtraTop * slant.dSin), top.y - rd(nExtraTop * slant.dCos)};
        bottom = {bottom.x - rd(nExtraBottom * slant.dSin), bottom.y + rd(nExtraBottom * slant.dCos)};
        info.dBottomGap -= double(rd(nExtraBottom * slant.dCos)) / info.SampleResolution;
    }
    // No further out than the lines through the outermost corners of the scan.
    const int xLast = info.SampleWidth - 1;
    // For a negative angle the outermost line runs through the top right corner. With xLast 849,
    // top.x 425 and a slope of 0.1 it passes row -42, so a top at -50 comes back to -42. Negative
    // rows are therefore valid.
    top.y = std::max(top.y, rd((top.x - (slant.dAngle < 0 ? xLast : 0)) * slant.dSlope));
    bottom.y =
        std::min(bottom.y, rd((bottom.x - (slant.dAngle < 0 ? 0 : xLast)) * slant.dSlope + info.SampleHeight - 1));
    NoteWidening(bank, found, {CDC_TOP, CDC_BOTTOM});
}

void AddExtraCropAtSides(CDCStateBank &bank, const Slant &slant, int nLeast)
{
    CDCInfo &info = bank.info;
    SamplePoint &left = info.nBorderPos[CDC_LEFT], &right = info.nBorderPos[CDC_RIGHT];
    const Points found = info.nBorderPos;
    const int nExtraLeft = WholeSamples(info, info.ExtraCrop[CDC_LEFT]),
              nExtraRight = WholeSamples(info, info.ExtraCrop[CDC_RIGHT]);
    if (right.x - left.x + nExtraRight + nExtraLeft >= nLeast) {
        left = {left.x - rd(nExtraLeft * slant.dCos), left.y - rd(nExtraLeft * slant.dSin)};
        right = {right.x + rd(nExtraRight * slant.dCos), right.y + rd(nExtraRight * slant.dSin)};
    }
    const int yLast = info.SampleHeight - 1;
    // The same limit for the sides: at a slope of 0.1 and a negative angle, a left point in row
    // 500 may lie as far out as column -50.
    left.x = std::max(left.x, rd(-(left.y - (slant.dAngle < 0 ? 0 : yLast)) * slant.dSlope));
    right.x = std::min(right.x, rd(info.SampleWidth - 1 - (right.y - (slant.dAngle < 0 ? yLast : 0)) * slant.dSlope));
    NoteWidening(bank, found, {CDC_LEFT, CDC_RIGHT});
}

int FinishOwnBorders(PageGeometry &page)
{
    PerBorder<int> shifts;
    // The shifts are taken at the points as found, before any step below moves them, because the
    // test for the rim depends on the column.
    for (const CDCBorder border : CDC_BORDERS)
        shifts[border] = ShadowShift(page, border, page.bank.info.nBorderPos[border]);
    if (IsCardWithShadow(page.bank.Backing(), page.search, 0.45) || page.bank.info.CutsDarkBorders())
        if (const int nMessage = CutDarkBorders(page, shifts); nMessage < MSG_SUCCESS)
            return nMessage;
    if (page.bank.info.HasRegion())
        if (const int nMessage = ShapeRegion(page, shifts); nMessage < MSG_SUCCESS)
            return nMessage;
    if (page.bank.info.pROIOrigin)
        cdcSaveSamples(page.bank.info.Region(), "QMCDC_BorderROI.tif");

    // Print is sought outside the lines where the trimmed borders will lie, while nBorderPos
    // itself is still untrimmed.
    FindPrintOutside(page, TrimmedBorders(page.bank.info, shifts));
    if (!page.request.nCDCUseCSBank)
        cdcKeepPrint(page.bank);
    // Both run even if the first fails, so that a good pair survives and FallBackToGuess replaces
    // just the other.
    page.bEndsFinished = FinishEnds(page, shifts);
    page.bSidesFinished = FinishSides(page, shifts);
    if (!page.bEndsFinished || !page.bSidesFinished)
        return CDC_TOOSMALL;
    AskForBottomCorner(page);
    return MSG_SUCCESS;
}

void FallBackToGuess(PageGeometry &page)
{
    CDCInfo &info = page.bank.info;
    const int nWidth = page.request.nWidth, nHeight = page.request.nHeight;
    if (!page.bEndsFinished)
        info.dBottomGap = 0;
    if (!page.request.nCDCUseCSBank) {
        TakeGuess<CDCPoint>(page, {nWidth / 2, nHeight / 2}, info.fScaleX, info.fScaleY, info.nCutPos);
        return;
    }
    // The middle of the page is brought from source pixels to samples: 2550 pixels at a scale of 3
    // give column 425.
    TakeGuess<SamplePoint>(page, {tr(float(nWidth) / info.fScaleX * 0.5f), tr(float(nHeight) / info.fScaleY * 0.5f)}, 1,
                           1, info.nBorderPos);
    // Finished sides have finished copies as well; otherwise the copies must follow the guess.
    if (!page.bSidesFinished)
        for (Points *pStage : StageCopies(info))
            *pStage = info.nBorderPos;
}

int cdcFindBottomCorner(const PerBorder<CDCPoint> &points, double dAngle, Resolution resolution, int nWidth,
                        int nHeight)
{
    const LogScope scope(LOG_VALUES, LOG_HERE);
    constexpr double LEAST_ANGLE = 1.5;
    constexpr int BOTTOM_SPARE = 25, SIDE_SPARE = 10; // pixels by which the two borders are moved out
    // Also keeps the tangent, by which the side's slope is divided below, away from 0.
    if (std::abs(dAngle) < LEAST_ANGLE)
        return 0;
    const bool bLowAtLeft = dAngle > 0;
    // Clamps at the edge towards which the point moves.
    const auto Moved = [&](int x, int dx) { return dx > 0 ? std::min(x + dx, nWidth - 1) : std::max(x + dx, 0); };
    const CDCPoint onSide = points[bLowAtLeft ? CDC_LEFT : CDC_RIGHT];
    const int xSide = Moved(onSide.x, bLowAtLeft ? -SIDE_SPARE : SIDE_SPARE);
    const int xBottom = Moved(points[CDC_BOTTOM].x, bLowAtLeft ? BOTTOM_SPARE : -BOTTOM_SPARE);
    const int yBottom = std::min(points[CDC_BOTTOM].y + BOTTOM_SPARE, nHeight - 1);

    // Slopes are in pixels, so unequal resolutions stretch them. The two borders are square to
    // each other on paper, but in pixels only if nX equals nY.
    const double dTangent = std::tan(dAngle * -CDC_RADIANS), dRowsOfColumn = double(resolution.nY) / resolution.nX;
    const double dSlope = dTangent * dRowsOfColumn, dSideSlope = -dRowsOfColumn / dTangent;
    // The row where the two lines cross. With slopes -0.1 and 10, a side through (90, 1650) and a
    // bottom through (1300, 3225) meet in row 3329; for a height of 3300 the result is 31 further
    // rows.
    const int yCorner = tr(((onSide.y - xSide * dSideSlope) * dSlope - (yBottom - xBottom * dSlope) * dSideSlope) /
                           (dSlope - dSideSlope));
    return yCorner > nHeight ? yCorner - nHeight + 2 : 0;
}
} // namespace crop
