// Several documents on one flatbed scan: finds them on the backing, and hands each back as a page of its own or tells
// where it lies. A run keeps nothing, so any number of threads may run at once. The scan is never written to.
#pragma once

#include "analysis/orientation/Orientation.h"
#include "base/Outcome.h"
#include "image/MultiBand.h"
#include "image/Page.h"
#include "image/Rgb.h"

#include <array>
#include <span>

// What is cut out. The whole scan is for a single document only: several are cut one by one, those to be straightened
// as STRAIGHT and the others as BOX.
enum class MultiCropCut {
    STRAIGHT,      // each document, straight and cropped; an unturned card loses the dark lines at its edges
    BOX,           // the upright box of each document, as it lies
    SCAN_STRAIGHT, // the whole scan, straightened
    SCAN,          // the whole scan, as it is
    BACKGROUND,    // one page of the scan's size, with the fill colour round the documents
    NOTHING        // sizes, places and angles, but no pages
};

constexpr std::uint32_t MCD_TURN_BY_PRINT = UINT32_MAX; // beside the right angles of image/scale/Rotate.h

struct MultiCropOption {
    MultiCropCut cut;
    std::uint32_t unTurn = 0; // after the cut; 0 for none
    int nNumber = 0;          // in the log
};

constexpr MultiCropOption MCD_STRAIGHTEN = {MultiCropCut::STRAIGHT, 0, 0},
                          MCD_SWITCH_BACKGROUND = {MultiCropCut::BACKGROUND, 0, 1},
                          MCD_BOXES = {MultiCropCut::BOX, 0, 2},
                          MCD_STRAIGHTEN_SCAN = {MultiCropCut::SCAN_STRAIGHT, 0, 3},
                          MCD_DETECT_ONLY = {MultiCropCut::NOTHING, 0, 20};

constexpr int MCD_MAX_DOCUMENTS = 254, MCD_MAX_BANDS = 30;

// A backing up to this level counts as black. The exports report that in InImage.BackgroundColor.
constexpr std::uint8_t MultiCropBacking(std::uint8_t byLevel)
{
    return byLevel <= 60 ? 0 : byLevel;
}

struct MultiCropRequest {
    // Gray or colour. With bands, which serve MCD_DETECT_ONLY alone, it has no pixels and describes them all together;
    // lines beyond its height are left out.
    ConstPage scan;
    std::span<const MULTIBANDIMAGE> bands = {};
    Resolution resolution = {};
    MultiCropOption option = MCD_STRAIGHTEN;

    std::uint8_t IsAutoCrop = 0;    // OutImage.AutoCrop
    std::uint8_t background_in = 0; // level of the backing as the caller gave it; above 150 only for MCD_DETECT_ONLY
    bool IsIDCard = false;          // the caller knows the document to be an identity card

    bool OnlyDetects() const { return option.cut == MultiCropCut::NOTHING; }

    // The rim of the scan that is not searched, and how near two pieces must lie to be one document (0: never).
    double up_reduce_mm = 2.0, down_reduce_mm = 2.0, left_reduce_mm = 2.0, right_reduce_mm = 2.0;
    double between_two_doc_dist_mm = 12.7;
    int AdjCrop_Top = 0, AdjCrop_Bottom = 0, AdjCrop_Left = 0, AdjCrop_Right = 0; // pixels, 16 bits; positive widens

    Rgb fill = {};
    std::uint8_t back_gray_out = 0; // the fill of a gray scan
    // Colour pages come as RGBX or XRGB when that is asked for, else as RGB. A gray scan gives gray pages.
    Format outFormat = Format::NONE;
    std::uint32_t unFixedWidth = 0, unFixedHeight = 0; // count with AUTOCROP_FIXED_SIZE, and when neither is 0
    OrientationRequest orientation = {};               // its mode and area, for MCD_TURN_BY_PRINT
};

struct CutDocument {
    PageBuffer page = {}; // packed; with MCD_DETECT_ONLY it has the document's size, but no pixels
    int x = 0, y = 0;     // MCD_DETECT_ONLY: the corner that is nearest to the origin of the scan
    float fAngle = 0.0f;  // the skew in degrees, clockwise; a turn by a right angle is not added
};

struct MultiCropAnswer {
    // NO_MEMORY; UNSUPPORTED_FUNCTION for a scan or backing that is refused; NO_BUFFER for bands that are null, empty
    // or too few; FAULTED when an outside orientation engine has crashed. There are no documents then.
    Outcome outcome = {};
    int nDocuments = 0;
    // No backing or no document was found, or one fills the glass: the whole scan is the one document, and its angle
    // of 0 was not measured.
    bool bWholeScan = false;
    std::array<CutDocument, MCD_MAX_DOCUMENTS> documents = {};

    std::span<CutDocument> Documents() { return {documents.data(), std::size_t(nDocuments)}; }
    std::span<const CutDocument> Documents() const { return {documents.data(), std::size_t(nDocuments)}; }
};

MultiCropAnswer MultiCropDeskew(const MultiCropRequest &request);

// The documents that wait to be fetched. For the next five the caller holds LOCK_MULTI_STREAM.

void KeepDocuments(MultiCropAnswer &&answer); // in place of those that were waiting
int WaitingDocumentCount();
float MCDGetAngle(int index);      // of one that was kept, counted from the first, whether fetched or not
CutDocument TakeWaitingDocument(); // the next; without a page when none waits
void DropWaitingDocuments();

void ReleaseWaitingDocuments(); // at the end of the library; takes the lock itself
