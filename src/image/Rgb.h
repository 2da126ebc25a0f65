// A colour to fill or paint with.
#pragma once

#include <cstdint>

struct Rgb {
    std::uint8_t byRed = 0, byGreen = 0, byBlue = 0;

    bool operator==(const Rgb &) const = default;
};
