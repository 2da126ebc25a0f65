// The two sensors of a scanner do not see a sheet in quite the same place. So the mirrored borders of the front move to
// the rear's own top left corner, as far as the rear shows that.
#include "crop/borders/MirroredRear.h"

#include "crop/borders/RoomForPrint.h"

namespace crop
{
namespace
{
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
        CornerBetween(OwnOrMirrored(page, end, mirrored[end]), OwnOrMirrored(page, side, mirrored[side]), frame.slant);
    const Point front = CornerBetween(mirrored[end], mirrored[side], frame.slant);
    return {rear.x - front.x, rear.y - front.y};
}

// Whether most of a line that runs along the right or bottom border, so many samples beyond it, shows backing, or the
// sheet's shadow on it. The scan is taken to go on as it ends.
bool ShowsBacking(const PageGeometry &page, CDCBorder border, int nBeyond)
{
    constexpr int STEPS = 64;
    const CDCInfo &info = page.bank.info;
    const CDCBacking &backing = page.bank.Backing();
    const ConstPage luminance = info.Luminance();
    const auto Corner = [&](CDCBorder end, CDCBorder side) {
        return CornerBetween(info.nBorderPos[end], info.nBorderPos[side], page.search.slant);
    };
    const SamplePoint first = border == CDC_RIGHT ? Corner(CDC_TOP, CDC_RIGHT) : Corner(CDC_BOTTOM, CDC_LEFT);
    const SamplePoint last = Corner(CDC_BOTTOM, CDC_RIGHT);
    int nBacking = 0;
    for (int i = 0; i < STEPS; ++i) {
        const auto [x, y] = MovedOut(
            {first.x + (last.x - first.x) * i / STEPS, first.y + (last.y - first.y) * i / STEPS}, border, nBeyond);
        const int nLevel =
            luminance.Row(std::clamp(y, 0, luminance.nHeight - 1))[std::clamp(x, 0, luminance.nWidth - 1)];
        nBacking += !backing.nDoGetBackground || nLevel - backing.backgroundVal <= backing.BackgroundLumDiff;
    }
    return nBacking > STEPS / 2;
}

// Where the right or bottom border has left the scan, the search stops at the rim, or at a line of print with paper
// beyond: it then counts as not found. The search also stops at the rim if the border lies just before it, as in a
// stream whose pages end soon after their sheets: it then moves in to where the backing begins.
void CorrectFarBorder(PageGeometry &page, CDCBorder border)
{
    constexpr int BEYOND = 4, FROM_RIM = 12; // samples
    CDCInfo &info = page.bank.info;
    SamplePoint &point = info.nBorderPos[border];
    const auto [x, y] = MovedOut(point, border, BEYOND);
    const bool bAtRim = x >= info.SampleWidth || y >= info.SampleHeight;
    int nOut = BEYOND;
    while (nOut > -FROM_RIM && ShowsBacking(page, border, nOut))
        --nOut;
    if (nOut == BEYOND || (bAtRim && nOut == -FROM_RIM))
        page.search.nSideFound[border] = false;
    else if (bAtRim)
        point = MovedOut(point, border, nOut + 1);
}

// How far the rear lies from the mirrored front, by its top left corner. More than 0.4 inch is taken for an error and
// counts as 0.
//
// A band of print as dark as the backing hides an edge of the sheet, and the border is then found too far in. So the
// rear lies somewhere between what two opposite borders say. An offset inwards of more than 0.16 inch is not believed
// if the opposite border is seen to have moved by less than half of it, or the other way. The rear is then taken to lie
// like those before it in its run, or like its front if there are none, as far as both borders allow.
template <class Point, class AnySlant>
Point OffsetOfRear(PageGeometry &page, const PerBorder<Point> &mirrored, const Frame<AnySlant> &frame)
{
    const PerBorder<bool> &found = page.search.nSideFound;
    if (!found[CDC_TOP] && !found[CDC_LEFT])
        return {};
    const auto IsBeyond = [&](float fInches, int nOffset, float fScale) {
        return nOffset > tr(fScale * fInches * float(page.bank.info.SampleResolution) + 0.5f);
    };
    const Point offset = OffsetAt(CDC_TOP, CDC_LEFT, page, mirrored, frame);
    Point opposite = {-CDC_LARGEST_SIDE, -CDC_LARGEST_SIDE}; // says nothing
    const bool bFarRight = IsBeyond(0.16f, offset.x, frame.fScaleX),
               bFarDown = IsBeyond(0.16f, offset.y, frame.fScaleY);
    if (bFarRight || bFarDown) {
        SearchFarBorders(page);
        CorrectFarBorder(page, CDC_RIGHT);
        CorrectFarBorder(page, CDC_BOTTOM);
        const Point seen = OffsetAt(CDC_BOTTOM, CDC_RIGHT, page, mirrored, frame);
        if (bFarRight && found[CDC_RIGHT])
            opposite.x = seen.x;
        if (bFarDown && found[CDC_BOTTOM])
            opposite.y = seen.y;
    }
    const bool bTellsPaper = page.bank.Backing().CanBeSwitched(); // else print may pass for the opposite border
    const auto Believed = [&](int nOffset, int nOpposite, float fScale, int &nOfRun) {
        const auto IsError = [&](int nDistance) { return IsBeyond(0.4f, std::abs(nDistance), fScale); };
        nOfRun = std::clamp(nOfRun, std::min(nOpposite, nOffset), nOffset);
        const bool bOtherWay = bTellsPaper && nOpposite < 0 && nOpposite > -CDC_LARGEST_SIDE;
        const bool bHidden = bOtherWay || 2 * std::abs(nOpposite) < nOffset;
        const int nBelieved = IsError(nOffset) || bHidden ? nOfRun : nOffset;
        return IsError(nBelieved) ? 0 : nBelieved;
    };
    CDCPoint &ofRun = page.bank.Run().apart;
    return {Believed(offset.x, opposite.x, frame.fScaleX, ofRun.x),
            Believed(offset.y, opposite.y, frame.fScaleY, ofRun.y)};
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
    // The next page must keep clear of this sheet's end. Where print hides the top of the front, the rear only seems to
    // lie higher, so its end counts as no higher than that of the front.
    CDCInfo &info = page.bank.info;
    info.dBottomGap = front.dBottomGap - std::min(offset.y, 0) / (info.SampleResolution * double(frame.fScaleY));
    return points;
}
} // namespace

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
    if (!info.DoCropReferFront) {
        for (const CDCBorder border : CDC_BORDERS)
            info.nCutPos[border] = InSource(info, info.nBorderPos[border]);
    } else if (info.bMovesToPrint) { // in source pixels, so that it keeps its size exactly
        const int dx = rd(double(info.fScaleX) * info.nOutForPrint[CDC_RIGHT]),
                  dy = rd(double(info.fScaleY) * info.nOutForPrint[CDC_BOTTOM]);
        for (CDCPoint &point : info.nCutPos)
            point = {point.x + dx, point.y + dy};
    }
    AskForBottomCorner(page);
}
} // namespace crop
