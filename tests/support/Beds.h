// Flatbed scans with papers on them.
#pragma once

#include "multicrop/MultiCrop.h"
#include "support/Pages.h"

#include <vector>

// In millimetres, and degrees clockwise about its centre.
struct PaperOnBed {
    double dCentreX, dCentreY, dWidth, dHeight;
    double dAngle = 0;
    Colour colour = {235, 230, 215};
    bool bPrinted = true; // with dark lines, well within its edges
};

struct Bed {
    double dWidth = 210, dHeight = 200; // millimetres
    int nDpi = 150;
    Format format = Format::GRAY;
    int nBacking = 18, nNoise = 3;
    std::vector<PaperOnBed> papers = {};
};

// Later papers lie on top. The record is that of a flatbed, with the level of the backing.
DrawnPage ScanOfBed(const Bed &bed);

// More than half an inch apart, from top to bottom, on a bed of the usual size.
std::vector<PaperOnBed> ThreePapers();

// For several documents, each straight and cropped.
MultiCropRequest RequestFor(const DrawnPage &scan, MultiCropOption option = MCD_STRAIGHTEN);
