/*
 * Drives the FormLinesRemoval export with drawn tables and checks the outcome, the address that it
 * hands out and the pixels behind it. The tests change fields of an NIDATA record, limit the heap
 * blocks that a call may take, or raise the debug level, and then read the effect from the
 * Outcome, a Result, ScarceHeap or DebugLog. A null address in Result asks for a new block, while
 * a preset one makes the call write there.
 */
#include "support/DebugLog.h"
#include "support/RuledForms.h"
#include "support/ScarceHeap.h"

#include <algorithm>
#include <cstring>
#include <gtest/gtest.h>

namespace
{
constexpr Outcome ILLEGAL_REQUEST = {ERR_ENGINE, SS_ILLEGALDATA};

DrawnPage SmallTable()
{
    return FilledTable(83, 40, 150, 1).Page();
}
} // namespace

TEST(FormLinesRemoval, RefusesWhatItCannotDoAndHandsOutNoPage)
{
    const struct {
        const char *szName;
        void (*pfnSpoil)(NIDATA &);
        Outcome outcome;
    } CASES[] = {
        {"gray", [](NIDATA &ni) { ni.InImage.ScanMode = GRAYIMAGE; }, BAD_BITS},
        {"JPEG bit", [](NIDATA &ni) { ni.InImage.ScanMode |= 0x80; }, BAD_BITS},
        {"no type", [](NIDATA &ni) { ni.OutImage.LineTypeBeRemoved = 0; }, ILLEGAL_REQUEST},
        {"type 4", [](NIDATA &ni) { ni.OutImage.LineTypeBeRemoved = 4; }, ILLEGAL_REQUEST},
        {"length -2", [](NIDATA &ni) { ni.OutImage.LinePixelLengthIn300dpi = -2; }, ILLEGAL_REQUEST},
        {"short lines", [](NIDATA &ni) { --ni.InImage.BytesPerLine; }, ILLEGAL_REQUEST},
        {"long lines", [](NIDATA &ni) { ni.InImage.BytesPerLine = 65536, ni.InImage.Line = 1; }, ILLEGAL_REQUEST},
    };
    DrawnPage page = SmallTable();
    for (const auto &c : CASES) {
        // A fresh copy for each case keeps the damage of one request from reaching the next.
        NIDATA ni = page.ni;
        c.pfnSpoil(ni);
        Result result;
        EXPECT_EQ(Call(FormLinesRemoval, page.data(), &result.pDes, &ni), c.outcome) << c.szName;
        EXPECT_EQ(result.pDes, nullptr) << c.szName;
    }
    // The three calls show the order of the checks: a missing source is reported before a missing
    // record, and a missing output address comes last.
    EXPECT_EQ(Call(FormLinesRemoval, nullptr, nullptr, nullptr), NO_BUFFER);
    EXPECT_EQ(Call(FormLinesRemoval, page.data(), nullptr, nullptr), NO_RECORD);
    EXPECT_EQ(Call(FormLinesRemoval, page.data(), nullptr, &page.ni), ILLEGAL_REQUEST);
}

TEST(FormLinesRemoval, KeepsTheStrideWhitensThePaddingAndWorksInPlace)
{
    DrawnPage packed = SmallTable(), padded = packed.Padded(3);
    Result expected, made;
    ASSERT_EQ(Call(FormLinesRemoval, packed.data(), &expected.pDes, &packed.ni), SUCCESS);
    // Makes sure that lines were really removed; otherwise the comparisons below would also pass
    // for a plain copy.
    ASSERT_FALSE(SamePixels(expected.View(packed.ni, Format::BW), packed.View()));

    NIDATA ni = padded.ni;
    ni.InImage.BitsPerPixel = 0; // not read
    ASSERT_EQ(Call(FormLinesRemoval, padded.data(), &made.pDes, &ni), SUCCESS);
    ConstPage result = made.View(ni, Format::BW);
    // The stride comes from the record that the call has filled in, so the rows are sought where
    // the call says they are.
    result.nBytesPerLine = ni.OutImage.BW.BytesPerLine;
    ASSERT_EQ(result.nBytesPerLine, padded.View().nBytesPerLine);
    EXPECT_TRUE(SamePixels(result, expected.View(packed.ni, Format::BW)));
    // Counts from the last byte of pixels up to the next row: that byte and 3 bytes of padding
    // make 4 white ones.
    for (int y = 0; y < result.nHeight; ++y)
        ASSERT_EQ(std::count(result.Row(y) + result.RowBytes() - 1, result.Row(y + 1), 0xFF), 4) << y;

    const std::size_t nBytes = std::size_t(result.nHeight) * result.nBytesPerLine;
    // The block has room for 12 pages of this size. The result fills the first, and the other 11
    // must be zero.
    ASSERT_GE(SizeOfBlock(made.pDes, false), 12 * nBytes);
    EXPECT_EQ(std::size_t(std::count(made.pDes + nBytes, made.pDes + 12 * nBytes, 0)), 11 * nBytes);

    // The resize comes before the address is taken, since it may move the pixels.
    padded.pixels.resize(nBytes);
    std::uint8_t *pDes = padded.data();
    ASSERT_EQ(Call(FormLinesRemoval, padded.data(), &pDes, &padded.ni), SUCCESS);
    EXPECT_EQ(pDes, padded.data());
    EXPECT_EQ(std::memcmp(pDes, made.pDes, nBytes), 0);
}

TEST(FormLinesRemoval, FailsAsAWholeWhereverMemoryRunsOut)
{
    // With no block allowed this request must fail. If it succeeds, nothing is counted, and the
    // loop below would stop at its first round without having tested a failure.
    if (const ScarceHeap heap(0); MakeBuffer<int>(1))
        GTEST_SKIP() << "the program is linked without the wrappers of the heap";
    DrawnPage page = FilledTable(83, 52, 100, 1).Table(10, 42, 4, 15, 1, 6).Write(12, 49, 6, 4).Page();
    const int nLiveBefore = ScarceHeap::LiveBlocks();
    // Allows one block more in each round, so that every request of the call is refused once. The
    // first round without a refusal must succeed and ends the loop.
    for (int nBlocks = 0;; ++nBlocks) {
        const ScarceHeap heap(nBlocks);
        Result result;
        const Outcome outcome = Call(FormLinesRemoval, page.data(), &result.pDes, &page.ni);
        ASSERT_EQ(outcome, heap.HasRefused() ? NO_MEMORY : SUCCESS) << nBlocks;
        if (!heap.HasRefused())
            break;
        ASSERT_EQ(result.pDes, nullptr);
        ASSERT_EQ(ScarceHeap::LiveBlocks(), nLiveBefore);
    }
}

TEST(FormLinesRemoval, WritesPagesToDiskOnlyAsDebugImages)
{
    const struct {
        std::uint32_t unLevel;
        int nSources, nMaps, nResults;
    } CASES[] = {{0, 0, 0, 0}, {DEBUG_MARKED | 3, 0, 0, 0}, {DEBUG_MARKED | DEBUG_IMAGES | 3, 2, 1, 2}};
    DrawnPage page = SmallTable();
    for (const auto &c : CASES) {
        const DebugLog log(c.unLevel);
        Result result;
        // Two calls leave two sources and two results, but one map, because its name is the same
        // both times.
        for (int i = 0; i < 2; ++i)
            ASSERT_EQ(Call(FormLinesRemoval, page.data(), &result.pDes, &page.ni), SUCCESS);
        const auto filesEndingIn = [&](const char *szEnd) {
            return std::ranges::count_if(std::filesystem::directory_iterator(log.Folder()),
                                         [&](const auto &file) { return file.path().string().ends_with(szEnd); });
        };
        EXPECT_EQ(filesEndingIn("_IN.tif"), c.nSources);
        EXPECT_EQ(filesEndingIn("/0000__Result.tif"), c.nMaps);
        EXPECT_EQ(filesEndingIn("_OUT.tif"), c.nResults);
        EXPECT_EQ(DebugLevel, c.unLevel);
        // The texts must appear at both levels above 0, also where no images are asked for.
        for (const char *szText : {"): IN  ===> \n", "]\n FLRmain ==> In\n", "): Success: OUT  <=== \n"})
            EXPECT_EQ(log.Text().find(szText) != std::string::npos, c.unLevel != 0) << szText;
    }
}
