// Group 4 coding of a page of text, A4 at 300 dpi, with libtiff's coder beside it. The counter "memcpys" tells how many
// copies of the gray page of that size take the same time.
#include "bilevel/g4/G4Encoder.h"

#include <algorithm>
#include <benchmark/benchmark.h>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <tiffio.h>
#include <vector>

namespace
{
// Two Group 4 coders run on the same two drawn pages, one clean and one speckled, and Run turns
// their time and output size into counters. PageOf holds the pages with 1 for white, as EncodeG4
// gets them; BM_libtiff inverts a copy and has libtiff write into a Sink through callbacks. The
// width is a multiple of 8, so a row fills its 310 bytes without padding bits.
constexpr int WIDTH = 2480, HEIGHT = 3508, BYTES_PER_LINE = WIDTH / 8;

// A ring and a stem, 28 pixels wide and 36 high: between them the edges lean to both sides as those of letters do.
bool IsLetterBlack(int x, int y)
{
    const int nDistance2 = (x - 12) * (x - 12) + (y - 24) * (y - 24); // squared, from the middle of the ring
    // The ring is what lies between radius 8 and 12. The stem takes columns 21 to 24, and its top
    // slopes: column 21 starts at row 0, column 24 at row 3.
    return (nDistance2 < 12 * 12 && nDistance2 > 8 * 8) || (x >= 21 && x < 25 && y >= x - 21);
}

std::vector<std::uint8_t> DrawText()
{
    std::vector<std::uint8_t> page(std::size_t(BYTES_PER_LINE) * HEIGHT, 0xFF);
    for (int y = 300; y < HEIGHT - 300; ++y)
        for (int x = 250; x < WIDTH - 250; ++x) {
            const bool bGap = (x / 28 * 7 + y / 50 * 3) % 6 == 0; // between words
            if (!bGap && y % 50 < 36 && IsLetterBlack(x % 28, y % 50))
                page[std::size_t(y) * BYTES_PER_LINE + x / 8] &= std::uint8_t(~(0x80 >> x % 8));
        }
    return page;
}

// One pixel in 500 wrong, as on a dirty page.
std::vector<std::uint8_t> DrawSpeckledText()
{
    std::vector<std::uint8_t> page = DrawText();
    // The fixed seed gives the same speckles in every run, which keeps sizes and times comparable.
    std::uint32_t unRandom = 1;
    for (int i = 0; i < WIDTH * HEIGHT / 500; ++i) {
        unRandom = unRandom * 1664525 + 1013904223;
        // Scales 32 random bits to a pixel index below 8,699,840 without a division: 2^31 gives
        // 4,349,920. The product needs 64 bits.
        const std::uint32_t unPixel = std::uint32_t(std::uint64_t(unRandom) * (WIDTH * HEIGHT) >> 32);
        // Flips the pixel, so black turns white as well; a pixel hit twice is as before.
        page[unPixel / 8] ^= std::uint8_t(0x80 >> unPixel % 8);
    }
    return page;
}

const std::vector<std::uint8_t> &PageOf(const benchmark::State &state)
{
    // Both pages are drawn at the first call, which the benchmarks make before Run starts its
    // clock.
    static const std::vector<std::uint8_t> aPages[] = {DrawText(), DrawSpeckledText()};
    return aPages[state.range(0)];
}

using Clock = std::chrono::steady_clock;

double SecondsSince(Clock::time_point start)
{
    return std::chrono::duration<double>(Clock::now() - start).count();
}

double SecondsPerMemcpy()
{
    const std::vector<std::uint8_t> gray(std::size_t(WIDTH) * HEIGHT, 200);
    std::vector<std::uint8_t> copy(gray.size());
    std::vector<double> times;
    for (int i = 0; i < 101; ++i) {
        const Clock::time_point start = Clock::now();
        std::memcpy(copy.data(), gray.data(), gray.size());
        benchmark::DoNotOptimize(copy.data());
        benchmark::ClobberMemory();
        times.push_back(SecondsSince(start));
    }
    // The median of 101 copies, at index 50, is hardly moved by a few interrupted ones.
    std::nth_element(times.begin(), times.begin() + 50, times.end());
    return times[50];
}

// code() gives the number of bytes that it made of the page.
template <class Code> void Run(benchmark::State &state, Code code)
{
    std::size_t nBytes = 0;
    const Clock::time_point start = Clock::now();
    for (auto _ : state)
        nBytes = code();
    state.counters["memcpys"] = SecondsSince(start) / double(state.iterations()) / SecondsPerMemcpy();
    state.counters["bytes"] = double(nBytes);
}

void BM_EncodeG4(benchmark::State &state)
{
    const std::vector<std::uint8_t> &page = PageOf(state);
    Run(state, [&] { return EncodeG4({page.data(), WIDTH, HEIGHT, BYTES_PER_LINE, Format::BW}).Size(); });
}

// A file in memory.
struct Sink {
    std::vector<std::uint8_t> bytes;
    // Where the next Write goes; after a Seek it may lie before the end of bytes.
    std::size_t nAt = 0;
};

tmsize_t Write(thandle_t pSink, void *pData, tmsize_t nSize)
{
    Sink &sink = *static_cast<Sink *>(pSink);
    // Grows only when the write passes the end. With 100 bytes held, 4 bytes at position 4 replace
    // those there and the size stays 100.
    if (sink.bytes.size() < sink.nAt + std::size_t(nSize))
        sink.bytes.resize(sink.nAt + std::size_t(nSize));
    std::memcpy(sink.bytes.data() + sink.nAt, pData, std::size_t(nSize));
    sink.nAt += std::size_t(nSize);
    return nSize;
}

toff_t Seek(thandle_t pSink, toff_t ullOffset, int nWhence)
{
    Sink &sink = *static_cast<Sink *>(pSink);
    // The offset counts from the position, the end or, for SEEK_SET, from 0. Nothing is resized
    // here; a later Write does that.
    sink.nAt = std::size_t(ullOffset) + (nWhence == SEEK_CUR ? sink.nAt : nWhence == SEEK_END ? sink.bytes.size() : 0);
    return sink.nAt;
}

void BM_libtiff(benchmark::State &state)
{
    // A copy, since PageOf's page is shared with the other benchmark. It is inverted before Run
    // and so isn't timed.
    std::vector<std::uint8_t> page = PageOf(state);
    for (std::uint8_t &byPixels : page)
        byPixels = std::uint8_t(~byPixels); // 1 for black
    Run(state, [&] {
        Sink sink;
        TIFF *pTiff = TIFFClientOpen(
            "", "w", &sink, [](thandle_t, void *, tmsize_t) -> tmsize_t { return 0; }, Write, Seek,
            [](thandle_t) { return 0; }, [](thandle_t p) -> toff_t { return static_cast<Sink *>(p)->bytes.size(); },
            nullptr, nullptr);
        TIFFSetField(pTiff, TIFFTAG_IMAGEWIDTH, WIDTH);
        TIFFSetField(pTiff, TIFFTAG_IMAGELENGTH, HEIGHT);
        // One strip holds the whole page, so that a single TIFFWriteEncodedStrip codes it all.
        TIFFSetField(pTiff, TIFFTAG_ROWSPERSTRIP, HEIGHT);
        TIFFSetField(pTiff, TIFFTAG_BITSPERSAMPLE, 1);
        TIFFSetField(pTiff, TIFFTAG_SAMPLESPERPIXEL, 1);
        TIFFSetField(pTiff, TIFFTAG_COMPRESSION, COMPRESSION_CCITTFAX4);
        TIFFSetField(pTiff, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISWHITE);
        TIFFWriteEncodedStrip(pTiff, 0, page.data(), tmsize_t(page.size()));
        // Closing writes the directory into the sink, so the size is taken after it and counts the
        // header and tags too.
        TIFFClose(pTiff);
        return sink.bytes.size();
    });
}
} // namespace

BENCHMARK(BM_EncodeG4)->ArgName("speckled")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);
BENCHMARK(BM_libtiff)->ArgName("speckled")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);
