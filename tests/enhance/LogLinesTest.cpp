// Lines that support searches a customer's log for.
#include "support/DebugLog.h"
#include "support/Pages.h"

#include <gtest/gtest.h>

namespace
{
void ExpectInOrder(const DebugLog &log, std::initializer_list<const char *> lines)
{
    const std::string text = log.Text();
    std::size_t nPlace = 0;
    for (const char *szLine : lines) {
        // The search resumes at the start of the last match, not behind it. Neighbours may
        // therefore share characters, as "Photo Mode\n" and "\n=>[" can share the line break, but
        // listing the same line twice would not prove that it was logged twice. Other lines may
        // stand in between.
        nPlace = text.find(szLine, nPlace);
        ASSERT_NE(nPlace, text.npos) << szLine << " in\n" << text;
    }
}

DrawnPage Letter()
{
    return DrawnPage(1000, 400, Format::GRAY, {190, 190, 190}).Print(20, 100, 960, 200, 70).AddNoise(6);
}

TEST(EnhanceLog, APhotographTellsItsMeasuresAndItsCase)
{
    // Has to exist before the call whose lines it is to catch.
    const DebugLog log(10);
    DrawnPage page = Letter();
    page.ni.OutImage.Gray.Mode = GRAYMODE_PHOTO;
    std::uint8_t *pDes = page.data();
    ASSERT_EQ(Call(GrayQuality, page.data(), &pDes, &page.ni), SUCCESS);
    // Measures are given without their values and the case without its number, so that a change of
    // tones does not break the test.
    ExpectInOrder(log, {"INT_GrayQuality in \n", "Photo Mode\n", "\n=>[", "PhotoGray in \n", "MarkedColor=",
                        "Initial out\n", "WhiteMark=", "] Case ", "PhotoGray out(return value=0)\n", "out(Success)\n"});
}

TEST(EnhanceLog, AnUncorrectedPageTellsWhy)
{
    const DebugLog log(1);
    DrawnPage page = Letter();
    MagnificationParameters parameters{};
    parameters.Algorithm = MAGNIFICATION_FLATBED;
    // A resolution without support is no error to the caller: the call returns 0 and the log alone
    // tells that the page was passed through.
    parameters.Resolution = 250;
    std::uint8_t *pDes = nullptr;
    std::int32_t lStatus = 0;
    ASSERT_EQ(ImageMagnification(page.data(), &pDes, &page.ni, &parameters, nullptr, &lStatus), 0);
    // The call started with a null pointer, so the result is memory it allocated, which is
    // released here at the end of the test.
    const Buffer<std::uint8_t> result(pDes);
    ExpectInOrder(log, {"Resolution = 250\n", "Mode : FB\n", "No Support This Dpi!\n",
                        "Check NuvarIMPDFB.ini : Error\n", "Pass!!\n", "IMImageMagnification Success\n"});
}

TEST(EnhanceLog, EachStepOfTheBackgroundEndsWithItsMessage)
{
    const DebugLog log(4);
    DrawnPage page = Letter();
    std::uint8_t *pDes = page.data();
    ASSERT_EQ(Call(BackgroundProcess, page.data(), &pDes, &page.ni), SUCCESS);
    // The inner steps report 1 when they succeed, but the outermost function reports 0. Both
    // numbers are part of the lines searched for.
    ExpectInOrder(log, {"QMBGPBackgroundProcessing In\n", "bgpScaleRGB MSGOut: 1\n", "Processing bgpColorDetect\n",
                        "pnBGPColorCount[0]=", "bgpColorSnap MSGOut: 1\n", "QMBGPBackgroundProcessing MSGOut: 1\n",
                        "bgpBackgroundProcess MSGOut: 0\n"});
}
} // namespace
