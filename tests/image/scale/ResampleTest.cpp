/*
 * Checks QMScaling against ScalePlainly, which computes each destination byte by itself. WalkAxis
 * gives, for one axis, the source pixel and the blending weight of each destination pixel;
 * ScalePlainly calls it once for columns and once for rows and joins the two. Small tables with
 * known results guard the rules of the walk itself. The remaining tests cover copying at equal
 * size and the answers to unsupported formats, unknown methods and missing memory.
 */
#include "image/scale/Resample.h"

#include "Quillmarch.h"
#include "support/RandomBytes.h"
#include "support/ScarceMemory.h"

#include <gtest/gtest.h>

namespace
{
using Bytes = std::vector<std::uint8_t>;

struct Place {
    // The weight is the share of the next pixel in 2048ths; 0 means that nFirst is taken alone.
    int nFirst, nWeight;
};

// Where the pixels of an axis come from, walked as one would on paper.
std::vector<Place> WalkAxis(int nSrc, int nDst, int nMethod)
{
    std::vector<Place> places = {{0, 0}};
    if (nSrc == nDst) {
        for (int j = 1; j < nDst; ++j)
            places.push_back({j, 0});
        return places;
    }
    if (nMethod == SCALE_PICK && nDst < nSrc) {
        // Each source pixel adds nDst, and one is picked whenever the sum reaches nSrc. For 3 to 2
        // the sum is 2 at pixel 1 and 4 at pixel 2, so pixels 0 and 2 are picked. This yields
        // exactly nDst places, counting the first.
        for (int i = 1, nSum = 0; i < nSrc; ++i)
            if ((nSum += nDst) >= nSrc) {
                nSum -= nSrc;
                places.push_back({i, 0});
            }
        return places;
    }
    const int nEnd = nDst > nSrc ? (nSrc - 1) * nDst / nSrc : nDst; // the tail of an enlarged axis is the last pixel
    // After the inner loop, j * nSrc equals nWhole * nDst + nRest with nRest below nDst. For 5 to
    // 3, j = 1 gives pixel 1 and rest 2: nearest rounds up to pixel 2, linear gives the next pixel
    // a weight of 2 * 2048 / 3 = 1365.
    for (int j = 1, nWhole = 0, nRest = 0; j < nDst; ++j) {
        for (nRest += nSrc; nRest >= nDst; nRest -= nDst)
            ++nWhole;
        if (nMethod == SCALE_PICK)
            places.push_back({nWhole, 0});
        else if (nMethod == SCALE_NEAREST)
            places.push_back({j > nEnd ? nSrc - 1 : nWhole + (nRest >= (nDst + 1) / 2), 0});
        else
            places.push_back(j >= nEnd ? Place{nSrc - 1, 0} : Place{nWhole, nRest * 2048 / nDst});
    }
    return places;
}

struct Layout {
    int nBits, nSrcMode, nDstMode;
    // The step from XRGB to three bytes begins at 1 and so leaves out the first byte of each
    // source pixel.
    int nDstPixel, nFirst; // bytes of a destination pixel, and where they begin in a source pixel
};
constexpr Layout LAYOUTS[] = {{8, GRAYIMAGE, GRAYIMAGE, 1, 0},
                              {24, COLORIMAGE, COLORIMAGE, 3, 0},
                              {32, COLORIMAGE_RGBX, COLORIMAGE, 3, 0},
                              {32, COLORIMAGE_XRGB, COLORIMAGE, 3, 1},
                              {32, COLORIMAGE_XRGB, COLORIMAGE_XRGB, 4, 0},
                              {32, COLORIMAGE_RGBX, COLORIMAGE_RGBX, 4, 0}};

// Unused bytes after each row, so that a row's stride differs from its width in bytes.
constexpr int PADDING = 2;

void ScalePlainly(const Layout &layout, const Bytes &src, int nSrcWidth, int nSrcHeight, Bytes &dst, int nDstWidth,
                  int nDstHeight, int nMethod)
{
    const std::vector<Place> columns = WalkAxis(nSrcWidth, nDstWidth, nMethod);
    const std::vector<Place> rows = WalkAxis(nSrcHeight, nDstHeight, nMethod);
    const int nPixel = layout.nBits / 8;
    for (int y = 0; y < nDstHeight; ++y)
        for (int x = 0; x < nDstWidth; ++x)
            for (int i = 0; i < layout.nDstPixel; ++i) {
                const Place row = rows[std::size_t(y)], column = columns[std::size_t(x)];
                const auto p = [&](int nDown, int nRight) {
                    return src[std::size_t((row.nFirst + nDown) * (nSrcWidth * nPixel + PADDING) +
                                           (column.nFirst + nRight) * nPixel + layout.nFirst + i)];
                };
                // With weight 0 the row below is not read; for the last row it would lie past the
                // end of the source. The columns are treated likewise.
                const auto down = [&](int nRight) {
                    return row.nWeight == 0 ? p(0, nRight) * 2048
                                            : p(0, nRight) * (2048 - row.nWeight) + p(1, nRight) * row.nWeight;
                };
                // Both branches carry a factor of 2048 * 2048 = 2^22, which the shift takes out
                // again. The largest sum, 255 * 2^22, still fits into an int.
                const int nSum =
                    column.nWeight == 0 ? down(0) * 2048 : down(0) * (2048 - column.nWeight) + down(1) * column.nWeight;
                dst[std::size_t(y * (nDstWidth * layout.nDstPixel + PADDING) + x * layout.nDstPixel + i)] =
                    std::uint8_t(nSum >> 22);
            }
}

Bytes ScaleRow(const Bytes &src, int nWidth, int nMethod)
{
    Bytes dst(static_cast<std::size_t>(nWidth));
    std::uint8_t *pDst = dst.data();
    const int nSrcWidth = int(src.size());
    EXPECT_EQ(QMScaling({src.data(), nSrcWidth, 1, nSrcWidth, Format::GRAY}, {pDst, nWidth, 1, nWidth, Format::GRAY},
                        nMethod),
              0);
    return dst;
}
} // namespace

TEST(QMScaling, MatchesTheWalkAlongBothAxes)
{
    constexpr int HEIGHT = 13, HEIGHTS[] = {HEIGHT, 5, 12, 14, 140};
    for (const Layout &layout : LAYOUTS)
        for (const int nMethod : {SCALE_PICK, SCALE_NEAREST, SCALE_LINEAR})
            for (int nSrcWidth = 1; nSrcWidth < 35; ++nSrcWidth)
                for (const int nWidth : {1, nSrcWidth * 2 / 3 + 1, nSrcWidth, nSrcWidth + 1, nSrcWidth * 3}) {
                    // The sum of the widths chooses the height, which mixes the five heights with
                    // the widths without another loop.
                    const int nHeight = HEIGHTS[(nSrcWidth + nWidth) % 5];
                    SCOPED_TRACE(testing::Message()
                                 << layout.nBits << " bits, " << layout.nSrcMode << " to " << layout.nDstMode
                                 << ", method " << nMethod << ", " << nSrcWidth << " to " << nWidth << "x" << nHeight);
                    const int nSrcBytes = nSrcWidth * layout.nBits / 8 + PADDING,
                              nDstBytes = nWidth * layout.nDstPixel + PADDING;
                    // The last row has no padding: nothing may be read there.
                    const Bytes src = RandomBytes(std::size_t(nSrcBytes * HEIGHT - PADDING), unsigned(nSrcWidth));
                    // Padding is filled with 77 in both buffers and compared too, so a write
                    // between the rows would show.
                    Bytes dst(std::size_t(nDstBytes * nHeight), 77), expected = dst;
                    ScalePlainly(layout, src, nSrcWidth, HEIGHT, expected, nWidth, nHeight, nMethod);
                    std::uint8_t *pDst = dst.data();
                    ASSERT_EQ(QMScaling({src.data(), nSrcWidth, HEIGHT, nSrcBytes, FormatOfMode(layout.nSrcMode)},
                                        {pDst, nWidth, nHeight, nDstBytes, FormatOfMode(layout.nDstMode)}, nMethod),
                              0);
                    ASSERT_EQ(dst, expected);
                }
}

TEST(QMScaling, PicksAndBlendsColumns)
{
    const Bytes src = {10, 20, 40, 80, 160};
    // The results were worked out by hand rather than by WalkAxis. From 5 to 3, linear mixes
    // pixels 1 and 2 with weights 683 and 1365. From 2 to 3 the tail begins at 1 * 3 / 2 = 1, so
    // linear gives the last pixel twice.
    const struct {
        int nSrcWidth, nDstWidth, nMethod;
        Bytes expected;
    } cases[] = {
        {3, 2, SCALE_PICK, {10, 40}},
        {3, 2, SCALE_NEAREST, {10, 40}},
        {3, 2, SCALE_LINEAR, {10, 30}},
        {5, 3, SCALE_PICK, {10, 40, 160}},
        {5, 3, SCALE_NEAREST, {10, 40, 80}},
        {5, 3, SCALE_LINEAR, {10, (20 * 683 + 40 * 1365) >> 11, (80 * 1366 + 160 * 682) >> 11}},
        {2, 3, SCALE_PICK, {10, 10, 20}},
        {2, 3, SCALE_NEAREST, {10, 20, 20}},
        {2, 3, SCALE_LINEAR, {10, 20, 20}},
        {2, 4, SCALE_LINEAR, {10, 15, 20, 20}},
        {1, 3, SCALE_LINEAR, {10, 10, 10}},
    };
    for (const auto &c : cases)
        EXPECT_EQ(ScaleRow(Bytes(src.begin(), src.begin() + c.nSrcWidth), c.nDstWidth, c.nMethod), c.expected)
            << c.nSrcWidth << " to " << c.nDstWidth << ", method " << c.nMethod;
    // The weights add up to the full 2048, so an even white must not darken.
    EXPECT_EQ(ScaleRow(Bytes(50, 255), 33, SCALE_LINEAR), Bytes(33, 255));
}

TEST(QMScaling, CopiesAPageOfTheSameSize)
{
    const Bytes src = RandomBytes(12, 1);
    Bytes same(12), wider(14, 77);
    std::uint8_t *pDst = same.data();
    // The method, 9, is none of the three, yet at equal size the page is copied. The sixth byte of
    // each row is padding and stays 0.
    EXPECT_EQ(QMScaling({src.data(), 5, 2, 6, Format::GRAY}, {pDst, 5, 2, 6, Format::GRAY}, 9), 0);
    EXPECT_EQ(same, (Bytes{src[0], src[1], src[2], src[3], src[4], 0, src[6], src[7], src[8], src[9], src[10], 0}));
    pDst = wider.data();
    // The destination rows are 7 bytes apart, so the second one begins at index 7.
    EXPECT_EQ(QMScaling({src.data(), 5, 2, 6, Format::GRAY}, {pDst, 5, 2, 7, Format::GRAY}, 9), 0);
    EXPECT_EQ(Bytes(wider.begin() + 7, wider.end()), (Bytes{src[6], src[7], src[8], src[9], src[10], 77, 77}));
    pDst = wider.data();
    // Four bytes to three at equal size still changes the layout: the first byte of each pixel is
    // left out.
    EXPECT_EQ(QMScaling({src.data(), 1, 2, 4, Format::XRGB}, {pDst, 1, 2, 3, Format::RGB}, 9), 0);
    EXPECT_EQ(Bytes(wider.begin(), wider.begin() + 6), (Bytes{src[1], src[2], src[3], src[5], src[6], src[7]}));
}

TEST(QMScaling, AnswersWhatItCannotDo)
{
    const Bytes src(64, 255);
    Bytes dst(48);
    const auto scale = [&](Format from, Format to, int nMethod) {
        return QMScaling({src.data(), 4, 4, 16, from}, {dst.data(), 3, 3, 16, to}, nMethod);
    };
    EXPECT_EQ(scale(Format::BW, Format::BW, SCALE_LINEAR), ERR_NOTSUPPORT);
    EXPECT_EQ(scale(Format::RGBX, Format::XRGB, SCALE_LINEAR), ERR_BADVALUE);
    // Neither no block nor a single one is enough, and after the failure no block may still be
    // held.
    for (const int nBlocks : {0, 1}) {
        const ScarceMemory scarce(nBlocks);
        EXPECT_EQ(scale(Format::GRAY, Format::GRAY, SCALE_LINEAR), ERR_LOWMEMORY);
        EXPECT_EQ(ScarceMemory::Live(), 0);
    }
    // At different sizes an unknown method returns 0 and writes nothing. As the source is all 255,
    // the check for zeros would also show a write by any of the calls before.
    EXPECT_EQ(scale(Format::GRAY, Format::GRAY, 7), 0);
    EXPECT_EQ(dst, Bytes(48));
}
