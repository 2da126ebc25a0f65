// What the library says about the process and the machine it runs on.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace platform
{
struct LoadedModule {
    const void *pBase;
    std::uint64_t unSize;
    std::string path;
};

std::vector<LoadedModule> LoadedModules(); // in the order of loading, the host program first
std::string SystemName();                  // distribution, kernel and word size; empty when it cannot be found out
void TellUser(const std::string &text);    // a line on standard error: a message box would stop a server
} // namespace platform
