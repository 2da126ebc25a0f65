// JpegCrop and JpegCropCont, each also with the angle found. What a call means follows from the stage of the page under
// its id and from which of pSrc and pDes it brings:
//
//     stage            pSrc          pSrc and pDes              pDes        neither
//     TAKES_STRIPS     the next      the last strip, and the    the result  the page is dropped
//                      strip         result
//     GIVES_STRIPS     a new page    the next strip             the next    the rest is dropped
//     GIVES_DOCUMENTS  a new page    the next document, or a    the next    the rest is dropped
//                                    new page if none waits
//
// So a caller who fetches a result may name its source again. A page that comes whole with its first call is cropped
// where it lies, and stored only where a fed sheet is to have a fixed size.
#include "api/jpeg/JpegCropExports.h"

#include "api/jpeg/Driver.h"
#include "api/jpeg/JpegExports.h"
#include "api/MultiStreamExports.h"
#include "base/MemoryWatch.h"
#include "image/Destination.h"
#include "multicrop/MultiCrop.h"

#include <cstdio>

namespace jpegcrop
{
namespace
{
// How far the page under an id has come.
struct Progress {
    enum Stage {
        TAKES_STRIPS,    // nothing has been given out yet
        GIVES_STRIPS,    // the result comes in several calls
        GIVES_DOCUMENTS, // the first document of a flatbed scan is out, and others wait
    } stage = TAKES_STRIPS;
    unsigned unInputs = 0;
    Format documents = Format::NONE; // of those that wait
};

struct Family {
    const char *szExport, *szShortName, *szDumpPrefix;
    bool bContinuous;
    Progress aProgress[JPEG_CROP_IDS + 1] = {}; // under platform::LOCK_JPEG_CROP
};

constinit Family single = {"JpegCropEx", "JpegCrop", "QMJpegCrop", false};
constinit Family continuous = {"JpegCropContEx", "JpegCropCont", "QMJpegCropCont", true};

struct Arguments {
    const std::uint8_t *pSrc;
    std::uint8_t **pDes;
    DocInfo *pDocInfo;
    std::uint32_t *pulDesJFIFSize;
    std::uint32_t ulSrcJFIFSize;
    std::int32_t *plDesStripHeight;
    const std::uint8_t *pSrcRequest = nullptr;
    std::uint32_t ulSrcRequestJFIFSize = 0;
    std::int32_t lSrcRequestLines = 0;
};

struct Call : Arguments {
    Family &family;
    ExportFrame &frame;
    NIDATA &ni = frame.ni;
    LogForm log = {LOG_API, family.szExport};
    bool bResultIsNew = false; // *pDes came as null
    bool bPageIsSpent = false; // this call has cropped a page or dropped one
    bool bPageGoesOn = false;  // it has more to take or to give, and keeps its id
    bool bEngineHasPage = false;

    bool IsJpegInput() const { return ni.InImage.ScanMode & JPEGACCESS; }

    template <class Body> Outcome Step(const char *szStep, Body body) const
    {
        char szWhere[64];
        std::snprintf(szWhere, sizeof szWhere, "%s:%s", family.szShortName, szStep);
        return frame.Guard(szWhere, body);
    }
};

// ---- The beginning of a call

Outcome Probe(const Call &call, const std::uint8_t *pBuffer, std::uint32_t ulJFIFSize, std::int64_t llLines)
{
    NIDATA rows = WithoutOffset(call.ni);
    rows.InImage.Line = std::uint32_t(std::max<std::int64_t>(llLines, 0));
    const std::uint64_t unSize = call.IsJpegInput() ? ulJFIFSize : BytesUpToRegionEnd(rows);
    Outcome probed;
    probed.lResult =
        MemoryAllocationTest(pBuffer, 1, std::uint32_t(std::min<std::uint64_t>(unSize, UINT32_MAX)), &probed.lStatus);
    return probed;
}

void LogFields(const Call &call)
{
    const NIOUTIMAGE &out = call.ni.OutImage;
    const bool bGray = call.ni.InImage.BitsPerPixel == 8;
    const char *szPart = bGray ? "Gray" : "Color";
    QM_LOG(call.log, "In: pNi->OutImage.%s.Compression=%d, pNi->OutImage.%s.JPEGQuality=0x%02X\n", szPart,
           bGray ? out.Gray.Compression : out.Color.Compression, szPart,
           bGray ? out.Gray.JPEGQuality : out.Color.JPEGQuality);
    QM_LOG(call.log, "In: pNi->OutImage.InternalUse=0x%02X\n", out.InternalUse);
    QM_LOG(call.log,
           "In: pNi->OutImage.AutoCrop=0x%02X, pNi->OutImage.Rotate=%d, pNi->OutImage.BadPixelRemoval=0x%02X\n",
           out.AutoCrop, out.Rotate, out.BadPixelRemoval);
    QM_LOG(call.log, "In: pNi->OutImage.Merge2Side=0x%02X\n", out.Merge2Side);
    QM_LOG(call.log, "In: pNi->OutImage.EdgeCleanup=0x%02X, pNi->OutImage.EdgeAutoModeFactor=%d\n", out.EdgeCleanup,
           out.EdgeAutoModeFactor);
    QM_LOG(call.log,
           "In: pNi->OutImage.Edge.Top=%d, pNi->OutImage.Edge.Left=%d, pNi->OutImage.Edge.Right=%d, "
           "pNi->OutImage.Edge.Bottom=%d\n",
           out.Edge.Top, out.Edge.Left, out.Edge.Right, out.Edge.Bottom);
}

Outcome Begin(Call &call)
{
    NIINIMAGE &in = call.ni.InImage;
    if (call.pulDesJFIFSize)
        *call.pulDesJFIFSize = 0;
    if (call.plDesStripHeight)
        *call.plDesStripHeight = 0;
    call.bResultIsNew = call.pDes && !*call.pDes;
    Outcome probed = Probe(call, call.pSrc, call.ulSrcJFIFSize, in.Line);
    if (!probed.Failed() && call.pSrcRequest)
        probed = Probe(call, call.pSrcRequest, call.ulSrcRequestJFIFSize, call.lSrcRequestLines);
    if (probed.Failed())
        return probed;
    LogFields(call);
    if (in.x || in.y) {
        QM_LOG(call.log, "Error!! Out=%d, Status=%d\n", UNSUPPORTED_DATA.lResult, UNSUPPORTED_DATA.lStatus);
        return UNSUPPORTED_DATA;
    }
    if (call.IsJpegInput() && call.pSrc && call.ulSrcJFIFSize) {
        ReadEveryPage(call.pSrc, call.ulSrcJFIFSize);
        JpegImageInfo info;
        if (in.BitsPerPixel == 0 && !jpgGetJFIFImageInfo({call.pSrc, call.ulSrcJFIFSize}, info).Failed())
            in.BitsPerPixel = std::uint8_t(LayoutOf(info.format).nBits);
    }
    if (!InputOptionsOf(call.ni).lIsJpegOut)
        RemoveJpegAccess(call.log, call.ni, "lIsJpegOutput");
    return SUCCESS;
}

Outcome TakeId(const Call &call)
{
    std::uint8_t &byId = call.ni.OutImage.InternalUse;
    if (byId > JPEG_CROP_IDS && call.family.bContinuous) {
        QM_LOG(call.log, "Error!!Illegal image Id: byId=%d\n", byId);
        return MODULE_FAILED;
    }
    if (byId == 0 || byId > JPEG_CROP_IDS)
        if (const Outcome assigned = jpgQMAssignedImageId(byId); assigned.Failed())
            return assigned;
    QM_LOG(call.log, "QMJPGImageId, ptr=%p, Id=%d\n", &byId, byId);
    return SUCCESS;
}

void ReleaseId(std::uint8_t &byId)
{
    if (byId <= JPEG_CROP_IDS)
        single.aProgress[byId] = continuous.aProgress[byId] = {};
    jpgQMReset(byId);
}

// ---- Input

Outcome StoreStrip(const Call &call, JpegCropRecord &record)
{
    const NIDATA &ni = call.ni;
    if (call.IsJpegInput())
        return jpgQMSetInput(record, JpegBytes(call.pSrc, call.ulSrcJFIFSize), ResolutionOf(ni), InputOptionsOf(ni));
    if (LayoutOf(FormatOfSource(ni)).nBits < 8) {
        QM_LOG_AS(LOG_API, "jpgQMSetInput", "Error!!Bad value: BitsPerPixel=0x%d\n", ni.InImage.BitsPerPixel);
        return UNSUPPORTED_FUNCTION;
    }
    ConstPage rows = SourcePage(call.pSrc, ni);
    rows.nBytesPerLine = int(ni.InImage.BytesPerLine); // a stride that is too small must be refused
    return jpgQMSetInput(record, rows, ResolutionOf(ni), InputOptionsOf(ni));
}

// Whether there is a source, and not just that of the page whose result is being fetched.
bool BringsInput(const Call &call, const Progress &progress)
{
    if (!call.pSrc || !call.pDes || progress.stage == Progress::TAKES_STRIPS)
        return call.pSrc;
    const platform::Hold lock(platform::LOCK_MULTI_STREAM);
    return progress.stage == Progress::GIVES_DOCUMENTS && WaitingDocumentCount() == 0; // GetMultipleImage has had them
}

// Sets bWhole for a page that is not to be stored.
Outcome TakeInput(const Call &call, JpegCropRecord &record, Progress &progress, bool &bWhole)
{
    if (progress.stage != Progress::TAKES_STRIPS) {
        jpgQMClear(record);
        progress = {};
    }
    const InputDump dump = {call.log, call.family.szDumpPrefix, IsRearSide(call.ni), ++progress.unInputs};
    const Outcome dumped = DumpInput(call.frame, dump, call.pSrc, call.ulSrcJFIFSize);
    bWhole = call.pDes && progress.unInputs == 1 && (!HasFixedSize(call.ni) || call.ni.InImage.ScanType == FLATBED);
    if (dumped.Failed() || bWhole)
        return dumped;
    return call.Step("jpgQMSetInput", [&] { return StoreStrip(call, record); });
}

// ---- Output

FollowingLines FollowingLinesOf(const Call &call)
{
    const NIINIMAGE &in = call.ni.InImage;
    if (!call.pSrcRequest || call.IsJpegInput())
        return {call.IsJpegInput(), {call.pSrcRequest, call.pSrcRequest ? call.ulSrcRequestJFIFSize : 0}};
    const Format format = FormatOfSource(call.ni);
    const std::int64_t llLine = std::max<std::int64_t>(in.BytesPerLine, BytesOfPixels(in.Pixel, format));
    if (llLine > INT32_MAX)
        return {};
    return {.rows = {call.pSrcRequest, int(in.Pixel), call.lSrcRequestLines, int(llLine), format}};
}

// The document, or its stream, always comes in a new block: a stream may be larger than the rows it was made of.
Outcome SendNextDocument(const OutputCall &call, Format format)
{
    NIDATA &ni = call.ni;
    OutputKind kind = OutputKindOf(ni, LayoutOf(format).nBits);
    if (kind.bJpeg && !call.pulDesJFIFSize)
        return NO_RECORD;
    std::uint8_t *pDocument = nullptr, *pStream = nullptr;
    float fAngle = 0;
    const Outcome fetched = INT_GetMultipleImage(call.frame, &pDocument, ni, &fAngle);
    Buffer<std::uint8_t> result(pDocument);
    if (fetched.Failed())
        return fetched;
    const ConstPage document = PackedView(pDocument, int(ni.OutImage.ImageWidth), int(ni.OutImage.ImageHeight), format);
    if (SizeOfBlock(pDocument, true).value_or(0) < document.Extent()) // it is another thread's, in another format
        return ENGINE_FAILED;
    if (kind.bJpeg) {
        std::uint32_t ulSize = 0;
        const Outcome sent =
            SendEncoded({call.frame, ni, &pStream, &ulSize, nullptr, false, {}, call.bEngineHasPage}, document, kind);
        if (sent.Failed())
            return sent;
        result = Buffer(pStream);
        *call.pulDesJFIFSize = ulSize;
        ni.OutImage.OutMode |= JPEGACCESS;
    }
    if (call.pDocInfo)
        call.pDocInfo->SkewAngle = fAngle;
    ReplaceDestination(call.pDes, std::move(result));
    return fetched;
}

// Whether the result may come to lie over the raw page that this call has stored. Of a page that came in strips only
// the last strip would be known, so the caller's memory counts as large enough there.
bool IsStoredInPlace(const Call &call, const Progress &progress)
{
    return progress.unInputs == 1 && call.pSrc && *call.pDes && !call.IsJpegInput() &&
           LiesOver(*call.pDes, SourcePage(call.pSrc, call.ni));
}

// The steps that make such a result see only the stored page, and would take the caller's memory for large enough. So
// the result is made elsewhere.
Outcome SendInPlace(const Call &call, OutputCall output, JpegCropRecord &record)
{
    const ConstPage source = SourcePage(call.pSrc, call.ni);
    const NIOUTIMAGE &out = call.ni.OutImage;
    std::uint8_t *pMade = MakeBuffer<std::uint8_t>(source.Extent()).release(); // into null it might come in parts
    if (!pMade)
        return NO_MEMORY;
    output.pDes = &pMade;
    const Outcome outcome = jpgQMJpegCropStrip(output, record, call.plDesStripHeight);
    const Buffer<std::uint8_t> made(pMade);
    if (outcome.Failed() || IsWithheld(outcome))
        return outcome;
    const ConstPage result = out.OutMode & JPEGACCESS ? PackedView(pMade, int(*call.pulDesJFIFSize), 1)
                                                      : PackedView(pMade, int(out.ImageWidth), *call.plDesStripHeight,
                                                                   FormatOfMode(out.OutMode));
    const Outcome handed = HandOverResult(call.pDes, result, source);
    if (!handed.Failed())
        return outcome;
    if (call.pulDesJFIFSize)
        *call.pulDesJFIFSize = 0;
    *call.plDesStripHeight = 0;
    return handed;
}

Outcome MakeOutput(Call &call, JpegCropRecord &record, const Progress &progress, bool bWhole)
{
    NIDATA &ni = call.ni;
    const CropInputOptions options = InputOptionsOf(ni);
    const OutputCall output = {call.frame,
                               ni,
                               call.pDes,
                               call.pulDesJFIFSize,
                               call.pDocInfo,
                               call.family.bContinuous,
                               FollowingLinesOf(call),
                               call.bEngineHasPage};
    Outcome outcome = call.Step("jpgQMFinishInput", [&] { return jpgQMFinishInput(record, options); });
    if (outcome.Failed())
        return outcome;
    if (progress.stage == Progress::GIVES_DOCUMENTS)
        outcome = SendNextDocument(output, progress.documents);
    else if (bWhole)
        outcome =
            call.Step("jpgQMJpegCrop", [&] { return jpgQMJpegCrop(output, call.pSrc, call.ulSrcJFIFSize, true); });
    else
        return call.Step("jpgQMJpegCropStrip", [&] {
            return IsStoredInPlace(call, progress) ? SendInPlace(call, output, record)
                                                   : jpgQMJpegCropStrip(output, record, call.plDesStripHeight);
        });
    if (!outcome.Failed() && !IsWithheld(outcome) && call.plDesStripHeight)
        *call.plDesStripHeight = std::int32_t(ni.OutImage.ImageHeight);
    return outcome;
}

// ---- The whole call

Outcome Work(Call &call)
{
    const std::uint8_t &byId = call.ni.OutImage.InternalUse;
    Outcome outcome = Begin(call);
    if (outcome.Failed())
        return outcome;
    if (!call.pSrc && !call.pDes) {
        call.bPageIsSpent = byId <= JPEG_CROP_IDS && call.family.aProgress[byId].unInputs > 0;
        return SUCCESS;
    }
    if ((outcome = TakeId(call)).Failed())
        return outcome;
    JpegCropRecord &record = jpgQMRecord(byId);
    Progress &progress = call.family.aProgress[byId];
    bool bWhole = false;
    if (BringsInput(call, progress))
        outcome = TakeInput(call, record, progress, bWhole);
    call.bPageGoesOn = !call.pDes;
    if (outcome.Failed() || !call.pDes)
        return outcome;
    call.bPageIsSpent = progress.stage == Progress::TAKES_STRIPS;
    outcome = MakeOutput(call, record, progress, bWhole);
    const bool bDocuments = outcome.lStatus > 0, bStrips = outcome.lStatus == SS_NOPAGEFINISHED;
    call.bPageGoesOn = bDocuments || bStrips;
    if (bDocuments && progress.stage != Progress::GIVES_DOCUMENTS)
        progress = {Progress::GIVES_DOCUMENTS, progress.unInputs, FormatOfMode(call.ni.OutImage.OutMode)};
    if (bStrips)
        progress.stage = Progress::GIVES_STRIPS;
    return outcome;
}

void EndPage(NIDATA &ni, const LogForm &log)
{
    QM_LOG(log, "Function resets. QMJPGImageId=%d\n", ni.OutImage.InternalUse);
    ReleaseId(ni.OutImage.InternalUse);
}

Outcome WorkAndTidyUp(Call &call)
{
    const MemoryWatch memory;
    const Outcome outcome = call.frame.Guard(call.family.szExport, [&] { return Work(call); });
    if (call.family.bContinuous && (call.bPageIsSpent || outcome.Failed()) && !call.bEngineHasPage)
        DropCarriedLines(IsRearSide(call.ni));
    if (outcome.Failed() || !call.bPageGoesOn)
        EndPage(call.ni, call.log);
    if (memory.RanOut()) // last: the page that was too large has just been learned from
        jpgQMForgetUsualSizes();
    if (outcome.Failed() && call.bResultIsNew && *call.pDes)
        FreeMemory(std::exchange(*call.pDes, nullptr));
    return outcome;
}

// The frame's own probe can fail before the work begins. That ends the page like any other failure.
void TidyUpAfterProbe(const Family &family, NIDATA *pNi)
{
    const platform::TrappedCall trapped;
    const platform::Hold lock(platform::LOCK_JPEG_CROP);
    NIDATA ni;
    if (platform::RunTrapped([&] { ni = *pNi; }))
        return;
    if (family.bContinuous)
        DropCarriedLines(IsRearSide(ni));
    EndPage(ni, {LOG_API, family.szExport});
    platform::RunTrapped([&] { pNi->OutImage.InternalUse = ni.OutImage.InternalUse; });
}

std::int32_t ResetCounters(const LogPlace &place, Family &family, std::int32_t *pStatus)
{
    const platform::TrappedCall trapped;
    const platform::Hold lock(platform::LOCK_JPEG_CROP);
    QM_LOG_FROM(LOG_API, place, "In\n");
    QM_LOG_FROM(LOG_API, place, "Reset all.\n");
    std::ranges::fill(family.aProgress, Progress{});
    if (pStatus)
        platform::RunTrapped([&] { *pStatus = 0; });
    QM_LOG_FROM(LOG_API, place, "Out: Msg=0, Status=0\n");
    return 0;
}

// The frame is given no source: it would take a stream for a page, and probe behind its end.
std::int32_t Run(Family &family, const Arguments &given, NIDATA *pNi, std::int32_t *pStatus)
{
    const LogPlace place = {__FILE_NAME__, __LINE__, family.szExport};
    if (!pNi)
        return ResetCounters(place, family, pStatus);
    const ExportRules rules = {.lock = platform::LOCK_JPEG_CROP, .szInCrashLog = family.szShortName};
    bool bBegun = false;
    const std::int32_t lResult = ExportFrame::Run({place, nullptr, pNi, pStatus, rules}, [&](ExportFrame &frame) {
        bBegun = true;
        char szRequest[40] = "";
        if (family.bContinuous && IsLogging())
            std::snprintf(szRequest, sizeof szRequest, " pSrcRequest=%p,", given.pSrcRequest);
        QM_LOG_FROM(LOG_API, place, "In: pSrc=%p,%s pDes=%p, pNi=%p, pulDesJFIFSize=%p, plDesStripHeight=%p\n",
                    given.pSrc, szRequest, given.pDes, pNi, given.pulDesJFIFSize, given.plDesStripHeight);
        Call call = {given, family, frame};
        return WorkAndTidyUp(call);
    });
    if (!bBegun)
        TidyUpAfterProbe(family, pNi);
    return lResult;
}
} // namespace
} // namespace jpegcrop

using namespace jpegcrop;

void ResetJpegCrop()
{
    const platform::Hold lock(platform::LOCK_JPEG_CROP);
    for (std::uint8_t byNext = 1; byNext <= JPEG_CROP_IDS; ++byNext) {
        std::uint8_t byId = byNext;
        ReleaseId(byId);
    }
}

int32_t JpegCropEx(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, DocInfo *pDocInfo, uint32_t *pulDesJFIFSize,
                   int32_t *pStatus, uint32_t ulSrcJFIFSize, int32_t *plDesStripHeight)
{
    return Run(single, {pSrc, pDes, pDocInfo, pulDesJFIFSize, ulSrcJFIFSize, plDesStripHeight}, pNi, pStatus);
}

int32_t JpegCrop(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, uint32_t *pulDesJFIFSize, int32_t *pStatus,
                 uint32_t ulSrcJFIFSize, int32_t *plDesStripHeight)
{
    return JpegCropEx(pSrc, pDes, pNi, nullptr, pulDesJFIFSize, pStatus, ulSrcJFIFSize, plDesStripHeight);
}

int32_t JpegCropContEx(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, DocInfo *pDocInfo, uint32_t *pulDesJFIFSize,
                       int32_t *pStatus, uint32_t ulSrcJFIFSize, const uint8_t *pSrcRequest,
                       uint32_t ulSrcRequestJFIFSize, int32_t lSrcRequestLines, int32_t *plDesStripHeight)
{
    return Run(continuous,
               {pSrc, pDes, pDocInfo, pulDesJFIFSize, ulSrcJFIFSize, plDesStripHeight, pSrcRequest,
                ulSrcRequestJFIFSize, lSrcRequestLines},
               pNi, pStatus);
}

int32_t JpegCropCont(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, uint32_t *pulDesJFIFSize, int32_t *pStatus,
                     uint32_t ulSrcJFIFSize, const uint8_t *pSrcRequest, uint32_t ulSrcRequestJFIFSize,
                     int32_t lSrcRequestLines, int32_t *plDesStripHeight)
{
    return JpegCropContEx(pSrc, pDes, pNi, nullptr, pulDesJFIFSize, pStatus, ulSrcJFIFSize, pSrcRequest,
                          ulSrcRequestJFIFSize, lSrcRequestLines, plDesStripHeight);
}
