/*
 * Runs operations of the toolkit on memory that callers describe by place, capacity and mode. The
 * band filter, the measuring and the projection work out their sizes, let a Workspace find or make
 * the buffers, and calculate only when it has given them all; its temporary buffers go when the
 * operation returns. The object extraction instead lends the caller's stacks to arrays that can
 * grow and hands them back afterwards. The direct Fourier transform needs just two tables of its
 * own and an output block.
 */
#include "image/wt/WTBuffers.h"

#include "base/Buffer.h"
#include "image/wt/WTFourier.h"
#include "image/wt/WTMeasure.h"
#include "image/wt/WTPool.h"
#include "image/wt/WTShear.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace
{
// Gets the buffers of one call and keeps the temporary ones until it returns.
class Workspace
{
  public:
    Workspace(int nPool, std::uint64_t ullOwner) : m_nPool(nPool), m_ullOwner(ullOwner) {}

    // Room for llCount elements. WT_PARAERROR for a mode that gives no buffer.
    template <class T> int Take(const WTBuffer &buffer, std::int64_t llCount, T **ppElements)
    {
        // Multiplied in 64 bits, so that a request that is too large is refused before the cast:
        // 2^28 doubles are 2^31 bytes, one more than INT32_MAX.
        const std::int64_t llBytes = llCount * std::int64_t(sizeof(T));
        if (llBytes > INT32_MAX)
            return WT_LOWMEMORY;
        void *pBlock = nullptr;
        const int nResult = TakeBytes(buffer, std::int32_t(llBytes), &pBlock);
        *ppElements = static_cast<T *>(pBlock);
        return nResult;
    }

    // The same, with a temporary buffer where the caller offers none.
    template <class T> int TakeOrMake(const WTBuffer &buffer, std::int64_t llCount, T **ppElements)
    {
        // A temporary buffer has its size written through piCapacity, so the pointer needs a
        // target even though nobody reads it.
        std::int32_t iIgnored = 0;
        // WT_PARAERROR comes only from a mode that gives no buffer. A buffer that is too small and
        // a failed allocation are therefore reported, not replaced by a temporary one.
        const int nResult = Take(buffer, llCount, ppElements);
        return nResult == WT_PARAERROR ? Take({nullptr, &iIgnored, WT_TEMPORARY}, llCount, ppElements) : nResult;
    }

  private:
    int TakeBytes(const WTBuffer &buffer, std::int32_t iBytes, void **ppBlock)
    {
        switch (buffer.nMode) {
        case WT_GROWABLE: {
            // A reference to the caller's own pointer, so that a block that has moved is known to
            // the caller at once.
            void *&pCallers = *static_cast<void **>(buffer.pPlace);
            // A block that is large enough comes back with its old content, so an operation that
            // adds up in it has to clear it first.
            if (*buffer.piCapacity < iBytes) {
                void *pGrown = PoolAlloc(m_nPool, pCallers, std::uint32_t(iBytes), ZERO_FILLED, m_ullOwner);
                // Pointer and capacity are still the old ones here, so the caller's pair keeps
                // matching after a failure.
                if (!pGrown)
                    return WT_LOWMEMORY;
                pCallers = pGrown;
                *buffer.piCapacity = iBytes;
            }
            *ppBlock = pCallers;
            return WT_SUCCESS;
        }
        case WT_FIXED:
        case 4:
            *ppBlock = buffer.pPlace;
            return *buffer.piCapacity < iBytes ? WT_BUFFERTOOSMALL : WT_SUCCESS;
        case WT_TEMPORARY: {
            Buffer<std::uint8_t> &temporary = m_aTemporaries[m_nTemporaries++];
            // At least one byte, so that a request for nothing does not depend on what an
            // allocation of 0 bytes gives.
            temporary = MakeBuffer<std::uint8_t>(std::uint64_t(std::max(iBytes, 1)), ZERO_FILLED);
            *ppBlock = temporary.get();
            *buffer.piCapacity = iBytes;
            return temporary ? WT_SUCCESS : WT_LOWMEMORY;
        }
        default:
            return WT_PARAERROR;
        }
    }

    const int m_nPool;
    const std::uint64_t m_ullOwner;
    // Enough for the largest need in this file, the band filter with all five buffers temporary;
    // measuring two profiles takes up to four. A further buffer in an operation needs a further
    // place here.
    Buffer<std::uint8_t> m_aTemporaries[5];
    int m_nTemporaries = 0;
};

// A profile to be filled, and the shifts of the lines counted into it.
struct Profile {
    // Stays null when nothing is counted and the caller offers no buffer.
    std::int32_t *pBins = nullptr;
    std::int32_t *pShifts = nullptr;
};

// Gets the bins and the shifts of one profile. The caller's counts are written only when both are
// there.
int TakeProfile(Workspace &workspace, const WTProfileBuffers &buffers, int nAngle, int nLines, int nBins, bool bCounted,
                Profile *pProfile)
{
    // The shear moves lines beyond the box, so the profile is longer than the box by the largest
    // spread: 200 columns and a spread of 12 need 212 bins.
    nBins += WTShearSpread(nAngle, nLines);
    int nResult = WT_SUCCESS;
    // When pixels are counted the bins are asked for even without a buffer mode, so that the call
    // ends in WT_PARAERROR instead of counting into a null pointer.
    if (bCounted || buffers.profile.nMode != WT_NOBUFFER)
        nResult = workspace.Take(buffers.profile, nBins, &pProfile->pBins);
    if (nResult == WT_SUCCESS)
        nResult = workspace.Take(buffers.shifts, nLines, &pProfile->pShifts);
    if (nResult != WT_SUCCESS)
        return nResult;
    *buffers.piProfileCount = nBins;
    *buffers.piShiftCount = nLines;
    return WT_SUCCESS;
}

// Clears the whole capacity and not just the bins in use, because growable and fixed buffers may
// still hold an earlier result.
void ClearProfile(const WTProfileBuffers &buffers, const Profile &profile)
{
    if (profile.pBins)
        std::memset(profile.pBins, 0, std::size_t(*buffers.profile.piCapacity));
    std::memset(profile.pShifts, 0, std::size_t(*buffers.shifts.piCapacity));
}

// A buffer of exactly that size, as far as its capacity tells.
template <class T> int TakeExactly(Workspace &workspace, const WTBuffer &buffer, std::int64_t llCount, WTArray *pArray)
{
    T *pElements = nullptr;
    const int nResult = workspace.Take(buffer, llCount, &pElements);
    // A fixed buffer that is too small is reported as WT_LOWMEMORY by the operations that come
    // through here.
    if (nResult != WT_SUCCESS)
        return nResult == WT_BUFFERTOOSMALL ? WT_LOWMEMORY : nResult;
    pArray->cpBuf = reinterpret_cast<std::uint8_t *>(pElements);
    pArray->iCapacity = std::int32_t(llCount * std::int64_t(sizeof(T)));
    pArray->iAllocMode = WT_POOLBLOCK; // not used: it is large enough
    // The capacity told to the caller may shrink while the block stays as it is. A later, larger
    // request then goes to the pool again even if the block would have held it.
    if (buffer.nMode == WT_GROWABLE)
        *buffer.piCapacity = pArray->iCapacity;
    return WT_SUCCESS;
}
} // namespace

int WTFourierBandFilterBuffers(int nPool, std::int32_t *pData, std::int32_t nCount, std::int32_t nOrder,
                               std::int32_t nKeep, const WTBuffer &time, const WTBuffer &spectrum,
                               const WTBuffer &cosines, const WTBuffer &sines, const WTBuffer &work,
                               std::uint64_t ullOwner)
{
    if (!pData || nCount < 1 || nOrder < 1 || nKeep < 0)
        return WT_PARAERROR;
    // Keeps the shift below within range. The real limit is set by Take: order 26 needs 2^30 bytes
    // for the time values, order 27 would need 2^31 and is refused.
    if (nOrder > 30)
        return WT_LOWMEMORY;
    const std::int64_t llSize = std::int64_t(1) << nOrder;
    Workspace workspace(nPool, ullOwner);
    WTFourierSpace space = {};
    int nResult = workspace.Take(time, 2 * llSize, &space.pTime);
    if (nResult == WT_SUCCESS)
        nResult = workspace.TakeOrMake(spectrum, 2 * llSize, &space.pSpectrum);
    if (nResult == WT_SUCCESS)
        nResult = workspace.TakeOrMake(cosines, llSize, &space.pCosines);
    if (nResult == WT_SUCCESS)
        nResult = workspace.TakeOrMake(sines, llSize, &space.pSines);
    if (nResult == WT_SUCCESS)
        nResult = workspace.TakeOrMake(work, 2 * llSize, &space.pWork);
    if (nResult == WT_SUCCESS)
        WTFilterBand(pData, nCount, nOrder, nKeep, space);
    return nResult;
}

int WTMeasureObjectAtAngleBuffers(int nPool, const std::uint8_t *pPixels, std::int32_t nBytesPerLine, const WTBox *pBox,
                                  std::int32_t nAngle, std::uint8_t byValue, std::int32_t nTest,
                                  const WTProfileBuffers &a, const WTProfileBuffers &b, std::uint32_t unWhich,
                                  std::uint64_t ullOwner)
{
    // The edges of the box are inclusive: columns 10 to 19 are 10 wide. A box whose right edge
    // lies left of its left one counts as empty instead of getting a negative size.
    const WTPixels box = {pPixels + std::int64_t(pBox->iTop) * nBytesPerLine + pBox->iLeft, nBytesPerLine,
                          std::max(pBox->iRight - pBox->iLeft + 1, 0), std::max(pBox->iBottom - pBox->iTop + 1, 0)};
    // Of two perpendicular directions one is taken as steep and the other as flat. The given angle
    // gets the role that WTIsSteep assigns to it, its perpendicular the other.
    const int nAcross = WTFoldAngle(nAngle) + 90000;
    const int nSteepAngle = WTIsSteep(nAngle) ? nAngle : nAcross, nFlatAngle = WTIsSteep(nAngle) ? nAcross : nAngle;
    const bool bCounted = nTest == WT_COUNTEQUAL || nTest == WT_COUNTOTHERS;
    // One comparison serves both tests. For value 5 and WT_COUNTOTHERS, a pixel of 5 gives true ==
    // false and is left out, a pixel of 7 gives false == false and is counted.
    const auto isCounted = [=](std::uint8_t byPixel) { return (byPixel == byValue) == (nTest == WT_COUNTEQUAL); };

    Workspace workspace(nPool, ullOwner);
    Profile steep, flat;
    int nResult = WT_SUCCESS;
    // The steep profile shifts rows and has bins across the box; the flat one shifts columns and
    // has bins down it. Hence height and width change places in the second call.
    if (unWhich & WT_STEEPPROFILE)
        nResult = TakeProfile(workspace, a, nSteepAngle, box.nHeight, box.nWidth, bCounted, &steep);
    if (nResult == WT_SUCCESS && (unWhich & WT_FLATPROFILE))
        nResult = TakeProfile(workspace, b, nFlatAngle, box.nWidth, box.nHeight, bCounted, &flat);
    if (nResult != WT_SUCCESS)
        return nResult;

    // Clearing and counting begin only when the buffers of both profiles are there. The shifts
    // must be made before the counting, which reads them.
    if (unWhich & WT_STEEPPROFILE) {
        ClearProfile(a, steep);
        WTShearShifts(nSteepAngle, box.nHeight, steep.pShifts);
        if (bCounted)
            WTCountSteep(box, steep.pShifts, steep.pBins, isCounted);
    }
    if (unWhich & WT_FLATPROFILE) {
        ClearProfile(b, flat);
        WTShearShifts(nFlatAngle, box.nWidth, flat.pShifts);
        if (bCounted)
            WTCountFlat(box, flat.pShifts, flat.pBins, isCounted);
    }
    return WT_SUCCESS;
}

int WTExtractObjectBuffers(int nPool, const Page &map, std::int32_t x, std::int32_t y, std::uint8_t byMark,
                           WTObjectBox *pBox, void **ppStackA, std::int32_t *piCapacityA, void **ppStackB,
                           std::int32_t *piCapacityB, int nMode, std::uint64_t ullOwner)
{
    if (nMode != WT_GROWABLE && nMode != WT_TEMPORARY)
        return WT_PARAERROR;
    WTImage image = WTImageOf(map);
    WTArray stackA, stackB;
    // Temporary stacks belong to this operation's own owner and are released by the last line.
    // Growable ones carry the caller's owner and outlive the call.
    WTArrayInit(&stackA, nMode == WT_GROWABLE ? ullOwner : OWNER_WTExtractObjectBuffers);
    WTArrayInit(&stackB, stackA.ullOwner);
    if (nMode == WT_GROWABLE) {
        stackA.cpBuf = static_cast<std::uint8_t *>(*ppStackA);
        stackA.iCapacity = *piCapacityA;
        stackB.cpBuf = static_cast<std::uint8_t *>(*ppStackB);
        stackB.iCapacity = *piCapacityB;
    }
    const int nResult = WTExtractObject(nPool, &image, x, y, byMark, pBox, &stackA, &stackB);
    // Done after failures too, since a stack may have moved before the error. Temporary blocks are
    // about to be freed, so only their capacities are passed on.
    if (nMode == WT_GROWABLE) {
        *ppStackA = stackA.cpBuf;
        *ppStackB = stackB.cpBuf;
    }
    *piCapacityA = stackA.iCapacity;
    *piCapacityB = stackB.iCapacity;
    return PoolFreeOwnerReturn(nPool, nResult == WT_BADSEED ? WT_NOTFOUND : nResult, OWNER_WTExtractObjectBuffers);
}

int WTProjectObjectAtAngleBuffers(int nPool, const ConstPage &map, std::int32_t nAngle, const WTBuffer &out,
                                  std::int32_t *piOutWidth, std::int32_t *piOutHeight, const WTBuffer &shifts,
                                  std::uint8_t byFill, std::uint64_t ullOwner)
{
    const WTImage image = WTImageOf(map);
    const int nWidth = map.nWidth, nHeight = map.nHeight;
    const bool bSteep = WTIsSteep(nAngle);
    // Steep angles shift rows sideways and widen the output, flat ones shift columns and make it
    // higher: with a spread of 7, a map of 100 by 50 becomes 107 by 50 or 100 by 57.
    const int nLines = bSteep ? nHeight : nWidth, nSpread = WTShearSpread(nAngle, nLines);
    const int nOutWidth = nWidth + (bSteep ? nSpread : 0), nOutHeight = nHeight + (bSteep ? 0 : nSpread);

    Workspace workspace(nPool, ullOwner);
    WTImageBuffer sheared;
    WTArray lineShifts;
    int nResult = TakeExactly<std::uint8_t>(workspace, out, std::int64_t(nOutWidth) * nOutHeight, &sheared.pixels);
    if (nResult == WT_SUCCESS)
        nResult = TakeExactly<std::int32_t>(workspace, shifts, nLines, &lineShifts);
    if (nResult != WT_SUCCESS)
        return nResult;
    *piOutWidth = nOutWidth;
    *piOutHeight = nOutHeight;
    const WTBox all = {0, nWidth - 1, 0, nHeight - 1};
    return WTProjectObjectAtAngle(nPool, &image, &all, nAngle, &sheared, &lineShifts, byFill);
}

int WTDirectFourierTransform(int nPool, const double *pIn, double **ppOut, std::int32_t nLength,
                             std::int32_t nDirection, std::int32_t nInputForm, std::uint64_t ullOwner)
{
    if (!ppOut || nLength < 1)
        return WT_PARAERROR;
    const Buffer<double> cosines = MakeBuffer<double>(std::uint64_t(nLength));
    const Buffer<double> sines = MakeBuffer<double>(std::uint64_t(nLength));
    // An output value is a pair of doubles, 16 bytes. The bound keeps the size of the block and 2
    // * nLength within 32 bits.
    if (!cosines || !sines || nLength > INT32_MAX / 16)
        return WT_LOWMEMORY;
    // A block that the caller brings must hold 2 * nLength doubles and must not overlap the input,
    // because it is cleared before the input is read.
    if (!*ppOut)
        *ppOut = static_cast<double *>(PoolAlloc(nPool, nullptr, std::uint32_t(nLength) * 16, 0, ullOwner));
    double *const pOut = *ppOut;
    if (!pOut)
        return WT_LOWMEMORY;
    std::fill_n(pOut, 2 * nLength, 0.0);
    // Any other direction succeeds with an output of zeros.
    if (nDirection != WT_FORWARD && nDirection != WT_INVERSE)
        return WT_SUCCESS;

    double dAngle = 0.0;
    // The tables hold one full turn. Negating the sines for the inverse is all that the summing
    // below needs to serve both directions.
    for (int i = 0; i < nLength; ++i, dAngle += 6.283185307179586 / nLength) {
        cosines[i] = std::cos(dAngle);
        sines[i] = nDirection == WT_FORWARD ? std::sin(dAngle) : -std::sin(dAngle);
    }
    // Only forward divides by the length, so forward followed by inverse gives the input back.
    const double dScale = nDirection == WT_FORWARD ? 1.0 / nLength : 1.0;
    const int nStep = nInputForm == WT_REALVALUES ? 1 : 2;
    for (int k = 0; k < nLength; ++k) {
        double dReal = 0.0, dImaginary = 0.0;
        for (int m = 0, j = 0; m < nLength; ++m) {
            const double dInReal = pIn[m * nStep], dInImaginary = nStep == 1 ? 0.0 : pIn[m * nStep + 1];
            dReal += dInReal * cosines[j] - dInImaginary * sines[j];
            dImaginary += dInReal * sines[j] + dInImaginary * cosines[j];
            // Stepping the index avoids the product k * m, which could overflow. With nLength 8
            // and k 3 it runs 0, 3, 6, 1, 4, 7, 2, 5.
            j = j >= nLength - k ? j - (nLength - k) : j + k; // (k * m) mod nLength
        }
        pOut[2 * k] = dReal * dScale;
        pOut[2 * k + 1] = dImaginary * dScale;
    }
    return WT_SUCCESS;
}
