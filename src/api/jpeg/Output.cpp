// What the record asks of a result, and the ways in which one reaches the caller.
#include "api/crop/CropRequest.h"
#include "api/crop/EdgeExports.h"
#include "api/jpeg/Driver.h"
#include "image/Destination.h"
#include "jpeg/Decoder.h"

namespace jpegcrop
{
namespace
{
// The clean-up always runs with the default factor, whatever OutImage.EdgeAutoModeFactor says.
NIDATA CleanupRecordOf(const NIDATA &ni, const ConstPage &page, std::uint8_t byModes)
{
    // Whatever is not copied below stays zero, so of the caller's record the clean-up sees only
    // the model and the two image parts.
    NIDATA record = {};
    std::memcpy(record.Model, ni.Model, sizeof record.Model);
    record.InImage = ni.InImage;
    DescribeSource(record, page);
    record.OutImage = ni.OutImage;
    record.OutImage.OutMode = std::uint16_t(page.format);
    record.OutImage.EdgeCleanup = byModes;
    record.OutImage.EdgeAutoModeFactor = 0;
    return record;
}
} // namespace

// In duplex the even pages are rear sides: CurPages 1 is a front, 2 its rear, and 0 counts as a
// rear as well.
bool IsRearSide(const NIDATA &ni)
{
    return ni.InImage.ScanType == SIMPLEXREAR || (ni.InImage.ScanType == DUPLEX && ni.InImage.CurPages % 2 == 0);
}

// The depth of the source picks the settings that apply: 8 bits those of Gray, 24 and 32 bits
// those of Color. Another depth gives a default kind, with nothing of the record in it.
OutputKind OutputKindOf(const NIDATA &ni, int nSourceBits)
{
    const NIOUTIMAGE &out = ni.OutImage;
    if (nSourceBits == 8)
        return {Format::GRAY, out.Gray.Compression == JPEGCOMPRESSION, out.Gray.JPEGQuality};
    if (nSourceBits != 24 && nSourceBits != 32)
        return {};
    const bool bJpeg = out.Color.Compression == JPEGCOMPRESSION;
    const Format asked = FormatOfMode(out.OutMode);
    // A 32-bit format is kept only for raw output. If OutMode asks for one and Color.Compression
    // is JPEG, the format becomes RGB, and so does an asked format whose layout is not 32 bits.
    return {!bJpeg && LayoutOf(asked).nBits == 32 ? asked : Format::RGB, bJpeg, out.Color.JPEGQuality};
}

CropInputOptions InputOptionsOf(const NIDATA &ni)
{
    const OutputKind kind = OutputKindOf(ni, ni.InImage.BitsPerPixel);
    return {IsRearSide(ni), (ni.OutImage.OutMode & JPEGCOMPACT) != 0, kind.bJpeg, kind.byQuality};
}

void RemoveJpegAccess(const LogForm &log, NIDATA &ni, const char *szFlag)
{
    if (ni.OutImage.OutMode & JPEGACCESS)
        QM_LOG(log,
               "Warning!! %s=0, but pNi->OutImage.OutMode=%d has set with JPEGACCESS. Remove JPEGACCESS setting.\n",
               szFlag, ni.OutImage.OutMode);
    ni.OutImage.OutMode &= std::uint16_t(~JPEGACCESS);
}

// Settles what is delivered and writes it back: the low byte of OutMode is built anew from the
// chosen format, the flags in the high byte stay, and JPEGACCESS is added for a stream. Later
// steps read the format from there.
Outcome ChooseOutput(const DriverLog &log, const OutputCall &call, Format source, OutputKind &kind)
{
    NIOUTIMAGE &out = call.ni.OutImage;
    kind = OutputKindOf(call.ni, LayoutOf(source).nBits);
    if (!kind.bJpeg)
        RemoveJpegAccess(log, call.ni, "nDoOutputJpeg");
    out.OutMode = std::uint16_t((out.OutMode & 0xFF00) | int(kind.format) | (kind.bJpeg ? JPEGACCESS : 0));
    // SendStream and FinishCut write the length through this pointer, so a JPEG result without it
    // is refused before any work. Raw output needs none.
    if (!kind.bJpeg || call.pulDesJFIFSize)
        return SUCCESS;
    QM_LOG(log, "Error!!Bad %s: pulDesJFIFSize=%p\n", log.bStrips ? "value" : "pointer", nullptr);
    return NO_RECORD;
}

Outcome SendRows(const OutputCall &call, const ConstPage &rows, Format format)
{
    // Rows that already have the format are copied as they are. Otherwise a destination of the
    // same size is made, and it is handed over only after the colours are converted.
    if (format == rows.format)
        return HandOverCopy(call.pDes, rows);
    Destination destination(call.pDes, rows);
    const Outcome made = destination.Make(rows.nWidth, rows.nHeight, format);
    if (!made.Failed()) {
        CopyColors(rows, destination.page);
        destination.HandOver();
    }
    return made;
}

Outcome SendStream(const OutputCall &call, JpegBytes stream, const ConstPage &source)
{
    const Outcome handed = HandOverJpeg(call.pDes, stream, source);
    if (!handed.Failed())
        *call.pulDesJFIFSize = std::uint32_t(stream.size());
    return handed;
}

Outcome PassOnStream(const OutputCall &call, JpegBytes stream, int nHeight)
{
    const Outcome sent = SendStream(call, stream);
    // The height goes into the delivered copy, after the hand-over, so the source stream is not
    // changed.
    if (!sent.Failed())
        jpgPutHeightInFrame({*call.pDes, stream.size()}, nHeight);
    return sent;
}

Outcome SendEncoded(const OutputCall &call, const ConstPage &rows, const OutputKind &kind, const ConstPage &source)
{
    const bool bCompact = call.ni.OutImage.OutMode & JPEGCOMPACT;
    JpegStream stream;
    const Outcome encoded = EncodeJpeg(rows, {ResolutionOf(call.ni), kind.byQuality, bCompact}, stream);
    return encoded.Failed() ? encoded : SendStream(call, stream, source);
}

Outcome DecodeInto(JpegBytes stream, const Page &rows)
{
    jpeg::Decoder decoder;
    const Outcome opened = decoder.Open(stream);
    return opened.Failed() ? opened : decoder.Read(rows);
}

StreamCropRequest StreamCropRequestOf(const NIDATA &ni, const OutputKind &kind)
{
    const NIOUTIMAGE &out = ni.OutImage;
    // Sides are capped at INT32_MAX / 32 = 67108863, so a width of 4294967295 becomes 67108863 and
    // not -1, and a side times 32 still fits an int.
    const auto side = [](std::uint32_t unPixels) { return int(std::min<std::uint32_t>(unPixels, INT32_MAX / 32)); };
    return {.bCrop = (out.AutoCrop & AUTOCROP_CROP) != 0,
            .bFixedSize = HasFixedSize(ni),
            .nFixedWidth = side(out.ImageWidth),
            .nFixedHeight = side(out.ImageHeight),
            .pad = EdgeTreatmentOf(ni).fill,
            .color = kind.format,
            .bJpegOut = kind.bJpeg,
            .byQuality = kind.byQuality};
}

Outcome FinishCut(const LogForm &log, const OutputCall &call, const OutputKind &kind, const StreamCropAnswer &cut,
                  const char *szLongFlag)
{
    if (cut.outcome.Failed())
        return cut.outcome;
    if (kind.bJpeg)
        *call.pulDesJFIFSize = cut.ulJpegSize;
    // CleanResult takes the size of the page from OutImage, so it has to be written first.
    WriteResultSize(call.ni, cut.nWidth, cut.nHeight);
    if (call.pDocInfo)
        call.pDocInfo->SkewAngle = 0;
    std::uint8_t byModes = call.ni.OutImage.EdgeCleanup;
    if (kind.bJpeg || !byModes)
        return cut.outcome;
    if (HasFixedSize(call.ni))
        QM_LOG(log, "Warning!!Disable EdgeCleanup. EdgeCleanup doesn't work with FIXEDSIZECROP mode.\n");
    // The clean-up needs the whole result in the buffer. A strip of 1000 rows out of 3000 goes out
    // uncleaned, one of 3000 out of 3000 does not stop here.
    if (HasFixedSize(call.ni) || cut.nStripHeight != cut.nHeight)
        return cut.outcome;
    if (byModes & EDGE_TAIWANIDCARD) {
        QM_LOG(log,
               "Warning!! When JpegCrop works on long page: %s=1, don't support EDGE_TAIWANIDCARD and "
               "EDGE_TAIWANIDCARDBORDER mode.\n",
               szLongFlag);
        byModes &= std::uint8_t(~EDGE_TAIWANIDCARDBORDER);
    }
    // The clean-up has an outcome of its own, so damage found while cutting is added to it again.
    return WithDamage(CleanResult(log, call, kind.format, byModes), cut.outcome == JPEG_DAMAGED);
}

// Cleans in place: page is a view of the caller's buffer, which is also where the result goes. The
// engine gets a separate record, so only the new size comes back into the caller's.
Outcome CleanResult(const LogForm &log, const OutputCall &call, Format format, std::uint8_t byModes)
{
    const NIOUTIMAGE &out = call.ni.OutImage;
    const ConstPage page = PackedView(*call.pDes, int(out.ImageWidth), int(out.ImageHeight), format);
    NIDATA record = CleanupRecordOf(call.ni, page, byModes);
    QM_LOG_AS(LOG_INNER, log.szFunction, "Call EdgeCleanup().\n");
    const platform::Hold busy(platform::LOCK_CROP);
    const Outcome cleaned =
        call.frame.Guard("EdgeCleanup", [&] { return INT_EdgeCleanup(page.pPixels, call.pDes, record); });
    if (!cleaned.Failed())
        WriteResultSize(call.ni, int(record.OutImage.ImageWidth), int(record.OutImage.ImageHeight));
    return cleaned;
}

void LogRequest(const DriverLog &log, const NIDATA &ni)
{
    const NIOUTIMAGE &out = ni.OutImage;
    const LogForm in = {LOG_ENGINE, log.szFunction};
    QM_LOG(in, log.bStrips ? "byId=%d\n" : "In: byId=%d\n", out.InternalUse);
    QM_LOG(in,
           log.bStrips ? "In: AutoCrop=%d, Rotate=%d, EdgeCleanup=%d\n"
                       : "In: AutoCrop=0x%X, Rotate=%d, EdgeCleanup=0x%X\n",
           out.AutoCrop, out.Rotate, out.EdgeCleanup);
    if (HasFixedSize(ni))
        QM_LOG(in, "In: FixedSizeCrop mode: ImageWidth=%d, ImageHeight=%d\n", out.ImageWidth, out.ImageHeight);
}

Outcome LogLowMemory(const DriverLog &log, Outcome outcome, std::uint64_t unSize)
{
    if (outcome == NO_MEMORY)
        QM_LOG(log, "Error!!Low memory%s Size=%u\n", log.bStrips ? "!!" : ".", unsigned(unSize));
    return outcome;
}

// Runs after success and failure alike and reads *pDes, so pDes itself must not be null.
// pulDesJFIFSize may be, as raw output does without it.
Outcome LogEnd(const LogForm &log, const OutputCall &call, Outcome outcome)
{
    const LogForm out = {LOG_ENGINE, log.szFunction};
    if (outcome.Failed())
        QM_LOG(log, "Error!! Out=%d, Status=%d\n", outcome.lResult, outcome.lStatus);
    QM_LOG(out, "Out: *pDes=%p\n", *call.pDes);
    if (call.pulDesJFIFSize)
        QM_LOG(out, "Out: *pulDesJFIFSize=%u\n", *call.pulDesJFIFSize);
    QM_LOG(out, "Out: msg=%d, lStatus=%d\n", outcome.lResult, outcome.lStatus);
    return outcome;
}
} // namespace jpegcrop
