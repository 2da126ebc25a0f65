#include "host/Exports.h"

#include <algorithm>
#include <stdexcept>

namespace fs = std::filesystem;

namespace
{
// Not among the temporary files: some systems load no code from there.
fs::path Install()
{
    const fs::path library = LIBRARY_FILE, engine = BARCODE_ENGINE_FILE, folder = engine.parent_path() / "host-folder";
    fs::remove_all(folder);
    fs::create_directory(folder);
    fs::copy_file(library, folder / "libQuillmarch.so");
    fs::copy_file(library.parent_path() / "MRDAllDatabase", folder / "MRDAllDatabase");
    fs::copy_file(engine, folder / "DynamicBarcode.dll");
    return folder;
}
} // namespace

Installation::Installation() : m_folder(Install()), m_library((m_folder / "libQuillmarch.so").c_str())
{
    s_pCurrent = this;
    fs::current_path(m_folder);
}

Installation::~Installation()
{
    s_pCurrent = nullptr;
    fs::current_path(m_folderBefore);
    fs::remove_all(m_folder);
}

DrawnPage PageAt(const std::uint8_t *pDes, const NIDATA &ni)
{
    if (!pDes)
        throw std::runtime_error("the call has made no page");
    const NIOUTIMAGE &out = ni.OutImage;
    return DrawnPage(PackedView(pDes, int(out.ImageWidth), int(out.ImageHeight), FormatOfMode(out.OutMode & 0x7F)),
                     ni.InImage.XRes);
}

// No code of the library is linked into this program, so it brings the exports that the drawn pages of tests/support
// call. They are passed on.

int32_t FreeMemory(void *pBlock)
{
    return QM(FreeMemory)(pBlock);
}

int32_t MachineReadableDetection(const uint8_t *pSrc, MRDResultRecord *pDes, NIDATA *pNi, void *, int32_t *pStatus)
{
    return QM(MachineReadableDetection)(pSrc, pDes, pNi, nullptr, pStatus);
}

int32_t MachineReadableDetectionFreeMemory(MRDResultRecord *pDes)
{
    return QM(MachineReadableDetectionFreeMemory)(pDes);
}
