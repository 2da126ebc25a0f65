// The code stream of ITU-T T.6, Group 4, for a black-and-white page.
#pragma once

#include "image/Page.h"

#include <cstdint>

struct G4Stream {
    Buffer<std::uint8_t> bytes; // has room for the packed rows of its page at least; undefined behind the stream
    std::uint64_t unBits = 0;   // 0 bits complete the last byte

    std::uint32_t Size() const { return std::uint32_t((unBits + 7) / 8); }
};

// A row's bits beyond the width are no pixels. Without bytes when there is no memory.
G4Stream EncodeG4(const ConstPage &page);
