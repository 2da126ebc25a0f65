// The sheets that carry two rows of marks on a grid of eighths of an inch: types 1, 2, 5 and 6. The places are those of
// the print.
#pragma once

#include <span>
#include <string_view>

namespace carrier
{
constexpr int ROW_A = 0, ROW_B = 1;

// A mark that must be there. It may be off by one cell.
struct KeyCell {
    int nRow, nCell, nWeight;
};

struct MarkRow {
    double dDepth;          // inches below the top edge
    std::string_view cells; // '#' a mark, '.' none, '?' either
};

struct MarkScheme {
    MarkRow rows[2];
    std::span<const KeyCell> keys;
    double dLineLength;     // inches of edge points that make the line below the pattern
    double dReferenceDepth; // where the band is bare
    int nMarkContrast;      // levels by which a mark stands out from it
    int nMostMarks, nMostChanges;
    int nKeysForBetter, nKeysForNear; // a reading needs a higher key bonus than this, if its score is better or near
    int nNearScore;
    int nFoundScore;
    double dRightEnd;             // inches from the last cell to the sheet's edge
    double dCutOff = 0;           // inches that the sheet lacks at its first cell
    bool bRefinesEnd = true;      // its last cells are a block that ends at the sheet's edge
    bool bInvertsForward = false; // it is printed the other way round
    bool bSmallSheet = false;     // its band may be light, and either side may show it first

    int Cells() const { return int(rows[ROW_A].cells.size()); }
};

inline constexpr KeyCell KEYS_1_AND_2[] = {{ROW_A, 6, 2},  {ROW_A, 29, 2}, {ROW_A, 52, 2}, {ROW_A, 63, 2},
                                           {ROW_A, 64, 2}, {ROW_A, 65, 1}, {ROW_A, 66, 1}, {ROW_A, 67, 1}};
inline constexpr KeyCell KEYS_5[] = {{ROW_A, 6, 2},  {ROW_A, 28, 2}, {ROW_A, 50, 2}, {ROW_B, 14, 2},
                                     {ROW_B, 17, 1}, {ROW_B, 18, 1}, {ROW_B, 19, 1}};
inline constexpr KeyCell KEYS_6[] = {{ROW_A, 5, 2}, {ROW_A, 17, 2}, {ROW_A, 20, 1}, {ROW_A, 21, 1}, {ROW_A, 22, 2}};

inline constexpr MarkScheme SCHEME_1 = {
    .rows = {{0.345, "......#......................#......................#........??#####"},
             {0.690, "............................................................?#??...."}},
    .keys = KEYS_1_AND_2,
    .dLineLength = 2,
    .dReferenceDepth = 0.61,
    .nMarkContrast = 28,
    .nMostMarks = 27,
    .nMostChanges = 15,
    .nKeysForBetter = 7,
    .nKeysForNear = 9,
    .nNearScore = 7,
    .nFoundScore = 101,
    .dRightEnd = 0.093,
};

// The same print on a narrower sheet.
inline constexpr MarkScheme SCHEME_2 = [] {
    MarkScheme scheme = SCHEME_1;
    scheme.rows[ROW_A].cells = "?.....#......................#......................#........??#####";
    scheme.rows[ROW_B].cells = "?...........................................................?#??....";
    scheme.nFoundScore = 99;
    scheme.dCutOff = 0.197;
    return scheme;
}();

inline constexpr MarkScheme SCHEME_5 = {
    .rows = {{0.236, "?.?...#...?....?............#.....................#..............?.?"},
             {0.472, "?.....?.....?##.?###.........................................?.....?"}},
    .keys = KEYS_5,
    .dLineLength = 2,
    .dReferenceDepth = 0.392,
    .nMarkContrast = 24,
    .nMostMarks = 27,
    .nMostChanges = 15,
    .nKeysForBetter = 9,
    .nKeysForNear = 11,
    .nNearScore = 7,
    .nFoundScore = 100,
    .dRightEnd = 0.093,
    .bRefinesEnd = false,
    .bInvertsForward = true,
};

inline constexpr MarkScheme SCHEME_6 = {
    .rows = {{0.335, ".....#.........?###?###?"}, //
             {0.551, "...............?#######?"}},
    .keys = KEYS_6,
    .dLineLength = 1.4565,
    .dReferenceDepth = 0.471,
    .nMarkContrast = 28,
    .nMostMarks = 28,
    .nMostChanges = 12,
    .nKeysForBetter = 7,
    .nKeysForNear = 9,
    .nNearScore = 2,
    .nFoundScore = 34,
    .dRightEnd = -0.087,
    .bSmallSheet = true,
};
} // namespace carrier
