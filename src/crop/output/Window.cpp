// The window that is cut from a page. It lies in the straightened frame: the source turned about its origin.
#include "base/EngineLog.h"
#include "crop/borders/Slant.h"
#include "crop/output/Box.h"
#include "crop/output/Output.h"

namespace crop
{
namespace
{

// Turns the border points found on a page into the rectangle to cut, and stores it in bank.out,
// from which the rendering takes position, size and angle. The points are first carried into the
// straightened frame. If they enclose nothing of a document's size, the whole scan becomes the
// window and CDC_NOEDGE is returned; otherwise the crop and deskew options choose among four kinds
// of window. The rotation has to be stored before the window, because it decides which side
// becomes the output's width. For paired pages the front's size is then handed on to the rear.
constexpr double LEAST_UPRIGHT_SKEW = 0.04; // degrees: less is no skew to a page that is not straightened

bool IsOnItsSide(const CDCOut &out)
{
    return out.nOutRotation % 180 != 0;
}

bool CanBeDocument(const CDCStateBank &bank, const Box &box)
{
    // The least sides grow with the resolution of their axis, whereas the upper limit is a fixed
    // number of pixels for the longer side.
    return box.Width() >= tr(CDC_LEAST_SIDE * float(bank.in.XResolution)) &&
           box.Height() >= tr(CDC_LEAST_SIDE * float(bank.in.YResolution)) &&
           std::max(box.Width(), box.Height()) <= CDC_LARGEST_SIDE;
}

// One point per border is enough: in the straightened frame a side border has the same column
// along its whole length, and the top and bottom have the same row. This is the inverse of
// InSource, apart from the cut-off fractions.
Box StraightenedDocument(const PerBorder<CDCPoint> &points, const PixelSlant &slant)
{
    const auto Column = [&](CDCPoint point) { return tr(point.x * slant.dCos + point.y * slant.dSinX); };
    const auto Row = [&](CDCPoint point) { return tr(point.y * slant.dCos - point.x * slant.dSinY); };
    return {Column(points[CDC_LEFT]), Row(points[CDC_TOP]), Column(points[CDC_RIGHT]), Row(points[CDC_BOTTOM])};
}

CDCPoint InSource(int x, int y, const PixelSlant &slant)
{
    return {tr(x * slant.dCos - y * slant.dSinX), tr(x * slant.dSinY + y * slant.dCos)};
}

// For the analysis of the next page, which wipes this sheet's bottom edge from its map.
void NoteBottomEdge(CDCStateBank &bank, const Box &document, const PixelSlant &slant, int nHeight)
{
    const CDCPoint corner = InSource(document.nRight, document.nBottom, slant);
    // Makes rows count from the end of this page instead of its start, plus the gap. At 300 rows
    // per unit, with a gap of 0.1 and a height of 3000, the offset is 30 - 3000 = -2970, so a
    // corner in row 2900 is noted as -70.
    const int nOffset = tr(bank.in.YResolution * bank.info.dBottomGap) - nHeight;
    const double dSlope = std::tan(-slant.dAngle * CDC_RADIANS) * (double(bank.in.YResolution) / bank.in.XResolution);
    // Follows the bottom edge from the right corner back to column 0. The slope carries the ratio
    // of the resolutions because it is in rows per column.
    bank.Results().nLastImageBottomLeftPos = nOffset + rd(corner.y - dSlope * corner.x);
    // The lower of the two bottom corners: the left one for a positive angle, reached from the
    // right one across the document's width, otherwise the right one itself.
    bank.Results().nLastImageBottomPos =
        nOffset + (slant.dAngle > 0 ? rd(corner.y - document.Width() * slant.dSinY) : corner.y);
}

Box WithRoomForSmallDocument(const CDCStateBank &bank, const Box &document, const PixelSlant &slant)
{
    const CDCIn &in = bank.in;
    // Each side is divided by its own resolution first, so the two can be compared even where the
    // resolutions differ. A document whose longer side reaches the maximum gets no extra room.
    const double dLength =
        std::max(double(document.Width()) / in.XResolution, double(document.Height()) / in.YResolution);
    if (dLength >= bank.info.dExtraCropCompensationDocMax)
        return document;
    const double dRoom = bank.info.dExtraCropCompensation;
    // With a resolution of 300, room of 0.05 and a cosine of 1, this is 15 pixels.
    return document.Widened(rd(in.XResolution * dRoom / slant.dCos), rd(in.YResolution * dRoom / slant.dCos));
}

Box RoundTurnedScan(int nWidth, int nHeight, const PixelSlant &slant)
{
    const auto [dAngle, dCos, dSinX, dSinY] = slant;
    // Each side is set by one turned corner of the scan. From 0 degrees up, the left comes from
    // the bottom left corner, the right from the top right and the bottom from the bottom right.
    // The scan is taken from row 0, without the rows kept above it.
    if (dAngle >= 0)
        return {tr(nHeight * dSinX), 0, tr(nWidth * dCos), tr(nHeight * dCos - nWidth * dSinY)};
    return {0, tr(-nWidth * dSinY), tr(nHeight * dSinX + nWidth * dCos), tr(nHeight * dCos)};
}

Box RoundSkewedDocument(const CDCStateBank &bank, const Box &document, const PixelSlant &slant, const Box &scan)
{
    const CDCPoint topLeft = InSource(document.nLeft, document.nTop, slant);
    const CDCPoint topRight = InSource(document.nRight, document.nTop, slant);
    const CDCPoint bottomLeft = InSource(document.nLeft, document.nBottom, slant);
    const CDCPoint bottomRight = InSource(document.nRight, document.nBottom, slant);
    // Which corner lies outermost depends on the direction of the skew. For a positive angle the
    // top right corner is the highest and the bottom left the lowest.
    const Box box = slant.dAngle > 0 ? Box{topLeft.x, topRight.y, bottomRight.x, bottomLeft.y}
                                     : Box{bottomLeft.x, topLeft.y, topRight.x, bottomRight.y};
    if (!bank.info.nDoCropWithinImage)
        return box;
    // A new document may not begin above row 0. One that continues may reach up into the kept
    // rows, where scan.nTop is negative.
    return {std::max(box.nLeft, 0), std::max(box.nTop, bank.in.nIsNewDoc ? 0 : scan.nTop),
            std::min(box.nRight, scan.nRight), std::min(box.nBottom, scan.nBottom)};
}

// The window is meant in the frame turned by dAngle. With 0 that frame is the source itself.
struct Cut {
    Box window;
    double dAngle = 0; // by which it is turned
};

Cut CutByMode(CDCStateBank &bank, const Box &document, const PixelSlant &slant, const Box &scan)
{
    const CDCInfo &info = bank.info;
    // No size test is needed here, since the caller has already tested this same document.
    if (info.DoCrop && info.DoDeskew)
        return {WithRoomForSmallDocument(bank, document, slant), slant.dAngle};
    if (!info.DoCrop && !info.DoDeskew)
        return {scan};
    const Cut cut = info.DoDeskew ? Cut{RoundTurnedScan(scan.nRight, scan.nBottom, slant), slant.dAngle}
                                  : Cut{RoundSkewedDocument(bank, document, slant, scan)};
    // A window of impossible size is replaced by the whole scan. This shows only in the flag, as
    // the caller still reports MSG_SUCCESS.
    bank.Results().nErrorFlag = !CanBeDocument(bank, cut.window);
    return bank.Results().nErrorFlag ? Cut{scan} : cut;
}

void StoreCut(CDCStateBank &bank, const Cut &cut)
{
    // A negative margin counts as none, so the window is not made smaller here.
    const double dMargin = std::max(bank.Results().dExtraMargin, 0.0);
    const Box window = cut.window.Widened(rd(bank.in.XResolution * dMargin), rd(bank.in.YResolution * dMargin));
    CDCOut &out = bank.out;
    out.dOutSkewAngle[bank.in.IsRearSide] = cut.dAngle;
    out.CropPosX_Beg = window.nLeft;
    out.CropPosX_End = window.nRight;
    out.CropPosY_Beg = window.nTop;
    out.CropPosY_End = window.nBottom;
    // The crop positions stay in the window's own orientation, and only the output size is
    // swapped. A window of 1000 by 2000 gives an output of 2000 by 1000 at 90 degrees.
    out.OutWidth = IsOnItsSide(out) ? window.Height() : window.Width();
    out.OutHeight = IsOnItsSide(out) ? window.Width() : window.Height();
    QM_LOG_VALUES(LOG_VALUES, "cdcGetOutputImageSize", "Out", LOGGED_FIELD(out, CropPosY_Beg),
                  LOGGED_FIELD(out, CropPosY_End), LOGGED_FIELD(out, CropPosX_Beg), LOGGED_FIELD(out, CropPosX_End),
                  LOGGED_FIELD(out, OutWidth), LOGGED_FIELD(out, OutHeight));
}

} // namespace

int NearestRightAngle(int nAngle)
{
    // A C++ remainder keeps the sign of its dividend, so 360 is added to make it positive. -90
    // gives 315 / 90 = 3 and so 270; 350 gives 755 / 90 = 8, which the remainder by 4 brings back
    // to 0.
    return (nAngle % 360 + 360 + 45) / 90 % 4 * 90;
}

int cdcGetOutputImageSize(CDCStateBank &bank, int nRotateAngle, int nWidth, int nHeight)
{
    LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    CDCSideResults &results = bank.Results();
    bank.out.nOutRotation = NearestRightAngle(nRotateAngle);
    // Has to happen before the slant is made from the angle. When deskewing is on, even the
    // smallest skew is kept.
    if (!bank.info.DoDeskew && std::abs(results.dSkewAngle) < LEAST_UPRIGHT_SKEW)
        results.dSkewAngle = 0;
    const PixelSlant slant(results.dSkewAngle, bank.in.Resolutions());
    const Box scan = {0, -std::max(bank.in.nTopNextLines, 0), nWidth, nHeight};
    const Box document = StraightenedDocument(bank.info.nCutPos, slant);

    // The flag may already be set on entry, in which case the points are not judged at all.
    if (results.nErrorFlag || !CanBeDocument(bank, document)) {
        // Everything else in the side's results returns to its default, including the skew. The
        // margin is carried over because StoreCut still applies it to the whole scan.
        results = {.dExtraMargin = results.dExtraMargin, .nErrorFlag = true};
        bank.info.dBottomGap = 0;
        bank.doc = {scan.Width(), scan.Height()};
        QM_LOG(LOG_API, "Warning!! No edge.\n");
        StoreCut(bank, {scan});
        return scope.Out(CDC_NOEDGE);
    }
    const CDCPoint origin = CornerBetween(bank.info.nCutPos[CDC_TOP], bank.info.nCutPos[CDC_LEFT], slant);
    bank.doc = {document.Width(), document.Height(), slant.dAngle, origin.x, origin.y};
    NoteBottomEdge(bank, document, slant, nHeight);
    StoreCut(bank, CutByMode(bank, document, slant, scan));
    return scope.Out(MSG_SUCCESS);
}

void ShareOutputSize(CDCStateBank &bank, CDCFrontSize &front)
{
    CDCOut &out = bank.out;
    if (bank.LeavesCutForRear()) {
        front = {!IsOnItsSide(out), out.OutWidth, out.OutHeight};
    } else if (bank.TakesAfterFront()) {
        // A front of 1000 by 1400 that is upright gives a rear on its side 1400 by 1000. The
        // rear's window keeps its first corner, and its far edges move until it is 1000 wide and
        // 1400 high.
        const bool bTurnedAlike = front.nIsUprightFront != IsOnItsSide(out);
        out.OutWidth = bTurnedAlike ? front.nWidth : front.nHeight;
        out.OutHeight = bTurnedAlike ? front.nHeight : front.nWidth;
        out.CropPosX_End = out.CropPosX_Beg + (IsOnItsSide(out) ? out.OutHeight : out.OutWidth);
        out.CropPosY_End = out.CropPosY_Beg + (IsOnItsSide(out) ? out.OutWidth : out.OutHeight);
    }
}

int cdcGetCSOutputImageSize(CDCStateBank &bank, int nRotateAngle, int nWidth, int nHeight, bool nDoCropWithinImage)
{
    LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    // The caller's choice holds for this one call, and the page's own setting is put back whatever
    // the result.
    const bool bOfPage = std::exchange(bank.info.nDoCropWithinImage, nDoCropWithinImage);
    const int nMessage = cdcGetOutputImageSize(bank, nRotateAngle, nWidth, nHeight);
    bank.info.nDoCropWithinImage = bOfPage;
    ShareOutputSize(bank, bank.front.document.output);
    return scope.Out(nMessage);
}
} // namespace crop
