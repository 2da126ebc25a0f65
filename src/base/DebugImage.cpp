/*
 * Writes images as TIFF files and other data byte for byte into the debug folder, if the debug
 * setting asks for it. A table of rows is first copied into one block and then takes the same way
 * as any other image. Callers are not told whether a dump was written.
 */
#include "base/DebugImage.h"

#include "base/Buffer.h"
#include "base/Log.h"
#include "base/Tiff.h"
#include "platform/Paths.h"

#include <cstdio>
#include <cstring>

namespace
{
// A Buffer, because that is freed even when the pixels turn out to end before their size says.
Buffer<char> DebugFile(const char *szName)
{
    const std::string path = platform::JoinPath(DebugPath(), szName);
    Buffer<char> text = MakeBuffer<char>(path.size() + 1);
    if (text)
        std::memcpy(text.get(), path.c_str(), path.size() + 1);
    return text;
}
} // namespace

void SaveDebugImage(std::uint16_t unLevel, const void *pPixels, std::int32_t nWidth, std::int32_t nHeight,
                    std::int32_t nBytesPerLine, std::uint32_t unKind, std::uint32_t unXRes, std::uint32_t unYRes,
                    const char *szName)
{
    // Read once, so that both tests below judge the same value even if the setting changes in
    // between.
    const std::uint32_t unDebug = DebugLevel;
    // The low 16 bits hold the level: at 2, dumps of level 0, 1 and 2 are written and one of level
    // 3 is not.
    if (!(unDebug & DEBUG_IMAGES) || (unDebug & 0xFFFF) < unLevel || !szName || !*szName)
        return;
    // 0 stands for a kind that cannot be written and ends the call.
    const std::int16_t nBits = unKind == BWIMAGE ? 1 : unKind == GRAYIMAGE ? 8 : unKind == COLORIMAGE ? 24 : 0;
    if (nBits == 0)
        return;
    if (const Buffer<char> path = DebugFile(szName))
        SaveTiffFile(pPixels, nWidth, nHeight, nBytesPerLine, nBits, nBits == 24 ? 3 : 1, unXRes, unYRes, path.get());
}

void SaveDebugImageRows(std::uint16_t, const std::uint8_t *const *ppRows, std::int32_t nWidth, std::int32_t nRows,
                        std::int32_t nBytesPerRow, std::uint32_t, std::uint32_t unXRes, std::uint32_t unYRes,
                        const char *szName)
{
    if (!(DebugLevel & DEBUG_IMAGES) || !ppRows)
        return;
    const Buffer<std::uint8_t> image = MakeRows<std::uint8_t>(nRows, nBytesPerRow);
    if (!image)
        return;
    // Each row must hold nBytesPerRow bytes; the rows themselves may lie anywhere in memory, which
    // is why they are gathered here.
    for (std::int32_t y = 0; y < nRows; ++y)
        std::memcpy(image.get() + std::size_t(y) * nBytesPerRow, ppRows[y], std::size_t(nBytesPerRow));
    // Level 0 passes the level test at every setting. A missing name is turned away only there,
    // after the copy.
    SaveDebugImage(0, image.get(), nWidth, nRows, nBytesPerRow, GRAYIMAGE, unXRes, unYRes, szName);
}

void SaveDebugData(std::uint32_t unLevel, const void *pData, std::uint32_t unBytes, const char *szName)
{
    const std::uint32_t unDebug = DebugLevel;
    if (!(unDebug & DEBUG_IMAGES) || (unDebug & DEBUG_LEVELS) < unLevel || !szName || !*szName || !pData || !unBytes)
        return;
    ReadEveryPage(pData, unBytes); // a buffer that is too short faults here, with no file open yet
    if (std::FILE *pFile = platform::OpenFile(platform::JoinPath(DebugPath(), szName), "wb")) {
        std::fwrite(pData, 1, unBytes, pFile);
        std::fclose(pFile);
    }
}
