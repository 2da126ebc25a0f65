// Callers tune their settings to where the verdict turns, so that place must not move.
#include "analysis/blank/current/Analysis.h"
#include "support/Pages.h"

#include <gtest/gtest.h>
#include <zlib.h>

namespace
{
struct Case {
    const char *szName;
    Format format;
    int nDpi, nPaper, nBacking;
    std::uint32_t unCurrent, unEarlier; // CRC-32 of the verdicts on a series of pages
    std::uint32_t unFileSize;
};

constexpr Case CASES[] = {
    {"gray on black", Format::GRAY, 200, 210, 20, 0xf0c3c9c9, 0xd96f22cb, 3332},
    {"gray on white", Format::GRAY, 100, 190, 245, 0xb8f043ed, 0x480b9bb5, 7259},
    {"dark paper", Format::GRAY, 150, 56, 56, 0x500e4393, 0xa117d188, 3081},
    {"colour on gray", Format::RGB, 300, 220, 110, 0x2a01c071, 0xcb1ce16c, 1728},
    {"black and white", Format::BW, 200, 255, 255, 0xaf9c2c4e, 0xa24f5e46, 3081},
};

DrawnPage EmptyScan(const Case &c)
{
    return ScanOf(DrawnPage(563, 410, Format::GRAY, c.nPaper, c.nDpi),
                  {.dAngle = 1, .backing = c.nBacking, .nMargin = 16})
        .AddNoise(4, 2);
}

DrawnPage Printed(DrawnPage scan, const Case &c, int nSide, int nInkPercent)
{
    // The print is one and a half times as wide as high, and its ink is a share of the paper
    // level: 40 percent of 210 is 84. The scan is brought into the case's format last, so a black
    // and white page gets its thresholding with the print already in place.
    return scan.Print(70, 60, 3 * nSide / 2, nSide, c.nPaper * nInkPercent / 100).As(c.format);
}

TEST(BlankVerdicts, TurnAtTheSameSizeDarknessAndThreshold)
{
    for (const Case &c : CASES) {
        // Printed takes the scan by value, so the thirty prints of a case start from the same
        // noisy scan and differ in size and ink alone.
        const DrawnPage empty = EmptyScan(c);
        std::vector<std::uint8_t> current, earlier;
        for (const int nSide : {30, 45, 60, 90, 150, 300})
            for (const int nInkPercent : {10, 40, 60, 75, 85}) {
                const DrawnPage page = Printed(empty, c, nSide, nInkPercent);
                // Six sizes, five inks and seven thresholds give 210 verdicts a case. The
                // checksums depend on their order, so adding, dropping or swapping a value in
                // these lists changes the expected figures even if no verdict has moved.
                for (const int nThreshold : {0, 15, 30, 45, 70, 90, 100}) {
                    NIDATA ni = page.ni;
                    ni.OutImage.BlankThreshold = std::uint8_t(nThreshold);
                    earlier.push_back(std::uint8_t(blank_page(page.View(), ni)));
                    current.push_back(std::uint8_t(blank_page2(page.View(), ni)));
                }
            }
        EXPECT_EQ(crc32_z(0, current.data(), current.size()), c.unCurrent) << c.szName;
        EXPECT_EQ(crc32_z(0, earlier.data(), earlier.size()), c.unEarlier) << c.szName;
    }
}

TEST(BlankVerdicts, TurnAtTheSameReferenceSize)
{
    for (const Case &c : CASES) {
        // A print of 300 at 40 percent ink is large and dark. The reference size alone turns the
        // verdict: a page is blank only when its size lies below the reference, so equality is
        // still not blank.
        DrawnPage page = Printed(EmptyScan(c), c, 300, 40);
        page.ni.OutImage.RefBlankSize = c.unFileSize;
        EXPECT_EQ(blank_page2(page.View(), page.ni), BlankVerdict::NOT_BLANK) << c.szName;
        page.ni.OutImage.RefBlankSize = c.unFileSize + 1;
        EXPECT_EQ(blank_page2(page.View(), page.ni), BlankVerdict::BLANK) << c.szName;
    }
}

// The number goes into the test for rough paper.
TEST(BlankVerdicts, APixelThatFindsTheListFullCountsAcrossAndDown)
{
    DrawnPage chequered(118, 118, Format::GRAY, 200);
    for (int y = 0; y < 118; ++y)
        for (int x = y % 2; x < 118; x += 2)
            chequered.Set(x, y, 100);
    LogScope scope(blank::LOG_METHOD, LOG_HERE);
    const blank::Job job{chequered.View(), 300, 50.0, 0, 1, scope};
    blank::Analysis analysis{job, 0, LimitsFor(job), 1, CopyOfPage(job.page)};
    analysis.tones.nPeaks = 1; // leaves a margin of 9
    // A margin of 9 on either side leaves 118 - 18 = 100 pixels each way. Of these 10000, the
    // first 3001 count once and the other 6999 twice, 16999 in total.
    EXPECT_EQ(FindInformation(analysis)->list.llCount, 3001 + 2 * (100 * 100 - 3001));
}
} // namespace
