// The resolution that a page deserves: long pages have large print and do with less than cards and slips.
#pragma once

#include "base/Outcome.h"
#include "image/Record.h"

constexpr int AUTORESOLUTION_SCAN_DPI = 300;

// Brings a page that was scanned at that resolution to the one chosen, in the format of OutImage.OutMode, and describes
// the result in the record. The status is the resolution, also beside a failure.
Outcome DoAutoResolution(const ConstPage &src, std::uint8_t **pDes, NIDATA &ni);
