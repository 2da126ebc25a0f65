// What reader and drawer of patch sheets agree on.
#pragma once

#include "base/EngineLog.h"
#include "image/Page.h"

#include <algorithm>

namespace pcr
{
// A type code has a bit for each of the four bars, set for a wide one; bit 3 is the bar next to the edge.
constexpr int BARS = 4, BAR_BITS = 0x0F;
// Without this bit the bars are one or two units thick, on a pitch of three units.
constexpr int KODAK = 0x10;

struct PatchType {
    int nCode;
    const char *szName;
    std::int32_t lStatus;
};

inline constexpr PatchType TYPES[] = {
    {0x0C, "1", SS_PATCH1},      {0x09, "2", SS_PATCH2},      {0x0A, "3", SS_PATCH3},      {0x06, "4", SS_PATCH4},
    {0x05, "5", SS_PATCH5},      {0x03, "6", SS_PATCH6},      {0x0E, "7", SS_PATCH7},      {0x0D, "8", SS_PATCH8},
    {0x0B, "9", SS_PATCH9},      {0x07, "10", SS_PATCH10},    {0x1C, "1", SS_KODAKPATCH1}, {0x19, "2", SS_KODAKPATCH2},
    {0x1A, "3", SS_KODAKPATCH3}, {0x16, "4", SS_KODAKPATCH4}, {0x15, "T", SS_KODAKPATCHT}, {0x13, "6", SS_KODAKPATCH6},
};

// By &PatchType::nCode or &PatchType::lStatus. Null for what is no type.
inline const PatchType *FindType(int PatchType::*pField, int nValue)
{
    const PatchType *pType = std::ranges::find(TYPES, nValue, pField);
    return pType == std::end(TYPES) ? nullptr : pType;
}

constexpr int BitOfBar(int nBar)
{
    return 8 >> nBar;
}

constexpr int Pixels(double dInches, int nDpi)
{
    return int(dInches * nDpi + 0.5);
}

constexpr Resolution OrUsual(Resolution resolution)
{
    constexpr int USUAL_DPI = 200;
    return {resolution.nX < 1 ? USUAL_DPI : resolution.nX, resolution.nY < 1 ? USUAL_DPI : resolution.nY};
}

inline bool IsSupported(Resolution resolution, const LogPlace &caller)
{
    constexpr int LOWEST_DPI = 50;
    if (resolution.nX >= LOWEST_DPI && resolution.nY >= LOWEST_DPI)
        return true;
    QM_LOG_FROM(LOG_API, caller, "Error!! Not support!!\n");
    return false;
}

inline Outcome OutcomeOfMessage(int nMessage)
{
    constexpr MessageOutcome OUTCOMES[] = {
        {MSG_SUCCESS, SUCCESS},       {MSG_NOTHINGFOUND, NOTHING_FOUND},
        {MSG_BADPARAMETER, BAD_DATA}, {MSG_NOTSUPPORT, UNSUPPORTED_FUNCTION},
        {MSG_LOWMEMORY, NO_MEMORY},
    };
    return OutcomeOf(nMessage, OUTCOMES, {ERR_FAILURE, SS_ILLEGALDATA});
}
} // namespace pcr
