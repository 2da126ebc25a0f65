// The process that the library has been loaded into.
#pragma once

namespace platform
{
const void *LibraryBase(); // where the library lies in memory

// This can end a host that reads its environment on another thread: only where the user has asked for it.
void SetEnvironmentValue(const char *szName, const char *szValue);
} // namespace platform
