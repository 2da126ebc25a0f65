// Calls into the shared library that are noted by name, and the work that is done with them.
#pragma once

#include "host/Library.h"
#include "support/Pages.h"

// A copy of the library in a folder of its own, which is the current one meanwhile. The character networks and the
// stand-in for the barcode engine lie beside it.
class Installation
{
  public:
    Installation();
    ~Installation();

    template <class Function> static Function Export(const char *szName)
    {
        s_pCurrent->used.insert(szName);
        return s_pCurrent->m_library.Get<Function>(szName);
    }

    std::set<std::string> used;

  private:
    static inline Installation *s_pCurrent = nullptr;
    const std::filesystem::path m_folderBefore = std::filesystem::current_path(), m_folder;
    const Library m_library;
};
#define QM(name) Installation::Export<decltype(&name)>(#name)

// The packed page that a call has made, in the format of the record's OutMode.
DrawnPage PageAt(const std::uint8_t *pDes, const NIDATA &ni);

// What an export with the usual five arguments makes of a page: in a new block, and in memory of the caller.
template <class Function, class Fourth = std::nullptr_t>
DrawnPage Made(Function pfnExport, DrawnPage page, Fourth fourth = nullptr)
{
    Result result;
    EXPECT_EQ(Call(pfnExport, page.data(), &result.pDes, &page.ni, fourth).lResult, 0);
    return PageAt(result.pDes, page.ni);
}

template <class Function, class Fourth = std::nullptr_t>
DrawnPage Filled(Function pfnExport, DrawnPage page, Fourth fourth = nullptr)
{
    DrawnPage result(page.Width(), page.Height(), FormatOfMode(page.ni.OutImage.OutMode), 77);
    std::uint8_t *pDes = result.data();
    EXPECT_EQ(Call(pfnExport, page.data(), &pDes, &page.ni, fourth).lResult, 0);
    return result;
}

// What it finds on a page.
template <class Function> std::int32_t StatusOf(Function pfnExport, DrawnPage page)
{
    const Outcome outcome = Call(pfnExport, page.data(), nullptr, &page.ni);
    EXPECT_EQ(outcome.lResult, 0);
    return outcome.lStatus;
}

// Both expect a started library, and leave it so.
void WorkWithCrops();
void WorkWithPages();
