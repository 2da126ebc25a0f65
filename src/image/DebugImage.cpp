/*
 * Writes pages as TIFF files and raw bytes as they are, under names that DebugFile turns into
 * paths. The Save functions test DebugLevel and the name, then pass on to the Force functions,
 * which write without asking. A table of rows is first gathered into a page of its own and then
 * takes the same way as other images.
 */
#include "image/DebugImage.h"

#include "base/Buffer.h"
#include "base/Guard.h"
#include "base/Log.h"
#include "image/Tiff.h"
#include "platform/Paths.h"

#include <cstring>

namespace
{
// A Buffer, because that is freed even when the pixels turn out to end before their size says.
Buffer<char> PathOfImage(const char *szName)
{
    const std::string path = DebugFile(szName);
    Buffer<char> text = MakeBuffer<char>(path.size() + 1);
    if (text)
        std::memcpy(text.get(), path.c_str(), path.size() + 1);
    return text;
}
} // namespace

void ForceDebugImage(const ConstPage &page, Resolution resolution, const char *szName)
{
    if (const Buffer<char> path = PathOfImage(szName))
        SaveTiffFile(page, resolution, path.get());
}

void SaveDebugImage(std::uint16_t unLevel, const ConstPage &page, Resolution resolution, const char *szName)
{
    // Read once, so that the flag and the level are tested on the same value. With 2 in the low 16
    // bits, a dump of level 3 is left out and one of level 2 is written.
    const std::uint32_t unDebug = DebugLevel;
    if ((unDebug & DEBUG_IMAGES) && (unDebug & 0xFFFF) >= unLevel && szName && *szName)
        ForceDebugImage(page, resolution, szName);
}

void SaveDebugImageRows(const std::uint8_t *const *ppRows, int nWidth, int nRows, Resolution resolution,
                        const char *szName)
{
    // Tested here as well as in SaveDebugImage, to spare the allocation and the copying of rows
    // while images are off.
    if (!(DebugLevel & DEBUG_IMAGES) || !ppRows)
        return;
    const PageBuffer image = MakePage(nWidth, nRows);
    if (!image)
        return;
    for (int y = 0; y < nRows; ++y)
        std::memcpy(image.Row(y), ppRows[y], std::size_t(nWidth));
    // Level 0 passes the unsigned comparison whatever the low bits hold; the name is still tested
    // there.
    SaveDebugImage(0, image, resolution, szName);
}

void ForceDebugData(const void *pData, std::uint32_t unBytes, const char *szName)
{
    ReadEveryPage(pData, unBytes); // a buffer that is too short faults here, with no file open yet
    platform::WriteFile(DebugFile(szName), {static_cast<const char *>(pData), unBytes});
}

void SaveDebugData(std::uint32_t unLevel, const void *pData, std::uint32_t unBytes, const char *szName)
{
    const std::uint32_t unDebug = DebugLevel;
    if ((unDebug & DEBUG_IMAGES) && (unDebug & DEBUG_LEVELS) >= unLevel && szName && *szName && pData && unBytes)
        ForceDebugData(pData, unBytes, szName);
}

bool DeleteDebugFile(const char *szName)
{
    return platform::DeleteFile(DebugFile(szName));
}
