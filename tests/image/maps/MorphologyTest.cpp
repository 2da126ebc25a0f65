/*
 * Compares erosion, dilation, closing, smoothing and the spreading of single bits with slow
 * versions written pixel by pixel. Compare runs the gray filters over many sizes, with and without
 * a mask, into another image and in place, and with one and eight threads. The bit filters change
 * a map in place and are tested with frames that limit where bits spread from. The remaining tests
 * cover overlapping buffers, null and empty images and a lack of memory.
 */
#include "image/maps/Morphology.h"

#include "base/Threads.h"
#include "support/RandomBytes.h"
#include "support/ScarceMemory.h"

#include <algorithm>
#include <gtest/gtest.h>

namespace
{
using Bytes = std::vector<std::uint8_t>;

// The padding at the end of each row is random as well and takes part in comparisons, so a filter
// that writes beyond the width is noticed.
struct Image {
    int nWidth, nHeight, nStride;
    Bytes bytes;

    Image(int nWidth, int nHeight, int nStride, unsigned unSeed)
        : nWidth(nWidth), nHeight(nHeight), nStride(nStride), bytes(RandomBytes(std::size_t(nStride) * nHeight, unSeed))
    {
    }
    Page View() const { return {const_cast<std::uint8_t *>(bytes.data()), nWidth, nHeight, nStride, Format::GRAY}; }
    std::uint8_t &At(int x, int y) { return bytes[std::size_t(y) * nStride + x]; }
    int At(int x, int y) const { return bytes[std::size_t(y) * nStride + x]; }
    // Positions outside the image give the nearest edge pixel, which smoothing needs to keep its
    // weights complete.
    int Nearest(int x, int y) const { return At(std::clamp(x, 0, nWidth - 1), std::clamp(y, 0, nHeight - 1)); }
};

// The definitions, pixel by pixel.

void ErodePlainly(const Image &src, Image &dst, const Image *pMask)
{
    const auto masked = [=](int x, int y) { return !pMask || pMask->At(x, y) != 0; };
    // Least value of three pixels in a row, or 255 if the middle one is masked out. A diagonal
    // neighbour therefore counts only if the pixel straight above or below is in the mask too.
    // Clamping the row at the edge just repeats the pixel's own row and changes nothing.
    const auto across = [&](int x, int y) {
        int nLeast = 255;
        if (masked(x, y))
            for (int i = std::max(x - 1, 0); i <= std::min(x + 1, src.nWidth - 1); ++i)
                nLeast = masked(i, y) ? std::min(nLeast, src.At(i, y)) : nLeast;
        return nLeast;
    };
    for (int y = 0; y < src.nHeight; ++y)
        for (int x = 0; x < src.nWidth; ++x)
            if (masked(x, y))
                dst.At(x, y) = std::uint8_t(std::min(
                    {across(x, std::max(y - 1, 0)), across(x, y), across(x, std::min(y + 1, src.nHeight - 1))}));
}

Image Inverted(Image image)
{
    for (std::uint8_t &by : image.bytes)
        by = std::uint8_t(~by);
    return image;
}

void RunPlainly(bool bErode, const Image &src, Image &dst, const Image *pMask, int nPasses)
{
    // Without passes the masked pixels are still copied, so the destination is written in this
    // case too.
    if (nPasses < 1) {
        for (int y = 0; y < src.nHeight; ++y)
            for (int x = 0; x < src.nWidth; ++x)
                if (!pMask || pMask->At(x, y))
                    dst.At(x, y) = std::uint8_t(src.At(x, y));
        return;
    }
    // Dilation is erosion of the inverted image. The destination is inverted along with it so that
    // pixels outside the mask and the padding return to their old values in the end.
    Image from = bErode ? src : Inverted(src), to = bErode ? dst : Inverted(dst);
    for (int i = 0; i < nPasses; ++i) {
        ErodePlainly(from, to, pMask);
        // Later passes read the previous result. Its pixels outside the mask are those of the
        // destination, which does no harm because erosion never looks at them.
        from = to;
    }
    dst = bErode ? to : Inverted(to);
}

void SmoothPlainly(const Image &src, Image &dst, const Image *pMask)
{
    for (int y = 0; y < src.nHeight; ++y)
        for (int x = 0; x < src.nWidth; ++x) {
            // The weights 1 2 1, 2 4 2, 1 2 1 add up to 16, and the 8 rounds to nearest: a lone
            // 255 on black becomes 1028 >> 4 = 64.
            int nSum = 8;
            for (int j = -1; j <= 1; ++j)
                for (int i = -1; i <= 1; ++i)
                    nSum += (2 - std::abs(i)) * (2 - std::abs(j)) * src.Nearest(x + i, y + j);
            // Unlike erosion, smoothing copies pixels outside the mask from the source, and they
            // also take part in the sums of their neighbours.
            dst.At(x, y) = std::uint8_t(!pMask || pMask->At(x, y) ? nSum >> 4 : src.At(x, y));
        }
}

constexpr struct {
    int nWidth, nHeight, nSrcPadding, nDstPadding;
} SIZES[] = {{1, 1, 0, 0},  {1, 9, 2, 0},   {2, 2, 0, 3},      {9, 1, 0, 0},
             {33, 7, 5, 1}, {64, 20, 0, 0}, {523, 1009, 3, 7}, {1 << 18, 2, 0, 0}}; // the last two on two threads

// Runs the filter on each size with and without a mask, into another image and in place.
template <class Filter, class Plain> void Compare(Filter filter, Plain plain)
{
    for (const auto &c : SIZES)
        for (bool bMasked : {false, true}) {
            const Image src(c.nWidth, c.nHeight, c.nWidth + c.nSrcPadding, 1);
            const Image other(c.nWidth, c.nHeight, c.nWidth + c.nDstPadding, 2);
            Image mask(c.nWidth, c.nHeight, c.nWidth + 2, 3);
            // Values such as 1 and 7 make sure that any mask byte other than 0 selects the pixel.
            mask.bytes = RandomBytes(mask.bytes.size(), 3, {0, 1, 255, 7});
            // A destination that starts as a copy of the source stands for the run in place. The
            // expected image is computed from the untouched source in both cases.
            for (const Image &before : {other, src}) {
                Image expected = before;
                plain(src, expected, bMasked ? &mask : nullptr);
                for (int nThreads : {1, 8}) {
                    SCOPED_TRACE(testing::Message() << c.nWidth << "x" << c.nHeight << " masked " << bMasked << ", "
                                                    << nThreads << " threads");
                    SetTeamSize(nThreads);
                    Image dst = before;
                    const bool bInPlace = before.bytes == src.bytes;
                    EXPECT_EQ(filter((bInPlace ? dst : src).View(), dst.View(), bMasked ? mask.View() : Page()), 0);
                    EXPECT_TRUE(dst.bytes == expected.bytes);
                }
            }
        }
}

// Binds the number of passes, so that the filters fit the three arguments Compare calls with.
template <class Function> auto WithPasses(Function function, int nPasses)
{
    return
        [=](const ConstPage &src, const Page &dst, const ConstPage &mask) { return function(src, dst, mask, nPasses); };
}
} // namespace

TEST(Morphology, GrayFiltersMatchTheirDefinition)
{
    for (int nPasses : {0, 2}) {
        SCOPED_TRACE(nPasses);
        Compare(WithPasses(comErode3x3_C1M, nPasses),
                [=](const Image &src, Image &dst, const Image *pMask) { RunPlainly(true, src, dst, pMask, nPasses); });
        Compare(WithPasses(comDilate3x3_C1M, nPasses),
                [=](const Image &src, Image &dst, const Image *pMask) { RunPlainly(false, src, dst, pMask, nPasses); });
    }
    Compare(WithPasses(comClose3x3_C1M, 2), [](const Image &src, Image &dst, const Image *pMask) {
        RunPlainly(false, src, dst, pMask, 2);
        RunPlainly(true, Image(dst), dst, pMask, 2);
    });
    Compare(comGaussianFilter3x3_C1M, SmoothPlainly);
}

// A page that gets rid of its padding on the way.
TEST(Morphology, FiltersIntoItsOwnBufferWithShorterRows)
{
    // Row 1 of the result covers bytes 700 to 1399 and so the start of source row 1 at 900, which
    // row 2 still needs. With several threads, one also writes over rows that another has yet to
    // read, so the filter has to save them first.
    SetTeamSize(8);
    const Image src(700, 1500, 900, 1);
    Image expected(700, 1500, 700, 2);
    RunPlainly(true, src, expected, nullptr, 1);
    Bytes bytes = src.bytes;
    EXPECT_EQ(comErode3x3_C1M({bytes.data(), 700, 1500, 900, Format::GRAY}, PackedView(bytes.data(), 700, 1500), {}, 1),
              0);
    // The result takes up 700 * 1500 bytes at the start; what is left of the old rows behind it is
    // cut off before comparing.
    bytes.resize(expected.bytes.size());
    EXPECT_TRUE(bytes == expected.bytes);
}

TEST(Morphology, RefusesNullImagesAndLeavesEmptyOnesAlone)
{
    std::uint8_t byPixel = 5;
    const Page pixel = PackedView(&byPixel, 1, 1);
    // A null image is an error even with 0 passes, whereas an image without columns or rows
    // succeeds and leaves the pixel at 5.
    for (auto pfn : {comErode3x3_C1M, comDilate3x3_C1M, comClose3x3_C1M}) {
        EXPECT_EQ(pfn({}, pixel, {}, 1), ERR_BADVALUE);
        EXPECT_EQ(pfn(pixel, {}, {}, 0), ERR_BADVALUE);
        EXPECT_EQ(pfn(pixel.Region(0, 0, 0, 1), pixel, {}, 1), 0);
        EXPECT_EQ(pfn(pixel.Region(0, 0, 1, 0), pixel, {}, 1), 0);
    }
    EXPECT_EQ(comGaussianFilter3x3_C1M({}, pixel, {}), ERR_BADVALUE);
    EXPECT_EQ(comGaussianFilter3x3_C1M(pixel, {}, {}), ERR_BADVALUE);
    EXPECT_EQ(byPixel, 5);
}

namespace
{
// The limits are inclusive and describe the inner rectangle; the frame is what lies outside it.
struct Frame {
    int nTop, nBottom, nLeft, nRight;
};

Bytes SpreadPlainly(const Bytes &map, int nWidth, int nHeight, std::uint8_t byMask, const Frame &frame, bool bErode)
{
    Bytes result = map;
    for (int y = 0; y < nHeight; ++y)
        for (int x = 0; x < nWidth; ++x) {
            const bool bInFrame = x < frame.nLeft || x > frame.nRight || y < frame.nTop || y > frame.nBottom;
            // Erosion starts from pixels with none of the mask bits, dilation from pixels with at
            // least one. With mask 0x82 the value 0x2A has only 0x02, which is enough to set both
            // bits around it and to keep it from clearing any.
            if (!bInFrame || ((map[std::size_t(y) * nWidth + x] & byMask) == 0) != bErode)
                continue;
            for (int j = std::max(y - 1, 0); j <= std::min(y + 1, nHeight - 1); ++j)
                for (int i = std::max(x - 1, 0); i <= std::min(x + 1, nWidth - 1); ++i) {
                    // The source pixel must lie in the frame, but its neighbours may be inside the
                    // rectangle and still change. Writing to a copy keeps bits from travelling
                    // more than one pixel.
                    std::uint8_t &by = result[std::size_t(j) * nWidth + i];
                    by = std::uint8_t(bErode ? by & ~byMask : by | byMask);
                }
        }
    return result;
}
} // namespace

TEST(Morphology, MaskBitsSpreadFromTheFrameOnly)
{
    // Besides ordinary frames there are rectangles that cover the smaller maps entirely, so
    // nothing may change, and ones above the map or with top below bottom, which make every pixel
    // part of the frame. INT_MAX is a limit that can't be increased by one.
    constexpr Frame FRAMES[] = {{5, 15, 4, 30},  {0, 99, 0, 99},   {0, 99, 3, 99},      {3, 99, 0, 99},
                                {0, 10, -5, 20}, {-3, -2, 50, 60}, {15, 5, 20, INT_MAX}};
    constexpr struct {
        int nWidth, nHeight;
    } MAPS[] = {{1, 1}, {1, 8}, {9, 1}, {37, 21}, {523, 1009}};
    for (int nThreads : {1, 8})
        for (const auto &c : MAPS)
            for (const Frame &frame : FRAMES)
                for (int nMask : {0x01, 0x82, 0xFF, 0}) {
                    SCOPED_TRACE(testing::Message() << c.nWidth << "x" << c.nHeight << " mask " << nMask << " frame "
                                                    << &frame - FRAMES << " threads " << nThreads);
                    SetTeamSize(nThreads);
                    const std::uint8_t byMask = std::uint8_t(nMask);
                    const Bytes map =
                        RandomBytes(std::size_t(c.nWidth) * c.nHeight, 4, {0, 0, 0, 0x55, 0x54, 0x2A, 255});
                    Bytes eroded = map, dilated = map;
                    EXPECT_EQ(MaskBitErode(PackedView(eroded.data(), c.nWidth, c.nHeight), byMask, frame.nTop,
                                           frame.nBottom, frame.nLeft, frame.nRight),
                              0);
                    EXPECT_EQ(MaskBitDilate(PackedView(dilated.data(), c.nWidth, c.nHeight), byMask, frame.nTop,
                                            frame.nBottom, frame.nLeft, frame.nRight),
                              0);
                    EXPECT_TRUE(eroded == SpreadPlainly(map, c.nWidth, c.nHeight, byMask, frame, true));
                    EXPECT_TRUE(dilated == SpreadPlainly(map, c.nWidth, c.nHeight, byMask, frame, false));
                }
}

TEST(Morphology, MarkBitsSpreadEverywhereAndLeaveTheOtherBits)
{
    // The rectangle starts beyond the map of 33 x 21, so all pixels belong to the frame.
    constexpr Frame ALL = {99, 99, 99, 99};
    // Only 0x13 lacks the mark bit. Next to it 0x81 erodes to 0x01 and 0xC0 to 0x40, while
    // dilation turns it into 0x93 beside a marked pixel.
    const Bytes map = RandomBytes(33 * 21, 5, {0x80, 0x81, 0xFF, 0x80, 0x13, 0xC0, 0x80});
    Bytes eroded = map, dilated = map;
    EXPECT_EQ(MarkBitErode3x3(PackedView(eroded.data(), 33, 21)), 0);
    EXPECT_EQ(MarkBitDilate3x3(PackedView(dilated.data(), 33, 21)), 0);
    EXPECT_EQ(eroded, SpreadPlainly(map, 33, 21, 0x80, ALL, true));
    EXPECT_EQ(dilated, SpreadPlainly(map, 33, 21, 0x80, ALL, false));
}

TEST(Morphology, WithoutMemoryTheMapStaysAsItWas)
{
    const ScarceMemory scarce(0);
    // Each marked pixel touches an unmarked one, so an erosion that had begun to write before
    // running out of memory could be seen in the map.
    Bytes map = {0x80, 0, 0x80, 0};
    EXPECT_EQ(MarkBitErode3x3(PackedView(map.data(), 2, 2)), ERR_LOWMEMORY);
    EXPECT_EQ(MaskBitDilate(PackedView(map.data(), 2, 2), 1, 1, 1, 1, 1), ERR_LOWMEMORY);
    EXPECT_EQ(map, (Bytes{0x80, 0, 0x80, 0}));
}
