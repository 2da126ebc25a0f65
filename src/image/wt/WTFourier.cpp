// A radix-2 fast Fourier transform with decimation in frequency: the two halves of the values are combined, then the
// halves of each half, down to single values. The results end up in bit-reversed order and are sorted while scaled.
#include "image/wt/WTFourier.h"

#include "base/Buffer.h"
#include "image/wt/WTPool.h"

#include <algorithm>
#include <cmath>

namespace
{
constexpr int MAX_ORDER = 26; // beyond it the size in bytes does not fit an array's capacity

// Takes the buffers that a call works in, from its caller or temporary ones, and remembers what went wrong.
class Storage
{
  public:
    explicit Storage(int nPool) : m_nPool(nPool) {}

    double *Take(WTArray *pArray, int nDoubles)
    {
        if (m_nResult != WT_SUCCESS)
            return nullptr;
        if (!pArray)
            return TakeTemporary(nDoubles);
        m_nResult = WTArrayReserve(m_nPool, pArray, std::int64_t(nDoubles) * std::int64_t(sizeof(double)), 0);
        if (m_nResult != WT_SUCCESS)
            return nullptr;
        pArray->iDataNumber = nDoubles;
        return pArray->Data<double>();
    }

    double *Take(double **ppBuffer, int nDoubles)
    {
        if (m_nResult != WT_SUCCESS)
            return nullptr;
        if (!ppBuffer)
            return TakeTemporary(nDoubles);
        if (!*ppBuffer)
            *ppBuffer = static_cast<double *>(PoolAlloc(m_nPool, nullptr, std::uint32_t(nDoubles * sizeof(double)),
                                                        ZERO_FILLED, OWNER_WTFourierTransformBuffers));
        if (!*ppBuffer)
            m_nResult = WT_LOWMEMORY;
        return *ppBuffer;
    }

    int Result() const { return m_nResult; }

  private:
    double *TakeTemporary(int nDoubles)
    {
        Buffer<double> &temporary = m_aTemporaries[m_nTemporaries++];
        temporary = MakeBuffer<double>(std::uint64_t(nDoubles));
        if (!temporary)
            m_nResult = WT_LOWMEMORY;
        return temporary.get();
    }

    int m_nPool;
    int m_nResult = WT_SUCCESS;
    Buffer<double> m_aTemporaries[5];
    int m_nTemporaries = 0;
};

void FillTables(const WTFourierSpace &space, int nSize, int nDirection)
{
    const double dStep = 6.283185307179586 / nSize;
    double dAngle = 0.0;
    for (int i = 0; i < nSize; ++i) {
        space.pCosines[i] = std::cos(dAngle);
        space.pSines[i] = nDirection == WT_FORWARD ? -std::sin(dAngle) : std::sin(dAngle);
        dAngle += dStep;
    }
}

// From the tables of one direction to those of the other.
void TurnTables(const WTFourierSpace &space, int nSize)
{
    for (int i = 0; i < nSize; ++i)
        space.pSines[i] = -space.pSines[i];
}

// The second half of 2 * nHalf complex values onto the first. nStride: from one entry of the tables to the next.
void FoldHalves(double *pFirst, int nHalf, const WTFourierSpace &space, int nStride)
{
    double *pSecond = pFirst + 2 * nHalf;
    for (int i = 0; i < nHalf; ++i) {
        const double dCosine = space.pCosines[i * nStride], dSine = space.pSines[i * nStride];
        const double dReal = pFirst[2 * i] - pSecond[2 * i], dImaginary = pFirst[2 * i + 1] - pSecond[2 * i + 1];
        pFirst[2 * i] += pSecond[2 * i];
        pFirst[2 * i + 1] += pSecond[2 * i + 1];
        pSecond[2 * i] = dReal * dCosine - dImaginary * dSine;
        pSecond[2 * i + 1] = dReal * dSine + dImaginary * dCosine;
    }
}

// The values in space.pWork into pOut.
void Transform(const WTFourierSpace &space, double *pOut, int nSize)
{
    for (int nHalf = nSize / 2, nStride = 1; nHalf > 0; nHalf /= 2, nStride *= 2) {
        for (int i = 0; i < nSize; i += 2 * nHalf)
            FoldHalves(space.pWork + 2 * i, nHalf, space, nStride);
    }
    const double dScale = 1.0 / std::sqrt(double(nSize));
    for (int i = 0, nReversed = 0; i < nSize; ++i) {
        pOut[2 * i] = space.pWork[2 * nReversed] * dScale;
        pOut[2 * i + 1] = space.pWork[2 * nReversed + 1] * dScale;
        int nBit = nSize / 2; // adds 1 to a number whose lowest bit is the leftmost
        for (; nReversed & nBit; nBit /= 2)
            nReversed ^= nBit;
        nReversed |= nBit;
    }
}

// Filters up to nSize samples, followed by zeros where they are fewer, and writes back those from nFirstWritten on.
void FilterBlock(std::int32_t *pSamples, int nSamples, int nFirstWritten, int nSize, int nKeep,
                 const WTFourierSpace &space)
{
    std::fill_n(space.pWork, 2 * nSize, 0.0);
    for (int i = 0; i < nSamples; ++i)
        space.pWork[2 * i] = pSamples[i];
    Transform(space, space.pSpectrum, nSize);

    const int nFirstKept = std::max((nSize - nKeep + 1) / 2, 0);
    const int nEndKept = std::min(nFirstKept + nKeep, nSize);
    std::fill(space.pSpectrum, space.pSpectrum + 2 * nFirstKept, 0.0);
    std::fill(space.pSpectrum + 2 * nEndKept, space.pSpectrum + 2 * nSize, 0.0);

    TurnTables(space, nSize);
    std::copy_n(space.pSpectrum, 2 * nSize, space.pWork);
    Transform(space, space.pTime, nSize);
    TurnTables(space, nSize);
    for (int i = nFirstWritten; i < nSamples; ++i)
        pSamples[i] = std::int32_t(space.pTime[2 * i]);
}
} // namespace

int WTFourierTransform(int nPool, const WTArray *pIn, WTArray *pOut, int nOrder, int nDirection, int nInputForm,
                       WTArray *pCosines, WTArray *pSines, WTArray *pWork)
{
    if (nOrder < 0 || !pIn || !pOut || (nInputForm != WT_REALVALUES && nInputForm != WT_COMPLEXVALUES))
        return WT_PARAERROR;
    if (nOrder > MAX_ORDER)
        return WT_LOWMEMORY;
    const int nSize = 1 << nOrder;
    Storage storage(nPool);
    double *const pSpectrum = storage.Take(pOut, 2 * nSize);
    const WTFourierSpace space{nullptr, nullptr, storage.Take(pCosines, nSize), storage.Take(pSines, nSize),
                               storage.Take(pWork, 2 * nSize)};
    if (storage.Result() != WT_SUCCESS)
        return storage.Result();

    const double *const pValues = pIn->Data<double>();
    if (nInputForm == WT_COMPLEXVALUES) {
        std::copy_n(pValues, 2 * nSize, space.pWork);
    } else {
        for (int i = 0; i < nSize; ++i) {
            space.pWork[2 * i] = pValues[i];
            space.pWork[2 * i + 1] = 0.0;
        }
    }
    FillTables(space, nSize, nDirection);
    Transform(space, pSpectrum, nSize);
    return WT_SUCCESS;
}

int WTFourierTransformBuffers(int nPool, const double *pIn, double **ppOut, int nOrder, int nDirection,
                              double **ppCosines, double **ppSines, double **ppWork)
{
    if (nOrder < 0 || !ppOut)
        return WT_PARAERROR;
    if (nOrder > MAX_ORDER)
        return WT_LOWMEMORY;
    const int nSize = 1 << nOrder;
    Storage storage(nPool);
    double *const pOut = storage.Take(ppOut, 2 * nSize);
    const WTFourierSpace space{nullptr, nullptr, storage.Take(ppCosines, nSize), storage.Take(ppSines, nSize),
                               storage.Take(ppWork, 2 * nSize)};
    if (storage.Result() != WT_SUCCESS)
        return storage.Result();
    std::copy_n(pIn, 2 * nSize, space.pWork);
    FillTables(space, nSize, nDirection);
    Transform(space, pOut, nSize);
    return WT_SUCCESS;
}

void WTFilterBand(std::int32_t *pSequence, int nCount, int nOrder, int nKeep, const WTFourierSpace &space)
{
    const int nSize = 1 << nOrder;
    const int nRest = nCount % nSize;
    FillTables(space, nSize, WT_FORWARD);
    if (nRest > 0) { // the short last block first: it is filled up with samples that are not filtered yet
        const int nFirst = std::max(nCount - nSize, 0);
        FilterBlock(pSequence + nFirst, nCount - nFirst, nCount - nRest - nFirst, nSize, nKeep, space);
    }
    for (int i = 0; i < nCount - nRest; i += nSize)
        FilterBlock(pSequence + i, nSize, 0, nSize, nKeep, space);
}

int WTObjectRunStatistics(int nPool, WTArray *pSequence, int nOrder, int nKeep, WTArray *pTime, WTArray *pSpectrum,
                          WTArray *pCosines, WTArray *pSines, WTArray *pWork)
{
    if (!pSequence || nOrder < 0 || nKeep < 0)
        return WT_PARAERROR;
    if (pSequence->iDataNumber < 1)
        return WT_BADVALUE;
    if (nOrder > MAX_ORDER)
        return WT_LOWMEMORY;
    const int nSize = 1 << nOrder;
    Storage storage(nPool);
    const WTFourierSpace space{storage.Take(pTime, 2 * nSize), storage.Take(pSpectrum, 2 * nSize),
                               storage.Take(pCosines, nSize), storage.Take(pSines, nSize),
                               storage.Take(pWork, 2 * nSize)};
    if (storage.Result() == WT_SUCCESS)
        WTFilterBand(pSequence->Data<std::int32_t>(), pSequence->iDataNumber, nOrder, nKeep, space);
    return storage.Result();
}
