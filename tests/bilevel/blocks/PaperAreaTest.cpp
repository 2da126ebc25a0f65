/*
 * Tries the search for the paper, the mean and darkness of a page, and the level of the backing,
 * on drawn scans and on samples written by hand. Results come back in two places: the level
 * replaces the guess that stood in BackgroundColor of the record, while the paper's area and the
 * range bkmin to bkmax go into the ThresholdContext. Each case therefore starts with a new record
 * and a new context. The histogram search is called in a chain, each later call starting from the
 * valley found before.
 */
#include "bilevel/blocks/PaperArea.h"

#include "bilevel/blocks/BackingLevel.h"

#include "support/Pages.h"

#include <algorithm>
#include <array>
#include <gtest/gtest.h>
#include <vector>

using namespace bilevel;

namespace
{
using Bytes = std::vector<std::uint8_t>;

// 400 by 500 pixels at 200 dpi: a sample every 4.
struct DrawnScan : DrawnPage {
    explicit DrawnScan(int nBacking) : DrawnPage(400, 500, Format::GRAY, 0, 200)
    {
        ni.InImage.BackgroundColor = 255;
        Fill({0, 0, 400, 500}, nBacking);
    }
    // The right and bottom of the rectangle lie just outside it. The grain adds 1, 2 and 0 in turn
    // to groups of four rows, so neighbouring sampled rows differ and the average is about one
    // above nLevel.
    void Fill(const PaperRect &rect, int nLevel)
    {
        for (int y = rect.top; y < rect.bottom; ++y)
            std::fill(&pixels[std::size_t(y) * 400 + rect.left], &pixels[std::size_t(y) * 400 + rect.right],
                      std::uint8_t(nLevel + (y / 4 + 1) % 3)); // a little grain
    }
};

ThresholdContext MakeContext(int nSensitivity = 20)
{
    ThresholdContext context;
    context.nSensitivity = nSensitivity;
    context.nSensitivityHalf = nSensitivity / 2;
    return context;
}
} // namespace

TEST(PaperArea, FindsThePaper)
{
    constexpr PaperRect WHOLE{0, 0, 400, 500}, SHEET{80, 100, 320, 420}, CARD{160, 200, 240, 300};
    // A card as bright as its sheet vanishes, and a sheet as bright as the backing leaves a blank
    // page, for which the whole page is expected. As the grain averages 1, a backing drawn at 20
    // is expected as 21.
    constexpr struct {
        const char *szName;
        int nBacking, nSheet, nCard;
        int nLevel; // found for the backing
        PaperRect area;
    } SCANS[] = {
        {"sheet on black", 20, 220, 220, 21, SHEET},     {"sheet on gray", 100, 220, 220, 101, SHEET},
        {"sheet on white", 235, 200, 200, 236, SHEET},   {"dark card on a sheet", 20, 220, 60, 21, CARD},
        {"nothing on white", 235, 235, 235, 236, WHOLE}, {"nothing on black", 20, 20, 20, 21, WHOLE},
    };
    for (const auto &c : SCANS) {
        SCOPED_TRACE(c.szName);
        DrawnScan scan(c.nBacking);
        scan.Fill(SHEET, c.nSheet);
        scan.Fill(CARD, c.nCard);
        ThresholdContext context = MakeContext();
        Bytes samples(100 * (2 * 125 + 1));
        ASSERT_EQ(DetectPaperEdge(context, scan.pixels.data(), samples.data(), &scan.ni, 400, 500, 2, 0), 0);
        EXPECT_EQ(scan.ni.InImage.BackgroundColor, c.nLevel);
        EXPECT_NEAR(context.ImageArea.left, c.area.left, 8);
        EXPECT_NEAR(context.ImageArea.top, c.area.top, 8);
        EXPECT_NEAR(context.ImageArea.right, c.area.right, 8);
        EXPECT_NEAR(context.ImageArea.bottom, c.area.bottom, 8);
    }
}

// The first row that leaves the backing is also the last one.
TEST(PaperArea, AThinRuleIsNoPaper)
{
    DrawnScan scan(235);
    // Of the rows 200 to 202 only row 200 falls on the sampling grid of 4 pixels.
    scan.Fill({40, 200, 360, 203}, 30);
    ThresholdContext context = MakeContext();
    // Neither 0 nor 9 would pass below, so a call that leaves these values unwritten is noticed.
    std::uint8_t byMean = 0, byConvert = 9;
    ASSERT_EQ(GetMean(context, scan.pixels.data(), 400, 500, &byMean, &byConvert, &scan.ni), 0);
    EXPECT_NEAR(byMean, 235, 3);
    EXPECT_EQ(byConvert, 1);
}

// 1000 samples of 200, some of them darker.
TEST(PaperArea, MeanAndDarkness)
{
    // Ten samples at 95 bring the mean to (990 * 200 + 950) / 1000 = 198.95, which is cut to 198.
    // Eleven at 95 turn byConvert to 0, but ten at 95 or eleven at 96 do not, so the cases pin
    // down both the count and the level.
    constexpr struct {
        int nDark;
        std::uint8_t byLevel, byMean, byConvert;
    } CASES[] = {{0, 0, 200, 1}, {10, 95, 198, 1}, {11, 95, 198, 0}, {11, 96, 198, 1}};
    for (const auto &c : CASES) {
        Bytes page(100 * 40, 200);
        // Row 20 and columns 8 apart lie on the grid of 2 pixels that gives 1000 samples here, so
        // each dark pixel is sampled once.
        for (int i = 0; i < c.nDark; ++i)
            page[std::size_t(20 * 100 + 8 * i)] = c.byLevel;
        NIDATA ni{};
        ni.InImage.ScanMode = GRAYIMAGE;
        ni.InImage.BitsPerPixel = 8;
        ni.InImage.Pixel = ni.InImage.BytesPerLine = 100;
        ni.InImage.Line = 40;
        ni.InImage.XRes = 100;
        ni.InImage.BackgroundColor = 255;
        ThresholdContext context = MakeContext();
        std::uint8_t byMean = 0, byConvert = 9;
        ASSERT_EQ(GetMean(context, page.data(), 100, 40, &byMean, &byConvert, &ni), 0);
        EXPECT_EQ(byMean, c.byMean) << c.nDark;
        EXPECT_EQ(byConvert, c.byConvert) << c.nDark;
    }
}

// Two samples to a segment, its lowest and its highest level. Without margins the first four lie in the top row.
TEST(BackingLevel, IsWhatMostSegmentsShow)
{
    using Segments = std::array<std::uint8_t, 16>;
    constexpr Segments APART{100, 130, 106, 130, 112, 140, 112, 150, 60, 180, 70, 190, 80, 200, 90, 210};
    // The band from 40 to 60, which most segments share, gives its middle, 50. Where the guess is
    // kept instead, the range reaches 5 to either side: 200 gives 195 to 205. Levels of 0 and 255
    // come with a range of 0 to 0.
    constexpr struct {
        const char *szName;
        Segments segments;
        std::uint8_t byGuess, byLevel;
        int bkmin, bkmax;
    } CASES[] = {
        {"one band", {40, 60, 40, 60, 41, 58, 90, 99, 40, 60, 9, 12, 200, 220, 40, 60}, 255, 50, 40, 60},
        {"nearly black", {10, 20, 10, 20, 10, 20, 10, 20, 10, 20, 10, 20, 10, 20, 10, 20}, 255, 16, 10, 26},
        {"a black segment", {40, 60, 0, 0, 40, 60, 255, 255, 40, 60, 40, 60, 40, 60, 40, 60}, 255, 0, 0, 0},
        {"a white segment", {40, 60, 40, 60, 40, 60, 40, 60, 40, 60, 255, 255, 40, 60, 40, 60}, 20, 255, 0, 0},
        {"no segment fits", APART, 200, 200, 195, 205},
        {"no segment fits, dark", APART, 100, 0, 0, 0},
        {"far from the guess", {40, 60, 40, 60, 40, 60, 40, 60, 40, 60, 40, 60, 40, 60, 40, 60}, 90, 90, 85, 95},
        {"highest at the top, lowest at the bottom",
         {10, 60, 20, 60, 30, 60, 38, 61, 45, 80, 45, 90, 45, 100, 46, 110},
         255,
         0,
         0,
         0},
    };
    for (const auto &c : CASES) {
        SCOPED_TRACE(c.szName);
        Bytes samples(30, 77); // the third row keeps the last one apart from the first
        // The first four segments begin at columns 0, 2, 6 and 8 of the top row, the other four at
        // the same columns of the third. Columns 4 and 5 keep 77.
        for (int i = 0; i < 8; ++i)
            for (int k = 0; k < 2; ++k)
                samples[std::size_t(i / 4 * 20 + (i % 4 + i % 4 / 2) * 2 + k)] = c.segments[std::size_t(2 * i + k)];
        NIDATA ni{};
        ni.InImage.ScanMode = GRAYIMAGE;
        ni.InImage.BackgroundColor = c.byGuess;
        ThresholdContext context = MakeContext();
        DetectBackgroundColor(context, nullptr, samples.data(), &ni, 10, 3, 0);
        EXPECT_EQ(ni.InImage.BackgroundColor, c.byLevel);
        EXPECT_EQ(context.bkmin, c.bkmin);
        EXPECT_EQ(context.bkmax, c.bkmax);
    }
}

// The samples are gray all over, but the page has a few coloured pixels. All segments being alike, the first one
// counts, and the pixels looked at for it begin a fifth into the first row, whatever its padding.
TEST(BackingLevel, IsNotColoured)
{
    for (const auto &[nColoured, nPadding] : {std::pair(5, 0), {6, 0}, {6, 100}}) {
        const Bytes samples(120 * 2, 100);
        Bytes page((3 * 120 + nPadding) * 8, 100);
        // A fifth of the row is 72 bytes; 12 more lead to byte 84, where pixel 28 begins, and 1
        // more to its middle component. Raising that from 100 to 130 gives the pixel a colour.
        for (int i = 0; i < nColoured; ++i)
            page[std::size_t(3 * 120 / 5 + 24 / 2 + 3 * i + 1)] = 130;
        NIDATA ni{};
        ni.InImage.ScanMode = COLORIMAGE;
        ni.InImage.BytesPerLine = 3 * 120 + nPadding;
        ni.InImage.Pixel = 120;
        ni.InImage.Line = 8;
        ni.InImage.BackgroundColor = 255;
        ThresholdContext context = MakeContext();
        DetectBackgroundColor(context, page.data(), samples.data(), &ni, 120, 2, 0);
        EXPECT_EQ(ni.InImage.BackgroundColor, nColoured > 5 ? 0 : 100);
    }
}

TEST(HistogramPeaks, PassOverNoise)
{
    std::uint32_t hist[PEAK_HISTOGRAM]{};
    for (int i = -10; i <= 10; ++i) {
        hist[40 + i] += std::uint32_t(1000 - 90 * std::abs(i));
        hist[200 + i] += std::uint32_t(5000 - 450 * std::abs(i));
    }
    hist[205] += 100; // a bump on the way down
    std::int32_t nPeak, nValley;
    FindHistogramPeak(hist, &nPeak, &nValley, 0, 0, hist[0], 100);
    EXPECT_EQ(nPeak, 40);
    EXPECT_EQ(nValley, 51);
    // The value of nValley is taken for the arguments before the call can write to it, so the same
    // variable serves as start and as result. It is 51 here, the first empty level behind the peak
    // at 40.
    FindHistogramPeak(hist, &nPeak, &nValley, std::uint8_t(nValley), nValley + 2, hist[nValley], 100);
    EXPECT_EQ(nPeak, 200);
    EXPECT_EQ(nValley, 211);
    FindHistogramPeak(hist, &nPeak, &nValley, std::uint8_t(nValley), nValley + 2, hist[nValley], 100);
    // Nothing is left above 211, and a peak of 255 or more stands for none found.
    EXPECT_GE(nPeak, 255);
}
