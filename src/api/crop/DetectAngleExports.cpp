// Where the documents of a scan lie and how they are turned, without making an image of any.
#include "api/crop/AngleLog.h"
#include "api/crop/CropRequest.h"
#include "api/crop/Flatbed.h"
#include "carrier/CarrierSheet.h"

#include <algorithm>

namespace
{
constexpr char DETECT_EXPORT[] = "DeskewCropOnlyDetectAngle"; // in the log of a flatbed, for both exports

constexpr double CARD_PERIMETER_INCHES = 320 / 25.4; // of the largest identity card

// One call of either export. The scan is pSrc or the bands.
struct Detection {
    ExportFrame &frame;
    LogPlace place;
    const std::uint8_t *pSrc;
    std::span<const MULTIBANDIMAGE> bands;
    DocPlace **pDes;
    std::int32_t lRoom; // records at *pDes
    platform::CalendarTime entered;
};

// ---- A flatbed

using Bands = std::array<MULTIBANDIMAGE, MCD_MAX_BANDS>;

// Gives the request the parts of the bands that hold the region. SourceRegion probes each part, so that a short band
// faults here.
Outcome TakeRegionOfBands(const Detection &call, Bands &parts, MultiCropRequest &request)
{
    const NIINIMAGE &in = call.frame.ni.InImage;
    request.scan.nWidth = int(in.Pixel);
    request.scan.nHeight = int(in.Line);
    request.bands = call.bands;
    if (call.bands.size() > parts.size() || request.scan.format == Format::NONE)
        return SUCCESS; // the module refuses them
    std::size_t nParts = 0;
    std::uint32_t unAbove = in.y, unMissing = in.Line;
    for (const MULTIBANDIMAGE &band : call.bands) {
        if (!band.pBand || band.unLines == 0)
            return NO_BUFFER;
        NIDATA part = call.frame.ni;
        part.InImage.y = std::uint16_t(std::min(unAbove, std::uint32_t(band.unLines)));
        part.InImage.Line = std::min(band.unLines - part.InImage.y, unMissing);
        unAbove -= part.InImage.y;
        unMissing -= part.InImage.Line;
        if (part.InImage.Line == 0)
            continue;
        const ConstPage rows = SourceRegion(band.pBand, part);
        parts[nParts++] = {const_cast<std::uint8_t *>(rows.pPixels), part.InImage.Line, {}};
        request.scan.nBytesPerLine = rows.nBytesPerLine;
    }
    request.bands = {parts.data(), nParts};
    return unMissing == 0 ? SUCCESS : NO_BUFFER;
}

// Whether the caller has marked the scan as an identity card in the first place record. The mark is cleared even if the
// call fails later.
bool TakeCardMark(DocPlace &first)
{
    QM_LOG(INTERFACE_TRACE, "[Interface]\tline:%d: *(*pDes+0)=%d \n", __LINE__, first.Index);
    if (first.Index != DOCPLACE_IDCARD)
        return false;
    QM_LOG(INTERFACE_TRACE, "[Interface]\tline:%d: It is IDCard! \n", __LINE__);
    first.Index = 0;
    return true;
}

MultiCropAnswer FindOnFlatbed(const Detection &call)
{
    NIDATA &ni = call.frame.ni;
    const bool bCard = TakeCardMark(**call.pDes);
    if (const Outcome forgotten = ForgetWaitingDocuments(call.frame); forgotten.Failed())
        return {forgotten};
    MultiCropRequest request = SettleFlatbedRequest(ni, MCD_DETECT_ONLY);
    request.IsIDCard = bCard;
    if (call.pSrc)
        return RunMultiCropOn({call.frame, call.pSrc, nullptr, ni}, DETECT_EXPORT, request);
    Bands parts;
    return RunMultiCrop(call.frame, DETECT_EXPORT, request, [&] { return TakeRegionOfBands(call, parts, request); });
}

DocPlace PlaceOf(const CutDocument &document, int i, const NIINIMAGE &in)
{
    QM_LOG(INTERFACE_TRACE, "[Interface]\tline:%d: i=%d \n", __LINE__, i);
    QM_LOG(INTERFACE_TRACE, "[Interface]\tline:%d: MCD_pOutWidth[i]=%d \n", __LINE__, document.page.nWidth);
    QM_LOG(INTERFACE_TRACE, "[Interface]\tline:%d: MCD_pOutHeight[i]=%d \n", __LINE__, document.page.nHeight);
    QM_LOG(INTERFACE_TRACE, "[Interface]\tline:%d: pInXpoint[i]=%d \n", __LINE__, document.x);
    QM_LOG(INTERFACE_TRACE, "[Interface]\tline:%d: pInYpoint[i]=%d \n", __LINE__, document.y);
    QM_LOG(INTERFACE_TRACE, "[Interface]\tline:%d: MCD_pAngle[i]=%f \n", __LINE__, document.fAngle);
    QM_LOG(INTERFACE_TRACE, "[Interface]\tline:%d:IDcard_max_perimeter=%d \n", __LINE__,
           int(in.XRes * CARD_PERIMETER_INCHES));
    return {.Index = i,
            .Width = document.page.nWidth,
            .Height = document.page.nHeight,
            .x = std::int32_t(std::int64_t(document.x) + in.x),
            .y = std::int32_t(std::int64_t(document.y) + in.y),
            .Angle = std::int32_t(document.fAngle * ANGLE_CODES_PER_DEGREE)};
}

Outcome DeliverPlaces(const Detection &call, const MultiCropAnswer &answer)
{
    const NIDATA &ni = call.frame.ni;
    QM_LOG(INTERFACE_TRACE, "[Interface]\tline:%d: MCD_OutNumber=%d \n", __LINE__, answer.nDocuments);
    QM_LOG(INTERFACE_TRACE, "[Interface]\tline:%d: *plMaxPagesBufferIn=%d \n", __LINE__, call.lRoom);
    std::array<DocPlace, MCD_MAX_DOCUMENTS> places = {};
    const int nDelivered = std::min(answer.nDocuments, call.lRoom);
    for (int i = 0; i < nDelivered; ++i) {
        places[i] = PlaceOf(answer.documents[i], i, ni.InImage);
        if (DebugLevel & DEBUG_UPLOAD)
            UploadAngleLog(call.entered, std::span(places).first(answer.nDocuments), ni,
                           call.pSrc ? SourceRegion(call.pSrc, ni) : ConstPage{});
    }
    const auto copy = [&] {
        std::copy_n(places.begin(), nDelivered, *call.pDes);
        return Outcome{0, nDelivered < answer.nDocuments ? SS_MOREDOCUMENTS : nDelivered};
    };
    return call.frame.Guard("DeskewCropOnlyDetectAngle(memcpy)", copy, NO_BUFFER);
}

// The module's result as the log has always numbered it.
int ResultNumberOf(Outcome outcome)
{
    return !outcome.Failed() ? 0 : outcome == NO_MEMORY ? 2 : outcome == UNSUPPORTED_FUNCTION ? 3 : 4;
}

void LogEnding(const Detection &call, const char *szHow)
{
    QM_LOG_FROM(LOG_API, call.place, "DeskewCropOnlyDetectAngle out(%s)\n", szHow);
}

Outcome DetectOnFlatbed(const Detection &call)
{
    if (!HasFlatbedDepth(call.frame.ni)) {
        LogEnding(call, "BITSUNSUPPORTED");
        return BAD_BITS;
    }
    const MultiCropAnswer answer = FindOnFlatbed(call);
    QM_LOG(INTERFACE_TRACE, "[Interface]\tline:%d: MCDResult=%d \n", __LINE__, ResultNumberOf(answer.outcome));
    const Outcome outcome = answer.outcome.Failed() ? answer.outcome : DeliverPlaces(call, answer);
    if (outcome.lStatus != SS_MOREDOCUMENTS)
        LogEnding(call, NameOfOutcome(outcome));
    if (outcome == NO_MEMORY)
        LogEnding(call, "Return ERR_LOWMEMORY, *pStatus = SS_LOWMEMORY");
    if (outcome == UNSUPPORTED_FUNCTION)
        LogEnding(call, "Return ERR_NOTSUPPORT, *pStatus = SS_FUNCTIONUNSPPORTED");
    return outcome;
}

// ---- A fed sheet

DetectAnswer MeasureBands(const Detection &call, const CropRequest &request, bool bCarrierSheet)
{
    const NIINIMAGE &in = call.frame.ni.InImage;
    const Format format = FormatOfSource(call.frame.ni);
    const std::int64_t llRowBytes = BytesOfPixels(in.Pixel, format);
    if (llRowBytes > INT32_MAX)
        return {NO_MEMORY};
    const auto unStride = std::uint32_t(std::max<std::int64_t>(in.BytesPerLine, llRowBytes));
    if (BytesOfPixels(in.x, format) >= unStride) {
        QM_LOG_FROM(LOG_API, call.place, "Error!! Wrong offset value. pNi->InImage.x=%d, pNi->InImage.y=%d\n", in.x,
                    in.y);
        return {BAD_DATA};
    }
    const Buffer<std::uint8_t *> rows(ConvertMULTIBANDToImage2D_Offset(
        int(call.bands.size()), call.bands.data(), in.BitsPerPixel, in.x, in.y, in.Pixel, in.Line, unStride));
    if (!rows) {
        QM_LOG_FROM(LOG_API, call.place, "Error!!Convert MULTIBAND to Image2D failed!!\n");
        return {NO_BUFFER};
    }
    for (std::uint32_t y = 0; y < in.Line; ++y)
        ReadEveryPage(rows[y], llRowBytes);
    return MeasureSheetInRows(rows.get(), int(in.Pixel), int(in.Line), format, request, bCarrierSheet);
}

Outcome DetectOnSheet(const Detection &call)
{
    const NIDATA &ni = call.frame.ni;
    if (const Outcome dumped = call.frame.DumpSource("QMCDC_XXXX_pSrc.tif", call.pSrc, ni); dumped.Failed())
        return dumped;
    LogCropFields(ni.OutImage, call.place.szFunction);
    if (FormatOfMode(ni.InImage.ScanMode) == Format::NONE)
        return UNSUPPORTED_BITS;
    const CropRequest request = CropRequestOf(ni, {});
    const bool bCarrierSheet = !(ni.OutImage.AutoCrop & AUTOCROP_NO_CARRIER_SHEET);
    const DetectAnswer found = call.pSrc ? MeasureSheet(SourceRegion(call.pSrc, ni), request, bCarrierSheet)
                                         : MeasureBands(call, request, bCarrierSheet);
    if (found.outcome.Failed())
        return found.outcome;
    **call.pDes = {.Index = 0,
                   .Width = found.lDstWidth,
                   .Height = found.lDstHeight,
                   .x = ni.InImage.x + found.lOriginX,
                   .y = ni.InImage.y + found.lOriginY,
                   .Angle = std::int32_t(found.fSkewedAngle * -ANGLE_CODES_PER_DEGREE)};
    QM_LOG_FROM(LOG_API, call.place, "Out: SkewedAngle=%f\n", found.fSkewedAngle);
    QM_LOG_FROM(LOG_API, call.place, "Out: lOriginX=%d, lOriginY=%d\n", found.lOriginX, found.lOriginY);
    QM_LOG_FROM(LOG_API, call.place, "Out: lDstWidth=%d, lDstHeight=%d\n", found.lDstWidth, found.lDstHeight);
    return {0, 1}; // the number of documents
}

// ---- Both

// What an export was given as its scan.
struct Scan {
    bool bBanded;
    const std::uint8_t *pSrc;
    std::int32_t lBands = 0;
    const MULTIBANDIMAGE *pBands = nullptr;
};

std::int32_t Detect(const LogPlace &place, const Scan &scan, DocPlace **pDes, NIDATA *pNi, const std::int32_t *plRoom,
                    std::int32_t *pStatus)
{
    const platform::CalendarTime entered = platform::LocalTime();
    return ExportFrame::Run({place, scan.pSrc, pNi, pStatus, {.bRegion = true}}, [&](ExportFrame &frame) {
        const std::int32_t lRoom = plRoom ? *plRoom : 0;
        if (lRoom <= 0)
            return NO_BUFFER;
        QM_LOG_FROM(LOG_API, place, "%s In\n", place.szFunction);
        if ((!scan.bBanded && !scan.pSrc) || !pDes || !*pDes)
            return NO_BUFFER;
        if (ScanModeOf(frame.ni) < GRAYIMAGE)
            return BAD_SCAN_MODE;
        if (scan.bBanded && (scan.lBands < 1 || !scan.pBands))
            return NO_BUFFER;
        const Detection call{frame, place, scan.pSrc, {scan.pBands, std::size_t(scan.lBands)}, pDes, lRoom, entered};
        if (frame.ni.InImage.ScanType == FLATBED)
            return DetectOnFlatbed(call);
        return RunOnCropEngine(frame, place, [&] { return DetectOnSheet(call); });
    });
}
} // namespace

int32_t DeskewCropOnlyDetectAngle(const uint8_t *pSrc, DocPlace **pDes, NIDATA *pNi, const int32_t *plMaxPagesBufferIn,
                                  int32_t *pStatus)
{
    return Detect(LOG_HERE, {false, pSrc}, pDes, pNi, plMaxPagesBufferIn, pStatus);
}

int32_t DeskewCropOnlyDetectAngle_MB(int32_t lBands, const MULTIBANDIMAGE *pBands, DocPlace **pDes, NIDATA *pNi,
                                     const int32_t *plMaxPagesBufferIn, int32_t *pStatus)
{
    return Detect(LOG_HERE, {true, nullptr, lBands, pBands}, pDes, pNi, plMaxPagesBufferIn, pStatus);
}
