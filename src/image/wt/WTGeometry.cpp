/*
 * Fits lines to points by least squares, intersects lines and finds angles and extremes. WTFitLine
 * gathers its sums in one pass and solves the same equations twice with the axes swapped, then
 * picks one of the two fits. Results go out through pointers beside a status, except in
 * WTArrayMax, which returns the number itself.
 */
#include "image/wt/WTGeometry.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace
{
// The line dU u + dV v + dC = 0 that tells v from u.
struct Fit {
    double dU, dV, dC;
    double dError;    // mean squared distance of the points, measured along v
    bool bDegenerate; // all points have the same u
};

Fit FitLine(int nPoints, double dSumU, double dSumV, double dSumUV, double dSumUU, double dSumVV, int nFirstU)
{
    // Zero when all u are equal. No v can be told from u then, and the line becomes u = nFirstU.
    const double dDeterminant = nPoints * dSumUU - dSumU * dSumU;
    if (dDeterminant == 0.0)
        return {1.0, 0.0, -double(nFirstU), 0.0, true};
    // The points (0, 1) and (1, 3) give a determinant of 1, dU = 4 - 6 = -2 and dC = 3 - 4 = -1,
    // which is v = 2u + 1.
    const double dU = (dSumV * dSumU - nPoints * dSumUV) / dDeterminant;
    const double dC = (dSumU * dSumUV - dSumV * dSumUU) / dDeterminant;
    // The mean of (dU u + v + dC) squared, multiplied out so that the sums suffice. Rounding can
    // leave it just below zero, hence the absolute value in WTFitLine.
    const double dError =
        ((nPoints * dC + 2.0 * dSumV + 2.0 * dU * dSumU) * dC + (dU * dSumUU + 2.0 * dSumUV) * dU + dSumVV) / nPoints;
    return {dU, 1.0, dC, dError, false};
}

int Quality(double dError)
{
    // An error of 4 gives 80; fractions are cut, so 0.1 gives 99.
    return dError >= 20.0 ? 0 : int(100.0 - 5.0 * dError);
}
} // namespace

int WTFitLine(const WTPoint *pPoints, int nPoints, double *pdA, double *pdB, double *pdC, int nMode, int *pnQuality)
{
    if (nPoints < 2 || (nMode != WT_FITX && nMode != WT_FITY && nMode != WT_FITBETTER))
        return WT_NOLINE;
    std::int64_t llX = 0, llY = 0;
    double dXY = 0.0, dXX = 0.0, dYY = 0.0;
    for (int i = 0; i < nPoints; ++i) {
        const std::int64_t x = pPoints[i].x, y = pPoints[i].y;
        llX += x;
        llY += y;
        dXY += double(x * y);
        dXX += double(x * x);
        dYY += double(y * y);
    }
    const Fit yFit = FitLine(nPoints, double(llX), double(llY), dXY, dXX, dYY, pPoints[0].x);
    // Here u is y, so dU belongs to y and dV to x; the outputs below swap them back.
    const Fit xFit = FitLine(nPoints, double(llY), double(llX), dXY, dYY, dXX, pPoints[0].y);

    bool bTakeX = nMode == WT_FITX;
    if (nMode == WT_FITBETTER) {
        if (yFit.bDegenerate && xFit.bDegenerate)
            return WT_NOLINE;
        // A degenerate fit reports an error of 0 and would win the comparison, so it is ruled out
        // first. Equal errors go to the y fit.
        bTakeX = !yFit.bDegenerate && (xFit.bDegenerate || xFit.dError < yFit.dError);
    }
    const Fit &fit = bTakeX ? xFit : yFit;
    if (pdA)
        *pdA = bTakeX ? fit.dV : fit.dU;
    if (pdB)
        *pdB = bTakeX ? fit.dU : fit.dV;
    if (pdC)
        *pdC = fit.dC;
    if (pnQuality)
        *pnQuality = Quality(std::abs(fit.dError));
    return WT_SUCCESS;
}

int WTIntersectLines(const WTPoint *pPoint, const WTPoint *pDirection, const WTPoint *pFirst, const WTPoint *pSecond,
                     WTDoublePoint *pResult)
{
    const std::int64_t llX = std::int64_t(pFirst->x) - pSecond->x, llY = std::int64_t(pFirst->y) - pSecond->y;
    // The cross product of the two directions. It is also zero where pFirst and pSecond are the
    // same point.
    const std::int64_t llDenominator = llY * pDirection->x - llX * pDirection->y;
    if (llDenominator == 0)
        return WT_BADVALUE;
    const std::int64_t llNumerator =
        (std::int64_t(pFirst->x) - pPoint->x) * llY + (std::int64_t(pPoint->y) - pFirst->y) * llX;
    // How many times pDirection has to be added to pPoint to reach the crossing; it may be
    // negative or a fraction.
    const double dSteps = double(llNumerator) / double(llDenominator);
    pResult->x = pDirection->x * dSteps + pPoint->x;
    pResult->y = pDirection->y * dSteps + pPoint->y;
    return WT_SUCCESS;
}

int WTArrayMax(const WTArray *pArray)
{
    if (!pArray)
        return WT_PARAERROR;
    if (pArray->iDataNumber < 1)
        return WT_BADVALUE;
    const std::int32_t *const pElements = pArray->Data<std::int32_t>();
    int nMax = pElements[0];
    for (int i = 1; i < pArray->iDataNumber; ++i)
        nMax = std::max(nMax, pElements[i]);
    return nMax;
}

int WTAtanDegrees(double dA, double dB, double *pdResult)
{
    // A line with b = 0 is vertical and has no slope to divide for. Otherwise a = -1, b = 1 gives
    // 45.
    if (!pdResult)
        return WT_PARAERROR;
    *pdResult = dB == 0.0 ? 90.0 : std::atan(-dA / dB) * 57.29577951308232;
    return WT_SUCCESS;
}

int WTPointBounds(const WTDoublePoint *pPoints, int nPoints, double *pdMinY, double *pdMaxY, double *pdMinX,
                  double *pdMaxX)
{
    if (!pPoints || nPoints < 1 || !pdMinY || !pdMaxY || !pdMinX || !pdMaxX)
        return WT_PARAERROR;
    *pdMinX = *pdMaxX = pPoints[0].x;
    *pdMinY = *pdMaxY = pPoints[0].y;
    for (int i = 1; i < nPoints; ++i) {
        *pdMinX = std::min(*pdMinX, pPoints[i].x);
        *pdMaxX = std::max(*pdMaxX, pPoints[i].x);
        *pdMinY = std::min(*pdMinY, pPoints[i].y);
        *pdMaxY = std::max(*pdMaxY, pPoints[i].y);
    }
    return WT_SUCCESS;
}
