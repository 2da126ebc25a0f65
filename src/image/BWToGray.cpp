/*
 * Expands packed bits into bytes of 0 or 255, eight pixels at a time, through a table built at
 * compile time. Both page functions share Unpack and differ only in byFlip, which is XORed onto
 * the bits before the lookup.
 */
#include "image/BWToGray.h"

#include "base/Threads.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace
{
constexpr auto LEVELS_OF_BYTE = [] {
    std::array<std::array<std::uint8_t, 8>, 256> table{};
    for (int nByte = 0; nByte < 256; ++nByte)
        for (int i = 0; i < 8; ++i)
            table[nByte][i] = nByte & 0x80 >> i ? 255 : 0;
    return table;
}();

PageBuffer Unpack(const ConstPage &bw, std::uint8_t byFlip)
{
    PageBuffer gray = MakePage(bw.nWidth, bw.nHeight);
    if (!gray)
        return {};
    const int nPixels = int(std::clamp<std::int64_t>(std::int64_t(bw.nBytesPerLine) * 8, 0, bw.nWidth));
    ForRows(bw.nHeight, [&](int y) {
        UnpackBitRow(bw.Row(y), nPixels, byFlip, gray.Row(y));
        // A missing bit counts as 0, so its level is byFlip itself. With 2 bytes a line and a
        // width of 20, 16 pixels are unpacked and 4 filled here.
        std::fill(gray.Row(y) + nPixels, gray.Row(y) + bw.nWidth, byFlip);
    });
    return gray;
}
} // namespace

void UnpackBitRow(const std::uint8_t *pBits, int nPixels, std::uint8_t byFlip, std::uint8_t *pGray)
{
    const int nBytes = nPixels / 8;
    for (int i = 0; i < nBytes; ++i)
        std::memcpy(pGray + 8 * i, LEVELS_OF_BYTE[pBits[i] ^ byFlip].data(), 8);
    // The test keeps pBits[nBytes] unread when the row ends on a whole byte.
    if (nPixels % 8 != 0)
        std::memcpy(pGray + 8 * nBytes, LEVELS_OF_BYTE[pBits[nBytes] ^ byFlip].data(), nPixels % 8);
}

PageBuffer BWToGray8(const ConstPage &bw)
{
    return Unpack(bw, 0);
}

PageBuffer BWToGray8Inverted(const ConstPage &bw)
{
    return Unpack(bw, 255);
}
