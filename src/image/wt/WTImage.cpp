/*
 * Converts between packed pixels, eight to a byte with bit 7 first, and maps of one byte a pixel,
 * and reduces colour to gray. SpreadRow and PackRow work on one row: the AVX2 routine takes groups
 * of 32 pixels where it can, a plain loop goes on at the packed byte where it stopped, and the
 * pixels after the last whole byte follow. Both routes have to give the same result, so a change
 * to one belongs in the other too. Targets are either allocated here or supplied by the caller.
 */
#include "image/wt/WTImage.h"

#include "image/wt/WTPool.h"
#include "platform/Intrinsics.h"
#include "platform/Vectors.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

static_assert(std::endian::native == std::endian::little, "eight pixels at a time, the first in the lowest byte");

namespace
{
constexpr std::uint64_t EACH = 0x0101010101010101; // once in every byte

// The eight pixels of every packed byte, bit 7 first.
constexpr auto SPREAD = [] {
    // The byte 0x81 becomes 128 in the first and the last pixel and 0 in the six between.
    std::array<std::uint64_t, 256> aPixels{};
    for (int i = 0; i < 256; ++i)
        for (int x = 0; x < 8; ++x)
            if (i & (0x80 >> x))
                aPixels[i] |= std::uint64_t(WT_WHITE) << (8 * x);
    return aPixels;
}();

// 32 pixels at a time where the processor can; both answer how many packed bytes they have done.
[[WRITTEN_FOR("avx2")]] int SpreadWide(std::uint8_t *pPixels, const std::uint8_t *pPacked, int nPacked)
{
    // Indices for the shuffle: eight times byte 0, then 1, 2 and 3. A shuffle reaches only its own
    // 128-bit half, which is why all four packed bytes are repeated throughout the register first.
    const __m256i eachByteEightTimes = _mm256_setr_epi64x(0, EACH, 2 * EACH, 3 * EACH);
    // The lowest byte is 0x80, so the first pixel of each eight tests bit 7.
    const __m256i bitOfPixel = _mm256_set1_epi64x(0x0102040810204080);
    const __m256i white = _mm256_set1_epi8(char(WT_WHITE));
    int i = 0;
    for (; i + 4 <= nPacked; i += 4) {
        std::int32_t iPacked;
        std::memcpy(&iPacked, pPacked + i, 4);
        const __m256i bits =
            _mm256_and_si256(_mm256_shuffle_epi8(_mm256_set1_epi32(iPacked), eachByteEightTimes), bitOfPixel);
        // The comparison yields 255 for a set bit; the mask brings it down to WT_WHITE.
        _mm256_storeu_si256(reinterpret_cast<__m256i *>(pPixels + 8 * std::size_t(i)),
                            _mm256_and_si256(_mm256_cmpeq_epi8(bits, bitOfPixel), white));
    }
    return i;
}
[[WRITTEN_FOR("avx2")]] int PackWide(std::uint8_t *pPacked, const std::uint8_t *pPixels, int nPacked)
{
    // The bits are gathered from the lowest up, the first pixel's is the highest.
    const __m256i lastOfEightFirst =
        _mm256_setr_epi64x(0x0001020304050607, 0x08090A0B0C0D0E0F, 0x0001020304050607, 0x08090A0B0C0D0E0F);
    const __m256i firstErased = _mm256_set1_epi8(WT_FIRSTERASED);
    int i = 0;
    for (; i + 4 <= nPacked; i += 4) {
        const __m256i pixels = _mm256_shuffle_epi8(
            _mm256_loadu_si256(reinterpret_cast<const __m256i *>(pPixels + 8 * std::size_t(i))), lastOfEightFirst);
        // The larger of pixel and 33 equals the pixel exactly from 33 on. This takes the place of
        // an unsigned comparison, which AVX2 lacks for bytes; a signed one would take 128 for a
        // negative number.
        const int nWhite = _mm256_movemask_epi8(_mm256_cmpeq_epi8(_mm256_max_epu8(pixels, firstErased), pixels));
        std::memcpy(pPacked + i, &nWhite, 4);
    }
    return i;
}

void SpreadRow(std::uint8_t *pTarget, const std::uint8_t *pSource, int nWidth, int nTargetBytes)
{
    const int nWhole = nWidth / 8, nRest = nWidth % 8;
    for (int i = HAS_VECTORS("avx2") ? SpreadWide(pTarget, pSource, nWhole) : 0; i < nWhole; ++i)
        std::memcpy(pTarget + 8 * std::size_t(i), &SPREAD[pSource[i]], 8);
    // Only nRest pixels of the table entry are copied, so whatever the last packed byte holds past
    // the width is dropped. The row needs at least nWidth bytes in the target.
    if (nRest)
        std::memcpy(pTarget + 8 * std::size_t(nWhole), &SPREAD[pSource[nWhole]], nRest);
    if (nTargetBytes > nWidth)
        std::memset(pTarget + nWidth, 0, nTargetBytes - nWidth);
}

// Of eight pixels, a set bit for each that comes out white.
std::uint8_t PackEight(std::uint64_t unPixels)
{
    // Up to 127 the sum carries into the top bit from WT_FIRSTERASED on; above, the pixel has that bit itself.
    const std::uint64_t unWhite = ((unPixels & (0x7F * EACH)) + (0x80 - WT_FIRSTERASED) * EACH) | unPixels;
    // 33 + 95 = 128 reaches the top bit, 32 + 95 = 127 does not, and the largest sum, 222, stays
    // inside its byte. The multiplication then moves the bit of pixel k to bit 63 - k; no two
    // products meet in one bit, so nothing carries, and a white first pixel alone gives 0x80.
    return std::uint8_t((((unWhite >> 7) & EACH) * 0x8040201008040201) >> 56);
}

// The bits past the width come out set.
void PackRow(std::uint8_t *pTarget, const std::uint8_t *pSource, int nWidth, int nTargetBytes)
{
    const int nWhole = nWidth / 8, nRest = nWidth % 8;
    for (int i = HAS_VECTORS("avx2") ? PackWide(pTarget, pSource, nWhole) : 0; i < nWhole; ++i) {
        std::uint64_t unPixels;
        std::memcpy(&unPixels, pSource + 8 * std::size_t(i), 8);
        pTarget[i] = PackEight(unPixels);
    }
    if (nRest) {
        // Starting from all ones makes the missing pixels white: a row of 10 black pixels ends in
        // 0x3F.
        std::uint64_t unPixels = ~std::uint64_t(0);
        std::memcpy(&unPixels, pSource + 8 * std::size_t(nWhole), nRest);
        pTarget[nWhole] = PackEight(unPixels);
    }
    const int nUsed = nWhole + (nRest != 0);
    if (nTargetBytes > nUsed)
        std::memset(pTarget + nUsed, 255, nTargetBytes - nUsed);
}

// False for a size that no block can have.
bool FitsBlock(std::int64_t llBytesPerLine, std::int64_t llLines)
{
    // Multiplied in 64 bits, as the allocators take a 32-bit size that a larger product would
    // silently wrap around in.
    return llBytesPerLine >= 0 && llLines >= 0 && llBytesPerLine * llLines <= UINT32_MAX;
}

bool MakePixels(WTImage *pImage)
{
    // In any other mode the pixels are the caller's and have to be large enough already.
    if (pImage->iAllocMode != WT_POOLBLOCK && pImage->iAllocMode != WT_PLAINBLOCK)
        return true;
    if (!FitsBlock(pImage->iBytesPerLine, pImage->iHeight))
        return false;
    const std::uint32_t unSize = std::uint32_t(pImage->iBytesPerLine) * std::uint32_t(pImage->iHeight);
    void *pPixels = pImage->iAllocMode == WT_POOLBLOCK ? PoolAlloc(1, pImage->pPixels, unSize, 0, pImage->ullOwner)
                                                       : AllocateMemory(pImage->pPixels, unSize, 0);
    // After a failure the image keeps its former pointer.
    if (pPixels)
        pImage->pPixels = static_cast<std::uint8_t *>(pPixels);
    return pPixels != nullptr;
}
} // namespace

int WTBWTo2ValueGray(const WTImage *pSource, WTImage *pTarget, std::int32_t iTargetBytesPerLine)
{
    QM_LOG(WT_LINE, " WTBWTo2ValueGray ==> In\n");
    // The size fields come before MakePixels, which computes the block from them, so they are
    // changed even when it fails. Mode, owner and old pixels have to be set by the caller.
    pTarget->byBitsPerPixel = 8;
    pTarget->iWidth = pSource->iWidth;
    pTarget->iHeight = pSource->iHeight;
    pTarget->wXRes = pSource->wXRes;
    pTarget->wYRes = pSource->wYRes;
    pTarget->iBytesPerLine = iTargetBytesPerLine;
    if (!MakePixels(pTarget)) {
        QM_LOG(WT_LINE, " Return ERROR (WT_LOWMEMORY)!\n");
        QM_LOG(WT_LINE, " WTBWTo2ValueGray <== Out\n");
        return WT_LOWMEMORY;
    }
    for (int y = 0; y < pTarget->iHeight; ++y)
        SpreadRow(pTarget->Row(y), pSource->Row(y), pTarget->iWidth, iTargetBytesPerLine);
    QM_LOG(WT_LINE, " WTBWTo2ValueGray <== Out(Success)\n");
    return WT_SUCCESS;
}

int WTGrayToBW_V2(const ConstPage &map, std::int32_t iTargetBytesPerLine, std::uint8_t **ppTarget)
{
    QM_LOG(WT_LINE, " WTGrayToBW_V2 ==> In\n");
    const int iHeight = map.nHeight;
    // A size that fits no block leaves the pointer null and ends as WT_LOWMEMORY, just like a
    // failed allocation. A buffer that exists is used without a check of its size.
    if (!*ppTarget && FitsBlock(iTargetBytesPerLine, iHeight))
        *ppTarget = static_cast<std::uint8_t *>(
            PoolAlloc(1, nullptr, std::uint32_t(iTargetBytesPerLine) * std::uint32_t(iHeight), 0, OWNER_FLRmain));
    if (!*ppTarget)
        return WT_LOWMEMORY;
    for (std::int64_t y = 0; y < iHeight; ++y)
        PackRow(*ppTarget + y * iTargetBytesPerLine, map.Row(int(y)), map.nWidth, iTargetBytesPerLine);
    QM_LOG(WT_LINE, " WTGrayToBW_V2 <== Out\n");
    return WT_SUCCESS;
}

int WTColorToGray(int nPool, const std::uint8_t *pSource, void *pOut, std::int32_t *piSize, std::uint32_t unMode,
                  std::int32_t iWidth, std::int32_t iHeight, std::int32_t iWeight0, std::int32_t iWeight1,
                  std::int32_t iWeight2, std::uint64_t ullOwner)
{
    if (iWeight0 < 0 || iWeight1 < 0 || iWeight2 < 0 || iWidth < 0 || iHeight < 0 || !pSource || !pOut)
        return WT_PARAERROR;
    // Summed in 64 bits, as three large weights exceed 32. The sum is the divisor below and must
    // not be zero.
    const std::int64_t llSum = std::int64_t(iWeight0) + iWeight1 + iWeight2;
    const std::int64_t llPixels = std::int64_t(iWidth) * iHeight;
    if (llSum == 0 || (unMode != 1 && unMode != 2 && unMode != 4))
        return WT_BADVALUE;
    auto *pGray = static_cast<std::uint8_t *>(pOut);
    if (unMode == 1) {
        // The size is reported as a signed 32-bit number, which sets the limit here.
        if (llPixels > INT32_MAX)
            return WT_LOWMEMORY;
        if (piSize)
            *piSize = std::int32_t(llPixels);
        auto **ppOut = static_cast<std::uint8_t **>(pOut);
        pGray = static_cast<std::uint8_t *>(PoolAlloc(nPool, *ppOut, std::uint32_t(llPixels), 0, ullOwner));
        if (!pGray)
            return WT_LOWMEMORY;
        *ppOut = pGray;
    } else {
        if (!piSize)
            return WT_PARAERROR;
        if (*piSize < llPixels)
            return WT_BUFFERTOOSMALL;
        // Clears the whole buffer, so that bytes behind the last pixel are zero.
        std::memset(pGray, 0, *piSize);
    }
    // Half the sum rounds to the nearest: weights 1, 1, 2 on 10, 20, 32 give (94 + 2) / 4 = 24 for
    // 23.5. As no weight is negative, the mean stays within 255.
    for (std::int64_t i = 0; i < llPixels; ++i, pSource += 3)
        pGray[i] = std::uint8_t((std::int64_t(iWeight0) * pSource[0] + std::int64_t(iWeight1) * pSource[1] +
                                 std::int64_t(iWeight2) * pSource[2] + llSum / 2) /
                                llSum);
    return WT_SUCCESS;
}

int WTGrayRangeToBW(int nPool, std::uint8_t **ppTarget, std::uint32_t *punTargetBytesPerLine,
                    const std::uint8_t *pSource, std::uint32_t unWidth, std::int32_t iHeight, std::int32_t iLow,
                    std::int32_t iHigh, std::uint64_t ullOwner)
{
    // Rounded up to whole bytes, 10 pixels to 2, and written even if the call fails afterwards.
    const std::int64_t llBytesPerLine = (std::int64_t(unWidth) + 7) / 8;
    *punTargetBytesPerLine = std::uint32_t(llBytesPerLine);
    if (!ppTarget)
        return WT_PARAERROR;
    if (!*ppTarget && FitsBlock(llBytesPerLine, iHeight))
        *ppTarget = static_cast<std::uint8_t *>(
            PoolAlloc(nPool, nullptr, std::uint32_t(llBytesPerLine * iHeight), 0, ullOwner));
    if (!*ppTarget)
        return WT_LOWMEMORY;
    std::uint8_t *pTarget = *ppTarget;
    for (int y = 0; y < iHeight; ++y)
        for (std::uint64_t x = 0; x < unWidth; x += 8, ++pTarget) {
            // The last byte of a row may take fewer than eight pixels. The source has no padding
            // between rows, while each target row starts on a new byte; unused bits stay 0, unlike
            // in PackRow.
            const int nCount = int(std::min<std::uint64_t>(unWidth - x, 8));
            *pTarget = 0;
            for (int i = 0; i < nCount; ++i, ++pSource)
                *pTarget |= (iLow <= *pSource && *pSource <= iHigh) << (7 - i);
        }
    return WT_SUCCESS;
}
