/*
 * Draws flat bands of known levels and checks which one the threshold is taken from, and which
 * message comes back when a page cannot be measured.
 */
#include "color/DocumentThreshold.h"

#include "color/detection/PaperPeaks.h"
#include "support/Pages.h"

#include <gtest/gtest.h>

using namespace bgp;

namespace
{
constexpr Resolution DPI = {100, 100};

// A flat level is a peak whose foot lies a little more than the blur's 8 levels below it.
void ExpectFootOf(const DocumentThreshold &threshold, int nLevel)
{
    EXPECT_TRUE(threshold.bFound);
    EXPECT_NEAR(threshold.nThreshold, nLevel - 9, 1);
}

DrawnPage Bands(int nPercentOfFirst, Colour first, Colour second)
{
    return DrawnPage(300, 300, Format::RGB, second).Fill(0, 0, 300, 3 * nPercentOfFirst, first);
}

TEST(DocumentThreshold, TakesPeaksUntilMostOfThePageIsExplained)
{
    ExpectFootOf(QMBGPAutoThreshold(Bands(70, 220, 120).View(), DPI), 220);
    // 220 covers 45 percent, which is not enough. 120 adds 35 and makes 80, so its foot counts. In
    // the next case the 55 percent of 220 suffice alone.
    ExpectFootOf(QMBGPAutoThreshold(Bands(45, 220, 120).Fill(0, 240, 300, 60, 40).View(), DPI), 120);
    ExpectFootOf(QMBGPAutoThreshold(Bands(55, 220, 120).View(), DPI), 220); // the rest of the page is its print
}

TEST(DocumentThreshold, AFloorHidesTheBacking)
{
    const DrawnPage page = Bands(70, 64, 200);
    ExpectFootOf(QMBGPAutoThreshold(page.View(), DPI), 64);
    // A level equal to the floor is hidden too: 64 covers 70 percent of the page, yet 200 is
    // taken.
    ExpectFootOf(QMBGPAutoThreshold(page.View(), DPI, 64), 200);
}

TEST(DocumentThreshold, APeakOutsideTheLimitsLeavesTheDefault)
{
    const DocumentThreshold threshold = bgpDetectDocThreshold(Bands(100, 230, 0).View(), DPI, {}, {48, 224, 32}, 80);
    EXPECT_FALSE(threshold.bFound);
    EXPECT_EQ(threshold.nThreshold, 80);
}

TEST(DocumentThreshold, MillionsOfEqualSamplesDoNotOverflow)
{
    // 2,040,000 samples share one level. Times a blur weight such as 1634 that is 3,333,360,000,
    // more than a signed 32-bit integer holds.
    ExpectFootOf(QMBGPAutoThreshold(DrawnPage(1200, 1700, Format::GRAY, 240).View(), DPI), 240);
}

TEST(DocumentThreshold, RefusesWhatItCannotMeasure)
{
    const DrawnPage inch(100, 100);
    EXPECT_EQ(QMBGPAutoThreshold(inch.View(), DPI).nMessage, MSG_SUCCESS);
    // 100 samples at 101 dpi fall just short of an inch, and one short side is enough to find
    // nothing.
    EXPECT_EQ(QMBGPAutoThreshold(inch.View(), {100, 101}).nMessage, MSG_NOTHINGFOUND);
    EXPECT_EQ(QMBGPAutoThreshold(inch.View(), {49, 100}).nMessage, MSG_NOTSUPPORT);
    EXPECT_EQ(QMBGPAutoThreshold(inch.As(Format::BW).View(), DPI).nMessage, MSG_NOTSUPPORT);
    EXPECT_EQ(QMBGPAutoThreshold(inch.View(), {0, 100}).nMessage, MSG_BADPARAMETER);
    EXPECT_EQ(QMBGPAutoThreshold(inch.View(), DPI, 256).nMessage, MSG_BADPARAMETER);
}
} // namespace
