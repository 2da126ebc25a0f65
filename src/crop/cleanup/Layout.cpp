// A caller's page on its way into the result: channels in another order, bits to the start of their row.
#include "base/Threads.h"
#include "crop/cleanup/Cleanup.h"

namespace crop
{
namespace
{
// The layouts come by value: as far as the compiler knows, each byte written might change what a reference shows.
void ConvertRow(const std::uint8_t *pSrc, PixelLayout from, std::uint8_t *pDst, PixelLayout to, int nWidth)
{
    const int nFromFourth = std::max(from.nPad, 0);
    for (int x = 0; x < nWidth; ++x, pSrc += from.nBits / 8, pDst += to.nBits / 8) {
        if (to.nPad >= 0)
            pDst[to.nPad] = pSrc[nFromFourth];
        pDst[to.nRed] = pSrc[from.nRed];
        pDst[to.nGreen] = pSrc[from.nGreen];
        pDst[to.nBlue] = pSrc[from.nBlue];
    }
}
} // namespace

void ConvertLayout(const ConstPage &src, const Page &dst)
{
    if (src.format == dst.format)
        return CopyPixels(src, dst);
    const PixelLayout from = LayoutOf(src.format), to = LayoutOf(dst.format);
    ForRows(src.nHeight, [&](int y) { ConvertRow(src.Row(y), from, dst.Row(y), to, src.nWidth); });
}

void CopyBits(const ConstPage &src, int nFirstBit, const Page &dst, const std::uint8_t *pGiven)
{
    const int nLast = dst.RowBytes() - 1, nSpareBits = -dst.nWidth & 7, nUsedMask = 0xFF << nSpareBits;
    for (int y = 0; y < dst.nHeight; ++y) {
        const std::uint8_t *pSrc = src.Row(y);
        std::uint8_t *pDst = dst.Row(y);
        for (int i = 0; i < nLast; ++i)
            pDst[i] = std::uint8_t(pSrc[i] << nFirstBit | pSrc[i + 1] >> (8 - nFirstBit));
        const int nNext = nFirstBit > nSpareBits ? pSrc[nLast + 1] : 0;
        const int nSpare = pGiven ? pGiven[pDst + nLast - dst.pPixels] & ~nUsedMask : 0;
        pDst[nLast] = std::uint8_t(((pSrc[nLast] << nFirstBit | nNext >> (8 - nFirstBit)) & nUsedMask) | nSpare);
    }
}
} // namespace crop
