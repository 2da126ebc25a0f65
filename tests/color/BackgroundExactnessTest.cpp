// Callers compare results bit for bit: a change of one of these checksums is a change that they will notice.
#include "color/ColorDetection.h"
#include "color/DocumentThreshold.h"
#include "support/Pages.h"

#include <gtest/gtest.h>
#include <zlib.h>

#include <algorithm>

namespace
{
// Paper that darkens towards its foot, two fields, a dark band, and print in black and red.
DrawnPage Form(Format format, int nDpi)
{
    // The five extra pixels make the width odd at the resolutions used here, such as 405 at 100
    // dpi.
    const int nWidth = 4 * nDpi + 5, nHeight = 5 * nDpi;
    DrawnPage page(nWidth, nHeight, format, {}, nDpi);
    for (int y = 0; y < nHeight; ++y) {
        // Darkening starts three inches down, at 25 levels an inch. At 300 dpi the last row, 1499,
        // gives 599 * 25 / 300 = 49, so red falls from 222 to 173 before the noise.
        const int nDarker = std::max(y - 3 * nDpi, 0) * 25 / nDpi;
        page.Fill(0, y, nWidth, 1, {222 - nDarker, 214 - nDarker, 196 - nDarker});
    }
    page.Fill(0, 0, nWidth, nDpi / 2, 25).Fill(0, nDpi / 2, 3 * nDpi, nDpi, {140, 175, 225});
    page.Fill(nDpi, 2 * nDpi, 2 * nDpi, nDpi, {235, 190, 200});
    // Print comes after the fields so that it lies on top of them. The red block ends exactly at
    // the right edge, since 3 * nDpi plus nDpi + 5 is the page width.
    page.Print(nDpi / 4, nDpi, nDpi, 4 * nDpi).Print(3 * nDpi, nDpi, nDpi + 5, 4 * nDpi, {190, 40, 50});
    for (int x = 0; x < nWidth; x += 9)
        page.Set(x, nHeight - 2, 40);
    // The noise has to repeat exactly from run to run, or no fixed checksum could match.
    return page.AddNoise(7);
}

std::uint32_t Checksum(const void *pBytes, std::size_t unSize, std::uint32_t unSoFar = 0)
{
    // crc32 continues from the value passed in, so chained calls give the same result as one call
    // over the joined bytes. Zero starts a fresh checksum.
    return std::uint32_t(crc32(unSoFar, static_cast<const Bytef *>(pBytes), uInt(unSize)));
}

TEST(BackgroundExactness, CleanedPages)
{
    constexpr struct {
        Format format;
        int nDpi, nSmooth, nSensitivity;
        std::uint32_t unChecksum;
    } CASES[] = {
        {Format::RGB, 300, BGPCOLORCORRECTED, 0, 0xF853AF6B},
        {Format::RGB, 100, BGPDOCTYPETEXT, 3, 0x93790C0E},
        {Format::RGB, 200, BGPDOCTYPEPHOTO | BGPHATCHREMOVAL, 5, 0xE0ED4CA8},
        {Format::XRGB, 150, BGPFILLMAIN | BGPDOCTYPEMIXED, 2, 0x9B906126},
        {Format::RGBX, 100, BGPFILLWITHPAPER | BGPDOCTYPETEXT, 4, 0x21EB9500},
        {Format::GRAY, 400, 0, 2, 0x0241DD72},
        {Format::GRAY, 240, BGPFILLALL | BGPDOCTYPEMIXED, 1, 0x1E25C7B6},
    };
    for (const auto &c : CASES) {
        DrawnPage page = Form(c.format, c.nDpi);
        page.ni.OutImage.BackgroundSmooth = std::uint8_t(c.nSmooth);
        page.ni.OutImage.Mask = std::uint8_t(c.nSensitivity);
        // The output goes to the page's own buffer, so the checksum below reads the cleaned pixels
        // and each case needs a freshly drawn page.
        std::uint8_t *pInPlace = page.data();
        EXPECT_EQ(Call(BackgroundProcess, page.data(), &pInPlace, &page.ni), SUCCESS);
        EXPECT_EQ(Checksum(page.data(), page.pixels.size()), c.unChecksum) << "case " << &c - CASES;
    }
}

TEST(BackgroundExactness, ColorsMarksAndThresholds)
{
    const struct {
        Format format;
        ColorSearch search;
        int nThreshold;
        std::uint32_t unChecksum;
    } CASES[] = {
        {Format::RGB, {}, 148, 0xBAEAB589},
        {Format::GRAY, {.nDetectResolution = 100, .lRegionSize100In2 = 5}, 149, 0x5ABF5D2B},
        {Format::RGB,
         {.nMaxColorCount = 5,
          .nDetectResolution = 100,
          .filter = ColorFilter::NOT_DARK,
          .lColorDetectRange = 20,
          .bDetectForegroundOnly = true,
          .lPerformanceMode = PrintFinder::DYNAMIC_THRESHOLD,
          .byForegroundSensitivity = 10},
         148,
         0x6A4041C9},
    };
    for (const auto &c : CASES) {
        SCOPED_TRACE(&c - CASES);
        const DrawnPage page = Form(c.format, 200);
        DrawnPage marks(page.Width(), page.Height());
        ColorSearch search = c.search;
        search.maskROI = marks.View();
        BGPColors colors;
        ASSERT_EQ(bgpColorDetection(page.View(), {200, 200}, search, colors), SUCCESS);
        std::uint32_t unChecksum = Checksum(marks.data(), marks.pixels.size());
        for (const BGPColorInfo &color : colors) {
            // Values are copied into triples in a fixed order, with 0 in the spare place, so the
            // checksum does not depend on the memory layout of BGPColorInfo. Reordering them
            // changes the checksum.
            const Triple fields[] = {{color.lIndex, color.lColorIndex, color.lFeatureType},
                                     {color.lRegionSizeRatio, color.lC1C2Ratio, 0},
                                     {color.R, color.G, color.B},
                                     color.LCC,
                                     color.lLCCRangeL,
                                     color.lLCCRangeH};
            unChecksum = Checksum(fields, sizeof fields, unChecksum);
        }
        EXPECT_EQ(unChecksum, c.unChecksum);
        // The threshold takes no search settings, which is why both RGB cases expect 148.
        EXPECT_EQ(QMBGPAutoThreshold(page.View(), {200, 200}).nThreshold, c.nThreshold);
    }
}
} // namespace
