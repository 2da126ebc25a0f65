// The discrete Fourier transform of 2^nOrder values, scaled by 1 / sqrt(2^nOrder) in both directions, and the filter
// that form lines clean their profiles with. A complex value is two doubles, the real part first; a spectrum starts
// with bin 0, the mean.
#pragma once

#include "image/wt/WTArray.h"

#include <cstdint>

constexpr int WT_FORWARD = 1;
constexpr int WT_INVERSE = 2;

constexpr int WT_REALVALUES = 1;
constexpr int WT_COMPLEXVALUES = 2;

// pIn holds 2^nOrder values of the form given. The last three are work storage: what the caller gives is made large
// enough and can serve the next call, the rest may be null.
int WTFourierTransform(int nPool, const WTArray *pIn, WTArray *pOut, int nOrder, int nDirection, int nInputForm,
                       WTArray *pCosines, WTArray *pSines, WTArray *pWork);

// The same for 2^nOrder complex values in plain buffers, large enough where they exist already. An address that holds
// null receives a new block of the pool, owned by OWNER_WTFourierTransformBuffers; work storage may have no address.
int WTFourierTransformBuffers(int nPool, const double *pIn, double **ppOut, int nOrder, int nDirection,
                              double **ppCosines, double **ppSines, double **ppWork);

// A high-pass filter, despite its name. In each block of 2^nOrder 32-bit numbers it keeps the nKeep bins in the middle
// of the spectrum, the highest frequencies, in place. The work arrays as above.
int WTObjectRunStatistics(int nPool, WTArray *pSequence, int nOrder, int nKeep, WTArray *pTime, WTArray *pSpectrum,
                          WTArray *pCosines, WTArray *pSines, WTArray *pWork);

// What a transform of N = 2^nOrder values works on: N doubles in a table, N complex values elsewhere.
struct WTFourierSpace {
    double *pTime, *pSpectrum;
    double *pCosines, *pSines;
    double *pWork;
};

// The filter itself, on storage that is there already.
void WTFilterBand(std::int32_t *pSequence, int nCount, int nOrder, int nKeep, const WTFourierSpace &space);
