#include "platform/Process.h"

#include <cstdlib>
#include <dlfcn.h>

namespace platform
{
const void *LibraryBase()
{
    Dl_info info;
    return dladdr(reinterpret_cast<void *>(&LibraryBase), &info) ? info.dli_fbase : nullptr;
}

void SetEnvironmentValue(const char *szName, const char *szValue)
{
    setenv(szName, szValue, 1);
}
} // namespace platform
