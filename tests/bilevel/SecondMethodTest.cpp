/*
 * Compares DoScanEye2 with a reference implementation on random pages. Draw paints a page from a
 * DrawnScan and fills in the NIDATA that describes it, and Reference picks the parameters for its
 * resolution and runs the reference. The test then compares the output bit by bit with the
 * reference's gray levels held against its threshold. The seeds are fixed, so a page number in a
 * message always means the same page.
 */
#include "bilevel/SecondMethod.h"

#include "base/Threads.h"
#include "bilevel/SecondMethodReference.h"
#include "support/Scans.h"

#include <cmath>
#include <cstdio>
#include <gtest/gtest.h>
#include <random>

namespace
{
using Bytes = std::vector<std::uint8_t>;

// A scanned page: paper on a backing, with lines of something like text, a shadow, a picture and noise.
struct DrawnScan {
    int nWidth = 400, nHeight = 500;
    int nResolution = 200;
    int nBacking = 20, nPaper = 220, nInk = 40;
    int nNoise = 4;
    int nPixelBytes = 1;
    int nPadding = 0; // bytes after each row
    int nSpecks = 0;  // of 1000 pixels
    unsigned unSeed = 1;
};

struct Scanned {
    Bytes pixels;
    NIDATA ni{};
};

// Later steps paint over earlier ones: paper or backing, text, picture, specks, and noise last.
// Each random draw moves the sequence on, so one more or one less changes all that follows in the
// page. Padding bytes stay zero.
Scanned Draw(const DrawnScan &scan)
{
    std::mt19937 random(scan.unSeed);
    const auto upTo = [&](int n) { return int(random() % unsigned(n + 1)); };
    const int nStride = scan.nWidth * scan.nPixelBytes + scan.nPadding;
    Scanned result{Bytes(std::size_t(nStride) * scan.nHeight), {}};
    // A negative backing means that the paper fills the scan without a border.
    const int nEdge = scan.nBacking < 0 ? 0 : scan.nWidth / 12 + upTo(5);
    for (int y = 0; y < scan.nHeight; ++y)
        for (int x = 0; x < scan.nWidth; ++x) {
            // The page leans to the right by one pixel every 60 rows.
            const int nSkew = y / 60;
            const bool bPaper = x >= nEdge + nSkew && x < scan.nWidth - nEdge + nSkew && y >= nEdge && y < scan.nHeight - nEdge;
            int nLevel = bPaper ? scan.nPaper - 20 * x / scan.nWidth : scan.nBacking;
            const int nLine = (y + nSkew) % 24, nLetter = (x * 7 + (y / 24) * 13) % 31;
            // Text takes 11 rows out of every 24 and skips each fourth line. Its ink gets 20
            // lighter every 50 columns, over four tones, so that a single threshold does not fit
            // all of it.
            if (bPaper && nLine > 8 && nLine < 20 && nLetter < 12 && (nLetter % 5 < 2 || nLine % 6 < 2) &&
                x > scan.nWidth / 6 && x < scan.nWidth * 5 / 6 && (y / 24) % 4 != 3)
                nLevel = scan.nInk + (x / 50 % 4) * 20;
            if (bPaper && y > scan.nHeight * 2 / 3 && x > scan.nWidth / 2 && x < scan.nWidth * 3 / 4)
                nLevel = 128 + int(90 * std::sin(x * 0.05) * std::cos(y * 0.07));
            if (scan.nSpecks > 0 && upTo(999) < scan.nSpecks)
                nLevel = upTo(255);
            nLevel = std::clamp(nLevel + upTo(2 * scan.nNoise) - scan.nNoise, 0, 255);
            std::uint8_t *pPixel = &result.pixels[std::size_t(y) * nStride + std::size_t(x * scan.nPixelBytes)];
            // In every third band of 24 rows the later channels are darker by 20 each, which gives
            // color; elsewhere they are equal.
            for (int i = 0; i < scan.nPixelBytes; ++i)
                pPixel[i] = std::uint8_t(std::clamp(nLevel - i * (y / 24 % 3 == 0 ? 20 : 0), 0, 255));
        }
    NIINIMAGE &in = result.ni.InImage;
    in.ScanMode = scan.nPixelBytes == 1 ? GRAYIMAGE : scan.nPixelBytes == 3 ? COLORIMAGE : COLORIMAGE_XRGB;
    in.BitsPerPixel = std::uint8_t(8 * scan.nPixelBytes);
    in.Channels = std::uint8_t(scan.nPixelBytes);
    in.Pixel = std::uint32_t(scan.nWidth);
    in.Line = std::uint32_t(scan.nHeight);
    in.BytesPerLine = std::uint32_t(nStride);
    in.XRes = in.YRes = std::uint16_t(scan.nResolution);
    in.BackgroundColor = 255;
    result.ni.OutImage.OutMode = BWIMAGE;
    result.ni.OutImage.BW.Mode = BWMODE_DYNAMIC2;
    result.ni.OutImage.BW.Sensitivity = 20;
    return result;
}

// Sorted by nFrom, as Reference takes the last entry that does not lie above the resolution: 300
// dpi gives k = 3 and m = 8.
constexpr struct {
    int nFrom, k, m;
} CLASSES[] = {{0, 1, 4}, {200, 2, 6}, {250, 3, 8}, {350, 3, 9}, {450, 4, 10}, {750, 6, 10}};

reference::Result Reference(const Scanned &scanned)
{
    const auto *pClass = CLASSES;
    // The test for the end comes first, so pClass[1] is not read behind the last entry.
    while (pClass + 1 < std::end(CLASSES) && scanned.ni.InImage.XRes >= pClass[1].nFrom)
        ++pClass;
    return reference::Threshold(scanned.pixels.data(), scanned.ni, pClass->k, pClass->m);
}

TEST(SecondMethod, Random)
{
    std::mt19937 random(7);
    const auto upTo = [&](int n) { return int(random() % unsigned(n + 1)); };
    int roads[5] = {};
    // The variable N sets the number of pages; to see page 500 again it has to be at least 501.
    const int n = getenv("N") ? atoi(getenv("N")) : 300;
    for (int i = 0; i < n; ++i) {
        DrawnScan scan;
        scan.unSeed = unsigned(i);
        scan.nWidth = 20 + upTo(600);
        scan.nHeight = 20 + upTo(600);
        // At most 49 above the start of a class, so the resolution stays below the next one, even
        // between 200 and 250.
        scan.nResolution = CLASSES[upTo(5)].nFrom + upTo(49);
        // One page in ten has any backing at all; of the others two thirds are dark and one third
        // is light.
        scan.nBacking = upTo(9) == 0 ? upTo(255) : upTo(2) ? 15 + upTo(30) : 235 + upTo(20);
        scan.nPaper = upTo(3) ? 200 + upTo(55) : 60 + upTo(190);
        scan.nInk = upTo(120);
        scan.nNoise = upTo(6);
        scan.nPixelBytes = upTo(2) ? 1 : 3 + upTo(1);
        scan.nPadding = upTo(2) ? 0 : upTo(9);
        scan.nSpecks = upTo(4) ? 0 : upTo(300);
        Scanned scanned = Draw(scan);
        scanned.ni.OutImage.BW.Sensitivity = std::uint8_t(upTo(3) ? 20 : 1 + upTo(254));
        scanned.ni.OutImage.BW.ColorFilter = std::uint8_t(upTo(1) ? 0 : upTo(4));
        scanned.ni.InImage.BackgroundColor = std::uint8_t(upTo(1) ? 255 : upTo(255));
        // Taken before the call, which gets the description as a pointer it can write through.
        const reference::Result expected = Reference(scanned);
        ++roads[expected.road];
        const int nOut = (scan.nWidth + 7) / 8;
        scanned.ni.OutImage.BW.BytesPerLine = std::uint16_t(nOut);
        // The fill mixes ones and zeros, so bytes that were never written do not pass for plain
        // white or black.
        Bytes out(std::size_t(nOut) * scan.nHeight, 0xA5);
        std::int32_t nStatus = 1;
        ASSERT_EQ(DoScanEye2(out.data(), scanned.pixels.data(), &scanned.ni, 0, &nStatus, 0), 0);
        // Without gray levels there is nothing to compare, and only the return value has been
        // checked.
        if (expected.gray.empty())
            continue;
        int nWrong = 0;
        for (int y = 0; y < scan.nHeight; ++y)
            for (int x = 0; x < scan.nWidth / 8 * 8; ++x) {
                const int nBit = out[std::size_t(y) * nOut + std::size_t(x / 8)] >> (7 - x % 8) & 1;
                // A set bit is white, and a level equal to the threshold counts as white.
                const int nRef = expected.gray[std::size_t(y) * scan.nWidth + std::size_t(x)] >= expected.byThreshold;
                // Every wrong pixel is counted, but only the first three of a page are printed.
                if (nBit != nRef && nWrong++ < 3)
                    printf("  page %d T %d (%d dpi, %dx%d, road %d): y %d x %d is %d\n", i, scanned.ni.OutImage.BW.Sensitivity, scan.nResolution, scan.nWidth, scan.nHeight, expected.road, y, x, nBit);
            }
        EXPECT_EQ(nWrong, 0) << i;
    }
    // Shows how often the pages took each road of the reference; a road at 0 was not tested by
    // this run.
    printf("roads %d %d %d %d %d\n", roads[0], roads[1], roads[2], roads[3], roads[4]);
}
} // namespace
