#include "platform/OutsideEngine.h"

#include "platform/Paths.h"

#include <dlfcn.h>
#include <utility>

namespace platform
{
bool OutsideEngine::Open(const std::string &path)
{
    Unload();
    m_pHandle = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL); // a missing function shows now, not in a page
    return m_pHandle != nullptr;
}

bool OutsideEngine::Load(const std::string &name)
{
    const std::string folder = LibraryFolder();
    return !folder.empty() && Open(JoinPath(folder, name));
}

bool OutsideEngine::LoadFromAnywhere(const std::string &name)
{
    // With a folder in it the system would take the name from the current one, where anybody may have put a file.
    return Load(name) || Open(name.substr(name.find_last_of("/\\") + 1));
}

void OutsideEngine::Unload()
{
    if (m_pHandle)
        dlclose(std::exchange(m_pHandle, nullptr));
}

void *OutsideEngine::Address(const char *szFunction) const
{
    return m_pHandle ? dlsym(m_pHandle, szFunction) : nullptr;
}
} // namespace platform
