// Setting the two pages of an open book straight and side by side. No request does this yet: BookScanCorrection leaves
// the geometry alone. Page 0 is the left or the upper one.
#pragma once

#include "repair/books/Steps.h"

#include <array>

namespace books
{
// Where the nodes of a mesh over the flat page lie in the scan.
struct BSCPageGrid {
    static constexpr int CELLS = 16;

    SCPoint aNodes[CELLS + 1][CELLS + 1]; // by column, then by row
    int nWidth, nHeight;                  // of the flat page
};

using PageAngles = std::array<int, 2>; // degrees, -45 to 44
using PageGrids = std::array<BSCPageGrid, 2>;

// The outer contours are those of the print, in an image of the mask's size. Nothing without memory.
std::optional<PageAngles> BSCPageAngles(int nWidth, int nHeight, const BSCBindingLine &line,
                                        const SCContourContext &contours);
// From the outer edge of each page's print up to the binding. A page without print reaches to the image's edge.
PageGrids BSCBuildPageGrids(const ConstPage &sideMask, const SCContourContext &contours, const BSCBindingLine &line,
                            const PageAngles &angles);

// What no page covers is black, and so is all of a colour result from a gray source. False without memory.
PageBuffer BSCFlattenTwoPages(const ConstPage &src, bool bVertical, const PageGrids &grids, Format desFormat);
// The destination has the size of the flat page.
void BSCMeshWarpPage(const ConstPage &src, const BSCPageGrid &grid, const Page &dst);
} // namespace books
