#include "enhance/Magnification.h"

#include "enhance/magnification/Calibration.h"
#include "enhance/magnification/CalibrationFiles.h"
#include "support/DebugLog.h"
#include "support/Files.h"
#include "support/Pages.h"
#include "support/ScarceMemory.h"

#include <algorithm>
#include <gtest/gtest.h>

using namespace magnification;

namespace
{
class Magnification : public testing::Test
{
  protected:
    ~Magnification() override { IM_Terminate(); }

    // Every block has the same size. The standard is 100.
    void Calibrate(int nCount, int nWidth, int nHeight, const char *szUnit = FEEDER_NAMES.szFiles)
    {
        ChartBlocks chart{nCount, nCount, nCount * nCount, 100, 100, nullptr};
        ASSERT_TRUE(chart.Allocate());
        std::ranges::fill(chart.Of(BIX), 1);
        std::ranges::fill(chart.Of(BWX), nWidth);
        std::ranges::fill(chart.Of(BHY), nHeight);
        ASSERT_TRUE(WriteCalibration({folder.File(szUnit)}, 300, chart));
        ASSERT_EQ(IM_Initialize(folder.Path()), 0);
    }

    static DrawnPage Corrected(DrawnPage page, int nDpi = 300, int nUnit = MAGNIFICATION_FEEDER)
    {
        const MagnificationParameters parameters{std::uint16_t(nUnit), 0, std::uint16_t(nDpi), 0};
        Result result;
        std::int32_t lStatus = 1;
        EXPECT_EQ(ImageMagnification(page.data(), &result.pDes, &page.ni, &parameters, nullptr, &lStatus), 0);
        EXPECT_EQ(lStatus, 0);
        return DrawnPage(result.View(page.ni, page.View().format));
    }

    TestFolder folder;
};

// Twice the number of the column in red, of the row in green.
DrawnPage NumberedPage(int nWidth, int nHeight)
{
    DrawnPage page(nWidth, nHeight, Format::RGB);
    for (int y = 0; y < nHeight; ++y)
        for (int x = 0; x < nWidth; ++x)
            page.Set(x, y, {2 * x, 2 * y, 0});
    return page;
}

// The numbers of mixed lines, which are odd, and of those that follow a dropped one.
std::vector<int> Jumps(const DrawnPage &page, bool bRows, int nLine)
{
    const auto number = [&](int i) { return bRows ? page.At(nLine, i).byGreen : page.At(i, nLine).byRed; };
    std::vector<int> jumps;
    for (int i = 1; i < (bRows ? page.Height() : page.Width()); ++i)
        if (number(i) % 2 != 0 || number(i) > number(i - 1) + 2)
            jumps.push_back(number(i));
    return jumps;
}

TEST_F(Magnification, DropsAndMixesLinesAtEvenDistances)
{
    // One inner block from line 10 on.
    const std::vector<int> GROWN = {67, 113, 159}, SHRUNK = {70, 118, 166}, SHRUNK_ALONE = {70, 120, 170};
    const struct {
        int nWidth, nHeight;
        std::vector<int> columns, rows;
    } CASES[] = {
        {100, 100, {}, {}},     {97, 100, GROWN, {}},     {103, 100, SHRUNK, {}},     {100, 103, {}, SHRUNK_ALONE},
        {97, 97, GROWN, GROWN}, {97, 103, GROWN, SHRUNK}, {103, 103, SHRUNK, SHRUNK},
    };
    for (const auto &c : CASES) {
        SCOPED_TRACE(testing::Message() << c.nWidth << " x " << c.nHeight);
        Calibrate(5, c.nWidth, c.nHeight);
        const DrawnPage result = Corrected(NumberedPage(c.nWidth + 20, c.nHeight + 20).Padded(2));
        ASSERT_EQ(result.Width(), 120);
        ASSERT_EQ(result.Height(), 120);
        EXPECT_EQ(Jumps(result, false, 34), c.columns);
        EXPECT_EQ(Jumps(result, true, 34), c.rows);
    }
}

TEST_F(Magnification, SizeOfTheResult)
{
    constexpr struct {
        const char *szName;
        int nCount, nBlock, nWidth, nResult, nDpi = 300, nUnit = MAGNIFICATION_FEEDER;
    } CASES[] = {
        {"odd count", 5, 98, 1000, 1018},
        {"an even count has one block a pixel wider", 4, 100, 1000, 999},
        {"and that one as far off as can be", 4, 198, 500, 303},
        {"smaller than a block", 5, 98, 60, 60},
        {"blocks so small that lines run out", 5, 20, 61, 141},
        {"too wide for the feeder", 5, 98, 3620, 3620},
        {"between the resolutions", 5, 98, 1000, 1000, 250},
        {"other unit", 5, 98, 1000, 1000, 300, MAGNIFICATION_FLATBED},
        {"no unit", 5, 98, 1000, 1000, 300, 3},
        {"blocks of no size", 5, 0, 1000, 1000},
        {"blocks twice the size", 5, 199, 1000, 1000},
        {"a single block", 1, 98, 1000, 1000},
    };
    for (const auto &c : CASES) {
        Calibrate(c.nCount, c.nBlock, 100);
        EXPECT_EQ(Corrected(DrawnPage(c.nWidth, 3), c.nDpi, c.nUnit).Width(), c.nResult) << c.szName;
    }
    Calibrate(5, 98, 100, FLATBED_NAMES.szFiles);
    EXPECT_EQ(Corrected(DrawnPage(2558, 3), 300, MAGNIFICATION_FLATBED).Width(), 2608);
    EXPECT_EQ(Corrected(DrawnPage(2559, 3), 300, MAGNIFICATION_FLATBED).Width(), 2559);
}

TEST_F(Magnification, LoadingWithoutMemoryLeavesNothing)
{
    Calibrate(5, 98, 100);
    Calibrate(5, 98, 100, FLATBED_NAMES.szFiles);
    const int nLive = ScarceMemory::Live();
    for (int nBlocks = 0; nBlocks < 6; ++nBlocks) {
        const ScarceMemory scarce(nBlocks);
        EXPECT_EQ(IM_Initialize(folder.Path()), ERR_LOWMEMORY);
        EXPECT_EQ(FindCalibration(MAGNIFICATION_FEEDER, 300), nullptr);
        EXPECT_EQ(ScarceMemory::Live(), nLive);
    }
}

TEST_F(Magnification, ACorrectionWithoutMemorySaysSoInTheLog)
{
    Calibrate(5, 103, 97);
    const DrawnPage page(300, 300);
    for (int nBlocks = 0;; ++nBlocks) {
        const DebugLog log(1);
        const ScarceMemory scarce(nBlocks);
        const bool bMade = bool(IM_ImageMagnification(page.View(), {MAGNIFICATION_FEEDER, 0, 300, 0}));
        for (const char *szLine : {"] image magnification allocate error\n",
                                   "] IMRevisionImageAccordingToCenter failed\n", "] image revision failed\n"})
            EXPECT_EQ(log.Text().find(szLine) == std::string::npos, bMade) << nBlocks << szLine;
        if (bMade)
            break;
    }
}

TEST_F(Magnification, BlocksAreReadInTheOrderOfTheFile)
{
    WriteFile(folder.File("C.ini"), "[IMP150]\nVariationDataCnt150=2\n");
    WriteFile(folder.File("C150.ini"),
              "[BIX150G]\n1=5\n0= -3\n2=9\n[HVD150G]\n0=x\n1=4\n[BIY150G]\n0=7\n\n[BHY150G]\n0=8");
    ChartBlocks chart;
    ASSERT_EQ(IM_ReadBlockArrays({folder.File("C")}, 150, chart), 0);
    EXPECT_EQ(std::vector(chart.values.get(), chart.values.get() + 12),
              (std::vector{5, -3, 0, 0, 0, 4, 0, 0, 0, 0, 8, 0}));
}

DrawnPage Chart(int nWidth, int nHeight, int xFirst, int yFirst, int nAcross, int nDown)
{
    DrawnPage chart(nWidth, nHeight, Format::GRAY, 240);
    for (int x = xFirst; x < nWidth; x += nAcross)
        chart.Fill(x, 0, 2, nHeight, 20);
    for (int y = yFirst; y < nHeight; y += nDown)
        chart.Fill(0, y, nWidth, 2, 20);
    return chart;
}

TEST_F(Magnification, AMeasuredChartComesOutSquare)
{
    const DrawnPage chart = Chart(870, 890, 90, 100, 139, 144);
    WriteFile(folder.File("NuvarIMPD.ini"), "[imp150]\nXpositionCnt150=1\n[IMP600]\nOther=1");
    ASSERT_EQ(Proofread_Main(chart.Padded(1).View(), 150, 1, folder.Path()), 0);
    EXPECT_EQ(
        ReadFile(folder.File("NuvarIMPD.ini")),
        "[IMP150]\r\nNewTotalPixelCnt150=974169\r\nXpositionCnt150=7\r\nYpositionCnt150=7\r\n"
        "StdBlockChartWidth150=141\r\nStdBlockChartHeight150=141\r\nVariationDataCnt150=49\r\n[IMP600]\nOther=1\r\n");
    const std::string blocks = ReadFile(folder.File("NuvarIMPD150.ini"));
    EXPECT_NE(blocks.find("[BWX150G]\r\n0=90\r\n1=139\r\n"), std::string::npos) << blocks;
    EXPECT_NE(blocks.find("[VVD150G]\r\n0=-41\r\n"), std::string::npos);

    ASSERT_EQ(IM_Initialize(folder.Path()), 0);
    const DrawnPage result = Corrected(chart, 150);
    EXPECT_EQ(result.Width(), 870 + 5 * 2);
    EXPECT_EQ(result.Height(), 890 - 5 * 3);
}

TEST_F(Magnification, AGridMayBeginOnTheEdgeOfTheScan)
{
    DrawnPage chart(600, 600);
    for (int i = 0; i < 600; i += 150)
        chart.Fill(i, 0, 2, 600, 0).Fill(0, i, 600, 2, 0);
    ASSERT_EQ(Proofread_Main(chart.View(), 150, 1, folder.Path()), 0);
    const std::string blocks = ReadFile(folder.File("NuvarIMPD150.ini"));
    EXPECT_NE(blocks.find("[BWX150G]\r\n0=0\r\n1=150\r\n"), std::string::npos) << blocks;
    EXPECT_NE(blocks.find("[BHY150G]\r\n0=0\r\n1=150\r\n"), std::string::npos) << blocks;
}

TEST_F(Magnification, AFailedProofreadWritesNothing)
{
    const DrawnPage chart = Chart(870, 890, 90, 100, 139, 144);
    EXPECT_EQ(Proofread_Main(chart.View(), 150, 3, folder.Path()), ERR_NOTSUPPORT);
    EXPECT_EQ(Proofread_Main(chart.View(), 250, 1, folder.Path()), ERR_LOWMEMORY);
    EXPECT_EQ(Proofread_Main(chart.View(), 150, 1, folder.File("missing")), ERR_ENGINE);
    for (const DrawnPage &none :
         {DrawnPage(870, 890), DrawnPage(870, 890).Fill(90, 0, 2, 890, 0).Fill(0, 100, 870, 2, 0),
          Chart(95, 150, 90, 100, 139, 144), DrawnPage(1, 1)})
        EXPECT_EQ(Proofread_Main(none.View(), 150, 1, folder.Path()), ERR_ENGINE);
    EXPECT_TRUE(std::filesystem::is_empty(folder.Path()));
}

TEST_F(Magnification, ExportsRefuse)
{
    DrawnPage gray(8, 8), colour(8, 8, Format::RGB);
    const MagnificationParameters parameters{MAGNIFICATION_FEEDER, 0, 300, 0};
    const ProofreadParameters proofread{{}, 3, {}, 300};
    Result result;
    std::int32_t lStatus = 0;
    EXPECT_EQ(ImageMagnification(gray.data(), &result.pDes, &gray.ni, &parameters, nullptr, nullptr), ERR_BADVALUE);
    EXPECT_EQ(ImageMagnificationProofread(colour.data(), &colour.ni, &proofread, nullptr, &lStatus), ERR_NOTSUPPORT);
    EXPECT_EQ(lStatus, SS_BITSUNSUPPORTED);
    EXPECT_EQ(ImageMagnificationProofread(gray.data(), &gray.ni, &proofread, nullptr, &lStatus), ERR_NOTSUPPORT);
    EXPECT_EQ(lStatus, SS_MODULEFAILED);
    gray.ni.InImage.ScanMode = COLORIMAGE;
    EXPECT_EQ(ImageMagnification(gray.data(), &result.pDes, &gray.ni, &parameters, nullptr, &lStatus), ERR_NOTSUPPORT);
    EXPECT_EQ(result.pDes, nullptr);
}
} // namespace
