#include "platform/System.h"

#include "platform/FaultTrap.h"
#include "platform/Paths.h"

#include <link.h>
#include <new>
#include <poll.h>
#include <sys/utsname.h>
#include <unistd.h>

namespace platform
{
namespace
{
int AddModule(dl_phdr_info *pInfo, std::size_t, void *pModules)
try {
    auto &modules = *static_cast<std::vector<LoadedModule> *>(pModules);
    std::uint64_t unEnd = 0;
    for (int i = 0; i < pInfo->dlpi_phnum; ++i)
        if (pInfo->dlpi_phdr[i].p_type == PT_LOAD)
            unEnd = pInfo->dlpi_phdr[i].p_vaddr + pInfo->dlpi_phdr[i].p_memsz;
    const bool bNamed = pInfo->dlpi_name && *pInfo->dlpi_name;
    modules.push_back({reinterpret_cast<const void *>(pInfo->dlpi_addr), unEnd,
                       bNamed            ? pInfo->dlpi_name
                       : modules.empty() ? HostProgramPath()
                                         : std::string()});
    return 0;
} catch (const std::bad_alloc &) { // it must not pass through the loader, which holds its lock
    return 1;
}

std::string DistributionName()
{
    constexpr std::string_view KEY = "\nPRETTY_NAME=";
    const std::string release = '\n' + ReadFile("/etc/os-release", 4096).value_or("");
    const std::size_t nKey = release.rfind(KEY), nName = nKey + KEY.size();
    std::string name = nKey == std::string::npos ? "" : release.substr(nName, release.find('\n', nName) - nName);
    std::erase(name, '"');
    return name;
}
} // namespace

std::vector<LoadedModule> LoadedModules()
{
    std::vector<LoadedModule> modules;
    dl_iterate_phdr(AddModule, &modules);
    return modules;
}

std::string SystemName()
{
    utsname system;
    if (uname(&system) != 0)
        return {};
    const std::string distribution = DistributionName();
    return (distribution.empty() ? system.sysname : distribution) + " (build " + system.release + ")" +
           (sizeof(void *) == 8 ? ", 64-bit" : ", 32-bit");
}

void TellUser(const std::string &text)
{
    // Nobody may be reading: a full pipe would stop the process.
    const NoCancel noCancel;
    pollfd standardError = {STDERR_FILENO, POLLOUT, 0};
    if (poll(&standardError, 1, 0) != 1 || standardError.revents != POLLOUT)
        return;
    WriteQuietly(STDERR_FILENO, text + "\n");
}
} // namespace platform
