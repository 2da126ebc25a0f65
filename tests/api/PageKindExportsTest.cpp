/*
 * Checks the exports that judge a page: whether it has colour, whether it is long enough to be
 * reduced to 200 dpi, and which document type it is; DetectChinaIDCard is asked only for refusals
 * and lack of memory. The status carries the judgement, and a page that was made is compared with
 * a drawing or with the result of another export. Supplied wraps a call that gets a caller's
 * buffer and keeps record, bytes and outcome for the checks.
 */
#include "base/DeviceGroup.h"
#include "support/DecodeTiff.h"
#include "support/Pages.h"
#include "support/ScarceMemory.h"
#include "support/ShortBuffer.h"

#include <gtest/gtest.h>

namespace
{
using Bytes = std::vector<std::uint8_t>;

// Paper and print are gray although the format is RGB, so colour detection takes it for a black
// and white page unless a test adds a coloured patch.
DrawnPage Letter(int nOutMode)
{
    DrawnPage page(203, 160, Format::RGB, 230);
    page.Print(10, 10, 180, 140);
    page.ni.OutImage.OutMode = std::uint16_t(nOutMode);
    page.ni.OutImage.BW.Threshold = 128;
    return page;
}

// What an export leaves in a page of the caller's that is as large as the source.
struct Supplied {
    NIDATA ni;
    Bytes bytes;
    Outcome outcome;

    // The buffer starts as all 7s, so a page that was not written can be recognised. If the export
    // hands back another block, as for a Group 4 stream, its length is put together from three
    // bytes of the record, and the block is freed here after copying.
    template <class Function>
    Supplied(Function pfnExport, const DrawnPage &page) : ni(page.ni), bytes(page.pixels.size(), 7)
    {
        std::uint8_t *pDes = bytes.data();
        outcome = Call(pfnExport, page.data(), &pDes, &ni);
        if (pDes == bytes.data())
            return;
        const NIBWOUTPUT &bw = ni.OutImage.BW;
        bytes.assign(pDes, pDes + (bw.G4SizeHighByte << 16 | bw.G4SizeMedianByte << 8 | bw.G4SizeLowByte));
        FreeMemory(pDes);
    }
};
} // namespace

TEST(PageKindExports, RefuseWhatTheyCannotJudge)
{
    // DetectChinaIDCard leaves the status alone in its refusals, apart from a missing record, so
    // the value it held before the call is expected back.
    constexpr int UNWRITTEN = 12345;
    const struct {
        decltype(&DocumentType) pfnExport;
        Outcome noSource, noRecord, bw, shortBuffer;
    } CASES[] = {
        {AutoColorDetection, NO_BUFFER, {ERR_BADVALUE, SS_ILLEGALDATA}, {ERR_BADVALUE, SS_COLORONLY}, {ERR_ENGINE, 0}},
        {AutoResolution, NO_BUFFER, NO_RECORD, {ERR_NOTSUPPORT, 300}, FAULTED},
        {DocumentType, NO_BUFFER, NO_RECORD, {ERR_BADVALUE, SS_BADSCANMODE}, FAULTED},
        {DetectChinaIDCard,
         {ERR_BADVALUE, UNWRITTEN},
         NO_RECORD,
         {ERR_NOTSUPPORT, UNWRITTEN},
         {ERR_EXCEPTION, UNWRITTEN}},
    };
    for (const auto &c : CASES) {
        DrawnPage page(50, 50, Format::RGB), bw(50, 50, Format::BW);
        Result result;
        EXPECT_EQ(Call(c.pfnExport, nullptr, &result.pDes, &page.ni), c.noSource);
        EXPECT_EQ(Call(c.pfnExport, page.data(), &result.pDes, nullptr), c.noRecord);
        EXPECT_EQ(Call(c.pfnExport, bw.data(), &result.pDes, &bw.ni), c.bw);
        EXPECT_EQ(Call(c.pfnExport, ShortBuffer().get(), &result.pDes, &page.ni), c.shortBuffer);
        EXPECT_EQ(result.pDes, nullptr);
    }
    EXPECT_EQ(Supplied(AutoColorDetection, DrawnPage(9, 9, Format::RGBX)).outcome,
              (Outcome{ERR_BADVALUE, SS_BITSUNSUPPORTED}));
    EXPECT_EQ(Supplied(AutoResolution, DrawnPage(9, 9, Format::GRAY, 0, 200)).outcome,
              (Outcome{ERR_NOTSUPPORT, SS_FUNCTIONUNSPPORTED}));
}

TEST(PageKindExports, LeaveNothingBehindWhenMemoryRunsOut)
{
    DrawnPage page(500, 1860, Format::RGB), card(600, 400, Format::RGB);
    const struct {
        decltype(&DocumentType) pfnExport;
        DrawnPage &page;
        int nFailure;
    } CASES[] = {{AutoColorDetection, page, ERR_ENGINE}, {DetectChinaIDCard, card, ERR_LOWMEMORY}};
    for (const auto &c : CASES)
        for (int nBlocks = 0, nResult = -1; nResult < 0; ++nBlocks) {
            ASSERT_LT(nBlocks, 20);
            const ScarceMemory scarce(nBlocks);
            const int nLive = ScarceMemory::Live();
            Result result;
            nResult = Call(c.pfnExport, c.page.data(), &result.pDes, &c.page.ni).lResult;
            // Without a block the call has to fail, so a success in the first round is caught too.
            // The count is taken with result still in scope: a failed call may not leave even a
            // page in pDes.
            if (nResult < 0 || nBlocks == 0) {
                EXPECT_EQ(nResult, c.nFailure);
                EXPECT_EQ(ScarceMemory::Live(), nLive);
            }
        }
}

TEST(AutoResolution, TellsWhichStepLackedMemory)
{
    const struct {
        Format from, to;
        std::vector<int> results; // with 0, 1, 2 ... blocks, repeats left out
    } CASES[] = {
        {Format::RGB, Format::BW, {ERR_LOWMEMORY, SS_LOWMEMORY, ERR_LOWMEMORY, 0}},
        {Format::RGB, Format::RGB, {SS_LOWMEMORY, 0}},
        {Format::GRAY, Format::RGB, {ERR_LOWMEMORY, ERR_NOTSUPPORT}},
    };
    for (const auto &c : CASES) {
        DrawnPage page(30, 1860, c.from);
        page.ni.OutImage.OutMode = std::uint16_t(c.to);
        std::vector<int> results;
        const int nLive = ScarceMemory::Live();
        for (int nBlocks = 0; nBlocks < 9; ++nBlocks) {
            const ScarceMemory scarce(nBlocks);
            Result result;
            const int nResult = Call(AutoResolution, page.data(), &result.pDes, &page.ni).lResult;
            // Only changes are noted: a run such as A, A, B, 0, 0 becomes A, B, 0. The list thus
            // holds the order of the outcomes and not how many blocks each step takes.
            if (results.empty() || nResult != results.back())
                results.push_back(nResult);
        }
        EXPECT_EQ(results, c.results);
        EXPECT_EQ(ScarceMemory::Live(), nLive);
    }
}

TEST(AutoColorDetection, CopiesAColorPageWhateverIsAskedFor)
{
    DrawnPage page = Letter(BWIMAGE).Fill(20, 20, 60, 60, {30, 60, 220}).Padded(3);
    const Supplied copy(AutoColorDetection, page);
    EXPECT_EQ(copy.outcome, (Outcome{0, SS_COLORPAGE}));
    EXPECT_EQ(copy.bytes, page.pixels);
    EXPECT_EQ(int(copy.ni.OutImage.ImageWidth), 203);

    // A source that ends too early gives ERR_ENGINE from this export, but a destination that does
    // gives FAULTED.
    const ShortBuffer tooShort;
    std::uint8_t *pDes = tooShort.get();
    EXPECT_EQ(Call(AutoColorDetection, page.data(), &pDes, &page.ni), FAULTED);
}

TEST(AutoColorDetection, OnlyAnswersWithoutAPageOrAMode)
{
    DrawnPage page = Letter(GRAYIMAGE);
    Result none;
    EXPECT_EQ(Call(AutoColorDetection, page.data(), nullptr, &page.ni), (Outcome{0, SS_BWPAGE}));
    // A null pointer in pDes gets the answer only; no block is made for it, whereas AutoResolution
    // makes one.
    EXPECT_EQ(Call(AutoColorDetection, page.data(), &none.pDes, &page.ni), (Outcome{0, SS_BWPAGE}));
    EXPECT_EQ(none.pDes, nullptr);
    const Supplied untouched(AutoColorDetection, Letter(COLORIMAGE));
    EXPECT_EQ(untouched.outcome, (Outcome{0, SS_BWPAGE}));
    EXPECT_EQ(untouched.bytes, Bytes(page.pixels.size(), 7));
}

TEST(AutoColorDetection, ConvertsAsTheOtherExportsDo)
{
    const Supplied gray(AutoColorDetection, Letter(GRAYIMAGE | BWIMAGE));
    EXPECT_EQ(gray.outcome, SUCCESS);
    EXPECT_EQ(gray.bytes, Supplied(GrayQuality, Letter(GRAYIMAGE)).bytes);

    DrawnPage page = Letter(BWIMAGE);
    page.ni.OutImage.BW.Mode = BWMODE_DYNAMIC;
    for (const int nCompression : {BWCOMPRESSION_NONE, BWCOMPRESSION_G4TIFF}) {
        page.ni.OutImage.BW.Compression = std::uint8_t(nCompression);
        const Supplied bw(AutoColorDetection, page);
        EXPECT_EQ(bw.outcome, SUCCESS);
        EXPECT_EQ(bw.bytes, Supplied(lThreshold, page).bytes);
    }
}

TEST(AutoColorDetection, TheFixedThresholdChoosesItsLinesAndCodesThePageItMade)
{
    DrawnPage page = Letter(BWIMAGE);
    page.ni.OutImage.BW.Mode = BWMODE_FIXED;
    page.ni.OutImage.BW.BytesPerLine = 0;
    page.ni.OutImage.BW.BackgroundColor = 255;
    page.ni.OutImage.ImageWidth = page.ni.OutImage.ImageHeight = 9; // of some earlier page
    // The 203 columns are filled up to 208, the next multiple of 8, and the five added ones are
    // white like the paper, so a page drawn 208 wide is what has to come out.
    const Bytes expected = DrawnPage(208, 160, Format::GRAY, 230).Print(10, 10, 180, 140).As(Format::BW).pixels;
    const Supplied raw(AutoColorDetection, page);
    EXPECT_EQ(raw.outcome, (Outcome{0, SS_BWPAGE}));
    EXPECT_EQ(int(raw.ni.OutImage.ImageWidth), 208);
    EXPECT_TRUE(std::equal(expected.begin(), expected.end(), raw.bytes.begin()));

    // Supplied works on a copy of the record, so the 9 by 9 from above is still in page.ni here
    // and must not reach the stream.
    page.ni.OutImage.BW.Compression = BWCOMPRESSION_G4TIFF;
    EXPECT_EQ(DecodeTiff(Supplied(AutoColorDetection, page).bytes).rows, expected);

    // The stream now takes the width of 203 from the record, though the call still reports 208 for
    // the page it made.
    WriteResultSize(page.ni, 203, 160); // as a crop leaves it
    const Supplied cropped(AutoColorDetection, page);
    EXPECT_EQ(int(DecodeTiff(cropped.bytes).unWidth), 203);
    EXPECT_EQ(int(cropped.ni.OutImage.ImageWidth), 208);
}

TEST(AutoResolution, ReducesPagesFrom157MillimetresOn)
{
    // At 300 dpi 1854 lines are 156.97 mm and 1855 are 157.06 mm, so one line decides whether the
    // page goes down to 200 dpi.
    for (const auto &[nLines, nDpi] : {std::pair(1854, 300), std::pair(1855, 200)})
        for (const Format from : {Format::GRAY, Format::RGB})
            for (const Format to : {Format::BW, Format::GRAY, from}) {
                DrawnPage page = DrawnPage(63, nLines, from, 128).Fill(0, 0, 30, nLines, 127).Padded(2);
                page.ni.OutImage.OutMode = std::uint16_t(to);
                page.ni.OutImage.Option = 5;
                Result result;
                ASSERT_EQ(Call(AutoResolution, page.data(), &result.pDes, &page.ni), (Outcome{0, nDpi}));
                const DrawnPage made(result.View(page.ni, to));
                EXPECT_EQ(made.Width(), 63 * nDpi / 300);
                EXPECT_EQ(made.Height(), nLines * nDpi / 300);
                // Column 15 lies in the darker part at either resolution, as its edge is at 30 or
                // 20, and column 35 lies outside it. Gray 127 and 128 fall on the two sides of the
                // black and white threshold.
                EXPECT_EQ(made.At(15, 1200), Colour(to == Format::BW ? 0 : 127));
                EXPECT_EQ(made.At(35, 1200), Colour(to == Format::BW ? 255 : 128));
                EXPECT_EQ(int(page.ni.OutImage.Option), 0);
                EXPECT_TRUE(to != Format::BW || page.ni.OutImage.BW.BytesPerLine == made.View().RowBytes());
            }
}

TEST(AutoResolution, WorksInPlaceAndByTheColorFilter)
{
    DrawnPage page(30, 2000, Format::RGB, {10, 20, 30});
    page.ni.OutImage.OutMode = GRAYIMAGE;
    page.ni.OutImage.Gray.ColorFilter = 3;
    std::uint8_t *pDes = page.data();
    // The page shrinks from 30 by 2000 to 20 by 1333, and filter 3 takes the third component, 30,
    // as the gray.
    EXPECT_EQ(Call(AutoResolution, page.data(), &pDes, &page.ni), (Outcome{0, 200}));
    EXPECT_EQ(Bytes(pDes, pDes + 20 * 1333), Bytes(20 * 1333, 30));
}

TEST(AutoResolution, GrayDoesNotBecomeColorAndUnknownModesMakeNoPage)
{
    DrawnPage page = DrawnPage(30, 2000).Print(0, 0, 30, 2000);
    Result result;
    page.ni.OutImage.OutMode = JPEGACCESS | BWIMAGE;
    // The extra bit in OutMode costs the page but not the judgement: status and size are set as if
    // it had been made.
    EXPECT_EQ(Call(AutoResolution, page.data(), &result.pDes, &page.ni), (Outcome{0, 200}));
    EXPECT_EQ(result.pDes, nullptr);
    EXPECT_EQ(int(page.ni.OutImage.ImageHeight), 1333);
    page.ni.OutImage.OutMode = COLORIMAGE;
    EXPECT_EQ(Call(AutoResolution, page.data(), &result.pDes, &page.ni), (Outcome{ERR_NOTSUPPORT, 300}));
    EXPECT_TRUE(SamePixels(result.View(page.ni, Format::GRAY), page.View()));

    // One column times 200 / 300 is 0. Colour from gray is refused with the status still at 300,
    // while for gray the 200 has been decided before the error.
    DrawnPage thread(1, 2000); // at 200 dpi nothing would be left of it
    thread.ni.OutImage.OutMode = COLORIMAGE;
    EXPECT_EQ(Supplied(AutoResolution, thread).outcome, (Outcome{ERR_NOTSUPPORT, 300}));
    thread.ni.OutImage.OutMode = GRAYIMAGE;
    EXPECT_EQ(Supplied(AutoResolution, thread).outcome, (Outcome{ERR_BADVALUE, 200}));
}

TEST(DocumentType, JudgesTheRegionInsideTheBands)
{
    const auto statusOf = [](DrawnPage page, NIBANDS edge = {}) {
        page.ni.OutImage.Edge = edge;
        const Outcome outcome = Call(DocumentType, page.data(), nullptr, &page.ni);
        EXPECT_EQ(outcome.lResult, 0);
        return outcome.lStatus;
    };
    DrawnPage page(400, 300, Format::RGB, 235, 50);
    page.AddNoise(2);
    EXPECT_EQ(statusOf(page), 0);
    // Edge gives margins to cut off. 250 and 200 leave 150 by 100 pixels, which at 50 dpi is about
    // 76 by 51 mm; two margins of 200 leave no width at all.
    EXPECT_EQ(statusOf(page, {250, 0, 0, 200}), SS_DOCTYPE_MIXED); // as large as a card
    EXPECT_EQ(statusOf(page, {200, 0, 200, 0}), 0);

    int x = 250;
    for (const Colour colour : {Colour(220, 60, 60), Colour(60, 200, 60), Colour(40, 90, 230)})
        page.Fill(std::exchange(x, x + 50), 0, 50, 300, colour);
    for (const Format format : {Format::RGB, Format::XRGB}) {
        const DrawnPage region = page.As(format).AsRegion(17, 9);
        EXPECT_EQ(statusOf(region, {0, 0, 0, 50}), SS_DOCTYPE_2);
        EXPECT_EQ(statusOf(region, {0, 0, 150, 50}), 0);
    }

    const DrawnPage framed = DrawnPage(100, 100, Format::GRAY, 20, 50).Fill(5, 5, 90, 90, 230).AddNoise(2);
    // The dark frame is 5 pixels wide, so margins of 5 take it away completely. The flag is global
    // and has to be cleared again for the tests that follow.
    DeviceGroupFlag = true;
    EXPECT_EQ(statusOf(framed), SS_DOCTYPE_2);
    EXPECT_EQ(statusOf(framed, {5, 5, 5, 5}), 0);
    DeviceGroupFlag = false;
}
