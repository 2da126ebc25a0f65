// The two methods behind the document-type detectors, and their steps.
#pragma once

#include "analysis/kind/DocumentType.h"
#include "base/Log.h"
#include "color/ColorDetection.h"

#include <array>

namespace pagekind
{
// ---- By the main colours ----

// The resolution at which the page would be about as large as a letter, so that the colour detection, which measures
// in inches, treats all pages alike.
Resolution NominalResolution(const ConstPage &page, Resolution resolution);

// A small document needs fewer colours and less of them to be a photo.
DocType TypeOfColors(const BGPColors &colors, bool bSmall);

// The log lines go by the name of the entry.
TypeVerdict TypeByColors(const ConstPage &page, Resolution resolution, const LogPlace &entry);

// ---- By the margin ----

using GrayHistogram = std::array<std::int32_t, 256>;

// Whether the commonest tone of a margin is dark, or less than about two thirds of the margin have it.
bool dtCheckPhoto(const GrayHistogram &margin, int nPhotoThreshold);

DocType TypeByMargin(const ConstPage &page, Resolution resolution, int nPhotoThreshold, const LogPlace &entry);
} // namespace pagekind
