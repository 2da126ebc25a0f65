// Skew, range, corners and box of one document. The lines through its outline at 100 dpi give a first skew, however
// large it is; the search on the gray image then settles it, and gives the sides to a pixel or two.
#include "multicrop/fit/Fit.h"
#include "multicrop/Logs.h"

namespace multicrop
{
namespace
{
constexpr LogWording DETECT =
    Tagged("\n  =>In MCDDetectEdgePartition <MCDDetect> \n  ", "\n  <=Out MCDDetectEdgePartition <MCDDetect> \n ");

constexpr Box FAILED_RANGE = {-1000, -1000, -10000, -10000};

void LogChange(const Fit &fit, double theta, const Box &range)
{
    QM_LOG(FIT, " \n  theta_final[serial_num]=%f\n  -angle=%f\n  ", fit.theta, theta);
    QM_LOG(FIT, " \n  str_x[serial_num]=%d\n  OriStrX=%d\n  ", fit.range.left, range.left);
    QM_LOG(FIT, " \n  str_y[serial_num]=%d\n  OriStrY=%d\n  ", fit.range.top, range.top);
    QM_LOG(FIT, " \n  end_x[serial_num]=%d\n  OriEndX=%d\n  ", fit.range.right, range.right);
    QM_LOG(FIT, " \n  end_y[serial_num]=%d\n  OriEndY=%d\n  ", fit.range.bottom, range.bottom);
}

void SetResult(Fit &fit, double theta, const Box &range)
{
    LogChange(fit, theta, range);
    const std::array<Point, 4> corners = Turn(theta).Corners(range);
    fit.theta = theta;
    fit.range = range;
    fit.document.box = BoxRound(corners);
    std::ranges::transform(corners, fit.document.corners.begin(), [](Point p) {
        return ExactPoint{double(p.x), double(p.y)};
    });
}

// Whether both ranges have a side within twice the margin of the scan, and not the same. A left or top side moves
// outward only right up to the border.
bool DiffersAtBorder(const Fit &fit, const BestAngle &best)
{
    const FourSides<double> margins = MarginsAtBorder(fit, best.dAngle);
    return std::ranges::any_of(SIDES, [&](Side side) {
        const int nByLines = fit.range[side], nBySearch = best.range[side];
        const double dRim = 2 * margins[side];
        if (IsStart(side))
            return nByLines < dRim && nBySearch != nByLines && nBySearch < (nBySearch > nByLines ? dRim : 2);
        return nBySearch != nByLines && std::min(nByLines, nBySearch) > SideView(fit.gray, side).nDepth - dRim;
    });
}

// A fibre at the edge of the document bends a line through its outline, but hardly the search. That in turn knows the
// angle of a small document less well than the lines do, so it must differ by more than it may be off itself.
bool AreLinesWrong(const Fit &fit, const BestAngle &best)
{
    constexpr double MOST_DEGREES = 0.5, DEEPEST_CUT_MM = 3;
    constexpr int MOST_PIXELS = 8; // at the far end of the longer side
    const Box &range = fit.range;
    const double dOff = std::abs(fit.theta + best.dAngle);
    if (Degrees(dOff) > MOST_DEGREES && dOff * std::max(Width(range), Height(range)) > MOST_PIXELS)
        return true;
    const Box byLines = BoxRound(Turn(fit.theta + best.dAngle).Corners(range));
    return std::ranges::any_of(SIDES, [&](Side side) {
        return (byLines[side] - best.range[side]) * Inward(side) > fit.PixelsAcross(side, DEEPEST_CUT_MM);
    });
}

void RefineOnGrayImage(Fit &fit)
{
    const Band backing = BandForEdges(fit);
    QM_LOG(FIT, " \n  pNi->InImage.BackgroundColor=%d\n  ", MultiCropBacking(fit.request.background_in));
    if (IsWhitePlate(fit.request))
        return MeasureOnWhitePlate(fit);
    if (IDCardRequest(fit.request) && fit.request.IsIDCard && fit.company == Company::ONE_ASKED)
        if (const std::optional<Box> range = RangeOfCard(fit))
            return SetResult(fit, fit.theta, *range);

    const EdgeSamples samples = SampleEdges(fit, backing);
    BestAngle best = SearchAngle(fit, samples);
    CorrectRange(fit, samples, best);
    if (IsBlackBacking(fit.request) || fit.company != Company::SEVERAL || AreLinesWrong(fit, best))
        return SetResult(fit, -best.dAngle, best.range);

    // Among several documents on a gray backing good side lines stand, except where the margin has hidden an edge.
    LogChange(fit, -best.dAngle, best.range);
    if (DiffersAtBorder(fit, best)) {
        fit.theta = -best.dAngle;
        fit.range = best.range;
    }
}
} // namespace

Document MCDDetectEdgePartition(const Scene &scene, Company company, int serial_num, const Blob &blob)
{
    const std::uint32_t unStart = Ticks();
    LogScope scope(LEVEL_FIT, LOG_HERE, DETECT);
    QM_LOG(FIT, " \n  (serial_num) : %d\n", serial_num);
    Fit fit = {scene.request, scene.images, scene.images.gray_image, scene.label_image, company, serial_num, blob};
    if (!FitSidesToOutline(fit)) {
        LogOutAndTime(scope, unStart);
        return {.range = {FAILED_RANGE, 0}};
    }
    MoveEdgePointsToGray(fit);
    fit.skew = ChooseSkew(fit.fitted);
    LaySideLines(fit);
    FindBoxAndRange(fit);
    RefineOnGrayImage(fit);
    LogTime(LOG_HERE, unStart); // here the time comes before the line of the scope
    fit.document.range = {fit.range, fit.theta};
    return fit.document;
}
} // namespace multicrop
