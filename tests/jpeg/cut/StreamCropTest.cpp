/*
 * Checks the cropping of a scanned page, given whole or in pieces, raw or as JPEG, to its content
 * or a fixed size, with raw or JPEG output. The expected page is drawn pixel by pixel from the
 * same scan, and JPEG results are decoded before they are compared. For pieces, a state carries
 * the position from call to call: each call gives one strip, and the outcome tells whether more
 * follow. Further tests set the result's memory over the source, refuse blocks of memory and pass
 * bad requests.
 */
#include "jpeg/StreamCrop.h"

#include "jpeg/Common.h"
#include "jpeg/stream/Segments.h"
#include "support/Jpegs.h"
#include "support/ScarceHeap.h"

#include <gtest/gtest.h>
#include <zlib.h>

namespace
{
constexpr Resolution DPI = {100, 100};
constexpr Outcome GOES_ON = {0, SS_NOPAGEFINISHED};
// The sampling is in the upper four bits and the quality step, up to 15, in the lower.
constexpr std::uint8_t BEST = JPEGSAMPLING_1X1 | 15;

// The range is a pixel larger than the paper on each side, and at the top one more for the edge itself.
constexpr int LEFT = 29, TOP = 138, WIDTH = 202, HEIGHT = 303;

// Has to come out the same on every call, noise included, because the last test pins a checksum of
// what is made from it.
DrawnPage Scan(Format format = Format::RGB)
{
    return DrawnPage(260, 500, format, 20, 100)
        .Fill(30, 140, 200, 300, {240, 220, 170})
        .Print(50, 160, 160, 260)
        .AddNoise(3);
}

// The scan's range in the middle of a red page.
DrawnPage Expected(const DrawnPage &scan, int nWidth, int nHeight, Format format)
{
    // Centred across but set at the top, so spare rows are red below only. On a narrower page the
    // shift is negative: for 101 it is (101 - 202) / 2 = -50, which keeps columns 50 to 150 of the
    // range and needs Set to ignore the others.
    DrawnPage page(nWidth, nHeight, format, {255, 0, 0});
    for (int y = 0; y < HEIGHT; ++y)
        for (int x = 0; x < WIDTH; ++x)
            page.Set(x + (nWidth - WIDTH) / 2, y, scan.At(LEFT + x, TOP + y));
    return page;
}

DrawnPage PixelsOf(const StreamCropAnswer &answer, const std::uint8_t *pDes)
{
    // Raw results come as rows; without them the answer is a JPEG stream at pDes.
    return answer.rows ? DrawnPage(answer.rows) : Djpeg(StringOf({pDes, answer.ulJpegSize}));
}

// A scan in pieces of the given heights, and what they decode to.
struct Pieces {
    // For JPEG pieces this is overwritten with their decoded pixels, so that results can be
    // compared without the loss of the first encoding.
    DrawnPage whole;
    std::vector<std::string> bytes;
    std::vector<JpegPiece> pieces;
    // Looks into the vector above, so a piece exchanged later is seen here, and a copied object
    // would still look into the first one.
    PiecedPage page;

    Pieces(const DrawnPage &scan, std::initializer_list<int> heights, bool bJpeg) : whole(scan)
    {
        // The pieces point into these strings, which a growing vector would move.
        bytes.reserve(heights.size());
        for (int y = 0; const int nHeight : heights) {
            const Page rows = whole.View().Region(0, y, scan.Width(), nHeight);
            bytes.push_back(bJpeg ? Cjpeg(DrawnPage(rows), "-quality 98") : StringOf(DrawnPage(rows).pixels));
            if (bJpeg)
                CopyPixels(Djpeg(bytes.back()).View(), rows);
            pieces.push_back({BytesOf(bytes.back()), nHeight});
            y += nHeight;
        }
        page = {{scan.Width(), scan.Height(), scan.View().format, DPI}, bJpeg, scan.View().RowBytes(), pieces};
    }
};
} // namespace

TEST(StreamCrop, CutsThePageToItsContentAndFitsThatIntoAFixedSize)
{
    // A width and height of 0 stand for the size of the content. The heights 128 and 129 lie on
    // either side of the limit for restart intervals tested below.
    constexpr struct {
        Format source, result;
        int nWidth, nHeight;
    } CASES[] = {{Format::GRAY, Format::GRAY, 0, 0},
                 {Format::GRAY, Format::GRAY, 301, 700},
                 {Format::RGB, Format::XRGB, 101, 129},
                 {Format::XRGB, Format::RGB, 203, 128},
                 {Format::RGBX, Format::RGBX, 50, 400}};
    for (const auto &c : CASES) {
        SCOPED_TRACE(&c - CASES);
        const DrawnPage scan = Scan(c.source).Padded(5);
        const DrawnPage expected =
            Expected(scan, c.nWidth ? c.nWidth : WIDTH, c.nHeight ? c.nHeight : HEIGHT, c.result);
        StreamCropRequest request = {true, true, c.nWidth, c.nHeight, {255, 0, 0}, c.result};
        Result result;
        StreamCropAnswer answer = JPGVeDoziCrop(scan.View(), DPI, request, &result.pDes);
        ASSERT_EQ(answer.outcome, SUCCESS);
        EXPECT_EQ(answer.rows.format, c.result);
        // Raw output must match exactly, in every pixel format and with padded rows.
        EXPECT_EQ(MeanDifference(PixelsOf(answer, result.pDes), expected), 0);

        request.bJpegOut = true, request.byQuality = JPEGSAMPLING_2X1 | 15;
        answer = JPGVeDoziCrop(scan.View(), DPI, request, &result.pDes);
        ASSERT_EQ(answer.outcome, SUCCESS);
        // Quality step 15 is the other encoder's 98. Equal pixels after decoding show that the
        // tables and the sampling agree.
        const std::string other =
            Cjpeg(expected.As(expected.View().IsColor() ? Format::RGB : Format::GRAY), "-quality 98 -sample 2x1");
        EXPECT_TRUE(SamePixels(PixelsOf(answer, result.pDes).View(), Djpeg(other).View()));
        // Restart intervals are announced only when the result has more than 128 rows.
        EXPECT_EQ(PlaceOfMarker(StringOf({result.pDes, answer.ulJpegSize}), jpeg::DRI) != std::string::npos,
                  answer.nHeight > 128);
    }
}

TEST(StreamCrop, GivesAStripForEachPieceInTheRangeAndThePaddingWithTheLast)
{
    for (const int nCase : {0, 1, 2, 3}) {
        SCOPED_TRACE(nCase);
        // The pieces end at rows 64, 128, 299, 301, 471 and 500. With the range at 138 to 441, the
        // first two and the last hold none of it, so three strips come out. The lowest bit of the
        // case makes the source JPEG, the next one the result.
        const Pieces held(Scan(), {64, 64, 171, 2, 170, 29}, nCase & 1);
        const DrawnPage expected = Expected(held.whole, 240, 500, Format::RGB);
        const StreamCropRequest request = {true, true, 240, 500, {255, 0, 0}, Format::RGBX, nCase >= 2, BEST};
        StreamCropState state;
        Result result;
        // The third strip has the 140 rows left in the range and all the padding: 500 - 163 = 337.
        for (int y = 0; const int nRows : {299 - TOP, 2, 500 - (301 - TOP)}) {
            const StreamCropAnswer answer = JPGVeDoziCropStrip(held.page, request, state, &result.pDes);
            ASSERT_EQ(answer.outcome, y + nRows < 500 ? GOES_ON : SUCCESS);
            ASSERT_EQ(answer.nStripHeight, nRows);
            EXPECT_LE(
                MeanDifference(PixelsOf(answer, result.pDes), DrawnPage(expected.View().Region(0, y, 240, nRows))),
                request.bJpegOut ? 1.5 : 0);
            y += nRows;
        }
        // A call after the last strip is harmless: it succeeds with no rows.
        const StreamCropAnswer after = JPGVeDoziCropStrip(held.page, request, state, &result.pDes);
        EXPECT_EQ(after.outcome, SUCCESS);
        EXPECT_EQ(after.nStripHeight, 0);
        EXPECT_EQ(state.nNowPosOfPage, 500);
    }
}

TEST(StreamCrop, SplitsStripsThatAreTooLongForJpegOrForOneBlock)
{
    const auto heightsOf = [](const Pieces &held, const StreamCropRequest &request) {
        std::vector<int> heights;
        StreamCropState state;
        // Starts as if a strip had come before, to get into the loop. The height is noted after
        // each call, so the last strip is included.
        for (StreamCropAnswer answer = {GOES_ON}; answer.outcome == GOES_ON; heights.push_back(answer.nStripHeight)) {
            Result result;
            answer = JPGVeDoziCropStrip(held.page, request, state, &result.pDes);
        }
        return heights;
    };
    // 65408 is 511 * 128, the most whole blocks of 128 rows below JPEG's limit of 65535.
    EXPECT_EQ(heightsOf({DrawnPage(8, 70000), {70000}, false}, {.bJpegOut = true}), (std::vector{65408, 4592}));
    // Here the padding makes the size: 100 rows of source become 3000, given as 2480 and 520.
    EXPECT_EQ(heightsOf({DrawnPage(8, 100), {100}, false}, {false, true, 14000, 3000}), (std::vector{2480, 520}));
}

TEST(StreamCrop, WorksInPlaceAndTakesARawPageThroughJpegWhenItIsLongOrMemoryShort)
{
    // 319 rows with enough memory stay exact. 320 rows, or a refused block, send the page through
    // JPEG, which shows in the pixels.
    for (const auto &[nHeight, nBlocks] : {std::pair(319, INT32_MAX), std::pair(320, INT32_MAX), std::pair(319, 0)}) {
        const DrawnPage page = JpegSample(64, nHeight);
        DrawnPage memory = page;
        std::uint8_t *pDes = memory.data();
        StreamCropAnswer answer;
        bool bShort = false;
        {
            // Begins after the pages are drawn and ends before the expected one is made, so that
            // only the crop runs short.
            const ScarceHeap heap(nBlocks);
            answer = JPGVeDoziCrop(memory.View(), {10, 10}, {false, true, 64, nHeight - 1}, &pDes);
            bShort = heap.HasRefused();
        }
        ASSERT_EQ(answer.outcome, SUCCESS);
        ASSERT_EQ(answer.rows.pPixels, memory.data());
        // Which way was taken follows from whether a block was refused, not from the limit that
        // was set.
        const DrawnPage expected = nHeight < 320 && !bShort ? page : Djpeg(Cjpeg(page, "-quality 82 -sample 1x2"));
        EXPECT_TRUE(SamePixels(answer.rows, expected.View().Region(0, 0, 64, nHeight - 1)));
    }
    const std::string stream = Cjpeg(JpegSample(64, 300));
    // Room for the decoded rows, with the stream at its start: the result overwrites its own
    // source.
    std::vector<std::uint8_t> memory(64 * 300 * 3);
    std::uint8_t *pDes = memory.data();
    std::ranges::copy(stream, pDes);
    EXPECT_TRUE(SamePixels(JPGVeDoziCrop(JpegBytes(pDes, stream.size()), DPI, {}, &pDes).rows, Djpeg(stream).View()));
}

TEST(StreamCrop, EncodesALongPageInItsPlaceAsWellAsElsewhere)
{
    DrawnPage page = JpegSample(64, 320);
    const StreamCropRequest request = {.bJpegOut = true, .byQuality = 12};
    Result result;
    // Has to run first, since the second call overwrites the page it reads.
    const std::uint32_t ulSize = JPGVeDoziCrop(page.View(), {10, 10}, request, &result.pDes).ulJpegSize;
    std::uint8_t *pDes = page.data();
    EXPECT_EQ(JPGVeDoziCrop(page.View(), {10, 10}, request, &pDes).ulJpegSize, ulSize);
    EXPECT_TRUE(std::ranges::equal(JpegBytes(pDes, ulSize), JpegBytes(result.pDes, ulSize)));
}

TEST(StreamCrop, TellsOfBadRequestsAndDamagedPages)
{
    const auto outcomeOf = [](auto source, const StreamCropRequest &request, Resolution resolution = DPI) {
        Result result;
        const Outcome outcome = JPGVeDoziCrop(source, resolution, request, &result.pDes).outcome;
        // Memory is handed out exactly when the crop succeeds.
        EXPECT_EQ(result.pDes == nullptr, outcome.Failed());
        return outcome;
    };
    const DrawnPage scan = Scan();
    // A bad sampling matters only when JPEG is written, so the same value passes in the next line.
    EXPECT_EQ(outcomeOf(scan.View(), {.bJpegOut = true, .byQuality = 0x50}), BAD_DATA);
    EXPECT_EQ(outcomeOf(scan.View(), {.byQuality = 0x50}), SUCCESS);
    EXPECT_EQ(outcomeOf(scan.View(), {.bCrop = true}, {0, 0}), ENGINE_FAILED);
    EXPECT_EQ(outcomeOf(scan.As(Format::BW).View(), {}), UNSUPPORTED_BITS);
    EXPECT_EQ(outcomeOf(scan.View(), {false, true, INT32_MAX, INT32_MAX}), NO_MEMORY);
    // The same height of 65521 is refused with one outcome when it is asked for and with another
    // when the page itself has it.
    EXPECT_EQ(outcomeOf(scan.View(), {false, true, 8, 65521, {}, Format::RGB, true}), UNSUPPORTED_BITS);
    EXPECT_EQ(outcomeOf(DrawnPage(1, 65521).View(), {.bJpegOut = true}), UNSUPPORTED_DATA);
    // 32761 columns take 4096 MCUs of 8, and 128 rows take 16, which makes 65,536, one more than
    // the 16 bits of a restart interval hold. The 129th row is what calls for intervals.
    EXPECT_EQ(outcomeOf(DrawnPage(32761, 129).View(), {.bJpegOut = true}), ENGINE_FAILED); // 65,536 MCUs a block
    const std::string stream = Cjpeg(scan);
    EXPECT_EQ(outcomeOf(BytesOf(stream).first(stream.size() / 2), {}), JPEG_DAMAGED);

    Pieces held(scan, {250, 250}, true);
    const std::string narrow = Cjpeg(JpegSample(100, 250));
    // The second piece now decodes to 100 columns instead of 260.
    held.pieces[1].bytes = BytesOf(narrow);
    StreamCropState state;
    Result result;
    EXPECT_EQ(JPGVeDoziCropStrip(held.page, {}, state, &result.pDes).outcome, GOES_ON);
    EXPECT_EQ(JPGVeDoziCropStrip(held.page, {}, state, &result.pDes).outcome, BAD_DATA);
    // The failed piece does not move the position on.
    EXPECT_EQ(state.nNowPosOfPage, 250);
}

TEST(StreamCrop, ALackOfMemoryIsNeverAnotherPage)
{
    const std::string source = Cjpeg(Scan());
    const StreamCropRequest request = {true, true, 240, 400, {}, Format::RGB, true, BEST};
    Result whole;
    const std::uint32_t ulSize = JPGVeDoziCrop(BytesOf(source), DPI, request, &whole.pDes).ulJpegSize;
    // Allows one block more each time until a run needs no refusal. Each run must either report
    // the lack of memory or give the very bytes of the unhindered one; NO_MEMORY without a refusal
    // is a failure too.
    for (int nBlocks = 0;; ++nBlocks) {
        Result result;
        const ScarceHeap heap(nBlocks);
        const StreamCropAnswer answer = JPGVeDoziCrop(BytesOf(source), DPI, request, &result.pDes);
        if (answer.outcome != NO_MEMORY || !heap.HasRefused()) { // libjpeg-turbo makes do with smaller blocks
            ASSERT_EQ(answer.outcome, SUCCESS) << nBlocks;
            ASSERT_TRUE(std::ranges::equal(JpegBytes(result.pDes, answer.ulJpegSize), JpegBytes(whole.pDes, ulSize)));
        }
        if (!heap.HasRefused())
            break;
    }
}

// In a process of its own, since libjpeg-turbo stays switched off. Callers compare the bytes.
TEST(StreamCrop, TheOwnCodecWritesStreamsThatOthersRead)
{
    const auto crop = [] {
        jpeg::jpgDoRunLibJPEG(true);
        const DrawnPage scan = Scan();
        uLong ulSum = 0;
        // The four samplings, each with quality step 13.
        for (const int nSampling : {0x00, 0x10, 0x20, 0x30}) {
            Result result;
            const StreamCropRequest request = {
                .bCrop = true, .bJpegOut = true, .byQuality = std::uint8_t(nSampling | 13)};
            const StreamCropAnswer answer = JPGVeDoziCrop(scan.View(), DPI, request, &result.pDes);
            // A check in the child cannot report to the parent, so a picture too far from the
            // expected one ends it with code 1.
            if (MeanDifference(PixelsOf(answer, result.pDes), Expected(scan, WIDTH, HEIGHT, Format::RGB)) > 8)
                std::_Exit(1);
            ulSum = crc32(ulSum, result.pDes, answer.ulJpegSize);
        }
        // EXPECT_EXIT matches what the child writes to stderr. That stream is unbuffered, so the
        // sum gets out although _Exit flushes nothing.
        std::fprintf(stderr, "%08lX", ulSum);
        std::_Exit(0);
    };
    EXPECT_EXIT(crop(), testing::ExitedWithCode(0), "8EA24118");
}
