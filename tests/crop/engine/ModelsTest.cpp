/*
 * Checks how scanner model and measured backing together decide which options the crop may use. A
 * model is looked up by vendor and product, and its series and group then switch options on or
 * off. The checks change their arguments in place, the backing as well as the options, so calls
 * that share a backing build on each other. Most cases are pairs of values around a limit.
 */
#include "crop/engine/Models.h"

#include <gtest/gtest.h>

using namespace crop;

namespace
{
using enum CDCModelGroup;

CDCBacking BackingOf(int nLevel)
{
    CDCBacking backing;
    backing.nDoGetBackground = true;
    backing.backgroundVal = nLevel;
    // 48 is the largest chroma difference at which the chroma of the backing is still used; a test
    // below raises it to 49.
    backing.BackgroundChrDiff = 48;
    return backing;
}

CDCTunedOptions Tuned(CDCBacking &backing, const CDCTuning &tuning = {}, Resolution resolution = {400, 400})
{
    // The options start switched on, so a test can see which of them the check takes away. The
    // backing is passed by reference because the check may alter it.
    CDCTunedOptions options{
        .DoUseBackgroundChr = true, .DoFillBadPixels = true, .DetectSideRange = CDC_USUAL_SIDE_RANGE};
    cdcCheckModel(tuning, resolution, backing, options);
    return options;
}
} // namespace

TEST(CropModels, AreFoundByVendorAndProduct)
{
    constexpr CDCModelRow MODELS[] = {{1, 2, 7, CORNER}, {3, 2, 6, SERIES6_ONE}};
    EXPECT_EQ(cdcCheckSeries(1, 2, MODELS).group, CORNER);
    // The same numbers the wrong way round match no row, and series 0 stands for an unknown model.
    EXPECT_EQ(cdcCheckSeries(2, 1, MODELS).nSeries, 0);

    // An unlisted model falls back to type 25 and keeps the black backing pass. The listed one
    // keeps its type 63 but loses the pass.
    CDCCarrierSheetOptions unlisted{64, true}, listed{63, true};
    cdcCheckModelCS(cdcCheckSeries(3, 9, MODELS), unlisted);
    cdcCheckModelCS(cdcCheckSeries(3, 2, MODELS), listed);
    EXPECT_TRUE(unlisted.CSType == 25 && unlisted.DoBlackBGPassCrop);
    EXPECT_TRUE(listed.CSType == 63 && !listed.DoBlackBGPassCrop);
}

TEST(CropModels, UseTheLevelOfABlackBackingOrOfADimAndEvenOne)
{
    // Up to 24 the level is used whatever the sides say. From 25 to 96 both side flags must be
    // set, and at 97 they no longer help. Disabling the backing overrules all of this.
    constexpr struct {
        int nLevel;
        bool bEven, bUsed;
    } BACKINGS[] = {{24, false, true}, {25, false, false}, {96, true, true}, {97, true, false}};
    for (const auto &c : BACKINGS) {
        CDCBacking backing = BackingOf(c.nLevel);
        backing.nDoDetectSide = backing.nDoDetectSideDiff = c.bEven;
        EXPECT_EQ(Tuned(backing).DoUseBackgroundLum, c.bUsed) << c.nLevel;
        EXPECT_FALSE(Tuned(backing, {.model = {}, .nDisableUseBackground = true}).DoUseBackgroundLum);
    }
}

TEST(CropModels, DoWithoutWhatTheBackingSpoils)
{
    CDCBacking backing = BackingOf(50);
    EXPECT_TRUE(Tuned(backing).DoUseBackgroundChr);
    backing.IsLinePair = true;
    const CDCTunedOptions striped = Tuned(backing);
    // A level of 50 without side flags would not be used on an even backing; the line pairs make
    // the difference. Bad pixels are neither sought nor filled, as the stripes would look like
    // them.
    EXPECT_TRUE(striped.DoUseBackgroundLum && striped.DisableDetectBadPixels);
    EXPECT_FALSE(striped.DoUseBackgroundChr || striped.DoFillBadPixels);
    backing.IsLinePair = false;
    backing.BackgroundChrDiff = 49;
    EXPECT_FALSE(Tuned(backing).DoUseBackgroundChr);
}

TEST(CropModels, TakeFinePagesWhole)
{
    CDCBacking backing;
    EXPECT_FALSE(Tuned(backing).IsPageMode);
    // One direction above 400 is enough; exactly 400 in both is not.
    EXPECT_TRUE(Tuned(backing, {}, {300, 401}).IsPageMode);
}

TEST(CropModels, OfSomeSeriesHaveRulesOfTheirOwn)
{
    CDCBacking light = BackingOf(200);
    light.nDoDetectSideDiff = true;
    EXPECT_EQ(Tuned(light, {{10}}).DetectSideRange, 0.4);
    // Series 10 also clears the flag in the backing itself, so the calls below see it cleared.
    EXPECT_FALSE(light.nDoDetectSideDiff);
    EXPECT_TRUE(Tuned(light, {{1}}).DoUseBackgroundLum);
    EXPECT_FALSE(Tuned(light, {{7, CORNER}}).DoDetectCornerTop);

    CDCBacking black = BackingOf(20);
    black.nDoDetectHorizontal = false;
    // The && makes sure that the flag is read after Tuned has switched it back on.
    EXPECT_TRUE(Tuned(black, {{9}}).DoUseBackgroundLum && black.nDoDetectHorizontal);
    black.BackgroundLumDiff = 24;
    black.BackgroundLumVDiff = 20;
    cdcCheckModelBgAdjust({{7}}, 18, black);
    EXPECT_EQ(std::pair(black.BackgroundLumDiff, black.BackgroundLumVDiff), std::pair(18, 17));
    cdcCheckModelBgAdjust({.model = {}, .DoRoughCropForCS = true}, 18, black);
    // This starts from the 18 and 17 left by the call before and raises both.
    EXPECT_EQ(std::pair(black.BackgroundLumDiff, black.BackgroundLumVDiff), std::pair(32, 35));

    CDCTunedOptions options;
    cdcCheckModelBg({{6, SERIES6_TWO}}, options);
    EXPECT_TRUE(options.DoUseBackgroundLum && !options.DoUseBackgroundChr);
}
