// The direction in which the lines of a block run.
#pragma once

#include "analysis/orientation/Character.h"

namespace orientation
{
// NO_DIRECTION for fewer than three characters.
int AOPTextDirection(std::span<const AOCharacter> characters);
} // namespace orientation
