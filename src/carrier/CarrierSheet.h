// Cropping of pages that may lie in a carrier sheet: a clear sleeve with a pattern printed along its top. A document in
// one comes out without it, and its two sides as one image if that is asked. Any other page is cropped as a bare sheet.
// The module shares the runs, the settings and the lock of crop/Crop.h: the caller holds platform::LOCK_CROP, and
// resets both modules after a failure or a fault.
#pragma once

#include "crop/Crop.h"

#include <optional>

// How two sides are joined. The first is the front, unless the sheet lay the other way round. Angles are degrees,
// clockwise, and count as the nearest right angle.
struct MergeOptions {
    bool nIsVerticalMerge = false;      // the first above the second and upside down, else to the left of it
    bool nFrontVerticalNoFlip = false;  // but not upside down
    bool nDisableSideRecognize = false; // the sheet has no say in the order:
    bool nDoSideInvert = false;         // this puts the rear first
    int nFrontRotateAngle = 0, nRearRotateAngle = 0;
    bool nGetRotateAngle = false; // the angle of the whole is meant for the front, also where that is upside down
};

// What is asked beside a CropRequest.
struct CarrierRequest {
    bool nCheckCarrierSheet = true;   // else the page is taken for a bare sheet
    bool nIsA5Sheet = false;          // a sheet that ends 6.2 inches below its pattern is of the short kind
    bool nIsNotTopAlignedDoc = false; // the document need not touch the pattern
    std::optional<MergeOptions> merge = {};
};

// ---- One side at a time

// As AnalyseSheet. A page that shows no document, and one that is neither cropped nor straightened, is passed through
// as it is. Only the sides of a duplex page in a carrier sheet are merged; then the size comes with the rear.
CropAnswer m2sCarrierSheet(const ConstPage &page, const CropRequest &request, const CarrierRequest &carrier);

// As CarriedLinesAbove, for a page that goes to m2sCarrierSheet.
int m2sCarriedLinesAbove(const ConstPage &page, const CropRequest &request);

// The type of the sheet that the page analysed last lies in, 0 for none.
int m2sIsCarrierSheet();

// Whether that page is a side of a merged image, which then is read in its place, after the rear.
bool IsSideOfMergedImage();

// Both as cdcReadImage. Of the page the second needs only the format, and where it lies.
CropReadAnswer m2sCSReadImage(const CropReadRequest &request, std::uint8_t **pDes);
CropReadAnswer m2sCSReadMergedImage(const CropReadRequest &request, std::uint8_t **pDes);

// Forgets the sheet in hand and the runs of this module. The settings stay.
void m2sResetM2S();

// ---- Both sides at once

struct TwoSides {
    ConstPage front, rear; // of one size and format, and whole
};

// Joins the two, in a carrier sheet or not. The request has the place of the front, and carrier.merge is given. Of the
// output the format and a fixed size count. This entry has settings of its own, read with its first sheet.
CropReadAnswer m2sMergeTwoSides(const TwoSides &sides, CropRequest request, const CarrierRequest &carrier,
                                CropReadRequest output, std::uint8_t **pDes);

// ---- Angle and size without an image

// Corrections to the steps in luminance and chroma that tell a document from the backing.
struct DetectSteps {
    int nLum = 0, nLumV = 0, nBlackLum = 0, nBlackLumV = 0, nChr = 0;
};

struct DetectRequest {
    Resolution resolution = {};
    bool lCarrierSheet = true; // one is looked for
    bool lIsDummyImage = false, lDoFillBadPixels = false;
    bool lEnableBGColor = false;   // the backing is known to have
    int lBGColor = 0;              // this level, 0 to 255
    bool lEnableBGLumDiff = false; // and a document to differ from it
    int lBGLumDiff = 0;            // by so much, 0 to 255
    bool lUserDefinedBGColor = false, lNonuniformBlackBG = false, lDoDetectBGOnBottomOnly = false;
    DetectSteps steps = {}; // for both sides; they stay in the engine
};

struct DetectAnswer {
    Outcome outcome;
    float fSkewedAngle = 0;         // degrees, positive where the top edge rises to the right
    int lOriginX = 0, lOriginY = 0; // the document's top left corner in the page
    int lDstWidth = 0, lDstHeight = 0;
    int lBadPixelsCount = 0;
};

// Of a whole gray or colour page; one that shows no document has its own size. It ends the runs of the crop, and is
// refused while both sides of a duplex scan are in one.
DetectAnswer cdcCropDeskewInfo(const ConstPage &page, const DetectRequest &request);
// The same of rows that may lie anywhere.
DetectAnswer cdcCropDeskewInfo_2D(const std::uint8_t *const *ppRows, int nWidth, int nHeight, Format format,
                                  const DetectRequest &request);

// The two above for a crop request, of which resolution, model, backing and bad pixels count. Each has settings of its
// own, read with its first page. Only the first widens the document, by the request and by the settings.
DetectAnswer MeasureSheet(const ConstPage &page, const CropRequest &request, bool lCarrierSheet);
DetectAnswer MeasureSheetInRows(const std::uint8_t *const *ppRows, int nWidth, int nHeight, Format format,
                                const CropRequest &request, bool lCarrierSheet);

// Their next pages read the settings again. No reset does this.
void ForgetMeasureSettings();
