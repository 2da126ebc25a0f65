/*
 * Judges a page either by how many pixels its rarer tone has or by statistics2, which is given the
 * job's reference size. ref_size_route sends small pages to the tone count and the others through
 * JudgeByCodeSize. Both entry points log the verdict on the job's scope, so callers return it as
 * it comes.
 */
#include "analysis/blank/size/BySize.h"

#include "analysis/blank/Converters.h"
#include "image/BWToGray.h"

#include <algorithm>

namespace blank
{
namespace
{
std::int64_t MostPixelsOnBlankPage(const ConstPage &page, double dUser)
{
    // The limit is then the whole page, which no count exceeds.
    if (dUser == 1.0)
        return std::int64_t(page.nWidth) * page.nHeight;
    // At dUser 0.25, a page of 1000 x 800 may have 0.5 * 800000 / 100 = 4000 such pixels. A
    // negative dUser gives 0.
    return std::max<std::int64_t>(std::int64_t((dUser + dUser) * page.nWidth * page.nHeight) / 100, 0);
}

BlankVerdict JudgeByCodeSize(const Job &job)
{
    if (job.page.format == Format::BW && (DebugLevel & DEBUG_IMAGES)) // made for the dump alone
        job.Dump("BPBW2Gray", BWToGray8Inverted(job.page));
    if (!job.page.IsColor())
        return statistics2(WithinItsLines(job.page), job.nDpi, job.unRefSize);
    const PageBuffer gray = RGBToGray8(job.page);
    if (!gray)
        return LOW_MEMORY;
    job.Dump("BPColor2Gray", gray);
    const BlankVerdict verdict = statistics2(gray, job.nDpi, job.unRefSize);
    QM_LOG(METHOD_VALUES, "statistics: ISblank=%d\n", int(verdict));
    return verdict;
}
} // namespace

BlankVerdict small_size_count(const Job &job)
{
    const ConstPage page = WithinItsLines(job.page);
    const std::int64_t llMost = MostPixelsOnBlankPage(job.page, job.dUser);
    QM_LOG(METHOD_VALUES, "SmallSize: rthreshold=%ld\n", llMost);

    const PageBuffer tones = page.IsColor()              ? RGBToBitMatrix(page)
                             : page.format == Format::BW ? BWToBitMatrix(page)
                                                         : GrayToBitMatrix(page);
    if (!tones)
        return LogVerdict(job.scope, LOW_MEMORY);
    job.Dump("BPBWGray2", tones);

    const std::int64_t llPixels = tones.Extent();
    const std::int64_t llBright = std::count(tones.pPixels, tones.pPixels + llPixels, 1);
    QM_LOG(METHOD_VALUES, "count=%ld\n", llBright);
    // The rarer tone counts as print, whichever it is, so a dark page with few bright pixels is
    // blank too.
    if (std::min(llBright, llPixels - llBright) > llMost)
        return LogVerdict(job.scope, NOT_BLANK, "(Not blank Page)");
    return LogVerdict(job.scope, BLANK, "(Blank Page)");
}

BlankVerdict ref_size_route(const Job &job)
{
    QM_LOG(METHOD_VALUES, "Do transitionCount\n");
    if (IsSmall(job.page))
        return small_size_count(job);
    const BlankVerdict verdict = JudgeByCodeSize(job);
    // Neither NOT_BLANK nor a failure such as LOW_MEMORY may keep the page.
    if (verdict == BLANK)
        job.KeepBlankPage(job.scope.Place().szFunction);
    return LogVerdict(job.scope, verdict);
}
} // namespace blank
