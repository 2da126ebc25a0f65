#include "platform/Process.h"

#include <cstdlib>
#include <cstring>
#include <dlfcn.h>

namespace platform
{
const void *LibraryBase()
{
    Dl_info info;
    return dladdr(reinterpret_cast<void *>(&LibraryBase), &info) ? info.dli_fbase : nullptr;
}

void SetEnvironment(const char *szName, const char *szValue)
{
    const char *szOld = std::getenv(szName);
    if (!szOld || std::strcmp(szOld, szValue) != 0)
        setenv(szName, szValue, 1);
}
} // namespace platform
