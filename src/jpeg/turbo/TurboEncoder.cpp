// Encoding through libjpeg-turbo, which reads every layout of pixels where it lies. It takes no side above 65,500.
#include "base/Log.h"
#include "jpeg/turbo/Glue.h"
#include "jpeg/turbo/TurboCodec.h"

#include <algorithm>

namespace jpeg
{
namespace
{
// libjpeg-turbo fills a chunk, which is appended to the stream whenever it is full.
struct ChunkedDestination : jpeg_destination_mgr {
    static constexpr std::size_t SIZE = 16 << 10;

    JpegStream &stream;
    JOCTET abyChunk[SIZE];

    explicit ChunkedDestination(JpegStream &into) : stream(into)
    {
        next_output_byte = abyChunk;
        free_in_buffer = SIZE;
        init_destination = [](j_compress_ptr) {};
        // A full chunk goes out whole, without a look at free_in_buffer, which libjpeg need not
        // have updated by then. TRUE says that there is room again.
        empty_output_buffer = [](j_compress_ptr pObject) -> boolean { return Flush(pObject, SIZE), TRUE; };
        // Only the used part: with 16,000 of the 16,384 bytes free, 384 are appended.
        term_destination = [](j_compress_ptr pObject) { Flush(pObject, SIZE - pObject->dest->free_in_buffer); };
    }

    static void Flush(j_compress_ptr pObject, std::size_t nBytes)
    {
        auto &self = *static_cast<ChunkedDestination *>(pObject->dest);
        // Jumps back into RunLibJpeg, which turns this very code into NO_MEMORY.
        if (!self.stream.Append({self.abyChunk, nBytes}))
            ERREXIT1(pObject, JERR_OUT_OF_MEMORY, 0);
        self.next_output_byte = self.abyChunk;
        self.free_in_buffer = SIZE;
    }
};

void jpgLibJPEGEncoderInitialize(jpeg_compress_struct &object, const ConstPage &page, Resolution resolution,
                                 int nQuality, Sampling sampling)
{
    object.image_width = JDIMENSION(page.nWidth);
    object.image_height = JDIMENSION(page.nHeight);
    object.input_components = page.PixelBytes();
    object.in_color_space = ColorSpaceOf(page.format);
    // Chooses the stream's colour space from in_color_space and resets the other parameters, so
    // the input fields are set before it, and density, sampling and quality behind it.
    jpeg_set_defaults(&object);
    object.density_unit = 1; // per inch
    object.X_density = UINT16(resolution.nX);
    object.Y_density = UINT16(resolution.nY);
    object.comp_info[0].h_samp_factor = sampling.nAcross; // in gray too, where only the header shows it
    // The chrominance components keep their default factors of 1, so 2 by 2 here halves them both
    // ways.
    object.comp_info[0].v_samp_factor = sampling.nDown;
    // TRUE limits the quantisation values to 255, as baseline requires.
    jpeg_set_quality(&object, nQuality, TRUE);
    QM_LOG(LOG_ENGINE, "LibJPEG_jpeg_start_compress: Id=%d\n", 0);
    jpeg_start_compress(&object, TRUE);
}

void jpgLibJPEGEncoderWriteStrip(jpeg_compress_struct &object, const ConstPage &page)
{
    // Flush never suspends the output, so a call takes all its lines: 40 lines go as 16, 16 and 8.
    for (int y = 0; y < page.nHeight; y += LINES_A_CALL) {
        JSAMPROW apRows[LINES_A_CALL];
        const int nLines = std::min(LINES_A_CALL, page.nHeight - y);
        for (int i = 0; i < nLines; ++i)
            apRows[i] = const_cast<JSAMPROW>(page.Row(y + i)); // they are only read
        jpeg_write_scanlines(&object, apRows, JDIMENSION(nLines));
    }
}
} // namespace

Outcome jpgLibJPEGEncoder(const ConstPage &page, Resolution resolution, int nQuality, Sampling sampling,
                          JpegStream &stream)
{
    stream.Clear();
    // A quarter of a byte for each pixel: 1000 by 2000 pixels reserve 500,000 bytes. A longer
    // stream still grows in Flush.
    if (!stream.Reserve(std::int64_t(page.nWidth) * page.nHeight / 4)) // enough for most pages
        return NO_MEMORY;
    // What the object points to is declared outside the steps, so it still exists when an error
    // jumps out of them and RunLibJpeg reads the message code.
    Arena memory;
    ChunkedDestination destination(stream);
    jpeg_error_mgr errors;
    jpeg_compress_struct object = {};
    object.err = jpeg_std_error(&errors);
    return WithLibJpeg(object, memory, [&] {
        jpeg_create_compress(&object);
        // Set only now, because jpeg_create_compress clears the object except for err and
        // client_data.
        object.dest = &destination;
        jpgLibJPEGEncoderInitialize(object, page, resolution, nQuality, sampling);
        jpgLibJPEGEncoderWriteStrip(object, page);
        QM_LOG_AS(LOG_ENGINE, "jpgLibJPEGEncoderFinish", "Finish compression: Id=%d\n", 0);
        // Brings out the last, partly filled chunk through term_destination.
        jpeg_finish_compress(&object);
    });
}
} // namespace jpeg
