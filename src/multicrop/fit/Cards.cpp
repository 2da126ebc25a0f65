// Two cases that need no angle search: an identity card whose size is known, and documents on a white plate.
#include "image/DebugImage.h"
#include "multicrop/fit/Fit.h"

namespace multicrop
{
namespace
{
// A card that would hang over a border with a whole side is cut to the scan. Of several such borders the last counts.
Box WithinScan(const Fit &fit, const Box &range)
{
    const std::array<Point, 4> corners = Turn(fit.theta).Corners(range);
    const Box border = BorderOf(fit.gray);
    for (const Side side : {BOTTOM, RIGHT, TOP, LEFT}) {
        const auto nBeyond = std::ranges::count_if(
            corners, [&](Point corner) { return (border[side] - corner.Across(side)) * Inward(side) > 0; });
        if (nBeyond == 1)
            break;
        if (nBeyond > 1)
            return BoxRound(Turn(-fit.theta).Corners(ClippedTo(BoxRound(corners), border)));
    }
    return range;
}

// What lies in the margin of the scan, or just inside it, is put on the border.
template <class T> bool SnapToBorder(const Fit &fit, Side side, T &coordinate)
{
    constexpr int NEAR = 5;
    const SideView gray(fit.gray, side);
    const double dMargin = fit.images.Margin(side);
    const bool bNear = IsStart(side) ? coordinate < dMargin + NEAR : coordinate > gray.nDepth - dMargin - NEAR;
    if (bNear)
        coordinate = gray.Line(0);
    return bNear;
}

// The slope that occurs most often between dark points on the upper and lower edge of the card, in some thirty
// columns. The points are painted white, for the dump and for whatever is measured after them.
double AngleOfCard(const Page &gray, const Box &box)
{
    constexpr int COLUMNS = 30, DARK = 128, OFTEN = 3;
    constexpr double NO_SLOPE = 10000;
    const int nStep = (std::max(Width(box), Height(box)) + 1) / COLUMNS + 1;
    std::array<double, 2 * (COLUMNS + 1)> slopes;
    std::size_t nSlopes = 0;
    FourSides<Point> last;
    for (int i = 1, x = box.left; x <= box.right; ++i, x += nStep) {
        x = std::min(x + (i % 2 == 1 ? std::max(1, nStep / 2) : 0), gray.nWidth - 1);
        for (const Side side : {TOP, BOTTOM}) {
            const Walk inward = {box[side], box[Opposite(side)] + Inward(side), Inward(side)};
            int y = inward.nFirst;
            while (inward.Holds(y) && gray.Row(y)[x] >= DARK)
                y += inward.nStep;
            if (!inward.Holds(y))
                continue;
            if (i > 1)
                slopes[nSlopes++] = x == last[side].x ? NO_SLOPE : double(y - last[side].y) / (x - last[side].x);
            gray.Row(y)[x] = 255;
            last[side] = {x, y};
        }
    }
    const Run usual = LongestRun({slopes.data(), nSlopes});
    return usual.nLength >= OFTEN && usual.dValue != NO_SLOPE ? -WithinEighthTurn(std::atan(-usual.dValue)) : 0;
}
} // namespace

// A card with a dark rim is found some millimetres too small all round, and gets its true size.
std::optional<Box> RangeOfCard(const Fit &fit)
{
    const Resolution resolution = fit.images.resolution;
    Box range = fit.range;
    const int nWidth = Width(range), nHeight = Height(range);
    const auto Sizes = [&](double dLeast, double dMost) {
        return Band{Pixels(resolution.nX, dLeast), Pixels(resolution.nX, dMost)};
    };
    if (Sizes(77.2, 82).Lacks(std::max(nWidth, nHeight)) || Sizes(44.8, 50.5).Lacks(std::min(nWidth, nHeight)))
        return std::nullopt;

    const int nLong = Pixels(resolution.nY, 86), nShort = Pixels(resolution.nX, 54);
    const Point growth =
        nWidth > nHeight ? Point{nLong - nWidth, nShort - nHeight} : Point{nShort - nWidth, nLong - nHeight};
    for (const Side side : SIDES)
        range[side] -= Inward(side) * (growth.Across(side) >> 1);
    return WithinScan(fit, range);
}

// The range is the upright box. Only a card gets an angle.
void MeasureOnWhitePlate(Fit &fit)
{
    Document &document = fit.document;
    for (const Side side : SIDES)
        SnapToBorder(fit, side, document.box[side]);
    for (ExactPoint &corner : document.corners)
        for (const Side start : {LEFT, TOP})
            if (!SnapToBorder(fit, start, corner.Across(start)))
                SnapToBorder(fit, Opposite(start), corner.Across(start));
    fit.range = document.box;
    fit.theta = fit.request.IsIDCard ? AngleOfCard(fit.images.ownGray, document.box) : 0;
    SaveDebugImage(0, fit.gray, fit.images.resolution, "MCD_gray_image_2.tif");
}
} // namespace multicrop
