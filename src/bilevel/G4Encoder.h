// The code stream of ITU-T T.6, Group 4, for a black-and-white page.
#pragma once

#include "base/Buffer.h"

#include <cstdint>

// Rows of 8 pixels a byte, the leftmost in the highest bit, 1 for white. A row's bits beyond the width are no pixels.
struct BWPage {
    const std::uint8_t *pRows;
    std::uint32_t unWidth;
    std::uint32_t unHeight;
    std::uint32_t unBytesPerLine;

    std::uint64_t PackedSize() const { return (std::uint64_t(unWidth) + 7) / 8 * unHeight; }
};

struct G4Stream {
    Buffer<std::uint8_t> bytes; // has room for PackedSize() of its page at least; undefined behind the stream
    std::uint64_t unBits = 0;   // 0 bits complete the last byte

    std::uint32_t Size() const { return std::uint32_t((unBits + 7) / 8); }
};

// Without bytes when there is no memory.
G4Stream EncodeG4(const BWPage &page);
