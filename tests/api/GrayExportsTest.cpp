/*
 * Checks the GrayQuality export against the functions that it should amount to: Color2Gray
 * followed by GrayDocument or PhotoGray, or AutoContrast where the option asks for it. DullLetter
 * supplies a low-contrast page with padded rows, and the expected pixels are computed from it
 * before an export may overwrite it. The last test goes through missing, short and unsuitable
 * memory.
 */
#include "enhance/GrayQuality.h"
#include "image/PixelFormats.h"
#include "support/Pages.h"
#include "support/ScarceMemory.h"
#include "support/ShortBuffer.h"

#include <gtest/gtest.h>

namespace
{
DrawnPage DullLetter(Format format)
{
    return DrawnPage(1000, 120, format, {200, 190, 170}).Print(20, 10, 960, 100, 70).AddNoise(6).Padded(3);
}

TEST(GrayQuality, ModeChoosesTheTonesAlsoInPlace)
{
    for (const Format format : {Format::GRAY, Format::RGB})
        for (const int nMode : {GRAYMODE_DOCUMENT, GRAYMODE_PHOTO, 2}) {
            // Mode 2 is neither of the two named ones and must give the plain result of
            // Color2Gray.
            DrawnPage page = DullLetter(format), expected(1000, 120);
            Color2Gray(page.View(), expected.View(), 0);
            if (nMode == GRAYMODE_DOCUMENT)
                GrayDocument(expected.View(), expected.View(), {});
            else if (nMode == GRAYMODE_PHOTO)
                PhotoGray(expected.View(), expected.View());

            page.ni.OutImage.Gray.Mode = std::uint8_t(nMode);
            std::uint8_t *pDes = page.data();
            ASSERT_EQ(Call(GrayQuality, page.data(), &pDes, &page.ni), SUCCESS);
            // The gray rows lie without padding at the start of the source's memory, although the
            // source rows were padded.
            const ConstPage result = PackedView(page.data(), page.ni.OutImage.ImageWidth, page.ni.OutImage.ImageHeight);
            EXPECT_TRUE(SamePixels(result, expected.View())) << nMode;
            EXPECT_EQ(page.View().format, format);
        }
}

TEST(GrayQuality, AutoContrastIsAnOption)
{
    DrawnPage page = DullLetter(Format::GRAY), automatic(1000, 120), result(1000, 120);
    std::uint8_t *pDes = automatic.data();
    ASSERT_EQ(Call(AutoContrast, page.data(), &pDes, &page.ni), SUCCESS);
    pDes = result.data();
    // The value 50 is the counter-check: it must give other pixels, or the option would have no
    // effect.
    for (const std::int32_t lOption : {GRAYOPTION_AUTOCONTRAST, 50}) {
        ASSERT_EQ(Call(GrayQuality, page.data(), &pDes, &page.ni, &lOption), SUCCESS);
        EXPECT_EQ(result.pixels == automatic.pixels, lOption == GRAYOPTION_AUTOCONTRAST);
    }
}

TEST(GrayQuality, Failures)
{
    DrawnPage page = DullLetter(Format::RGB), bw(8, 8, Format::BW), wide(8, 8, Format::RGBX), result(1000, 120);
    std::uint8_t *pDes = nullptr;
    EXPECT_EQ(Call(GrayQuality, page.data(), &pDes, &page.ni), NO_BUFFER);
    const ShortBuffer tooShort;
    pDes = tooShort.get();
    EXPECT_EQ(Call(GrayQuality, page.data(), &pDes, &page.ni), FAULTED);
    pDes = result.data();
    EXPECT_EQ(Call(GrayQuality, bw.data(), &pDes, &bw.ni), (Outcome{ERR_BADVALUE, SS_BADSCANMODE}));
    EXPECT_EQ(Call(GrayQuality, wide.data(), &pDes, &wide.ni), (Outcome{ERR_BADVALUE, SS_BITSUNSUPPORTED}));
    page.ni.OutImage.Gray.Mode = GRAYMODE_PHOTO;
    // Stays in force until the end of the test and therefore comes last.
    const ScarceMemory none(0);
    EXPECT_EQ(Call(GrayQuality, page.data(), &pDes, &page.ni), (Outcome{ERR_LOWMEMORY, 0}));
}
} // namespace
