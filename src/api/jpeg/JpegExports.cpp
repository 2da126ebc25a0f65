// JpegDecoder and JpegEncoder, each also with the texts of the EXIF segment.
#include "api/jpeg/JpegExports.h"

#include "base/Memory.h"
#include "image/DebugImage.h"

#include <atomic>
#include <cstdio>

namespace
{
// Runs the exported decoder and encoder calls. Each export packs its arguments into a small
// struct, and its runner passes them to Decode or Encode inside ExportFrame::Run, where the
// arguments are checked before any stream is read or made. Decoding then reads only the headers or
// also the lines, and describes the page found in the frame's NIDATA. Encoding makes a stream,
// adds the EXIF texts if there are some, and hands it to the caller. In both directions a call
// with neither source nor destination resets the id in InternalUse.
constexpr LogForm DECODER = {LOG_API, "JpegDecoder"}, ENCODER = {LOG_API, "JpegEncoder"};

// ---- Decoding

struct DecoderCall {
    const std::uint8_t *pSrc;
    std::uint8_t **pDes;
    // Null if no EXIF texts are wanted. Otherwise it is written only after both the page and the
    // texts have been read.
    EXIFImageInfo *pTexts;
    // Must be given whenever pSrc is. Without a source it is not looked at, and the stream counts
    // as empty.
    const std::uint32_t *pulJpegSize;
};

// Numbers the dumps of callers that count no pages.
std::atomic<unsigned> unDumpedPage{0};

Outcome DumpSourceStream(const ExportFrame &frame, JpegBytes stream)
{
    if (!IsLogging() || stream.empty() || frame.ni.OutImage.JpegStripStart != 0)
        return SUCCESS;
    const auto dump = [&] {
        if ((DebugLevel & DEBUG_LEVELS) >= 5)
            ForceDebugData(stream.data(), std::uint32_t(stream.size()), "QMJpegDE_Current_pSrc.jpg");
        // A page number from the caller restarts the count: CurPages = 7 names this dump 0007 and
        // leaves 8 for the next call that brings 0.
        if (const unsigned unPage = frame.ni.InImage.CurPages)
            unDumpedPage = unPage;
        DumpStream("QMJpegDE", unDumpedPage++, "pSrc", stream);
        return SUCCESS;
    };
    return frame.Guard("JpegDecoder:QMSAVEMDBG_RAW", dump, NO_BUFFER);
}

// No lines are written here, so the stride follows from width and format alone. The result is
// filled even if reading fails, and the caller must look at the outcome first.
Outcome ReadHeaders(JpegBytes stream, DecodedJpeg &decoded)
{
    JpegImageInfo info;
    const Outcome outcome = jpgGetJFIFImageInfo(stream, info);
    decoded = {info, int(BytesOfPixels(info.nWidth, info.format))};
    return outcome;
}

Outcome ReadLines(NIDATA &ni, JpegBytes stream, std::uint8_t **pDes, DecodedJpeg &decoded)
{
    NIOUTIMAGE &out = ni.OutImage;
    const Format asked = FormatOfMode(out.OutMode);
    // Only a 32-bit mode is asked for as it stands; any other mode asks for RGB. What the lines
    // really hold is told by decoded.format, which is why the later description uses that and not
    // OutMode.
    const JpegDecodeRequest request = {stream, LayoutOf(asked).nBits == 32 ? asked : Format::RGB, out.JpegStripStart,
                                       out.JpegStripLines, int(ni.InImage.BytesPerLine)};
    return DecodeJpeg(request, out.InternalUse, pDes, decoded);
}

Outcome DecodeStream(ExportFrame &frame, const DecoderCall &call, JpegBytes stream)
{
    NIDATA &ni = frame.ni;
    DecodedJpeg decoded;
    EXIFImageInfo texts;
    // Stays untouched if no texts are asked for, and the check near the end then relies on a fresh
    // Outcome not counting as failed.
    Outcome textsRead;
    const auto decode = [&] {
        ReadEveryPage(stream.data(), stream.size());
        if (call.pTexts) // first, since the lines may take the place of the stream
            textsRead = jpgReadEXIFImageInfo(stream, texts);
        return call.pDes ? ReadLines(ni, stream, call.pDes, decoded) : ReadHeaders(stream, decoded);
    };
    const Outcome outcome =
        frame.Guard(call.pDes ? "JpegDecoder:jpgDecoder" : "JpegDecoder:jpgGetJFIFImageInfo", decode);
    if (outcome.Failed()) {
        // A failed decode ends the page under its id. Reading headers never uses the id, so a
        // failure there leaves its state alone.
        if (call.pDes)
            jpgReset(ni.OutImage.InternalUse);
        return outcome;
    }
    DescribeDecoded(ni, decoded);
    QM_LOG(DECODER, "Out: pNi->InImage.BitsPerPixel=%d, pNi->InImage.Pixel=%d, pNi->InImage.Line=%d\n",
           ni.InImage.BitsPerPixel, ni.InImage.Pixel, ni.InImage.Line);
    if (call.pDes) {
        QM_LOG(DECODER, "Out: *pDes=%p\n", *call.pDes);
        if (ni.OutImage.JpegStripLines == 0)
            frame.Dump("QMJpegDE_XXXX_pDes.tif",
                       PackedView(*call.pDes, decoded.nWidth, decoded.nHeight, decoded.format));
    }
    // By now the lines and the description have been delivered. The caller gets them along with
    // the failure of the texts, whose struct stays unwritten, and the id is not reset here.
    if (textsRead.Failed())
        return textsRead;
    if (call.pTexts)
        *call.pTexts = texts;
    return outcome;
}

Outcome Decode(ExportFrame &frame, const DecoderCall &call, const NIDATA *pNi)
{
    constexpr int STRIP_UNIT = 16; // lines of the tallest MCU
    NIOUTIMAGE &out = frame.ni.OutImage;
    QM_LOG(DECODER, "In: pSrc=%p, pDes=%p, pNi=%p, pulJpegSize=%p\n", call.pSrc, call.pDes, pNi, call.pulJpegSize);
    // A call without a source, such as a reset, may leave the size out.
    if (call.pSrc && !call.pulJpegSize) {
        QM_LOG(DECODER, "Error!!Bad value: pNi=%p, pulJpegSize=%p\n", pNi, call.pulJpegSize);
        return NO_RECORD;
    }
    const JpegBytes stream(call.pSrc, call.pSrc ? *call.pulJpegSize : 0);
    Outcome checked;
    // The probe comes before the dump, so that the dump reads only a stream that has passed it.
    checked.lResult = MemoryAllocationTest(stream.data(), 1, std::uint32_t(stream.size()), &checked.lStatus);
    if (!checked.Failed())
        checked = DumpSourceStream(frame, stream);
    if (checked.Failed())
        return checked;
    if (!call.pSrc && !call.pDes) {
        QM_LOG(DECODER, "Reset Jpeg Decoder.\n");
        jpgReset(out.InternalUse);
        return SUCCESS;
    }
    if ((out.JpegStripStart != 0 && out.JpegStripLines == 0) || out.JpegStripLines % STRIP_UNIT != 0) {
        QM_LOG(DECODER, "Error!!Wrong Jpeg decoding lines: Jpeg.JPEGDecodeLines=0x%d\n", out.JpegStripLines);
        return BAD_DATA;
    }
    // Catches a destination without a source as well as a source of size 0.
    if (stream.empty()) {
        QM_LOG(DECODER, "Error!!Parameters: pSrc=%p, pulJpegSize=%p\n", call.pSrc, call.pulJpegSize);
        return NO_BUFFER;
    }
    return DecodeStream(frame, call, stream);
}

// The frame is given no source: it would take the stream for a page, and probe behind its end.
std::int32_t RunDecoder(const LogPlace &place, const DecoderCall &call, NIDATA *pNi, std::int32_t *pStatus)
{
    return ExportFrame::Run({place, nullptr, pNi, pStatus},
                            [&](ExportFrame &frame) { return Decode(frame, call, pNi); });
}

// ---- Encoding

struct EncoderCall {
    const std::uint8_t *pSrc;
    std::uint8_t **pDes;
    const EXIFImageInfo *pTexts;
    // Needed in every call, even in a reset, because it is checked first.
    std::uint32_t *pulJFIFSize;
};

// The bit depth decides which settings count: 8 bits use the Gray part, 24 and 32 bits the Color
// part. The request is filled before the compression is checked, so it may be used only on
// success.
Outcome ReadEncodeRequest(const NIDATA &ni, JpegEncodeRequest &request)
{
    const NIOUTIMAGE &out = ni.OutImage;
    const int nBits = ni.InImage.BitsPerPixel;
    if (nBits != 8 && nBits != 24 && nBits != 32) {
        QM_LOG(ENCODER, "Error!!Not supported: pNi->InImage.BitsPerPixel=%d\n", nBits);
        return UNSUPPORTED_FUNCTION;
    }
    const char *szPart = nBits == 8 ? "Gray" : "Color";
    const int nCompression = nBits == 8 ? out.Gray.Compression : out.Color.Compression;
    request = {ResolutionOf(ni), nBits == 8 ? out.Gray.JPEGQuality : out.Color.JPEGQuality,
               (out.OutMode & JPEGCOMPACT) != 0};
    QM_LOG(ENCODER, "In: pNi->OutImage.%s.Compression=%d, pNi->OutImage.%s.JPEGQuality=0x%02X\n", szPart, nCompression,
           szPart, request.byQuality);
    if (nCompression == JPEGCOMPRESSION)
        return SUCCESS;
    QM_LOG(ENCODER, "Error!!Bad value: pNi->OutImage.%s.Compression=%d\n", szPart, nCompression);
    return BAD_SCAN_MODE;
}

Outcome EncodeSource(const ExportFrame &frame, const EncoderCall &call, const JpegEncodeRequest &request)
{
    const NIINIMAGE &in = frame.ni.InImage;
    // A page that the encoder will refuse for its size is not touched.
    const bool bFits = in.Pixel <= JPEG_MAX_SIDE && in.Line <= JPEG_MAX_SIDE;
    // For a page that is too large the view carries little more than its dimensions, with a stride
    // of 0. That is enough for EncodeJpeg to refuse it.
    const ConstPage source =
        bFits ? frame.Source() : ConstPage{call.pSrc, int(in.Pixel), int(in.Line), 0, FormatOfSource(frame.ni)};
    JpegStream stream;
    Outcome outcome = EncodeJpeg(source, request, stream);
    if (!outcome.Failed() && call.pTexts) {
        // The texts are added by writing a second stream from the first, so the first is moved
        // aside to free the variable for the result.
        const JpegStream plain = std::move(stream);
        outcome = jpgWriteEXIFImageInfo(plain, *call.pTexts, stream);
    }
    if (!outcome.Failed())
        outcome = HandOverJpeg(call.pDes, stream, source);
    // Written last: after a failure in any step above, the caller still finds the 0 that Encode
    // has put there.
    if (!outcome.Failed())
        *call.pulJFIFSize = std::uint32_t(stream.Count());
    return outcome;
}

Outcome Encode(ExportFrame &frame, const EncoderCall &call, const NIDATA *pNi)
{
    NIDATA &ni = frame.ni;
    QM_LOG(ENCODER, "In: pSrc=%p, pDes=%p, pNi=%p, pulJFIFSize=%p\n", call.pSrc, call.pDes, pNi, call.pulJFIFSize);
    if (!call.pulJFIFSize) {
        QM_LOG(ENCODER, "Error!!Bad value: pNi=%p, pulJFIFSize=%p\n", pNi, call.pulJFIFSize);
        return NO_RECORD;
    }
    QM_LOG(ENCODER, "In: pNi->OutImage.InternalUse=%d\n", ni.OutImage.InternalUse);
    if (!call.pSrc && !call.pDes) {
        QM_LOG(ENCODER, "Reset Jpeg Encoder.\n");
        jpgReset(ni.OutImage.InternalUse);
        return SUCCESS;
    }
    // Unlike the decoder, which reads just the headers when pDes is null, the encoder has no use
    // for one buffer alone.
    if (!call.pSrc || !call.pDes) {
        QM_LOG(ENCODER, "Error!!Illegal input buffer: pSrc=%p, pDes=%p\n", call.pSrc, call.pDes);
        return NO_BUFFER;
    }
    if (ScanModeOf(ni) < GRAYIMAGE) {
        QM_LOG(ENCODER, "Error!!Bad value: pNi->InImage.ScanMode=%d\n", ni.InImage.ScanMode);
        return BAD_SCAN_MODE;
    }
    *call.pulJFIFSize = 0;
    JpegEncodeRequest request;
    if (const Outcome read = ReadEncodeRequest(ni, request); read.Failed())
        return read;

    const Outcome outcome = frame.Guard("JpegEncoder:jpgEncoder", [&] { return EncodeSource(frame, call, request); });
    // The mode is added to the bits already there, so JPEGCOMPACT stays set. Mode and size are
    // written whether or not the encoding succeeded.
    ni.OutImage.OutMode |= ni.InImage.ScanMode | JPEGACCESS;
    WriteResultSize(ni, int(ni.InImage.Pixel), int(ni.InImage.Line));
    QM_LOG(ENCODER, "Out: OutImage.ImageWidth=%d, OutImage.ImageHeight=%d, ulJFIFSize=%u\n", ni.OutImage.ImageWidth,
           ni.OutImage.ImageHeight, *call.pulJFIFSize);
    if (!outcome.Failed() && IsLogging()) {
        QM_LOG(ENCODER, "Out: *pDes=%p\n", *call.pDes);
        DumpStream("QMJpegEN", ni.InImage.CurPages, "pDes", {*call.pDes, *call.pulJFIFSize});
    }
    return outcome;
}

std::int32_t RunEncoder(const LogPlace &place, const EncoderCall &call, NIDATA *pNi, std::int32_t *pStatus)
{
    // Here the source is a page of raw rows, so the frame does get it, and EncodeSource takes it
    // back through frame.Source().
    const Export frameCall{place, call.pSrc, pNi, pStatus, {.bRegion = true, .szSourceDump = "QMJpegEN_XXXX_pSrc.tif"}};
    return ExportFrame::Run(frameCall, [&](ExportFrame &frame) { return Encode(frame, call, pNi); });
}
} // namespace

void DescribeDecoded(NIDATA &ni, const DecodedJpeg &decoded)
{
    NIINIMAGE &in = ni.InImage;
    // JPEGACCESS is kept from the old mode, and everything else in it gives way to the decoded
    // format.
    in.ScanMode = std::uint8_t((in.ScanMode & JPEGACCESS) | int(decoded.format));
    in.BitsPerPixel = std::uint8_t(LayoutOf(decoded.format).nBits);
    // Whole bytes per pixel: 8 bits give 1 channel, 24 give 3 and 32 give 4.
    in.Channels = in.BitsPerPixel / 8;
    in.Pixel = std::uint32_t(decoded.nWidth);
    in.Line = std::uint32_t(decoded.nHeight);
    in.BytesPerLine = std::uint32_t(decoded.nBytesPerLine);
    // A stream that states no usable resolution leaves the caller's value in place, separately for
    // each direction.
    if (decoded.resolution.nX > 0)
        in.XRes = std::uint16_t(decoded.resolution.nX);
    if (decoded.resolution.nY > 0)
        in.YRes = std::uint16_t(decoded.resolution.nY);
    WriteResultSize(ni, decoded.nWidth, decoded.nHeight);
}

void DumpStream(const char *szPrefix, unsigned unPage, const char *szWhich, JpegBytes stream)
{
    char szName[64];
    // The remainder keeps the number at four digits: page 12345 is saved as 2345.
    std::snprintf(szName, sizeof szName, "%s_%04u_%s.jpg", szPrefix, unPage % 10000, szWhich);
    SaveDebugData(1, stream.data(), std::uint32_t(stream.size()), szName);
}

Outcome DumpInput(const ExportFrame &frame, const InputDump &dump, const std::uint8_t *pSrc, std::uint32_t ulJFIFSize)
{
    constexpr std::uint32_t LEVEL = 15;
    constexpr std::uint8_t QUALITY = 12;
    // All four low bits of the level must be set, besides the flag for images; a level of 14 saves
    // nothing.
    if (!(DebugLevel & DEBUG_IMAGES) || (DebugLevel & LEVEL) != LEVEL)
        return SUCCESS;
    char szName[96], szWhere[96];
    // The side is counted from 1, so the third input of a front page under the prefix QMJpegCrop
    // becomes QMJpegCrop_0001(0003)_pSrc.jpg.
    std::snprintf(szName, sizeof szName, "%s_%04d(%04u)_pSrc.jpg", dump.szPrefix, dump.bRearSide + 1,
                  dump.unCount % 10000);
    std::snprintf(szWhere, sizeof szWhere, "%s:QMSAVEMDBG_RAW", dump.log.szFunction);
    const auto save = [&] {
        QM_LOG_AS(DEBUG_MARKED | LEVEL, dump.log.szFunction, "In: Saving pSrc images...\n");
        JpegBytes stream(pSrc, ulJFIFSize);
        JpegStream encoded;
        // Raw rows are encoded first, since the dump is a JPEG file; a JPEG source is saved as it
        // came. The encoded stream is declared outside this block because it must outlive it until
        // the saving is done.
        if (!(frame.ni.InImage.ScanMode & JPEGACCESS)) {
            if (const Outcome made = EncodeJpeg(SourcePage(pSrc, frame.ni), {ResolutionOf(frame.ni), QUALITY}, encoded);
                made.Failed())
                return made;
            stream = encoded;
        }
        ReadEveryPage(stream.data(), stream.size());
        SaveDebugData(LEVEL, stream.data(), std::uint32_t(stream.size()), szName);
        QM_LOG_AS(DEBUG_MARKED | LEVEL, dump.log.szFunction, "Out: Saved pSrc images...\n");
        return SUCCESS;
    };
    return frame.Guard(szWhere, save, NO_BUFFER);
}

int32_t JpegDecoder(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, const uint32_t *pulJpegSize, int32_t *pStatus)
{
    return RunDecoder(LOG_HERE, {pSrc, pDes, nullptr, pulJpegSize}, pNi, pStatus);
}

int32_t JpegDecoderEXIF(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, EXIFImageInfo *pEXIFImageInfo,
                        const uint32_t *pulJpegSize, int32_t *pStatus)
{
    // A null pEXIFImageInfo makes this the same as JpegDecoder.
    return RunDecoder(LOG_HERE, {pSrc, pDes, pEXIFImageInfo, pulJpegSize}, pNi, pStatus);
}

int32_t JpegEncoder(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, uint32_t *pulJFIFSize, int32_t *pStatus)
{
    return RunEncoder(LOG_HERE, {pSrc, pDes, nullptr, pulJFIFSize}, pNi, pStatus);
}

int32_t JpegEncoderEXIF(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, const EXIFImageInfo *pEXIFImageInfo,
                        uint32_t *pulJFIFSize, int32_t *pStatus)
{
    return RunEncoder(LOG_HERE, {pSrc, pDes, pEXIFImageInfo, pulJFIFSize}, pNi, pStatus);
}
