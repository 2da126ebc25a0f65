// The borders move in by their shadows, by dark bands and by 0.02 inch for safety, and out to print that lies outside
// them and by what the caller adds. Then they become the lines at which the source is cut. In the carrier-sheet bank
// they are only trimmed: the search within the sheet goes on from there.
#include "crop/borders/Finishing.h"

#include "crop/borders/DarkBorderCut.h"
#include "crop/borders/PrintOutside.h"
#include "crop/borders/RegionBorders.h"

namespace crop
{
namespace
{

using Points = PerBorder<SamplePoint>;

constexpr double TRIM = 0.02;           // inches that each border moves in, unless it lies so near the rim
constexpr double CARD_TOLERANCE = 0.32; // inches
constexpr int BRIGHT_CARD_LEVEL = 91;
constexpr int LIGHTEST_GRAY = 160; // of a backing that no white paper can be taken for

int TrimOf(const CDCInfo &info)
{
    return tr(TRIM * info.SampleResolution);
}

int WholeSamples(const CDCInfo &info, double dInches)
{
    return tr(info.SampleResolution * dInches);
}

std::array<Points *, 3> StageCopies(CDCInfo &info)
{
    return {&info.nCSPosBeforeTop, &info.nCSPosAfterTop, &info.nCSPosAfterBottom};
}

// ---- Shadows

// A left or right border in this column is the rim of the scan, where no shadow can be measured.
bool IsAtRim(const CDCInfo &info, CDCBorder border, int x)
{
    const int nMargin = rd(TRIM * info.SampleResolution);
    return (border == CDC_LEFT && x <= nMargin) || (border == CDC_RIGHT && info.SampleWidth - x <= nMargin);
}

// How far the border through a point moves out, or in if negative: by the shadow that the caller names or the one that
// was measured.
int ShadowShift(const PageGeometry &page, CDCBorder border, SamplePoint point)
{
    const CDCInfo &info = page.bank.info;
    const int nMeasured = page.search.nSideShadow[border], nNamed = WholeSamples(info, info.Shadow[border]);
    const int nTolerance = page.bank.Backing().IsDark() ? rd(0.01 * info.SampleResolution) : 0;
    const bool bNamedIsWider =
        std::abs(nMeasured) < std::abs(nNamed) && (nNamed > 0 ? nMeasured >= nTolerance : nMeasured <= -nTolerance);
    if (info.DoKeepShadow || IsAtRim(info, border, point.x) || bNamedIsWider)
        return tr(nNamed / page.search.slant.dCos + (nNamed > 0 ? 0.5 : -0.5));
    return nMeasured;
}

// ---- Cards, dark borders and the region

RegionPlanes PlanesOf(const CDCInfo &info)
{
    return {info.Region(), info.Edges(), CELL_ANY_MARK, info.SampleResolution};
}

void OutlineRegion(const BorderSearch &search)
{
    cdcSetROIBorders(PlanesOf(search.info), search.nSideFound, search.info.nBorderPos, search.slant.dSlope);
}

bool HasSizeOfCard(const BorderSearch &search)
{
    const CDCInfo &info = search.info;
    const double dWidth = WidthBetween(info.nBorderPos, search.slant) / info.SampleResolution;
    const double dHeight = HeightBetween(info.nBorderPos, search.slant) / info.SampleResolution;
    return std::abs(std::max(dWidth, dHeight) - CDC_CARD_LONG) < CARD_TOLERANCE &&
           std::abs(std::min(dWidth, dHeight) - CDC_CARD_SHORT) < CARD_TOLERANCE;
}

// Counted in the region where there is one, else in the box of the four points, which takes in some backing.
bool IsMostlyBright(const BorderSearch &search, double dLeastInBox)
{
    const CDCInfo &info = search.info;
    const Points &points = info.nBorderPos;
    const bool bInRegion = info.HasRegion();
    if (bInRegion)
        OutlineRegion(search);
    int nAll = 0, nBright = 0;
    for (int y = 0; y < info.SampleHeight; ++y)
        for (int x = 0; x < info.SampleWidth; ++x)
            if (bInRegion ? info.Region().Row(y)[x] == REGION_INSIDE
                          : y >= points[CDC_TOP].y && y < points[CDC_BOTTOM].y && x >= points[CDC_LEFT].x &&
                                x < points[CDC_RIGHT].x) {
                ++nAll;
                nBright += info.Luminance().Row(y)[x] >= BRIGHT_CARD_LEVEL;
            }
    if (nAll == 0) {
        QM_LOG(LOG_API, "Detect card ROI ratio failed!\n");
        return false;
    }
    const double dCardROIRatio = double(nBright) / nAll;
    QM_LOG(LOG_API, "Detect card ROI ratio. dCardROIRatio = %f\n", dCardROIRatio);
    return dCardROIRatio >= (bInRegion ? 0.55 : dLeastInBox);
}

int CutDarkBorders(PageGeometry &page, PerBorder<int> &shifts)
{
    CDCInfo &info = page.bank.info;
    const PerBorder<bool> sides = info.DoErodeDarkBorder == DARK_BORDERS_CUT_UNLESS_NAMED
                                      ? info.nNoShadow
                                      : PerBorder<bool>{true, true, true, true};
    QM_LOG_AS(LOG_INNER, "cdcCropDeskew", "cdcCutDarkBorder\n");
    const auto [nMessage, cuts] =
        cdcCutDarkBorder(info.Luminance(), info.SampleResolution, page.search.slant.dAngle, info.nBorderPos, sides);
    info.nBorderPos[CDC_TOP].y += cuts[CDC_TOP];
    info.nBorderPos[CDC_BOTTOM].y -= cuts[CDC_BOTTOM];
    const auto CutSides = [&cuts = cuts](Points &points) {
        points[CDC_LEFT].x += cuts[CDC_LEFT];
        points[CDC_RIGHT].x -= cuts[CDC_RIGHT];
    };
    CutSides(info.nBorderPos);
    if (page.request.nCDCUseCSBank)
        for (Points *pStage : StageCopies(info))
            CutSides(*pStage);
    for (int &nShift : shifts) // the shadows went with the bands
        nShift = std::max(nShift, 0);
    return nMessage;
}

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
    if (rd(HeightBetween(info.nBorderPos, slant)) < nLeast)
        return false;
    top.y += TrimOf(info) - shifts[CDC_TOP];
    bottom.y -= TrimOf(info) - shifts[CDC_BOTTOM];
    info.dBottomGap = double(TrimOf(info) - shifts[CDC_BOTTOM]) / info.SampleResolution;
    if (page.request.nCDCUseCSBank)
        return true;

    AddExtraCropAtEnds(page.bank, slant, nLeast);
    info.nCutPos[CDC_TOP] = InSource(info, top);
    info.nCutPos[CDC_BOTTOM] = InSource(info, bottom);
    return true;
}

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

void AskForBottomCorner(PageGeometry &page)
{
    if (page.request.nCDCUseCSBank)
        return;
    QM_LOG_AS(LOG_VALUES, "cdcCropDeskew", "cdcFindBottomCorner\n");
    page.RequestHeightLast = cdcFindBottomCorner(page.bank.info.nCutPos, page.search.slant.dAngle,
                                                 page.bank.in.Resolutions(), page.request.nWidth, page.request.nHeight);
}

// ---- Print outside the borders

SamplePoint MovedOut(SamplePoint point, CDCBorder border, int nDistance)
{
    const int nStep = border == CDC_TOP || border == CDC_LEFT ? -nDistance : nDistance;
    (IsTopOrBottom(border) ? point.y : point.x) += nStep;
    return point;
}

void MoveOut(Points &borders, const PerBorder<int> &distances)
{
    for (const CDCBorder border : CDC_BORDERS)
        borders[border] = MovedOut(borders[border], border, distances[border]);
}

// What a rear needs whose borders must reach so far out: mostly its window lies beside the print, and only moves there.
// So it keeps the size of its front, unless the print does not fit into that.
PerBorder<int> MoveIfThatIsEnough(const PageGeometry &page, Points cut, const PerBorder<int> &reach)
{
    const int dx = reach[CDC_RIGHT] - reach[CDC_LEFT], dy = reach[CDC_BOTTOM] - reach[CDC_TOP];
    const PerBorder<int> move = {-dy, -dx, dx, dy}; // top, left, right, bottom
    PerBorder<int> clear = move;
    for (int &nDistance : clear) // print on the far side needs room too
        nDistance -= nDistance < 0 ? CDC_PRINT_ROOM : 0;
    MoveOut(cut, clear);
    const bool bEnough =
        cdcReachOfPrint(page.bank.info, page.bank.Backing(), cut, page.search.slant) == PerBorder<int>();
    return bEnough ? move : reach;
}

bool IsMove(const PerBorder<int> &distances)
{
    return distances[CDC_TOP] == -distances[CDC_BOTTOM] && distances[CDC_LEFT] == -distances[CDC_RIGHT];
}

// Sets nOutForPrint for a page that would be cut at these borders.
void FindPrintOutside(PageGeometry &page, const Points &cut)
{
    CDCStateBank &bank = page.bank;
    const CDCBacking &backing = bank.Backing();
    if (!backing.nDoGetBackground || backing.IsAtMost(LIGHTEST_GRAY) || backing.IsLinePair)
        return;
    const bool bHidden = cdcIsPaperHidden(bank.info, backing, cut);
    if (bHidden || (bank.TakesAfterFront() && bank.front.bPaperHidden))
        bank.info.nOutForPrint = cdcReachOfPrint(bank.info, backing, cut, page.search.slant);
    if (bank.TakesAfterFront() && bank.info.nOutForPrint != PerBorder<int>())
        bank.info.nOutForPrint = MoveIfThatIsEnough(page, cut, bank.info.nOutForPrint);
    if (bank.LeavesCutForRear())
        bank.front.bPaperHidden = bHidden;
}

Points TrimmedBorders(const CDCInfo &info, PerBorder<int> shifts)
{
    for (int &nShift : shifts)
        nShift -= TrimOf(info);
    Points borders = info.nBorderPos;
    MoveOut(borders, shifts);
    return borders;
}

// ---- A rear that is cut like its front

SamplePoint Trimmed(const PageGeometry &page, CDCBorder border, SamplePoint point)
{
    return MovedOut(point, border, ShadowShift(page, border, point) - TrimOf(page.bank.info));
}

SamplePoint InSamples(const CDCInfo &info, CDCPoint source)
{
    return {tr(float(source.x) / info.fScaleX), tr(float(source.y) / info.fScaleY) + info.nJunctionRow};
}

// The rear's own border, as far outside its edge as that of the front.
SamplePoint OwnBorder(const PageGeometry &page, CDCBorder border)
{
    const CDCBorder ofFront = IsTopOrBottom(border) ? border : border == CDC_LEFT ? CDC_RIGHT : CDC_LEFT;
    return MovedOut(page.bank.info.nBorderPos[border], border, page.bank.front.nOutForPrint[ofFront]);
}

// Where the rear's own border lies. One that it does not show is taken from the front; within a carrier sheet that one
// is trimmed like the rear's own.
SamplePoint OwnOrMirrored(const PageGeometry &page, CDCBorder border, SamplePoint mirrored)
{
    return Trimmed(page, border, page.search.nSideFound[border] ? OwnBorder(page, border) : mirrored);
}

CDCPoint OwnOrMirrored(const PageGeometry &page, CDCBorder border, CDCPoint mirrored)
{
    const CDCInfo &info = page.bank.info;
    return page.search.nSideFound[border] ? InSource(info, Trimmed(page, border, OwnBorder(page, border))) : mirrored;
}

// What the mirroring needs to know of samples or of source pixels.
template <class AnySlant> struct Frame {
    int nWidth; // of the scan
    AnySlant slant;
    float fScaleX, fScaleY; // of a sample
};

// The offset from the mirrored front to the rear's own borders, at the corner where these two meet.
template <class Point, class AnySlant>
Point OffsetAt(CDCBorder end, CDCBorder side, const PageGeometry &page, const PerBorder<Point> &mirrored,
               const Frame<AnySlant> &frame)
{
    const Point rear =
        TopLeftCorner(OwnOrMirrored(page, end, mirrored[end]), OwnOrMirrored(page, side, mirrored[side]), frame.slant);
    const Point front = TopLeftCorner(mirrored[end], mirrored[side], frame.slant);
    return {rear.x - front.x, rear.y - front.y};
}

// How far the rear lies from the mirrored front, by its top left corner. An offset of more than 0.4 inch is taken for
// an error and counts as 0. So does one of more than 0.16 inch inwards of which the opposite corner shows less than
// half: there a band of print as dark as the backing hides an edge of the sheet.
template <class Point, class AnySlant>
Point OffsetOfRear(PageGeometry &page, const PerBorder<Point> &mirrored, const Frame<AnySlant> &frame)
{
    const PerBorder<bool> &found = page.search.nSideFound;
    if (!found[CDC_TOP] && !found[CDC_LEFT])
        return {};
    const auto IsMoreThan = [&](float fInches, int nOffset, float fScale) {
        return nOffset > tr(fScale * fInches * float(page.bank.info.SampleResolution) + 0.5f);
    };
    const auto IsDoubtful = [&](int nOffset, float fScale) { return IsMoreThan(0.16f, nOffset, fScale); };
    const Point offset = OffsetAt(CDC_TOP, CDC_LEFT, page, mirrored, frame);
    Point opposite = offset;
    if (IsDoubtful(offset.x, frame.fScaleX) || IsDoubtful(offset.y, frame.fScaleY)) {
        SearchFarBorders(page);
        opposite = OffsetAt(CDC_BOTTOM, CDC_RIGHT, page, mirrored, frame);
    }
    const auto Believed = [&](int nOffset, int nOpposite, float fScale) {
        const bool bHiddenEdge = IsDoubtful(nOffset, fScale) && 2 * std::abs(nOpposite) < nOffset;
        return bHiddenEdge || IsMoreThan(0.4f, std::abs(nOffset), fScale) ? 0 : nOffset;
    };
    return {Believed(offset.x, opposite.x, frame.fScaleX), Believed(offset.y, opposite.y, frame.fScaleY)};
}

template <class Point, class AnySlant>
PerBorder<Point> Mirrored(PageGeometry &page, const CDCFrontCut<Point> &front, const Frame<AnySlant> &frame)
{
    PerBorder<Point> found = front.borders; // without extra crops, like the rear's own
    for (const CDCBorder border : CDC_BORDERS) {
        found[border].x -= front.widening[border].x;
        found[border].y -= front.widening[border].y;
    }
    const Point offset = OffsetOfRear(page, MirrorImage(found, frame.nWidth), frame);
    PerBorder<Point> points = MirrorImage(front.borders, frame.nWidth);
    for (Point &point : points)
        point = {point.x + offset.x, point.y + offset.y};
    CDCInfo &info = page.bank.info;
    info.dBottomGap = front.dBottomGap - offset.y / (info.SampleResolution * double(frame.fScaleY));
    return points;
}

// Tells the rear how far the extra crops have moved these borders of its front.
void NoteWidening(CDCStateBank &bank, const Points &found, std::initializer_list<CDCBorder> borders)
{
    if (!bank.LeavesCutForRear())
        return;
    const CDCInfo &info = bank.info;
    for (const CDCBorder border : borders) {
        const CDCPoint from = InSource(info, found[border]), to = InSource(info, info.nBorderPos[border]);
        bank.front.document.widening[border] = {to.x - from.x, to.y - from.y};
    }
}

// The middle of each border of the first guess, on the lines through the middle of the scan.
template <class Point>
void TakeGuess(const PageGeometry &page, Point middle, float fScaleX, float fScaleY, PerBorder<Point> &points)
{
    const CDCInfo &info = page.bank.info;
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
    return {tr(float(sample.x) * info.fScaleX + 0.5f), tr(float(sample.y - info.nJunctionRow) * info.fScaleY + 0.5f)};
}

double WidthBetween(const PerBorder<SamplePoint> &points, const Slant &slant)
{
    return (points[CDC_RIGHT].y - points[CDC_LEFT].y) * slant.dSin +
           (points[CDC_RIGHT].x - points[CDC_LEFT].x) * slant.dCos;
}

double HeightBetween(const PerBorder<SamplePoint> &points, const Slant &slant)
{
    return (points[CDC_BOTTOM].y - points[CDC_TOP].y) * slant.dCos -
           (points[CDC_BOTTOM].x - points[CDC_TOP].x) * slant.dSin;
}

bool IsCardWithShadow(const CDCBacking &backing, const BorderSearch &search, double dLeastInBox)
{
    if (!backing.IsLight() || !HasSizeOfCard(search))
        return false;
    const bool nDoDetctCardBorder = IsMostlyBright(search, dLeastInBox);
    QM_LOG(LOG_API, "Cut dark borders for card size document. nDoDetctCardBorder=%d\n", nDoDetctCardBorder);
    return nDoDetctCardBorder;
}

void AddExtraCropAtEnds(CDCStateBank &bank, const Slant &slant, int nLeast)
{
    CDCInfo &info = bank.info;
    SamplePoint &top = info.nBorderPos[CDC_TOP], &bottom = info.nBorderPos[CDC_BOTTOM];
    const Points found = info.nBorderPos;
    const int nExtraTop = WholeSamples(info, info.ExtraCrop[CDC_TOP]),
              nExtraBottom = WholeSamples(info, info.ExtraCrop[CDC_BOTTOM]);
    if (bottom.y + nExtraBottom - (top.y - nExtraTop) >= nLeast) {
        top = {top.x + rd(nExtraTop * slant.dSin), top.y - rd(nExtraTop * slant.dCos)};
        bottom = {bottom.x - rd(nExtraBottom * slant.dSin), bottom.y + rd(nExtraBottom * slant.dCos)};
        info.dBottomGap -= double(rd(nExtraBottom * slant.dCos)) / info.SampleResolution;
    }
    // No further out than the lines through the outermost corners of the scan.
    const int xLast = info.SampleWidth - 1;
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
    left.x = std::max(left.x, rd(-(left.y - (slant.dAngle < 0 ? 0 : yLast)) * slant.dSlope));
    right.x = std::min(right.x, rd(info.SampleWidth - 1 - (right.y - (slant.dAngle < 0 ? yLast : 0)) * slant.dSlope));
    NoteWidening(bank, found, {CDC_LEFT, CDC_RIGHT});
}

void cdcKeepPrint(CDCStateBank &bank)
{
    CDCInfo &info = bank.info;
    if (bank.front.bInSheet || info.nOutForPrint == PerBorder<int>())
        return;
    MoveOut(info.nBorderPos, info.nOutForPrint);
    if (bank.LeavesCutForRear()) {
        bank.front.nOutForPrint = info.nOutForPrint;
        MoveOut(bank.front.outline.borders, info.nOutForPrint);
    }
    // A rear whose print does not fit into the size of its front gets a size of its own.
    info.DoCropReferFront &= !bank.in.IsRearSide || IsMove(info.nOutForPrint);
}

int FinishOwnBorders(PageGeometry &page)
{
    PerBorder<int> shifts;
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

    FindPrintOutside(page, TrimmedBorders(page.bank.info, shifts));
    if (!page.request.nCDCUseCSBank)
        cdcKeepPrint(page.bank);
    page.bEndsFinished = FinishEnds(page, shifts);
    page.bSidesFinished = FinishSides(page, shifts);
    if (!page.bEndsFinished || !page.bSidesFinished)
        return CDC_TOOSMALL;
    AskForBottomCorner(page);
    return MSG_SUCCESS;
}

void MirrorFrontBorders(PageGeometry &page)
{
    CDCInfo &info = page.bank.info;
    const CDCFront &front = page.bank.front;
    if (page.request.nCDCUseCSBank) {
        info.nBorderPos = info.nCSPosAfterBottom =
            Mirrored(page, front.outline, Frame<Slant>{info.SampleWidth, page.search.slant, 1, 1});
        FindPrintOutside(page, info.nBorderPos);
        return;
    }
    const PixelSlant slant(page.search.slant.dAngle, page.bank.in.Resolutions());
    info.nCutPos =
        Mirrored(page, front.document, Frame<PixelSlant>{page.request.nWidth, slant, info.fScaleX, info.fScaleY});
    for (const CDCBorder border : CDC_BORDERS)
        info.nBorderPos[border] = InSamples(info, info.nCutPos[border]);
    FindPrintOutside(page, info.nBorderPos);
    cdcKeepPrint(page.bank);
    const int dx = rd(double(info.fScaleX) * info.nOutForPrint[CDC_RIGHT]),
              dy = rd(double(info.fScaleY) * info.nOutForPrint[CDC_BOTTOM]);
    for (const CDCBorder border : CDC_BORDERS)
        if (info.DoCropReferFront)
            info.nCutPos[border] = {info.nCutPos[border].x + dx, info.nCutPos[border].y + dy};
        else
            info.nCutPos[border] = InSource(info, info.nBorderPos[border]);
    AskForBottomCorner(page);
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
    TakeGuess<SamplePoint>(page, {tr(float(nWidth) / info.fScaleX * 0.5f), tr(float(nHeight) / info.fScaleY * 0.5f)}, 1,
                           1, info.nBorderPos);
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
    if (std::abs(dAngle) < LEAST_ANGLE)
        return 0;
    const bool bLowAtLeft = dAngle > 0;
    const auto Moved = [&](int x, int dx) { return dx > 0 ? std::min(x + dx, nWidth - 1) : std::max(x + dx, 0); };
    const CDCPoint onSide = points[bLowAtLeft ? CDC_LEFT : CDC_RIGHT];
    const int xSide = Moved(onSide.x, bLowAtLeft ? -SIDE_SPARE : SIDE_SPARE);
    const int xBottom = Moved(points[CDC_BOTTOM].x, bLowAtLeft ? BOTTOM_SPARE : -BOTTOM_SPARE);
    const int yBottom = std::min(points[CDC_BOTTOM].y + BOTTOM_SPARE, nHeight - 1);

    const double dTangent = std::tan(dAngle * -CDC_RADIANS), dRowsOfColumn = double(resolution.nY) / resolution.nX;
    const double dSlope = dTangent * dRowsOfColumn, dSideSlope = -dRowsOfColumn / dTangent;
    const int yCorner = tr(((onSide.y - xSide * dSideSlope) * dSlope - (yBottom - xBottom * dSlope) * dSideSlope) /
                           (dSlope - dSideSlope));
    return yCorner > nHeight ? yCorner - nHeight + 2 : 0;
}
} // namespace crop
