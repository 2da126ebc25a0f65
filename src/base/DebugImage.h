// Images and raw data that the modules save into the debug folder, to follow a problem case outside the library.
// Written only while DEBUG_IMAGES is on and the debug level reaches that of the dump; 0 is always reached. What cannot
// be written is skipped.
#pragma once

#include <cstdint>

// unKind as NIINIMAGE.ScanMode: BWIMAGE, GRAYIMAGE or COLORIMAGE; others are not written.
void SaveDebugImage(std::uint16_t unLevel, const void *pPixels, std::int32_t nWidth, std::int32_t nHeight,
                    std::int32_t nBytesPerLine, std::uint32_t unKind, std::uint32_t unXRes, std::uint32_t unYRes,
                    const char *szName);

// A gray image held as a table of rows, at any level.
void SaveDebugImageRows(std::uint16_t unReserved1, const std::uint8_t *const *ppRows, std::int32_t nWidth,
                        std::int32_t nRows, std::int32_t nBytesPerRow, std::uint32_t unReserved2, std::uint32_t unXRes,
                        std::uint32_t unYRes, const char *szName);

void SaveDebugData(std::uint32_t unLevel, const void *pData, std::uint32_t unBytes, const char *szName);
