// Finds the rectangle of a page that has content, from strips that are seen once each.
#pragma once

#include "base/List.h"
#include "image/Page.h"

namespace jpeg
{
struct Span {
    int nPos1 = 0, nPos2 = 0; // the second is exclusive

    bool operator==(const Span &) const = default;
};

struct Profiles {
    static constexpr int NO_REFERENCE = -1;

    Resolution resolution;
    int nHalfWindow = 0;
    List<std::int32_t> columns, rows; // the content pixels of each
    List<std::int16_t> reference;     // the backing's luminance in each column
};

struct OutputRange {
    Span across, down;
};

// These two give a message. The strips are gray or colour, as wide as the page, and come in order from row 0.
int PrepareProfiles(Profiles &profiles, int nWidth, int nHeight, Resolution resolution);
int jpgPositionHistogram(const ConstPage &strip, int nPosY, Profiles &profiles);

// From the first to the last place where the sum over the window reaches the threshold. The whole profile where there
// is none, or the span is too short.
Span jpgGetPosition(std::span<const std::int32_t> profile, int nHalfWindow, int nThreshold, int nLeastSpan);

OutputRange RangeOf(const Profiles &profiles);
} // namespace jpeg
