// The first log lines of an engine's entry that is given a page.
#pragma once

#include "base/EngineLog.h"
#include "image/Page.h"

// The marker goes out at LOG_STEP, while the pointer and the values use the level the caller
// picks. The address of the pixels is only printed and no pixel is read, so a page without pixels
// can be logged too.
inline void LogEntryPage(std::uint32_t unLevelOfValues, const ConstPage &page, Resolution resolution,
                         const LogPlace &entry)
{
    QM_LOG_FROM(LOG_STEP, entry, "In\n");
    QM_LOG_FROM(unLevelOfValues, entry, "In: pSrc=%p\n", static_cast<const void *>(page.pPixels));
    LogValues(unLevelOfValues, entry, "In",
              {{"lBitsPerPixel", page.Bits()},
               {"lChannelSeq", LayoutOf(page.format).nSequence},
               {"lWidth", page.nWidth},
               {"lHeight", page.nHeight},
               {"lBytesPerLine", page.nBytesPerLine},
               {"lXResolution", resolution.nX},
               {"lYResolution", resolution.nY}});
}
