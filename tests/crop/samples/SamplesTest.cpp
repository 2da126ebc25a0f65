/*
 * Checks how a scan is reduced to small luminance, chroma, RGB and infrared samples, and which
 * rows are kept for the next page. SampleByHand works out one sample in plain arithmetic, and the
 * tests hold the library's output against it in four pixel formats, at several resolutions and at
 * the very end of a buffer. The remaining tests use pages small enough for their results to be
 * written out as numbers.
 */
#include "crop/samples/Samples.h"
#include "crop/samples/NextPageRows.h"
#include "support/Pages.h"
#include "support/ShortBuffer.h"

#include <cmath>
#include <gtest/gtest.h>
#include <numeric>

using namespace crop;

namespace
{

TEST(SampleSize, FollowsFromTheScale)
{
    constexpr struct {
        int nWidth, nHeight;
        float fScale;
        // At a scale of 1 or below the size is one less than the quotient, 99 for 100 and 199 for
        // 200. A width of 5 at scale 6 leaves no sample and is refused, though the height of 10 is
        // still reported.
        int nMessage, nSampleWidth, nSampleHeight;
    } SIZES[] = {{1000, 800, 4, MSG_SUCCESS, 250, 200},      {1000, 800, 2.5f, MSG_SUCCESS, 400, 320},
                 {100, 100, 1, MSG_SUCCESS, 99, 99},         {100, 100, 0.5f, MSG_SUCCESS, 199, 199},
                 {100, 100, 0.005f, MSG_BADPARAMETER, 0, 0}, {5, 60, 6, CDC_WRONGSIZE, 0, 10}};
    for (const auto &c : SIZES) {
        const SampleSize size = cdcGetResizeInfo(c.nWidth, c.nHeight, {c.fScale, c.fScale});
        EXPECT_EQ(std::tuple(size.nMessage, size.nWidth, size.nHeight),
                  std::tuple(c.nMessage, c.nSampleWidth, c.nSampleHeight));
    }
    // The top lines are one more than the whole quotient: 9 / 2 gives 4 and so 5, 10 / 2 gives 5
    // and so 6.
    EXPECT_EQ(cdcGetResizeInfo(100, 100, {2, 2}, 120, 9).nTopLines, 5);
    EXPECT_EQ(cdcGetResizeInfo(100, 100, {2, 2}, 120, 10).nTopLines, 6);
    EXPECT_EQ(cdcGetResizeInfo(100, 100, {2, 2}, 120, 10).nHeightEx, 60);
}

// Luminance and chroma of one sample, pixel by pixel. Column 6 is read from column 9.
std::pair<int, int> SampleByHand(const DrawnPage &page, int x, int y, const Sampling &sampling)
{
    const auto at = [&](int nRight, int nDown) {
        // The column is clamped first and replaced afterwards, so a right neighbour that falls on
        // column 6 is read from column 9 as well.
        const int nColumn = std::min(int(x * sampling.scale.fX) + nRight, page.Width() - 1);
        return page.At(nColumn == 6 ? 9 : nColumn, std::min(int(y * sampling.scale.fY) + nDown, page.Height() - 1));
    };
    const auto pair = [&](int nRight, int nRed, int nGreen, int nBlue) {
        // Every pixel is shifted down before the two rows are added, so the rounding happens per
        // pixel. Weighing the sum instead would give other results in the last bit.
        const auto weigh = [=](Colour c) { return (nRed * c.byRed + nGreen * c.byGreen + nBlue * c.byBlue) >> 10; };
        return weigh(at(nRight, 0)) + weigh(at(nRight, 1));
    };
    // With 117 the weights add up to 1024 and a gray level stays as it is. With 116 they add up to
    // 1023, so a gray of 200 in a colour page comes out as 199.
    const int nBlue = page.View().IsColor() ? 116 : 117;
    // Chroma looks at the left column alone. The steps are doubled because the sum of two rows is
    // halved afterwards.
    const int nCb = (pair(0, -172, -338, 510) + 2 * sampling.nCbStep) >> 1,
              nCr = (pair(0, 512, -429, -82) + 2 * sampling.nCrStep) >> 1;
    // With bSingleColumn the second pair is the left column again, so the division by four still
    // fits. Chroma is the distance from neutral, cut at 182, and a gray page has 255 throughout.
    return {(pair(0, 306, 601, nBlue) + pair(!sampling.bSingleColumn, 306, 601, nBlue)) >> 2,
            page.View().IsColor() ? std::min(int(std::sqrt(nCb * nCb + nCr * nCr)), 182) : 255};
}

TEST(Samples, AreTheMeansOfTheirPixelsInEveryFormatAndAcrossTheKeptRows)
{
    std::vector<std::uint16_t> map(101);
    std::iota(map.begin(), map.end(), 0);
    // Must agree with the column that SampleByHand replaces.
    map[6] = 9;
    DrawnPage noise(101, 14, Format::RGB);
    for (std::size_t i = 0; i < noise.pixels.size(); ++i)
        noise.pixels[i] = std::uint8_t(i * i * 2654435761u >> 13);

    for (const Format format : {Format::GRAY, Format::RGB, Format::RGBX, Format::XRGB})
        for (const int nDpi : {75, 100, 250, 300}) {
            SCOPED_TRACE(testing::Message() << int(format) << " at " << nDpi);
            const DrawnPage page = noise.As(format).Padded(3);
            const Sampling sampling = {SampleScaleOf({nDpi, nDpi}), map.data(), nDpi == 100, -90, 7};
            const SampleSize size = cdcGetResizeInfo(101, 14, sampling.scale);
            DrawnPage luminance(size.nWidth, size.nHeight), chroma = luminance;
            // The first four rows come as a view and the other ten through a row table. A sample
            // whose two rows lie on either side of the seam has to take one from each.
            ASSERT_EQ(cdcResizeFromTwoInputs(page.View().Region(0, 0, 101, 4), MakeRowTable(page.View()).Rows(4, 10),
                                             sampling, luminance.View(), chroma.View()),
                      MSG_SUCCESS);
            for (int y = 0; y < size.nHeight; ++y)
                for (int x = 0; x < size.nWidth; ++x)
                    ASSERT_EQ(std::pair(luminance.At(x, y).Level(), chroma.At(x, y).Level()),
                              SampleByHand(page, x, y, sampling))
                        << x << ", " << y;
        }
}

TEST(Samples, ReadNothingBehindTheLastPixel)
{
    const ShortBuffer memory;
    for (const Format format : {Format::GRAY, Format::RGB, Format::XRGB})
        for (int nWidth = 16; nWidth < 28; ++nWidth) {
            const DrawnPage page = DrawnPage(nWidth, 2, format, 128).AddNoise(128);
            // Puts the page's last byte on the last byte of the buffer, so that a read past the
            // last pixel leaves it. Twelve widths in a row try different remainders behind whole
            // blocks of pixels.
            std::uint8_t *pAtEnd = memory.get() + ShortBuffer::SIZE - page.pixels.size();
            std::copy(page.pixels.begin(), page.pixels.end(), pAtEnd);
            const Sampling sampling = {.scale = {1, 1}};
            DrawnPage luminance(nWidth - 1, 1), chroma = luminance;
            ASSERT_EQ(cdcResize(PackedView(pAtEnd, nWidth, 2, format), sampling, luminance.View(), chroma.View()),
                      MSG_SUCCESS);
            // At scale 1 this sample reads the last two columns. No column map is set here, which
            // agrees with SampleByHand because these columns lie beyond 6.
            EXPECT_EQ(std::pair(luminance.At(nWidth - 2, 0).Level(), chroma.At(nWidth - 2, 0).Level()),
                      SampleByHand(page, nWidth - 2, 0, sampling));
        }
}

TEST(Samples, OfColourAndOfChromaAlone)
{
    const DrawnPage page = DrawnPage(4, 2, Format::XRGB, Colour(200, 100, 0)).Fill(1, 0, 1, 2, Colour(100, 101, 50));
    DrawnPage rgb(2, 1, Format::RGB), chroma(2, 1);
    cdcResizeRGB(page.View(), {2, 2}, rgb.View());
    // The first sample averages columns 0 and 1: (200 + 100) / 2 is 150, and (100 + 101) / 2 is
    // cut to 100.
    EXPECT_EQ(rgb.pixels, (std::vector<std::uint8_t>{150, 100, 25, 200, 100, 0}));
    cdcResizeChrominance(page.View(), {.scale = {2, 2}, .nCbStep = 70, .nCrStep = -54}, chroma.View());
    // The steps make this 3 and 4, and the root of 9 + 16 is 5. Column 1 has another colour but is
    // not looked at.
    EXPECT_EQ(chroma.pixels, (std::vector<std::uint8_t>{5, 5})); // Cb -67, Cr 58
}

TEST(Samples, InInfraredPaperAndColourAreDark)
{
    const DrawnPage luminance = DrawnPage(3, 2, Format::GRAY, 20).Fill(0, 0, 1, 2, 240);
    const DrawnPage chroma = DrawnPage(3, 1, Format::GRAY, 11).Fill(2, 0, 1, 1, 12);
    DrawnPage ir(3, 2);
    cdcConvertImageIntoIRImage(luminance.View(), chroma.View(), ir.View(), 12);
    // Levels are inverted, 240 to 15 and 20 to 235. A chroma of 12 reaches the limit and gives 0,
    // while 11 does not. The second row has no chroma and is just inverted.
    EXPECT_EQ(ir.pixels, (std::vector<std::uint8_t>{15, 235, 0, 15, 235, 235}));
}

TEST(NextPageRows, AreKeptForTheirSideExceptInPageMode)
{
    const DrawnPage page = DrawnPage(40, 30, Format::RGB, 128).AddNoise(100).Padded(5);
    const RowTable rows = MakeRowTable(page.View());
    CDCIn in;
    in.IsRearSide = true;
    in.XResolution = in.YResolution = 200;
    const CDCRun &rear = in.side[CDC_REAR];
    ASSERT_EQ(cdcSetTopExImageNext(in, rows), MSG_SUCCESS);
    ASSERT_EQ(cdcSetTopImageNext(in, rows.Rows(0, 3)), MSG_SUCCESS);
    // At 200 dpi the last 10 of the 30 rows are kept.
    EXPECT_TRUE(SamePixels(rear.topExImageNext, page.View().Region(0, 20, 40, 10)));
    EXPECT_TRUE(SamePixels(rear.topImageNext, page.View().Region(0, 0, 40, 3)));
    EXPECT_FALSE(in.side[CDC_FRONT].topExImageNext);

    in.YResolution = 400; // the same height has twice the rows
    cdcSetTopExImageNext(in, rows);
    EXPECT_EQ(rear.topExImageNext.nHeight, 20);

    // Passing no rows clears the kept ones. In page mode the other call clears its own instead of
    // storing any.
    cdcSetTopImageNext(in, {});
    in.IsPageMode = true;
    cdcSetTopExImageNext(in, rows);
    EXPECT_FALSE(rear.topImageNext || rear.topExImageNext);
}

} // namespace
