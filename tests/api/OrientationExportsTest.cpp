/*
 * Drives the two orientation exports and the detection functions under them with drawn or scanned
 * pages whose quarter turns are known, then checks status, angle code and pixels. Ask goes through
 * AutoOrientation for the status alone, while CodeIn reads the angle that
 * AutoOrientationOnlyDetectAngle writes into its result block. The fixture keeps the library
 * started during a test, which AutoOrientation needs; the last test leaves the fixture out to show
 * that the angle export works without it.
 */
#include "analysis/orientation/AngleSearch.h"
#include "analysis/orientation/Lettering.h"
#include "support/DebugLog.h"
#include "support/OtherResolution.h"
#include "support/Scans.h"
#include "support/ScarceMemory.h"
#include "support/ShortBuffer.h"
#include "support/Team.h"

#include <future>
#include <gtest/gtest.h>

using namespace orientation;

namespace
{
constexpr std::int32_t STATUS_OF_QUARTERS[] = {SS_ORIENTATION0, SS_ORIENTATION90, SS_ORIENTATION180, SS_ORIENTATION270};

class Orientation : public testing::Test
{
    const StartedLibrary m_library;
};

// The page is passed by value, so the settings written here stay out of the caller's record. With
// Rotate at 6 a null destination is accepted, which RefusesWhatItCannotRead shows is refused
// otherwise.
Outcome Ask(DrawnPage page, int nMode = AOMODE_QUICK, NIBANDS area = {})
{
    page.ni.OutImage.Rotate = 6;
    page.ni.OutImage.AOMode = std::uint8_t(nMode);
    page.ni.OutImage.AOArea = area;
    return Call(AutoOrientation, page.data(), nullptr, &page.ni);
}

std::int32_t CodeIn(const Result &result)
{
    std::int32_t lCode;
    std::memcpy(&lCode, result.pDes, sizeof lCode);
    return lCode;
}
} // namespace

TEST_F(Orientation, SetsPagesOfEveryFormatUpright)
{
    for (const Format format : {Format::BW, Format::GRAY, Format::RGB, Format::RGBX, Format::XRGB})
        for (int nQuarters = 0; nQuarters < 4; ++nQuarters) {
            SCOPED_TRACE(testing::Message() << int(format) << " " << nQuarters);
            const DrawnPage upright = LetteredPage(format);
            DrawnPage page = TurnedClockwise(upright, 90 * nQuarters);
            const Outcome expected{0, STATUS_OF_QUARTERS[nQuarters]};
            Result result, angle;
            ASSERT_EQ(Call(AutoOrientation, page.data(), &result.pDes, &page.ni), expected);
            EXPECT_TRUE(SamePixels(result.View(page.ni, format), upright.View()));
            if (format == Format::BW) {
                EXPECT_EQ(int(page.ni.OutImage.BW.BytesPerLine), 50);
            }
            page = page.Padded(7);
            ASSERT_EQ(Call(AutoOrientationOnlyDetectAngle, page.data(), &angle.pDes, &page.ni), expected);
            // The code counts 128ths of a degree: a quarter turn is 90 * 128 = 11520.
            EXPECT_EQ(CodeIn(angle), nQuarters * 11520);
        }
}

TEST_F(Orientation, TurnsInPlace)
{
    DrawnPage page = TurnedClockwise(LetteredPage(), 90);
    std::uint8_t *pDes = page.data();
    // Source and destination are one buffer although the turn changes 320 by 400 into 400 by 320.
    // The check reads page.pixels, so a result left in another block would fail.
    ASSERT_EQ(Call(AutoOrientation, pDes, &pDes, &page.ni), (Outcome{0, SS_ORIENTATION90}));
    EXPECT_EQ(page.pixels, LetteredPage().pixels);
}

TEST_F(Orientation, LeavesAPageWithoutPrintAsItStands)
{
    DrawnPage page = DrawnPage(700, 300, Format::GRAY, 220).Fill(10, 10, 50, 20, 0).AddNoise(8);
    Result result, angle;
    ASSERT_EQ(Call(AutoOrientation, page.data(), &result.pDes, &page.ni), (Outcome{0, SS_NOTHINGFOUND}));
    EXPECT_TRUE(SamePixels(result.View(page.ni, Format::GRAY), page.View()));
    ASSERT_EQ(Call(AutoOrientationOnlyDetectAngle, page.data(), &angle.pDes, &page.ni), (Outcome{0, SS_NOTHINGFOUND}));
    // No finding is -1, since 0 is the code of an upright page.
    EXPECT_EQ(CodeIn(angle), -1);
}

TEST_F(Orientation, TakesBlackAndWhiteLinesThatEndBeforeTheLastPixels)
{
    const DrawnPage upright = LetteredPage(Format::BW);
    for (int nQuarters = 0; nQuarters < 4; ++nQuarters) {
        SCOPED_TRACE(nQuarters);
        DrawnPage page = TurnedClockwise(upright, 90 * nQuarters);
        // The line length stays as it was, so the five added pixels have no bytes of their own. An
        // upright page keeps its width of 405, while a turned one comes out at 400; either way a
        // line has 50 bytes.
        page.ni.InImage.Pixel += 5;
        const Outcome expected{0, STATUS_OF_QUARTERS[nQuarters]};
        Result result, angle;
        EXPECT_EQ(Call(AutoOrientationOnlyDetectAngle, page.data(), &angle.pDes, &page.ni), expected);
        ASSERT_EQ(Call(AutoOrientation, page.data(), &result.pDes, &page.ni), expected);
        EXPECT_EQ(int(page.ni.OutImage.ImageWidth), nQuarters == 0 ? 405 : 400);
        EXPECT_EQ(int(page.ni.OutImage.BW.BytesPerLine), 50);
        EXPECT_TRUE(SamePixels(PackedView(result.pDes, 400, 320, Format::BW), upright.View()));
    }
}

TEST_F(Orientation, FindsNothingOnAPageWithoutPixels)
{
    for (const auto &[unWidth, unHeight] : {std::pair{0u, 20u}, {20u, 0u}}) {
        DrawnPage page(20, 20);
        page.ni.InImage.Pixel = unWidth;
        page.ni.InImage.Line = unHeight;
        Result result;
        EXPECT_EQ(Call(AutoOrientation, page.data(), &result.pDes, &page.ni), (Outcome{0, SS_NOTHINGFOUND}));
        EXPECT_EQ(result.pDes, nullptr);
        EXPECT_EQ(unsigned(page.ni.OutImage.ImageWidth), unWidth);
        EXPECT_EQ(unsigned(page.ni.OutImage.ImageHeight), unHeight);
    }
}

TEST_F(Orientation, ReadsLightPrintAndFaintPrint)
{
    EXPECT_EQ(Ask(LetteredPage(Format::GRAY, 20, 230)).lStatus, SS_ORIENTATION0);
    EXPECT_EQ(Ask(LetteredPage(Format::BW, 0, 255)).lStatus, SS_ORIENTATION0);
    // Paper at 215 and print at 190 are only 25 levels apart, and the black band makes the page's
    // full range far wider than that. The second page mirrors this with 40, 65 and a white band.
    const DrawnPage faint = LetteredPage(Format::GRAY, 215, 190).Fill(0, 0, 40, 320, 0); // the band is for the black
    EXPECT_EQ(Ask(faint).lStatus, SS_NOTHINGFOUND);
    EXPECT_EQ(Ask(faint, AOMODE_FAINT_PRINT).lStatus, SS_ORIENTATION0);
    const DrawnPage faintAndLight = LetteredPage(Format::GRAY, 40, 65).Fill(0, 0, 40, 320, 255);
    EXPECT_EQ(Ask(faintAndLight).lStatus, SS_NOTHINGFOUND);
    EXPECT_EQ(Ask(faintAndLight, AOMODE_FAINT_PRINT).lStatus, SS_ORIENTATION0);
}

TEST_F(Orientation, ModesSayWhichPrintCounts)
{
    // Two lines upright, which are read first, above four that are upside down.
    DrawnPage page(500, 580);
    // The quick mode goes by the upright lines at the top, the thorough one by the larger group
    // below, so the status tells which lines were read.
    page = TurnedClockwise(Letter(page, 50, 30, 4), 180);
    Letter(page, 50, 30, 2);
    const NIBANDS TOP{0, 0, 499, 200}, BOTTOM{0, 201, 499, 579};
    // Areas count only in the inside and outside modes, and mode 7 acts as the quick one. An area
    // with left equal to right still takes the full width, as column 9 holds no print, and a
    // bottom of 60000 ends with the page. With left beyond right nothing is cut out.
    const struct {
        int nMode;
        NIBANDS area;
        std::int32_t lStatus;
    } CASES[] = {
        {AOMODE_QUICK, BOTTOM, SS_ORIENTATION0},
        {7, BOTTOM, SS_ORIENTATION0},
        {AOMODE_THOROUGH, TOP, SS_ORIENTATION180},
        {AOMODE_QUICK_INSIDE, BOTTOM, SS_ORIENTATION180},
        {AOMODE_QUICK_INSIDE, {9, 201, 9, 60000}, SS_ORIENTATION180},
        {AOMODE_THOROUGH_INSIDE, TOP, SS_ORIENTATION0},
        {AOMODE_QUICK_OUTSIDE, TOP, SS_ORIENTATION180},
        {AOMODE_QUICK_OUTSIDE, {499, 0, 0, 200}, SS_ORIENTATION0},
        {AOMODE_THOROUGH_OUTSIDE, BOTTOM, SS_ORIENTATION0},
        {AOMODE_QUICK_OUTSIDE, {0, 0, 600, 600}, SS_NOTHINGFOUND},
    };
    for (const auto &c : CASES)
        EXPECT_EQ(Ask(page, c.nMode, c.area), (Outcome{0, c.lStatus})) << &c - CASES;
}

TEST_F(Orientation, ReadsPagesWhosePixelsAreNotSquare)
{
    for (const Format format : {Format::BW, Format::GRAY, Format::RGBX})
        for (const auto &[nXRes, nYRes] : {std::pair(600, 300), {300, 600}})
            for (int nQuarters = 0; nQuarters < 4; ++nQuarters)
                EXPECT_EQ(Ask(AtResolution(TurnedClockwise(LetteredPage(format), 90 * nQuarters), nXRes, nYRes)),
                          (Outcome{0, STATUS_OF_QUARTERS[nQuarters]}))
                    << int(format) << " " << nXRes << " x " << nYRes << ", " << nQuarters;
    // At 150 dpi across, the 400 pixels become 200, so columns 0 to 199 cover the whole page.
    // Taken as 300 dpi pixels, the area would leave half of it to be read.
    const DrawnPage coarse = AtResolution(LetteredPage(), 150, 300); // the area is in its own pixels
    EXPECT_EQ(Ask(coarse, AOMODE_QUICK_OUTSIDE, {0, 0, 199, 319}).lStatus, SS_NOTHINGFOUND);
}

TEST_F(Orientation, InWholeDegreesUprightIsNoAngle)
{
    const OrientationRequest request{.nXRes = 300, .type = AngleType::WHOLE_DEGREES};
    EXPECT_FALSE(DetectAngle(LetteredPage().View(), request).Found());
    const DrawnPage scan = ScanOf(LetteredPage(), {.dAngle = 200.5, .backing = 240});
    // One degree is 128 in the code, so 200.5 degrees may be reported as anything from 199 to 201.
    EXPECT_NEAR(DetectAngle(scan.View(), request).lCode, 200 * 128, 128);
}

TEST_F(Orientation, WholePagesInAllFourTurns)
{
    for (const char *szName : {"letter-gray", "title-page-bw", "punched-gray", "red-print-colour", "receipt-gray",
                               "card-colour", "dog-ear-gray", "torn-gray", "landscape-bw", "upside-down-bw",
                               "flatbed-gray", "form-colour", "receipt-600-bw", "streaks-gray", "white-backing-gray"}) {
        const DrawnPage scan = ScanNamed(szName);
        // The paper may already lie turned in its bed, so both turns add up modulo 4: three given
        // and one more make an upright page.
        for (int nTurns = 0, nGiven = BedNamed(szName).papers[0].nQuarterTurns; nTurns < 4; ++nTurns)
            EXPECT_EQ(Ask(TurnedClockwise(scan, 90 * nTurns)).lStatus, STATUS_OF_QUARTERS[(nGiven + nTurns) % 4])
                << szName << " " << nTurns;
    }
}

TEST_F(Orientation, IsTheSameWithAnyTeamAndBesideOtherCallers)
{
    const DrawnPage scan = ScanNamed("punched-gray");
    const auto answers = [&] {
        std::vector<std::optional<int>> degrees;
        for (const int nMode : {AOMODE_QUICK, AOMODE_THOROUGH, AOMODE_FAINT_PRINT})
            degrees.push_back(AOPProcess(scan.View(), {.nXRes = 200, .nMode = nMode}));
        return degrees;
    };
    // A team of one sets the expected answers; then a team of five repeats them while a second
    // caller asks at the same time. Optionals are compared, so a mode that finds nothing must do
    // so again.
    const OnTeam alone(1);
    const auto expected = answers();
    const OnTeam team(5);
    auto other = std::async(std::launch::async, answers);
    EXPECT_EQ(answers(), expected);
    EXPECT_EQ(other.get(), expected);
}

TEST_F(Orientation, RefusesWhatItCannotRead)
{
    DrawnPage page(200, 200);
    Result result;
    for (const auto pfnExport : {AutoOrientation, AutoOrientationOnlyDetectAngle}) {
        EXPECT_EQ(Call(pfnExport, nullptr, &result.pDes, &page.ni), NO_BUFFER);
        EXPECT_EQ(Call(pfnExport, page.data(), nullptr, &page.ni), NO_BUFFER);
        EXPECT_EQ(Call(pfnExport, page.data(), &result.pDes, nullptr), NO_RECORD);
        EXPECT_EQ(Call(pfnExport, ShortBuffer().get(), &result.pDes, &page.ni), FAULTED);
    }
    page.ni.InImage.BitsPerPixel = 16;
    EXPECT_EQ(Call(AutoOrientation, page.data(), &result.pDes, &page.ni), (Outcome{ERR_BADVALUE, SS_BITSUNSUPPORTED}));
    // Sixteen bits alone do not stop the angle export; it refuses this page once ScanMode has the
    // bit 0x80 as well.
    EXPECT_EQ(Call(AutoOrientationOnlyDetectAngle, page.data(), &result.pDes, &page.ni).lResult, 0);
    page.ni.InImage.ScanMode |= 0x80;
    EXPECT_EQ(Call(AutoOrientationOnlyDetectAngle, page.data(), &result.pDes, &page.ni),
              (Outcome{ERR_BADVALUE, SS_BITSUNSUPPORTED}));
}

TEST_F(Orientation, KeepsNothingWhenMemoryRunsOut)
{
    DrawnPage page = LetteredPage();
    // lResult starts as a memory failure to enter the loop, and each round allows one more block
    // until the export succeeds. The assertion stops at any other failure, which might otherwise
    // repeat without end.
    for (const auto pfnExport : {AutoOrientation, AutoOrientationOnlyDetectAngle})
        for (int nBlocks = 0, lResult = ERR_LOWMEMORY; lResult != 0; ++nBlocks) {
            ASSERT_EQ(lResult, ERR_LOWMEMORY);
            const ScarceMemory memory(nBlocks);
            const int nLive = ScarceMemory::Live();
            {
                // The inner scope ends the result's life before the live blocks are counted, so a
                // finished page is not taken for a leak.
                Result result;
                lResult = Call(pfnExport, page.data(), &result.pDes, &page.ni).lResult;
            }
            EXPECT_EQ(ScarceMemory::Live(), nLive);
        }
}

TEST_F(Orientation, AFirstPageClearsTheDumpsOfTheRunBefore)
{
    const DebugLog log(DEBUG_IMAGES | 3);
    DrawnPage page = LetteredPage();
    Result result;
    for (const int nPage : {1, 2, 1}) {
        // Page 2 adds its dumps to those of page 1, and the return to page 1 removes them, so the
        // file of page 2 must be there in the second round alone.
        page.ni.InImage.CurPages = nPage;
        Call(AutoOrientation, page.data(), &result.pDes, &page.ni);
        EXPECT_NE(log.Text("AutoOri0001.tif"), "");
        EXPECT_EQ(log.Text("AutoOri0002_Out.tif").empty(), nPage == 1);
    }
    EXPECT_NE(log.Text().find("Recognition success. #QGDSUJNYYGPZODJE\n"), std::string::npos);
}

TEST(OrientationBeforeTheStart, OnlyTheOwnEngineCanBeAsked)
{
    DrawnPage page = LetteredPage();
    Result angle;
    EXPECT_EQ(Ask(page), (Outcome{ERR_NOTSUPPORT, SS_FUNCTIONUNSPPORTED}));
    EXPECT_EQ(Call(AutoOrientationOnlyDetectAngle, page.data(), &angle.pDes, &page.ni), (Outcome{0, SS_ORIENTATION0}));
}
