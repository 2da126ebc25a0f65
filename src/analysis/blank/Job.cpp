/*
 * Leaves the traces of a judgement: the closing log line and, depending on DebugLevel, images
 * named after the page number. Dump needs the DEBUG_IMAGES bit, while KeepBlankPage works at any
 * level but 0. The verdict passes through LogVerdict unchanged.
 */
#include "analysis/blank/Job.h"

#include "analysis/blank/Converters.h"
#include "image/DebugImage.h"

#include <cstdio>

namespace blank
{
int SampleByte(const ConstPage &page)
{
    // Offset 128 is the 129th byte, hence the strict comparison.
    return WithinItsLines(page).Extent() > 128 ? page.pPixels[128] : 0;
}

BlankVerdict LogVerdict(LogScope &scope, BlankVerdict verdict, const char *szHow)
{
    scope.OutAs("out%s\n", verdict == LOW_MEMORY ? "(OutofMemory)" : verdict == BAD_MODE ? "(Mode Err)" : szHow);
    return verdict;
}

void Job::Dump(const char *szStep, const ConstPage &image) const
{
    if (!(DebugLevel & DEBUG_IMAGES))
        return;
    char szName[64];
    std::snprintf(szName, sizeof szName, "%s_%u.tif", szStep, unPageNumber);
    SaveDebugImage(0, image, {nDpi, nDpi}, szName);
}

void Job::KeepBlankPage(const char *szLoggedAs) const
{
    if (DebugLevel == 0)
        return;
    char szName[64];
    std::snprintf(szName, sizeof szName, "BPInput_blank_%u.tif", unPageNumber);
    // A 32-bit page is saved from a packed copy without its pad bytes.
    if (page.Bits() != 32)
        SaveDebugImage(0, page, {nDpi, nDpi}, szName);
    else if (const PackedPage rgb = PackedWithoutPad(page))
        SaveDebugImage(0, rgb, {nDpi, nDpi}, szName);
    QM_LOG_AS(0, szLoggedAs, "out %s \n", szName);
}
} // namespace blank
