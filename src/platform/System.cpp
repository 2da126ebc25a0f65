#include "platform/System.h"

#include "platform/Paths.h"

#include <cstring>
#include <link.h>
#include <poll.h>
#include <sys/utsname.h>
#include <unistd.h>

namespace platform
{
namespace
{
int AddModule(dl_phdr_info *pInfo, std::size_t, void *pModules)
{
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
}

std::string DistributionName()
{
    std::string name;
    if (std::FILE *pFile = OpenFile("/etc/os-release", "r")) {
        char szLine[256];
        while (std::fgets(szLine, sizeof szLine, pFile))
            if (std::strncmp(szLine, "PRETTY_NAME=", 12) == 0)
                name = szLine + 12;
        std::fclose(pFile);
    }
    std::erase_if(name, [](char c) { return c == '"' || c == '\n'; });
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
    // Nobody may be reading: a closed pipe would end the process, a full one would stop it.
    pollfd standardError = {STDERR_FILENO, POLLOUT, 0};
    if (poll(&standardError, 1, 0) != 1 || standardError.revents != POLLOUT)
        return;
    const std::string line = text + "\n";
    [[maybe_unused]] const ssize_t nWritten = write(STDERR_FILENO, line.data(), line.size());
}
} // namespace platform
