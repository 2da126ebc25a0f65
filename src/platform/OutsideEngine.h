// Optional libraries of other makers, such as a barcode engine, which are loaded where they are installed.
#pragma once

#include <string>

namespace platform
{
// No destructor: a module gives its engine back when it ends, and not whenever the process does.
class OutsideEngine
{
  public:
    // By the file name that its maker documents, whatever kind of library the file is. Load takes the library's own
    // folder, in which the name may lead into a subfolder; LoadFromAnywhere then also asks the system for it.
    bool Load(const std::string &name);
    bool LoadFromAnywhere(const std::string &name);
    void Unload();

    explicit operator bool() const { return m_pHandle != nullptr; }

    // False, and null, for a function that the engine does not have.
    template <class Function> bool Find(const char *szFunction, Function *&pfnFound) const
    {
        pfnFound = reinterpret_cast<Function *>(Address(szFunction));
        return pfnFound != nullptr;
    }

  private:
    bool Open(const std::string &path);
    void *Address(const char *szFunction) const;

    void *m_pHandle = nullptr;
};
} // namespace platform
