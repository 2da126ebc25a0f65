// The direction in which the lines of a block run.
#pragma once

#include "analysis/orientation/Character.h"

// NO_DIRECTION for fewer than three characters.
int AOPTextDirection(std::span<const AOCharacter> characters);
