/*
 * Compares the joining of two side images with a slow reference that turns and joins them pixel by
 * pixel. The code under test is asked for the layout first, because the target must be created in
 * that size before the sides are drawn into it. The reference is plain enough to check by eye, and
 * all combinations of angles and flags go through both.
 */
#include "carrier/merge/MergedImage.h"
#include "support/Pages.h"

#include <gtest/gtest.h>

using namespace carrier;

namespace
{
// Noise, with a margin that must not show.
CSSideImage Holding(const DrawnPage &side)
{
    // The side sits at (2, 1) in a larger image, which leaves margins of 2 and 3 columns and of 1
    // and 2 rows. They are black, so code that ignored the box would show them.
    CSSideImage holder = {Keep(MakePage(side.Width() + 5, side.Height() + 3, side.View().format, ZERO_FILLED)),
                          Box{0, 0, side.Width(), side.Height()}.Moved(2, 1),
                          {}};
    CopyPixels(side.View(), holder.whole.Region(2, 1, side.Width(), side.Height()));
    return holder;
}

DrawnPage TurnedByHand(const DrawnPage &page, int nAngle)
{
    // Each call makes one quarter turn clockwise and leaves the rest to the next, so the angle
    // must be a multiple of 90 and not negative. In a page 50 high the pixel (0, 0) goes to (49,
    // 0).
    if (nAngle == 0)
        return page;
    DrawnPage turned(page.Height(), page.Width(), page.View().format);
    for (int y = 0; y < page.Height(); ++y)
        for (int x = 0; x < page.Width(); ++x)
            turned.Set(page.Height() - 1 - y, x, page.At(x, y));
    return TurnedByHand(turned, nAngle - 90);
}

DrawnPage JoinedByHand(const DrawnPage &one, const DrawnPage &two, bool bStacked, Colour padding)
{
    const int x = bStacked ? 0 : one.Width(), y = bStacked ? one.Height() : 0;
    DrawnPage joined(std::max(one.Width(), x + two.Width()), std::max(one.Height(), y + two.Height()),
                     one.View().format, padding);
    CopyPixels(one.View(), joined.View().Region(0, 0, one.Width(), one.Height()));
    CopyPixels(two.View(), joined.View().Region(x, y, two.Width(), two.Height()));
    return joined;
}
} // namespace

TEST(MergedImage, IsWhatTurningAndJoiningByHandGives)
{
    for (const Format format : {Format::GRAY, Format::RGB}) {
        const DrawnPage one = DrawnPage(37, 50, format, 128).AddNoise(100, 1),
                        two = DrawnPage(45, 21, format, 128).AddNoise(100, 2);
        const CSSideImage first = Holding(one), second = Holding(two);
        // The bits of nCase choose the settings: two for each of the three angles and one for each
        // flag. Case 70, for example, gives the angles 180, 90 and 0 with a vertical merge.
        for (int nCase = 0; nCase < 512; ++nCase) {
            CSMergeInfo merge;
            merge.nRotateAngle = {nCase % 4 * 90, nCase / 4 % 4 * 90};
            merge.lOrientationAngle = nCase / 16 % 4 * 90;
            merge.nIsVerticalMerge = nCase & 64;
            merge.nFrontVerticalNoFlip = nCase & 128;
            merge.IsCSInvert = nCase & 256;
            merge.padding = {PAD_WITH_COLOR, {9, 9, 9}};
            // The flip belongs to the image that comes first. With an angle of 270 it adds up to
            // 450, which TurnedByHand takes as five quarter turns.
            const int nFlip = merge.nIsVerticalMerge && !merge.nFrontVerticalNoFlip ? 180 : 0;
            const DrawnPage expected = TurnedByHand(
                JoinedByHand(TurnedByHand(one, merge.nRotateAngle[merge.IsCSInvert] + nFlip),
                             TurnedByHand(two, merge.nRotateAngle[!merge.IsCSInvert]), merge.nIsVerticalMerge, 9),
                merge.lOrientationAngle);

            CSMergeLayout layout;
            ASSERT_EQ(cdcsGetCSSize(merge, first, second, layout), MSG_SUCCESS);
            // Two of three RGB cases are drawn into XRGB, to cover a target whose format is not
            // that of the sides.
            DrawnPage merged(layout.nWidth, layout.nHeight, format == Format::RGB && nCase % 3 ? Format::XRGB : format);
            ASSERT_EQ(cdcsGetCSMergeImage(merged.View(), merge, first, second, layout), MSG_SUCCESS);
            ASSERT_TRUE(SamePixels(merged.As(format).View(), expected.View())) << nCase;
        }
    }
}

TEST(MergedImage, PadsEachCellWithItsOwnBackingWhereNoColourIsSet)
{
    const CSSideImage low = Holding(DrawnPage(10, 5)), high = Holding(DrawnPage(10, 9));
    CSMergeInfo merge;
    merge.padding.PaddedColor = {7, 7, 7};
    merge.backingLevel[CDC_REAR] = 30;
    CSMergeLayout layout;
    EXPECT_EQ(cdcsGetCSSize(merge, low, {}, layout), CDCS_WAITFORREAR);
    for (const bool bRearFirst : {false, true}) {
        merge.IsCSInvert = bRearFirst;
        DrawnPage merged(20, 9);
        cdcsGetCSSize(merge, low, high, layout);
        cdcsGetCSMergeImage(merged.View(), merge, low, high, layout);
        // Row 7 lies below the side that is 5 high. As the front, which has no backing level set,
        // it is padded with the 7 of PaddedColor. As the rear it gets its own 30.
        EXPECT_EQ(merged.At(3, 7), Colour(bRearFirst ? 30 : 7));
    }
}
