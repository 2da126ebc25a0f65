#include "platform/Process.h"

#include <dlfcn.h>

namespace platform
{
const void *LibraryBase()
{
    Dl_info info;
    return dladdr(reinterpret_cast<void *>(&LibraryBase), &info) ? info.dli_fbase : nullptr;
}
} // namespace platform
