// Whether a colour scan shows anything that needs colour.
#pragma once

#include "base/Log.h"
#include "base/Outcome.h"
#include "image/Record.h"

// Judges an RGB page by OutImage.ACThreshold and the bit AUTOCOLOR_BACKGROUND of OutImage.OutMode. The status is
// SS_COLORPAGE or SS_BWPAGE; NO_MEMORY is the only failure.
Outcome AutoColor(const ConstPage &rgb, const NIDATA &ni);

// The lines of the colour detection, and of the conversion that follows it, begin with the time.
constexpr LogForm AUTOCOLOR_LINE = {LOG_PLAIN, nullptr, LogHead::TICKS};
