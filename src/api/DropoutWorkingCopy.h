// Above 300 dpi the colour dropout works on a copy at 300 dpi, and its result is scaled back to the size of the scan.
#pragma once

#include "base/Outcome.h"
#include "image/Page.h"

class DropoutWorkingCopy
{
  public:
    static bool IsNeeded(const NIDATA &ni);
    static void WriteFinalSize(NIDATA &callers); // that of the source

    // Scales the colour page down.
    Outcome Make(const ConstPage &src, const NIDATA &callers);

    // For the dropout: an RGB page, its record, and room for the kind of result that it asks for.
    PageBuffer page;
    NIDATA ni = {};
    PageBuffer result;

    // Into *pDes by the rule of Destination; for black and white that must be the caller's memory.
    Outcome ScaleBack(const ConstPage &src, std::uint8_t **pDes, const NIDATA &callers) const;
};
