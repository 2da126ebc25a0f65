// The edges and corners of a page that is cropped already.
#include "api/crop/EdgeExports.h"

#include "api/ExportFrame.h"
#include "base/Settings.h"
#include "crop/cleanup/Cleanup.h"
#include "image/Destination.h"

#define LOG_CLEANUP(...) QM_LOG_AS(LOG_API, "INT_EdgeCleanup", __VA_ARGS__)

namespace
{
constexpr unsigned PAINTING_MODES = EDGE_FIXMODE | EDGE_FILLROUNDCORNER | EDGE_FILLCORNER; // in the fill colour
constexpr unsigned WORKING_MODES = PAINTING_MODES | EDGE_AUTOMODE | EDGE_TAIWANIDCARD;
constexpr unsigned CLASHING_MODES = EDGE_AUTOMODE | EDGE_FIXMODE;

struct EdgeSettings {
    bool bAdaptiveMode, bAutoTear;
    std::optional<std::int32_t> factorLevel;
};

// Under LOCK_CROP.
struct {
    std::optional<EdgeSettings> settings; // read once in the life of the process
    std::optional<CardSize> frontCard;    // of a duplex scan, until its rear comes
} kept;

void ReadSettingsOnce(const NIDATA &ni)
{
    if (!kept.settings)
        kept.settings = {ReadScannerSettings(ni.Model, "DocumentAnalysisAdaptiveMode").value_or(0) != 0,
                         ReadScannerSettings(ni.Model, "EdgeCleanup_EnableAutoTear").value_or(0) != 0,
                         ReadScannerSettings(ni.Model, "CDCEdgeFillBGFactorScale")};
}

bool IsBlackAndWhite(const NIDATA &ni)
{
    return ni.InImage.BitsPerPixel == 1 || ScanModeOf(ni) == BWIMAGE;
}

PaintColor FillColorOf(const NIDATA &ni)
{
    const NIOUTIMAGE &out = ni.OutImage;
    if (ni.InImage.BitsPerPixel > 8)
        return {out.Color.BackgroundColorR, out.Color.BackgroundColorG, out.Color.BackgroundColorB};
    const int nLevel = !IsBlackAndWhite(ni) ? out.Gray.BackgroundColor : out.BW.BackgroundColor > 127 ? 255 : 0;
    return {nLevel, nLevel, nLevel};
}

struct CleanupRequest {
    const NIDATA &ni;
    unsigned unMode = ni.OutImage.EdgeCleanup;
    Resolution resolution = {ni.InImage.XRes ? ni.InImage.XRes : 300, ni.InImage.YRes ? ni.InImage.YRes : 300};
    EdgeBands<int> bands = {ni.OutImage.Edge.Top, ni.OutImage.Edge.Left, ni.OutImage.Edge.Right,
                            ni.OutImage.Edge.Bottom};
    PaintColor fill = FillColorOf(ni);

    bool Has(unsigned unBits) const { return (unMode & unBits) == unBits; }
};

// One step of the clean-up, between the lines that tell its name and its outcome.
template <class Step> Outcome LoggedStep(const char *szName, Step step)
{
    QM_LOG_AS(LOG_STEP, szName, "In\n");
    const Outcome outcome = step();
    QM_LOG_AS(LOG_STEP, szName, "Out: *plStatus=%d\n", outcome.lStatus);
    QM_LOG_AS(LOG_STEP, szName, "MSGOut: %d\n", outcome.lResult);
    return outcome;
}

Outcome CheckModes(const NIDATA &ni)
{
    const NIOUTIMAGE &out = ni.OutImage;
    if ((ni.InImage.ScanMode | out.OutMode) & JPEGACCESS) {
        LOG_CLEANUP("Not support mode!!pNi->InImage.ScanMode=%d, pNi->OutImage.OutMode=%d\n", ni.InImage.ScanMode,
                    out.OutMode);
        return {ERR_BADVALUE, SS_FUNCTIONUNSPPORTED};
    }
    if (IsBlackAndWhite(ni) && (out.EdgeCleanup & ~(EDGE_FIXMODE | EDGE_DETECTDOCUMENTCOLOR))) {
        LOG_CLEANUP("Not support mode!!pNi->InImage.BitsPerPixel=%d\n", ni.InImage.BitsPerPixel);
        return BAD_SCAN_MODE;
    }
    return SUCCESS;
}

Outcome RefuseClashingModes()
{
    LOG_CLEANUP("Error!! Don't support EDGE_AUTOMODE + EDGE_FIXMODE mode at the same time. Disable EDGE_AUTOMODE.\n");
    return BAD_SCAN_MODE;
}

// Only colour may come out in another layout.
Format FormatOfResult(const NIDATA &ni)
{
    const Format given = FormatOfSource(ni), wanted = FormatOfMode(ni.OutImage.OutMode);
    return LayoutOf(given).nBits > 8 && LayoutOf(wanted).nBits > 8 ? wanted : given;
}

// The window of the source that holds the card, on the rear of a duplex scan in the size of the front.
Outcome FindCard(const CleanupRequest &request, ConstPage &window)
{
    LOG_CLEANUP("EDGE_TAIWANIDCARD or EDGE_TAIWANIDCARDBORDER mode:\n");
    if (request.Has(EDGE_TAIWANIDCARDBORDER))
        LOG_CLEANUP("Warning!! Don't support EDGE_TAIWANIDCARDBORDER mode. Change to EDGE_TAIWANIDCARD.\n");
    const NIDATA &ni = request.ni;
    const bool bPaired = ni.InImage.ScanType == DUPLEX && !(ni.OutImage.AutoCrop & AUTOCROP_SIDES_APART);
    const bool bRear = ni.InImage.CurPages % 2 == 0;
    if (!bPaired || !bRear)
        kept.frontCard.reset();
    const Outcome found = LoggedStep("cdcLaminatorFixedSize",
                                     [&] { return cdcLaminatorFixedSize(window, request.resolution, kept.frontCard); });
    if (!found.Failed()) // a rear that failed may come again
        kept.frontCard = bPaired && !bRear ? std::optional(CardSize{window.nWidth, window.nHeight}) : std::nullopt;
    return found;
}

Outcome CleanAutomatically(const CleanupRequest &request, const Page &page)
{
    LOG_CLEANUP("EDGE_AUTOMODE or EDGE_AUTOTEARMODE mode:\n");
    const NIDATA &ni = request.ni;
    const EdgeSettings &settings = *kept.settings;
    const auto [nTop, nLeft, nRight, nBottom] = request.bands;
    const double dDpiX = request.resolution.nX, dDpiY = request.resolution.nY;
    BorderErosion erosion{.bAdaptive = settings.bAdaptiveMode || ni.InImage.BackgroundColor >= 96,
                          .bStrong = request.Has(EDGE_AUTOTEARMODE) || settings.bAutoTear,
                          .bUnlimited = nTop + nLeft + nRight + nBottom == 0,
                          .color = FillColorOf(ni),
                          .depth = {nTop / dDpiY, nLeft / dDpiX, nRight / dDpiX, nBottom / dDpiY},
                          .nBacking = ni.InImage.BackgroundColor,
                          .nFactorLevel = settings.factorLevel.value_or(ni.OutImage.EdgeAutoModeFactor)};
    if (erosion.bStrong && !request.Has(EDGE_AUTOTEARMODE))
        LOG_CLEANUP("Enable EDGE_AUTOTEARMODE by INI settings.\n");
    if (request.Has(EDGE_DETECTDOCUMENTCOLOR)) {
        erosion.paint = BorderPaint::DOCUMENT_COLOR;
    } else if (erosion.bUnlimited) {
        LOG_CLEANUP("Enable lSetFillColor by setting lIsUnlimit = 1.\n");
        erosion.paint = BorderPaint::GIVEN_COLOR;
    }
    LOG_CLEANUP("EDGE_AUTOMODE: lAdaptiveModeEC=%d, lDoStrongDetect=%d, nEnableEdgeFillBGFactorScale=%d, "
                "lEdgeFillBGFactorScale=%d\n",
                erosion.bAdaptive, erosion.bStrong, settings.factorLevel.has_value(), erosion.nFactorLevel);
    return LoggedStep("cdcEdgeClean", [&] { return OutcomeOfCrop(QMEdgeClean(page, request.resolution, erosion)); });
}

// In place. The status is that of the last step, the finding of the card among them.
Outcome PaintEdges(const CleanupRequest &request, const Page &page, Outcome outcome)
{
    if (request.Has(CLASHING_MODES))
        return RefuseClashingModes();
    if (request.Has(EDGE_AUTOMODE))
        return CleanAutomatically(request, page);
    if (request.unMode & (EDGE_FILLROUNDCORNER | EDGE_FILLCORNER)) {
        const bool bRound = request.Has(EDGE_FILLROUNDCORNER);
        LOG_CLEANUP("%s mode:\n", bRound ? "EDGE_FILLROUNDCORNER" : "EDGE_FILLCORNER");
        const CornerShape shape = bRound ? CornerShape::ROUND : CornerShape::ANY;
        outcome = LoggedStep("cdcFillCorner", [&] {
            return OutcomeOfCrop(QMFillCorner(page, request.resolution, shape, request.fill));
        });
    }
    if (outcome.Failed() || !request.Has(EDGE_FIXMODE))
        return outcome;
    return LoggedStep("cdcFillEdge", [&] {
        QMFillEdge(page, request.bands, request.fill);
        return SUCCESS;
    });
}

// Brings the window into *pDes, unless it is there as it should be, and paints it there.
Outcome MakeResult(const CleanupRequest &request, const ConstPage &source, const ConstPage &window, Outcome found,
                   std::uint8_t **pDes)
{
    const Format format = FormatOfResult(request.ni);
    const int nFirstBit = format == Format::BW ? request.ni.InImage.x % 8 : 0;
    if (*pDes == window.pPixels && window.IsPacked() && window.format == format && nFirstBit == 0)
        return PaintEdges(request, PackedView(*pDes, window.nWidth, window.nHeight, format), found);

    Destination destination(pDes, source);
    if (const Outcome made = destination.Make(window.nWidth, window.nHeight, format); made.Failed())
        return made;
    if (format == Format::BW)
        CopyBits(window, nFirstBit, destination.page, *pDes);
    else
        ConvertLayout(window, destination.page);
    if (request.Has(EDGE_TAIWANIDCARD))
        destination.HandOver(); // the card is the caller's, whatever becomes of its edges
    const Outcome painted = PaintEdges(request, destination.page, found);
    if (!painted.Failed())
        destination.HandOver();
    return painted;
}

Outcome CheckDogEarPage(const NIDATA &ni)
{
    const Format format = FormatOfSource(ni);
    if (format == Format::NONE || (format != Format::GRAY && LayoutOf(FormatOfMode(ni.InImage.ScanMode)).nBits <= 8))
        return UNSUPPORTED_BITS;
    return SUCCESS;
}

// The request names the corners to leave out, from its highest bit down.
DogEarSearch DogEarSearchOf(const NIDATA &ni)
{
    const int nRequest = ni.OutImage.DetectDogEar, nBacking = ni.InImage.BackgroundColor;
    DogEarSearch search{.dLength = (nRequest & DOGEAR_LENGTH) * 0.08,
                        .fill = FillColorOf(ni),
                        .backing = {nBacking, nBacking, nBacking}};
    for (int nCorner = 0; nCorner < 4; ++nCorner)
        if (!(nRequest & DOGEAR_NOT_TOPLEFT >> nCorner))
            search.unCorners |= 1u << nCorner;
    return search;
}

Outcome cdcDetectDogEar(const ConstPage &page, Resolution resolution, const DogEarSearch &search)
{
    LogScope scope(LOG_STEP, LOG_HERE, MESSAGES);
    const DogEarResult result = QMDetectDogEar(page, resolution, search);
    const Outcome outcome = OutcomeOfCrop(result.nMessage);
    QM_LOG(LOG_STEP, "Out: plDoHaveDogEar[0]=%d\n", result.bFound);
    QM_LOG(LOG_STEP, "Out: plStatus[0]=%d\n", outcome.lStatus);
    scope.Out(outcome.lResult);
    QM_LOG_AS(LOG_API, "DetectDogEar", "Out: lDoHaveDogEar=%d\n", result.bFound);
    return result.bFound ? Outcome{0, SS_DOGEAR} : outcome;
}

Outcome CheckAndClean(const std::uint8_t *pSrc, std::uint8_t **pDes, NIDATA &ni)
{
    ni.OutImage.ImageWidth = ni.InImage.Pixel;
    ni.OutImage.ImageHeight = ni.InImage.Line;
    if (!pSrc || !pDes)
        return NO_BUFFER;
    CleanupRequest request{ni};
    LOG_CLEANUP("In: pNi->OutImage.EdgeCleanup=0x%02X, pNi->OutImage.EdgeAutoModeFactor=%d\n", request.unMode,
                ni.OutImage.EdgeAutoModeFactor);
    LOG_CLEANUP("In: pNi->OutImage.Edge.Top=%d, pNi->OutImage.Edge.Left=%d, pNi->OutImage.Edge.Right=%d, "
                "pNi->OutImage.Edge.Bottom=%d\n",
                request.bands.top, request.bands.left, request.bands.right, request.bands.bottom);
    if (const Outcome checked = CheckModes(ni); checked.Failed())
        return checked;
    if (ni.OutImage.OutMode == 0)
        ni.OutImage.OutMode = ni.InImage.ScanMode;
    ReadSettingsOnce(ni);
    if (!(request.unMode & WORKING_MODES))
        return SUCCESS;

    if (FormatOfSource(ni) == Format::NONE)
        return UNSUPPORTED_SCAN_MODE;
    const ConstPage source = SourceRegion(pSrc, ni);
    if (source.IsEmpty())
        return BAD_DATA;
    if (request.Has(EDGE_DETECTDOCUMENTCOLOR) && (request.unMode & PAINTING_MODES))
        if (const Outcome measured = MeasureDocumentColor(source, request.resolution, request.bands, request.fill);
            measured.Failed())
            return measured;
    if (request.Has(CLASHING_MODES) && !request.Has(EDGE_TAIWANIDCARD)) // a card is cut out first all the same
        return RefuseClashingModes();

    ConstPage window = source;
    const Outcome found = request.Has(EDGE_TAIWANIDCARD) ? FindCard(request, window) : SUCCESS;
    if (found.Failed())
        return found;
    WriteResultSize(ni, window.nWidth, window.nHeight);
    return MakeResult(request, source, window, found, pDes);
}
} // namespace

Outcome INT_EdgeCleanup(const std::uint8_t *pSrc, std::uint8_t **pDes, NIDATA &ni)
{
    LOG_CLEANUP("In\n");
    const Outcome outcome = CheckAndClean(pSrc, pDes, ni);
    LOG_CLEANUP("lOut=%d, lStatus=%d\n", outcome.lResult, outcome.lStatus);
    return outcome;
}

int32_t EdgeCleanup(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *, int32_t *pStatus)
{
    const ExportRules rules{.bRegion = true, .szSourceDump = "QMEC_XXXX_pSrc.tif", .lock = platform::LOCK_CROP};
    return ExportFrame::Run({LOG_HERE, pSrc, pNi, pStatus, rules}, [&](ExportFrame &frame) -> Outcome {
        const NIDATA &ni = frame.ni;
        const Outcome outcome = INT_EdgeCleanup(pSrc, pDes, frame.ni);
        if (outcome.Failed() || !(ni.OutImage.EdgeCleanup & WORKING_MODES))
            return outcome;
        frame.LogResult(*pDes);
        frame.Dump("QMEC_XXXX_pDes.tif",
                   PackedView(*pDes, int(ni.OutImage.ImageWidth), int(ni.OutImage.ImageHeight), FormatOfResult(ni)));
        return outcome;
    });
}

int32_t DetectDogEar(const uint8_t *pSrc, uint8_t **, NIDATA *pNi, void *, int32_t *pStatus)
{
    const Export call{LOG_HERE, pSrc, pNi, pStatus, {.bRegion = true, .szSourceDump = "QMDDE_XXXX_pSrc.tif"}};
    return ExportFrame::Run(call, [&](ExportFrame &frame) -> Outcome {
        const NIDATA &ni = frame.ni;
        QM_LOG_FROM(LOG_API, call.place, "In: pNi->OutImage.DetectDogEar=0x%02X\n", ni.OutImage.DetectDogEar);
        if (!pSrc) {
            QM_LOG_FROM(LOG_API, call.place, "Error!!Illegal input buffer: pSrc=%p\n", nullptr);
            return NO_BUFFER;
        }
        if (ScanModeOf(ni) < GRAYIMAGE || ni.InImage.BitsPerPixel == 1) {
            QM_LOG_FROM(LOG_API, call.place,
                        "Error!!Bad value: pNi->InImage.ScanMode=0x%02X, pNi->InImage.BitsPerPixel=%d\n",
                        ni.InImage.ScanMode, ni.InImage.BitsPerPixel);
            return UNSUPPORTED_SCAN_MODE;
        }
        const DogEarSearch search = DogEarSearchOf(ni);
        if (search.unCorners == 0 || search.dLength == 0) {
            QM_LOG_FROM(LOG_API, call.place, "Bypass: pNi->OutImage.DetectDogEar=0x%2X\n", ni.OutImage.DetectDogEar);
            return SUCCESS;
        }
        if (const Outcome checked = CheckDogEarPage(ni); checked.Failed())
            return checked;
        return frame.Guard("DetectDogEar:cdcDetectDogEar",
                           [&] { return cdcDetectDogEar(frame.Source(), ResolutionOf(ni), search); });
    });
}
