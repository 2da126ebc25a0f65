// Lifting the shadow that the binding throws on the scan of an open book.
#pragma once

#include "image/Page.h"

// The result is packed and has the size of the source; a page without a binding line is copied. 0, ERR_LOWMEMORY, or
// ERR_BADVALUE for a format that is neither gray nor colour, and for colour from gray.
int BSCMain(const ConstPage &src, Format desFormat, int nResolution, std::uint8_t **pDes);
