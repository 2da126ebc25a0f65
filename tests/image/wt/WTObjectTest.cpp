/*
 * Checks the marking of connected pixels and the search for the box of a value, mostly against
 * slow reference versions that visit single pixels. Both fills run on equal copies of a map, and
 * boxes, pixel counts and the whole buffers must agree afterwards. Further tests bound the working
 * storage on huge shapes, try bad arguments and take a whole scanned page apart. The two stacks
 * are lent to each call and reused for the next.
 */
#include "image/wt/WTObject.h"

#include "image/wt/WTPool.h"
#include "support/RandomBytes.h"
#include "support/Scans.h"
#include "support/ScarceMemory.h"

#include <algorithm>
#include <cstring>
#include <gtest/gtest.h>
#include <tuple>
#include <utility>
#include <vector>

namespace
{
using Bytes = std::vector<std::uint8_t>;

constexpr std::uint64_t MINE = 1000;

// Keeps the bytes and an image that points into them. The fills write through that pointer, so
// even a const Map changes its pixels.
struct Map {
    Map(Bytes content, int nWidth, int nHeight, int nBytesPerLine) : bytes(std::move(content))
    {
        image.pPixels = bytes.data();
        image.iWidth = nWidth;
        image.iHeight = nHeight;
        image.iBytesPerLine = nBytesPerLine;
        image.byBitsPerPixel = 8;
    }
    // A copy's image would still point into the buffer of the original.
    Map(const Map &) = delete;

    Bytes bytes;
    WTImage image;
};

// The working arrays of the fills. Their pooled storage is released with the owner when the test
// ends, also after a failed assertion.
struct Stacks {
    Stacks()
    {
        WTArrayInit(&a, MINE);
        WTArrayInit(&b, MINE);
    }
    ~Stacks() { PoolFreeOwner(1, MINE); }
    WTArray a, b;
};

auto Fields(const WTBox &box)
{
    return std::tuple(box.iLeft, box.iRight, box.iTop, box.iBottom);
}
auto Fields(const WTObjectBox &box)
{
    return std::tuple(box.iLeft, box.iRight, box.iTop, box.iBottom, box.iPixelNum, box.iWidth, box.iHeight);
}

// The same, pixel by pixel.
template <class Belongs>
WTObjectBox FillSlowly(const WTImage &image, int x, int y, std::uint8_t byMark, Belongs belongs)
{
    // Starts as a box of one pixel around the seed, which must belong; otherwise the box would
    // describe a pixel that was never counted.
    WTObjectBox box = {{x, x, y, y}, 0, 0, 0};
    std::vector<std::pair<int, int>> waiting = {{x, y}};
    while (!waiting.empty()) {
        std::tie(x, y) = waiting.back();
        waiting.pop_back();
        // Pixels are tested when taken from the list, not when added, so duplicates and positions
        // outside the image are dropped here.
        if (x < 0 || x >= image.iWidth || y < 0 || y >= image.iHeight || !belongs(image.Row(y)[x]))
            continue;
        // The mark itself must not belong, or the same pixels would be taken again without end.
        image.Row(y)[x] = byMark;
        box = {{std::min(box.iLeft, x), std::max(box.iRight, x), std::min(box.iTop, y), std::max(box.iBottom, y)},
               box.iPixelNum + 1,
               0,
               0};
        // Visits the 3 by 3 square, so corners connect: i = 0 is up and left, i = 8 down and
        // right. i = 4 is the pixel itself, already marked.
        for (int i = 0; i < 9; ++i)
            waiting.emplace_back(x + i % 3 - 1, y + i / 3 - 1);
    }
    // Both edges are inside the box, so a single pixel has width 1.
    box.iWidth = box.iRight - box.iLeft + 1;
    box.iHeight = box.iBottom - box.iTop + 1;
    return box;
}
} // namespace

TEST(WTObject, MarksWhatIsConnectedWhateverItsShape)
{
    Stacks stacks;
    unsigned unSeed = 0;
    for (const auto &[nWidth, nHeight] : {std::pair{1, 1}, {1, 40}, {40, 1}, {7, 9}, {8, 30}, {70, 50}, {200, 90}})
        for (const Bytes &values : {Bytes{0, 128}, {0, 128, 128}, {0, 0, 0, 0, 0, 128}, {16, 32, 64, 128, 128}}) {
            // Rows get 0 to 2 bytes of padding, which the final comparison of the buffers also
            // covers.
            const int nBytesPerLine = nWidth + int(unSeed % 3);
            const Bytes bytes = RandomBytes(std::size_t(nBytesPerLine) * std::size_t(nHeight), ++unSeed, values);
            const Map map(bytes, nWidth, nHeight, nBytesPerLine), slow(bytes, nWidth, nHeight, nBytesPerLine);
            WTObjectBox box;
            for (int y = 0; y < nHeight; ++y)
                for (int x = 0; x < nWidth; ++x) {
                    // The seed comes from the reference map, which equals the other one as long as
                    // the earlier fills agreed.
                    const std::uint8_t bySeed = slow.image.Row(y)[x];
                    if (bySeed == 0) {
                        ASSERT_EQ(WTExtractObject(1, &map.image, x, y, 1, &box, &stacks.a, &stacks.b), WT_SUCCESS);
                        ASSERT_EQ(Fields(box),
                                  Fields(FillSlowly(slow.image, x, y, 1, [](std::uint8_t by) { return by == 0; })));
                    } else if (bySeed & 112) {
                        // 112 is 16 + 32 + 64, so neighbors with different values among these form
                        // one object, while 128 has none of the bits. The marks 1 and 2 are
                        // neither 0 nor in the mask, so a pixel is taken once.
                        ASSERT_EQ(WTMarkConnectedPixels(1, &map.image, x, y, 112, 2, &box, &stacks.a, &stacks.b),
                                  WT_SUCCESS);
                        ASSERT_EQ(Fields(box), Fields(FillSlowly(slow.image, x, y, 2,
                                                                 [](std::uint8_t by) { return (by & 112) != 0; })));
                    }
                    // Both stacks must be handed back empty, ready for the next object.
                    ASSERT_EQ(stacks.a.iDataNumber + stacks.b.iDataNumber, 0);
                }
            ASSERT_EQ(map.bytes, slow.bytes);
        }
}

TEST(WTObject, TakesHugeObjectsWithLittleStorage)
{
    constexpr int SIZE = 2000;
    // Each shape is one object that holds pixel (0, 0) and reaches all four sides, so one call
    // must take everything black. In the winding way, even rows are full and odd rows have one
    // pixel, at the right end in row 1 and at the left in row 3.
    const struct {
        const char *szName;
        bool (*pfnIsBlack)(int x, int y);
    } PAGES[] = {
        {"all black", [](int, int) { return true; }},
        {"dots that touch at their corners", [](int x, int y) { return (x + y) % 2 == 0; }},
        {"a way that winds through all rows",
         [](int x, int y) { return y % 2 == 0 || x == (y % 4 == 1 ? SIZE - 1 : 0); }},
        {"a comb", [](int x, int y) { return x % 2 == 0 || y == 0; }},
    };
    for (const auto &page : PAGES) {
        SCOPED_TRACE(page.szName);
        Bytes bytes(std::size_t(SIZE) * SIZE, 128);
        int nBlack = 0;
        for (int i = 0; i < SIZE * SIZE; ++i)
            if (page.pfnIsBlack(i % SIZE, i / SIZE)) {
                bytes[std::size_t(i)] = 0;
                ++nBlack;
            }
        const Map map(std::move(bytes), SIZE, SIZE, SIZE);
        Stacks stacks;
        WTObjectBox box;
        ASSERT_EQ(WTExtractObject(1, &map.image, 0, 0, 16, &box, &stacks.a, &stacks.b), WT_SUCCESS);
        EXPECT_EQ(box.iPixelNum, nBlack);
        EXPECT_EQ(std::count(map.bytes.begin(), map.bytes.end(), 16), nBlack);
        EXPECT_EQ(Fields(static_cast<WTBox &>(box)), std::tuple(0, SIZE - 1, 0, SIZE - 1));
        // The page has 4000000 pixels, so a stack with even one byte per pixel would be far over
        // this limit.
        EXPECT_LT(stacks.a.iCapacity + stacks.b.iCapacity, 500000);
    }
}

TEST(WTObject, RefusesBadSeedsMasksAndStacks)
{
    // The rows are 0, 16 and 128, 0, so the pixel at (1, 0) is the only one with bit 16.
    const Map map(Bytes{0, 16, 128, 0}, 2, 2, 2);
    const Bytes before = map.bytes;
    Stacks stacks;
    WTObjectBox box;
    const auto extract = [&](int x, int y, std::uint8_t byMark) {
        return WTExtractObject(1, &map.image, x, y, byMark, &box, &stacks.a, &stacks.b);
    };
    const auto mark = [&](int x, int y, std::uint8_t byMask, std::uint8_t byValue) {
        return WTMarkConnectedPixels(1, &map.image, x, y, byMask, byValue, &box, &stacks.a, &stacks.b);
    };
    // The mark 0 would leave the pixel looking untaken, and is reported as a bad seed.
    EXPECT_EQ(extract(0, 0, 0), WT_BADSEED);
    for (const auto &[x, y] : {std::pair{-1, 0}, {2, 0}, {0, -1}, {0, 2}}) {
        EXPECT_EQ(extract(x, y, 1), WT_BADSEED);
        EXPECT_EQ(mark(x, y, 16, 1), WT_BADSEED);
    }
    // 17 contains bit 16, so marked pixels would still match the mask.
    EXPECT_EQ(mark(1, 0, 16, 17), WT_BADVALUE);
    EXPECT_EQ(mark(0, 0, 16, 1), WT_BADSEED);
    stacks.b.iAllocMode = 3;
    EXPECT_EQ(extract(0, 0, 1), WT_BADVALUE);
    {
        // Fresh stacks own no storage yet, so the fill must allocate and fails. The comparison at
        // the end shows that no refused call changed a pixel.
        stacks.b.iAllocMode = WT_PLAINBLOCK;
        const ScarceMemory memory(0);
        EXPECT_EQ(extract(0, 0, 1), WT_LOWMEMORY);
    }
    EXPECT_EQ(map.bytes, before);
}

TEST(WTFindFirstPixel, GivesTheBoxOfTheValueInsideTheWindow)
{
    constexpr int WIDTH = 30, HEIGHT = 20;
    for (unsigned unSeed = 0; unSeed < 200; ++unSeed) {
        SCOPED_TRACE(unSeed);
        // The list holds a single 7 among 20 or 250 entries, to get windows with many hits as well
        // as empty ones.
        Bytes values(unSeed % 2 ? 20 : 250, 0);
        values[0] = 7;
        const Map map(RandomBytes(WIDTH * HEIGHT, unSeed, values), WIDTH, HEIGHT, WIDTH);
        const int nEdge = int(unSeed % 5);
        // The window shrinks with the seed, so a 7 outside it must not count: edge 4 leaves
        // columns 4 to 25 and rows 2 to 15.
        const WTBox window = {nEdge, WIDTH - 1 - nEdge, nEdge / 2, HEIGHT - 1 - nEdge};
        // The expected box starts inside out, and a right edge still at -1 means nothing was
        // found. In that case the 1, 2, 3, 4 must remain in the result.
        WTBox expected = {WIDTH, -1, HEIGHT, -1}, found = {1, 2, 3, 4};
        for (int y = window.iTop; y <= window.iBottom; ++y)
            for (int x = window.iLeft; x <= window.iRight; ++x)
                if (map.image.Row(y)[x] == 7)
                    expected = {std::min(expected.iLeft, x), std::max(expected.iRight, x), std::min(expected.iTop, y),
                                std::max(expected.iBottom, y)};
        const bool bAny = expected.iRight >= 0;
        EXPECT_EQ(WTFindFirstPixel(&map.image, &window, &found, 7), bAny ? WT_SUCCESS : WT_NOTFOUND);
        EXPECT_EQ(Fields(found), bAny ? Fields(expected) : std::tuple(1, 2, 3, 4));
    }
    WTImage packed;
    packed.byBitsPerPixel = 1;
    // The depth is refused before the null window and result are touched.
    EXPECT_EQ(WTFindFirstPixel(&packed, nullptr, nullptr, 7), WT_PARAERROR);
}

TEST(WTObject, TakesEveryPixelOfAPageOnce)
{
    DrawnPage drawn = ScanNamed("receipt-600-bw");
    const Page scan = drawn.View();
    WTImage page, map;
    page.pPixels = scan.pPixels;
    page.iWidth = scan.nWidth;
    page.iHeight = scan.nHeight;
    page.iBytesPerLine = scan.nBytesPerLine;
    map.iAllocMode = WT_POOLBLOCK;
    map.ullOwner = MINE;
    Stacks stacks;
    // The map is as wide as its rows are long, so it has no padding, and an offset splits into x
    // and y by the width alone.
    ASSERT_EQ(WTBWTo2ValueGray(&page, &map, scan.nWidth), WT_SUCCESS);
    const std::size_t nPixels = std::size_t(scan.nWidth) * std::size_t(scan.nHeight);
    const auto nBlack = std::count(map.pPixels, map.pPixels + nPixels, 0);
    std::int64_t llTaken = 0;
    WTObjectBox box;
    // Each fill turns at least its seed from 0 to 1, so the search ends. If a fill counted a pixel
    // twice or counted one that isn't black, the sum would differ from the black pixels counted
    // before.
    while (const void *pSeed = std::memchr(map.pPixels, 0, nPixels)) {
        const auto i = static_cast<const std::uint8_t *>(pSeed) - map.pPixels;
        ASSERT_EQ(WTExtractObject(1, &map, int(i % scan.nWidth), int(i / scan.nWidth), 1, &box, &stacks.a, &stacks.b),
                  WT_SUCCESS);
        llTaken += box.iPixelNum;
    }
    EXPECT_EQ(llTaken, nBlack);
}
