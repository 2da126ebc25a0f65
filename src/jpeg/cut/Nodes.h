// Storing a strip, already checked, behind the rows of a page.
#pragma once

#include "jpeg/CropInput.h"

namespace jpeg
{
constexpr int MOST_NODE_ROWS = 65408; // libjpeg reads no picture above 65500

// Each is false when there is no memory.
bool StoreRows(JpegCropRecord &record, const ConstPage &rows);
bool StoreStream(JpegCropRecord &record, JpegBytes stream, const JpegImageInfo &info);

void FreeNodes(LastingList<JpegCropImage> &nodes);
} // namespace jpeg
