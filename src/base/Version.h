// The library's version, which is that of the project in CMakeLists.txt, and the name of the system it runs on.
#pragma once

#include <cstdint>

// Fills the buffer with zeros and writes the dotted version; returns its length. Only a buffer that is longer than the
// text ends it with a zero.
std::int32_t GetVersionString(std::int32_t nSize, char *szVersion);

// Whether the version is 1.2.66.0 or newer, from which on crop and merge work differently.
std::int32_t IsVersionAtLeast();

constexpr std::size_t OS_TEXT_SIZE = 256;
char *GetOSVersionText(char *szText); // null when the system does not say
