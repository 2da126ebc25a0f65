/*
 * Calls DoFilter and DoDespeckle on drawn pages and checks pixels, result fields and refusal
 * codes. The record carries the settings in and the description of the result out, so each test
 * prepares page.ni, makes the call and then reads the same record. Where a buffer comes back, its
 * pixels are viewed through that record. Tests that starve memory do so last, since the shortage
 * lasts until the end of the scope.
 */
#include "support/Pages.h"
#include "support/ScarceMemory.h"
#include "support/ShortBuffer.h"

#include <gtest/gtest.h>

namespace
{
// The print and the noise give a filter something to change. On a flat page a filter that did
// nothing would look right.
DrawnPage PageToFilter(Format format, int nFilter, int nStrength)
{
    DrawnPage page = DrawnPage(90, 70, format, {230, 220, 200}).Print(5, 5, 80, 60).AddNoise(5);
    page.ni.OutImage.Filter = std::uint8_t(nFilter);
    page.ni.OutImage.Mask = std::uint8_t(nStrength);
    return page;
}

// Filters the same picture twice, once into a new buffer and once as a region in place, and
// expects equal pixels.
TEST(DoFilter, RegionInPlaceGivesWhatThePackedPageGives)
{
    for (const Format format : {Format::GRAY, Format::RGB, Format::XRGB})
        for (const int nStrength : {0, 15}) {
            DrawnPage page = PageToFilter(format, FILTER_SHARPEN, nStrength), region = page.AsRegion(7, 2);
            Result packed;
            ASSERT_EQ(Call(DoFilter, page.data(), &packed.pDes, &page.ni), SUCCESS);
            // Strength 0 must leave the pixels as they were, and strength 15 must change them.
            EXPECT_EQ(SamePixels(packed.View(page.ni, format), page.View()), nStrength == 0);

            // The region asks for 40 where the packed page asked for 15, and the results must
            // still agree, so 40 may act no stronger than 15.
            region.ni.OutImage.Mask = nStrength ? 40 : 0;
            std::uint8_t *pDes = region.data();
            ASSERT_EQ(Call(DoFilter, region.data(), &pDes, &region.ni), SUCCESS);
            // The result in place starts at the beginning of the buffer, not at the region's
            // corner, and keeps the line length of the input.
            EXPECT_TRUE(SamePixels(packed.View(page.ni, format),
                                   ConstPage{region.data(), 90, 70, int(region.ni.InImage.BytesPerLine), format}));
        }
}

// With filter 0 the call succeeds without giving a buffer, so callers cannot take SUCCESS to mean
// that there is one. The mode goes from 0x181 to 0x184: its low digit is replaced and the bits
// above it stay.
TEST(DoFilter, NoFilterStillDescribesTheResult)
{
    DrawnPage page = PageToFilter(Format::RGB, 0, 5);
    page.ni.OutImage.OutMode = 0x181;
    Result result;
    EXPECT_EQ(Call(DoFilter, page.data(), &result.pDes, &page.ni), SUCCESS);
    EXPECT_EQ(result.pDes, nullptr);
    EXPECT_EQ(int(page.ni.OutImage.OutMode), 0x184);
    EXPECT_EQ(int(page.ni.OutImage.ImageWidth), 90);
}

// Each case starts from a sound RGB page and overrides the mode, the depth and the line count in
// the record. The pixels stay the same, so the refusal comes from the record.
TEST(DoFilter, Refusals)
{
    constexpr struct {
        int nMode, nBits, nLines;
        Outcome outcome;
    } CASES[] = {
        {BWIMAGE, 1, 70, {ERR_BADVALUE, SS_BADSCANMODE}},
        {GRAYIMAGE, 16, 70, {ERR_NOTSUPPORT, SS_BADSCANMODE}},
        {COLORIMAGE_XRGB, 24, 70, {ERR_NOTSUPPORT, SS_BADSCANMODE}}, // its blue would be the next pixel's red
        {COLORIMAGE, 24, 0, {ERR_BADVALUE, SS_ILLEGALDATA}},
    };
    for (const auto &c : CASES) {
        DrawnPage page = PageToFilter(Format::RGB, FILTER_BLUR, 5);
        page.ni.InImage.ScanMode = std::uint8_t(c.nMode);
        page.ni.InImage.BitsPerPixel = std::uint8_t(c.nBits);
        page.ni.InImage.Line = std::uint32_t(c.nLines);
        Result result;
        EXPECT_EQ(Call(DoFilter, page.data(), &result.pDes, &page.ni), c.outcome) << c.nMode;
        EXPECT_EQ(result.pDes, nullptr);
    }
    DrawnPage page = PageToFilter(Format::RGB, FILTER_BLUR, 5);
    Result result;
    EXPECT_EQ(Call(DoFilter, page.data(), nullptr, &page.ni), NO_BUFFER);
    // The temporary buffer lives until the end of the full statement, so it is still there during
    // the call, but it is too short for the page.
    EXPECT_EQ(Call(DoFilter, ShortBuffer().get(), &result.pDes, &page.ni), FAULTED);
    const ScarceMemory none(0);
    EXPECT_EQ(Call(DoFilter, page.data(), &result.pDes, &page.ni), NO_MEMORY);
}

TEST(DoDespeckle, TakesDotsAndLeavesStrokes)
{
    // The stroke is two pixels wide, one more than the size limit set below, so it has to survive.
    const DrawnPage clean = DrawnPage(1001, 9, Format::BW).Fill(20, 4, 2, 1, 0);
    // One dot lies in the very corner, where it has no neighbours on two sides, and the other in
    // the middle of a line.
    DrawnPage page = DrawnPage(clean).Fill(0, 0, 1, 1, 0).Fill(500, 4, 1, 1, 0);
    page.ni.OutImage.DespeckleMode = page.ni.OutImage.DespeckleSize = page.ni.OutImage.DespeckleLimit = 1;
    std::vector<std::uint8_t> own(page.pixels.size());
    // The separate buffer comes first, because the second pass cleans the page in place and the
    // dots are gone afterwards.
    for (std::uint8_t *pGiven : {own.data(), page.data()}) {
        std::uint8_t *pDes = pGiven;
        ASSERT_EQ(Call(DoDespeckle, page.data(), &pDes, &page.ni), SUCCESS);
        // A buffer given by the caller is used as it is and not replaced.
        EXPECT_EQ(pDes, pGiven);
        EXPECT_TRUE(SamePixels(PackedView(pDes, 1001, 9, Format::BW), clean.View()));
    }
    // 1001 pixels need 125 full bytes and one more for the last pixel.
    EXPECT_EQ(int(page.ni.OutImage.BW.BytesPerLine), 126);
    EXPECT_EQ(int(page.ni.OutImage.ImageWidth), 1001);
}

TEST(DoDespeckle, Refusals)
{
    DrawnPage gray(8, 8), bw(8, 8, Format::BW);
    Result result;
    EXPECT_EQ(Call(DoDespeckle, gray.data(), &result.pDes, &gray.ni), (Outcome{ERR_NOTSUPPORT, SS_BITSUNSUPPORTED}));
    EXPECT_EQ(Call(DoDespeckle, nullptr, &result.pDes, &bw.ni), NO_BUFFER);
    const ScarceMemory none(0);
    EXPECT_EQ(Call(DoDespeckle, bw.data(), &result.pDes, &bw.ni), NO_MEMORY);
    // Neither call on this page succeeded, yet the record holds the height: a refusal can leave
    // result fields filled in.
    EXPECT_EQ(int(bw.ni.OutImage.ImageHeight), 8);
}
} // namespace
