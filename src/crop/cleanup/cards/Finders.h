// The two finders behind QMLaminatorFixedSize, and what they share: samples of the page with their edges counted by
// column and by row. All lengths are in samples unless they are called inches.
#pragma once

#include "crop/cleanup/Cleanup.h"
#include "crop/samples/Samples.h"

#include <optional>

namespace crop
{
enum SampleAxis { AXIS_X, AXIS_Y };
template <class T> using PerSampleAxis = std::array<T, 2>;

struct FixedSize {
    PerSampleAxis<int> anSize;
    PerSampleAxis<int> anTolerance; // how far from the page's edge the document's may lie
};

// Whether the page is at least as wide as high, whatever its pixels are like.
constexpr bool IsLandscape(const ConstPage &page, Resolution resolution)
{
    return std::int64_t(page.nWidth) * resolution.nY >= std::int64_t(page.nHeight) * resolution.nX;
}

// The size to look for, its long side along the page's. Nothing for a given size of less than an inch.
std::optional<FixedSize> cdcGetLFSDocSize(const CardSearch &search, bool bLandscape);

// Whether a page of that extent can hold the document with no more than its tolerance and nSpare at each side. Without
// a tolerance every larger page passes, but no side is found on it.
bool FixedSizeFitsPage(const FixedSize &size, const SampleSize &page, int nSpare);

struct FinderEdges {
    int nMessage = MSG_SUCCESS;
    PageBuffer map = {};
};

// Edges are steps of nLumDiff, and on a colour page a chroma above nChrDiff.
FinderEdges FindPageEdges(const ConstPage &page, const Sampling &sampling, const SampleSize &size, int nLumDiff,
                          int nChrDiff);

// For each column (AXIS_X) or row, how many of its cells have the mark, or lie up to nReach along it from one.
void CountMarksOfLines(const ConstPage &map, SampleAxis axis, std::uint8_t byMark, int nReach, int *pnCounts);

struct SampleSpan {
    int nFirst = 0, nSize = 0;
};

using SampleRectangle = PerSampleAxis<SampleSpan>;

FoundCard NoCard(const ConstPage &page, int nMessage);
FoundCard CardInPixels(const SampleRectangle &rectangle, SampleScale scale);

FoundCard cdcTaiwanIDCard(const ConstPage &page, Resolution resolution, const CardSearch &search);
FoundCard cdcBoundaryRemoveFixedSize(const ConstPage &page, Resolution resolution, const CardSearch &search);
} // namespace crop
