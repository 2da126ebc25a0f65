// Scans with papers on them. What the bed says is the truth about the scan.
#pragma once

#include "multicrop/MultiCrop.h"
#include "support/Pages.h"

#include <vector>

// In millimetres, and degrees clockwise about its centre.
struct PaperOnBed {
    double dCentreX = 0, dCentreY = 0, dWidth = 0, dHeight = 0;
    double dAngle = 0;
    Colour colour = {235, 230, 215};
    bool bPrinted = true; // with dark lines, well within its edges

    const char *szPage = nullptr; // or with this picture of tests/pages, which fills the paper
    int nQuarterTurns = 0;        // clockwise, of the picture
    bool bOtherSide = false;      // from where the picture shines through
    double dRounded = 0;          // radius of the corners
    double dTorn = 0;             // gone at the bottom left at most, and less and less to the right
    double dFolded = 0;           // from each edge at the top right corner, which lies on the print
    bool bPunched = false;        // two holes of 6 mm, 12 mm from the left edge and 80 mm apart
    double dBinding = 0;          // how far the shade reaches in from the left edge, where the page is bound
};

// What a speck of dirt on the glass leaves on the whole scan.
struct Streak {
    double dFromLeft; // millimetres
    int nColumns = 2; // of pixels
    int nLevel = 100;
    double dCover = 0.5; // share of the light that is the speck's
    bool bSoft = false;  // less and less to both sides
};

struct Bed {
    double dWidth = 210, dHeight = 200; // millimetres
    int nDpi = 150;
    Format format = Format::GRAY;
    int nBacking = 18, nNoise = 3;
    std::vector<PaperOnBed> papers = {};

    double dShadow = 0;      // how far the papers' soft shadow falls to the right and down
    double dFallOff = 0;     // share of the light that the ends of the lamp lack
    double dColourShift = 0; // rows by which red lies too high and blue too low
    std::vector<Streak> streaks = {};
    double dLidShadow = 0; // how far the lid's soft shadow on the backing reaches in from the borders
    double dLidShade = 0;  // share of the light that it takes there
};

// Later papers lie on top. The record is that of a flatbed, with the level of the backing.
DrawnPage ScanOfBed(const Bed &bed);

void AddStreak(DrawnPage &scan, const Streak &streak);

struct PixelPoint {
    double x, y; // pixels
};

// Where the scan shows a point of the paper, given from the paper's top left corner.
PixelPoint PlaceOnScan(const Bed &bed, const PaperOnBed &paper, double dRight, double dDown);

// More than half an inch apart, from top to bottom, on a bed of the usual size.
std::vector<PaperOnBed> ThreePapers();

// For several documents, each straight and cropped.
MultiCropRequest RequestFor(const DrawnPage &scan, MultiCropOption option = MCD_STRAIGHTEN);
