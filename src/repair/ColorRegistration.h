// Removing the colour fringes that print gets when the three colours of a scan are out of register.
#pragma once

#include "base/Outcome.h"
#include "image/Page.h"

// RGB, RGBX or XRGB. The result has the stride of the source and its padding too, that of the last line included.
Outcome DoColorRegistration(const ConstPage &src, Resolution resolution, std::uint8_t **pDes);
