// Lays the template of a scheme over the cells that were read across a sample.
#pragma once

#include "carrier/recognition/MarkSchemes.h"

#include <array>
#include <cstdint>
#include <optional>

namespace carrier
{
constexpr std::int8_t CELL_MARK = 1, CELL_BARE = -1, CELL_UNDECIDED = 0;

// So many undecided cells lie before the first of a row, and behind the last as many more as the template is long.
constexpr int CELLS_BEFORE = 12, CELLS_BEHIND = 16;

struct CellRows {
    std::array<std::int8_t *, 2> rows;
    int nCells;
};

struct Reading {
    int nShift; // in cells
    bool bMirrored;
};

// The best reading, if it is good enough for a sheet. Of equal ones the leftmost wins, and there the forward one.
std::optional<Reading> MatchMarks(const MarkScheme &scheme, const CellRows &cells, bool bMirroredToo);
} // namespace carrier
