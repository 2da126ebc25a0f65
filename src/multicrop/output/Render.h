// Copies out of a gray or RGB scan into a page of the same format. A gray page is filled with the red of a colour.
#pragma once

#include "image/Rgb.h"
#include "multicrop/Geometry.h"

namespace multicrop
{
void FillPage(const Page &page, Rgb fill);

// The page shows the straightened frame of a document with this skew, from the origin on; beyond the scan, the fill.
void MCDDeskew(const ConstPage &scan, Resolution resolution, double theta, Point origin, Rgb fill, const Page &page);
void MCDDeskewOnly(const ConstPage &scan, Resolution resolution, double theta, Point origin, Rgb fill,
                   const Page &page); // for a whole scan

// The page shows the scan from the origin on, and lies within it.
void MCDCropOnly(const ConstPage &scan, Point origin, const Page &page);

// The page has the size of the scan, and gets the pixels that the range covers, each in its own place.
void MCDChangeBackground(const ConstPage &scan, Resolution resolution, double theta, const Box &range,
                         const Page &page);
} // namespace multicrop
