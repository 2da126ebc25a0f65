// The outside library that reads the chip of a passport.
#pragma once

namespace mrz
{
// 0, ERR_LOADLIBRARY, or what the library has answered to its own start.
int StartChipReader();
void EndChipReader();
} // namespace mrz
