// The process that the library has been loaded into.
#pragma once

namespace platform
{
const void *LibraryBase(); // where the library lies in memory
} // namespace platform
