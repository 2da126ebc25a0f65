// Judging a page by how much there is on it, wherever that stands.
#pragma once

#include "analysis/blank/Job.h"

namespace blank
{
// Too small for anything but counting its pixels.
inline bool IsSmall(const ConstPage &page)
{
    return page.nWidth < 200 || page.nHeight < 100;
}

// What both methods do for a caller who gives a reference size: one of the two below.
BlankVerdict ref_size_route(const Job &job);

// Blank when the rarer of two tones covers no more than 2 x dUser percent of the page.
BlankVerdict small_size_count(const Job &job);

// Blank when the page, black and white or gray, makes a Group 4 file of less than unRefSize bytes.
BlankVerdict statistics2(const ConstPage &page, int nDpi, std::uint32_t unRefSize);

// The levels below this one are black in that file.
int BinaryThreshold(const ConstPage &gray);
} // namespace blank
