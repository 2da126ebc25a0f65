// The sample of a photograph, a copy with a long side of 1000 to 3000 pixels, and what is measured on its pixels.
#pragma once

#include "image/Page.h"

#include <array>

namespace toning
{
// A large page is thinned out and smoothed a little, a small one has its pixels repeated. False without memory.
PageBuffer ReduceEnlarge(const ConstPage &page);

// Rows at the bottom that have one level throughout: what a scanner adds to a page that ends early.
int CountFillRows(const ConstPage &packed);

enum PhotoEdge { PHOTO_TOP, PHOTO_DOWN, PHOTO_LEFT, PHOTO_RIGHT };

// For each edge the lines of a band that is clearly darker or brighter than the page; 0 where there is none.
std::array<int, 4> CheckEdge(const ConstPage &sample);

// Pixels below level 50 within ten of the edges.
std::uint32_t CountDarkBorder(const ConstPage &sample);

// Whether the page holds print: many dark pixels in blocks of strong contrast, away from the top and the bottom.
bool CheckWord(const ConstPage &sample, int nFillRows, int nTopHighlight);

// White or black wedges that straightening has left in the corners: top left, top right, bottom left, bottom right.
struct CornerWedges {
    int nFound = 0; // a bit for each
    struct {
        int nRows, nColumns;
    } runs[4] = {};
};
CornerWedges CutCorner(const ConstPage &sample);
CornerWedges CutCornerBlack(const ConstPage &sample);
} // namespace toning
