// Results to the last bit. The checksums are those on which the library and a plain second version of it agreed.
#include "enhance/Magnification.h"
#include "enhance/magnification/CalibrationFiles.h"
#include "support/Files.h"
#include "support/Pages.h"

#include <gtest/gtest.h>
#include <zlib.h>

using namespace magnification;

namespace
{
DrawnPage Leaflet(Format format, int nDpi)
{
    // Besides plain paper and print there is a patch of 120 columns in which red rises from 0 to
    // 238 while green falls from 240 to 121. Noise is added before the conversion, so all formats
    // start from the same noisy page.
    DrawnPage page(333, 257, Format::RGB, {214, 205, 188}, nDpi);
    for (int x = 0; x < 120; ++x)
        page.Fill(200 + x, 130, 1, 110, {2 * x, 240 - x, 60 + x});
    return page.Print(12, 9, 300, 110, {40, 35, 70}).AddNoise(9).As(format);
}

uLong ChecksumOf(const ConstPage &packed)
{
    // Takes the pixels as one run of bytes, so the rows must be packed: padding between them would
    // enter the checksum.
    return crc32(0, packed.pPixels, uInt(packed.Extent()));
}

TEST(ExactEnhancement, Filters)
{
    constexpr struct {
        Format format;
        int nDpi;
        std::uint8_t byFilter, byStrength;
        uLong ulChecksum;
    } CASES[] = {
        {Format::GRAY, 200, FILTER_BLUR, 7, 0x35199852},    {Format::GRAY, 1200, FILTER_UNSHARPMASK, 9, 0x87F6042E},
        {Format::RGB, 300, FILTER_SHARPEN, 15, 0x233FA986}, {Format::RGBX, 600, FILTER_UNSHARPMASK, 4, 0xC4D5888C},
        {Format::XRGB, 800, FILTER_BLUR, 15, 0x3455857C},
    };
    for (const auto &c : CASES) {
        DrawnPage page = Leaflet(c.format, c.nDpi);
        page.ni.OutImage.Filter = c.byFilter;
        page.ni.OutImage.Mask = c.byStrength;
        Result result;
        ASSERT_EQ(Call(DoFilter, page.data(), &result.pDes, &page.ni), SUCCESS);
        EXPECT_EQ(ChecksumOf(result.View(page.ni, c.format)), c.ulChecksum) << c.nDpi;
    }
}

TEST(ExactEnhancement, GrayTones)
{
    constexpr struct {
        std::uint8_t byMode, byColorFilter;
        std::int32_t lOption;
        uLong ulChecksum;
    } CASES[] = {
        {GRAYMODE_DOCUMENT, 0, 0, 0x74547919},
        {GRAYMODE_DOCUMENT, 3, GRAYOPTION_AUTOCONTRAST, 0xDEEC252A},
        {GRAYMODE_PHOTO, 0, 0, 0x41BBB5E0},
        {GRAYMODE_PHOTO, 1, 0, 0x1A4A33A1},
    };
    for (const auto &c : CASES) {
        DrawnPage page = Leaflet(Format::RGB, 100), gray(page.Width(), page.Height());
        page.ni.OutImage.Gray.Mode = c.byMode;
        page.ni.OutImage.Gray.ColorFilter = c.byColorFilter;
        // The result is expected in the buffer passed in, since the checksum is taken from gray
        // and not from pDes.
        std::uint8_t *pDes = gray.data();
        ASSERT_EQ(Call(GrayQuality, page.data(), &pDes, &page.ni, &c.lOption), SUCCESS);
        EXPECT_EQ(ChecksumOf(gray.View()), c.ulChecksum) << &c - CASES;
    }
}

TEST(ExactEnhancement, Specks)
{
    // The strong noise, turned into black and white, supplies the specks.
    DrawnPage page = Leaflet(Format::GRAY, 100).AddNoise(90).As(Format::BW);
    page.ni.OutImage.DespeckleMode = 1;
    page.ni.OutImage.DespeckleSize = 3;
    page.ni.OutImage.DespeckleLimit = 5;
    Result result;
    ASSERT_EQ(Call(DoDespeckle, page.data(), &result.pDes, &page.ni), SUCCESS);
    EXPECT_EQ(ChecksumOf(result.View(page.ni, Format::BW)), 0x27587749u);
}

TEST(ExactEnhancement, ScaleWithBlocksOfEveryKind)
{
    // Blocks of unequal size, stored row by row: block i takes width i % 7 and height i / 7. The
    // widths add up to 215 and the heights to 197, less than the page's 333 by 257.
    constexpr int WIDTHS[] = {9, 37, 40, 55, 22, 43, 9}, HEIGHTS[] = {9, 40, 31, 66, 42, 9};
    ChartBlocks chart{7, 6, 7 * 6, 40, 40, nullptr};
    ASSERT_TRUE(chart.Allocate());
    for (int i = 0; i < chart.nBlocks; ++i) {
        chart.Of(BIX)[i] = 1;
        chart.Of(BWX)[i] = WIDTHS[i % 7];
        chart.Of(BHY)[i] = HEIGHTS[i / 7];
    }
    const TestFolder folder;
    // The order is fixed: the calibration file must exist before IM_Initialize is given its
    // folder, and its 150 dpi match both the page and the request.
    ASSERT_TRUE(WriteCalibration({folder.File(FEEDER_NAMES.szFiles)}, 150, chart));
    ASSERT_EQ(IM_Initialize(folder.Path()), 0);
    const PageBuffer result =
        IM_ImageMagnification(Leaflet(Format::RGB, 150).View(), {MAGNIFICATION_FEEDER, 0, 150, 0});
    IM_Terminate();
    // Taken after IM_Terminate, so the result has to keep its pixels beyond the library's
    // shutdown.
    EXPECT_EQ(ChecksumOf(result), 0xCEEB8AC0u);
}
} // namespace
