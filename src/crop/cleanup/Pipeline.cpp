// The clean-up of a page that is cropped already: first a card is cut out of its pouch, then either dark borders go, or
// corners and bands are filled.
#include "base/Settings.h"
#include "crop/cleanup/Cleanup.h"
#include "image/Destination.h"
#include "platform/Locks.h"

namespace crop
{
namespace
{
constexpr LogForm CLEANUP = {LOG_API, "INT_EdgeCleanup"};

constexpr unsigned PAINTING_MODES = EDGE_FIXMODE | EDGE_FILLROUNDCORNER | EDGE_FILLCORNER; // in the fill colour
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

void ReadSettingsOnce(const char *szModel)
{
    if (!kept.settings)
        kept.settings = {ReadScannerSettings(szModel, "DocumentAnalysisAdaptiveMode").value_or(0) != 0,
                         ReadScannerSettings(szModel, "EdgeCleanup_EnableAutoTear").value_or(0) != 0,
                         ReadScannerSettings(szModel, "CDCEdgeFillBGFactorScale")};
}

Outcome RefuseClashingModes()
{
    QM_LOG(CLEANUP,
           "Error!! Don't support EDGE_AUTOMODE + EDGE_FIXMODE mode at the same time. Disable EDGE_AUTOMODE.\n");
    return BAD_SCAN_MODE;
}

EdgeBands<double> InchesOfBands(const CleanupRequest &request)
{
    const auto [nTop, nLeft, nRight, nBottom] = request.edges.bands;
    const double dDpiX = request.resolution.nX, dDpiY = request.resolution.nY;
    return {nTop / dDpiY, nLeft / dDpiX, nRight / dDpiX, nBottom / dDpiY};
}

// The window of the source that holds the card, on the rear of a duplex scan in the size of the front.
Outcome FindCard(const CleanupRequest &request, ConstPage &window)
{
    QM_LOG(CLEANUP, "EDGE_TAIWANIDCARD or EDGE_TAIWANIDCARDBORDER mode:\n");
    if (request.edges.Has(EDGE_TAIWANIDCARDBORDER))
        QM_LOG(CLEANUP, "Warning!! Don't support EDGE_TAIWANIDCARDBORDER mode. Change to EDGE_TAIWANIDCARD.\n");
    const bool bPaired = request.bPaired, bRear = request.bRearSide;
    if (!bPaired || !bRear)
        kept.frontCard.reset();
    const Outcome found = cdcLaminatorFixedSize(window, request.resolution, kept.frontCard);
    if (!found.Failed()) // a rear that failed may come again
        kept.frontCard = bPaired && !bRear ? std::optional(CardSize{window.nWidth, window.nHeight}) : std::nullopt;
    return found;
}

Outcome CleanAutomatically(const CleanupRequest &request, const Page &page)
{
    QM_LOG(CLEANUP, "EDGE_AUTOMODE or EDGE_AUTOTEARMODE mode:\n");
    const EdgeTreatment &edges = request.edges;
    const EdgeSettings &settings = *kept.settings;
    const int nLevel = settings.factorLevel.value_or(edges.nFactorLevel);
    BorderErosion erosion{.bAdaptive = settings.bAdaptiveMode || edges.nBacking >= ADAPTIVE_FROM_BACKING,
                          .bStrong = edges.Has(EDGE_AUTOTEARMODE) || settings.bAutoTear,
                          .bUnlimited = !edges.HasBands(),
                          .color = edges.fill,
                          .depth = InchesOfBands(request),
                          .nBacking = edges.nBacking,
                          .dFactor = cdcEdgeFillBGFactorScale(nLevel)};
    if (erosion.bStrong && !edges.Has(EDGE_AUTOTEARMODE))
        QM_LOG(CLEANUP, "Enable EDGE_AUTOTEARMODE by INI settings.\n");
    if (edges.Has(EDGE_DETECTDOCUMENTCOLOR)) {
        erosion.paint = BorderPaint::DOCUMENT_COLOR;
    } else if (erosion.bUnlimited) {
        QM_LOG(CLEANUP, "Enable lSetFillColor by setting lIsUnlimit = 1.\n");
        erosion.paint = BorderPaint::GIVEN_COLOR;
    }
    QM_LOG(CLEANUP,
           "EDGE_AUTOMODE: lAdaptiveModeEC=%d, lDoStrongDetect=%d, nEnableEdgeFillBGFactorScale=%d, "
           "lEdgeFillBGFactorScale=%d\n",
           erosion.bAdaptive, erosion.bStrong, settings.factorLevel.has_value(), nLevel);
    return cdcEdgeClean(page, page, request.resolution, erosion);
}

// Paints in place. The status is that of the last step that ran; `outcome` is that of the card search before it.
Outcome PaintEdges(const CleanupRequest &request, const Page &page, Outcome outcome)
{
    const EdgeTreatment &edges = request.edges;
    if (edges.Has(CLASHING_MODES))
        return RefuseClashingModes();
    if (edges.Has(EDGE_AUTOMODE))
        return CleanAutomatically(request, page);
    if (edges.unModes & (EDGE_FILLROUNDCORNER | EDGE_FILLCORNER)) {
        const bool bRound = edges.Has(EDGE_FILLROUNDCORNER);
        QM_LOG(CLEANUP, "%s mode:\n", bRound ? "EDGE_FILLROUNDCORNER" : "EDGE_FILLCORNER");
        outcome =
            cdcFillCorner(page, page, request.resolution, bRound ? CornerShape::ROUND : CornerShape::ANY, edges.fill);
    }
    if (outcome.Failed() || !edges.Has(EDGE_FIXMODE))
        return outcome;
    return cdcFillEdge(page, page, {}, request.resolution, InchesOfBands(request), edges.fill);
}

// Brings the window into *pDes, unless it is there as it should be, and paints it there.
Outcome MakeResult(const CleanupRequest &request, const ConstPage &source, const ConstPage &window, Outcome found,
                   std::uint8_t **pDes)
{
    const Format format = request.format;
    const int nFirstBit = request.nFirstBit;
    if (*pDes == window.pPixels && window.IsPacked() && window.format == format && nFirstBit == 0)
        return PaintEdges(request, PackedView(*pDes, window.nWidth, window.nHeight, format), found);

    Destination destination(pDes, source);
    if (const Outcome made = destination.Make(window.nWidth, window.nHeight, format); made.Failed())
        return made;
    if (format == Format::BW)
        CopyBits(window, nFirstBit, destination.page, *pDes);
    else
        ConvertLayout(window, destination.page);
    if (request.edges.Has(EDGE_TAIWANIDCARD))
        destination.HandOver(); // the card is the caller's, whatever becomes of its edges
    const Outcome painted = PaintEdges(request, destination.page, found);
    if (!painted.Failed())
        destination.HandOver();
    return painted;
}

} // namespace
} // namespace crop

using namespace crop;

CleanupAnswer CleanEdges(const ConstPage &page, CleanupRequest request, std::uint8_t **pDes)
{
    ReadSettingsOnce(request.szModel);
    EdgeTreatment &edges = request.edges;
    if (!edges.DoesAnything())
        return {SUCCESS};
    if (edges.Has(EDGE_DETECTDOCUMENTCOLOR) && (edges.unModes & PAINTING_MODES))
        if (const Outcome measured = MeasureDocumentColor(page, request.resolution, edges.bands, edges.fill);
            measured.Failed())
            return {measured};
    if (edges.Has(CLASHING_MODES) && !edges.Has(EDGE_TAIWANIDCARD)) // a card is cut out first all the same
        return {RefuseClashingModes()};

    ConstPage window = page;
    const Outcome found = edges.Has(EDGE_TAIWANIDCARD) ? FindCard(request, window) : SUCCESS;
    if (found.Failed())
        return {found};
    return {MakeResult(request, page, window, found, pDes), window.nWidth, window.nHeight};
}

void ResetEdgeCleanup()
{
    const platform::Hold busy(platform::LOCK_CROP);
    kept.frontCard.reset();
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
