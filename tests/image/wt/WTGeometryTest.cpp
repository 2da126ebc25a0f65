/*
 * Checks line fitting, line crossing, the largest number of an array, angles and point bounds
 * against results worked out by hand. Line fits run from a table through one helper, and the other
 * tests call the functions directly. Besides the return codes, the tests look at what becomes of
 * the output variables when a call fails or gets null for them.
 */
#include "image/wt/WTGeometry.h"

#include <gtest/gtest.h>
#include <vector>

namespace
{
// The outputs start at 7, so a refused fit shows whether it wrote anything: rows that expect only
// WT_NOLINE keep the 7s on both sides.
struct Fitted {
    int nResult = 0;
    double dA = 7, dB = 7, dC = 7;
    int nQuality = 7;
};

Fitted Fit(const std::vector<WTPoint> &points, int nMode)
{
    Fitted line;
    line.nResult = WTFitLine(points.data(), int(points.size()), &line.dA, &line.dB, &line.dC, nMode, &line.nQuality);
    return line;
}

// A line is dA * x + dB * y + dC = 0, so {1, 0, -5} is x = 5. The steep row fits x = 0.1 * y +
// 0.2, since its deviations from the means give 2 / 20 = 0.1, and 0.5 - 0.1 * 3 = 0.2.
const struct {
    const char *szName;
    std::vector<WTPoint> points;
    int nMode;
    Fitted line;
} LINES[] = {
    {"both fits exact", {{0, 0}, {1, 1}, {2, 2}}, WT_FITBETTER, {0, -1, 1, 0, 100}},
    {"vertical", {{5, 0}, {5, 1}, {5, 7}}, WT_FITY, {0, 1, 0, -5, 100}},
    {"vertical, either fit", {{5, 0}, {5, 1}, {5, 7}}, WT_FITBETTER, {0, 1, 0, -5, 100}},
    {"horizontal", {{0, 5}, {1, 5}, {7, 5}}, WT_FITX, {0, 0, 1, -5, 100}},
    {"horizontal, either fit", {{0, 5}, {1, 5}, {7, 5}}, WT_FITBETTER, {0, 0, 1, -5, 100}},
    {"steep: x is fitted", {{0, 0}, {1, 2}, {0, 4}, {1, 6}}, WT_FITBETTER, {0, 1, -0.1, -0.2, 99}},
    {"far from every line", {{0, 0}, {0, 100}, {100, 0}, {100, 100}}, WT_FITY, {0, 0, 1, -50, 0}},
    {"beyond 32 bits", {{100000, 100000}, {200000, 200000}, {100000, 100000}}, WT_FITY, {0, -1, 1, 0, 100}},
    {"one point", {{1, 1}}, WT_FITY, {WT_NOLINE}},
    {"one point again and again", {{1, 1}, {1, 1}}, WT_FITBETTER, {WT_NOLINE}},
    {"no such fit", {{1, 1}, {2, 2}}, 4, {WT_NOLINE}},
};
} // namespace

TEST(WTGeometry, FitsLines)
{
    for (const auto &c : LINES) {
        SCOPED_TRACE(c.szName);
        const Fitted line = Fit(c.points, c.nMode);
        EXPECT_EQ(line.nResult, c.line.nResult);
        EXPECT_DOUBLE_EQ(line.dA, c.line.dA);
        EXPECT_DOUBLE_EQ(line.dB, c.line.dB);
        // An absolute tolerance, because a tiny rounding error beside an expected 0 would fail a
        // comparison in units of the last place.
        EXPECT_NEAR(line.dC, c.line.dC, 1e-12);
        EXPECT_EQ(line.nQuality, c.line.nQuality);
    }
    const WTPoint aPoints[] = {{1, 1}, {2, 2}};
    EXPECT_EQ(WTFitLine(aPoints, 2, nullptr, nullptr, nullptr, WT_FITY, nullptr), WT_SUCCESS);
}

TEST(WTGeometry, IntersectsLines)
{
    // The crossing at (5, 0) lies past the end of the first pair, so the points define endless
    // lines, not segments.
    const WTPoint origin{0, 0}, right{1, 0}, up{5, -1}, down{5, 1};
    WTDoublePoint result{};
    EXPECT_EQ(WTIntersectLines(&origin, &right, &up, &down, &result), WT_SUCCESS);
    EXPECT_EQ(result.x, 5.0);
    EXPECT_EQ(result.y, 0.0);
    EXPECT_EQ(WTIntersectLines(&origin, &right, &origin, &right, &result), WT_BADVALUE);
    EXPECT_EQ(result.x, 5.0);

    const WTPoint start{0, 40000}, direction{60000, 60000}, first{0, 60000}, second{60000, 0};
    EXPECT_EQ(WTIntersectLines(&start, &direction, &first, &second, &result), WT_SUCCESS);
    EXPECT_DOUBLE_EQ(result.x, 10000.0);
    EXPECT_DOUBLE_EQ(result.y, 50000.0);
}

TEST(WTGeometry, FindsTheLargest)
{
    // With negative numbers only, a search that began at 0 would be caught.
    std::int32_t aNumbers[] = {-3, -7, -12, -2};
    WTArray array;
    array.cpBuf = reinterpret_cast<std::uint8_t *>(aNumbers);
    EXPECT_EQ(WTArrayMax(&array), WT_BADVALUE);
    // The count is in 32-bit numbers, not bytes.
    array.iDataNumber = 4;
    EXPECT_EQ(WTArrayMax(&array), -2);
    EXPECT_EQ(WTArrayMax(nullptr), WT_PARAERROR);
}

TEST(WTGeometry, GivesAngleAndBounds)
{
    double dAngle = 0;
    // The sign of the slope is dropped, and a zero divisor below gives 90.
    EXPECT_EQ(WTAtanDegrees(1, -1, &dAngle), WT_SUCCESS);
    EXPECT_DOUBLE_EQ(dAngle, 45.0);
    EXPECT_EQ(WTAtanDegrees(1, 0, &dAngle), WT_SUCCESS);
    EXPECT_EQ(dAngle, 90.0);
    EXPECT_EQ(WTAtanDegrees(1, 0, nullptr), WT_PARAERROR);

    const WTDoublePoint aPoints[] = {{3, 3}, {1, 4}, {2, -5}};
    double dMinX, dMaxX, dMinY, dMaxY;
    // The y limits come before the x limits in the argument list.
    EXPECT_EQ(WTPointBounds(aPoints, 3, &dMinY, &dMaxY, &dMinX, &dMaxX), WT_SUCCESS);
    EXPECT_EQ(std::vector({dMinX, dMaxX, dMinY, dMaxY}), std::vector({1.0, 3.0, -5.0, 4.0}));
    EXPECT_EQ(WTPointBounds(aPoints, 0, &dMinY, &dMaxY, &dMinX, &dMaxX), WT_PARAERROR);
}
