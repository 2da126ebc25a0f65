// What each option makes of the documents: a cut, and then a turn by a right angle.
#include "image/DebugImage.h"
#include "image/scale/Rotate.h"
#include "multicrop/Logs.h"
#include "multicrop/output/Output.h"
#include "multicrop/output/Render.h"

namespace multicrop
{
namespace
{
using Cut = MultiCropCut;

// The cuts that keep the whole scan apply only to a single document. With any other number, each
// document is cut out for itself instead.
Cut CutFor(Cut asked, int nDocuments)
{
    if (nDocuments == 1)
        return asked;
    return asked == Cut::SCAN_STRAIGHT ? Cut::STRAIGHT : asked == Cut::SCAN ? Cut::BOX : asked;
}

// The range is taken in the frame of the straightened document, and its top left corner is the
// origin from which MCDDeskew walks through the scan.
bool CutStraight(const Output &output, const Document &document)
{
    const Box &range = document.range.InOwnFrame();
    if (!output.Make(Width(range), Height(range)))
        return false;
    MCDDeskew(output.scan, output.request.resolution, document.range.theta, {range.left, range.top}, output.Fill(),
              output.page);
    return true;
}

bool CutBox(const Output &output, const Box &box)
{
    // The right and bottom edges belong to the box, hence the 1: from column 10 to column 19 are
    // 10 columns.
    if (!output.Make(Width(box) + 1, Height(box) + 1))
        return false;
    MCDCropOnly(output.scan, {box.left, box.top}, output.page);
    return true;
}

// Onto the upright box round the turned scan.
bool StraightenScan(const Output &output, double theta)
{
    const Turn turn(theta);
    const double dRight = output.scan.nWidth - 1, dBottom = output.scan.nHeight - 1;
    // Where rows and columns differ in density, a way across is turned into rows before it counts
    // as height, and a way down into columns before it counts as width.
    const double dRows = RowsPerColumn(output.request.resolution), dRise = dRight * dRows, dRun = dBottom / dRows;
    const auto Extent = [](double dFirst, double dSecond) {
        // The four corners of the turned scan along one axis: the first stays at 0, and the last
        // is the sum of its two neighbours.
        return std::minmax({0.0, dFirst, dSecond, dFirst + dSecond});
    };
    const auto [dLeftmost, dRightmost] = Extent(dRight * turn.dCos, dRun * turn.dSin);
    const auto [dTopmost, dBottommost] = Extent(-dRise * turn.dSin, dBottom * turn.dCos);
    // With 1000 across, 2000 down, square pixels, a sine of 0.1 and a cosine of 0.995, the corners
    // span 0 to 1195 and -100 to 1990. The page is then 1195 by 2090, with its origin at (0,
    // -100).
    if (!output.Make(Whole(dRightmost - dLeftmost), Whole(dBottommost - dTopmost)))
        return false;
    MCDDeskewOnly(output.scan, output.request.resolution, theta, {Whole(dLeftmost), Whole(dTopmost)}, output.Fill(),
                  output.page);
    return true;
}

bool SwitchBackgroundOfScan(const Output &output, const Documents &documents)
{
    if (!output.Make(output.scan.nWidth, output.scan.nHeight))
        return false;
    // The fill must come first, as the documents are then copied over it, each at its old place in
    // the scan.
    FillPage(output.page, output.Fill());
    for (const Document &document : documents)
        MCDChangeBackground(output.scan, output.request.resolution, document.range.theta, document.range.InOwnFrame(),
                            output.page);
    return true;
}

bool MakeCut(const Output &output, Cut cut, const Documents &documents)
{
    // A document with this index must exist, even for the cuts that take the whole scan.
    const Document &document = documents[output.nIndex];
    if (cut == Cut::SCAN)
        return CutBox(output, BorderOf(output.scan));
    const bool bMade = cut == Cut::STRAIGHT        ? CutStraight(output, document)
                       : cut == Cut::BOX           ? CutBox(output, document.box)
                       : cut == Cut::SCAN_STRAIGHT ? StraightenScan(output, document.range.theta)
                                                   : SwitchBackgroundOfScan(output, documents);
    if (bMade)
        output.LogSize();
    return bMade;
}

// In whole degrees. An engine that is missing, or finds nothing, leaves the page as it is.
Outcome DetectPrintAngle(const Output &output, AngleType type, int nMode, int &nDegrees)
{
    const ConstPage &page = output.page;
    const Resolution resolution = output.request.resolution;
    // Set before the first return, so that the caller can use the angle after every outcome that
    // is not a failure.
    nDegrees = 0;
    if (!HasOrientationEngine()) {
        QM_LOG(DRIVER_BARE, "\n => Warning! Not found DetectAngle(). Not support AutoOrientation.\n");
        return SUCCESS;
    }
    if (type == AngleType::WHOLE_DEGREES)
        SaveDebugImage(0, page, resolution, "CropOnly.tif");
    QM_LOG(DRIVER_BARE,
           "\n => start Detect Angle\n  bitsPerPixel=%d\n  iWidth=%d  iHeight=%d\n  BytesPerLine=%d\n  XRes=%d\n",
           page.Bits(), page.nWidth, page.nHeight, page.nBytesPerLine, resolution.nX);
    const DetectedAngle detected =
        DetectAngle(page, {resolution.nX, resolution.nY, type, nMode, output.request.orientation.area});
    // Only lack of memory and a fault are passed on as failures.
    if (detected.outcome.lResult == ERR_LOWMEMORY)
        return NO_MEMORY;
    if (detected.outcome == FAULTED)
        return FAULTED;
    QM_LOG(DRIVER_BARE, "\n => stop Detect Angle(success)  Ouput Angle=%f\n",
           detected.lCode / double(ANGLE_CODES_PER_DEGREE));
    // A whole division, which drops parts of a degree.
    nDegrees = detected.lCode / ANGLE_CODES_PER_DEGREE;
    return SUCCESS;
}

// The right angle that lies less than so many degrees off, if any.
std::uint32_t RightAngleNear(int nDegrees, int nReach)
{
    // With a reach of 45, 50 degrees give 90, while 45 and 135 lie exactly between two and give no
    // turn. With a reach of 1 only the exact right angles count. The result is in angle codes, not
    // degrees.
    for (const int nRight : {90, 180, 270})
        if (std::abs(nDegrees - nRight) < nReach)
            return nRight * ANGLE_CODES_PER_DEGREE;
    return 0;
}

bool MCDTurnRightAngle(PageBuffer &page, std::uint32_t unTurn)
{
    if (unTurn == 0)
        return true;
    std::uint8_t *pTurned = nullptr;
    Page turned;
    // The rotation hands back a new block of pixels, which the page takes over below in place of
    // its old one. If it fails, the page is left as it was.
    if (RotateImageRightAngle(page, &pTurned, unTurn, &turned) != 0)
        return false;
    page = {turned, Buffer<std::uint8_t>(pTurned)};
    return true;
}

// Up to four inches by three.
bool IsSmall(const Document &document, int nDpi)
{
    const StraightBox &range = document.range;
    // Compares the longer and the shorter side, so it does not matter which way the document lies.
    // At 300 dpi they must stay below 1200 and 900 pixels.
    return std::max(Width(range), Height(range)) < 4 * nDpi && std::min(Width(range), Height(range)) < 3 * nDpi;
}

// The print of a document that is to be straightened is read as it lies, which no interpolation has blurred.
Outcome CutAndTurnByPrint(const Output &output, Cut cut, const Documents &documents)
{
    const Document &document = documents[output.nIndex];
    const bool bStraight = cut == Cut::STRAIGHT;
    // For a straight cut this page serves only to read the print. The second MakeCut replaces it
    // with the straightened one.
    if (!MakeCut(output, bStraight ? Cut::BOX : cut, documents))
        return NO_MEMORY;
    const bool bSmall = bStraight && IsSmall(document, output.request.resolution.nX);
    int nDegrees;
    const Outcome detected = DetectPrintAngle(output, bStraight ? AngleType::WHOLE_DEGREES : AngleType::RIGHT_ANGLES,
                                              bSmall ? AOMODE_FAINT_PRINT : output.request.orientation.nMode, nDegrees);
    if (detected.Failed())
        return detected;
    if (bStraight && !MakeCut(output, cut, documents))
        return NO_MEMORY;
    // The angle read from the box still contains the skew of the document, so that is taken off
    // first: 95 degrees read at a skew of 5 give a turn by 90. Other cuts are read in their final
    // position and need an exact right angle.
    const std::uint32_t unTurn =
        bStraight ? RightAngleNear(Whole(nDegrees - Degrees(document.range.theta)), 45) : RightAngleNear(nDegrees, 1);
    return MCDTurnRightAngle(output.page, unTurn) ? SUCCESS : NO_MEMORY;
}

Outcome MakePageOf(const Output &output, Cut cut, const Documents &documents)
{
    const std::uint32_t unTurn = output.request.option.unTurn;
    if (unTurn == MCD_TURN_BY_PRINT)
        return CutAndTurnByPrint(output, cut, documents);
    if (!MakeCut(output, cut, documents) || !MCDTurnRightAngle(output.page, unTurn))
        return NO_MEMORY;
    // Only a page that is not turned goes on to be dumped and, after a straight cut, trimmed.
    if (unTurn != 0)
        return SUCCESS;
    output.Dump("MCD_out_");
    if (cut == Cut::STRAIGHT) {
        TrimCard(output);
        output.Dump("MCD_out_modify_");
    }
    return SUCCESS;
}
} // namespace

bool LeavesScanAsItIs(Cut cut, const Documents &documents)
{
    // CutFor gives SCAN_STRAIGHT only for exactly one document, so the first one exists when its
    // angle is read.
    return CutFor(cut, documents.Count()) == Cut::SCAN_STRAIGHT && documents[0].range.theta == 0;
}

Outcome MakePages(const MultiCropRequest &request, const ConstPage &scan, const Documents &documents,
                  MultiCropAnswer &answer)
{
    const Cut cut = CutFor(request.option.cut, documents.Count());
    // Switching the background makes one page for all documents together. The count is set before
    // the pages are made, so after a failure it also covers those that are still missing.
    answer.nDocuments = cut == Cut::BACKGROUND ? 1 : documents.Count();
    for (int i = 0; i < answer.nDocuments; ++i)
        if (const Outcome made = MakePageOf({request, scan, i, answer.documents[i].page}, cut, documents);
            made.Failed())
            return made;
    return SUCCESS;
}
} // namespace multicrop
