// One run over a flatbed scan: the checks, the analysis (Analysis.cpp), and the pages that the option asks for
// (output/). A scan in which no documents can be told apart is no failure: it comes back whole, as one document.
#include "multicrop/Analysis.h"
#include "multicrop/Logs.h"
#include "multicrop/output/Output.h"

using namespace multicrop;

namespace
{
constexpr LogWording RUN =
    Tagged("\n=>In MultiCropDeskew <MultiCropDeskew>\n", "\n<=Out MultiCropDeskew <MultiCropDeskew>\n");

// Inclusive: level 150 still passes for a cut and 151 is refused. With MCD_DETECT_ONLY the limit
// does not apply.
constexpr int BRIGHTEST_DARK_BACKING = 150;
// That is 1048572. Times 2048, for the 11 more bits, it gives 2147475456, which still fits a
// signed 32-bit integer.
constexpr int LONGEST_SIDE = (1 << 20) - 4; // pixels; positions in the scan have 11 more bits

// How a run ends, and what the log says of it.
struct Ending {
    Outcome outcome;
    // Stays null where a step has failed or the checks have passed; MultiCropDeskew then logs no
    // closing message.
    const char *szMessage = nullptr;
};

// Runs before the checks, so it may meet values that are about to be refused. It prints numbers
// only and never reads a pixel.
void LogRequest(const MultiCropRequest &r)
{
    QM_LOG(DRIVER_BARE, "\nnDebugLevel= %d\n", int(DebugLevel));
    QM_LOG(
        DRIVER,
        "\n<Iuput variable (start)>\nxsize: %d\nysize: %d\nmode: %d\nresolution_X: %d\nresolution_Y: %d\noption: %d\n"
        "back_R: %d\nback_G: %d\nback_B: %d\nback_gray_out: %d\nIsAutoCrop: %d\nbackground_in: %d\n"
        "up_reduce_mm: %f\ndown_reduce_mm: %f\nleft_reduce_mm: %f\nright_reduce_mm: %f\n"
        "between_two_doc_dist_mm: %f\n AdjCrop_Top=%d \n AdjCrop_Bottom=%d \n AdjCrop_Left=%d \n AdjCrop_Right=%d \n"
        "<Iuput variable (end)>\n",
        r.scan.nWidth, r.scan.nHeight, int(r.scan.format), r.resolution.nX, r.resolution.nY, r.option.nNumber,
        r.fill.byRed, r.fill.byGreen, r.fill.byBlue, r.back_gray_out, r.IsAutoCrop, r.background_in, r.up_reduce_mm,
        r.down_reduce_mm, r.left_reduce_mm, r.right_reduce_mm, r.between_two_doc_dist_mm, r.AdjCrop_Top,
        r.AdjCrop_Bottom, r.AdjCrop_Left, r.AdjCrop_Right);
    QM_LOG(DRIVER_BARE, "\n IsIDCard= %d\n", r.IsIDCard);
    QM_LOG(DRIVER_BARE, "\nBandNum= %d\n", int(r.bands.size()));
    QM_LOG_AT(LEVEL_DRIVER, "pNi->InImage.BackgroundColor(Input) = %d\n", r.background_in);
    QM_LOG_AT(LEVEL_DRIVER, "pNi->InImage.BackgroundColor(Modify) = %d\n", MultiCropBacking(r.background_in));
    QM_LOG_AT(LEVEL_DRIVER, "pNi->OutImage.OutMode = %d\n", int(r.outFormat));
    QM_LOG_AT(LEVEL_DRIVER, "pNi->InImage.ScanMode = %d\n", int(r.scan.format));
    QM_LOG_AT(LEVEL_DRIVER, "(pNi->InImage.ScanMode & 0x7F) = %d\n", int(r.scan.format));
}

// One null or empty band refuses them all, even if the others have lines enough. Bands of 400 and
// 700 lines serve a height of 1000; with 400 and 500 the request fails.
bool BandsHoldScan(const MultiCropRequest &request)
{
    std::int64_t llLines = 0;
    for (const MULTIBANDIMAGE &band : request.bands) {
        if (!band.pBand || band.unLines == 0)
            return false;
        llLines += band.unLines;
    }
    return llLines >= request.scan.nHeight;
}

// The first check that fails decides the outcome and the message. Later checks lean on earlier
// ones: the bands are counted before they are walked, and the height is known to be usable before
// their lines are compared with it.
Ending Check(const MultiCropRequest &request)
{
    const ConstPage &scan = request.scan;
    const bool bBands = !request.bands.empty();
    if (request.resolution.nX <= 0 || request.resolution.nY <= 0)
        return {UNSUPPORTED_FUNCTION, "(Not support) error!(pNi->InImage.XRes == 0 || pNi->InImage.YRes == 0)"};
    if (request.bands.size() > MCD_MAX_BANDS)
        return {UNSUPPORTED_FUNCTION, "(Not support) error!(BandNum>30)"};
    // Pixels come either from the scan or from the bands. Bands are accepted only where nothing is
    // cut, since the later steps that make pages read the scan itself.
    if (scan.IsEmpty() || std::max(scan.nWidth, scan.nHeight) > LONGEST_SIDE ||
        (bBands ? !request.OnlyDetects() : !scan))
        return {UNSUPPORTED_FUNCTION, "Input variable error!"};
    if (bBands && !BandsHoldScan(request))
        return {NO_BUFFER, "Input variable error!"};
    if (scan.Bits() < 8 || FormatOfMode(unsigned(scan.format)) == Format::NONE)
        return {UNSUPPORTED_FUNCTION, "This mode not support!"};
    // Compares the level as the caller gave it, not the one that MultiCropBacking makes of it.
    if (request.background_in > BRIGHTEST_DARK_BACKING && !request.OnlyDetects())
        return {UNSUPPORTED_FUNCTION, "Not black background not support!"};
    return {};
}

// Null where the documents are cut out.
const char *WhyScanStaysWhole(MultiCropCut cut, const Analysis &analysis)
{
    // Run has already dealt with NO_MEMORY, so it needs no case here.
    if (analysis.finding == Finding::NO_BACKING)
        return "Return original image(may be not black background)!";
    if (analysis.finding == Finding::FILLED_SCAN)
        return "Return original image(document may be filled all image)! ";
    if (analysis.finding == Finding::NO_DOCUMENT)
        return "Didn't find out any document !";
    // Only Finding::DOCUMENTS is left at this point, so the list holds at least one document.
    if (LeavesScanAsItIs(cut, analysis.documents))
        return "Success (Single doc. deskew only & angle=0) ! ";
    return nullptr;
}

void SetSize(CutDocument &document, int nWidth, int nHeight)
{
    document.page.nWidth = nWidth;
    document.page.nHeight = nHeight;
}

void ReportPlaces(const Documents &documents, MultiCropAnswer &answer)
{
    QM_LOG(TIMED, "option=20 in\n");
    QM_LOG(TIMED, "(*DocOutNumber)=%d\n", documents.Count());
    answer.nDocuments = documents.Count();
    for (int i = 0; i < documents.Count(); ++i) {
        CutDocument &place = answer.documents[i];
        // The range leaves out its right and bottom side, so the plain difference is the size:
        // from 10 to 110 makes 100 columns.
        SetSize(place, Width(documents[i].range), Height(documents[i].range));
        place.x = Whole(documents[i].corners[0].x);
        place.y = Whole(documents[i].corners[0].y);
        QM_LOG(TIMED, "*(*pOutWidth+%d)=%d\n", i, place.page.nWidth);
        QM_LOG(TIMED, "*(*pOutHeight+%d)=%d\n", i, place.page.nHeight);
        QM_LOG(TIMED, "*(*pInXpoint+%d)=%d\n", i, place.x);
        QM_LOG(TIMED, "*(*pInYpoint+%d)=%d\n", i, place.y);
    }
}

// Pixels of four bytes are worked as three.
PackedPage WithoutFourthByte(const ConstPage &scan)
{
    // Other formats are not copied: the result refers to the caller's pixels, which must outlive
    // it.
    return scan.Bits() == 32 ? PackedWithoutPad(scan) : PackedPage{scan, nullptr};
}

Outcome HandBackDocuments(const MultiCropRequest &request, const Documents &documents, MultiCropAnswer &answer)
{
    // Has to come before any use of the pixels, because a request with bands has none in its scan.
    if (request.OnlyDetects()) {
        ReportPlaces(documents, answer);
        return SUCCESS;
    }
    const PackedPage scan = WithoutFourthByte(request.scan);
    if (const Outcome made = scan ? MakePages(request, scan, documents, answer) : NO_MEMORY; made.Failed())
        return made;
    // The first document exists here: Run passes a list with entries, and HandBackScan, which
    // passes an empty record, has changed the cut to SCAN.
    const Box *pBox = request.option.cut == MultiCropCut::BACKGROUND ? &documents[0].box : nullptr;
    return FinishPages(request, scan, pBox, answer) ? SUCCESS : NO_MEMORY;
}

// As one document, which is only turned.
Outcome HandBackScan(MultiCropRequest request, MultiCropAnswer &answer)
{
    // The place stays at 0, 0 and the page gets a size without pixels.
    if (request.OnlyDetects()) {
        answer.nDocuments = 1;
        SetSize(answer.documents[0], request.scan.nWidth, request.scan.nHeight);
        return SUCCESS;
    }
    // The request is a copy, so the caller's cut is untouched. Whatever was asked for, nothing is
    // cropped or straightened now, while the turn in the option stays in force.
    request.option.cut = MultiCropCut::SCAN;
    Documents documents;
    // The blank record, with a skew of 0, stands for the whole scan, so that both ways share the
    // making of pages.
    return documents.Add({}) ? HandBackDocuments(request, documents, answer) : NO_MEMORY;
}

Ending Run(const MultiCropRequest &request, MultiCropAnswer &answer)
{
    if (const Ending refusal = Check(request); refusal.outcome.Failed())
        return refusal;
    const Analysis analysis = FindDocuments(request);
    // Must be asked before the reasons below, which would otherwise take a failed analysis for one
    // with documents.
    if (analysis.finding == Finding::NO_MEMORY)
        return {NO_MEMORY};

    const char *szWhole = WhyScanStaysWhole(request.option.cut, analysis);
    const Outcome outcome =
        szWhole ? HandBackScan(request, answer) : HandBackDocuments(request, analysis.documents, answer);
    if (outcome.Failed())
        return {outcome};
    // Goes by the finding and not by szWhole: a single document that needs no straightening also
    // leaves the scan whole, but its angle was measured and is reported. The loop below relies on
    // the answer keeping the order of the analysis, with no more entries than it has.
    answer.bWholeScan = analysis.finding != Finding::DOCUMENTS;
    // Adding 0 makes 0 of -0.
    for (int i = 0; i < answer.nDocuments && !answer.bWholeScan; ++i)
        answer.documents[i].fAngle = float(Degrees(analysis.documents[i].range.theta)) + 0.0f;
    if (szWhole)
        return {SUCCESS, szWhole};
    QM_LOG(DRIVER, "\nmax_memory_size: %u bytes\n", analysis.max_memory_size);
    return {SUCCESS, "Success!"};
}
} // namespace

MultiCropAnswer MultiCropDeskew(const MultiCropRequest &request)
{
    const std::uint32_t unStart = Ticks();
    LogScope scope(LEVEL_DRIVER, LOG_HERE, RUN);
    LogRequest(request);
    MultiCropAnswer answer;
    const Ending ending = Run(request, answer);
    // Drops pages that were made before the failure, so a failed answer has an outcome and no
    // documents.
    if (ending.outcome.Failed())
        answer = {ending.outcome};
    if (ending.szMessage)
        QM_LOG(DRIVER_MESSAGE, "%s\n", ending.szMessage);
    LogOutAndTime(scope, unStart);
    return answer;
}
