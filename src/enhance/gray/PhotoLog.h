// The photo steps write to the log in a form and with levels of their own.
#pragma once

#include "base/Log.h"

namespace toning
{
constexpr std::uint32_t LOG_PHOTO_CALL = 2, LOG_PHOTO_STEP = 3, LOG_PHOTO_INNER_STEP = 4, LOG_PHOTO_ARGUMENTS = 6;
constexpr std::uint32_t LOG_PHOTO_CASE = 8, LOG_PHOTO_VALUES = 9, LOG_PHOTO_SIZES = 10;

// Arrows lead into and out of a step, and the whole page.
inline constexpr LogWording PHOTO_STEP = {.szIn = "in\n", .szOut = "out\n", .szLeadIn = "->", .szLeadOut = "<-"};
inline constexpr LogWording PHOTO_CALL = {
    .szIn = "in \n", .szOut = "out(return value=0)\n", .szLeadIn = "=>", .szLeadOut = "<="};
} // namespace toning
