// The settings of m2sMergeTwoSides, which are its own.
#pragma once

namespace carrier
{
// The next sheet reads them again, as the first of a process does. No reset does this.
void ForgetMergeSettings();
} // namespace carrier
