// Where the thumbnail has edges.
#pragma once

#include <cstdint>

namespace bilevel
{
constexpr std::uint8_t WEAK_EDGE = 1;
constexpr std::uint8_t STRONG_EDGE = 2; // alone or together with the weak one

// The edge map is read by whole words, so there are zeros round it: this many before the first row, a row and as many
// behind the last.
constexpr int EDGE_PADDING = 8;

// Marks the darker side of every step of nSensitivity or more in pEdgeMap, which has a byte for each pixel of the
// thumbnail, and writes the zeros round them. Above a sensitivity of 127 the marks mean nothing, and nobody looks at
// them. Returns the edge parameter: 30 where strong edges are less than half as many as weak ones, 40 where they are
// fewer, else 1.
int MarkEdges(std::uint8_t *pEdgeMap, const std::uint8_t *pThumbnail, int nThumbWidth, int nThumbHeight,
              int nSensitivity);
} // namespace bilevel
