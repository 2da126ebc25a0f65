// Whether a page is a side of the national identity card of mainland China.
#pragma once

#include "image/Page.h"

#include <cstdint>

// The page is gray or RGB and cropped to the card, which lies upright or upside down. 1 for its front or its rear, 0
// for anything else, or an ERR_ code. nDpi is for the debug images.
std::int32_t DetectChinaIDCardMain(const ConstPage &page, int nDpi);
