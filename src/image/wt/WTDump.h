// Images that a developer has the toolkit write while following an algorithm, into the debug folder and whatever the
// debug level says. What cannot be written is skipped.
#pragma once

#include "image/Page.h"

#include <cstdint>

// How a file is named.
constexpr std::uint32_t WT_NAMEONLY = 1;
constexpr std::uint32_t WT_NAMEMARKED = 2;  // with an underscore in front
constexpr std::uint32_t WT_NAMECOUNTED = 4; // with a counter of four digits and an underscore in front; 8 does the same

constexpr int WT_NAMESIZE = 256;

// The folder and the name, cut to fit WT_NAMESIZE characters. Another mode leaves the target as it is.
char *WTDebugFileName(char *szTarget, std::uint32_t unMode, std::uint32_t unCounter, const char *szName);
wchar_t *WTDebugFileNameW(wchar_t *szTarget, std::uint32_t unMode, std::uint32_t unCounter, const wchar_t *szName);

// Black and white, gray or RGB; other formats are not written.
void WTDumpImage(const ConstPage &page, int nResolution, std::uint32_t unMode, std::uint32_t unCounter,
                 const char *szName);
void WTDumpImageW(const ConstPage &page, int nResolution, std::uint32_t unMode, std::uint32_t unCounter,
                  const wchar_t *szName);

// A two-value image with the pixels of erased lines (64) in full white and everything else at half its value. *ppBuffer
// is made or resized for the copy, a block of pool 1 owned by the form-lines driver.
int WTDumpGrayMap(const ConstPage &map, std::uint8_t **ppBuffer, int nResolution, const char *szName);

// What the flags of a chart choose. 1 and 4 are for what runs across, 8 and 32 for what runs up.
constexpr std::uint32_t WT_CHARTFIXEDX = 1;   // 1001 columns; a grid line every 100; all indices
constexpr std::uint32_t WT_CHARTFITTEDX = 4;  // a column for each value; ten grid lines; all indices
constexpr std::uint32_t WT_CHARTFIXEDY = 8;   // 1001 rows; a grid line every 100; all values
constexpr std::uint32_t WT_CHARTFITTEDY = 32; // as high as the largest value; ten grid lines; all values

// The profile as a bar chart. A grid step of 0 draws no lines. WT_SWITCHEDOFF unless enabled, WT_BADVALUE for a chart
// or a range of values without extent.
int WTDumpProfileChartW(std::uint32_t unEnable, int nPool, std::uint32_t unWidth, std::uint32_t unHeight,
                        std::uint32_t unSizeFlags, std::uint32_t unXStep, std::uint32_t unYStep,
                        std::uint32_t unGridFlags, std::uint8_t byGrid, const std::int32_t *pProfile,
                        std::int32_t nCount, std::int32_t nFirst, std::int32_t nLast, std::uint32_t unIndexFlags,
                        std::int32_t nLow, std::int32_t nHigh, std::uint8_t byValueFlags, const wchar_t *szName);

// 1 when the last call, or the start of the library, is more than five seconds ago: a new page has begun.
int WTDebugIntervalElapsed();
