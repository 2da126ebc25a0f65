// The crop of a page that lies in one buffer. One that needs no crop passes through. Any other is decoded, goes through
// the crop engine and is encoded. A long sheet, and a page for whose raster there is no memory, is cut by the stream
// crop instead, which does not straighten.
#include "api/jpeg/Driver.h"
#include "api/jpeg/JpegExports.h"

namespace jpegcrop
{
namespace
{
// The false is bStrips, by which the shared functions word their messages for a page in one
// buffer.
constexpr DriverLog PAGE = {{LOG_API, "jpgQMJpegCrop"}, false};

// Raw rows, or else a stream.
struct Source {
    // Filled for both kinds of source, whereas a test of rows tells raw rows from a stream.
    JpegPicture picture;
    ConstPage rows;
    JpegBytes stream;
    JpegStream copy; // of the stream, when the result may overwrite it
};

Outcome OpenStream(const OutputCall &call, JpegBytes stream, Source &source)
{
    const FollowingLines &following = call.following;
    // An empty stream is refused, and so is a JPEG of following lines that has an address but no
    // length.
    if (stream.empty() || (following.bJpeg && following.stream.data() && following.stream.empty())) {
        QM_LOG(PAGE, "Error!!Bad value: ulSrcJFIFSize=%u\n", 0u);
        return BAD_DATA;
    }
    ReadEveryPage(stream.data(), stream.size());
    JpegImageInfo info;
    if (const Outcome read = jpgGetJFIFImageInfo(stream, info); read.Failed())
        return read;
    const NIOUTIMAGE asked = call.ni.OutImage;
    DescribeDecoded(call.ni, {info, int(BytesOfPixels(info.nWidth, info.format))});
    call.ni.OutImage = asked; // it may hold the fixed size
    source.picture = info;
    // Only a caller who brings a buffer in *pDes costs a copy. Otherwise source.stream stays a
    // view of the caller's memory, which must last through the call.
    if (*call.pDes && !source.copy.Append(stream))
        return NO_MEMORY;
    source.stream = source.copy.IsEmpty() ? stream : source.copy;
    return SUCCESS;
}

Outcome OpenRows(const NIDATA &ni, const std::uint8_t *pSrc, Source &source)
{
    // Only the low three bits of ScanMode are compared, so flags above them do not hide a black
    // and white page.
    if ((ni.InImage.ScanMode & 7) == BWIMAGE || LayoutOf(FormatOfSource(ni)).nBits < 8) {
        QM_LOG(PAGE, "Error!!Unsupport: ScanMode=%d\n", ni.InImage.ScanMode);
        return UNSUPPORTED_FUNCTION;
    }
    source.rows = SourcePage(pSrc, ni);
    source.picture = {source.rows.nWidth, source.rows.nHeight, source.rows.format, {}};
    return source.rows.IsEmpty() ? BAD_DATA : SUCCESS;
}

Outcome PassThrough(const OutputCall &call, const Source &source, const OutputKind &kind)
{
    const Outcome sent = kind.bJpeg ? PassOnStream(call, source.stream, source.picture.nHeight)
                                    : SendRows(call, source.rows, kind.format);
    if (sent.Failed())
        return LogLowMemory(PAGE, sent, kind.bJpeg ? source.stream.size() : source.rows.Extent());
    WriteResultSize(call.ni, source.picture.nWidth, source.picture.nHeight);
    std::uint8_t byModes = call.ni.OutImage.EdgeCleanup;
    if (kind.bJpeg || !byModes)
        return SUCCESS;
    // Every bit of the mask has to be set for the change, and the other clean-up modes stay as
    // they are.
    if ((byModes & EDGE_TAIWANIDCARDBORDER) == EDGE_TAIWANIDCARDBORDER) {
        QM_LOG(PAGE, "Warning!! When JpegCrop works with fixed size scanning, don't support EDGE_TAIWANIDCARDBORDER "
                     "mode. Change to EDGE_TAIWANIDCARD.\n");
        byModes = std::uint8_t((byModes & ~EDGE_TAIWANIDCARDBORDER) | EDGE_TAIWANIDCARD);
    }
    return CleanResult(PAGE, call, kind.format, byModes);
}

Outcome CutStream(const OutputCall &call, const Source &source, const OutputKind &kind)
{
    const StreamCropRequest request = StreamCropRequestOf(call.ni, kind);
    const Resolution resolution = ResolutionOf(call.ni);
    const StreamCropAnswer cut = source.rows ? JPGVeDoziCrop(source.rows, resolution, request, call.pDes)
                                             : JPGVeDoziCrop(source.stream, resolution, request, call.pDes);
    return FinishCut(PAGE, call, kind, cut, "nDoLongPage");
}

// The next two return no outcome when memory has run out, so that the stream crop takes over.

std::optional<Outcome> SendRaster(const OutputCall &call, const ConstPage &raster, const Source &source,
                                  const OutputKind &kind)
{
    if (!WantsCrop(call.ni)) {
        WriteResultSize(call.ni, raster.nWidth, raster.nHeight);
        if (kind.bJpeg)
            return SendEncoded(call, raster, kind, source.rows);
        const Outcome sent = SendRows(call, raster, kind.format);
        return sent == NO_MEMORY ? std::nullopt : std::optional(sent);
    }
    std::uint8_t *pWork = nullptr;
    // For JPEG the crop goes into a work buffer, as the caller is to get only the stream made from
    // it.
    const Outcome cropped = CropRaster(call, raster, kind.format, kind.bJpeg ? &pWork : call.pDes);
    // Taken over before the outcome is looked at, so that each return below frees it. For raw
    // output it is null.
    const Buffer<std::uint8_t> work(pWork);
    // A flatbed gets low memory reported as a failure, while other scans return no outcome.
    if (cropped.lResult == ERR_LOWMEMORY && call.ni.InImage.ScanType != FLATBED)
        return std::nullopt;
    if (cropped.Failed() || !kind.bJpeg || IsWithheld(cropped))
        return cropped;
    // The work buffer is read with the size that the crop has left in OutImage.
    const NIOUTIMAGE &out = call.ni.OutImage;
    const ConstPage result = PackedView(pWork, int(out.ImageWidth), int(out.ImageHeight), kind.format);
    const Outcome sent = SendEncoded(call, result, kind, source.rows);
    // The outcome of the crop is returned, not that of the sending, so that what the crop reported
    // is not lost.
    return sent.Failed() ? sent : cropped;
}

std::optional<Outcome> ThroughRaster(const OutputCall &call, const Source &source, const OutputKind &kind)
{
    if (source.rows)
        return SendRaster(call, source.rows, source, kind);
    const JpegPicture &picture = source.picture;
    // Asked before the raster is allocated, so that a stream turned down here costs no memory for
    // a page.
    if (!JpegCanHold(source.stream, picture.nWidth, picture.nHeight))
        return ENGINE_FAILED;
    const PageBuffer raster = MakePage(picture.nWidth, picture.nHeight, picture.format);
    if (!raster) {
        QM_LOG(PAGE, "Warning!!Low memory. Goto JpegCrop stage. Size=%u\n",
               call.ni.InImage.BytesPerLine * call.ni.InImage.Line);
        return std::nullopt;
    }
    const Outcome decoded = DecodeInto(source.stream, raster);
    if (decoded.Failed())
        return decoded == NO_MEMORY ? std::nullopt : std::optional(decoded);
    const std::optional<Outcome> sent = SendRaster(call, raster, source, kind);
    // A damaged stream is still cropped, and the damage joins the outcome. Where there is no
    // outcome, nothing is added, and the stream crop starts again from the source.
    return sent ? WithDamage(*sent, decoded == JPEG_DAMAGED) : sent;
}

Outcome CropSource(const OutputCall &call, const Source &source, bool bDirectOut)
{
    const NIDATA &ni = call.ni;
    OutputKind kind;
    if (const Outcome chosen = ChooseOutput(PAGE, call, source.picture.format, kind); chosen.Failed())
        return chosen;
    // Raw rows pass through only to raw output, a stream only to JPEG and when bDirectOut allows
    // it. Without bDirectOut a stream takes the longer way even when no crop is wanted.
    if (!WantsCrop(ni) && (source.rows ? !kind.bJpeg : kind.bJpeg && bDirectOut))
        return PassThrough(call, source, kind);
    if (!IsLongSheet(ni, source.picture.nHeight, ni.InImage.YRes)) {
        // Asked before the raster crop runs, so it tells the state before it. With a front
        // waiting, lack of memory ends in NO_MEMORY, not in the stream crop.
        const bool bFrontIsWaiting = FrontIsWaiting(ni);
        if (const std::optional<Outcome> outcome = ThroughRaster(call, source, kind))
            return *outcome;
        if (bFrontIsWaiting)
            return NO_MEMORY;
        QM_LOG(PAGE, "Warning!!Low memory before. Goto JpegCrop stage.\n");
    }
    return CutStream(call, source, kind);
}
} // namespace

// JPEGACCESS in ScanMode decides how pSrc is read. ulSrcJFIFSize counts only for a stream; raw
// rows are measured by the record.
Outcome jpgQMJpegCrop(const OutputCall &call, const std::uint8_t *pSrc, std::uint32_t ulSrcJFIFSize,
                      bool lDoDirectJpegOutput)
{
    LogRequest(PAGE, call.ni);
    Source source;
    const Outcome opened = call.ni.InImage.ScanMode & JPEGACCESS ? OpenStream(call, {pSrc, ulSrcJFIFSize}, source)
                                                                 : OpenRows(call.ni, pSrc, source);
    return LogEnd(PAGE, call, opened.Failed() ? opened : CropSource(call, source, lDoDirectJpegOutput));
}
} // namespace jpegcrop
