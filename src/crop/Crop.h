// Cropping: a scan goes in, and the sheet alone comes out, straight. A page takes two calls, AnalyseSheet and
// cdcReadImage, and the pages of one side make a run, whose backing is measured once. The module keeps one state for
// the whole process. The caller therefore holds platform::LOCK_CROP, except for ResetEdgeCleanup and cdcDetectDogEar,
// and resets the runs after a failure or a fault.
#pragma once

#include "base/Outcome.h"
#include "image/Page.h"
#include "image/Rgb.h"

// A band along each side of a page.
template <class Length> struct EdgeBands {
    Length top = 0, left = 0, right = 0, bottom = 0;
};

// What is done at the edges of a page, while it is cropped or afterwards.
struct EdgeTreatment {
    unsigned unModes = 0;      // EDGE_ bits
    EdgeBands<int> bands = {}; // pixels: what is painted over, or the deepest that a dark border may be
    Rgb fill = {};             // also for what lies outside the scan; on a gray page its luminance
    int nBacking = 0;          // gray level of the scanner's backing
    int nFactorLevel = 0;      // -10 takes less for a dark border, 10 more

    bool Has(unsigned unBits) const { return (unModes & unBits) == unBits; }
    bool HasBands() const { return bands.top || bands.left || bands.right || bands.bottom; }
    bool DoesAnything() const
    {
        return unModes & (EDGE_FIXMODE | EDGE_AUTOMODE | EDGE_TAIWANIDCARD | EDGE_FILLROUNDCORNER | EDGE_FILLCORNER);
    }
};

// ---- The analysis

struct PageInRun {
    int nPage = 1; // from 1 on; a number that is not above the last one begins a new run
    bool bRearSide = false;
    bool bDuplex = false; // fronts have odd numbers, rears even ones
    bool bPaired = false; // a rear that follows its own front is cut and turned as the mirror image of that

    int Sheet() const { return bDuplex ? (nPage + 1) / 2 : nPage; }
};

// Modes that a call switches on in addition to those of the settings file.
struct CropModes {
    bool bWholePage = false; // nothing of the sheet comes before or after the page
    bool bSwitchBackground = false;
};

struct CropRequest {
    Resolution resolution = {};
    PageInRun place = {};
    CropModes modes = {};
    const char *szModel = ""; // whose settings are read with the first page of the process
    std::uint16_t wVID = 0, wPID = 0;
    bool bCrop = false, bDeskew = false;
    bool bWithinImage = false;    // without bDeskew: the result does not reach beyond the scan
    int nAngle = 0;               // the result is turned clockwise by the nearest right angle
    EdgeBands<int> widening = {}; // pixels; negative cuts more
    unsigned unBackingType = 0;   // BACKING_ bits
    unsigned unBadPixels = 0;     // BADPIXELS_ bits; used only with the page at which the settings are read
    EdgeTreatment edges = {};
};

struct CropAnswer {
    Outcome outcome;
    float fSkewAngle = 0;        // degrees, positive for a sheet that lay turned clockwise
    int nBadPixels = 0;          // groups of bad columns
    int nRequestLines = 0;       // the rows after the page that the sheet's lowest corner reaches into
    int nWidth = 0, nHeight = 0; // of the result, as far as known yet: a card comes out smaller
};

// Analyses a gray or colour page whose sheet is not in a carrier sheet. The page then waits for its read-out.
CropAnswer AnalyseSheet(const ConstPage &page, const CropRequest &request);

// ---- The read-out

struct CropReadRequest {
    bool IsRearSide = false;
    ConstPage page = {};      // the one that was analysed
    ConstPage following = {}; // the rows that the analysis asked for, if any, in the page's width and format
    Resolution resolution = {};
    Format format = Format::NONE; // of the output: gray for gray, any layout of colour for colour
    // The document comes centred at the top of an output of this size, padded or cut.
    bool nDoFixedSizeCrop = false;
    int nFixedWidth = 0, nFixedHeight = 0;
};

constexpr int CARD_FRONT = 1, CARD_REAR = 2;

struct CropReadAnswer {
    Outcome outcome;
    int nWidth = 0, nHeight = 0; // of the packed page in *pDes
    int nDetectedDocType = 0;    // CARD_FRONT or CARD_REAR where an identity card was found
};

// Renders the page that was analysed last. A failure discards that page, except where the output format is refused or
// there is no memory for the output: then the call may be repeated.
CropReadAnswer cdcReadImage(const CropReadRequest &request, std::uint8_t **pDes);

// How many of the rows that followed the side's last page are held as the beginning of its next.
int CarriedLines(bool bRearSide);

// How many of them AnalyseSheet would put above this page: all, or none where the page begins another run.
int CarriedLinesAbove(const ConstPage &page, const CropRequest &request);

// Forgets the runs and the page that waits, in both banks of the engine. The settings stay.
void ResetCropRuns();

// ---- A page that is cropped already

struct CleanupRequest {
    Resolution resolution = {};
    Format format = Format::NONE; // of the result: the page's own, or for colour another layout
    int nFirstBit = 0;            // black and white: the rows begin so many bits into their first byte
    const char *szModel = "";     // whose settings are read with the first page of the process
    bool bRearSide = false;
    bool bPaired = false; // the rear of a card comes out in the size of its front
    EdgeTreatment edges = {};
};

struct CleanupAnswer {
    Outcome outcome;
    int nWidth = 0, nHeight = 0; // of the packed result; 0 where it did not come to one
};

// The page may lie in *pDes. If the modes ask for nothing, neither the page nor pDes is touched.
CleanupAnswer CleanEdges(const ConstPage &page, CleanupRequest request, std::uint8_t **pDes);

// Forgets the front of a card that waits for its rear.
void ResetEdgeCleanup();

struct DogEarSearch {
    unsigned unCorners = 0;      // 1 top left, 2 top right, 4 bottom left, 8 bottom right; 0 for all
    double dLength = 0;          // of the smallest fold that counts, along the edges, in inches
    Rgb fill = {}, backing = {}; // what shows where the paper is missing
    bool bExactColors = false;   // the page is a mask
};

// The status is SS_DOGEAR for a folded corner, and SS_NOTHINGFOUND for a page of less than an inch.
Outcome cdcDetectDogEar(const ConstPage &page, Resolution resolution, const DogEarSearch &search);
