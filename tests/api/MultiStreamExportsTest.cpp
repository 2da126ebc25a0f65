/*
 * Checks the export that makes several result pages from one source page and keeps them in the
 * library until GetMultipleImage takes them out. Make fills that store from the fixture's page,
 * and Fetch takes one page by kind, with the status giving the number still waiting. The store
 * outlives a call and is shared by threads, so the fixture empties it after each test.
 */
#include "enhance/MultiStream.h"
#include "support/Pages.h"
#include "support/ScarceMemory.h"

#include <cstring>
#include <gtest/gtest.h>
#include <thread>

namespace
{
constexpr Outcome NONE_WAITS = {ERR_ENGINE, SS_NOTFOUND};

class MultiStreamTest : public testing::Test
{
  protected:
    MultiStreamTest()
    {
        page.ni.OutImage.OutMode = GRAYIMAGE | BWIMAGE;
        page.ni.OutImage.BW.Mode = BWMODE_DYNAMIC;
    }
    ~MultiStreamTest() override { ReleaseStreams(); }

    Outcome Make() { return Call(MultiStream, page.data(), nullptr, &page.ni); }
    // nKinds goes in as OutMode, where 0 takes whichever page is next and OutMode comes back as
    // its kind.
    Outcome Fetch(Result &result, int nKinds)
    {
        fetched.OutImage.OutMode = std::uint16_t(nKinds);
        return Call(GetMultipleImage, nullptr, &result.pDes, &fetched);
    }

    DrawnPage page = DrawnPage(203, 150, Format::RGB, {220, 210, 190}).Print(10, 10, 180, 130).AddNoise(5).Padded(3);
    NIDATA fetched = {};
};

TEST_F(MultiStreamTest, GivesWhatTheSingleExportsGive)
{
    DrawnPage gray(203, 150), bw(200, 150, Format::BW);
    std::uint8_t *pGray = gray.data(), *pBW = bw.data();
    ASSERT_EQ(Call(GrayQuality, page.data(), &pGray, &page.ni), SUCCESS);
    gray.ni.OutImage = page.ni.OutImage;
    ASSERT_EQ(Call(lThreshold, gray.data(), &pBW, &gray.ni), SUCCESS);

    ASSERT_EQ(Make(), (Outcome{0, 2}));
    EXPECT_EQ(page.View().format, Format::RGB);
    Result result;
    EXPECT_EQ(Fetch(result, COLORIMAGE), (Outcome{ERR_BADVALUE, SS_NOTFOUND}));
    ASSERT_EQ(Fetch(result, BWIMAGE), (Outcome{0, 1}));
    EXPECT_TRUE(SamePixels(result.View(fetched, Format::BW), bw.View()));
    // The black and white page needs 25 * 150 = 3750 bytes and the gray one at least 203 * 150 =
    // 30450, so the old block cannot hold it.
    ASSERT_EQ(Fetch(result, 0), SUCCESS); // into the block of the smaller page
    EXPECT_EQ(int(fetched.OutImage.OutMode), GRAYIMAGE);
    EXPECT_TRUE(SamePixels(result.View(fetched, Format::GRAY), gray.View()));
    Result none;
    EXPECT_EQ(Fetch(none, 0), NONE_WAITS);
}

TEST_F(MultiStreamTest, AnotherFilterThresholdsTheColours)
{
    page.Fill(0, 0, 203, 150, {250, 10, 10});
    page.ni.OutImage.BW.Mode = BWMODE_FIXED;
    page.ni.OutImage.BW.ColorFilter = 1;
    // Red at 250 passes 200 and comes out white, whereas the usual gray of this colour, about 82,
    // would come out black.
    page.ni.OutImage.BW.Threshold = 200;
    Result result;
    ASSERT_EQ(Make(), (Outcome{0, 2}));
    ASSERT_EQ(Fetch(result, BWIMAGE), (Outcome{0, 1}));
    EXPECT_TRUE(SamePixels(result.View(fetched, Format::BW), DrawnPage(200, 150, Format::BW).View()));
}

TEST_F(MultiStreamTest, AGroup4StreamHasItsOwnLength)
{
    page.ni.OutImage.OutMode = BWIMAGE;
    page.ni.OutImage.BW.Compression = BWCOMPRESSION_G4TIFF;
    ASSERT_EQ(Make(), (Outcome{0, 1}));
    const NIBWOUTPUT bw = page.ni.OutImage.BW;
    std::vector<std::uint8_t> own(bw.G4SizeMedianByte << 8 | bw.G4SizeLowByte), plain(25 * 150);
    std::uint8_t *pOwn = own.data();
    // The length comes from the record that Make filled in, and it is copied first because
    // lThreshold below gets the same record.
    ASSERT_EQ(Call(GetMultipleImage, nullptr, &pOwn, &fetched), SUCCESS);

    Result single;
    single.pDes = plain.data();
    ASSERT_EQ(Call(lThreshold, page.data(), &single.pDes, &page.ni), SUCCESS);
    EXPECT_EQ(std::memcmp(own.data(), single.pDes, own.size()), 0);
}

TEST_F(MultiStreamTest, OnlyWholePagesWaitAndNoneIsLost)
{
    page.ni.OutImage.Gray.Mode = GRAYMODE_PHOTO;
    const int nLive = ScarceMemory::Live();
    for (int nBlocks = 0;; ++nBlocks) {
        const ScarceMemory scarce(nBlocks);
        const Outcome made = Make();
        // A waiting page is one block, so any block beyond the count is a leak. From two blocks
        // on, the gray page is kept although the black and white one fails.
        EXPECT_EQ(ScarceMemory::Live() - nLive, MultiStreamCount());
        if (!made.Failed())
            break;
        EXPECT_EQ(made.lResult, ERR_LOWMEMORY);
        EXPECT_EQ(MultiStreamCount(), nBlocks >= 2);
    }
    // Asking for no pages still clears those of the round before.
    page.ni.OutImage.OutMode = 0;
    EXPECT_EQ(Make(), SUCCESS);
    EXPECT_EQ(ScarceMemory::Live(), nLive);
}

TEST_F(MultiStreamTest, AFailedThresholdLeavesTheGrayPage)
{
    page.ni.InImage.Channels = 4;
    EXPECT_EQ(Make(), (Outcome{0, 2})); // the gray page has one
    // The filter makes the threshold read the colours, whose four channels it refuses, so only the
    // gray page waits.
    page.ni.OutImage.BW.ColorFilter = 1;
    EXPECT_EQ(Make(), (Outcome{ERR_NOTSUPPORT, SS_CONVERSIONFAILED}));
    EXPECT_EQ(MultiStreamCount(), 1);
}

TEST_F(MultiStreamTest, TwoThreadsShareThePages)
{
    const auto work = [&] {
        NIDATA ni = page.ni;
        for (int i = 0; i < 20; ++i) {
            Result result;
            EXPECT_EQ(Call(MultiStream, page.data(), nullptr, &ni), (Outcome{0, 2}));
            // The other thread may replace or take the pages between these two calls, so finding
            // none is the one failure accepted.
            const Outcome outcome = Call(GetMultipleImage, nullptr, &result.pDes, &ni);
            EXPECT_TRUE(!outcome.Failed() || outcome == NONE_WAITS);
        }
    };
    const std::jthread other(work);
    work();
}

TEST_F(MultiStreamTest, GrayGivesBlackAndWhiteAlone)
{
    page = page.As(Format::GRAY);
    page.ni.OutImage.OutMode = GRAYIMAGE | BWIMAGE;
    EXPECT_EQ(Make(), (Outcome{0, 1}));
    EXPECT_EQ(int(page.ni.OutImage.BW.BytesPerLine), 25);
    page = page.As(Format::BW);
    EXPECT_EQ(Make(), (Outcome{ERR_BADVALUE, SS_NOTFOUND}));
}

TEST_F(MultiStreamTest, GrayGivesTheSamePageWhateverTheOutMode)
{
    page = page.As(Format::GRAY);
    Result asked, unasked;
    // A gray source gives its black and white page even when only gray is asked for.
    for (const auto &[nOutMode, pResult] : {std::pair(BWIMAGE, &asked), {GRAYIMAGE, &unasked}}) {
        page.ni.OutImage.OutMode = std::uint16_t(nOutMode);
        ASSERT_EQ(Make(), (Outcome{0, 1}));
        EXPECT_EQ(int(page.ni.OutImage.OutMode), nOutMode);
        ASSERT_EQ(Fetch(*pResult, 0), SUCCESS);
    }
    EXPECT_TRUE(SamePixels(unasked.View(fetched, Format::BW), asked.View(fetched, Format::BW)));
}
} // namespace
