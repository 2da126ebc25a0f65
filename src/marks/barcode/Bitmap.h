// A page as the barcode engines take it: a device-independent bitmap in one block.
#pragma once

#include "image/Page.h"

namespace barcode
{
struct Bitmap {
    Buffer<std::uint8_t> bytes; // empty when there is no memory
    std::uint32_t unSize = 0;
};

Bitmap MakeBitmap(const ConstPage &page, Resolution resolution);
} // namespace barcode
