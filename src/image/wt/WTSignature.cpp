/*
 * Turns contour points into distances from their mean, fits such a sequence to another length and
 * peak, and reduces complex values to magnitudes relative to the first. Points can also be
 * rotated. Results in a WTArray or WTSequence get their room from Resize, plain blocks theirs from
 * MakeBlock, which leaves an existing block as it is. A mean is kept in the caller's record and
 * used again until its uComputed is cleared.
 */
#include "image/wt/WTSignature.h"

#include "image/Geometry.h"
#include "image/wt/WTPool.h"

#include <algorithm>
#include <cmath>

namespace
{
constexpr int POOL = 0;

// Works on a copy, so that a mode other than WT_POOLBLOCK counts as a plain block for this call
// without changing the caller's record. Buffer and capacity go back even after a failure, to match
// what the reservation left; the length changes only on success.
int Resize(WTArray *pArray, int nDoubles)
{
    WTArray array = *pArray;
    if (array.iAllocMode != WT_POOLBLOCK)
        array.iAllocMode = WT_PLAINBLOCK;
    const int nResult = WTArrayReserve(POOL, &array, std::int64_t(nDoubles) * std::int64_t(sizeof(double)), 0);
    pArray->cpBuf = array.cpBuf;
    pArray->iCapacity = array.iCapacity;
    if (nResult == WT_SUCCESS)
        pArray->iDataNumber = nDoubles;
    return nResult;
}

// Gives a null *ppBlock room for nCount elements.
template <class T> int MakeBlock(int nPool, T **ppBlock, int nCount, std::uint64_t ullOwner)
{
    // A block that is already there is not resized, so it must have room for nCount elements.
    // Sizes beyond 32 bits end as WT_LOWMEMORY instead of being cut off: 536870912 doubles would
    // wrap to 0 bytes.
    const std::uint64_t unBytes = std::uint64_t(nCount) * sizeof(T);
    if (!*ppBlock && unBytes <= UINT32_MAX)
        *ppBlock = static_cast<T *>(PoolAlloc(nPool, nullptr, std::uint32_t(unBytes), ZERO_FILLED, ullOwner));
    return *ppBlock ? WT_SUCCESS : WT_LOWMEMORY;
}

// Output i lies at i * nIn / nOut: at input nLeft and nPart / nOut of the way to the next. All values come out too
// large by the same factor, which is left to the scaling.
void Resample(const double *pdIn, int nIn, double *pdOut, int nOut)
{
    if (nIn == nOut) {
        std::copy_n(pdIn, nIn, pdOut);
        return;
    }
    // Whole numbers keep the position free of rounding. From 2 values a, b to 4 this gives 4a, 2a
    // + 2b, 4b, 2b + 2a: the last lies between the end and the start, as the contour is closed.
    for (int i = 0, nLeft = 0, nPart = 0; i < nOut; ++i) {
        pdOut[i] = (nOut - nPart) * pdIn[nLeft];
        if (nPart > 0)
            pdOut[i] += nPart * pdIn[nLeft + 1 < nIn ? nLeft + 1 : 0];
        nLeft += nIn / nOut;
        nPart += nIn % nOut;
        // Both terms were below nOut, so one subtraction is enough.
        if (nPart >= nOut) {
            nPart -= nOut;
            ++nLeft;
        }
    }
}

double Length(double dX, double dY)
{
    return std::sqrt(dY * dY + dX * dX);
}

// Real and imaginary part lie side by side.
double Magnitude(const double *pdComplex)
{
    return std::sqrt(pdComplex[0] * pdComplex[0] + pdComplex[1] * pdComplex[1]);
}
} // namespace

int WTPointMean(const WTPoint *pPoints, int nPoints, WTPointMeanRecord *pMean)
{
    // Cleared first, so that a failure does not leave an old mean marked as valid.
    pMean->uComputed = 0;
    double adMean[2];
    if (PointArrayMean(pPoints, nPoints, adMean) < 0)
        return WT_PARAERROR;
    pMean->dX = adMean[0];
    pMean->dY = adMean[1];
    // Cut off towards zero: a scale of 10 turns 12.37 into 123. The caller has to set iScale
    // before.
    pMean->iScaledX = std::int32_t(pMean->iScale * pMean->dX);
    pMean->iScaledY = std::int32_t(pMean->iScale * pMean->dY);
    pMean->uComputed = 1;
    return WT_SUCCESS;
}

// A record with uComputed set is taken at its word, so it has to be cleared before it serves other
// points. With the mean at (10, 10) and dFactor 2, the point (13, 14) gives 10.
int WTCentroidDistances(const WTPoint *pPoints, int nPoints, WTPointMeanRecord *pMean, WTSequence *pOut)
{
    if (!pOut || nPoints < 0)
        return WT_PARAERROR;
    if (nPoints == 0)
        return WT_NOTFOUND;
    if (pMean->uComputed == 0 && WTPointMean(pPoints, nPoints, pMean) != WT_SUCCESS)
        return WT_PARAERROR;
    const int nResult = Resize(pOut, nPoints);
    if (nResult != WT_SUCCESS)
        return nResult;
    double *const pdOut = pOut->Data<double>();
    for (int i = 0; i < nPoints; ++i)
        pdOut[i] = Length(pOut->dFactor * (pPoints[i].x - pMean->dX), pOut->dFactor * (pPoints[i].y - pMean->dY));
    return WT_SUCCESS;
}

// A mean with -1.0 in either coordinate asks for mean and count to be computed, and a negative
// count becomes 0. Otherwise *pnPoints is an input and must not exceed the length of the list,
// which is followed without a test for its end.
int WTCentroidDistancesList(int nPool, const WTNode *pFirst, WTDoublePoint *pMean, int *pnPoints, double **ppdOut,
                            std::uint64_t ullOwner)
{
    if (!pnPoints || !ppdOut)
        return WT_PARAERROR;
    if (pMean->x == -1.0 || pMean->y == -1.0) {
        double adMean[2] = {pMean->x, pMean->y};
        *pnPoints = std::max(PointListMean(pFirst, adMean), 0);
        *pMean = {adMean[0], adMean[1]};
    }
    if (*pnPoints == 0) {
        *ppdOut = nullptr;
        return WT_SUCCESS;
    }
    const int nResult = MakeBlock(nPool, ppdOut, *pnPoints, ullOwner);
    if (nResult != WT_SUCCESS)
        return nResult;
    const WTNode *pNode = pFirst;
    for (int i = 0; i < *pnPoints; ++i, pNode = pNode->pNext)
        (*ppdOut)[i] = Length(pNode->iFirst - pMean->x, pNode->iLast - pMean->y);
    return WT_SUCCESS;
}

// The wanted length is read from pOut->iDataNumber, so it has to be set before the call, as do bit
// 0 of ullState and at least one of bits 1 and 2.
int WTResampleSequence(WTSequence *pOut, const WTArray *pIn)
{
    if (!pOut || !pIn)
        return WT_PARAERROR;
    const int nIn = pIn->iDataNumber, nOut = pOut->iDataNumber;
    if (nIn < 1 || nOut < 1 || !(pOut->ullState & 1) || !(pOut->ullState & 6))
        return WT_BADVALUE;
    const int nResult = Resize(pOut, nOut);
    if (nResult != WT_SUCCESS)
        return nResult;

    double *const pdOut = pOut->Data<double>();
    // The two need separate buffers: outputs are written while inputs are still being read, and
    // the first input may be needed again at the end.
    Resample(pIn->Data<double>(), nIn, pdOut, nOut);
    // Scaling to the peak also removes the common factor nOut. A peak of 0 cannot be scaled and
    // leaves the values alone.
    const double dMax = *std::max_element(pdOut, pdOut + nOut);
    if (dMax != 0.0) {
        for (int i = 0; i < nOut; ++i) // by a division each: the largest has to come out exactly, for it gets truncated
            pdOut[i] = pOut->dMaximum * pdOut[i] / dMax;
    }
    pOut->ullState = WT_RESAMPLED;
    return WT_SUCCESS;
}

// An odd value at the end is dropped: 5 doubles give 2 magnitudes.
int WTComplexMagnitudes(const WTArray *pSpectrum, WTArray *pOut)
{
    if (!pOut)
        return WT_PARAERROR;
    const int nResult = Resize(pOut, pSpectrum->iDataNumber / 2);
    if (nResult != WT_SUCCESS)
        return nResult;
    for (int i = 0; i < pOut->iDataNumber; ++i)
        pOut->Data<double>()[i] = Magnitude(pSpectrum->Data<double>() + 2 * i);
    return WT_SUCCESS;
}

int WTNormaliseTo10000(const WTArray *pSpectrum, WTArray *pOut)
{
    if (!pOut)
        return WT_PARAERROR;
    // Tested before pOut is touched, since everything is divided by it. A first value of (3, 4)
    // has magnitude 5, so the factor is 2000 and a later magnitude of 1 becomes 2000.
    const double dFirst = pSpectrum->iDataNumber < 2 ? 0.0 : Magnitude(pSpectrum->Data<double>());
    if (dFirst == 0.0)
        return WT_ZEROREFERENCE;
    const int nResult = WTComplexMagnitudes(pSpectrum, pOut);
    if (nResult != WT_SUCCESS)
        return nResult;
    double *const pdOut = pOut->Data<double>();
    const double dFactor = 10000.0 / dFirst;
    // Set directly, because the product could miss 10000 by a rounding error.
    pdOut[0] = 10000.0;
    for (int i = 1; i < pOut->iDataNumber; ++i)
        pdOut[i] *= dFactor;
    return WT_SUCCESS;
}

// Turns about the origin, not the mean of the points: 90 degrees take (1, 0) to (0, 1). A new
// block belongs to OWNER_AOContourRotatedExtent in pool 0 and lasts until that is freed.
int WTRotatePoints(const WTPoint *pPoints, int nPoints, double dDegrees, WTDoublePoint **ppOut)
{
    if (!ppOut || nPoints < 0)
        return WT_PARAERROR;
    if (nPoints == 0)
        return WT_NOTFOUND;
    const int nResult = MakeBlock(POOL, ppOut, nPoints, OWNER_AOContourRotatedExtent);
    if (nResult != WT_SUCCESS)
        return nResult;
    const double dAngle = dDegrees * 0.017453292519943295;
    const double dSine = std::sin(dAngle), dCosine = std::cos(dAngle);
    for (int i = 0; i < nPoints; ++i) {
        const double x = pPoints[i].x, y = pPoints[i].y;
        (*ppOut)[i] = {x * dCosine - y * dSine, x * dSine + y * dCosine};
    }
    return WT_SUCCESS;
}
