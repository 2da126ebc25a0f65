#include "analysis/orientation/signatures/ShapeTests.h"

#include "image/wt/WTSignature.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace orientation
{
namespace
{
constexpr double PI = std::numbers::pi, TURN = 2 * PI;
constexpr double MARGIN = PI / 4; // by which a winding may miss a whole number of turns
constexpr int START_REACH = 3;    // points by which the start may be off

// The whole turns that a winding has made when its last value is so far from its first.
double TurnsOf(double dRise)
{
    for (const double dTurns : {0.0, TURN, 2 * TURN})
        if (std::abs(dRise) - dTurns < MARGIN)
            return std::copysign(dTurns, dRise);
    return 0.0;
}

// The value nPart / PROFILE_SAMPLES of the way from dFrom to dTo. Where the winding wraps round from its last point to
// its first, the whole turns that it has made are added to dTo.
double Interpolate(double dFrom, double dTo, int nPart)
{
    const double dDrop = std::abs(dFrom - dTo);
    const double dTurns = dDrop >= 2 * TURN - MARGIN ? 2 * TURN : dDrop > TURN - MARGIN ? TURN : 0.0;
    const double dValue =
        ((PROFILE_SAMPLES - nPart) * dFrom + nPart * (dTo + std::copysign(dTurns, dFrom - dTo))) / PROFILE_SAMPLES;
    if (dTurns != 0.0 && dFrom > dTo && dValue >= 2 * TURN)
        return dValue - 2 * TURN;
    if (dTurns != 0.0 && dFrom < dTo && dValue < -2 * TURN)
        return dValue + 2 * TURN;
    return dValue;
}

// The profile must be close to the model's as a whole, and its two worst quarters may use up only half of the limit.
bool IsClose(const WindingProfile &profile, const AOSignatureModel &model)
{
    std::array<int, 4> quarters{};
    for (int i = 0; i < PROFILE_SAMPLES; ++i)
        quarters[i / (PROFILE_SAMPLES / 4)] += (profile[i] - model.profile[i]) * (profile[i] - model.profile[i]);
    std::ranges::sort(quarters);
    const int nWorseHalf = quarters[2] + quarters[3];
    return quarters[0] + quarters[1] + nWorseHalf < model.nProfileLimit && nWorseHalf < model.nProfileLimit / 2;
}

bool WindsLikeModel(const CentredContour &contour, int nStart, const AOSignatureModel &model)
{
    std::array<double, MAX_CONTOUR_POINTS> windingRoom, shiftedRoom;
    const std::span winding(windingRoom.data(), contour.points.size()), shifted(shiftedRoom.data(), winding.size());
    AOContourWinding(contour, nStart, model.bStartsAbove, winding);
    for (int nOff = -START_REACH; nOff <= START_REACH; ++nOff) {
        AOWindingShift(winding, contour.Wrapped(nOff), shifted);
        if (IsClose(AOProfileToBytes(shifted), model))
            return true;
    }
    return false;
}
} // namespace

void AOContourWinding(const CentredContour &contour, int nStart, bool bStartsAbove, std::span<double> winding)
{
    double dBefore = BearingOf(contour.Offset(nStart)).value_or(0.0);
    if (dBefore >= TURN - MARGIN) // just left of straight up
        dBefore -= TURN;
    winding[0] = bStartsAbove ? 0.0 : PI;
    for (int i = 1; i < contour.Count(); ++i) {
        const double dBearing = BearingOf(contour.Offset(contour.Wrapped(nStart + i))).value_or(dBefore);
        const double dChange = dBearing - std::exchange(dBefore, dBearing);
        winding[i] = winding[i - 1] + (dChange < -PI ? dChange + TURN : dChange > PI ? dChange - TURN : dChange);
    }
}

void AOWindingShift(std::span<const double> winding, int nStart, std::span<double> shifted)
{
    const double dFirst = winding.front(), dAtStart = winding[nStart], dTurns = TurnsOf(winding.back() - dFirst);
    const auto rest = std::transform(winding.begin() + nStart, winding.end(), shifted.begin(),
                                     [=](double d) { return d - dAtStart + dFirst; });
    std::transform(winding.begin(), winding.begin() + nStart, rest,
                   [=](double d) { return d - dAtStart + dFirst + dTurns; });
}

WindingProfile AOProfileToBytes(std::span<const double> winding)
{
    WindingProfile profile;
    const std::size_t nCount = winding.size();
    for (std::size_t i = 0; i < PROFILE_SAMPLES; ++i) {
        const std::size_t nAt = i * nCount / PROFILE_SAMPLES, nNext = nAt + 1 < nCount ? nAt + 1 : 0;
        const double dValue = nCount == PROFILE_SAMPLES
                                  ? winding[i]
                                  : Interpolate(winding[nAt], winding[nNext], int(i * nCount % PROFILE_SAMPLES));
        profile[i] = std::int8_t(int(dValue * 127 / (2 * TURN) + 0.5));
    }
    return profile;
}

bool AOContourProfileMatch(const CentredContour &contour, int nStart, const AOSignatureModel &model)
{
    if (WindsLikeModel(contour, nStart, model))
        return true;
    // Where a stroke runs close by the centre, a single pixel decides on which side it passes. So the test is repeated
    // with the centre moved one pixel away from the start, and one towards it.
    const auto [dx, dy] = contour.Offset(nStart);
    if (dx == 0.0 && dy == 0.0)
        return false;
    const WTDoublePoint step = std::abs(dx) >= std::abs(dy) ? WTDoublePoint{1, dy / dx} : WTDoublePoint{dx / dy, 1};
    const auto [dX, dY] = contour.centre;
    return WindsLikeModel({contour.points, {dX - step.x, dY - step.y}}, nStart, model) ||
           WindsLikeModel({contour.points, {dX + step.x, dY + step.y}}, nStart, model);
}

WTDoublePoint ExtentWithPointBelow(const CentredContour &contour, int nPoint)
{
    const auto [dx, dy] = contour.Offset(nPoint);
    const std::optional<double> fromBelow = BearingOf({-dx, -dy});
    if (!fromBelow)
        return {};
    std::array<WTDoublePoint, MAX_CONTOUR_POINTS> room;
    WTDoublePoint *pTurned = room.data();
    WTRotatePoints(contour.points.data(), contour.Count(), -*fromBelow * DEGREES_PER_RADIAN, &pTurned);
    const std::span turned(pTurned, contour.points.size());
    const auto [left, right] = std::ranges::minmax(turned, {}, &WTDoublePoint::x);
    const auto [top, bottom] = std::ranges::minmax(turned, {}, &WTDoublePoint::y);
    return {right.x - left.x, bottom.y - top.y};
}

bool AOContourRotatedExtent(const CentredContour &contour, int nStart, const AOSignatureModel &model)
{
    return std::ranges::any_of(std::array{0, -1, 1, -2, 2, -START_REACH, START_REACH}, [&](int nOff) {
        const auto [dWidth, dHeight] = ExtentWithPointBelow(contour, contour.Wrapped(nStart + nOff));
        return dWidth >= 2 && dHeight >= 2 && model.nLowestRatio * dHeight <= 10000 * dWidth &&
               10000 * dWidth <= model.nHighestRatio * dHeight;
    });
}
} // namespace orientation
