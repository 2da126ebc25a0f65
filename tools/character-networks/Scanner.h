// Prints lines of a zone and scans them at 200 dpi, with the flaws of real documents and real scanners.
#pragma once

#include "Dice.h"
#include "image/Page.h"
#include "Typeface.h"

struct Printed {
    std::vector<std::string> lines;
    double dLeft, dPitch; // of the first cell, and of all
    double dHeight;       // of the type, 1 for the standard's
    double dFirstBaseline, dLineDistance;
};

void ScanZone(const Printed &zone, const Typeface &typeface, Dice &dice, const Page &scan);
