// The shapes of holes: where one fits the edge mask best, and whether its inside looks like the backing.
#pragma once

#include "repair/holes/Discs.h"

namespace holes
{
struct Weights {
    int nOutline = WHOLE, nInside = WHOLE;

    // Edges on the outline speak for a hole, edges inside it against.
    int Score(const Tally &outline, const Tally &inside) const
    {
        return outline.nEdges * nOutline / outline.nPixels - inside.nEdges * nInside / inside.nPixels;
    }
};

// The best of its kind round a box of at most 130 pixels a side; NO_SCORE where none fits.
PHRHoleBox PHRFindCircle(const EdgeCounts &edges, const Box &around, int nSmallest, const Weights &weights);
PHRDoubleHoleBox PHRFindDoublePunch(const EdgeCounts &edges, const Box &around, const Weights &weights);
PHRHoleBox PHRFindEllipse(const EdgeCounts &edges, const Box &around, const Weights &weights); // a slot with round ends
PHRHoleBox PHRFindSquare(const EdgeCounts &edges, const Box &around, const Weights &weights);  // or a rectangle

bool PHRCheckSquareInterior(const PHRInfo &info, const Box &box);
bool PHRCheckCircleInterior(const PHRInfo &info, const Box &box);
bool PHRCheckEllipseInterior(const PHRInfo &info, const Box &box);
bool PHRCheckDoubleInterior(const PHRInfo &info, const Box &first, const Box &second);
// The colours alone, of the whole box. With a score of 0 a single pixel of backing will do.
bool PHRCheckColorBackground(const PHRInfo &info, const Box &box, int nScore);

// Two half discs and the rectangle between them.
struct Slot {
    Box box;

    bool Lies() const { return box.Width() >= box.Height(); }
    int Diameter() const { return std::min(box.Width(), box.Height()); }
    Half FirstHalf() const { return Lies() ? Half::LEFT : Half::TOP; }
    Half LastHalf() const { return Lies() ? Half::RIGHT : Half::BOTTOM; }
    Disc FirstCap() const { return {box.left, box.top, Diameter()}; }
    Disc LastCap() const { return {box.right - Diameter() + 1, box.bottom - Diameter() + 1, Diameter()}; }
    // The straight part, without so many pixels along both of its sides.
    Box Straight(int nRim) const
    {
        const Box upright = box.TransposedIf(Lies());
        const int nCap = (Diameter() + 1) >> 1;
        return Box{upright.left + nRim, upright.top + nCap, upright.right - nRim, upright.bottom - nCap}.TransposedIf(
            Lies());
    }
};
} // namespace holes
