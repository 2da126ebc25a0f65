// The code stream of ITU-T T.6, Group 4, for a black-and-white page.
#pragma once

#include "image/Page.h"

#include <cstdint>
#include <optional>

struct G4Stream {
    Buffer<std::uint8_t> bytes; // has room for the packed rows of its page at least; undefined behind the stream
    std::uint64_t unBits = 0;   // 0 bits complete the last byte

    std::uint32_t Size() const { return std::uint32_t((unBits + 7) / 8); }
};

// A row's bits beyond the width are no pixels. Without bytes when there is no memory.
G4Stream EncodeG4(const ConstPage &page);

// The bits of the rows' codes, without making them and without the end of the stream. The first row is coded against a
// white one. No further row is begun once there are unEnough. Nothing when there is no memory.
std::optional<std::uint64_t> CountG4Bits(const ConstPage &page, std::uint64_t unEnough);

// The bits of the codes for a run of so many pixels.
int G4RunBits(bool bBlack, std::uint32_t unRun);
