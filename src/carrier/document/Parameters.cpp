// The engine leaves the border points of this bank as samples and without the caller's extra crops. Here they get what
// those of a bare sheet get at the end of its geometry, and the margin of a merge.
#include "carrier/document/Document.h"

namespace carrier
{
namespace
{
constexpr LogForm VALUES = {LOG_VALUES, "cdcsSetCSParameters"};

// Of so many samples, each of which measures fScaleX by fScaleY in the frame of the points.
template <class Point>
void AddMargin(CDCInfo &info, PerBorder<Point> &points, const Slant &slant, int nMargin, float fScaleX, float fScaleY)
{
    auto &[top, left, right, bottom] = points;
    const Point across = {rd(fScaleX * slant.dCos * nMargin), rd(fScaleY * slant.dSin * nMargin)};
    const Point down = {-rd(fScaleX * slant.dSin * nMargin), rd(fScaleY * slant.dCos * nMargin)};
    top = {top.x - down.x, top.y - down.y};
    left = {left.x - across.x, left.y - across.y};
    right = {right.x + across.x, right.y + across.y};
    bottom = {bottom.x + down.x, bottom.y + down.y};
    info.dBottomGap -= down.y / (double(CDC_SAMPLE_RESOLUTION) * fScaleY);
}

void CutAtBorders(CDCInfo &info)
{
    for (const CDCBorder border : CDC_BORDERS)
        info.nCutPos[border] = InSource(info, info.nBorderPos[border]);
}

// False for a document that is too small.
bool AddExtraCrops(CDCStateBank &bank, const Slant &slant, bool bInSheet)
{
    const CDCInfo &info = bank.info;
    const int nLeastHeight = tr(double(bInSheet ? 0.9f : CDC_LEAST_SIDE) * CDC_SAMPLE_RESOLUTION);
    const int nLeastWidth = tr(double(bInSheet ? 1.0f : CDC_LEAST_SIDE) * CDC_SAMPLE_RESOLUTION);
    const bool bHighEnough = rd(HeightBetween(info.nBorderPos, slant)) >= nLeastHeight;
    const bool bWideEnough = rd(WidthBetween(info.nBorderPos, slant)) >= nLeastWidth;
    if (bHighEnough)
        AddExtraCropAtEnds(bank, slant, nLeastHeight);
    if (bWideEnough)
        AddExtraCropAtSides(bank, slant, nLeastWidth);
    return bHighEnough && bWideEnough;
}

// The engine has taken the front's mirror image from before these were added.
void AddExtraCropsOfFront(CDCStateBank &bank)
{
    CDCInfo &info = bank.info;
    const PerBorder<CDCPoint> widening = MirrorImage(bank.front.document.widening, 0);
    for (const CDCBorder border : CDC_BORDERS) {
        info.nCutPos[border].x += widening[border].x;
        info.nCutPos[border].y += widening[border].y;
    }
    info.dBottomGap -= widening[CDC_BOTTOM].y / (double(CDC_SAMPLE_RESOLUTION) * info.fScaleY);
}

// The front's points have their margin already. Its error flag has not outlived its rendering.
int MirrorFrontDocument(CDCStateBank &bank, int lSrcWidth)
{
    CDCInfo &info = bank.info;
    const CDCFront &front = bank.front;
    info.nCutPos = MirrorImage(front.document.borders, lSrcWidth);
    info.dBottomGap = front.document.dBottomGap;
    bank.Results().nErrorFlag = front.bFailed || info.side[CDC_FRONT].nErrorFlag;
    return front.nRequestHeight;
}
} // namespace

CropParameters cdcsSetCSParameters(CDCStateBank &bank, int IsCarrierSheet, int lSrcWidth, int lSrcHeight,
                                   double dMergeMargin)
{
    LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    CDCInfo &info = bank.info;
    CDCSideResults &results = bank.Results();
    info.bInCarrierSheet = IsCarrierSheet != SHEET_NONE;
    const Slant slant(results.dSkewAngle);
    const int nMargin = tr(CDC_SAMPLE_RESOLUTION * dMergeMargin);
    CropParameters made;
    // The rear gets the size of its front in any case, so it must be cut where that was, even if it shows no pattern.
    if (bank.TakesAfterFront() && (IsCarrierSheet || bank.front.bInSheet)) {
        made.nRequestHeight = MirrorFrontDocument(bank, lSrcWidth);
    } else {
        if (bank.TakesAfterFront()) {
            CutAtBorders(info);
            AddExtraCropsOfFront(bank);
            AddMargin(info, info.nCutPos, slant, nMargin, info.fScaleX, info.fScaleY);
        } else {
            results.nErrorFlag = !AddExtraCrops(bank, slant, IsCarrierSheet);
            if (results.nErrorFlag) {
                QM_LOG(LOG_API, "Warning!! Too small document.\n");
                made.nMessage = CDC_TOOSMALL;
            }
            AddMargin(info, info.nBorderPos, slant, nMargin, 1, 1);
            CutAtBorders(info);
        }
        if (!results.nErrorFlag)
            made.nRequestHeight =
                cdcFindBottomCorner(info.nCutPos, slant.dAngle, bank.in.Resolutions(), lSrcWidth, lSrcHeight);
    }
    if (bank.LeavesCutForRear()) {
        bank.front.document.borders = info.nCutPos;
        bank.front.document.dBottomGap = info.dBottomGap;
        bank.front.nRequestHeight = made.nRequestHeight;
        bank.front.bInSheet = IsCarrierSheet != SHEET_NONE;
        bank.front.bFailed = results.nErrorFlag;
    }
    QM_LOG(VALUES, "Out: Deskewing-Angle=%f\n", float(slant.dAngle));
    LogBorderPoints(VALUES, info.nCutPos, "Out");
    QM_LOG(VALUES, "Out: nRequestHeight=%d\n", made.nRequestHeight);
    scope.Out(made.nMessage);
    return made;
}
} // namespace carrier
