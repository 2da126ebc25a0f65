/*
 * Checks the smoothing kernels, the blur, sharpen and unsharp mask built on them, and the choice
 * of kernel from strength and resolution. SmoothedAt is the slow reference for smoothing. Once
 * that agrees, the later tests use fConvolveAtCenter_8u itself as the surroundings and work out by
 * formula what each filter makes of a level and its surroundings. The last two tests go through
 * the outer functions, which allocate their result and must not depend on the number of threads.
 */
#include "enhance/Filter.h"

#include "base/Threads.h"
#include "enhance/filter/FilterKernels.h"
#include "enhance/filter/Smoothing.h"
#include "support/Pages.h"
#include "support/RandomBytes.h"

#include <algorithm>
#include <gtest/gtest.h>

using namespace filtering;

namespace
{
DrawnPage Noise(int nWidth, int nHeight, Format format = Format::GRAY)
{
    DrawnPage page(nWidth, nHeight, format);
    page.pixels = RandomBytes(page.pixels.size(), unsigned(nWidth));
    return page;
}

// Tap by tap.
int SmoothedAt(const ConstPage &plane, int x, int y, int nRadius, const FilterKernel &kernel)
{
    int nSum = 0;
    for (int j = -nRadius; j <= nRadius; ++j)
        for (int i = -nRadius; i <= nRadius; ++i) {
            const int nLevel =
                plane.Row(std::clamp(y + j, 0, plane.nHeight - 1))[std::clamp(x + i, 0, plane.nWidth - 1)];
            nSum += (nLevel * kernel[j + nRadius][i + nRadius] + 2) >> 2;
        }
    return (nSum + 512) >> 10;
}

TEST(Smoothing, IsTheSumOfRoundedTaps)
{
    // Used for radius 1 in place of fGetFixedFilter. The entries add up to 4096, so an even area
    // keeps its level.
    constexpr FilterKernel SMALLEST{{{256, 512, 256}, {512, 1024, 512}, {256, 512, 256}}};
    for (const int nRadius : {1, 3, 4, 5, 6, 7})
        for (const auto &[nWidth, nHeight] : {std::pair(1, 1), {2, 19}, {515, 3}, {37, 33}}) {
            const FilterKernel kernel = nRadius == 1 ? SMALLEST : fGetFixedFilter(nRadius);
            DrawnPage page = Noise(nWidth, nHeight).Fill(10, 10, 20, 20, 255).Padded(3), smooth(nWidth, nHeight);
            fConvolveAtCenter_8u(page.View(), smooth.View(), nRadius);
            for (int y = 0; y < nHeight; ++y)
                for (int x = 0; x < nWidth; ++x)
                    ASSERT_EQ(smooth.View().Row(y)[x], SmoothedAt(page.View(), x, y, nRadius, kernel))
                        << "radius " << nRadius << " at " << x << ", " << y << " of " << nWidth;
        }
}

TEST(Smoothing, WideKernelsDarkenSlightly)
{
    constexpr int CASES[][3] = {{1, 255, 128}, {3, 253, 127}, {4, 253, 127},
                                {5, 251, 126}, {6, 251, 126}, {7, 249, 125}};
    // A strength of 100 leaves nothing but the smoothed level. The pixels checked lie about 20
    // columns from the step between white and gray, out of reach of radius 7, so the loss comes
    // from the kernel alone.
    for (const auto &[nRadius, nWhite, nGray] : CASES) {
        DrawnPage page = DrawnPage(40, 2).Fill(20, 0, 20, 2, 128);
        ASSERT_EQ(QMFBlur_8u_C1(page.View(), page.View(), nRadius, 100), MSG_SUCCESS);
        EXPECT_EQ(page.At(0, 0), Colour(nWhite)) << nRadius;
        EXPECT_EQ(page.At(39, 1), Colour(nGray)) << nRadius;
    }
    // The entries lose their fraction when scaled: 468.6 becomes 468 and 79.6 becomes 79. Such
    // losses make white come out as 253 instead of 255.
    EXPECT_EQ(fGetFixedFilter(3)[3][3], 524 * 4096 / 4580);
    EXPECT_EQ(fGetFixedFilter(3)[1][2], 89 * 4096 / 4580);
}

TEST(FilterKernels, MixLevelAndSurroundings)
{
    const DrawnPage page = Noise(70, 9);
    DrawnPage smooth = page, blurred = page, sharpened = page, masked = page;
    fConvolveAtCenter_8u(page.View(), smooth.View(), 3);
    ASSERT_EQ(QMFBlur_8u_C1(blurred.View(), blurred.View(), 3, 80), MSG_SUCCESS);
    ASSERT_EQ(QMFSharpen_8u_C1(page.View(), sharpened.View(), 3, 400), MSG_SUCCESS);
    ASSERT_EQ(QMFUnsharpMask_8u_C1(page.View(), masked.View(), 3, 23, 80), MSG_SUCCESS);
    for (std::size_t i = 0; i < page.pixels.size(); ++i) {
        const int nLevel = page.pixels[i], nAway = nLevel - smooth.pixels[i];
        // 80 percent of 4096 is 3276, which leaves 820 for the level itself. A level of 100 in
        // surroundings of 60 becomes 68.
        ASSERT_EQ(blurred.pixels[i], (nLevel * 820 + smooth.pixels[i] * 3276 + 2048) >> 12);
        ASSERT_EQ(sharpened.pixels[i], std::clamp(nLevel + 4 * nAway, 0, 255));
        // A difference of 23 is already sharpened, 22 is not. Level 100 in surroundings of 60 is
        // 40 away, of which 80 percent are 32, and becomes 132.
        ASSERT_EQ(masked.pixels[i],
                  std::abs(nAway) < 23 ? nLevel : std::clamp(nLevel + ((nAway * 3276 + 2048) >> 12), 0, 255));
    }
}

TEST(FilterKernels, GrayInColourIsFilteredLikeGray)
{
    DrawnPage gray = Noise(70, 9);
    const DrawnPage source = gray;
    ASSERT_EQ(QMFSharpen_8u_C1(gray.View(), gray.View(), 4, 150), MSG_SUCCESS);
    // The fourth byte is set to 0 if the sequence names it, but keeps its 77 if the sequence
    // speaks of three bytes or of bytes alone. -1 stands for formats without one.
    constexpr struct {
        Format format;
        int nSequence, nFourth;
    } CASES[] = {{Format::RGB, SEQUENCE_RGB, -1},  {Format::RGB, SEQUENCE_BYTES, -1},
                 {Format::RGB, SEQUENCE_RGBX, -1}, {Format::RGBX, SEQUENCE_RGBX, 0},
                 {Format::XRGB, SEQUENCE_XRGB, 0}, {Format::RGBX, SEQUENCE_BYTES, 77},
                 {Format::RGBX, SEQUENCE_RGB, 77}};
    for (const auto &c : CASES) {
        SCOPED_TRACE(c.nSequence);
        DrawnPage colour = source.As(c.format), result(70, 9, c.format);
        const int nPad = LayoutOf(c.format).nPad;
        if (nPad >= 0)
            colour.pixels[nPad] = 77;
        ASSERT_EQ(QMFSharpen_8u_C3(colour.View(), result.View(), c.nSequence, 4, 150), MSG_SUCCESS);
        EXPECT_TRUE(SamePixels(result.As(Format::RGB).View(), gray.As(Format::RGB).View()));
        EXPECT_EQ(nPad >= 0 ? result.pixels[nPad] : -1, c.nFourth);
    }
}

TEST(FilterKernels, ColoursGoThroughTheirLumaAndChroma)
{
    DrawnPage page = DrawnPage(2, 1, Format::RGB, {255, 0, 0}).Fill(1, 0, 1, 1, {0, 255, 0});
    // No difference reaches 256, so nothing is sharpened in either call. At strength 0 the page
    // stays exact, while at 80 the way through luma and chroma costs a step of rounding: 255
    // becomes 254 and a blue of 0 becomes 1.
    ASSERT_EQ(QMFUnsharpMask_8u_C3(page.View(), page.View(), SEQUENCE_RGB, 3, 256, 0), MSG_SUCCESS);
    EXPECT_EQ(page.At(0, 0), Colour(255, 0, 0));
    ASSERT_EQ(QMFUnsharpMask_8u_C3(page.View(), page.View(), SEQUENCE_RGB, 3, 256, 80), MSG_SUCCESS);
    EXPECT_EQ(page.At(0, 0), Colour(254, 0, 0));
    EXPECT_EQ(page.At(1, 0), Colour(0, 255, 1));
}

TEST(FilterKernels, ThreeBytesPassTheThresholdTogether)
{
    // Green is just 4 above its surroundings, below the threshold of 15. It is left alone beside a
    // red of 130, although that red is 30 above its own surroundings, and is raised beside 160.
    for (const auto &[nRed, bSharpened] : {std::pair(130, false), {160, true}}) {
        DrawnPage page = DrawnPage(9, 9, Format::RGB, 100).Fill(4, 4, 1, 1, {nRed, 104, 100});
        ASSERT_EQ(QMFUnsharpMask_8u_C3(page.View(), page.View(), SEQUENCE_BYTES, 3, 15, 100), MSG_SUCCESS);
        EXPECT_EQ(page.At(4, 4).byGreen > 104, bSharpened);
    }
}

TEST(FilterKernels, RefuseWhatTheyCannotDo)
{
    DrawnPage gray(4, 4), colour(4, 4, Format::RGB);
    // The first bad value in each case: radius 7, a blur of 100 and a sharpening of 400 are
    // accepted in the tests above.
    EXPECT_EQ(QMFBlur_8u_C1(gray.View(), gray.View(), 8, 50), MSG_BADPARAMETER);
    EXPECT_EQ(QMFBlur_8u_C1(gray.View(), gray.View(), 3, 101), MSG_BADPARAMETER);
    EXPECT_EQ(QMFBlur_8u_C1(colour.View(), colour.View(), 3, 50), MSG_BADPARAMETER);
    EXPECT_EQ(QMFSharpen_8u_C1(gray.View(), gray.View(), 3, 401), MSG_BADPARAMETER);
    EXPECT_EQ(QMFBlur_8u_C3(colour.View(), colour.View(), SEQUENCE_XRGB, 3, 50), MSG_BADPARAMETER);
}

TEST(Filter, StrengthAndResolutionChooseTheKernel)
{
    const DrawnPage page = Noise(40, 40);
    // 200 dpi still takes radius 3 and 201 takes 4. Strength 3 stands for the same percentages at
    // all resolutions: 28 for blur, 75 for sharpen, and 80 with a threshold of 23 for the unsharp
    // mask.
    for (const auto &[nDpi, nRadius] : {std::pair(0, 3), {200, 3}, {201, 4}, {600, 5}, {800, 6}, {1200, 7}}) {
        DrawnPage blurred = page, sharpened = page, masked = page;
        QMFBlur_8u_C1(page.View(), blurred.View(), nRadius, 28);
        QMFSharpen_8u_C1(page.View(), sharpened.View(), nRadius, 75);
        QMFUnsharpMask_8u_C1(page.View(), masked.View(), nRadius, 23, 80);
        for (const auto &[pfnFilter, pExpected] :
             {std::pair(&fBlur, &blurred), {fSharpen, &sharpened}, {fUnsharpMask, &masked}}) {
            Result result;
            ASSERT_EQ(pfnFilter(page.View(), &result.pDes, {0, {nDpi, nDpi}, 3}), SUCCESS);
            EXPECT_TRUE(SamePixels(PackedView(result.pDes, 40, 40), pExpected->View())) << nDpi;
        }
    }
}

TEST(Filter, OneThreadAndTheTeamAgree)
{
    const DrawnPage page = Noise(600, 90, Format::RGB);
    const int nTeam = TeamSize();
    Result results[2];
    for (const int i : {0, 1}) {
        SetTeamSize(i ? 5 : 1);
        // EXPECT and not ASSERT, because an early return would skip SetTeamSize(nTeam) and leave
        // the changed size to the tests that follow.
        EXPECT_EQ(fSharpen(page.View(), &results[i].pDes, {SEQUENCE_RGB, {600, 600}, 9}), SUCCESS);
    }
    SetTeamSize(nTeam);
    EXPECT_TRUE(std::equal(results[0].pDes, results[0].pDes + page.pixels.size(), results[1].pDes));
}
} // namespace
