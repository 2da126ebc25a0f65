/*
 * Checks two searches for faulty scanner columns, cdcDetectBGCalibrationLine and
 * cdcGetBadPixels_8u, on drawn pages. Both read the page through a row table and write into a
 * column map that starts with each column read from itself, so a test looks just at the columns
 * that Bad() finds changed. The calibration search also fills a row table and a column table,
 * which tell where and how strongly the streak is corrected on the sheet.
 */
#include "crop/samples/ColumnFaults.h"
#include "support/Pages.h"

#include <gtest/gtest.h>
#include <map>
#include <numeric>

using namespace crop;

namespace
{

constexpr int WIDTH = 800, HEIGHT = 1200;
constexpr Resolution DPI = {300, 300};

using Replacements = std::map<int, int>;

struct Columns {
    // One spare entry lies on either side, since the map starts at element 1: indices -1 and WIDTH
    // stay inside the vectors.
    std::vector<std::uint8_t> flags = std::vector<std::uint8_t>(WIDTH + 2);
    std::vector<std::uint16_t> positions = std::vector<std::uint16_t>(WIDTH + 2, WIDTH - 1);
    // Holds pointers into the two vectors above, so it must be declared after them, and a copied
    // Columns would still point into its source.
    CDCColumnMap map = {flags.data() + 1, positions.data() + 1, WIDTH, 1};

    Columns()
    {
        std::fill_n(map.pbyPOI, WIDTH, 255);
        std::iota(map.pPOIPos, map.pPOIPos + WIDTH, 0);
    }
    Replacements Bad() const
    {
        Replacements bad;
        for (int x = 0; x < WIDTH; ++x)
            if (!map.pbyPOI[x] || map.pPOIPos[x] != x)
                bad[x] = map.pPOIPos[x];
        return bad;
    }
};

// A sheet of even gray on black, from row 100 on, and a streak from column 395 to 404.
struct StreakedPage {
    DrawnPage page;
    Columns columns;
    std::vector<std::uint8_t> rowTable = std::vector<std::uint8_t>(HEIGHT),
                              columnTable = std::vector<std::uint8_t>(WIDTH);

    // The order of the fills matters: the sheet covers the streak, which is then drawn again as a
    // slight gain. Above and below the sheet it stays at 80.
    StreakedPage(int nSheetRows, int nGain, Format format = Format::GRAY) : page(WIDTH, HEIGHT, format, 15)
    {
        page.Fill(395, 0, 10, HEIGHT, 80)
            .Fill(0, 100, WIDTH, nSheetRows, 150)
            .Fill(395, 100, 10, nSheetRows, 150 + nGain);
    }
    bool Detect()
    {
        const CalibrationSearch search = {DPI, 15, 18, {}, {rowTable.data(), columnTable.data(), HEIGHT}};
        return cdcDetectBGCalibrationLine(MakeRowTable(page.View()), search, columns.map);
    }
};

TEST(CalibrationLine, IsSteeredRoundAndItsCorrectionFadesOutwards)
{
    StreakedPage scan(1000, 25, Format::RGB);
    ASSERT_TRUE(scan.Detect());
    Replacements expected;
    // The streak of 395 to 404 is widened by three columns on both sides. Its left half is read
    // from 391, its right half from 408.
    for (int x = 392; x <= 407; ++x)
        expected[x] = x < 400 ? 391 : 408;
    EXPECT_EQ(scan.columns.Bad(), expected);
    // A higher value means a weaker correction, so 3 to 7 fades away from the middle; 0 means
    // none.
    EXPECT_EQ(std::vector(&scan.columnTable[400], &scan.columnTable[415]),
              (std::vector<std::uint8_t>{3, 3, 4, 4, 4, 5, 5, 5, 6, 6, 6, 7, 7, 7, 0}));
    EXPECT_EQ(scan.rowTable, std::vector<std::uint8_t>(HEIGHT, 0x80));
}

TEST(CalibrationLine, IsCorrectedLessAndOnlyThereWhereHalfThePageIsEven)
{
    StreakedPage scan(600, 25);
    ASSERT_TRUE(scan.Detect());
    EXPECT_EQ(scan.columnTable[400], 4);
    // The sheet covers rows 100 to 699. The correction reaches four rows further at both ends, 96
    // to 703, and 0x81 marks its first and last row.
    EXPECT_EQ(std::vector(&scan.rowTable[95], &scan.rowTable[99]), (std::vector<std::uint8_t>{0, 0x81, 0x80, 0x80}));
    EXPECT_EQ(std::vector(&scan.rowTable[702], &scan.rowTable[705]), (std::vector<std::uint8_t>{0x80, 0x81, 0}));
}

TEST(CalibrationLine, StrengthGoesByWhatTheDocumentShows)
{
    constexpr struct {
        int nSheetRows, nGain, nShift;
    } SHEETS[] = {{1000, 7, 0}, {1000, 8, 5}, {1000, 12, 4}, {480, 25, 0}};
    for (const auto &c : SHEETS) {
        StreakedPage scan(c.nSheetRows, c.nGain);
        EXPECT_TRUE(scan.Detect());
        EXPECT_EQ(scan.columnTable[400], c.nShift) << c.nGain;
    }
}

TEST(CalibrationLine, IsSoughtAtTheBottomTooAndMustBeNarrow)
{
    StreakedPage covered(1000, 0), wide(1000, 0);
    // Hides the streak's upper end, so that it shows on bare backing just in rows 1100 to 1199.
    covered.page.Fill(0, 0, WIDTH, 100, 150);
    EXPECT_TRUE(covered.Detect());
    wide.page.Fill(395, 0, 72, HEIGHT, 80);
    EXPECT_FALSE(wide.Detect());
    EXPECT_TRUE(wide.columns.Bad().empty());
}

std::pair<int, Replacements> BadPixelsOf(const DrawnPage &page, BadPixelSearch search = {})
{
    // Overwrites what the caller passed, so the empty resolution in the tests' searches has no
    // effect.
    search.resolution = DPI;
    search.nDiffThr = 12;
    Columns columns;
    const int nGroups = cdcGetBadPixels_8u(MakeRowTable(page.View()), search, columns.map);
    return {nGroups, columns.Bad()};
}

TEST(BadPixels, AreReadFromTheNearestSoundColumn)
{
    for (const Format format : {Format::GRAY, Format::XRGB}) {
        DrawnPage page = DrawnPage(WIDTH, HEIGHT, format, 20).Fill(50, 100, 700, 1000, 230).AddNoise(3);
        EXPECT_EQ(BadPixelsOf(page), std::pair(0, Replacements()));
        page.Fill(5, 0, 1, HEIGHT, 120).Fill(100, 0, 3, HEIGHT, 120).Fill(400, 0, 1, HEIGHT, Colour(20, 180, 20));
        // Of two equally near sound columns the right one wins: 101 lies two away from both 99 and
        // 103 and takes 103. The count is 2 although three separate places are mapped.
        EXPECT_EQ(BadPixelsOf(page), std::pair(2, Replacements{{5, 6}, {100, 99}, {101, 103}, {102, 103}, {400, 401}}));
        EXPECT_EQ(BadPixelsOf(page, {.resolution = {}, .nSideRange = 18}).second.count(5), 0u);
    }
}

TEST(BadPixels, TakeAlongTheNeighboursThatStandOut)
{
    DrawnPage page(WIDTH, HEIGHT, Format::RGB, 20);
    page.Fill(398, 100, 5, 1000, 200).Fill(400, 0, 1, HEIGHT, 120);
    // 399 and 401 are as bright as 398 and 402, yet are replaced along with 400 because they
    // adjoin it.
    EXPECT_EQ(BadPixelsOf(page), std::pair(1, Replacements{{399, 398}, {400, 402}, {401, 402}}));
}

TEST(BadPixels, OneThatWorksNowAndThenNeedsAHigherBar)
{
    DrawnPage page(WIDTH, HEIGHT, Format::RGB, 20);
    page.Fill(400, 0, 1, HEIGHT, 120).Fill(400, 500, 1, 80, 200);
    EXPECT_EQ(BadPixelsOf(page).first, 0);
    EXPECT_EQ(BadPixelsOf(page, {.resolution = {}, .bAdaptive = true}).first, 1);
    // 0x08 sets bit 3 alone, while 0xE7 leaves bits 3 and 4 clear. The bright rows 500 to 579 lie
    // in the fourth eighth of the page, rows 450 to 599.
    EXPECT_EQ(BadPixelsOf(page, {.resolution = {}, .byRaisedRegions = 0x08}).first, 1);
    EXPECT_EQ(BadPixelsOf(page, {.resolution = {}, .byRaisedRegions = 0xE7}).first, 0);
}

TEST(BadPixels, AShortPageIsNotAllBadInAdaptiveMode)
{
    EXPECT_EQ(BadPixelsOf(DrawnPage(WIDTH, 240), {.resolution = {}, .bAdaptive = true}), std::pair(0, Replacements()));
}

} // namespace
