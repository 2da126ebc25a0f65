// The shared library, loaded while the program runs, and what its header declares.
#pragma once

#include "Quillmarch.h"
#include "support/Files.h"

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <set>

class Library
{
  public:
    explicit Library(const char *szFile = LIBRARY_FILE) : m_pLibrary(dlopen(szFile, RTLD_NOW | RTLD_LOCAL))
    {
        EXPECT_NE(m_pLibrary, nullptr) << dlerror();
    }
    Library(const Library &) = delete;
    ~Library() { dlclose(m_pLibrary); }

    template <class Function> Function Get(const char *szName) const
    {
        const auto pfn = reinterpret_cast<Function>(dlsym(m_pLibrary, szName));
        EXPECT_NE(pfn, nullptr) << szName;
        return pfn;
    }
    static bool IsLoaded()
    {
        void *pLibrary = dlopen(LIBRARY_FILE, RTLD_NOW | RTLD_NOLOAD);
        if (pLibrary)
            dlclose(pLibrary);
        return pLibrary != nullptr;
    }

  private:
    void *m_pLibrary;
};
// By type alone: the function itself is only in the library, and the linker must not look for it.
#define FUNCTION(library, name) (library).Get<decltype(&name)>(#name)

// The first group of every match of a regular expression.
std::set<std::string> NamesIn(const std::string &text, const char *szPattern);

std::set<std::string> DeclaredExports();
