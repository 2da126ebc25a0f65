/*
 * Checks the arguments and then copies one row of a constant table to the caller, so that nothing
 * is written after an error.
 */
#include "image/ChannelSequence.h"

#include "base/Log.h"
#include "Quillmarch.h"

#include <algorithm>

namespace
{
// Indexed by nSequence, with columns for red, green, blue and the fourth channel: the last row
// puts red at byte 1 and the fourth channel at byte 0.
constexpr std::int32_t OFFSETS[][4] = {
    {0, 1, 2, 0}, // RGB
    {0, 1, 2, 0}, // RGB
    {0, 1, 2, 3}, // RGBA
    {2, 1, 0, 0}, // BGR
    {2, 1, 0, 3}, // BGRA
    {1, 2, 3, 0}, // ARGB
};
}

std::int32_t comGetRGBChannelSequence(std::int32_t nChannels, std::int32_t nSequence, std::int32_t *panOffsets)
{
    const LogScope scope(LOG_COM, LOG_HERE);
    const bool bChannels = nChannels == 1 || nChannels == 3 || nChannels == 4;
    if (!bChannels || nSequence < 0 || nSequence >= std::int32_t(std::size(OFFSETS)) || !panOffsets) {
        QM_LOG(LOG_API, "Error!! Wrong parameters.\n");
        return ERR_BADVALUE;
    }
    if (nChannels == 1)
        panOffsets[0] = 0;
    else
        std::copy_n(OFFSETS[nSequence], 4, panOffsets);
    return 0;
}
