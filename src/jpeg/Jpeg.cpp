// The entries of the module but for decoding, which is in OpenPictures.cpp.
#include "jpeg/Jpeg.h"

#include "base/Log.h"
#include "base/Settings.h"
#include "image/Destination.h"
#include "jpeg/own/OwnCodec.h"
#include "jpeg/stream/Exif.h"
#include "jpeg/stream/JFIFInfo.h"
#include "jpeg/stream/Segments.h"
#include "jpeg/turbo/TurboCodec.h"
#include "platform/Process.h"

using namespace jpeg;

// Clears the record first, so a failure leaves it empty rather than with the values of an earlier
// stream. Only negative messages count as failures.
Outcome jpgGetJFIFImageInfo(JpegBytes stream, JpegImageInfo &info)
{
    info = {};
    if (stream.empty()) {
        QM_LOG(LOG_API, "Error!!ID=0, Bad value: ulJFIFSize=%d\n", 0);
        return BAD_DATA;
    }
    JFIFInfo headers;
    if (const int nMessage = jpgReadJFIFHeaders(stream, headers); nMessage < 0)
        return jpgTranslateMessage(nMessage);
    // Any component count other than one is reported as RGB.
    const Format format = headers.lComponents == 1 ? Format::GRAY : Format::RGB;
    const JpegPicture picture = {headers.lWidth, headers.lHeight, format, headers.resolution};
    info = {picture,
            headers.lMCUWidth,
            headers.lMCUHeight,
            headers.MCUCount(),
            headers.StripCount(),
            headers.lStripMCUCount};
    return SUCCESS;
}

// Compares the blocks of a single component with the bits of the stream. 100 bytes have 800 bits,
// so with bWhole up to 800 blocks pass, and otherwise up to 12800.
bool JpegCanHold(JpegBytes stream, int nWidth, int nHeight, bool bWhole)
{
    // With Huffman codes a block takes one bit at least. The allowance is for pages that were cut off on their way.
    const std::uint64_t unAllowance = bWhole ? 1 : 16;
    const std::uint64_t unBlocks = std::uint64_t(DivideUp(nWidth, BLOCK_SIDE)) * DivideUp(nHeight, BLOCK_SIDE);
    return unBlocks <= 8 * stream.size() * unAllowance;
}

// Checks the page and the quality byte before either codec sees them, then tries libjpeg-turbo and
// falls back to the own codec on any failure but a lack of memory.
Outcome EncodeJpeg(const ConstPage &page, const JpegEncodeRequest &request, JpegStream &stream)
{
    constexpr LogForm ENCODING = {LOG_API, "jpgEncoder"};
    const std::optional<Sampling> sampling = SamplingOf(request.byQuality);
    const int nQuality = QualityOf(request.byQuality);
    if (page.IsEmpty()) {
        QM_LOG(ENCODING, "Error!!Bad value: lWidth=%d, lHeight=%d, lBytesPerLine=%d\n", page.nWidth, page.nHeight,
               page.nBytesPerLine);
        return BAD_DATA;
    }
    if (!sampling) {
        QM_LOG(ENCODING, "Error!!Bad value: lQMJpgSampling=%d, lQMQuality=%d\n", 255, nQuality);
        return BAD_DATA;
    }
    if (page.Bits() < 8) {
        QM_LOG(ENCODING, "Error!!Bad value: lBitsPerPixel=%d\n", page.Bits());
        return UNSUPPORTED_SCAN_MODE;
    }
    // A page with a side above JPEG_MAX_SIDE goes straight to the own codec.
    if (jpgDoRunLibJPEG() && page.nWidth <= JPEG_MAX_SIDE && page.nHeight <= JPEG_MAX_SIDE) {
        const Outcome encoded = jpgLibJPEGEncoder(page, request.resolution, nQuality, *sampling, stream);
        if (!encoded.Failed() || encoded == NO_MEMORY) // a lack of memory must not give other bytes
            return encoded;
    }
    // Only the own codec is given bCompact.
    const OwnSettings settings = {request.resolution, nQuality, *sampling, request.bCompact};
    return jpgTranslateMessage(QMJPGJpegEncoder(page, settings, stream));
}

// Overwrites the height in every frame header found, in place, so the stream keeps its length.
// Only the low 16 bits of nHeight are stored.
void jpgPutHeightInFrame(std::span<std::uint8_t> stream, int nHeight)
{
    ForHeaderSegments(stream, 0, [&](const Segment &segment) {
        // The height takes bytes 1 and 2 of the frame data, behind the sample precision, so at
        // least three bytes must be there.
        if (IsFrame(segment.nMarker) && segment.data.size() >= 3) {
            // The position is worked out as an offset into the caller's span, through which the
            // bytes can be written. The high byte comes first: 3300 is stored as 0x0C, 0xE4.
            const auto place = stream.subspan(std::size_t(&segment.data[1] - stream.data()), 2);
            place[0] = std::uint8_t(nHeight >> 8);
            place[1] = std::uint8_t(nHeight);
        }
    });
}

Outcome HandOverJpeg(std::uint8_t **pDes, JpegBytes stream, const ConstPage &source)
{
    constexpr std::uint32_t SPARE_ROOM = 4 << 20; // callers add segments of their own in place
    // A destination that already exists is served by the page routine, with the stream passed as a
    // page one line high and as wide as its byte count.
    if (*pDes)
        return HandOverResult(pDes, PackedView(stream.data(), int(stream.size()), 1), source);
    // A stream of 1000000 bytes gets a block of 5194304.
    const std::uint32_t unSize = std::uint32_t(stream.size()) + SPARE_ROOM;
    Buffer<std::uint8_t> block(static_cast<std::uint8_t *>(comAllocateRetryExt(unSize)));
    if (!block) {
        QM_LOG(LOG_API, "Error!!MSGOut: %d, Allocate size: %u\n", ERR_LOWMEMORY, unSize);
        return NO_MEMORY;
    }
    // The block is filled before it is moved into *pDes, so running out of memory above leaves
    // *pDes null.
    std::ranges::copy(stream, block.get());
    ReplaceDestination(pDes, std::move(block));
    return SUCCESS;
}

Outcome jpgReadEXIFImageInfo(JpegBytes stream, EXIFImageInfo &info)
{
    if (stream.empty()) {
        QM_LOG(LOG_API, "Error!!Bad value.\n");
        return BAD_DATA;
    }
    EXIFImageInfo found = {};
    // Reads into a local record, and the caller's is assigned only after success.
    const Outcome outcome = jpgTranslateMessage(QMJPGReadEXIFImageInfo(stream, found));
    if (!outcome.Failed())
        info = found;
    return outcome;
}

Outcome jpgWriteEXIFImageInfo(JpegBytes source, const EXIFImageInfo &info, JpegStream &stream)
{
    return jpgTranslateMessage(QMJPGWriteEXIFImageInfo(info, source, stream));
}

// Settles the codec for the process, so it belongs before the first picture is coded. A missing
// setting keeps the default: libjpeg-turbo in use, with its vector code.
void StartJpeg()
{
    constexpr LogForm START = {LOG_STEP, "InitializeLibEx2"};
    QM_LOG(START, "Load Quillmarch INI first...\n");
    if (ReadScannerSettings(nullptr, "QMDisableLibJpeg").value_or(0) != 0) {
        QM_LOG(START, "User sets to disable LibJpeg. Disable libjpeg...\n");
        jpgDoRunLibJPEG(true);
        return;
    }
    const std::int32_t lUseVectors = ReadScannerSettings(nullptr, "nQMEnableLibJpegSIMD").value_or(1);
    QM_LOG(START, "Link static libjpeg successfully.\n");
    QM_LOG(START, "Set libjpeg-turbo SIMD, nQMEnableLibJpegSIMD=%d.\n", lUseVectors);
    // libjpeg-turbo looks up this variable itself when it chooses its routines, so setting it
    // after that has no effect.
    if (lUseVectors == 0) // it uses them unasked
        platform::SetEnvironmentValue("JSIMD_FORCENONE", "1");
}
