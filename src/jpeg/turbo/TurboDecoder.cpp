// Decoding through libjpeg-turbo, with its defaults: the accurate transform, and chrominance enlarged smoothly. It
// reads progressive, arithmetic and non-interleaved streams too, but none with four components or 12 bits.
#include "base/Log.h"
#include "jpeg/stream/JFIFInfo.h"
#include "jpeg/turbo/Glue.h"
#include "jpeg/turbo/TurboCodec.h"
#include "platform/Vectors.h"

#include <algorithm>

namespace jpeg
{
struct TurboDecoder {
    jpeg_decompress_struct object;
    jpeg_error_mgr errors;
    jpeg_progress_mgr progress;
};

namespace
{
// A scan of a few bytes costs a pass over the whole picture. Real streams have about ten.
constexpr int MOST_SCANS = 256;

void RefuseEndlessScans(j_common_ptr pObject)
{
    if (const int nScan = reinterpret_cast<j_decompress_ptr>(pObject)->input_scan_number; nScan > MOST_SCANS)
        ERREXIT1(pObject, JERR_BAD_SCAN_SCRIPT, nScan);
}

// libjpeg-turbo writes 255 there.
VECTOR_FORMS void ClearFourthBytes(std::uint8_t *pPixels, int nWidth, int nPad)
{
    using Pixel [[gnu::may_alias, gnu::aligned(1)]] = std::uint32_t;
    const std::uint32_t unColors = ~(0xFFu << 8 * nPad);
#pragma omp simd
    for (int x = 0; x < nWidth; ++x)
        reinterpret_cast<Pixel *>(pPixels)[x] &= unColors;
}

void ReadLines(jpeg_decompress_struct &object, const Page &lines)
{
    const int nPad = LayoutOf(lines.format).nPad;
    for (int y = 0; y < lines.nHeight;) {
        JSAMPROW apRows[LINES_A_CALL];
        const int nWanted = std::min(LINES_A_CALL, lines.nHeight - y);
        for (int i = 0; i < nWanted; ++i)
            apRows[i] = lines.Row(y + i);
        const int nRead = int(jpeg_read_scanlines(&object, apRows, JDIMENSION(nWanted)));
        if (nRead == 0) // only behind the last line: a stream that ends early is filled up
            ERREXIT(&object, JERR_TOO_LITTLE_DATA);
        for (int i = 0; i < nRead && nPad >= 0; ++i)
            ClearFourthBytes(apRows[i], lines.nWidth, nPad);
        y += nRead;
    }
}

// Reads on to the EOI. The picture is complete by now, so an error counts as a warning.
void jpgLibJPEGDecoderFinish(TurboDecoder &decoder, Arena &memory)
{
    QM_LOG(LOG_ENGINE, "Finish decompression: Id=%d\n", 0);
    if (WithLibJpeg(decoder.object, memory, [&] { jpeg_finish_decompress(&decoder.object); }).Failed())
        ++decoder.errors.num_warnings;
}
} // namespace

Outcome jpgLibJPEGDecoderInitialize(JpegBytes stream, Format color, Arena &memory, TurboDecoder *&pDecoder,
                                    JpegPicture &picture)
{
    pDecoder = memory.Make<TurboDecoder>();
    if (!pDecoder || !PutLineCountInFrame(stream, memory)) // libjpeg-turbo knows of no other place
        return NO_MEMORY;
    jpeg_decompress_struct &object = pDecoder->object;
    object.err = jpeg_std_error(&pDecoder->errors);
    pDecoder->progress.progress_monitor = RefuseEndlessScans;
    const Outcome header = WithLibJpeg(object, memory, [&] {
        jpeg_create_decompress(&object);
        object.progress = &pDecoder->progress;
        jpeg_mem_src(&object, stream.data(), stream.size());
        jpeg_read_header(&object, TRUE);
    });
    if (header.Failed())
        return header;
    if (object.num_components != 1 && object.num_components != COLOR_COMPONENTS) {
        QM_LOG(LOG_API, "Error!!Unsupported jpeg format.\n");
        return UNSUPPORTED_SCAN_MODE;
    }

    picture = {int(object.image_width), int(object.image_height), object.num_components == 1 ? Format::GRAY : color,
               ResolutionOfStream(stream)};
    const bool bHeldWhole = jpeg_has_multiple_scans(&object); // in memory, before the first line comes out
    if (!JpegCanHold(stream, picture.nWidth, picture.nHeight, bHeldWhole)) {
        QM_LOG(LOG_API, "Error!!Wrong jpeg image size.\n");
        return ENGINE_FAILED;
    }
    object.out_color_space = ColorSpaceOf(picture.format);
    return WithLibJpeg(object, memory, [&] { jpeg_start_decompress(&object); });
}

Outcome CopyRestOfStream(TurboDecoder &decoder, Arena &memory)
{
    jpeg_source_mgr &source = *decoder.object.src;
    auto *pCopy = memory.Take<JOCTET>(source.bytes_in_buffer);
    if (!pCopy) {
        QM_LOG_AS(LOG_API, "jpgLibJPEGDecoderInitialize", "Error!!MSGOut: %d, Allocate size: %zu\n", ERR_LOWMEMORY,
                  source.bytes_in_buffer);
        return NO_MEMORY;
    }
    std::copy_n(source.next_input_byte, source.bytes_in_buffer, pCopy);
    source.next_input_byte = pCopy;
    return SUCCESS;
}

Outcome jpgLibJPEGDecoderReadStrip(TurboDecoder &decoder, Arena &memory, const Page &lines)
{
    jpeg_decompress_struct &object = decoder.object;
    if (const Outcome read = WithLibJpeg(object, memory, [&] { ReadLines(object, lines); }); read.Failed())
        return read;
    if (object.output_scanline == object.output_height)
        jpgLibJPEGDecoderFinish(decoder, memory);
    if (decoder.errors.num_warnings == 0)
        return SUCCESS;
    QM_LOG(LOG_API, "Warning!!Wrong jpeg length.\n");
    return JPEG_DAMAGED;
}
} // namespace jpeg
