// The JPEG exports and the own codec on an A4 colour page at 300 dpi, beside libjpeg-turbo called directly.
#include "jpeg/Decoder.h"
#include "jpeg/own/OwnCodec.h"
#include "jpeg/turbo/Glue.h"
#include "support/Jpegs.h"
#include "support/Team.h"

#include <benchmark/benchmark.h>

namespace
{
// Three encoders compress the same drawn form, and three decoders read the one stream that the own
// codec makes of it. Repeat is the timed loop for all of them, and Decode prepares stream, page
// and team for the decoders. This byte packs sampling and quality together; QualityOf and
// SamplingOf take it apart for the direct codec calls, while JpegEncoder gets it whole.
constexpr std::uint8_t QUALITY_BYTE = JPEGSAMPLING_2X1 | 11;

const DrawnPage &Form()
{
    // Drawn once and shared by all benchmarks, so those that need to change the settings or pixels
    // take a copy.
    static const DrawnPage form = DrawnPage(2480, 3508, Format::RGB, {225, 215, 190})
                                      .Fill(200, 400, 2080, 700, {160, 190, 225})
                                      .Print(250, 300, 1980, 2900)
                                      .AddNoise(5);
    return form;
}

// All decoders get the own encoder's stream, whose restart markers let the own decoder use the team.
bool EncodeByOwnCodec(JpegStream &stream)
{
    // The result of SamplingOf is dereferenced unchecked, so QUALITY_BYTE must hold a sampling
    // that it knows.
    const jpeg::OwnSettings settings = {{300, 300}, jpeg::QualityOf(QUALITY_BYTE), *jpeg::SamplingOf(QUALITY_BYTE)};
    return jpeg::QMJPGJpegEncoder(Form().View(), settings, stream) == MSG_SUCCESS;
}

// work() must return something that is true on success; each caller compares with its own success
// code.
template <class Work> void Repeat(benchmark::State &state, Work work)
{
    for (auto _ : state)
        if (!work())
            state.SkipWithError("no result");
}

void BM_EncodeByLibJpeg(benchmark::State &state)
{
    const ConstPage page = Form().View();
    // Allocated once, outside the timed loop. A stream that fits stays in this buffer; for a
    // longer one jpeg_mem_dest's manager would allocate another.
    std::vector<std::uint8_t> stream(page.Extent());
    Repeat(state, [&] {
        jpeg::Arena memory;
        jpeg_error_mgr errors;
        jpeg_compress_struct object = {};
        object.err = jpeg_std_error(&errors);
        // Pointer and size are set anew for each pass, because libjpeg overwrites both when it
        // finishes: the size then is the stream's length, not the buffer's.
        std::uint8_t *pStream = stream.data();
        unsigned long ulSize = stream.size();
        return SUCCESS == jpeg::WithLibJpeg(object, memory, [&] {
                   jpeg_create_compress(&object);
                   jpeg_mem_dest(&object, &pStream, &ulSize);
                   object.image_width = page.nWidth, object.image_height = page.nHeight;
                   object.input_components = 3, object.in_color_space = JCS_RGB;
                   // Needs the input colour space set before it. It also resets sampling and
                   // quality, so both are chosen after it.
                   jpeg_set_defaults(&object);
                   // The defaults sample luma 2x2 against chroma; one row instead of two makes it
                   // 2x1, as in QUALITY_BYTE.
                   object.comp_info[0].v_samp_factor = 1;
                   jpeg_set_quality(&object, jpeg::QualityOf(QUALITY_BYTE), TRUE);
                   jpeg_start_compress(&object, TRUE);
                   for (int y = 0; y < page.nHeight; ++y) {
                       // libjpeg's row type isn't const, though the compressor only reads the row.
                       auto pRow = const_cast<JSAMPROW>(page.Row(y));
                       jpeg_write_scanlines(&object, &pRow, 1);
                   }
                   jpeg_finish_compress(&object);
               });
    });
}

void BM_JpegEncoder(benchmark::State &state)
{
    const StartedLibrary library;
    // A copy, so that the compression settings don't reach the shared form.
    NIDATA ni = Form().ni;
    ni.OutImage.Color.Compression = JPEGCOMPRESSION;
    ni.OutImage.Color.JPEGQuality = QUALITY_BYTE;
    Repeat(state, [&] {
        Result result;
        std::uint32_t ulSize = 0;
        return Call(JpegEncoder, Form().data(), &result.pDes, &ni, &ulSize) == SUCCESS;
    });
}

void BM_EncodeByOwnCodec(benchmark::State &state)
{
    const StartedLibrary library;
    const OnTeam team(int(state.range(0)));
    JpegStream stream;
    Repeat(state, [&] { return EncodeByOwnCodec(stream); });
}

// The work gets the stream and a page to decode it into.
template <class Work> void Decode(benchmark::State &state, Work work)
{
    const StartedLibrary library;
    JpegStream stream;
    EncodeByOwnCodec(stream);
    // The copy gives the decoders a page of the right size and format; its pixels are overwritten.
    DrawnPage page = Form();
    // Set after the encoding, so the argument governs only the decoding that is timed.
    const OnTeam team(int(state.range(0)));
    Repeat(state, [&] { return work(JpegBytes(stream), page.View()) == SUCCESS; });
}

void BM_DecodeByLibJpeg(benchmark::State &state)
{
    Decode(state, [](JpegBytes stream, const Page &page) {
        jpeg::Arena memory;
        jpeg_error_mgr errors;
        jpeg_decompress_struct object = {};
        object.err = jpeg_std_error(&errors);
        return jpeg::WithLibJpeg(object, memory, [&] {
            jpeg_create_decompress(&object);
            jpeg_mem_src(&object, stream.data(), stream.size());
            jpeg_read_header(&object, TRUE);
            jpeg_start_decompress(&object);
            for (int y = 0; y < page.nHeight; ++y) {
                JSAMPROW pRow = page.Row(y);
                jpeg_read_scanlines(&object, &pRow, 1);
            }
            // libjpeg reports an error here if rows are left unread, so the loop above has to take
            // all of them.
            jpeg_finish_decompress(&object);
        });
    });
}

void BM_JpegDecoder(benchmark::State &state)
{
    // The page goes unused, as the export hands over a raster of its own through result.pDes.
    Decode(state, [](JpegBytes stream, const Page &) {
        NIDATA ni = {};
        Result result;
        const auto ulSize = std::uint32_t(stream.size());
        return Call(JpegDecoder, stream.data(), &result.pDes, &ni, &ulSize);
    });
}

void BM_DecodeByOwnCodec(benchmark::State &state)
{
    Decode(state, [](JpegBytes stream, const Page &page) {
        jpeg::Decoder decoder;
        const Outcome opened = decoder.OpenWithOwnCodec(stream);
        // Read runs only on an opened stream; a failure to open is returned and ends as "no
        // result".
        return opened.Failed() ? opened : decoder.Read(page);
    });
}
} // namespace

// team 0: the library's own
BENCHMARK(BM_EncodeByLibJpeg)->Unit(benchmark::kMillisecond);
BENCHMARK(BM_JpegEncoder)->Unit(benchmark::kMillisecond);
// Real time, because the main thread's processor time would miss what the team's other threads do.
BENCHMARK(BM_EncodeByOwnCodec)->ArgName("team")->Arg(1)->Arg(0)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(BM_DecodeByLibJpeg)->ArgName("team")->Arg(1)->Unit(benchmark::kMillisecond);
BENCHMARK(BM_JpegDecoder)->ArgName("team")->Arg(1)->Unit(benchmark::kMillisecond);
BENCHMARK(BM_DecodeByOwnCodec)->ArgName("team")->Arg(1)->Arg(0)->Unit(benchmark::kMillisecond)->UseRealTime();
