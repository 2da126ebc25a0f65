// Lays a line of equal character cells over the gaps of a zone.
#pragma once

#include "mrz/lines/MRDBands.h"
#include "mrz/network/MRDClassifier.h"

namespace mrz
{
constexpr int TEMPLATE_MARGIN = 10; // columns before the first cell and behind the last, which should be gaps

// A line of nCells characters that ends at column nLength.
struct MRDLineTemplate {
    int nCells = 0, nLength = 0;

    double Pitch() const { return (nLength - TEMPLATE_MARGIN) * (1.0 / nCells); }
    int Width() const { return nLength + TEMPLATE_MARGIN; }
    int Border(int i) const { return int(i * Pitch()) + TEMPLATE_MARGIN; } // left of cell i
    int Center(int i) const { return (Border(i) + Border(i + 1)) >> 1; }
    int GapPoints() const { return nCells + 1 + 2 * TEMPLATE_MARGIN; }
};

// The usual distance from one character to the next in these rows of the labels, or one more; 0 without characters.
int MRDEstimatePitch(const ConstPage &labels, const std::array<int, MOST_LINES> &rows);

// 0, ERR_LOWMEMORY, or ERR_NOTSUPPORT when no template fits and begins with a letter of its form.
int MRDTemplateMatch(const ConstPage &labels, const Strips &strips, const Bands &bands, const Classifier &classifier,
                     ZoneLayout &layout);
} // namespace mrz
