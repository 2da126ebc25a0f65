/*
 * Decides whether a page can be analysed, translates message codes into outcomes, and prepares
 * sizes, position tables and work pages for a change of resolution. The checks for engines answer
 * with MSG_ codes and those for entries with an Outcome; OutcomeOfAnalysis leads from the first
 * kind to the second. Memory that cannot be had is logged here and shows as an empty buffer, which
 * the caller has to test.
 */
#include "color/detection/Steps.h"

#include "image/scale/PositionTables.h"

#include <algorithm>

namespace bgp
{
namespace
{
constexpr MessageOutcome ANSWERS[] = {
    {MSG_NOTHINGFOUND, NOTHING_FOUND},
    {MSG_BADPARAMETER, BAD_DATA},
    {MSG_NOTSUPPORT, UNSUPPORTED_FUNCTION},
    {MSG_LOWMEMORY, NO_MEMORY},
};

bool HasPixels(const ConstPage &page)
{
    // Lines may be longer than their pixels need, but not shorter.
    return !page.IsEmpty() && page.nBytesPerLine >= BytesOfPixels(page.nWidth, page.format);
}

int Scaled(int nLength, int nFromDpi, int nToDpi)
{
    // The product is formed in 64 bits and the result rounded down: 2480 samples at 300 dpi become
    // 826 at 100 dpi.
    return int(std::min<std::int64_t>(std::int64_t(nLength) * nToDpi / nFromDpi, INT32_MAX));
}

Buffer<int> NearestAlong(int nFromLength, int nFromDpi, int nToLength, int nToDpi)
{
    constexpr int FRACTION_BITS = 12;
    Buffer<int> positions = MakeBufferRetry<int>(nFromLength);
    if (positions)
        comGetPosition(positions.get(), nFromDpi, nToDpi, nFromLength, nToLength, 0, FRACTION_BITS);
    else
        LogNoMemory(LOG_HERE, sizeof(int) * nFromLength);
    return positions;
}
} // namespace

int WrongParameters(const LogPlace &caller)
{
    QM_LOG_FROM(LOG_API, caller, "Error!! Wrong parameters.\n");
    return MSG_BADPARAMETER;
}

int CheckAnalysisPage(const ConstPage &page, Resolution resolution, const LogPlace &caller)
{
    const int nLowerDpi = std::min(resolution.nX, resolution.nY);
    // A resolution below 1 is a wrong parameter, while one from 1 to 49 is valid but unsupported;
    // hence the order of the tests.
    if (!page || nLowerDpi < 1)
        return WrongParameters(caller);
    if (page.Bits() < 8 || nLowerDpi < MIN_ANALYSIS_DPI) {
        QM_LOG_FROM(LOG_API, caller, "Error!! Not support mode.\n");
        return MSG_NOTSUPPORT;
    }
    return HasPixels(page) ? MSG_SUCCESS : WrongParameters(caller);
}

bool IsOutOfAnalysisSize(const ConstPage &page, Resolution resolution, const LogPlace &caller)
{
    // At 300 dpi a side of 299 pixels is refused. An oversized page gets the same log line as a
    // small one.
    if (page.nWidth >= resolution.nX && page.nHeight >= resolution.nY && std::max(page.nWidth, page.nHeight) <= 65535)
        return false;
    QM_LOG_FROM(LOG_API, caller, "Too small document.\n");
    return true;
}

Outcome CheckEntryPage(const ConstPage &page, const LogPlace &caller)
{
    if (page && page.Bits() >= 8 && HasPixels(page))
        return SUCCESS;
    WrongParameters(caller);
    if (!page)
        return NO_RECORD;
    return page.Bits() < 8 ? UNSUPPORTED_SCAN_MODE : BAD_DATA;
}

Resolution KnownOr200Dpi(Resolution resolution)
{
    // Each direction is replaced separately, so 0 by 300 becomes 200 by 300.
    return {resolution.nX > 0 ? resolution.nX : 200, resolution.nY > 0 ? resolution.nY : 200};
}

void LogNextStep(const LogPlace &engine, const char *szStep)
{
    QM_LOG_FROM(LOG_INNER, engine, "%s\n", szStep);
}

// The line says "Memory allocated" for a failure.
void LogNoMemory(const LogPlace &caller, std::uint64_t unBytes)
{
    QM_LOG_FROM(LOG_API, caller, "Error!! - Memory allocated. AllocatedSize=%u\n", unsigned(unBytes));
}

Outcome OutcomeOfAnalysis(int nMessage, const LogPlace &caller)
{
    constexpr Outcome UNKNOWN = {ERR_FAILURE, SS_ILLEGALDATA};
    // MSG_THRESHOLDFAILED has no entry in ANSWERS and is negative, so it ends as UNKNOWN; codes of
    // 0 and above without an entry count as success.
    const Outcome outcome = OutcomeOf(nMessage, ANSWERS, nMessage < 0 ? UNKNOWN : SUCCESS);
    if (outcome == UNKNOWN)
        QM_LOG_FROM(LOG_API, caller, "Error!! Unknown.\n");
    return outcome;
}

SampleGrid SampleGrid::At(int nDpi) const
{
    return {Scaled(nWidth, resolution.nX, nDpi), Scaled(nHeight, resolution.nY, nDpi), {nDpi, nDpi}};
}

NearestSamples bgpGetPosition(const SampleGrid &from, const SampleGrid &to)
{
    return {NearestAlong(from.nWidth, from.resolution.nX, to.nWidth, to.resolution.nX),
            NearestAlong(from.nHeight, from.resolution.nY, to.nHeight, to.resolution.nY)};
}

PageBuffer MakeAnalysisPage(int nWidth, int nHeight, Format format, const LogPlace &caller)
{
    PageBuffer page = MakePageRetry(nWidth, nHeight, format);
    if (!page)
        LogNoMemory(caller, std::uint64_t(BytesOfPixels(nWidth, format)) * nHeight);
    return page;
}
} // namespace bgp
