/*
 * Holds what both codecs need: one table that turns their messages into outcomes, one process-wide
 * switch between them, and the reading of the quality byte.
 */
#include "jpeg/Common.h"

#include "base/Log.h"

#include <atomic>

namespace jpeg
{
namespace
{
constexpr MessageOutcome OUTCOMES[] = {
    {MSG_BADPARAMETER, BAD_DATA},       {MSG_FAILURE, FAULTED},
    {MSG_NOTSUPPORT, UNSUPPORTED_DATA}, {JPGMsg_Inconsistent, ENGINE_FAILED},
    {MSG_LOWMEMORY, NO_MEMORY},         {MSG_NULLPOINTER, NO_RECORD},
    {JPGMsg_DamagedData, JPEG_DAMAGED}, {JPGMsg_DamagedStream, {ERR_ENGINE, SS_ILLEGALDATA}},
};

std::atomic<bool> bRunLibJPEG{true};
} // namespace

Outcome jpgTranslateMessage(int nMessage)
{
    return nMessage >= 0 ? SUCCESS : OutcomeOf(nMessage, OUTCOMES, {ERR_FAILURE, SS_ILLEGALDATA});
}

bool jpgDoRunLibJPEG(bool bDisable)
{
    // The exchange yields true only the first time, so repeated calls log nothing more.
    if (bDisable && bRunLibJPEG.exchange(false))
        QM_LOG(LOG_API, "Warning!!LibJPEG throws exception.\n"); // none was thrown: the settings disable it
    return bRunLibJPEG;
}

std::optional<Sampling> SamplingOf(std::uint8_t byQuality)
{
    // Bits 4 to 6 are the index: 0x25 gives 2, hence {1, 2}, while 4 to 7 give nothing.
    constexpr Sampling SAMPLINGS[] = {{2, 1}, {1, 1}, {1, 2}, {2, 2}};
    const unsigned unCode = byQuality >> 4 & 7;
    return unCode < std::size(SAMPLINGS) ? std::optional(SAMPLINGS[unCode]) : std::nullopt;
}
} // namespace jpeg
