// Connected objects of a byte map. Marking an object is what takes it out: a marked pixel is no longer what the next
// search looks for. Pixels that touch at a corner are connected.
#pragma once

#include "base/List.h"
#include "image/wt/WTImage.h"

#include <cstdint>

struct WTObjectBox : WTBox {
    std::int32_t iPixelNum;
    std::int32_t iWidth, iHeight;
};

// Pixels side by side in one row, both ends included.
struct WTRun {
    std::int32_t y, xFirst, xLast;
};

// Gives byMark to the object of equal pixels that (x, y) belongs to. The stacks are work storage, kept by the caller
// from one object to the next. WT_BADSEED when the pixel carries the mark already or lies outside the image. The
// object's runs are added to *pRuns, where given, in no particular order.
int WTExtractObject(int nPool, const WTImage *pImage, std::int32_t x, std::int32_t y, std::uint8_t byMark,
                    WTObjectBox *pBox, WTArray *pStackA, WTArray *pStackB, List<WTRun> *pRuns = nullptr);

// The same for the object of pixels that have a bit of byFindMask. Such a bit in bySetValue is refused.
int WTMarkConnectedPixels(int nPool, const WTImage *pImage, std::int32_t x, std::int32_t y, std::uint8_t byFindMask,
                          std::uint8_t bySetValue, WTObjectBox *pBox, WTArray *pStackA, WTArray *pStackB);

// The box round all pixels of the value inside the window. WT_NOTFOUND, and no result, when there is none.
int WTFindFirstPixel(const WTImage *pImage, const WTBox *pWindow, WTBox *pResult, std::uint8_t byValue);
