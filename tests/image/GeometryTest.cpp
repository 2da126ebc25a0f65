/*
 * Checks the plane geometry helpers against results worked out by hand: the perspective solver,
 * the 8 by 8 linear solver, line equations, means of point sets and the integer comparison for
 * qsort. The perspective tests go through Transform, which has the coefficients computed for two
 * quadrilaterals and then maps single points with them. The other tests call the helpers directly
 * on small tables. Several inputs lie near the limits of int, so that sums or differences held in
 * 32 bits would show.
 */
#include "image/Geometry.h"

#include "image/wt/WTGeometry.h"
#include "image/wt/WTNodeList.h"
#include "Quillmarch.h"

#include <climits>
#include <cstdlib>
#include <gtest/gtest.h>
#include <vector>

namespace
{
// Holds the nine coefficients, row by row, of the projection that carries the corners a to the
// corners b. The constructor expects the solver to return 0; a failure is recorded there, but the
// test runs on.
struct Transform {
    double h[9];

    Transform(const WTPoint (&a)[4], const WTPoint (&b)[4])
    {
        EXPECT_EQ(PerspectiveCoefficients(a[0].x, a[0].y, a[1].x, a[1].y, a[2].x, a[2].y, a[3].x, a[3].y, b[0].x,
                                          b[0].y, b[1].x, b[1].y, b[2].x, b[2].y, b[3].x, b[3].y, h),
                  0);
    }
    WTDoublePoint Map(double x, double y) const
    {
        // The third row gives the common divisor of both coordinates; it equals h[8] only at the
        // origin or for an affine mapping.
        const double w = h[6] * x + h[7] * y + h[8];
        return {(h[0] * x + h[1] * y + h[2]) / w, (h[3] * x + h[4] * y + h[5]) / w};
    }
};
} // namespace

TEST(Geometry, PerspectiveCarriesEachPointToItsTarget)
{
    constexpr struct {
        WTPoint from[4], to[4];
    } PAGES[] = {{{{0, 0}, {10, 0}, {10, 10}, {0, 10}}, {{5, 7}, {25, 7}, {25, 27}, {5, 27}}},
                 {{{3, 4}, {2400, 10}, {2390, 3300}, {0, 3290}}, {{120, 80}, {2300, 200}, {2480, 3400}, {60, 3100}}},
                 {{{0, 0}, {60000, 9}, {59000, 61000}, {7, 60000}}, {{50, 0}, {65000, 0}, {64000, 65000}, {0, 64000}}}};
    for (const auto &c : PAGES) {
        const Transform transform(c.from, c.to);
        EXPECT_EQ(transform.h[8], 1.0);
        for (int i = 0; i < 4; ++i) {
            SCOPED_TRACE(testing::Message() << "page " << &c - PAGES << " point " << i);
            const WTDoublePoint mapped = transform.Map(c.from[i].x, c.from[i].y);
            EXPECT_NEAR(mapped.x, c.to[i].x, 1e-6);
            EXPECT_NEAR(mapped.y, c.to[i].y, 1e-6);
        }
    }
    // This pair doubles the square and shifts it by (5, 7), so (5, 5) goes to (2 * 5 + 5, 2 * 5 +
    // 7) = (15, 17).
    const WTDoublePoint middle = Transform(PAGES[0].from, PAGES[0].to).Map(5, 5);
    EXPECT_EQ(middle.x, 15.0);
    EXPECT_EQ(middle.y, 17.0);
}

// The largest pivot would give 1 and 1 for the first two unknowns.
TEST(Geometry, EliminatesByTheFirstPivotThatIsNotZero)
{
    // With 1e-20 as pivot, the second row becomes about -1e20 * x1 = -1e20. That gives x1 = 1, and
    // then x0 = (1 - 1) / 1e-20 = 0.
    double adMatrix[8][8] = {{1e-20, 1}, {1, 1}}, adRight[8] = {1, 2, 5, 6, 7, 10, 18, 28};
    adMatrix[2][3] = 1; // these two have to change places
    adMatrix[3][2] = 2;
    // An unknown without a pivot takes its right side as it stands, here 7, and the solver still
    // returns 0.
    adMatrix[5][5] = 2; // row 4 leaves the fifth unknown open
    adMatrix[6][6] = 3;
    adMatrix[7][7] = 4;
    EXPECT_EQ(SolveLinear8(adMatrix, adRight), 0);
    EXPECT_EQ(std::vector<double>(adRight, adRight + 8), (std::vector<double>{0, 1, 3, 5, 7, 5, 6, 7}));
}

TEST(Geometry, LineThroughPointsIsReduced)
{
    // The lines satisfy a * x + b * y + c = 0 with a and b free of common factors. From (3, 9) to
    // (9, -6) the steps are 6 and -15; divided by 3 they give b = 2 and a = 5, and c = -(5 * 3 + 2
    // * 9) = -33. In the table steep is 1 where the step in y is at least as long as the one in x,
    // the diagonal included.
    constexpr struct {
        WTPoint first, second;
        LineEquation line;
    } LINES[] = {{{0, 0}, {4, 2}, {-1, 2, 0, 0}},
                 {{0, 0}, {0, 5}, {-1, 0, 0, 1}},
                 {{7, 5}, {1, 5}, {0, -1, 5, 0}},
                 {{10, 0}, {0, 10}, {-1, -1, 10, 1}},
                 {{3, 9}, {9, -6}, {5, 2, -33, 1}}};
    for (const auto &c : LINES) {
        SCOPED_TRACE(&c - LINES);
        LineEquation line;
        LineThroughPoints(c.first.x, c.first.y, c.second.x, c.second.y, &line);
        EXPECT_EQ(line.a, c.line.a);
        EXPECT_EQ(line.b, c.line.b);
        EXPECT_EQ(line.c, c.line.c);
        EXPECT_EQ(line.steep, c.line.steep);
    }
    EXPECT_EQ(GreatestCommonDivisor(12, 18), 6u);
    EXPECT_EQ(GreatestCommonDivisor(7, 0), 7u);
    EXPECT_EQ(GreatestCommonDivisor(0, 0), 0u);
    EXPECT_EQ(GreatestCommonDivisor(UINT_MAX, UINT_MAX - 1), 1u);
}

TEST(Geometry, MeansOfArraysAndLists)
{
    constexpr int FAR_OUT = INT_MAX - 2; // two of them leave 32 bits
    const std::vector<std::vector<WTPoint>> SETS = {
        {{3, -4}}, {{1, 1}, {2, 2}}, {{FAR_OUT, -FAR_OUT}, {FAR_OUT, -FAR_OUT}}};
    const WTDoublePoint MEANS[] = {{3, -4}, {1.5, 1.5}, {FAR_OUT, -FAR_OUT}};
    for (std::size_t i = 0; i < SETS.size(); ++i) {
        SCOPED_TRACE(i);
        const int nPoints = int(SETS[i].size());
        std::vector<WTNode> nodes;
        for (const WTPoint &point : SETS[i])
            nodes.push_back({point.x, point.y, nullptr});
        // The links are set only once the vector is full, because push_back may move the nodes and
        // leave earlier pointers dangling.
        for (int k = 1; k < nPoints; ++k)
            nodes[k - 1].pNext = &nodes[k];
        double adArray[2], adList[2];
        EXPECT_EQ(PointArrayMean(SETS[i].data(), nPoints, adArray), nPoints);
        EXPECT_EQ(PointListMean(nodes.data(), adList), nPoints);
        EXPECT_EQ(adArray[0], MEANS[i].x);
        EXPECT_EQ(adArray[1], MEANS[i].y);
        EXPECT_EQ(adList[0], MEANS[i].x);
        EXPECT_EQ(adList[1], MEANS[i].y);
    }

    // A refused call must leave the result untouched, so these values have to survive all four.
    double adMean[2] = {8, 9};
    EXPECT_EQ(PointArrayMean(nullptr, 1, adMean), SS_BADRECORD);
    EXPECT_EQ(PointArrayMean(SETS[0].data(), 1, nullptr), SS_BADRECORD);
    EXPECT_EQ(PointArrayMean(SETS[0].data(), 0, adMean), SS_ILLEGALDATA);
    EXPECT_EQ(PointListMean(nullptr, adMean), SS_BADRECORD);
    EXPECT_EQ(adMean[0], 8.0);
    EXPECT_EQ(adMean[1], 9.0);
}

TEST(Geometry, CompareIntSortsTheWholeRange)
{
    // Subtracting would overflow for pairs such as INT_MAX and -1, so the comparison may not rest
    // on a difference.
    std::vector<int> values = {5, INT_MAX, -1, INT_MIN, 5, 0};
    std::qsort(values.data(), values.size(), sizeof(int), CompareInt);
    EXPECT_EQ(values, (std::vector<int>{INT_MIN, -1, 0, 5, 5, INT_MAX}));
    // After the sort both places hold 5; equal values give 1 and not 0.
    EXPECT_EQ(CompareInt(&values[3], &values[4]), 1);
}
