// Whole pages as document scanners deliver them, each with a difficulty of its own.
#pragma once

#include "support/Beds.h"

#include <string>

// Such as "torn-gray". Its first paper is the page.
Bed BedNamed(const std::string &name);

// The scan of that bed, with the record of a sheet-fed scanner.
DrawnPage ScanNamed(const std::string &name);
