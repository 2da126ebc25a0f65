// The crash log: one file for each run of the host program, in the user's temporary folder.
#pragma once

#include "platform/FaultTrap.h"

#include <cstdint>
#include <string>

// Settles the file's name while the library is being loaded, so that all faults of one run meet in one file.
const char *CrashLogPath();

// Writes the report of a fault. Always 1: the fault is dealt with.
std::int32_t LogException(const platform::Fault &fault);

// Adds a text as it is. unSize is the size of its buffer; when the text with its zero is longer, that length is
// returned and nothing written, else 0.
std::uint32_t AppendCrashLog(const char *szText, std::uint32_t unSize);
