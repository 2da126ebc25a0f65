#include "bilevel/lThreshold.h"

#include "base/PixelFormats.h"
#include "base/Threads.h"
#include "bilevel/PaperArea.h"
#include "bilevel/PlainThreshold.h"
#include "support/Scans.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <random>
#include <string>
#include <vector>

namespace
{
struct TestPage {
    NIDATA ni{};
    std::vector<std::uint8_t> pixels;
};

// A record as callers fill it; rows are nSpare bytes longer than their pixels.
NIDATA MakeRecord(int nWidth, int nHeight, int nResolution, int nPixelBytes = 1, int nSpare = 0)
{
    NIDATA ni{};
    ni.InImage.ScanMode = nPixelBytes == 1 ? GRAYIMAGE : nPixelBytes == 3 ? COLORIMAGE : COLORIMAGE_RGBX;
    ni.InImage.BitsPerPixel = std::uint8_t(8 * nPixelBytes);
    ni.InImage.Channels = std::uint8_t(std::min(nPixelBytes, 3));
    ni.InImage.Pixel = std::uint32_t(nWidth);
    ni.InImage.Line = std::uint32_t(nHeight);
    ni.InImage.XRes = ni.InImage.YRes = std::uint16_t(nResolution);
    ni.InImage.BytesPerLine = std::uint32_t(nWidth * nPixelBytes + nSpare);
    ni.InImage.BackgroundColor = 255;
    ni.OutImage.OutMode = BWIMAGE;
    ni.OutImage.BW.Mode = BWMODE_DYNAMIC;
    ni.OutImage.BW.Sensitivity = 20;
    return ni;
}

// What the plain version makes of the page, packed.
std::vector<std::uint8_t> PlainResult(const std::uint8_t *pSrc, NIDATA ni)
{
    const int nSensitivity = ni.OutImage.BW.Sensitivity;
    ThresholdContext context;
    context.nSensitivity = nSensitivity;
    context.nSensitivityHalf = nSensitivity / 2;
    std::uint8_t byMean, byConvert;
    EXPECT_EQ(GetMean(context, pSrc, int(ni.InImage.Pixel), int(ni.InImage.Line), &byMean, &byConvert, &ni), 0);
    PlainThreshold plain(pSrc, ni);
    plain.Reduce(byMean, false);
    plain.MarkEdges(nSensitivity);
    plain.Threshold(std::min(plain.nBlackPoint < byMean ? (byMean + plain.nBlackPoint) / 2 : byMean, 128),
                    plain.nEdgeParam);
    const int nBytes = int(ni.InImage.Pixel) / 8;
    std::vector<std::uint8_t> packed(std::size_t(nBytes) * ni.InImage.Line);
    Gray2BW(packed.data(), plain.result.data(), int(ni.InImage.Line), int(ni.InImage.Pixel), nBytes, 127,
            ni.OutImage.BW.BackgroundColor);
    return packed;
}

void ExpectSameAsPlain(const std::vector<std::uint8_t> &pixels, NIDATA ni)
{
    const std::vector<std::uint8_t> expected = PlainResult(pixels.data(), ni);
    std::vector<std::uint8_t> result(expected.size());
    std::int32_t lStatus = 0;
    ASSERT_EQ(DoScanEye(result.data(), pixels.data(), &ni, ni.InImage.Line, &lStatus, 0), 0);
    EXPECT_EQ(lStatus, 0);
    const auto differs = std::mismatch(expected.begin(), expected.end(), result.begin()).first;
    EXPECT_EQ(differs - expected.begin(), std::ptrdiff_t(expected.size()));
}
} // namespace

TEST(lThreshold, Scans)
{
    for (const char *f : {"letter-gray.pgm.gz", "punched-gray.pgm.gz", "red-print-colour.ppm.gz", "receipt-gray.pgm.gz", "card-colour.ppm.gz", "blank-gray.pgm.gz", "torn-gray.pgm.gz", "flatbed-gray.pgm.gz"}) {
        const Scan scan = ReadScan(f);
        for (int nRes : {200, 300, 600, 1200}) for (int s : {0,1, 5, 20, 60, 127, 128}) {
            SCOPED_TRACE(std::string(f) + " " + std::to_string(nRes)+" "+std::to_string(s));
            NIDATA ni = MakeRecord(scan.nWidth, scan.nHeight, nRes, scan.nBitsPerPixel / 8);
            ni.OutImage.BW.Sensitivity=s?s:20;
            ExpectSameAsPlain(scan.pixels, ni);
        }
    }
}
