#include "api/ExportFrame.h"

#include "base/CrashLog.h"
#include "support/DebugLog.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <vector>

namespace
{
NIDATA GrayPage(std::uint32_t unWidth, std::uint32_t unHeight)
{
    NIDATA ni = {};
    ni.InImage.ScanMode = GRAYIMAGE;
    ni.InImage.BitsPerPixel = 8;
    ni.InImage.Pixel = ni.InImage.BytesPerLine = unWidth;
    ni.InImage.Line = unHeight;
    return ni;
}

// An export as all are built: the brightest level of a gray page.
std::int32_t FindBrightest(const std::uint8_t *pSrc, const NIDATA *pNi, int *pnLevel, std::int32_t *pStatus)
{
    ExportFrame frame("FindBrightest", pStatus);
    if (frame.Probe(pSrc, pNi) && frame.HasRecord(pNi)) {
        frame.LogRecord(*pNi);
        if (frame.DumpSource("FB_XXXX_pSrc.tif", pSrc, *pNi))
            frame.Run("FindBrightest:loop", [&] {
                ReadEveryPage(pSrc, BytesUpToRegionEnd(*pNi));
                for (std::uint64_t i = 0; i < BytesUpToRegionEnd(*pNi); ++i)
                    *pnLevel = std::max<int>(*pnLevel, pSrc[i]);
            });
    }
    return frame.Out();
}
} // namespace

TEST(ExportFrame, AnswersEveryKindOfCallWithItsCodes)
{
    const std::vector<std::uint8_t> pixels(80 * 60, 99);
    const auto *pNowhere = reinterpret_cast<const std::uint8_t *>(16);
    const NIDATA ni = GrayPage(80, 60);
    const struct {
        const char *szName;
        std::uint32_t unDebug;
        const std::uint8_t *pSrc;
        const NIDATA *pNi;
        std::int32_t lResult, lStatus;
    } CASES[] = {
        {"a page", 0, pixels.data(), &ni, 0, 0},
        {"no record", 0, pNowhere, nullptr, ERR_BADVALUE, SS_BADRECORD},
        {"no memory behind the page", 0, pNowhere, &ni, ERR_EXCEPTION, SS_MODULEFAILED},
        {"the same, found by the dump", DEBUG_IMAGES | 3, pNowhere, &ni, ERR_ILLEGALINPUTBUFFER, SS_ILLEGALINPUTBUFFER},
        {"the same, found by the probe", 10, pNowhere, &ni, ERR_EXCEPTION, SS_MODULEFAILED},
    };
    for (const auto &c : CASES) {
        SCOPED_TRACE(c.szName);
        const DebugLog log(c.unDebug);
        int nLevel = 0;
        std::int32_t lStatus = 7;
        EXPECT_EQ(FindBrightest(c.pSrc, c.pNi, &nLevel, &lStatus), c.lResult);
        EXPECT_EQ(lStatus, c.lStatus);
        EXPECT_EQ(FindBrightest(c.pSrc, c.pNi, &nLevel, nullptr), c.lResult);
        EXPECT_EQ(nLevel, c.lResult == 0 ? 99 : 0);
    }
}

TEST(ExportFrame, KeepsAnEarlierErrorAndNamesTheExport)
{
    const DebugLog log(0x80000001);
    std::int32_t lStatus = 0;
    ExportFrame frame("DetectDogEar", &lStatus);
    EXPECT_FALSE(frame.Run("DetectDogEar:cdcDetectDogEar", [&] {
        frame.Refuse(ERR_NOTSUPPORT, SS_BADSCANMODE);
        ReadEveryPage(reinterpret_cast<const void *>(16), 1);
    }));
    EXPECT_EQ(frame.Out(), ERR_NOTSUPPORT);
    EXPECT_EQ(lStatus, SS_BADSCANMODE);
    EXPECT_NE(log.Text().find("Exception thrown by: DetectDogEar:cdcDetectDogEar\n"), std::string::npos);
    EXPECT_TRUE(ReadFile(CrashLogPath()).ends_with("Exception thrown by: DetectDogEar\n"));

    ExportFrame full("DetectDogEar", nullptr);
    full.Run("DetectDogEar", [] { throw std::bad_alloc(); });
    EXPECT_EQ(full.lResult, ERR_LOWMEMORY);
    EXPECT_EQ(full.lStatus, SS_LOWMEMORY);
}

TEST(ExportFrame, DumpsEachImageInItsOwnFormat)
{
    const DebugLog log(DEBUG_IMAGES | 3);
    NIDATA ni = GrayPage(80, 60);
    ni.InImage.CurPages = 12345;
    const std::vector<std::uint8_t> pixels(80 * 60, 99);
    ExportFrame frame("PatchCode", nullptr);
    frame.DumpSource("QMPCR_XXXX_pSrc.tif", pixels.data(), ni);
    ni.OutImage.ImageWidth = 30;
    ni.OutImage.ImageHeight = 20;
    frame.DumpResult("QMPCR_XXXX_pDes.tif", pixels.data(), BWIMAGE, ni);
    constexpr std::size_t HEADER = 168;
    EXPECT_EQ(std::filesystem::file_size(log.Folder() + "/QMPCR_2345_pSrc.tif"), HEADER + 80 * 60);
    EXPECT_EQ(std::filesystem::file_size(log.Folder() + "/QMPCR_2345_pDes.tif"), HEADER + 4 * 20);
}

TEST(ExportFrame, FindsTheRegionInThePage)
{
    NIDATA ni = GrayPage(100, 50);
    ni.InImage.ScanMode = COLORIMAGE_XRGB;
    ni.InImage.BitsPerPixel = 32;
    ni.InImage.x = 3;
    ni.InImage.y = 2;
    ni.InImage.BytesPerLine = 500;
    EXPECT_EQ(StrideOfRegion(ni), 500u);
    EXPECT_EQ(StartOfRegion(nullptr, ni), reinterpret_cast<std::uint8_t *>(2 * 500 + 12));
    EXPECT_EQ(BytesUpToRegionEnd(ni), 51u * 500 + 412);
    EXPECT_EQ(ChannelSequenceOf(ni), 5);
    ni.InImage.Pixel = ni.InImage.Line = 0xFFFFFFFF; // nonsense never looks small
    ni.InImage.BytesPerLine = 0xFFFFFFFF;
    EXPECT_EQ(BytesUpToRegionEnd(ni), UINT64_MAX);
}
