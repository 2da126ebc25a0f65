// Images and raw data that the modules save into the debug folder, to follow a problem case outside the library.
// Written only while DEBUG_IMAGES is on and the debug level reaches that of the dump; 0 is always reached. What cannot
// be written is skipped.
#pragma once

#include "image/Page.h"

#include <cstdint>

// Black and white, gray and RGB; other formats are not written.
void SaveDebugImage(std::uint16_t unLevel, const ConstPage &page, Resolution resolution, const char *szName);

// A gray image held as a table of rows, at any level.
void SaveDebugImageRows(const std::uint8_t *const *ppRows, int nWidth, int nRows, Resolution resolution,
                        const char *szName);

void SaveDebugData(std::uint32_t unLevel, const void *pData, std::uint32_t unBytes, const char *szName);

// One file that is written whatever DebugLevel says.
void ForceDebugImage(const ConstPage &page, Resolution resolution, const char *szName);
void ForceDebugData(const void *pData, std::uint32_t unBytes, const char *szName);

bool DeleteDebugFile(const char *szName);
