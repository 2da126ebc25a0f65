// Fan-fold paper: strips go in, and pages come out.
#include "api/FormPaperExports.h"

#include "api/jpeg/JpegExports.h"
#include "base/Settings.h"
#include "carrier/FormPaper.h"
#include "image/Destination.h"

#include <algorithm>
#include <cstdio>

namespace
{
// Both exports log under the name ContFormPaperJpeg.
constexpr LogForm EXPORT = {LOG_API, "ContFormPaperJpeg"};

// Filled by CutStream from the model in the first record that gets that far. A later record with
// another model does not cause a new reading.
constinit std::optional<FormPaperSettings> theSettings;
// Index 0 is the front side and 1 the rear, as IsRearSide gives it.
constinit unsigned aunStripsIn[2] = {}, aunPagesOut[2] = {}; // of each side, for the names of dumps

// The arguments of either export as the caller gave them. A null pulJFIFSize means that a JPEG
// stream can neither come in nor go out, since its length has no place.
struct FormPaperCall {
    const std::uint8_t *pSrc;
    std::uint8_t **pDes;
    std::int32_t *plDoGetImage;
    std::uint32_t *pulJFIFSize;
    std::int32_t lFinished;
    float fPaperLength;
    std::int32_t lHolesNum;
    float fOverlappedT, fOverlappedB;
};

FormPaperSettings ReadSettings(const char *szModel)
{
    // A value outside the range is treated like a missing one.
    const auto within = [=](const char *szKey, int nLeast, int nMost) {
        const std::optional<int> value = ReadScannerSettings(szModel, szKey);
        return value && *value >= nLeast && *value <= nMost ? value : std::nullopt;
    };
    FormPaperSettings settings;
    // Negative modes are accepted and raised to 0: -3 gives 0. A mode above
    // FORMPAPER_CUT_AT_PERFORATION leaves cutMode empty, and RequestOf then goes by the record.
    if (const std::optional<int> mode = within("CFPCutMode", INT32_MIN, FORMPAPER_CUT_AT_PERFORATION))
        settings.cutMode = std::max(*mode, 0);
    for (const bool bRear : {false, true}) {
        FormPaperSettings::Side &side = settings.sides[bRear];
        // Without a usable setting this stays empty and the record's BackgroundColor counts. The
        // difference below has no counterpart in the record and falls back on its default: 7 or
        // 128 gives 16.
        side.backgroundLum = within(bRear ? "CFPBackgroundLumRear" : "CFPBackgroundLumFront", 0, 255);
        side.nBackgroundLumDiff = within(bRear ? "CFPBackgroundLumDiffRear" : "CFPBackgroundLumDiffFront", 8, 127)
                                      .value_or(side.nBackgroundLumDiff);
    }
    return settings;
}

// The stream and its counters go together, so the dumps of a new stream start again at 1. The
// caller holds LOCK_FORM_PAPER.
void ResetSide(bool bRearSide)
{
    cfpReset(bRearSide);
    aunStripsIn[bRearSide] = aunPagesOut[bRearSide] = 0;
}

void ResetBothSides()
{
    ResetSide(false);
    ResetSide(true);
}

// In duplex the parity of CurPages decides: 1 is a front side, 2 a rear side, and 0 counts as rear
// as well. Stream, settings and counters are all chosen by this answer.
bool IsRearSide(const NIINIMAGE &in)
{
    return in.ScanType == SIMPLEXREAR || (in.ScanType == DUPLEX && in.CurPages % 2 == 0);
}

// Just as the record has it: the module checks it before it reads a pixel.
ConstPage RawStripOf(const std::uint8_t *pSrc, const NIDATA &ni)
{
    const NIINIMAGE &in = ni.InImage;
    // The cast comes before the product, so a far line does not wrap round in 32 bits. The columns
    // are rounded up to whole bytes: x = 10 skips 2 bytes at 1 bit per pixel, and 30 bytes at 24.
    const std::uint64_t unOffset = std::uint64_t(in.y) * in.BytesPerLine + (in.x * in.BitsPerPixel + 7) / 8;
    // Without a source the pointer stays null instead of becoming an offset from null, and the
    // strip still has its size and format.
    return {pSrc ? pSrc + unOffset : nullptr, int(in.Pixel), int(in.Line), int(in.BytesPerLine), FormatOfSource(ni)};
}

// The record then describes the whole picture. The strip is what lies right of InImage.x and below y.
Outcome DecodeStrip(ExportFrame &frame, JpegBytes stream, Buffer<std::uint8_t> &pixels, ConstPage &strip)
{
    NIDATA &ni = frame.ni;
    const Format asked = FormatOfMode(ni.OutImage.OutMode);
    std::uint8_t *pPixels = nullptr;
    DecodedJpeg decoded;
    // pPixels lives outside the guarded step, so memory that the decoder has already stored there
    // is still known after a fault. Reading through the stream happens inside, so a fault over the
    // caller's bytes is reported under the decoder's name. A 32-bit output format is decoded to
    // directly; all others start from RGB.
    const Outcome outcome = frame.Guard("JpegDecoder:jpgDecoder", [&] {
        std::uint8_t byId = 0;
        ReadEveryPage(stream.data(), stream.size());
        return stream.empty()
                   ? NO_BUFFER
                   : DecodeJpeg({stream, LayoutOf(asked).nBits == 32 ? asked : Format::RGB}, byId, &pPixels, decoded);
    });
    // Taken over before the outcome is looked at, so the pixels are freed after a failure too.
    pixels = Buffer(pPixels);
    if (outcome.Failed())
        return outcome;
    DescribeDecoded(ni, decoded);
    WriteResultSize(ni, 0, 0);
    // Checked against the decoded size that DescribeDecoded has just written. At a width of 1000,
    // x = 999 leaves one column and x = 1000 none, which is refused.
    if (ni.InImage.x >= ni.InImage.Pixel || ni.InImage.y >= ni.InImage.Line)
        return BAD_DATA;
    const int x = int(ni.InImage.x), y = int(ni.InImage.y);
    // strip is a view into the memory that pixels owns and must not be used once that is freed.
    strip = PackedView(pPixels, decoded.nWidth, decoded.nHeight, decoded.format)
                .Region(x, y, decoded.nWidth - x, decoded.nHeight - y);
    return SUCCESS;
}

CFPRequest RequestOf(const FormPaperCall &call, const NIDATA &ni, const ConstPage &strip)
{
    const NIOUTIMAGE &out = ni.OutImage;
    const bool bRearSide = IsRearSide(ni.InImage);
    // theSettings must be filled by now; CutStream sees to it before any strip is taken.
    const FormPaperSettings::Side &side = theSettings->sides[bRearSide];
    const Format asked = FormatOfMode(out.OutMode);
    // An unknown cut mode in the record becomes 0 instead of an error.
    const int nCutMode = out.ContFormPaper <= FORMPAPER_CUT_AT_PERFORATION ? out.ContFormPaper : 0;
    // For cut mode and background a value from the settings goes before the record's. The page
    // gets the asked format only if the strip is in colour and that format has more than 8 bits;
    // otherwise it keeps the strip's format, so a gray strip does not become a colour page.
    return {.bRearSide = bRearSide,
            .bFinished = call.lFinished != 0,
            .strip = strip,
            .resolution = ResolutionOf(ni),
            .pageFormat = strip.IsColor() && LayoutOf(asked).nBits > 8 ? asked : strip.format,
            .bCrop = (out.AutoCrop & AUTOCROP_CROP) != 0,
            .cutMode = CFPCutMode(theSettings->cutMode.value_or(nCutMode)),
            .lBackgroundLum = side.backgroundLum.value_or(ni.InImage.BackgroundColor),
            .lBackgroundLumDiff = side.nBackgroundLumDiff,
            .fPaperLength = call.fPaperLength,
            .lHolesNum = call.lHolesNum,
            .fOverlappedT = call.fOverlappedT,
            .fOverlappedB = call.fOverlappedB};
}

// Gives the strip to its stream, and tells the caller of a page that has come out.
CFPAnswer FeedStrip(ExportFrame &frame, const FormPaperCall &call, const ConstPage &strip)
{
    NIDATA &ni = frame.ni;
    // An output mode of 0 means the same as the input. It is written to the record, so the caller
    // sees what was chosen.
    if (ni.OutImage.OutMode == 0)
        ni.OutImage.OutMode = std::uint16_t(ScanModeOf(ni));
    const CFPRequest request = RequestOf(call, ni, strip);
    // Stays empty if a fault breaks off the step, which tells a fault from a failure that the
    // module reports itself.
    std::optional<CFPAnswer> answer;
    const Outcome outcome = frame.Guard("ContFormPaperJpeg:ContFormPaperJpeg", [&] {
        answer = cfpContFormPaper(request, call.pDes);
        return answer->outcome;
    });
    if (!answer) {
        // After a fault the stream may be half changed, so it is started anew. The counters are
        // left alone, and the numbers of the dumps run on.
        cfpReset(request.bRearSide);
        return {outcome};
    }
    if (answer->page) {
        // Counted before FinishPage, which builds the number of the dump from it.
        ++aunPagesOut[request.bRearSide];
        WriteResultSize(ni, answer->page.nWidth, answer->page.nHeight);
        // The caller is told of the page here, before it is encoded, so the 1 stands even if
        // FinishPage fails.
        if (call.plDoGetImage)
            *call.plDoGetImage = 1;
    }
    return *answer;
}

// Encodes the page as JPEG; the JPEG data replaces the page in *pDes.
Outcome EncodePage(NIDATA &ni, const FormPaperCall &call, const ConstPage &page, unsigned unNumber)
{
    constexpr int PROMISED_INCHES = 22; // a buffer of the caller's own is taken to hold a page this long
    NIOUTIMAGE &out = ni.OutImage;
    const std::uint8_t byQuality = page.IsColor() ? out.Color.JPEGQuality : out.Gray.JPEGQuality;
    *call.pulJFIFSize = 0;
    JpegStream stream;
    Outcome outcome = EncodeJpeg(page, {ResolutionOf(ni), byQuality, (out.OutMode & JPEGCOMPACT) != 0}, stream);
    if (outcome.Failed())
        return outcome;
    // A gray page of 2000 bytes a row and 3300 lines at 300 dpi is taken to have room for 22 * 300
    // = 6600 lines, which is 13,200,000 bytes.
    const std::int64_t llRoom =
        std::int64_t(page.RowBytes()) * std::max(page.nHeight, PROMISED_INCHES * ni.InImage.YRes);
    // A longer stream is accepted only if SizeOfBlock finds a size for the caller's block;
    // otherwise writing it could run past the end of the buffer.
    if (stream.Count() > llRoom && !SizeOfBlock(*call.pDes, true))
        return BAD_DATA;
    // The stream is passed as a page of a single row, as wide as it has bytes. It was completed in
    // memory of its own, so the page it came from is no longer needed.
    outcome = HandOverCopy(call.pDes, PackedView(stream.begin(), stream.Count(), 1), Room::RESIZED);
    if (outcome.Failed())
        return outcome;
    *call.pulJFIFSize = std::uint32_t(stream.Count());
    // Set last, together with the length above, so a failure leaves the length at 0 and does not
    // mark the result as JPEG here.
    out.OutMode |= JPEGACCESS;
    DumpStream("QMCFP", unNumber, "pDes", stream);
    return SUCCESS;
}

Outcome FinishPage(ExportFrame &frame, const FormPaperCall &call, const ConstPage &page)
{
    const NIOUTIMAGE &out = frame.ni.OutImage;
    const bool bRearSide = IsRearSide(frame.ni.InImage);
    // Always four digits: the third front page gets 1003 and the third rear page 2003. From the
    // 1000th page on the front numbers run into those of the rear.
    const unsigned unNumber = ((bRearSide + 1) * 1000 + aunPagesOut[bRearSide]) % 10000;
    // The page itself decides whether the colour or the gray settings count, not the mode in the
    // record.
    if ((page.IsColor() ? out.Color.Compression : out.Gray.Compression) == JPEGCOMPRESSION) {
        const auto encode = [&] { return EncodePage(frame.ni, call, page, unNumber); };
        // A fault while encoding is answered with NO_BUFFER instead of FAULTED.
        if (call.pulJFIFSize)
            return frame.Guard("ContFormPaperJpeg:QMSAVEMDBG_RAW", encode, NO_BUFFER);
        QM_LOG(EXPORT, "Error!!Bad value: pulJFIFSize=%p\n", nullptr); // the size of a stream has nowhere to go
        return NO_RECORD;
    }
    if ((DebugLevel & 0xFFFF) == 0)
        return SUCCESS;
    char szName[32];
    std::snprintf(szName, sizeof szName, "QMCFP_%04u_pDes.tif", unNumber);
    return frame.Dump(szName, page);
}

void LogCall(const FormPaperCall &call, const NIDATA &ni)
{
    const NIOUTIMAGE &out = ni.OutImage;
    QM_LOG(EXPORT, "In: lFinished=%d, fPaperLength=%f, lHolesNum=%d, fOverlappedT=%f, fOverlappedB=%f\n",
           call.lFinished, call.fPaperLength, call.lHolesNum, call.fOverlappedT, call.fOverlappedB);
    if (ni.InImage.BitsPerPixel == 8)
        QM_LOG(EXPORT, "In: pNi->OutImage.Gray.Compression=%d, pNi->OutImage.Gray.JPEGQuality=0x%02X\n",
               out.Gray.Compression, out.Gray.JPEGQuality);
    else if (ni.InImage.BitsPerPixel != 1)
        QM_LOG(EXPORT, "In: pNi->OutImage.Color.Compression=%d, pNi->OutImage.Color.JPEGQuality=0x%02X\n",
               out.Color.Compression, out.Color.JPEGQuality);
    QM_LOG(EXPORT, "In: pNi->OutImage.ContFormPaper=%d\n", out.ContFormPaper);
    QM_LOG(EXPORT, "In: pNi->OutImage.AutoCrop=0x%02X\n", out.AutoCrop);
}

// The frame is given no source: it would take a stream for a page, and probe behind its end.
Outcome ProbeSource(const FormPaperCall &call, const NIDATA &ni, std::uint32_t ulJFIFSize)
{
    // For a stream the length given by the caller counts, for raw pixels the bytes up to the end
    // of the region. The latter is a 64-bit number and is capped below, since 4294967296 would
    // turn into 0 in 32 bits.
    const std::uint64_t unSize = ni.InImage.ScanMode & JPEGACCESS ? ulJFIFSize : BytesUpToRegionEnd(ni);
    Outcome probed;
    probed.lResult =
        MemoryAllocationTest(call.pSrc, 1, std::uint32_t(std::min<std::uint64_t>(unSize, UINT32_MAX)), &probed.lStatus);
    return probed;
}

Outcome TakeStrip(ExportFrame &frame, const FormPaperCall &call, std::uint32_t ulJFIFSize)
{
    Buffer<std::uint8_t> decoded;
    // Replaced by the decoded strip when the source is a JPEG stream. Without a source the module
    // still gets a strip, but one with a null pointer.
    ConstPage strip = RawStripOf(call.pSrc, frame.ni);
    if (call.pSrc) {
        const bool bRearSide = IsRearSide(frame.ni.InImage);
        // The strip is counted whether or not it can be decoded afterwards.
        Outcome taken =
            DumpInput(frame, {EXPORT, "QMContFormPaper", bRearSide, ++aunStripsIn[bRearSide]}, call.pSrc, ulJFIFSize);
        if (!taken.Failed() && (frame.ni.InImage.ScanMode & JPEGACCESS))
            taken = DecodeStrip(frame, {call.pSrc, ulJFIFSize}, decoded, strip);
        if (taken.Failed())
            return taken;
    }
    // Without a destination nothing reaches the stream. A call that only resets ends here as well.
    if (!call.pDes)
        return SUCCESS;
    const CFPAnswer answer = FeedStrip(frame, call, strip);
    // The decoded strip is freed before the page is encoded, so both do not take up memory at
    // once. strip may point into it and is not used below.
    decoded.reset();
    const Outcome finished = answer.page ? FinishPage(frame, call, answer.page) : SUCCESS;
    // A failure in finishing the page hides the module's outcome; otherwise that one is returned.
    return finished.Failed() ? finished : answer.outcome;
}

Outcome CutStream(ExportFrame &frame, const FormPaperCall &call)
{
    NIDATA &ni = frame.ni;
    // Read once at the start, because EncodePage writes the length of the outgoing stream to the
    // same place.
    const std::uint32_t ulJFIFSize = call.pulJFIFSize ? *call.pulJFIFSize : 0;
    if (const Outcome probed = ProbeSource(call, ni, ulJFIFSize); probed.Failed())
        return probed;
    LogCall(call, ni);
    // From here on the caller sees no page, neither by size nor by flag, unless FeedStrip reports
    // one.
    WriteResultSize(ni, 0, 0);
    if (call.plDoGetImage)
        *call.plDoGetImage = 0;
    // A stream that comes in through ContFormPaper ends here, since that export has no length to
    // go with it.
    if ((ni.InImage.ScanMode & JPEGACCESS) && !call.pulJFIFSize) {
        QM_LOG(EXPORT, "Wrong Jpeg size! \n");
        return BAD_DATA;
    }
    if (!theSettings)
        theSettings = ReadSettings(ni.Model);
    // No source and no destination is the request to reset the side that the record names.
    // TakeStrip then has nothing left to do and returns SUCCESS.
    if (!call.pSrc && !call.pDes) {
        QM_LOG(EXPORT, "Function resets. lIsRearSide=%d\n", IsRearSide(ni.InImage));
        ResetSide(IsRearSide(ni.InImage));
    }
    return TakeStrip(frame, call, ulJFIFSize);
}

std::int32_t RunFormPaper(const FormPaperCall &call, NIDATA *pNi, std::int32_t *pStatus)
{
    NIDATA none = {}; // here no record is no error, and the frame needs one
    // The lock is held round the whole body, which covers the settings and the counters of both
    // sides.
    const Export entered{{__FILE_NAME__, __LINE__, EXPORT.szFunction},
                         nullptr,
                         pNi ? pNi : &none,
                         pStatus,
                         {.lock = platform::LOCK_FORM_PAPER}};
    return ExportFrame::Run(entered, [&](ExportFrame &frame) -> Outcome {
        QM_LOG(EXPORT, "In: pSrc=%p, pDes=%p, pNi=%p, plDoGetImage=%p\n", call.pSrc, call.pDes, pNi, call.plDoGetImage);
        QM_LOG(EXPORT, "In: pulJFIFSize=%p\n", call.pulJFIFSize);
        if (call.pulJFIFSize)
            QM_LOG(EXPORT, "In: pulJFIFSize[0]=%u\n", *call.pulJFIFSize);
        // pNi only tells whether there was a record; the work goes on with the frame's copy.
        // Without a record the call resets both sides.
        if (pNi)
            return CutStream(frame, call);
        QM_LOG(EXPORT, "Reset both side.\n");
        ResetBothSides();
        return SUCCESS;
    });
}
} // namespace

std::optional<FormPaperSettings> &TheFormPaperSettings()
{
    return theSettings;
}

void ResetFormPaper()
{
    // The same lock as in RunFormPaper, so a reset does not fall into the middle of a strip.
    const platform::Hold busy(platform::LOCK_FORM_PAPER);
    ResetBothSides();
}

// With no place for a length, JPEG input gives BAD_DATA, and a page that is to be compressed as
// JPEG gives NO_RECORD.
int32_t ContFormPaper(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, int32_t *plDoGetImage, int32_t *pStatus,
                      int32_t lFinished, float fPaperLength, int32_t lHolesNum, float fOverlappedT, float fOverlappedB)
{
    return RunFormPaper(
        {pSrc, pDes, plDoGetImage, nullptr, lFinished, fPaperLength, lHolesNum, fOverlappedT, fOverlappedB}, pNi,
        pStatus);
}

int32_t ContFormPaperJpeg(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, int32_t *plDoGetImage, int32_t *pStatus,
                          uint32_t *pulJFIFSize, int32_t lFinished, float fPaperLength, int32_t lHolesNum,
                          float fOverlappedT, float fOverlappedB)
{
    return RunFormPaper(
        {pSrc, pDes, plDoGetImage, pulJFIFSize, lFinished, fPaperLength, lHolesNum, fOverlappedT, fOverlappedB}, pNi,
        pStatus);
}
