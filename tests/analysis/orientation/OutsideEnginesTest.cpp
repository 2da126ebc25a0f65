/*
 * Checks how the library finds outside orientation engines, asks them and gets over their
 * failures. The wanted answer is painted into the page: a grey value in the last pixel for Odtext,
 * the number of black pixels for NsOrientation. Installed has to come before StartedLibrary, so
 * that the engine is in place when the library starts; as C++ destroys in reverse order, the
 * library also ends first.
 */
#include "analysis/orientation/Lettering.h"
#include "analysis/orientation/NsOrientationEngine.h"
#include "analysis/orientation/OdtextEngine.h"
#include "base/CrashLog.h"
#include "platform/Paths.h"
#include "support/Files.h"
#include "support/Installed.h"

#include <future>
#include <gtest/gtest.h>

using namespace orientation;

namespace
{
DrawnPage AskingFor(int nAnswer)
{
    // A pixel holds one byte, so -1 travels as 255 and -128 as 128.
    return DrawnPage(16, 8).Fill(15, 7, 1, 1, nAnswer & 0xFF).Padded(5);
}

Outcome Orient(DrawnPage page)
{
    Result result;
    return Call(AutoOrientation, page.data(), &result.pDes, &page.ni);
}
} // namespace

TEST(OutsideOrientation, OdtextIsAskedWhereItIsInstalled)
{
    const Installed engine("Odtext", "odtext.dll");
    const StartedLibrary library;
    EXPECT_EQ(Orient(AskingFor(90)), (Outcome{0, SS_ORIENTATION90}));
    EXPECT_EQ(Orient(AskingFor(89)), (Outcome{0, SS_NOTHINGFOUND}));
    EXPECT_EQ(Orient(AskingFor(-1)), (Outcome{ERR_ENGINE, SS_ORIENTATIONFAILED}));
    EXPECT_EQ(DetectAngle(AskingFor(7).View(), {.nXRes = 300, .type = AngleType::WHOLE_DEGREES}).lCode, 8 * 128);
    EXPECT_EQ(DetectAngle(AskingFor(7).View().Region(0, 0, 16, 0), {300}).outcome, SUCCESS);
    EXPECT_FALSE(AODetectAngleOnly(AskingFor(90).View(), {300}).Found());
}

TEST(OutsideOrientation, ACrashOfOdtextEndsOneCallOnly)
{
    const Installed engine("Odtext", "odtext.dll");
    const StartedLibrary library;
    // Removed first, so that the end of the log can only come from the call below.
    std::remove(CrashLogPath());
    EXPECT_EQ(Orient(AskingFor(-128)), FAULTED);
    EXPECT_TRUE(ReadFile(CrashLogPath()).ends_with("Exception thrown by: AutoOrientation\n"));
    EXPECT_EQ(std::async(std::launch::async, Orient, AskingFor(0)).get(), (Outcome{0, SS_ORIENTATION0}));
}

TEST(OutsideOrientation, ALibraryWithoutItsFunctionsIsNoEngine)
{
    // The file of the other engine under this name: it is there, but lacks the functions looked
    // for. The upright lettering must still be read without it.
    const Installed engine("NsOrientation", "odtext.dll");
    const StartedLibrary library;
    EXPECT_EQ(Orient(LetteredPage()), (Outcome{0, SS_ORIENTATION0}));
}

TEST(OutsideOrientation, OdtextAloneTurnsPages)
{
    const DrawnPage page(16, 8);
    EXPECT_EQ(DetectAngleRotate(page.View(), AngleType::RIGHT_ANGLES).outcome, NO_ORIENTATION_ENGINE);
    {
        const StartedLibrary library;
        for (const RotatedPage &answer :
             {DetectAngleRotate(page.View(), AngleType::RIGHT_ANGLES), NsOrientationEngine::AONsOriNoRotate()}) {
            EXPECT_EQ(answer.outcome, SUCCESS);
            EXPECT_FALSE(answer.page);
        }
    }
    const Installed installed("Odtext", "odtext.dll");
    const StartedLibrary library;
    // The page is 16 wide and 8 high, so a height of 16 shows the quarter turn.
    EXPECT_EQ(DetectAngleRotate(page.View(), AngleType::RIGHT_ANGLES).page.nHeight, 16);
    const RotatedPage refused = DetectAngleRotate(page.View(), AngleType::WHOLE_DEGREES);
    EXPECT_EQ(refused.outcome.lResult, ERR_ENGINE);
    EXPECT_FALSE(refused.page);
}

TEST(OutsideOrientation, NsOrientationGetsWholeBytesWithOneForBlack)
{
    NsOrientationEngine engine;
    EXPECT_FALSE(engine.Load());
    const Installed installed("NsOrientation", "nsOrientation.dll");
    ASSERT_TRUE(engine.Load());
    for (const Format format : {Format::BW, Format::GRAY, Format::RGB, Format::XRGB})
        for (int nBlack = 0; const int nDegrees : {0, 180, 270, 90, 0}) {
            DrawnPage page(format == Format::BW ? 16 : 17, 4, format);
            // All but the one-bit page are 17 pixels wide, with a black last column. Only whole
            // bytes go to the engine, so these four pixels must not join the nBlack that it
            // counts.
            page.Fill(3, 2, nBlack++, 1, 127).Fill(16, 0, 1, 4, 0);
            EXPECT_EQ(engine.AONsOriOrientation(page.Padded(3).View(), {300}).lCode, nDegrees * 128) << int(format);
        }
    EXPECT_EQ(engine.AONsOriOrientation(DrawnPage(16, 4).View(), {0}).outcome.lResult, SS_ORIENTATIONFAILED);
    engine.Unload();
}
