// A column of the page as dark and light runs, and the bars that they spell.
#pragma once

#include "image/Page.h"

#include <array>
#include <optional>

namespace pcr
{
constexpr int WORKING_DPI = 200;
constexpr int PROJECTION_LENGTH = 920; // 4.6 inches

// Lengths in rows of the working resolution, from the top down: positive for dark, negative for light, then zeros.
using RunList = std::array<int, PROJECTION_LENGTH>;

// From 0.6 inch above the column's first edge on, in black and white from the top. Nothing for a column without edge.
std::optional<RunList> pcrGetLineProjectData(const ConstPage &page, int x, int nYResolution, int nThreshold);

// The code of the first four bars that fit the family, whether it is a type or not; 0 for none.
int pcrCheckPatchCode(const RunList &runs);
int pcrCheckKodakPatchCode(const RunList &runs);
} // namespace pcr
