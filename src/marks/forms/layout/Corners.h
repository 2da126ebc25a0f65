// The marks that frame a form.
#pragma once

#include "image/Page.h"
#include "marks/forms/Common.h"

#include <array>
#include <optional>

namespace omr
{
// Corners are numbered by these bits: top left, top right, bottom left, bottom right.
constexpr int AT_RIGHT = 1, AT_BOTTOM = 2;
constexpr int NO_MARK = -1;

struct CornerMarks {
    int nCode;                  // OMRCORNERS_ALL and so on
    std::array<int, 4> anMarks; // places in the list, or NO_MARK
    ConstPage between;          // the gray page between their centres, and up to its edge where a side has none
};

// For each corner the nearest mark that lies less than nLimit from it both ways. The gray page is smaller than the
// marks' by the shift. Nothing when no two are along one edge, or those that are do not lie in line.
std::optional<CornerMarks> FindCornerMarks(std::span<const OMRMarkBox> marks, const ConstPage &gray, int nShift,
                                           int nLimit);
} // namespace omr
