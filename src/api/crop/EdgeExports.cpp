// The edges and corners of a page that is cropped already.
#include "api/crop/EdgeExports.h"

#include "api/crop/CropRequest.h"
#include "api/ExportFrame.h"

namespace
{
// Cleans the edges of a page or searches its corners for dog-ears, as the caller's record asks.
// EdgeCleanup sets up the frame and the crop lock, and INT_EdgeCleanup does the work for it and
// for callers that hold both already. The record is input and output at once: the requested modes
// are read from it, and OutMode and the result size are written back, which the dump in
// EdgeCleanup then relies on. DetectDogEar shares only the reading of the record and hands no
// image out.
constexpr LogForm CLEANUP = {LOG_API, "INT_EdgeCleanup"};

// JPEGACCESS is refused on either side, since the bits of both modes are joined before the test. A
// black-and-white page may ask for EDGE_FIXMODE and EDGE_DETECTDOCUMENTCOLOR; one further bit is
// enough to refuse it.
Outcome CheckModes(const NIDATA &ni)
{
    const NIOUTIMAGE &out = ni.OutImage;
    if ((ni.InImage.ScanMode | out.OutMode) & JPEGACCESS) {
        QM_LOG(CLEANUP, "Not support mode!!pNi->InImage.ScanMode=%d, pNi->OutImage.OutMode=%d\n", ni.InImage.ScanMode,
               out.OutMode);
        return {ERR_BADVALUE, SS_FUNCTIONUNSPPORTED};
    }
    if (IsBlackAndWhite(ni) && (out.EdgeCleanup & ~(EDGE_FIXMODE | EDGE_DETECTDOCUMENTCOLOR))) {
        QM_LOG(CLEANUP, "Not support mode!!pNi->InImage.BitsPerPixel=%d\n", ni.InImage.BitsPerPixel);
        return BAD_SCAN_MODE;
    }
    return SUCCESS;
}

// Only colour may come out in another layout.
Format FormatOfResult(const NIDATA &ni)
{
    // Both formats need more than 8 bits before the wanted one counts. A gray source with a colour
    // OutMode stays gray, and a colour source with a gray OutMode keeps its own layout.
    const Format given = FormatOfSource(ni), wanted = FormatOfMode(ni.OutImage.OutMode);
    return LayoutOf(given).nBits > 8 && LayoutOf(wanted).nBits > 8 ? wanted : given;
}

CleanupRequest CleanupRequestOf(const NIDATA &ni)
{
    // A resolution of 0 counts as 300. For black and white, nFirstBit is the place of the first
    // pixel within its byte: x = 13 gives 5. An even CurPages means the rear, and so does 0.
    return {.resolution = {ni.InImage.XRes ? ni.InImage.XRes : 300, ni.InImage.YRes ? ni.InImage.YRes : 300},
            .format = FormatOfResult(ni),
            .nFirstBit = FormatOfSource(ni) == Format::BW ? ni.InImage.x % 8 : 0,
            .szModel = ni.Model,
            .bRearSide = ni.InImage.CurPages % 2 == 0,
            .bPaired = ni.InImage.ScanType == DUPLEX && !(ni.OutImage.AutoCrop & AUTOCROP_SIDES_APART),
            .edges = EdgeTreatmentOf(ni)};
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
    const int nRequest = ni.OutImage.DetectDogEar;
    const std::uint8_t byBacking = ni.InImage.BackgroundColor;
    // The shift binds tighter than the AND, so the mask moves down one bit per corner. If only the
    // second corner is left out, unCorners becomes 1 + 4 + 8 = 13. If the masked length is 10,
    // dLength is 0.8.
    DogEarSearch search{.dLength = (nRequest & DOGEAR_LENGTH) * 0.08,
                        .fill = EdgeTreatmentOf(ni).fill,
                        .backing = {byBacking, byBacking, byBacking}};
    for (int nCorner = 0; nCorner < 4; ++nCorner)
        if (!(nRequest & DOGEAR_NOT_TOPLEFT >> nCorner))
            search.unCorners |= 1u << nCorner;
    return search;
}

Outcome CheckAndClean(const std::uint8_t *pSrc, std::uint8_t **pDes, NIDATA &ni)
{
    // Written before the first check, so that a refused call, or one that yields no new image,
    // still reports the size of the input.
    ni.OutImage.ImageWidth = ni.InImage.Pixel;
    ni.OutImage.ImageHeight = ni.InImage.Line;
    if (!pSrc || !pDes)
        return NO_BUFFER;
    const EdgeTreatment edges = EdgeTreatmentOf(ni);
    QM_LOG(CLEANUP, "In: pNi->OutImage.EdgeCleanup=0x%02X, pNi->OutImage.EdgeAutoModeFactor=%d\n", edges.unModes,
           ni.OutImage.EdgeAutoModeFactor);
    QM_LOG(CLEANUP,
           "In: pNi->OutImage.Edge.Top=%d, pNi->OutImage.Edge.Left=%d, pNi->OutImage.Edge.Right=%d, "
           "pNi->OutImage.Edge.Bottom=%d\n",
           edges.bands.top, edges.bands.left, edges.bands.right, edges.bands.bottom);
    if (const Outcome checked = CheckModes(ni); checked.Failed())
        return checked;
    // Must come before CleanupRequestOf, because FormatOfResult reads OutMode.
    if (ni.OutImage.OutMode == 0)
        ni.OutImage.OutMode = ni.InImage.ScanMode;

    // Stays empty when no treatment is asked for. CleanEdges is called even then, and the source
    // format is not checked.
    ConstPage source;
    if (edges.DoesAnything()) {
        if (FormatOfSource(ni) == Format::NONE)
            return UNSUPPORTED_SCAN_MODE;
        source = SourceRegion(pSrc, ni);
        if (source.IsEmpty())
            return BAD_DATA;
    }
    const CleanupAnswer cleaned = CleanEdges(source, CleanupRequestOf(ni), pDes);
    if (cleaned.nWidth > 0)
        WriteResultSize(ni, cleaned.nWidth, cleaned.nHeight);
    return cleaned.outcome;
}
} // namespace

Outcome INT_EdgeCleanup(const std::uint8_t *pSrc, std::uint8_t **pDes, NIDATA &ni)
{
    QM_LOG(CLEANUP, "In\n");
    const Outcome outcome = CheckAndClean(pSrc, pDes, ni);
    QM_LOG(CLEANUP, "lOut=%d, lStatus=%d\n", outcome.lResult, outcome.lStatus);
    return outcome;
}

int32_t EdgeCleanup(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *, int32_t *pStatus)
{
    const ExportRules rules{.bRegion = true, .szSourceDump = "QMEC_XXXX_pSrc.tif", .lock = platform::LOCK_CROP};
    return ExportFrame::Run({LOG_HERE, pSrc, pNi, pStatus, rules}, [&](ExportFrame &frame) -> Outcome {
        const NIDATA &ni = frame.ni;
        const Outcome outcome = INT_EdgeCleanup(pSrc, pDes, frame.ni);
        // frame.ni is the record that INT_EdgeCleanup has just updated. Without a treatment *pDes
        // is not looked at, as it need not hold a result.
        if (outcome.Failed() || !EdgeTreatmentOf(ni).DoesAnything())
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
        // Leaving out four corners or giving a length of 0 makes the call a success without a
        // search. This comes before CheckDogEarPage, so such a call does not fail for its format
        // there.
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
