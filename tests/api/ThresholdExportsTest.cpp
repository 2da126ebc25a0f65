/*
 * Calls lThreshold with gray and colour pages and checks the packed black and white rows, the two
 * compressed forms, the error codes and the log. Describe builds the record and Compress runs one
 * call, which may fill the caller's buffer or put a block of the library in its place. Several
 * tests fill the destination with 0x55 beforehand, so that a stray write can be counted. Others
 * set source or destination at the edge of accessible memory to show that a fault ends as an error
 * code.
 */
#include "base/CrashLog.h"
#include "Quillmarch.h"
#include "support/DebugLog.h"
#include "support/DecodeTiff.h"
#include "support/Files.h"
#include "support/Scans.h"
#include "support/ShortBuffer.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <vector>

namespace
{
using Bytes = std::vector<std::uint8_t>;

// Only the record of the drawn page is kept. Rows of the result are rounded up to whole bytes, so
// 100 pixels need (100 + 7) / 8 = 13.
NIDATA Describe(std::uint32_t unWidth, std::uint32_t unHeight, std::uint8_t byBits, std::uint8_t byMode)
{
    NIDATA ni = DrawnPage(int(unWidth), int(unHeight), byBits == 8 ? Format::GRAY : Format::RGB, 0, 200).ni;
    ni.OutImage.OutMode = BWIMAGE;
    ni.OutImage.BW.Mode = byMode;
    ni.OutImage.BW.BytesPerLine = std::uint16_t((unWidth + 7) / 8);
    ni.OutImage.BW.Sensitivity = 20;
    return ni;
}

// Compresses a page into a block of the library.
Bytes Compress(const DrawnPage &scan, NIDATA ni, std::uint8_t byCompression)
{
    Bytes page(std::size_t(ni.OutImage.BW.BytesPerLine) * ni.InImage.Line);
    std::uint8_t *pResult = page.data();
    // Starts at a value other than success, so a 0 afterwards proves that the call wrote it.
    std::int32_t lStatus = 1;
    ni.OutImage.BW.Compression = byCompression;
    EXPECT_EQ(lThreshold(scan.pixels.data(), &pResult, &ni, nullptr, &lStatus), 0);
    EXPECT_EQ(lStatus, 0);
    // An unchanged pointer means that the rows went into the caller's buffer.
    if (pResult == page.data())
        return page;
    const NIBWOUTPUT &bw = ni.OutImage.BW;
    // The length of a compressed block is spread over three bytes of the record: 0, 1 and 2 would
    // mean 0 << 16 | 1 << 8 | 2 = 258 bytes. The data is copied out before the block is freed.
    const Bytes result(pResult, pResult + (bw.G4SizeHighByte << 16 | bw.G4SizeMedianByte << 8 | bw.G4SizeLowByte));
    FreeMemory(pResult);
    return result;
}
} // namespace

TEST(ThresholdExport, GivesTheSamePageInEveryFormat)
{
    for (const char *szScan : {"letter-gray", "form-colour", "white-backing-gray"})
        for (std::uint8_t byMode : {BWMODE_DYNAMIC, BWMODE_DYNAMIC2}) {
            SCOPED_TRACE(testing::Message() << szScan << ", mode " << int(byMode));
            const DrawnPage scan = ScanNamed(szScan);
            const NIDATA ni =
                Describe(scan.ni.InImage.Pixel, scan.ni.InImage.Line, scan.ni.InImage.BitsPerPixel, byMode);
            const Bytes rows = Compress(scan, ni, BWCOMPRESSION_NONE), tiff = Compress(scan, ni, BWCOMPRESSION_G4TIFF);
            const DecodedPage decoded = DecodeTiff(tiff);
            // The compressed page is as wide as its padded rows: a scan of 100 pixels would decode
            // to 13 * 8 = 104.
            EXPECT_EQ(decoded.unWidth, 8u * ni.OutImage.BW.BytesPerLine);
            EXPECT_EQ(decoded.rows, rows);
            // The TIFF form is the raw G4 data behind 168 bytes of header, so the two must agree
            // from there on.
            EXPECT_EQ(Compress(scan, ni, BWCOMPRESSION_G4RAW), Bytes(tiff.begin() + 168, tiff.end()));
            EXPECT_LT(tiff.size(), rows.size() / 5);
        }
}

TEST(ThresholdExport, AnswersWrongCallsWithTheirCodes)
{
    const Bytes pixels(100 * 80, 200);
    Bytes page(13 * 80, 0x55);
    std::uint8_t *const pPage = page.data(), *const pNone = nullptr;
    // Starts from a valid record and changes one thing, so each case fails for its own reason
    // alone.
    const auto with = [](auto change) {
        NIDATA ni = Describe(100, 80, 8, BWMODE_DYNAMIC);
        change(ni);
        return ni;
    };
    const NIDATA good = with([](NIDATA &) {});
    const struct {
        const char *szName;
        const std::uint8_t *pSrc;
        std::uint8_t *pDes;
        bool bRecord;
        NIDATA ni;
        std::int32_t lResult, lStatus;
    } CASES[] = {
        {"no source", nullptr, pPage, true, good, ERR_ILLEGALINPUTBUFFER, SS_ILLEGALINPUTBUFFER},
        {"no record", pixels.data(), pPage, false, good, ERR_BADVALUE, SS_BADRECORD},
        {"no page for the result", pixels.data(), pNone, true, good, ERR_ILLEGALINPUTBUFFER, SS_ILLEGALINPUTBUFFER},
        {"black and white already", pixels.data(), pPage, true, with([](NIDATA &ni) { ni.InImage.ScanMode = BWIMAGE; }),
         ERR_BADVALUE, SS_BADSCANMODE},
        {"unknown mode", pixels.data(), pPage, true, with([](NIDATA &ni) { ni.InImage.ScanMode = 32; }), ERR_BADVALUE,
         SS_BITSUNSUPPORTED},
        {"four channels", pixels.data(), pPage, true, with([](NIDATA &ni) { ni.InImage.Channels = 4; }), ERR_NOTSUPPORT,
         SS_BITSUNSUPPORTED},
        {"more lines than there are", pixels.data(), pPage, true,
         with([](NIDATA &ni) { ni.InImage.Line = 0xFFFFFFFF; }), ERR_EXCEPTION, SS_MODULEFAILED},
    };
    // Each case runs twice, with and without a place for the status. Both times the result code
    // must be the same, and neither the destination pointer nor the page may have changed, even
    // where the call ended in an exception.
    for (const auto &c : CASES) {
        SCOPED_TRACE(c.szName);
        NIDATA ni = c.ni;
        std::uint8_t *pResult = c.pDes;
        std::int32_t lStatus = 1;
        EXPECT_EQ(lThreshold(c.pSrc, &pResult, c.bRecord ? &ni : nullptr, nullptr, &lStatus), c.lResult);
        EXPECT_EQ(lStatus, c.lStatus);
        EXPECT_EQ(pResult, c.pDes);
        EXPECT_EQ(lThreshold(c.pSrc, &pResult, c.bRecord ? &ni : nullptr, nullptr, nullptr), c.lResult);
        EXPECT_EQ(std::count(page.begin(), page.end(), 0x55), std::ptrdiff_t(page.size()));
    }
    EXPECT_EQ(lThreshold(pixels.data(), nullptr, const_cast<NIDATA *>(&good), nullptr, nullptr),
              ERR_ILLEGALINPUTBUFFER);
}

TEST(ThresholdExport, SurvivesShortAndReadOnlyBuffers)
{
    std::remove(CrashLogPath());    // it may be full
    const ShortBuffer buffer(true); // 64 lines of 64 pixels can be written, as many again only be read
    Bytes page(8 * 1000);
    // 128 lines of 64 bytes are exactly what can be read. The line added below is the first one
    // beyond that.
    NIDATA ni = Describe(64, 128, 8, BWMODE_DYNAMIC);
    std::uint8_t *pResult = page.data();
    EXPECT_EQ(lThreshold(buffer.get(), &pResult, &ni, nullptr, nullptr), 0);
    ni.InImage.Line = 129;
    EXPECT_EQ(lThreshold(buffer.get(), &pResult, &ni, nullptr, nullptr), ERR_EXCEPTION);
    EXPECT_TRUE(ReadFile(CrashLogPath()).ends_with("Exception thrown by: lThreshold\n"));

    // Long enough for 513 lines, so the fault in the loop can come from the destination alone.
    const Bytes pixels(64 * 513, 200);
    for (const std::uint32_t unLines : {512u, 513u}) { // 8 bytes each
        ni = Describe(64, unLines, 8, BWMODE_DYNAMIC);
        pResult = buffer.get();
        EXPECT_EQ(lThreshold(pixels.data(), &pResult, &ni, nullptr, nullptr), unLines == 512 ? 0 : ERR_EXCEPTION);
    }
}

TEST(ThresholdExport, RefusesLongerLinesInThePlaceOfItsSource)
{
    // Source rows have 64 bytes. Output rows of 65 would overtake the source while it is still
    // being read, so the call has to refuse them.
    for (const int nBytesPerLine : {64, 65}) {
        Bytes page(64 * 65, 0x55);
        NIDATA ni = Describe(64, 64, 8, BWMODE_DYNAMIC);
        ni.OutImage.BW.BytesPerLine = std::uint16_t(nBytesPerLine);
        std::uint8_t *pResult = page.data();
        EXPECT_EQ(Call(lThreshold, page.data(), &pResult, &ni), nBytesPerLine == 64 ? SUCCESS : BAD_DATA);
        // The buffer has 64 * 65 = 4160 bytes and a page of 64-byte rows uses 4096, which leaves
        // the last 64 untouched in both rounds.
        EXPECT_EQ(std::count(page.end() - 64, page.end(), 0x55), 64);
    }
}

TEST(ThresholdExport, CompressesOnlyWhatItHasPacked)
{
    const Bytes pixels(100 * 80, 200);
    Bytes page(13 * 80, 0x55);
    NIDATA ni = Describe(100, 80, 8, BWMODE_DYNAMIC);
    // With gray as the output mode nothing is packed. The request for compression then has no
    // effect, yet the call succeeds.
    ni.OutImage.OutMode = GRAYIMAGE;
    ni.OutImage.BW.Compression = BWCOMPRESSION_G4TIFF;
    std::uint8_t *pResult = page.data();
    EXPECT_EQ(lThreshold(pixels.data(), &pResult, &ni, nullptr, nullptr), 0);
    EXPECT_EQ(pResult, page.data());
    EXPECT_EQ(+ni.OutImage.ImageWidth, 100u); // + takes the value: the record has no alignment
    EXPECT_EQ(std::count(page.begin(), page.end(), 0x55), std::ptrdiff_t(page.size()));
}

TEST(ThresholdExport, MakesRoomForASharpPageThatTheSecondMethodPacksUnasked)
{
    const DrawnPage page = DrawnPage(400, 300, Format::GRAY, 255, 200).Print(20, 20, 360, 260, 0);
    NIDATA ni = Describe(400, 300, 8, BWMODE_DYNAMIC2);
    // The page that the second method gives when black and white is asked for, as the pattern for
    // the call below.
    const Bytes asked = Compress(page, ni, BWCOMPRESSION_NONE);
    ni.OutImage.OutMode = GRAYIMAGE;
    Result result;
    // 16 bytes are far too few for 300 rows of 50, so the library must replace or enlarge the
    // block.
    result.pDes = static_cast<std::uint8_t *>(AllocateMemory(nullptr, 16, 0));
    ASSERT_EQ(Call(lThreshold, page.data(), &result.pDes, &ni), SUCCESS);
    // An ASSERT, because the next line reads that many bytes from the block.
    ASSERT_GE(SizeOfBlock(result.pDes, false), asked.size());
    EXPECT_EQ(Bytes(result.pDes, result.pDes + asked.size()), asked);
}

TEST(ThresholdExport, WritesTheLinesThatSupportSearchesFor)
{
    const DebugLog log(1);
    const DrawnPage scan = ScanOf(DrawnPage(200, 200, Format::GRAY, 220).Print(20, 20, 160, 160));
    // Both methods have to run, since the lines searched for come from both.
    for (std::uint8_t byMode : {BWMODE_DYNAMIC, BWMODE_DYNAMIC2})
        Compress(scan, Describe(scan.ni.InImage.Pixel, scan.ni.InImage.Line, 8, byMode), BWCOMPRESSION_NONE);
    for (const char *szLine :
         {"] GetMean in\n", "] DetectPaperEdge out: 0\n", "] ImageArea.bottom=", "] Convert200dpiGamma out\n",
          "] DoScanEye out: 0, status: 0\n\n", "] DoScanEye2 out: Success\n"})
        EXPECT_NE(log.Text().find(szLine), std::string::npos) << szLine;
}
