// A black pixel turns white when the square round it holds few black pixels. The squares are counted on the source, so
// the order of the pixels does not matter. Shapes are not looked at: a full stop or a thin line with as few pixels goes
// too.
//
// Each column keeps count of its black pixels within reach of the current row. A pixel's square is the sum of the
// columns round it, and those sums are made for a whole row at once, from runs of columns that double in length.
#include "enhance/Despeckle.h"

#include "base/Threads.h"
#include "image/Destination.h"
#include "platform/Vectors.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

namespace
{
constexpr int STRIP_BYTES = 512;    // of a row at a time, so that all counts fit the stack
constexpr int MARGIN_BYTES = 32;    // the farthest that a pixel can look
constexpr std::uint16_t MANY = 256; // more than any limit

using Counts = std::array<std::uint16_t, 8 * (STRIP_BYTES + 2 * MARGIN_BYTES)>;

constexpr auto BITS_OF_BYTE = [] {
    std::array<std::array<std::uint16_t, 8>, 256> bits{};
    for (int nByte = 0; nByte < 256; ++nByte)
        for (int i = 0; i < 8; ++i)
            bits[nByte][i] = nByte >> (7 - i) & 1;
    return bits;
}();

// The bits of a row's last byte that are pixels.
std::uint8_t LastByteMask(int nWidth)
{
    return std::uint8_t(0xFF << (-nWidth & 7));
}

// Eight counts for each byte. byWhite is a byte of white pixels.
void ChangeCounts(std::uint16_t *pCounts, const std::uint8_t *pEntering, const std::uint8_t *pLeaving, int nBytes,
                  std::uint8_t byWhite)
{
    constexpr int GLANCE = 8; // bytes; most of a page is paper in both rows
    for (int nFrom = 0; nFrom < nBytes; nFrom += GLANCE) {
        if (nFrom + GLANCE <= nBytes && std::memcmp(pEntering + nFrom, pLeaving + nFrom, GLANCE) == 0)
            continue;
        for (int i = nFrom; i < std::min(nFrom + GLANCE, nBytes); ++i) {
            const auto &entering = BITS_OF_BYTE[pEntering[i] ^ byWhite], &leaving = BITS_OF_BYTE[pLeaving[i] ^ byWhite];
#pragma omp simd
            for (int k = 0; k < 8; ++k)
                pCounts[8 * i + k] += entering[k] - leaving[k];
        }
    }
}

VECTOR_FORMS void AddCounts(std::uint16_t *pSum, const std::uint16_t *pFirst, const std::uint16_t *pSecond, int nCount)
{
#pragma omp simd
    for (int x = 0; x < nCount; ++x) {
        const auto unSum = std::uint16_t(pFirst[x] + pSecond[x]);
        pSum[x] = unSum < MANY ? unSum : MANY;
    }
}

// For each of nCount places the sum of nLength columns from there on, or MANY. It lies in one of the two spares.
const std::uint16_t *SumRuns(const std::uint16_t *pColumns, int nCount, int nLength, Counts (&spares)[2])
{
    const std::uint16_t *pSums = pColumns;
    int nSummed = 1;
    const auto lengthen = [&](const std::uint16_t *pRuns, int nRunLength) {
        std::uint16_t *pLonger = spares[pSums == spares[0].data()].data();
        AddCounts(pLonger, pSums, pRuns + nSummed, nCount + nLength - nSummed - nRunLength);
        pSums = pLonger;
        nSummed += nRunLength;
    };
    for (int nBit = int(std::bit_width(unsigned(nLength))) - 2; nBit >= 0; --nBit) {
        lengthen(pSums, nSummed);
        if (nLength >> nBit & 1)
            lengthen(pColumns, 1);
    }
    return pSums;
}

VECTOR_FORMS void WhitenSpecks(std::uint8_t *pDst, const std::uint8_t *pSrc, const std::uint16_t *pSums, int nBytes,
                               std::uint16_t unLimit, std::uint8_t byWhite)
{
    std::uint8_t abyFew[8 * STRIP_BYTES];
#pragma omp simd
    for (int x = 0; x < 8 * nBytes; ++x)
        abyFew[x] = pSums[x] <= unLimit;
    for (int i = 0; i < nBytes; ++i) {
        std::uint64_t unFew;
        std::memcpy(&unFew, abyFew + 8 * i, sizeof unFew);
        pDst[i] = std::uint8_t(~(pSrc[i] ^ byWhite) | (unFew * 0x8040201008040201) >> 56); // eight flags to eight bits
    }
}

void DespeckleStrip(const ConstPage &src, const Page &dst, const SpeckRule &rule, int nFirstByte, int yFrom, int yTo)
{
    const int nReach = rule.bySize, nBytes = std::min(STRIP_BYTES, src.RowBytes() - nFirstByte);
    const int nBefore = std::min(MARGIN_BYTES, nFirstByte);
    const int nCounted = std::min(nBefore + nBytes + MARGIN_BYTES, src.RowBytes() - nFirstByte + nBefore);
    const std::uint8_t byWhite = rule.bInverted ? 0 : 255;

    std::array<std::uint8_t, STRIP_BYTES + 2 * MARGIN_BYTES> white;
    white.fill(byWhite);
    const auto row = [&](int y, bool bCounts) {
        return bCounts && y >= 0 && y < src.nHeight ? src.Row(y) + nFirstByte - nBefore : white.data();
    };
    Counts columns{}, spares[2];
    std::uint16_t *const pFirst = columns.data() + 8 * MARGIN_BYTES;
    const int xEnd = std::min(src.nWidth - 8 * nFirstByte, 8 * (nCounted - nBefore));

    for (int y = yFrom - 2 * nReach; y < yTo; ++y) {
        ChangeCounts(pFirst - 8 * nBefore, row(y + nReach, true), row(y - nReach - 1, y > yFrom), nCounted, byWhite);
        if (y < yFrom)
            continue;
        if (std::memcmp(src.Row(y) + nFirstByte, white.data(), std::size_t(nBytes)) == 0) {
            std::fill_n(dst.Row(y) + nFirstByte, nBytes, 255);
            continue;
        }
        std::fill(pFirst + xEnd, pFirst + 8 * (nCounted - nBefore), 0); // bits beyond the last pixel
        WhitenSpecks(dst.Row(y) + nFirstByte, src.Row(y) + nFirstByte,
                     SumRuns(pFirst - nReach, 8 * nBytes, 2 * nReach + 1, spares), nBytes, rule.byLimit, byWhite);
    }
}
} // namespace

Outcome DespeckleBW(const ConstPage &src, std::uint8_t **pDes, const SpeckRule &rule)
{
    Destination destination(pDes, src, Room::RESIZED);
    if (const Outcome made = destination.Make(src.nWidth, src.nHeight, Format::BW); made.Failed())
        return made;
    const Page &dst = destination.page;
    ForBands(src.nHeight, [&](int yFrom, int yTo) {
        for (int nByte = 0; nByte < src.RowBytes(); nByte += STRIP_BYTES)
            DespeckleStrip(src, dst, rule, nByte, yFrom, yTo);
        for (int y = yFrom; y < yTo; ++y)
            dst.Row(y)[dst.RowBytes() - 1] &= LastByteMask(dst.nWidth);
    });
    destination.HandOver();
    return SUCCESS;
}
