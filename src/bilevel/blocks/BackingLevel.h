// The level of the backing that a scan shows above and below the paper.
#pragma once

#include "bilevel/blocks/PaperArea.h"

namespace bilevel
{
// Looks at the first and the last row of the samples, nWidth by nHeight of them. Writes the band of the backing into
// the context and its level into the record's BackgroundColor, which holds the caller's guess: 0 for none, 16 to 255.
void DetectBackgroundColor(ThresholdContext &context, const std::uint8_t *pSrc, const std::uint8_t *pSamples,
                           NIDATA *pNi, std::int32_t nWidth, std::int32_t nHeight, std::int32_t nMargin);
} // namespace bilevel
