// What the caller's extra crops make of a rear that is cut as the mirror image of its front.
#include "api/crop/CropTestSupport.h"

namespace
{
using RearWidening = CropBothWays;

// The front is cropped first, as the rear is cut from its result. The rear sees the sheet
// mirrored, so its angle has the opposite sign.
PerSide<DrawnPage> CropBothSides(double dAngle, const NIADJUSTMENT &adjustment)
{
    PerSide<DrawnPage> pages;
    for (const CDCSide side : {CDC_FRONT, CDC_REAR}) {
        DrawnPage scan = ToBeCropped(ScanOf(MarkedSheet(500, 600), {.dAngle = side ? -dAngle : dAngle}));
        scan.ni.InImage.ScanType = DUPLEX;
        scan.ni.InImage.CurPages = std::uint16_t(1 + side);
        scan.ni.OutImage.AdjCrop = adjustment;
        pages[side] = Crop(scan).page;
    }
    return pages;
}
} // namespace

RUN_BOTH_WAYS(RearWidening);

TEST_P(RearWidening, MovesEachEdgeOfTheSheetAlikeOnBothSides)
{
    // An adjustment of -20 takes 18 pixels off an edge, while additions count in full.
    const struct {
        const char *szName;
        NIADJUSTMENT narrow, wide;
        int nLeft, nTop, nRight, nBottom; // by so much the front is wider
    } CASES[] = {
        {"cut off", {-20, -20, -20, -20}, {}, 18, 18, 18, 18},
        {"added, unequal", {}, {.Left = 20, .Top = 10, .Right = 30, .Bottom = 4}, 20, 10, 30, 4},
    };
    for (const auto &c : CASES)
        for (const double dAngle : {0.0, 2.5}) {
            const PerSide<DrawnPage> narrow = CropBothSides(dAngle, c.narrow), wide = CropBothSides(dAngle, c.wide);
            for (const CDCSide side : {CDC_FRONT, CDC_REAR}) {
                SCOPED_TRACE(testing::Message() << c.szName << ", " << dAngle << " degrees, side " << side);
                const int nWidth = narrow[side].Width(), nHeight = narrow[side].Height();
                // The sizes have to agree before the region is taken, or it could reach beyond the
                // wide page.
                ASSERT_EQ(wide[side].Width(), c.nLeft + nWidth + c.nRight);
                ASSERT_EQ(wide[side].Height(), c.nTop + nHeight + c.nBottom);
                // Seen from the rear, the front's right edge is on the left. In the unequal case
                // the shared part starts at column 20 on the front and at column 30 on the rear,
                // but at row 10 on both.
                const ConstPage shared =
                    wide[side].View().Region(side == CDC_FRONT ? c.nLeft : c.nRight, c.nTop, nWidth, nHeight);
                EXPECT_TRUE(SamePixels(shared, narrow[side].View()));
            }
        }
}
