// The connected regions of a byte map, a byte a pixel. Pixels of value 0 belong to regions, and touch also
// across a corner.
#pragma once

#include "image/Page.h"

#include <cstdint>

struct RegionRecord {
    std::int32_t label; // the region's number
    std::int32_t minX, minY, maxX, maxY;
    std::int32_t width, height;
    std::int32_t pixels;
    std::int32_t firstX, firstY; // the left-most pixel of the top row
};

struct RegionList {
    Buffer<RegionRecord> records; // 1 to count; record 0 is none
    std::uint32_t count = 0, capacity = 0;
    Buffer<std::uint32_t> labels; // for each pixel the number of its region, 0 for none
    std::int32_t width = 0, height = 0;
};

// Makes room for the regions of a map of that size. 0 or ERR_LOWMEMORY, with an empty list.
int RegionListInit(RegionList *pList, int nWidth, int nHeight);

// Numbers the regions in the order of their first pixels. Makes room where the list has too little. 0 or ERR_LOWMEMORY.
int RegionLabel(const ConstPage &map, RegionList *pList);

// Early release; the list also frees itself.
void RegionListFree(RegionList *pList);
