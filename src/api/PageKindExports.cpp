// What kind of page it is: whether it needs colour, which resolution it deserves, text or photo, an identity card.
#include "analysis/kind/AutoColor.h"
#include "analysis/kind/AutoResolution.h"
#include "analysis/kind/ChinaIDCard.h"
#include "analysis/kind/DocumentType.h"
#include "api/ExportFrame.h"
#include "api/GrayExports.h"
#include "base/DeviceGroup.h"
#include "bilevel/g4/G4Tiff.h"
#include "bilevel/lThreshold.h"
#include "image/Destination.h"
#include "image/PixelFormats.h"

#include <atomic>
#include <cstring>

// ---- Colour ----

namespace
{
// Copies the page with its stride.
Outcome CopyColorPage(const ConstPage &src, std::uint8_t **pDes)
{
    // If the caller's buffer is the source itself, the page is already in place, and memcpy must
    // not be given overlapping blocks.
    if (*pDes != src.pPixels) {
        Destination destination(pDes, src);
        // The destination takes the source's stride as well as its size, so one memcpy of
        // src.Extent() bytes fills it. With another stride the rows would land in the wrong
        // places.
        if (const Outcome made = destination.Make(src.nWidth, src.nHeight, src.format, src.nBytesPerLine);
            made.Failed())
            return made;
        std::memcpy(destination.page.pPixels, src.pPixels, src.Extent());
        destination.HandOver();
    }
    return {0, SS_COLORPAGE};
}

// Converts with the threshold that stands in the record. A BytesPerLine of 0 is filled in from the
// page width and stays in the record, where ConvertPlainPage reads it afterwards.
Outcome ThresholdFixed(const ConstPage &src, std::uint8_t **pDes, NIDATA &ni)
{
    NIBWOUTPUT &bw = ni.OutImage.BW;
    if (bw.BytesPerLine == 0)
        bw.BytesPerLine = std::uint16_t(BytesOfPixels(src.nWidth, Format::BW));
    if (bw.BytesPerLine != 0 && src.nHeight != 0) {
        Destination destination(pDes, src);
        if (const Outcome made = destination.Make(8 * bw.BytesPerLine, src.nHeight, Format::BW); made.Failed())
            return made;
        // The destination is a whole number of bytes wide, which the source need not be. With 126
        // bytes per line and a page of 1000 pixels, 1008 columns are made and Color2BW gets a view
        // of the first 1000.
        const Page packed = destination.page.Region(0, 0, src.nWidth, src.nHeight);
        if (const std::int32_t lResult = Color2BW(src, packed, bw.Threshold, bw.BackgroundColor, bw.ColorFilter))
            return {lResult, SS_CONVERSIONFAILED};
        destination.HandOver();
    }
    // Group 4 encodes the size that stands in OutImage. If that is this page's size, as a crop leaves it, it is kept;
    // any other size is left over from an earlier page and is replaced.
    if (ni.OutImage.ImageWidth != ni.InImage.Pixel || ni.OutImage.ImageHeight != ni.InImage.Line)
        WriteResultSize(ni, 8 * bw.BytesPerLine, src.nHeight);
    // A Group 4 failure comes back with SS_BWPAGE still beside it; ConvertPlainPage then puts
    // SS_CONVERSIONFAILED in its place.
    return {AsksForG4(ni) ? SaveResultAsG4(ni, pDes) : 0, SS_BWPAGE};
}

// Follows OutMode once the page is known to need no colour. The gray bit is tested first, so it
// wins if both are set; with neither bit the verdict goes back and *pDes stays as it was.
Outcome ConvertPlainPage(const ExportFrame &frame, const ConstPage &src, std::uint8_t **pDes, NIDATA &ni)
{
    if (ni.OutImage.OutMode & GRAYIMAGE) {
        WriteResultSize(ni, src.nWidth, src.nHeight);
        return frame.Guard("AutoColorDetection:GrayQuality", [&] { return INT_GrayQuality(src.pPixels, pDes, ni); });
    }
    if (!(ni.OutImage.OutMode & BWIMAGE))
        return {0, SS_BWPAGE};
    const Outcome converted = frame.Guard("AutoColorDetection:Threshold", [&] {
        return ni.OutImage.BW.Mode == BWMODE_FIXED ? ThresholdFixed(src, pDes, ni)
                                                   : INT_lThreshold(src.pPixels, pDes, ni);
    });
    // This waits for the conversion, because BytesPerLine may be filled in there and Group 4 may
    // still need the size that stood in the record. The width counts the padding: 126 bytes per
    // line give 1008. It is written after a failure too.
    WriteResultSize(ni, 8 * ni.OutImage.BW.BytesPerLine, src.nHeight);
    return converted.Failed() ? Outcome{converted.lResult, SS_CONVERSIONFAILED} : converted;
}

// The status from AutoColor decides the way: SS_COLORPAGE copies the page, another successful
// status converts it. If the detection or the conversion fails, the result becomes ERR_ENGINE and
// the status tells the cause.
Outcome DetectColor(ExportFrame &frame, std::uint8_t **pDes)
{
    NIDATA &ni = frame.ni;
    if (ni.InImage.ScanMode < COLORIMAGE)
        return BAD_WITHOUT_COLOR;
    QM_LOG_AS(LOG_API, "AutoColorDetection", "ACThreshold=%d\n", ni.OutImage.ACThreshold);
    if (ni.InImage.BitsPerPixel != 24)
        return BAD_BITS;

    const ConstPage src = frame.Source();
    const Outcome verdict = AutoColor(src, ni);
    if (verdict.Failed())
        return {ERR_ENGINE, verdict.lStatus};
    // A null *pDes does not ask for a new buffer here: the caller then gets the verdict alone.
    const bool bWantsPage = pDes && *pDes;
    if (verdict.lStatus == SS_COLORPAGE) {
        // For a colour page the size is written even if the caller wants no page; a plain page
        // without a buffer leaves the record's size alone.
        WriteResultSize(ni, src.nWidth, src.nHeight);
        QM_LOG(AUTOCOLOR_LINE, "AutoColor out - Color\n");
        return bWantsPage ? frame.Guard("AutoColorDetection", [&] { return CopyColorPage(src, pDes); }) : verdict;
    }
    if (!bWantsPage) {
        QM_LOG(AUTOCOLOR_LINE, "AutoColor out - !Des\n");
        return verdict;
    }
    const Outcome converted = ConvertPlainPage(frame, src, pDes, ni);
    QM_LOG(AUTOCOLOR_LINE, "AutoColor out - BW, out: %d, status: %d\n", converted.lResult, converted.lStatus);
    return converted.Failed() ? Outcome{ERR_ENGINE, converted.lStatus} : converted;
}
} // namespace

int32_t AutoColorDetection(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *, int32_t *pStatus)
{
    const ExportRules rules{.bSourceFirst = true, .noRecord = BAD_DATA, .fault = {ERR_ENGINE, 0}};
    return ExportFrame::Run({LOG_HERE, pSrc, pNi, pStatus, rules}, [&](ExportFrame &frame) -> Outcome {
        const Outcome outcome = DetectColor(frame, pDes);
        QM_LOG_AS(LOG_API, "AutoColorDetection", "Out=%d, Status=%d\n", outcome.lResult, outcome.lStatus);
        return outcome;
    });
}

// ---- Resolution ----

namespace
{
void LogResolutionRequest(const LogPlace &entry, const NIDATA &ni)
{
    const NIINIMAGE &in = ni.InImage;
    QM_LOG_FROM(LOG_API, entry, "AutoResolution in\n");
    QM_LOG_FROM(LOG_PLAIN, entry,
                "pNi->InImage.Pixel=%d\n pNi->InImage.Line=%d \n pNi->InImage.BytesPerLine=%d \n "
                "pNi->InImage.ScanMode=%d \n pNi->InImage.XRes=%d \n pNi->InImage.YRes=%d\n pNi->OutImage.Option=%d\n "
                "pNi->OutImage.OutMode=%d\n",
                in.Pixel, in.Line, in.BytesPerLine, in.ScanMode, in.XRes, in.YRes, ni.OutImage.Option,
                ni.OutImage.OutMode);
}
} // namespace

int32_t AutoResolution(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *, int32_t *pStatus)
{
    const Export call{LOG_HERE, pSrc, pNi, pStatus, {.szSourceDump = "AutoResolution_in.tif"}};
    return ExportFrame::Run(call, [&](ExportFrame &frame) -> Outcome {
        LogResolutionRequest(call.place, frame.ni);
        // XRes must match exactly, and YRes is not looked at. The test comes before that of pSrc,
        // so a wrong resolution is reported even when the source is missing too.
        if (frame.ni.InImage.XRes != AUTORESOLUTION_SCAN_DPI)
            return UNSUPPORTED_FUNCTION;
        if (!pSrc)
            return NO_BUFFER;
        // On success the status is the resolution found, in dpi, not one of the SS_ codes.
        const Outcome outcome = DoAutoResolution(frame.Source(), pDes, frame.ni);
        if (outcome.Failed())
            QM_LOG_FROM(LOG_API, call.place, "AutoResolution out(Error code: %id)\n", outcome.lResult);
        else
            QM_LOG_FROM(LOG_API, call.place, "AutoResolution out(Success: %d dpi)\n", outcome.lStatus);
        return outcome;
    });
}

// ---- Document type ----

namespace
{
constexpr LogForm TYPE_LINE = {LOG_API, "DocumentType"};

// The threshold is read once, for the model of the first page, and holds for the life of the process.
int PhotoThreshold(const char *szModel)
{
    constexpr int UNREAD = -1;
    static std::atomic<int> nThreshold{UNREAD};
    // Two threads may both find the threshold unread and read the setting. The exchange stores the
    // first value alone, and returning what is stored gives both threads the same threshold.
    if (int nSeen = nThreshold; nSeen == UNREAD)
        nThreshold.compare_exchange_strong(nSeen, ReadPhotoThreshold(szModel));
    return nThreshold;
}

// Turns the type into the status of the export. A verdict with none of the four types passes its
// own outcome on, which is how a failure of the detection gets out.
Outcome Answer(const TypeVerdict &verdict)
{
    switch (verdict.type) {
    case QMDTType_Text:
        return {0, SS_DOCTYPE_1};
    case QMDTType_Photo:
        return {0, SS_DOCTYPE_2};
    case QMDTType_Card:
        QM_LOG(TYPE_LINE, "QMDTType_Card type image belongs to SS_DOCTYPE_MIXED.\n");
        [[fallthrough]];
    case QMDTType_Mixed:
        return {0, SS_DOCTYPE_MIXED};
    default:
        return verdict.outcome;
    }
}
} // namespace

int32_t DocumentType(const uint8_t *pSrc, uint8_t **, NIDATA *pNi, void *, int32_t *pStatus)
{
    const Export call{LOG_HERE, pSrc, pNi, pStatus, {.bRegion = true, .szSourceDump = "QMDT_XXXX_pSrc.tif"}};
    return ExportFrame::Run(call, [&](ExportFrame &frame) -> Outcome {
        const NIDATA &ni = frame.ni;
        const NIBANDS edge = ni.OutImage.Edge;
        QM_LOG(TYPE_LINE,
               "In: pNi->OutImage.Edge.Top=%d, pNi->OutImage.Edge.Left=%d, pNi->OutImage.Edge.Right=%d, "
               "pNi->OutImage.Edge.Bottom=%d\n",
               edge.Top, edge.Left, edge.Right, edge.Bottom);
        if (!pSrc) {
            QM_LOG(TYPE_LINE, "Error!!Illegal input buffer: pSrc=%p\n", nullptr);
            return NO_BUFFER;
        }
        if (ScanModeOf(ni) < GRAYIMAGE) {
            QM_LOG(TYPE_LINE, "Error!!Bad value: pNi->InImage.ScanMode=%d\n", ni.InImage.ScanMode);
            return BAD_SCAN_MODE;
        }
        // This runs for each page that gets this far, even if the detection chosen below takes no
        // threshold. The first such page therefore settles which model is looked up.
        const int nPhotoThreshold = PhotoThreshold(ni.Model);
        const ConstPage page = frame.Source();
        // The edges are cut off before the detection. A page 2480 wide with 100 off the left and
        // 80 off the right leaves 2300 columns. Edges that meet or cross give 0 or less, and the
        // call then succeeds without naming a type.
        const int nWidth = page.nWidth - edge.Left - edge.Right, nHeight = page.nHeight - edge.Top - edge.Bottom;
        if (nWidth < 1 || nHeight < 1) {
            QM_LOG(TYPE_LINE,
                   "NIDATA.OutImage.Edge range has covered the whole image. No need to check document type.\n");
            return SUCCESS;
        }
        const ConstPage inner = page.Region(edge.Left, edge.Top, nWidth, nHeight);
        return Answer(DeviceGroupFlag ? dtDTDocumentType_Brontavel(inner, ResolutionOf(ni), nPhotoThreshold)
                                      : dtDTDocumentType(inner, ResolutionOf(ni)));
    });
}

// ---- Identity card ----

int32_t DetectChinaIDCard(const uint8_t *pSrc, uint8_t **, NIDATA *pNi, void *, int32_t *pStatus)
{
    // The answer is the result; only a missing record has a status.
    const Export call{LOG_HERE, pSrc, pNi, pNi ? nullptr : pStatus, {.szSourceDump = "DetectChinaIDCard_in.tif"}};
    QM_LOG(LOG_API, "in \n");
    const std::int32_t lResult = ExportFrame::Run(call, [&](ExportFrame &frame) -> Outcome {
        // The work is done on a copy, so the bit depth set below does not reach the caller's
        // record. SourcePage has to be called after that change, since it is given the copy.
        NIDATA ni = frame.ni;
        NIINIMAGE &in = ni.InImage;
        // Both sizes must fit a signed 32-bit number.
        if (!pSrc || in.Pixel > INT32_MAX || in.Line > INT32_MAX)
            return {ERR_BADVALUE};
        if (in.ScanMode != GRAYIMAGE && in.ScanMode != COLORIMAGE)
            return {ERR_NOTSUPPORT};
        in.BitsPerPixel = in.ScanMode == GRAYIMAGE ? 8 : 24; // the scan mode alone tells what the pixels are
        return {DetectChinaIDCardMain(SourcePage(pSrc, ni), in.XRes)};
    });
    QM_LOG(LOG_API, "out \n");
    return lResult;
}
