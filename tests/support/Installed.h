// Outside engines for the time of a test.
#pragma once

#include "platform/Paths.h"

#include <filesystem>

// A stand-in under the name of an engine. Both lie in the library's folder, which is that of the test program.
class Installed
{
  public:
    Installed(const std::string &standIn, const std::string &name) : m_path(platform::LibraryFolder() + name)
    {
        std::filesystem::copy_file(platform::LibraryFolder() + standIn + ".so", m_path,
                                   std::filesystem::copy_options::overwrite_existing);
    }
    Installed(const Installed &) = delete;
    ~Installed() { std::filesystem::remove(m_path); }

  private:
    std::string m_path;
};
