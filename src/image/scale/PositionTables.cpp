/*
 * Fills the position table of one axis by stepping through the source in fixed point, without
 * reading a pixel.
 */
#include "image/scale/PositionTables.h"

#include "base/Log.h"
#include "Quillmarch.h"

#include <algorithm>

std::int32_t comGetPosition(std::int32_t *panPositions, std::int32_t nDstResolution, std::int32_t nSrcResolution,
                            std::int32_t nDstLength, std::int32_t nSrcLength, std::int32_t nBorder, std::int32_t nShift)
{
    const LogScope scope(LOG_COM, LOG_HERE);
    if (!panPositions || nDstLength < 1 || nSrcLength < 1 || nBorder < 0) {
        QM_LOG(LOG_API, "Error!! Wrong parameters.\n");
        return ERR_BADVALUE;
    }
    const bool bResolutions = nDstResolution != 0 && nSrcResolution != 0;
    const std::int64_t llStep = bResolutions ? (std::int64_t(nSrcResolution) << nShift) / nDstResolution
                                             : (std::int64_t(nSrcLength) << nShift) / nDstLength;
    const std::int64_t llHalf = (std::int64_t(1) << nShift) / 2;
    // The half rounds to the nearest index. Two source pixels over four with nShift 12 give a step
    // of 2048 and places 0, 1, 1, 2; the cap makes the last one 1.
    for (int i = 0; i < nDstLength; ++i)
        panPositions[i] = std::int32_t(std::min<std::int64_t>((llStep * i + llHalf) >> nShift, nSrcLength - 1));
    // Writes in front of the pointer, so it must lie nBorder entries inside its allocation.
    std::fill_n(panPositions - nBorder, nBorder, panPositions[0]);
    std::fill_n(panPositions + nDstLength, nBorder, panPositions[nDstLength - 1]);
    return 0;
}
