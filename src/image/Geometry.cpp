/*
 * Integer and floating-point helpers for points and lines. PerspectiveCoefficients sets up eight
 * linear equations and has SolveLinear8 solve them in place. The two mean functions add up
 * coordinates in 64 bits, one from an array and one from a linked list, and share StoreMean for
 * the division. The remaining functions stand alone and keep no state.
 */
#include "image/Geometry.h"

#include "image/wt/WTGeometry.h"
#include "image/wt/WTNodeList.h"
#include "Quillmarch.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <numeric>
#include <utility>

namespace
{
int StoreMean(std::int64_t llX, std::int64_t llY, int nPoints, double *pdMean)
{
    // One reciprocal serves both coordinates. This can differ from a direct division in the last
    // bit: 49 * (1.0 / 49) falls just short of 1. nPoints must not be 0, which both callers make
    // sure of.
    const double dShare = 1.0 / nPoints;
    pdMean[0] = double(llX) * dShare;
    pdMean[1] = double(llY) * dShare;
    return nPoints;
}
} // namespace

int PerspectiveCoefficients(std::int32_t x0, std::int32_t y0, std::int32_t x1, std::int32_t y1, std::int32_t x2,
                            std::int32_t y2, std::int32_t x3, std::int32_t y3, std::int32_t X0, std::int32_t Y0,
                            std::int32_t X1, std::int32_t Y1, std::int32_t X2, std::int32_t Y2, std::int32_t X3,
                            std::int32_t Y3, double *pdResult)
{
    // Held in 64 bits so that products such as x * X do not overflow.
    const struct {
        std::int64_t x, y, X, Y;
    } PAIRS[] = {{x0, y0, X0, Y0}, {x1, y1, X1, Y1}, {x2, y2, X2, Y2}, {x3, y3, X3, Y3}};
    double adMatrix[8][8] = {}, adRight[8];
    for (int i = 0; i < 4; ++i) {
        const auto &[x, y, X, Y] = PAIRS[i];
        // X = (h0 x + h1 y + h2) / (h6 x + h7 y + 1), multiplied out, gives h0 x + h1 y + h2 - xX
        // h6 - yX h7 = X. For (2, 3) going to X = 10 the row is 2, 3, 1, 0, 0, 0, -20, -30 with 10
        // on the right.
        const double adForX[] = {double(x), double(y), 1, 0, 0, 0, double(-x * X), double(-y * X)};
        const double adForY[] = {0, 0, 0, double(x), double(y), 1, double(-x * Y), double(-y * Y)};
        std::copy_n(adForX, 8, adMatrix[i]);
        std::copy_n(adForY, 8, adMatrix[4 + i]);
        adRight[i] = double(X);
        adRight[4 + i] = double(Y);
    }
    SolveLinear8(adMatrix, adRight);
    std::copy_n(adRight, 8, pdResult);
    pdResult[8] = 1.0;
    return 0;
}

// Gauss-Jordan. The pivot is the first non-zero entry of its column rather than the largest: another choice would round
// differently.
int SolveLinear8(double (&adMatrix)[8][8], double (&adRight)[8])
{
    for (int k = 0; k < 8; ++k) {
        int nPivot = k;
        while (nPivot < 8 && adMatrix[nPivot][k] == 0.0)
            ++nPivot;
        // No row is left to settle this unknown. Its diagonal entry stays 0, and the division at
        // the end passes over it.
        if (nPivot == 8)
            continue;
        if (nPivot != k) {
            std::swap(adMatrix[nPivot], adMatrix[k]);
            std::swap(adRight[nPivot], adRight[k]);
        }
        // Rows above the pivot are cleared too, so no back substitution is needed afterwards.
        for (int j = 0; j < 8; ++j) {
            if (j == k || adMatrix[j][k] == 0.0)
                continue;
            const double dFactor = adMatrix[j][k] / adMatrix[k][k];
            adMatrix[j][k] = 0.0;
            // Starts right of the pivot, because the pivot row already holds 0 in the columns to
            // its left.
            for (int i = k + 1; i < 8; ++i)
                adMatrix[j][i] -= dFactor * adMatrix[k][i];
            adRight[j] -= dFactor * adRight[k];
        }
    }
    for (int i = 0; i < 8; ++i)
        if (adMatrix[i][i] != 0.0)
            adRight[i] /= adMatrix[i][i];
    return 0;
}

void LineThroughPoints(std::int32_t x0, std::int32_t y0, std::int32_t x1, std::int32_t y1, LineEquation *pLine)
{
    // Dividing by the common divisor gives the smallest whole a and b. For (1, 1) and (5, 3) it is
    // 2, so a = -1, b = 2, c = -1 and steep is 0. Equal points would make it 0 and the divisions
    // invalid.
    const std::int32_t lDivisor = std::gcd(x0 - x1, y1 - y0);
    const std::int32_t a = (y0 - y1) / lDivisor, b = (x1 - x0) / lDivisor;
    const std::int64_t llC = -(std::int64_t(b) * y0 + std::int64_t(a) * x0);
    *pLine = {a, b, std::int32_t(llC), std::abs(a) >= std::abs(b)};
}

std::uint32_t GreatestCommonDivisor(std::uint32_t unM, std::uint32_t unN)
{
    return std::gcd(unM, unN);
}

int PointArrayMean(const WTPoint *pPoints, int nPoints, double *pdMean)
{
    if (!pPoints || !pdMean)
        return SS_BADRECORD;
    if (nPoints < 1)
        return SS_ILLEGALDATA;
    std::int64_t llX = 0, llY = 0;
    for (int i = 0; i < nPoints; ++i) {
        llX += pPoints[i].x;
        llY += pPoints[i].y;
    }
    return StoreMean(llX, llY, nPoints, pdMean);
}

int PointListMean(const WTNode *pFirst, double *pdMean)
{
    if (!pFirst || !pdMean)
        return SS_BADRECORD;
    std::int64_t llX = 0, llY = 0;
    int nPoints = 0;
    // iFirst serves as x and iLast as y. The list must end in a null pNext; as pFirst is not null,
    // at least one point is counted.
    for (const WTNode *pNode = pFirst; pNode; pNode = pNode->pNext, ++nPoints) {
        llX += pNode->iFirst;
        llY += pNode->iLast;
    }
    return StoreMean(llX, llY, nPoints, pdMean);
}

int CompareInt(const void *pFirst, const void *pSecond)
{
    // A comparison rather than a difference, which could overflow for numbers of opposite sign.
    return *static_cast<const std::int32_t *>(pFirst) < *static_cast<const std::int32_t *>(pSecond) ? -1 : 1;
}
