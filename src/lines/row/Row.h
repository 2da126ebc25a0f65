// A row of fields: up to three parallel lines in an object of less than 10 mm across, joined by the strokes between the
// fields or by writing. It is examined in a sheared copy in which the lines lie straight.
#pragma once

#include "lines/object/Object.h"

namespace lines
{
// From a place in the object's box into the sheared copy: first across the lines, then along them.
struct FLRShear {
    std::span<const int> shiftA; // for each position along the lines; empty for none
    std::span<const int> shiftB; // for each coordinate across them after the first shear; empty for none

    int Across(int iAlong, int iAcross) const { return iAcross + (shiftA.empty() ? 0 : shiftA[iAlong]); }
    int Along(int iAlong, int iSheared) const { return iAlong + (shiftB.empty() ? 0 : shiftB[iSheared]); }
};

// The pixels of an object after a shear. Only the box round them is stored, with a row for each coordinate across the
// lines, whichever way these run on the page.
class FLRProjectedImage
{
  public:
    // The object has at least one run.
    FLRProjectedImage(const FLRObject &object, const FLRShear &shear, Axis axis);

    FLRRange along, across; // the box

    // 1 for ink, from along.iStart on. Outside the box there is none.
    std::span<const std::uint8_t> Row(int iAcross) const;
    std::span<const std::uint8_t> Row(int iAcross, FLRRange positions) const
    {
        return Row(iAcross).subspan(positions.iStart - along.iStart, positions.Length());
    }

  private:
    List<std::uint8_t> m_pixels; // and an empty row behind them
};

struct FLRRow {
    Axis axis;
    FLRShear shear;
    FLRProjectedImage image;
    std::span<const FLRRange> lines; // the object's bands
    FLRRangeList gaps;
};

// Makes the row of an object that has one to three bands. Nothing when lying lines are all outside the box of its
// pixels.
std::optional<FLRRow> FLRListSegmentsAndGaps(const FLRObject &object, const FLRShear &shear, Axis axis);

// Whether the widest gap between two lines holds something else than straight strokes across it: in its second or its
// fourth fifth more than half of the positions have ink, or more than a quarter differ between the two.
bool FLRCompareGapSections(const FLRRow &row);

// Relabels the stretches of the row in which the lines are whole and the gaps empty. Those of lying lines are marked
// as lines if they are long enough. Those of upright ones become unvisited, for the page scan to find as objects of
// their own. The row has both shears.
void FLRMarkLineStretches(const FLRPage &page, FLRObject &object, const FLRRow &row);

// ---- Its steps ----

// The long stretches without ink on two rows beside the lines.
FLRRangeList FLRScanBetweenLines(const FLRPage &page, const FLRRow &row);

// Those of the candidates over which every line has ink in about half of its rows.
FLRRangeList FLRFilterCoveredRanges(const FLRRow &row, std::span<const FLRRange> candidates);

// What is left of the ranges without the positions at which a gap has ink.
FLRRangeList FLRClearRangesByGaps(const FLRRow &row, FLRRangeList ranges);

// The label for a stretch of line, which counts as long as it is with its close neighbours. KEPT_INK if that is too
// short.
std::uint8_t FLRLineMarkValue(const FLRPage &page, FLRRange stretch, std::span<const FLRRange> all, int iAngle,
                              Axis axis);

// A box on the page that holds all of the object's pixels in the stretch.
WTBox FLRMapRangeToPage(const FLRObject &object, const FLRRow &row, FLRRange stretch);
} // namespace lines
