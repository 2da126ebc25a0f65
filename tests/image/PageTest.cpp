/*
 * Checks the page buffers: when packing copies, which sizes are refused, when two pages overlap,
 * and how far a region reaches into its image. The drawn pages supply the same picture with
 * padding, as a region or with a fourth byte.
 */
#include "image/Page.h"

#include "support/Pages.h"

#include <gtest/gtest.h>

TEST(Page, IsCopiedOnlyWhereItsRowsHaveGapsOrAFourthByte)
{
    const DrawnPage rgb = DrawnPage(21, 9, Format::RGB, 128).AddNoise(100);
    // A packed RGB page comes back with its own pixels, without a copy.
    EXPECT_EQ(PackedWithoutPad(rgb.View()).pPixels, rgb.data());
    for (const DrawnPage &page :
         {rgb.Padded(1), rgb.AsRegion(2, 3), rgb.As(Format::RGBX), rgb.As(Format::XRGB).Padded(2)}) {
        // Packed keeps the format and drops only the gaps; PackedWithoutPad also drops the fourth
        // byte, so its result equals the RGB original.
        const PackedPage packed = Packed(page.View()), narrowed = PackedWithoutPad(page.View());
        EXPECT_TRUE(packed.IsPacked() && SamePixels(packed, page.View()));
        EXPECT_TRUE(narrowed.IsPacked() && SamePixels(narrowed, rgb.View()));
    }
}

TEST(Page, IsNotMadeInASizeThatNoPageHas)
{
    EXPECT_FALSE(MakePage(0, 5));
    // The product of the two sides would be a plausible 25, so the signs have to be checked one by
    // one.
    EXPECT_FALSE(MakePage(-5, -5));
    EXPECT_FALSE(MakePage(5, 5, Format::NONE));
    EXPECT_FALSE(MakePage(65536, 65537)); // in 32 bits it would be one row
    EXPECT_FALSE(MakePageRetry(1 << 30, 1, Format::RGBX));
}

TEST(Page, OverlapsNothingThatHasNoPixels)
{
    // In a program that is no PIE a scan can lie as low as this.
    const ConstPage low = PackedView(reinterpret_cast<const std::uint8_t *>(std::uintptr_t(4096)), 100, 100);
    // Counted from address 0, the 10000 bytes of the null page would cover address 4096.
    EXPECT_FALSE(Overlap(low, PackedView<const std::uint8_t>(nullptr, 100, 100)));
    EXPECT_TRUE(Overlap(low, low));
}

TEST(Record, NeverMakesNonsenseLookSmall)
{
    NIDATA ni = DrawnPage(100, 50, Format::XRGB).AsRegion(3, 2).ni;
    // Two lines above the region and 49 of its own come before the last line, at 417 bytes each.
    // The last line counts up to (3 + 100) * 4 = 412.
    EXPECT_EQ(BytesUpToRegionEnd(ni), 51u * 417 + 412);
    ni.InImage.Pixel = ni.InImage.Line = ni.InImage.BytesPerLine = 0xFFFFFFFF;
    // The sum stays at the largest value instead of wrapping round, so the allocation fails rather
    // than coming out too small.
    EXPECT_EQ(BytesUpToRegionEnd(ni), UINT64_MAX);
    EXPECT_THROW(SourceRegion(nullptr, ni), std::bad_alloc);
}
