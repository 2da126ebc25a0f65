// The library's own orientation engine.
#pragma once

#include "analysis/orientation/Orientation.h"

#include <optional>

namespace orientation
{
// The whole degrees by which the print is turned clockwise, or NO_ANGLE. Nothing when there is no memory.
std::optional<int> AOPProcess(const ConstPage &page, const OrientationRequest &request);
} // namespace orientation
