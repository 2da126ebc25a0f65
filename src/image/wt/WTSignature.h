// The signature of a contour: how far its points lie from their middle, sampled evenly and carried into the frequency
// domain. Neither the size of the shape nor, for the magnitudes, its rotation changes it. In the order of use:
// WTPointMean, WTCentroidDistances, WTResampleSequence, WTFourierTransform, WTNormaliseTo10000.
//
// Storage comes from pool 0 or, for arrays of any other mode, from AllocateMemory.
#pragma once

#include "image/wt/WTGeometry.h"
#include "image/wt/WTNodeList.h"

#include <cstdint>

struct WTPointMeanRecord {
    std::uint32_t uComputed = 0;
    std::int32_t iScale = 0; // the caller's
    double dX = 0.0, dY = 0.0;
    std::int32_t iScaledX = 0, iScaledY = 0;
};

constexpr std::uint64_t WT_TORESAMPLE = 5;
constexpr std::uint64_t WT_RESAMPLED = 4;

// An array of doubles and what is to be done with them.
struct WTSequence : WTArray {
    double dFactor = 1.0;       // of WTCentroidDistances
    double dMaximum = 0.0;      // of WTResampleSequence
    std::uint64_t ullState = 0; // WT_TORESAMPLE before that, WT_RESAMPLED after it
};

int WTPointMean(const WTPoint *pPoints, int nPoints, WTPointMeanRecord *pMean);

// The distance of every point from the mean, which is computed where it is not yet.
int WTCentroidDistances(const WTPoint *pPoints, int nPoints, WTPointMeanRecord *pMean, WTSequence *pOut);

// The same for the first *pnPoints of a list. Where a value of the mean is -1, the mean and the count are those of the
// whole list. A null *ppdOut becomes a block of the pool.
int WTCentroidDistancesList(int nPool, const WTNode *pFirst, WTDoublePoint *pMean, int *pnPoints, double **ppdOut,
                            std::uint64_t ullOwner);

// Brings a closed sequence to as many values as pOut counts, the largest of them pOut->dMaximum.
int WTResampleSequence(WTSequence *pOut, const WTArray *pIn);

// Of complex values, two doubles each.
int WTComplexMagnitudes(const WTArray *pSpectrum, WTArray *pOut);

// The magnitudes in ten-thousandths of the first. WT_ZEROREFERENCE, and nothing written, when that is 0.
int WTNormaliseTo10000(const WTArray *pSpectrum, WTArray *pOut);

// About the origin. A null *ppOut becomes a block of the orientation's contour measurement.
int WTRotatePoints(const WTPoint *pPoints, int nPoints, double dDegrees, WTDoublePoint **ppOut);
