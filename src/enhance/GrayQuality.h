// Better tones for gray pages: white paper and black print for documents, the full range for photographs.
#pragma once

#include "image/Page.h"

struct DocumentTones {
    std::uint8_t byColorFilter = 0;     // of a colour page: 0 luminance, 1 red, 2 green, from 3 on blue
    std::uint8_t byBackgroundLevel = 0; // white at the latest; 0 stands for 230
    std::uint16_t unPercent = 0;        // pixels given up at each end, in 1/100 percent; 0 and from 10000 on: 1 percent
    bool bAutoContrast = false;         // the outermost peaks of the histogram become black and white instead
};

// In both, dst is gray and has the size of src. It may be a gray src itself, and does not overlap it otherwise.

// Of a gray or RGB page. 0, or the code of Color2Gray.
std::int32_t GrayDocument(const ConstPage &src, const Page &dst, const DocumentTones &tones);

// Of a gray page. 0, or ERR_LOWMEMORY with a copy of the page in dst.
std::int32_t PhotoGray(const ConstPage &src, const Page &dst);
