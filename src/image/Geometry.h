// Points, lines and the projective transform, in whole pixels.
#pragma once

#include <cstdint>

struct WTNode;
struct WTPoint;

// The transform that carries each of the four points (x, y) to its (X, Y). With the nine coefficients h of pdResult,
// (x, y) goes to (h0 x + h1 y + h2, h3 x + h4 y + h5) / (h6 x + h7 y + h8), and h8 is 1. Always 0, also for points that
// allow no such transform.
int PerspectiveCoefficients(std::int32_t x0, std::int32_t y0, std::int32_t x1, std::int32_t y1, std::int32_t x2,
                            std::int32_t y2, std::int32_t x3, std::int32_t y3, std::int32_t X0, std::int32_t Y0,
                            std::int32_t X1, std::int32_t Y1, std::int32_t X2, std::int32_t Y2, std::int32_t X3,
                            std::int32_t Y3, double *pdResult);

// Eight equations, a row of the matrix each. The solution takes the place of the right-hand side. An unknown that the
// equations leave open gets whatever the elimination left there. Always 0.
int SolveLinear8(double (&adMatrix)[8][8], double (&adRight)[8]);

// a x + b y + c = 0. steep is 1 for a line of 45 degrees or more against the horizontal, else 0.
struct LineEquation {
    std::int32_t a, b, c;
    std::int32_t steep;
};

// The two points must differ.
void LineThroughPoints(std::int32_t x0, std::int32_t y0, std::int32_t x1, std::int32_t y1, LineEquation *pLine);

std::uint32_t GreatestCommonDivisor(std::uint32_t unM, std::uint32_t unN);

// The mean x and the mean y of an array or a list of points. The result is the number of points, or SS_BADRECORD for a
// null pointer and SS_ILLEGALDATA for an empty array, with nothing written.
int PointArrayMean(const WTPoint *pPoints, int nPoints, double *pdMean);
int PointListMean(const WTNode *pFirst, double *pdMean);

// For qsort, on 32-bit numbers. Equal ones count as out of order, which std::sort does not allow.
int CompareInt(const void *pFirst, const void *pSecond);
