// What the repair of holes and that of books have in common.
#pragma once

#include "base/Log.h"
#include "image/Page.h"

namespace repair
{
constexpr bool IsGrayOrColor(Format format)
{
    return format == Format::GRAY || format == Format::RGB || format == Format::RGBX || format == Format::XRGB;
}

// Above every value of SquaredGradient.
constexpr int SQUARED_GRADIENTS = 1 << 21;

// The squared length of the Sobel gradient at pMid[x], which has a neighbour on every side.
inline int SquaredGradient(const std::uint8_t *pUp, const std::uint8_t *pMid, const std::uint8_t *pLow, int x)
{
    const auto nX =
        std::int16_t(pUp[x + 1] + 2 * pMid[x + 1] + pLow[x + 1] - pUp[x - 1] - 2 * pMid[x - 1] - pLow[x - 1]);
    const auto nY = std::int16_t(pLow[x - 1] + 2 * pLow[x] + pLow[x + 1] - pUp[x - 1] - 2 * pUp[x] - pUp[x + 1]);
    return nX * nX + nY * nY;
}

constexpr LogForm LINES = {LOG_API, nullptr, LogHead::PLACE};

// Logs the failure, and gives its code.
inline int NoMemory(const LogPlace &place)
{
    QM_LOG_FROM(LINES, place, "Error! Allocate memory fail.\n");
    return ERR_LOWMEMORY;
}
} // namespace repair
