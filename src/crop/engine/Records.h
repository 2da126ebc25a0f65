// All that the crop engine knows of the page in hand and of the run of sheets that it belongs to: six records, which
// make a bank. They own their buffers. Lengths are inches, angles degrees (positive where the top edge rises to the
// right), positions source pixels unless they are said to be samples.
//
// A run is the series of pages of one side that share one measurement of the backing. Kept rows are the last rows of
// the page before, into which a skewed sheet may reach; the junction is the row where they meet the page's own. There
// are two banks, one for bare sheets and one for carrier sheets.
#pragma once

#include "crop/backing/DefaultBacking.h"
#include "crop/engine/Common.h"

#include <array>
#include <cstdint>
#include <optional>

namespace crop
{
// Indices: the side of the sheet, and the border of a page.
enum CDCSide { CDC_FRONT, CDC_REAR };
enum CDCBorder { CDC_TOP, CDC_LEFT, CDC_RIGHT, CDC_BOTTOM };
template <class T> using PerSide = std::array<T, 2>;
template <class T> using PerBorder = std::array<T, 4>;

constexpr PerBorder<CDCBorder> CDC_BORDERS = {CDC_TOP, CDC_LEFT, CDC_RIGHT, CDC_BOTTOM};

constexpr bool IsTopOrBottom(CDCBorder border)
{
    return border == CDC_TOP || border == CDC_BOTTOM;
}

// A pixel of the source or of another full-size page.
struct CDCPoint {
    int x = 0, y = 0;
};

// A cell of the samples and of the planes that belong to them.
struct SamplePoint {
    int x = 0, y = 0;
};

// ---- The scanner's backing

// One side's, measured on the first page of a run.
struct CDCBacking {
    bool nDoGetBackground = false;   // its level is known: measured, or named by the caller
    bool nDoDetectSide = false;      // left and right edges may be measured against backgroundValL and backgroundValR
    bool nDoDetectHorizontal = true; // it is smooth enough for steps from column to column to count as edges
    bool nDoDetectSideDiff = false;  // both its ends are close to its middle
    bool IsLinePair = false;         // it shows pairs of lines
    LastingBuffer<int> pBgLine;      // with line pairs: their luminance for each column, twice over
    int *pBgComLine = nullptr;       // the second of the two, which is compensated for each page
    int backgroundVal = 0, backgroundValL = 0, backgroundValR = 0; // luminance: middle, left and right end
    int BackgroundLumDiff = 0, BackgroundLumVDiff = 0;             // the steps that tell a document from it
    int BackgroundChrDiff = 128;
    int backgroundWBCbStep = 0, backgroundWBCrStep = 0; // 128 less its most frequent Cb and Cr

    // A backing whose level is not known is none of these. A black one is dark too, and a dark one dim.
    bool IsAtMost(int nLevel) const { return nDoGetBackground && backgroundVal <= nLevel; }
    bool IsBlack() const { return IsAtMost(24); }
    bool IsDark() const { return IsAtMost(64); }
    bool IsDim() const { return IsAtMost(96); }
    bool IsLight() const { return nDoGetBackground && !IsDim(); }
    bool IsGrayOrDarker() const { return IsAtMost(160); } // no white paper can be taken for it
    bool LeavesDarkBorder() const { return nDoGetBackground && backgroundVal >= 91; } // round the sheet
    bool CanBeSwitched() const { return IsAtMost(144); } // a lighter one cannot be told from paper
};

// What lies round the document in the output: the backing's level or the paper's colour, where they could be measured,
// and else PaddedColor.
constexpr int PAD_WITH_BACKING = 0, PAD_WITH_COLOR = 1, PAD_WITH_PAPER = 2;

struct CDCPadding {
    int DoPadColor = PAD_WITH_BACKING;
    Rgb PaddedColor;
};

struct CDCBackgroundInfo {
    PerSide<CDCBacking> side;
    CDCPadding padding;
    bool nDoUseBackgroundLum = true, nDoUseBackgroundChr = true; // in the edge detection of the page in hand
    // Whether edges count only beside a region that differs from the backing.
    bool doGetBackgroundRegionEdge = false;
    bool nHasDocBGColor = false; // the rendering has measured the colour of the paper
    Rgb DocBGColor;
};

// ---- The input

// One side's run of pages. Kept rows are packed, and have the width and format of the run; nHeight is their count.
struct CDCRun {
    bool nNewDoc = true;         // its next page is the first of a run
    bool bBackingSought = false; // one of its pages was large enough to look for the backing
    int nWidth = 0;              // what its pages are like. One that differs begins a new run.
    Format format = Format::NONE;
    Resolution resolution;
    LastingPage topExImage;     // the rows directly above row 0 of the page in hand
    LastingPage topExImageNext; // for the next page: the last rows of this one
    LastingPage topImageNext;   // and those that followed it and came with its read-out
    CDCPoint apart;             // of rears: how far they lie from their mirrored fronts, by what was seen so far
};

// For each source column, and nMargin more at both ends: whether it is sound, and which is read in its place.
struct CDCColumnMap {
    std::uint8_t *pbyPOI = nullptr;   // 255 sound, 0 bad or outside
    std::uint16_t *pPOIPos = nullptr; // outside the page its first or last column
    int nPOIWidth = 0, nMargin = 0;
};

// Where a calibration line runs through the backing.
struct CDCCalibrationLine {
    std::uint8_t *pbyCalLOIRow = nullptr; // from the first kept row (negative) to the last that may follow the page
    std::uint8_t *pbyCalLOICol = nullptr; // with the margins of the column map
    int nEndRow = 0;                      // behind the last of pbyCalLOIRow
};

struct CDCIn {
    double SzEOPGap = 0.04;  // between two sheets: 0 in page mode, else at least 0.08
    bool IsPageMode = false; // pages come whole, and no rows are kept
    bool IsRearSide = false; // of the page in hand
    bool nIsNewDoc = true;   // it is the first of its side's run
    PerSide<CDCRun> side;
    int nScannedHeight = 0;  // rows of the scanned area
    int nTopNextLines = 0;   // the last so many rows of topExImage came with the previous read-out
    int nTopExLinesUsed = 0; // the last so many rows of topExImage are in the samples
    int XResolution = 0, YResolution = 0;
    // Own the memory of the next two, which are null for a page too small to analyse.
    LastingBuffer<std::uint8_t> pCalLLOI, pPOI;
    CDCCalibrationLine calibration;
    CDCColumnMap columns;

    Resolution Resolutions() const { return {XResolution, YResolution}; }
    // Those of the kept rows that are in the samples.
    ConstPage UsedTopRows() const
    {
        const ConstPage kept = side[IsRearSide].topExImage;
        return nTopExLinesUsed ? kept.Region(0, kept.nHeight - nTopExLinesUsed, kept.nWidth, nTopExLinesUsed)
                               : ConstPage();
    }
};

// ---- The analysis

// What is done about dark borders, with DoErodeDarkBorder 0 for nothing.
constexpr int DARK_BORDERS_PAINTED = 1;           // painted over with the paper beside them
constexpr int DARK_BORDERS_IN_DOC_COLOR = 2;      // painted over with the main colour of the document
constexpr int DARK_BORDERS_CUT = 3;               // cut off during the analysis
constexpr int DARK_BORDERS_CUT_UNLESS_NAMED = 4;  // cut off, except where the caller has named a shadow
constexpr int DARK_BORDERS_TORN = 5;              // painted over, however ragged they are
constexpr int DARK_BORDERS_TORN_IN_DOC_COLOR = 6; // no different from DARK_BORDERS_IN_DOC_COLOR

// What a request asks for a page, and the engine takes over as it is.
struct CDCPageOptions {
    CDCDefaultBacking defaultBacking = {};
    bool AdaptiveMode = false;
    bool DoCrop = false, DoDeskew = false;
    bool nDoCropWithinImage = false;                           // counts with DoCrop and without DoDeskew
    bool DoCropReferFront = false, DoDeskewReferFront = false; // the rear takes these from the front
    bool DoKeepShadow = false, DoSwitchBackground = false;
    bool IsNoOutput = false; // analysis only
    bool DoFillBadPixels = false, DoFillCalibrationLine = false;
    int DoErodeDarkBorder = 0;         // a DARK_BORDERS_ mode; counts with DoCrop and DoDeskew
    double dEdgeFillBGFactorScale = 1; // as from cdcEdgeFillBGFactorScale
    int DetectDocType = 0;             // 1 a card of fixed size, 3 such a card with a border
    double DetectDocLong = 0, DetectDocShort = 0, DetectDocBorderL = 0, DetectDocBorderS = 0;
    bool doDetectDocCutCorners = false;
    double dCutCornersShortSideLength = 0;

    bool CutsDarkBorders() const
    {
        return DoErodeDarkBorder == DARK_BORDERS_CUT || DoErodeDarkBorder == DARK_BORDERS_CUT_UNLESS_NAMED;
    }
    bool SeeksCard() const { return DetectDocType != 0 || (DetectDocLong > 0 && DetectDocShort > 0); }
    bool ErodesAtReadOut() const { return DoErodeDarkBorder > 0 && !CutsDarkBorders(); }
};

// The same for the page in hand, where an option that does not count is off; and what follows from other settings.
struct CDCPageSettings : CDCPageOptions {
    bool DisableDetectBadPixels = false;
    bool nDoGetROI = false;           // the backing is to be switched, so the region plane must show the document
    PerBorder<bool> nNoShadow = {};   // the caller has given no width for the shadow, so it is measured
    PerBorder<double> ExtraCrop = {}; // positive widens
    PerBorder<double> Shadow = {}, EdgeFill = {};
    double dExtraCropCompensationDocMax = 0; // documents shorter than this
    double dExtraCropCompensation = 0;       // are widened by so much, -0.5 to 0.5
};

// The page at CDC_SAMPLE_RESOLUTION with the used kept rows above it, and its edges. Samples have SampleHeight +
// SmpHeightMemDiff + SmpHeightExtra rows of SampleWidth bytes; the planes as many, and CDC_EDGE_FRAME cells all round.
struct CDCSamples {
    float fScaleX = 1, fScaleY = 1;                 // source pixels of one sample
    LastingBuffer<int> pnSmpLineBg, pnSmpLineComBg; // the two lines of a line-pair backing, for each sample column
    LastingBuffer<std::uint8_t> pSmpImageLum;       // luminance
    LastingBuffer<std::uint8_t> pEdge;              // two planes: the edges, and those on a non-uniform black backing
    std::uint8_t *pEdgeOrigin = nullptr, *pIREdgeOrigin = nullptr; // their cells (0, 0)
    LastingBuffer<std::uint8_t> pROI;                              // with nDoGetROI and in page mode: 0xFF inside
    std::uint8_t *pROIOrigin = nullptr;
    int SampleWidth = 0, SampleHeight = 0; // down to the end of the scanned area
    int SmpHeightMemDiff = 0;              // page mode: the rows below the scanned area
    int SmpHeightExtra = 0;                // spare rows, for those that follow the page
    int nScaleOriginPos = 0;               // sample rows that reach into the kept rows
    int SampleResolution = 0;
    int nEdgeStride = 0, nEdgeOriginOffset = 0, nEdgePlaneSize = 0; // of the region plane too
    bool nHasJunction = false;                                      // the page goes on with a run
    int nJunctionRow = 0;                                           // the sample row of its row 0

    // Views of SampleWidth x SampleHeight.
    Page Luminance() const { return {pSmpImageLum.get(), SampleWidth, SampleHeight, SampleWidth, Format::GRAY}; }
    Page Edges() const { return {pEdgeOrigin, SampleWidth, SampleHeight, nEdgeStride, Format::GRAY}; }
    Page IREdges() const { return {pIREdgeOrigin, SampleWidth, SampleHeight, nEdgeStride, Format::GRAY}; }
    // The whole plane of the edges with its frame, as one row.
    Page EdgePlane() const { return PackedView(pEdgeOrigin - nEdgeOriginOffset, nEdgePlaneSize, 1); }
    Page Region() const { return {pROIOrigin, SampleWidth, SampleHeight, nEdgeStride, Format::GRAY}; }
};

// Where the document is.
struct CDCGeometry {
    int nDocPos_Top = -1, nDocPos_Left = -1, nDocPos_Right = -1, nDocPos_Bottom = -1; // a first guess, in samples
    PerBorder<SamplePoint> nBorderPos; // a point on each border, while it is searched for
    PerBorder<int> nOutForPrint = {};  // by which cdcKeepPrint moves them out
    bool bMovesToPrint = false;        // all four the same way: the window of a rear, which keeps its size
    PerBorder<CDCPoint> nCutPos;       // and on the line at which the source is cut in the end
    double dBottomGap = 0;             // how far the bottom border was moved from the edge that was found
    // Carrier-sheet bank: the left and right points as they stood at three stages of the search.
    PerBorder<SamplePoint> nCSPosBeforeTop, nCSPosAfterTop, nCSPosAfterBottom;
    bool bInCarrierSheet = false; // there is a sheet round the document
};

// What one side's last page leaves for its next.
struct CDCSideResults {
    double dSkewAngle = 0;
    int nLastImageBottomLeftPos = 0, nLastImageBottomPos = 0; // its bottom edge, in rows of the next page
    double dExtraMargin = 0;                                  // round the crop window, for the card finder
    bool nErrorFlag = false;                                  // it failed: the next page begins a new run
};

// The three base classes are cleared for every page; the members below last from page to page.
struct CDCInfo : CDCPageSettings, CDCSamples, CDCGeometry {
    PerSide<CDCSideResults> side;

    bool HasRegion() const { return nDoGetROI && pROIOrigin; } // that shows the document
};

struct CDCDocInfo {
    int nDocWidth = 0, nDocHeight = 0; // straightened
    double dDocAngle = 0;
    int nDocOriginX = 0, nDocOriginY = 0; // its top left corner in the source
};

// ---- The output

// Codes of the output's mask.
constexpr std::uint8_t OUT_PADDING = 0, OUT_BACKING = 1, OUT_DOCUMENT = 255;

struct CDCOut {
    int nOutRotation = 0; // 0, 90, 180 or 270
    int OutWidth = 0, OutHeight = 0;
    PerSide<double> dOutSkewAngle = {}; // by which the output is turned
    int CropPosY_Beg = 0, CropPosY_End = 0, CropPosX_Beg = 0, CropPosX_End = 0;
    LastingPage outMaskROI; // one of these codes for each output pixel
};

// ---- From a front to its rear

struct CDCFrontSize {
    bool nIsUprightFront = false; // it was turned by 0 or 180 degrees
    int nWidth = 0, nHeight = 0;
};

// Where it was cut, and what came out.
template <class Point> struct CDCFrontCut {
    PerBorder<Point> borders;
    PerBorder<Point> widening = {}; // by so much the caller's extra crops have moved them
    double dBottomGap = 0;
    CDCFrontSize output;
};

// What a front leaves for the rear of the same sheet, which is cut and turned as its mirror image. The next front, and
// a rear that has lost its own, begin with an empty record.
struct CDCFront {
    std::optional<int> nSheet; // the number of the sheet, while its front is the page analysed last
    bool bHasSkew = false;     // one was found. It stands in the front's results.
    CDCFrontCut<CDCPoint> document;
    bool bPaperHidden = false;        // its edges do not show, so the borders say nothing of the rear's print
    PerBorder<int> nOutForPrint = {}; // as in its CDCGeometry
    struct {
        bool bFound = false;
        int nWidth = 0, nHeight = 0; // of the output in any case
    } card;                          // after the read-out

    // Carrier-sheet bank: the outline of the sheet or, where there is none, of the document; and what is known of the
    // document within.
    CDCFrontCut<SamplePoint> outline;
    int nRequestHeight = 0;
    bool bInSheet = false, bFailed = false;
    double dExtraLength = 0; // of the sheet, below the page
};

struct CDCStateBank {
    CDCBackgroundInfo bg;
    CDCIn in;
    CDCInfo info;
    CDCDocInfo doc;
    CDCOut out;
    CDCFront front;

    // Of the side in hand.
    CDCBacking &Backing() { return bg.side[in.IsRearSide]; }
    const CDCBacking &Backing() const { return bg.side[in.IsRearSide]; }
    CDCRun &Run() { return in.side[in.IsRearSide]; }
    const CDCRun &Run() const { return in.side[in.IsRearSide]; }
    CDCSideResults &Results() { return info.side[in.IsRearSide]; }
    const CDCSideResults &Results() const { return info.side[in.IsRearSide]; }

    // Whether it is cut as the mirror image of its front, or leaves its own cut for a rear.
    bool TakesAfterFront() const { return in.IsRearSide && info.DoCropReferFront; }
    bool LeavesCutForRear() const { return !in.IsRearSide && info.DoCropReferFront; }
};

// Stores a side's measured backing, whose next page then begins a run. nDoDetectSideDiff and the two lines are made
// here: pnBgLine has nLineSize values, and counts with IsLinePair only. MSG_SUCCESS or MSG_LOWMEMORY.
int cdcSetBackgroundInfo(CDCStateBank &bank, bool IsRearSide, CDCBacking measured, const int *pnBgLine, int nLineSize,
                         const CDCPadding &padding);
void cdcSetPaddingInfo(CDCBackgroundInfo &bg, const CDCPadding &padding);

// What cdcSetScanInfo is told of a page. In the settings nDoGetROI is not read.
struct CDCScanInfo {
    CDCPageSettings settings;
    bool IsRearSide = false, IsPageMode = false;
    bool DoUseBackgroundLum = false, DoUseBackgroundChr = false, doGetBackgroundRegionEdge = false;
    Resolution resolution;
    double SzEOPGap = 0;
    double dExtraCropDarkBorder = 0; // added to all four extra crops on a light backing
};

// Begins a page: its settings, and the rows kept for it joined to topExImage. MSG_SUCCESS or MSG_LOWMEMORY.
int cdcSetScanInfo(CDCStateBank &bank, const CDCScanInfo &scan);

// Forgets the side's run and the page in hand.
void cdcResetInfo(CDCStateBank &bank, bool IsRearSide);

// Each forgets what its record holds of the page in hand.
void cdcDeleteInputInfo(CDCIn &in);
void cdcDeleteCDCInfo(CDCInfo &info);
void cdcDeleteDocInfo(CDCDocInfo &doc);
void cdcDeleteOutputInfo(CDCOut &out);
void cdcDeletePage(CDCStateBank &bank); // all four
} // namespace crop
