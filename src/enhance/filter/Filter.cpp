// From what a caller asks for, a strength at a resolution, to the radius and the amount of a kernel.
#include "enhance/Filter.h"

#include "base/EngineLog.h"
#include "enhance/filter/FilterKernels.h"
#include "enhance/filter/Smoothing.h"
#include "image/Destination.h"

#include <algorithm>

using namespace filtering;

namespace
{

// MSG_BADPARAMETER has no entry, so it gets the BAD_DATA that FilterPage hands in as the fallback.
constexpr MessageOutcome FILTER_OUTCOMES[] = {
    {MSG_SUCCESS, SUCCESS},
    {MSG_LOWMEMORY, NO_MEMORY},
};

// 3 up to 200 dpi, and one more for each further 200.
int RadiusFor(Resolution resolution)
{
    // The mean of both directions, divided by 200 and rounded up: 200 dpi gives 1 and radius 3,
    // 201 gives 2 and radius 4, 600 gives 3 and radius 5. With a resolution of 0 the quotient is
    // 0, and the clamp lifts the radius from 2 to 3.
    const int nSteps = (((resolution.nX + resolution.nY) >> 1) + 199) / 200;
    return std::clamp(nSteps + 2, 3, MAX_FILTER_RADIUS);
}

Outcome CheckRequest(const ConstPage &src, const FilterRequest &request)
{
    if (src.Bits() < 8)
        return UNSUPPORTED_SCAN_MODE;
    if (src.IsEmpty() || request.nStrength < 0 || request.nStrength > MAX_FILTER_STRENGTH)
        return BAD_DATA;
    // Asked for gray pages too, although their kernels do not look at the sequence.
    return KnowsSequence(src, request.nSequence) ? SUCCESS : UNSUPPORTED_SCAN_MODE;
}

// Runs before the request is checked, so the log also shows the values of a refused one.
void LogRequest(const LogPlace &entry, const ConstPage &src, const FilterRequest &request, const char *szStrength)
{
    QM_LOG_FROM(LOG_STEP, entry, "In\n");
    LogValues(LOG_STEP, entry, "In",
              {{"lBitsPerPixel", src.Bits()},
               {"lChannelSeq", request.nSequence},
               {"lWidth", src.nWidth},
               {"lHeight", src.nHeight},
               {"lBytesPerLine", src.nBytesPerLine},
               {"lXResolution", request.resolution.nX},
               {"lYResolution", request.resolution.nY},
               {szStrength, request.nStrength}});
}

// kernel(dst, nRadius) answers a message.
template <class Kernel>
Outcome FilterPage(const LogPlace &place, const ConstPage &src, std::uint8_t **pDes, const FilterRequest &request,
                   Kernel kernel)
{
    Destination destination(pDes, src);
    // Each step runs if those before it succeeded, and a failure falls through to the one exit
    // that logs it. HandOver is reached after success alone.
    Outcome outcome = CheckRequest(src, request);
    if (!outcome.Failed())
        outcome = destination.Make(src.nWidth, src.nHeight, src.format, src.nBytesPerLine);
    if (!outcome.Failed())
        outcome = OutcomeOf(kernel(destination.page, RadiusFor(request.resolution)), FILTER_OUTCOMES, BAD_DATA);
    if (outcome.Failed())
        QM_LOG_FROM(LOG_API, place, "Error!!\n");
    else
        destination.HandOver();
    return LogEntryOutcome(outcome, place);
}
} // namespace

Outcome fBlur(const ConstPage &src, std::uint8_t **pDes, const FilterRequest &request)
{
    LogRequest(LOG_HERE, src, request, "byFilter");
    return FilterPage(LOG_HERE, src, pDes, request, [&](const Page &dst, int nRadius) {
        // Strength 1 gives 16 percent and 15 gives 100, the most that Blur accepts, so a higher
        // MAX_FILTER_STRENGTH would need another formula. 0 percent makes the kernel copy the
        // page.
        const int nAmount = request.nStrength > 0 ? 6 * request.nStrength + 10 : 0;
        return src.IsColor() ? QMFBlur_8u_C3(src, dst, request.nSequence, nRadius, nAmount)
                             : QMFBlur_8u_C1(src, dst, nRadius, nAmount);
    });
}

Outcome fSharpen(const ConstPage &src, std::uint8_t **pDes, const FilterRequest &request)
{
    LogRequest(LOG_HERE, src, request, "byFilter");
    return FilterPage(LOG_HERE, src, pDes, request, [&](const Page &dst, int nRadius) {
        // At most 375 percent, for strength 15, which is within the 400 that Sharpen accepts.
        const int nAmount = 25 * request.nStrength;
        return src.IsColor() ? QMFSharpen_8u_C3(src, dst, request.nSequence, nRadius, nAmount)
                             : QMFSharpen_8u_C1(src, dst, nRadius, nAmount);
    });
}

Outcome fUnsharpMask(const ConstPage &src, std::uint8_t **pDes, const FilterRequest &request)
{
    LogRequest(LOG_HERE, src, request, "bySensitivity");
    return FilterPage(LOG_HERE, src, pDes, request, [&](const Page &dst, int nRadius) {
        // Strength lowers the threshold and not the share: 1 gives 28 - 1 = 27 levels, 15 gives 28
        // - 25 = 3, and the amount stays 80 percent. Strength 0 has amount 0 and so copies.
        const int nThreshold = 28 - 5 * request.nStrength / 3, nAmount = request.nStrength > 0 ? 80 : 0;
        return src.IsColor() ? QMFUnsharpMask_8u_C3(src, dst, request.nSequence, nRadius, nThreshold, nAmount)
                             : QMFUnsharpMask_8u_C1(src, dst, nRadius, nThreshold, nAmount);
    });
}
