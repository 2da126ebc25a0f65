// Objects of a page beside one reading of its two-value image, and the ways into that image and back beside a copy
// of it.
#include "base/Memory.h"
#include "image/wt/WTObject.h"
#include "image/wt/WTPool.h"
#include "support/Scans.h"

#include <benchmark/benchmark.h>
#include <cstring>
#include <numeric>
#include <vector>

namespace
{
// The page as scanned (600 dpi), and others enlarged to that.
constexpr struct {
    const char *szFile;
    // Each scanned pixel becomes a square with this many pixels a side.
    int nEnlarge;
} PAGES[] = {{"receipt-600-bw", 1}, {"title-page-bw", 2}, {"landscape-bw", 3}};

// After LoadPage the map points into the vector beside it. Copying the struct or resizing the
// vector would leave the map with the wrong memory, so the benchmarks fill it in place and pass it
// by reference.
struct TwoValuePage {
    std::vector<std::uint8_t> pixels; // of the two-value image
    WTImage map;
};

void LoadPage(benchmark::State &state, TwoValuePage &page)
{
    const auto &source = PAGES[state.range(0)];
    const DrawnPage drawn = ScanNamed(source.szFile);
    const ConstPage scan = drawn.View();
    state.SetLabel(source.szFile);
    // One byte per pixel and no padding, so a line is as long as the image is wide. ForObjects
    // relies on this when it turns an offset into a position.
    page.map.iWidth = page.map.iBytesPerLine = scan.nWidth * source.nEnlarge;
    page.map.iHeight = scan.nHeight * source.nEnlarge;
    page.map.byBitsPerPixel = 8;
    // Sized before its address is taken, since resizing may move the memory.
    page.pixels.resize(std::size_t(page.map.iWidth) * std::size_t(page.map.iHeight));
    page.map.pPixels = page.pixels.data();
    for (int y = 0; y < page.map.iHeight; ++y)
        for (int x = 0; x < page.map.iWidth; ++x) {
            // Back from the enlarged image to the bit in the scan, whose leftmost pixel is the
            // highest bit. Enlarged 3 times, x = 32 comes from scan pixel 10, which is byte 1
            // under the mask 0x20. A set bit becomes white.
            const int xScan = x / source.nEnlarge;
            page.map.Row(y)[x] = scan.Row(y / source.nEnlarge)[xScan / 8] & (0x80 >> xScan % 8) ? WT_WHITE : 0;
        }
}

// Hands the first pixel of each object of that value to the function, which has to mark it.
template <class Mark> void ForObjects(TwoValuePage &page, std::uint8_t byValue, Mark mark)
{
    std::uint8_t *pNext = page.pixels.data(), *const pEnd = pNext + page.pixels.size();
    // The search goes on from the pixel just found, not the one after it. If mark left the value
    // there unchanged, the same pixel would be found forever. The loop ends when memchr finds no
    // more and gives null.
    while ((pNext = static_cast<std::uint8_t *>(std::memchr(pNext, byValue, std::size_t(pEnd - pNext))))) {
        // With lines of 2480 pixels, offset 5000 is x = 40 in row 2.
        const auto i = pNext - page.pixels.data();
        mark(int(i % page.map.iWidth), int(i / page.map.iWidth));
    }
}

void BM_ReadTwoValueImage(benchmark::State &state)
{
    TwoValuePage page;
    LoadPage(state, page);
    for (auto _ : state)
        benchmark::DoNotOptimize(std::accumulate(page.pixels.begin(), page.pixels.end(), 0u));
}

void BM_WTExtractObject(benchmark::State &state)
{
    TwoValuePage page;
    LoadPage(state, page);
    // The stacks serve all rounds, so what they have grown to is there for the next. Their memory
    // belongs to the owner named here and is released through it after the loop.
    WTArray stackA, stackB;
    WTArrayInit(&stackA, OWNER_FLRmain);
    WTArrayInit(&stackB, OWNER_FLRmain);
    WTObjectBox box;
    std::uint8_t byFrom = 0, byTo = 1;
    for (auto _ : state) {
        ForObjects(page, byFrom,
                   [&](int x, int y) { WTExtractObject(1, &page.map, x, y, byTo, &box, &stackA, &stackB); });
        // The marks of this round are the objects of the next: 0 becomes 1, then 1 becomes 0. So
        // each round has the same objects to find, without loading the page again within the
        // measured time.
        std::swap(byFrom, byTo);
    }
    PoolFreeOwner(1, OWNER_FLRmain);
}

void BM_WTMarkConnectedPixels(benchmark::State &state)
{
    TwoValuePage page;
    LoadPage(state, page);
    // Moves the objects from 0 to 16 before timing, so that the loop switches them between two
    // values other than 0, 16 and 1.
    for (std::uint8_t &byPixel : page.pixels)
        byPixel = byPixel == 0 ? 16 : byPixel;
    WTArray stackA, stackB;
    WTArrayInit(&stackA, OWNER_FLRmain);
    WTArrayInit(&stackB, OWNER_FLRmain);
    WTObjectBox box;
    std::uint8_t byFrom = 16, byTo = 1;
    for (auto _ : state) {
        ForObjects(page, byFrom, [&](int x, int y) {
            WTMarkConnectedPixels(1, &page.map, x, y, byFrom, byTo, &box, &stackA, &stackB);
        });
        std::swap(byFrom, byTo);
    }
    PoolFreeOwner(1, OWNER_FLRmain);
}

void BM_CopyTwoValueImage(benchmark::State &state)
{
    TwoValuePage page;
    LoadPage(state, page);
    // Sized and zeroed here, so the first copy doesn't pay for fresh memory.
    std::vector<std::uint8_t> copy(page.pixels.size());
    for (auto _ : state) {
        std::memcpy(copy.data(), page.pixels.data(), copy.size());
        benchmark::ClobberMemory();
    }
}

void BM_ToTwoValueImageAndBack(benchmark::State &state)
{
    TwoValuePage page;
    LoadPage(state, page);
    // Rounds up to whole bytes: 2480 pixels take 310, and 2481 would take 311.
    const int nPacked = (page.map.iWidth + 7) / 8;
    std::vector<std::uint8_t> packed(std::size_t(nPacked) * std::size_t(page.map.iHeight));
    std::uint8_t *pPacked = packed.data();
    // Packs once before the loop, because each round begins by expanding the packed bits.
    WTGrayToBW_V2({page.map.pPixels, page.map.iWidth, page.map.iHeight, page.map.iWidth, Format::GRAY}, nPacked,
                  &pPacked);
    WTImage source = page.map;
    source.pPixels = pPacked;
    source.iBytesPerLine = nPacked;
    for (auto _ : state) {
        // Expands into the page's own pixels and packs these again into the buffer it read from,
        // so each round leaves the input for the next.
        WTBWTo2ValueGray(&source, &page.map, page.map.iWidth);
        WTGrayToBW_V2({page.map.pPixels, page.map.iWidth, page.map.iHeight, page.map.iWidth, Format::GRAY}, nPacked,
                      &pPacked);
    }
}
} // namespace

// The range covers the three entries of PAGES, here and in the lines below. It has to grow with
// that table, and a larger index would read past its end.
BENCHMARK(BM_ReadTwoValueImage)->DenseRange(0, 2)->Unit(benchmark::kMicrosecond);
BENCHMARK(BM_WTExtractObject)->DenseRange(0, 2)->Unit(benchmark::kMicrosecond);
BENCHMARK(BM_WTMarkConnectedPixels)->DenseRange(0, 2)->Unit(benchmark::kMicrosecond);
BENCHMARK(BM_CopyTwoValueImage)->DenseRange(0, 2)->Unit(benchmark::kMicrosecond)->UseRealTime();
BENCHMARK(BM_ToTwoValueImageAndBack)->DenseRange(0, 2)->Unit(benchmark::kMicrosecond)->UseRealTime();
