// The steps of the threshold write "in" and "out" into the log in small letters, some with a dash in front.
#pragma once

#include "base/Log.h"

namespace bilevel
{
inline constexpr LogWording STEP = {.szIn = "in\n", .szOut = "out\n", .szResult = "out: "};
inline constexpr LogWording DASHED_STEP = {.szIn = "- in\n", .szOut = "- out\n"};
} // namespace bilevel
