// Callers compare answers and pages bit for bit: these must not change.
#include "support/DebugLog.h"
#include "support/Pages.h"

#include <gtest/gtest.h>
#include <tiffio.h>
#include <zlib.h>

namespace
{
// So many patches of ever other colours on grainy paper, each just large enough to score 2.
DrawnPage Swatches(Colour paper, int nPatches)
{
    // A hundred patches go to a row, 6 apart and 7 down, so they never touch. Even the 3081 of the
    // largest case end well above the bottom of the page.
    DrawnPage page(600, 500, Format::RGB, paper);
    page.AddNoise(2);
    const bool bLight = paper.Level() > 200;
    for (int i = 0; i < nPatches; ++i)
        page.Fill(1 + i % 100 * 6, 2 + i / 100 * 7, bLight ? 2 : 4, bLight ? 1 : 5,
                  {i * 37 % 251, i * 59 % 241, i * 83 % 256});
    return page;
}

DrawnPage Mottled(int nWidth, int nHeight, int nDarker)
{
    DrawnPage page(nWidth, nHeight, Format::RGB, {170 - nDarker, 190 - nDarker, 205 - nDarker});
    // The checksums below hold only if the noise comes out the same on every run. Changing its
    // strength or the size of the print means new figures throughout.
    return page.Print(5, 5, nWidth * 2 / 3, nHeight - 10).AddNoise(60);
}

uLong ChecksumOfDump(const std::string &path)
{
    TIFF *pTiff = TIFFOpen(path.c_str(), "r");
    if (!pTiff)
        return 0;
    uLong ulChecksum = 0;
    std::vector<std::uint8_t> strip(TIFFStripSize(pTiff));
    for (std::uint32_t i = 0; i < TIFFNumberOfStrips(pTiff); ++i)
        ulChecksum = crc32(ulChecksum, strip.data(), uInt(TIFFReadEncodedStrip(pTiff, i, strip.data(), -1)));
    TIFFClose(pTiff);
    return ulChecksum;
}
} // namespace

TEST(ExactKind, ThePatchThatMakesAColorPage)
{
    constexpr struct {
        Colour paper;
        std::uint8_t byThreshold;
        std::uint16_t unMode;
        int nPatches;
    } CASES[] = {
        {245, 0, 0, 1265},
        {245, 20, AUTOCOLOR_BACKGROUND, 648},
        {{235, 222, 205}, 37, 0, 1246},
        {{240, 215, 170}, 37, AUTOCOLOR_BACKGROUND, 1380},
        {{150, 60, 66}, 60, AUTOCOLOR_BACKGROUND, 3081},
        {{130, 125, 118}, 45, 0, 1656},
    };
    for (const auto &c : CASES)
        for (const int nPatches : {c.nPatches - 1, c.nPatches}) {
            DrawnPage page = Swatches(c.paper, nPatches);
            page.ni.OutImage.ACThreshold = c.byThreshold;
            page.ni.OutImage.OutMode = c.unMode;
            EXPECT_EQ(Call(AutoColorDetection, page.data(), nullptr, &page.ni).lStatus,
                      nPatches == c.nPatches ? SS_COLORPAGE : SS_BWPAGE)
                << c.paper << " " << nPatches;
        }
}

TEST(ExactKind, ResampledPages)
{
    constexpr struct {
        Format from, to;
        std::uint8_t byFilter;
        uLong ulChecksum;
    } CASES[] = {
        {Format::RGB, Format::RGB, 0, 0x1367901C},
        {Format::RGB, Format::GRAY, 0, 0xD1E2A9B2},
        {Format::RGB, Format::BW, 3, 0x4A76750B},
        {Format::GRAY, Format::BW, 3, 0x2A01CE54},
    };
    for (const auto &c : CASES) {
        // 61 pixels are no multiple of 8, so a row with one bit a pixel ends inside a byte.
        DrawnPage page = Mottled(61, 1900, 0).As(c.from);
        page.ni.OutImage.OutMode = std::uint16_t(c.to);
        page.ni.OutImage.Gray.ColorFilter = c.byFilter;
        Result result;
        // Stops the test on failure, since the checksum below reads the image that this call has
        // to deliver.
        ASSERT_EQ(Call(AutoResolution, page.data(), &result.pDes, &page.ni), (Outcome{0, 200}));
        EXPECT_EQ(crc32(0, result.pDes, uInt(result.View(page.ni, c.to).Extent())), c.ulChecksum);
    }
}

TEST(ExactKind, ThePrintFoundOnACard)
{
    constexpr struct {
        int nWidth, nHeight, nDarker;
        uLong ulChecksum;
    } CASES[] = {{500, 315, 0, 0x1C57425D}, {1011, 638, 90, 0xC5E0E8B9}};
    for (const auto &c : CASES) {
        DrawnPage page = Mottled(c.nWidth, c.nHeight, c.nDarker);
        // Must exist before the call, which writes its intermediate images into the log's folder.
        // The page is no card, but the filtered image is there to be compared all the same.
        const DebugLog log(DEBUG_IMAGES);
        EXPECT_EQ(Call(DetectChinaIDCard, page.data(), nullptr, &page.ni).lResult, 0);
        EXPECT_EQ(ChecksumOfDump(log.Folder() + "/DetectChinaIDCard_ucp50dpiGrayImg_Filter.tif"), c.ulChecksum);
    }
}
