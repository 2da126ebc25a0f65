// The process that the library has been loaded into.
#pragma once

namespace platform
{
const void *LibraryBase(); // where the library lies in memory

// Only writes when the value is another: a host's threads may be reading the environment.
void SetEnvironment(const char *szName, const char *szValue);
} // namespace platform
