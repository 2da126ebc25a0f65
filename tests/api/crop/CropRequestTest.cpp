/*
 * Checks how a scan record and the crop settings become the request that the crop engine gets.
 * Each test edits a small record, passes it through RequestOf, ReadCropSettings or BackingStepsOf
 * and compares fields of the answer; no image is cropped. The tests on CropSettingsTest hand over
 * settings text with UseSettings, which has to come before ReadCropSettings.
 */
#include "api/crop/CropRequest.h"

#include "api/crop/CropTestSupport.h"

#include <cstring>

namespace
{
using CropSettingsTest = CropFixture;

CropRequest Asked(const NIDATA &ni, bool bRearSide = false)
{
    return CropRequestOf(ni, {.bRearSide = bRearSide});
}

CDCRequest RequestOf(const NIDATA &ni, const CropSettings &settings = {})
{
    return EngineRequestOf(Asked(ni), settings, true);
}

NIDATA RecordAt(int nXRes, int nYRes)
{
    // The page is a temporary of which only the record is kept, so 8 by 8 pixels are enough.
    NIDATA ni = ToBeCropped(DrawnPage(8, 8)).ni;
    ni.InImage.XRes = std::uint16_t(nXRes);
    ni.InImage.YRes = std::uint16_t(nYRes);
    return ni;
}
} // namespace

TEST(CropRequest, CountsLengthsAt300DotsAndRoundsHalvesOutwards)
{
    NIDATA ni = RecordAt(600, 200);
    ni.OutImage.AdjCrop = {.Left = 20, .Top = -3, .Right = 0, .Bottom = 3};
    CropSettings settings;
    settings.lExtraCrop = {0, 1, 2, 0};
    settings.lEdgeFill = {9, 9, 9, 9};
    // Borders run top, left, right, bottom. Left 20 at 600 dots is 10, plus 1 makes 11; top -3 at
    // 200 dots is -4.5, which goes to -5.
    EXPECT_EQ(RequestOf(ni, settings).settings.lExtraCrop, (PerBorder<int>{-5, 11, 2, 5}));
    EXPECT_EQ(RequestOf(ni, settings).settings.lEdgeFill, settings.lEdgeFill);
    ni.OutImage.Edge.Right = 41;
    // One edge in the record replaces the whole fill of the settings: 41 at 600 dots is 20.5, so
    // 21, and the other borders drop from 9 to 0.
    EXPECT_EQ(RequestOf(ni, settings).settings.lEdgeFill, (PerBorder<int>{0, 0, 21, 0}));
}

TEST(CropRequest, ReadsTheProductAndThenTheVendorFromTheModel)
{
    NIDATA ni = RecordAt(300, 300);
    std::strcpy(ni.Model, "1a-F06B8 and more");
    // The '-' counts as the digit 0, so "1a-F" reads as 1A0F.
    EXPECT_EQ(RequestOf(ni).settings.wPID, 0x1A0F);
    EXPECT_EQ(RequestOf(ni).settings.wVID, 0x06B8);
}

TEST(CropRequest, NamesOnlyABlackOrWhiteBacking)
{
    constexpr struct {
        std::uint8_t byLevel;
        bool bNamed, bAdaptive;
    } LEVELS[] = {{63, true, false}, {64, false, false}, {96, false, true}, {239, false, true}, {240, true, true}};
    for (const auto &c : LEVELS) {
        NIDATA ni = RecordAt(300, 300);
        ni.InImage.BackgroundColor = c.byLevel;
        EXPECT_EQ(RequestOf(ni).backing.nEnableBGColor, c.bNamed) << +c.byLevel;
        EXPECT_EQ(RequestOf(ni).settings.options.AdaptiveMode, c.bAdaptive) << +c.byLevel;
    }
}

TEST(CropRequest, TellsErosionAndCardsFromTheEdgeModes)
{
    // Bit 0x01 cancels the erosion of 0x02, and 0x80 raises it from 1 to 5 but does nothing alone.
    constexpr struct {
        std::uint8_t byModes;
        int nErosion, nPadding, nCard;
    } MODES[] = {{0x02, 1, 2, 0}, {0x82, 5, 2, 0}, {0x80, 0, 1, 0}, {0x03, 0, 1, 0},
                 {0x04, 0, 1, 1}, {0x08, 0, 1, 0}, {0x0E, 1, 2, 3}};
    for (const auto &c : MODES) {
        SCOPED_TRACE(+c.byModes);
        NIDATA ni = RecordAt(300, 300);
        ni.OutImage.EdgeCleanup = c.byModes;
        const CDCContSettings asked = RequestOf(ni).settings;
        EXPECT_EQ(asked.options.DoErodeDarkBorder, c.nErosion);
        EXPECT_EQ(asked.padding.DoPadColor, c.nPadding);
        EXPECT_EQ(asked.options.DetectDocType, c.nCard);
    }
}

TEST_F(CropSettingsTest, OfASideWinOverThoseOfBothAndOverTheRecord)
{
    UseSettings("DisableCropWithCornersTop=1\nDisableCropWithCornersTop_R=0\nBadPixelsAdaptiveMode_F=1\n"
                "BadPixelsSetRegionThr_F=255\nBadPixelsSetRegionThr_R=256\nShadowAdjCropRear_Right=-7\n");
    NIDATA ni = RecordAt(300, 300);
    ni.OutImage.BadPixelRemoval = BADPIXELS_ADAPTIVE;
    const CropSettings settings = ReadCropSettings(Asked(ni, true));
    const auto &[front, rear] = settings.side;
    EXPECT_TRUE(front.bNoCornersTop && !rear.bNoCornersTop);
    EXPECT_TRUE(front.bBadPixelsAdaptive && rear.bBadPixelsAdaptive);
    // The record's flag counts for the side asked about only, so the rear loses it here.
    EXPECT_FALSE(ReadCropSettings(Asked(ni)).side[CDC_REAR].bBadPixelsAdaptive);
    EXPECT_FALSE(settings.bFillBadPixels);
    EXPECT_EQ(front.byBadPixelsRegions, 255);
    // 256 does not fit a byte and ends as 0, while 255 is kept.
    EXPECT_EQ(rear.byBadPixelsRegions, 0);
    EXPECT_EQ(rear.lShadow, (PerBorder<int>{0, 0, -7, 0}));
}

TEST_F(CropSettingsTest, RaiseTheStepsOnABackingThatIsNotUniform)
{
    UseSettings(
        "CDCNonuniformBG=1\nBackgroundLumDiffStep=-2\nNonuniformBGLumDiffAddStep=1\nNonuniformBGChrDiffAddStep=3\n");
    const NIDATA ni = RecordAt(300, 300);
    const CDCBackingSteps steps = BackingStepsOf(Asked(ni), ReadCropSettings(Asked(ni)));
    EXPECT_EQ(steps.nLumDiffStep, 7);
    EXPECT_EQ(steps.nBlackLumVDiffStep, 5);
    EXPECT_EQ(steps.nChrDiffStep, 11);
}
