/*
 * Puts black and white pages through the Group 4 coder and checks what comes back, as a bare
 * stream and as a TIFF file with 168 bytes before the stream. A Bitmap is drawn, Save passes a
 * copy of its rows to SaveBWToG4Tiff, and the size bytes in the returned record tell how much of
 * the output block counts. That output is decoded and compared pixel by pixel, or held against
 * exact bytes. The other tests cover refused calls, short memory, who owns the page afterwards,
 * the debug images and the header that SaveG4Tiff writes.
 */
#include "bilevel/g4/G4Tiff.h"

#include "base/Buffer.h"
#include "support/DebugLog.h"
#include "support/DecodeTiff.h"
#include "support/Files.h"
#include "support/Scans.h"
#include "support/ScarceMemory.h"

#include <algorithm>
#include <cstring>
#include <gtest/gtest.h>
#include <random>
#include <string>
#include <utility>
#include <vector>

namespace
{
using Bytes = std::vector<std::uint8_t>;

// The highest bit of a byte is the leftmost pixel, 1 is white.
struct Bitmap {
    // The line length stays changeable apart from the width, so a test can describe lines too
    // short for their pixels.
    std::uint32_t unWidth, unHeight, unBytesPerLine;
    Bytes rows;

    // Starts as a white page, padding included. Ten pixels need (10 + 7) / 8 = 2 bytes a line. The
    // size of rows is computed from the member unBytesPerLine, which therefore has to be declared
    // before it.
    Bitmap(std::uint32_t unWidth, std::uint32_t unHeight, std::uint32_t unPadding = 0)
        : unWidth(unWidth), unHeight(unHeight), unBytesPerLine((unWidth + 7) / 8 + unPadding),
          rows(std::size_t(unBytesPerLine) * unHeight, 0xFF)
    {
    }
    // Takes the address from outside because the coder gets a copy of the rows, not the vector
    // itself.
    ConstPage View(const std::uint8_t *pRows) const
    {
        return {pRows, int(unWidth), int(unHeight), int(unBytesPerLine), Format::BW};
    }
    bool IsBlack(std::uint32_t x, std::uint32_t y) const
    {
        // For x = 10 this reads byte 1 of the line and shifts it by 7 - 2 = 5. A cleared bit is
        // black, hence the negation.
        return !(rows[std::size_t(y) * unBytesPerLine + x / 8] >> (7 - x % 8) & 1);
    }
    // Only clears bits, so a second drawing adds to the first. Pixels are visited line by line
    // from the left, which makes drawings that use a random generator repeatable.
    template <class IsBlackAt> void Draw(IsBlackAt isBlackAt)
    {
        for (std::uint32_t y = 0; y < unHeight; ++y)
            for (std::uint32_t x = 0; x < unWidth; ++x)
                if (isBlackAt(x, y))
                    rows[std::size_t(y) * unBytesPerLine + x / 8] &= std::uint8_t(~(0x80 >> x % 8));
    }
};

// What one call left behind: its answer, the record it wrote and the block that the page pointer
// ended up with.
struct Saved {
    std::int32_t lResult;
    NIDATA ni{};
    Buffer<std::uint8_t> output;

    // Joins the three size bytes of the record into 24 bits, so nothing above 0xFFFFFF can be
    // told.
    std::uint32_t Size() const
    {
        const NIBWOUTPUT &bw = ni.OutImage.BW;
        return std::uint32_t(bw.G4SizeHighByte << 16 | bw.G4SizeMedianByte << 8 | bw.G4SizeLowByte);
    }
    // Copies as many bytes as the record states. When the stated size is capped, this is less than
    // the whole stream.
    Bytes Output() const { return Bytes(output.get(), output.get() + Size()); }
};

// Hands the page over in a block of the library, as the exports do.
Saved Save(const Bitmap &page, std::uint8_t byCompression)
{
    Saved result;
    result.ni.InImage.XRes = 300;
    result.ni.InImage.YRes = 200;
    result.ni.OutImage.BW.Compression = byCompression;
    // Ownership leaves the Buffer here because the call may exchange the block behind pPage.
    // Whichever block pPage names afterwards is taken over again below, so both success and
    // failure release it once.
    std::uint8_t *pPage = MakeBuffer<std::uint8_t>(page.rows.size()).release();
    std::memcpy(pPage, page.rows.data(), page.rows.size());
    result.lResult = SaveBWToG4Tiff(page.View(pPage), result.ni, &pPage);
    result.output = Buffer<std::uint8_t>(pPage);
    return result;
}

Bitmap Decode(const Bytes &file)
{
    DecodedPage decoded = DecodeTiff(file);
    // Built without padding, so the decoder's rows must be (width + 7) / 8 bytes long for IsBlack
    // to find the right pixels.
    Bitmap page(decoded.unWidth, decoded.unHeight);
    page.rows = std::move(decoded.rows);
    return page;
}

void ExpectSamePixels(const Bitmap &page, const Bitmap &decoded)
{
    // The sizes must agree first, since the loop below uses the page's coordinates on both
    // bitmaps. A failed ASSERT leaves only this function, and the caller carries on.
    ASSERT_EQ(decoded.unWidth, page.unWidth);
    ASSERT_EQ(decoded.unHeight, page.unHeight);
    // Counting gives one message for a bad page instead of one for each wrong pixel.
    std::size_t nDifferent = 0;
    for (std::uint32_t y = 0; y < page.unHeight; ++y)
        for (std::uint32_t x = 0; x < page.unWidth; ++x)
            nDifferent += page.IsBlack(x, y) != decoded.IsBlack(x, y);
    EXPECT_EQ(nDifferent, 0u);
}

void ExpectDecodes(const Bitmap &page)
{
    // Save copies the rows each time, so neither call sees what the other did to its block.
    const Saved tiff = Save(page, BWCOMPRESSION_G4TIFF), raw = Save(page, BWCOMPRESSION_G4RAW);
    ASSERT_EQ(tiff.lResult, 0);
    ASSERT_EQ(raw.lResult, 0);
    ExpectSamePixels(page, Decode(tiff.Output()));
    const Bytes file = tiff.Output();
    // Past the header, the file has to hold the same bytes as the bare stream, so decoding the
    // file vouches for both forms.
    EXPECT_EQ(Bytes(file.begin() + 168, file.end()), raw.Output());
}
} // namespace

TEST(G4Tiff, DecodesToTheSamePixels)
{
    // A fixed seed draws the same pages on each run, so a failure can be repeated.
    std::mt19937 random(1);
    const struct {
        const char *szName;
        // A plain function pointer takes only lambdas without captures, so the generator is handed
        // in as an argument.
        bool (*pfnIsBlack)(std::uint32_t, std::uint32_t, std::mt19937 &);
    } DRAWINGS[] = {
        {"white", [](auto, auto, auto &) { return false; }},
        {"black", [](auto, auto, auto &) { return true; }},
        {"checkerboard", [](auto x, auto y, auto &) { return (x + y) % 2 == 0; }},
        {"noise", [](auto, auto, auto &random) { return random() % 2 == 0; }},
        {"specks", [](auto, auto, auto &random) { return random() % 40 == 0; }},
        {"diagonals", [](auto x, auto y, auto &) { return (x + 3 * y) % 17 < 5; }},
    };
    for (const auto &c : DRAWINGS)
        for (std::uint32_t unWidth = 1; unWidth < 140; ++unWidth) {
            SCOPED_TRACE(c.szName + std::string(" ") + std::to_string(unWidth));
            // Height and padding vary with the width: 20 pixels give 1 row and 2 spare bytes, a
            // line of 3 + 2 = 5 bytes. The widths run through each remainder of 8 many times.
            Bitmap page(unWidth, 1 + unWidth % 20, unWidth % 3);
            page.Draw([&](std::uint32_t x, std::uint32_t y) { return c.pfnIsBlack(x, y, random); });
            ExpectDecodes(page);
            // The assertions in the helpers do not end this loop, so it stops itself at the first
            // page that fails.
            if (HasFailure())
                return;
        }
}

TEST(G4Tiff, KeepsEveryPixelOfANoisyPage) // its stream is several times as long as the page
{
    std::mt19937 random(2);
    // The rows take 150 * 1500 = 225,000 bytes. A result confined to that room would lose the end
    // of the stream and fail to decode.
    Bitmap page(1200, 1500);
    page.Draw([&](std::uint32_t, std::uint32_t) { return random() % 2 == 0; });
    ExpectDecodes(page);
}

TEST(G4Tiff, DecodesScans)
{
    for (const char *szFile : {"title-page-bw", "landscape-bw", "upside-down-bw", "receipt-600-bw"}) {
        SCOPED_TRACE(szFile);
        DrawnPage scan = ScanNamed(szFile);
        Bitmap page(scan.ni.InImage.Pixel, scan.ni.InImage.Line);
        // The scan's rows replace the white ones while the line length stays as the constructor
        // computed it, so the scan must come without padding.
        page.rows = std::move(scan.pixels);
        ExpectDecodes(page);
    }
}

TEST(G4Tiff, HandsTheStreamOver)
{
    Bitmap black(8, 2), wide(10, 5);
    black.Draw([](auto, auto) { return true; });
    wide.unBytesPerLine = 1; // holds 8 pixels
    // In the all-white pages a line costs a single 1 bit, as it repeats the white line assumed
    // above the page. Eight lines give 0xFF, followed by the end mark, 000000000001 twice, which
    // makes 00 10 01.
    const struct {
        const char *szName;
        Bitmap page;
        // The black page traced: 001 announces two runs, 00110101 is white 0 and 000101 is black
        // 8. The second line repeats both edges with 11. With the 24 bits of the end mark that is
        // 43 bits, so 6 bytes, the last filled up with zeros.
        Bytes stream;
    } PAGES[] = {
        {"white", Bitmap(16, 8), {0xFF, 0x00, 0x10, 0x01}},
        {"one pixel", Bitmap(1, 1), {0x80, 0x08, 0x00, 0x80}},
        {"black", black, {0x26, 0xA2, 0xE0, 0x02, 0x00, 0x20}},
        {"lines shorter than the width", wide, {0xF8, 0x00, 0x80, 0x08}},
    };
    for (const auto &c : PAGES) {
        SCOPED_TRACE(c.szName);
        const Saved raw = Save(c.page, BWCOMPRESSION_G4RAW), tiff = Save(c.page, BWCOMPRESSION_G4TIFF);
        EXPECT_EQ(raw.lResult, 0);
        EXPECT_EQ(raw.Output(), c.stream);
        EXPECT_EQ(tiff.Size(), c.stream.size() + 168);
        // A line of 1 byte caps the width of 10 at 8 pixels, and the file has to state the 8.
        EXPECT_EQ(Decode(tiff.Output()).unWidth, std::min(c.page.unWidth, c.page.unBytesPerLine * 8));
    }
}

TEST(G4Tiff, ReportsTheLargestSizeForAResultBeyondIt)
{
    // At 3 bits a pixel, 48,000,000 pixels make 18,000,000 bytes, more than the 16,777,215 that
    // three size bytes can express.
    Bitmap page(8000, 6000); // a checkerboard takes 3 bits a pixel
    // Alternate lines hold 10101010 and 01010101, so each pixel differs from its neighbours
    // beside, above and below.
    for (std::size_t n = 0; n < page.rows.size(); ++n)
        page.rows[n] = n / page.unBytesPerLine % 2 ? 0x55 : 0xAA;
    const Saved result = Save(page, BWCOMPRESSION_G4RAW);
    EXPECT_EQ(result.lResult, 0);
    // Only the stated size is looked at, as Output() would copy just a part of this stream.
    EXPECT_EQ(result.Size(), 0xFFFFFFu);
}

TEST(G4Tiff, LeavesThePageAloneWhenItCannotCodeIt)
{
    const struct {
        const char *szName;
        std::uint8_t byCompression;
        int nWidth, nHeight, nBytesPerLine;
        // The sizes in the last row describe far more than the two bytes that exist, so the call
        // has to fail before it reads pixels by them.
        std::int32_t lResult;
    } CALLS[] = {
        {"not to be compressed", BWCOMPRESSION_NONE, 8, 2, 1, ERR_NOTSUPPORT},
        {"unknown compression", 3, 8, 2, 1, ERR_NOTSUPPORT},
        {"no width", BWCOMPRESSION_G4RAW, 0, 2, 1, ERR_BADVALUE},
        {"no rows", BWCOMPRESSION_G4RAW, 8, 0, 1, ERR_BADVALUE},
        {"no bytes in a row", BWCOMPRESSION_G4TIFF, 8, 2, 0, ERR_BADVALUE},
        {"no memory", BWCOMPRESSION_G4TIFF, INT32_MAX, INT32_MAX, INT32_MAX, ERR_LOWMEMORY},
    };
    for (const auto &c : CALLS) {
        SCOPED_TRACE(c.szName);
        std::uint8_t aRows[] = {1, 2}, *pPage = aRows;
        NIDATA ni{};
        ni.OutImage.BW.Compression = c.byCompression;
        const NIDATA before = ni;
        EXPECT_EQ(SaveBWToG4Tiff({aRows, c.nWidth, c.nHeight, c.nBytesPerLine, Format::BW}, ni, &pPage), c.lResult);
        EXPECT_EQ(pPage, aRows);
        // Compares the whole record byte by byte, so a size or any other field written before the
        // refusal would show up.
        EXPECT_EQ(std::memcmp(&ni, &before, sizeof ni), 0);
    }
}

TEST(G4Tiff, AnswersShortMemory)
{
    const Bitmap page(16, 8);
    // Each round grants one block more, so the call fails at its first, second and third request
    // in turn.
    for (int nBlocks = 0; nBlocks < 3; ++nBlocks) {
        SCOPED_TRACE(nBlocks);
        // Made before ScarceMemory begins, so the page's own block is not among those granted or
        // counted by Live(). The Bitmap lends only its measurements; the zero-filled rows are
        // black.
        std::uint8_t *const pPage = MakeBuffer<std::uint8_t>(page.rows.size(), ZERO_FILLED).release(), *pResult = pPage;
        NIDATA ni{};
        ni.OutImage.BW.Compression = BWCOMPRESSION_G4RAW;
        const ScarceMemory scarce(nBlocks);
        EXPECT_EQ(SaveBWToG4Tiff(page.View(pPage), ni, &pResult), ERR_LOWMEMORY);
        EXPECT_EQ(pResult, pPage); // also when only the block for the result is missing
        EXPECT_EQ(ScarceMemory::Live(), 0);
        // After a failure the page still belongs to the caller, who has to free it.
        FreeMemory(pResult);
    }
}

TEST(G4Tiff, LeavesACallersOwnMemoryToTheCaller)
{
    std::uint8_t aRows[] = {0xFF, 0xFF}, *pPage = aRows; // not from any allocator
    NIDATA ni{};
    ni.OutImage.BW.Compression = BWCOMPRESSION_G4RAW;
    ASSERT_EQ(SaveBWToG4Tiff(PackedView(aRows, 8, 2, Format::BW), ni, &pPage), 0);
    // The array lies on the stack, so the call must put its own block into pPage without freeing
    // the old one. The new block is the caller's to free.
    ASSERT_NE(pPage, aRows);
    // Two white lines give 11, and the end mark begins with zeros: 1100 0000.
    EXPECT_EQ(pPage[0], 0xC0);
    FreeMemory(pPage);
}

TEST(G4Tiff, ShowsItsStepsAsDebugImages)
{
    // Has to exist before Save, as the images are written during the call.
    const DebugLog log(DEBUG_IMAGES | 9);
    Bitmap page(20, 3);
    page.Draw([](auto x, auto) { return x == 3; });
    const Saved result = Save(page, BWCOMPRESSION_G4TIFF);
    const auto pixels = [&](const char *szName) {
        const std::string file = ReadFile(log.Folder() + "/" + szName);
        // A file with nothing after its header yields no bytes, so the comparison fails cleanly
        // instead of starting behind the end.
        return file.size() > 168 ? Bytes(file.begin() + 168, file.end()) : Bytes();
    };
    // One byte a pixel for 20 by 3 pixels. The black column lies at 3, 23 and 43, shown as 0 on
    // 255 in one image and as 1 on 0 in the other.
    Bytes gray(60, 255), black(60, 0);
    for (std::size_t n = 3; n < 60; n += 20)
        gray[n] = 0, black[n] = 1;
    EXPECT_EQ(pixels("BP_BinaryImg.tif"), gray);
    EXPECT_EQ(pixels("BP_BinaryImg2.tif"), black);
    // 001 1000 010 1, then 111 for each row below, then the end of the page, of which the image has room for all.
    const Bytes stream = {0x30, 0xBF, 0x80, 0x08, 0x00, 0x80};
    Bytes packed = stream, bits;
    // Three lines of 20 pixels take 3 bytes each. The 6 bytes of the stream are filled up to 9
    // with zeros.
    packed.resize(9);
    // Spreads the first 60 bits to one byte each, highest bit first, the way the second image
    // shows the stream.
    for (std::size_t n = 0; n < 60; ++n)
        bits.push_back(packed[n / 8] >> (7 - n % 8) & 1);
    EXPECT_EQ(pixels("BP_pBWG4.tif"), packed);
    EXPECT_EQ(pixels("BP_pGrayG4.tif"), bits);
    EXPECT_EQ(pixels("Image_G4test.tif"), stream);
    // The count is in bits: 11 for the first line, 3 for each of the two below and 24 for the end
    // mark.
    EXPECT_NE(log.Text().find("g4Code=41\n"), std::string::npos);
    EXPECT_EQ(result.Size(), 168 + stream.size());
}

TEST(SaveG4Tiff, WritesTheHeader)
{
    const Bytes stream = {1, 2, 3};
    Bytes output(168 + 3);
    const TestFolder folder;
    ASSERT_EQ(SaveG4Tiff(stream.data(), 3, {stream.data(), 10, 5, 1, Format::BW}, {300, 200},
                         folder.File("a.tif").c_str(), output.data()),
              0);
    // The 11 entries of 12 bytes start at byte 10 and end at 142. Four zero bytes say that no
    // further directory follows. The resolutions stand at 146 and 154 as 300 / 1 and 200 / 1, and
    // six zero bytes fill up to the stream at 168.
    const Bytes expected = {'I', 'I', 42, 0, 8,  0, 0, 0, 11,  0,       //
                            254, 0,   4,  0, 1,  0, 0, 0, 0,   0, 0, 0, //
                            0,   1,   4,  0, 1,  0, 0, 0, 8,   0, 0, 0, // as many pixels as a line of one byte holds
                            1,   1,   4,  0, 1,  0, 0, 0, 5,   0, 0, 0, //
                            2,   1,   3,  0, 1,  0, 0, 0, 1,   0, 0, 0, //
                            3,   1,   3,  0, 1,  0, 0, 0, 4,   0, 0, 0, //
                            6,   1,   3,  0, 1,  0, 0, 0, 0,   0, 0, 0, //
                            17,  1,   4,  0, 1,  0, 0, 0, 168, 0, 0, 0, //
                            21,  1,   3,  0, 1,  0, 0, 0, 1,   0, 0, 0, //
                            23,  1,   4,  0, 1,  0, 0, 0, 3,   0, 0, 0, //
                            26,  1,   5,  0, 1,  0, 0, 0, 146, 0, 0, 0, //
                            27,  1,   5,  0, 1,  0, 0, 0, 154, 0, 0, 0, //
                            0,   0,   0,  0, 44, 1, 0, 0, 1,   0, 0, 0, 200, 0, 0, //
                            0,   1,   0,  0, 0,  0, 0, 0, 0,   0, 0, 1, 2,   3};
    EXPECT_EQ(output, expected);
    EXPECT_EQ(ReadFile(folder.File("a.tif")), std::string(expected.begin(), expected.end()));
}

TEST(SaveG4Tiff, AnswersByItsArguments)
{
    const std::uint8_t aStream[] = {1};
    const struct {
        const char *szName;
        const std::uint8_t *pStream;
        std::int32_t nWidth, nHeight, nBytesPerLine;
        Format format;
        std::int32_t lResult;
    } CALLS[] = {
        {"gray", aStream, 8, 1, 8, Format::GRAY, 0},
        {"colour", aStream, 8, 1, 24, Format::RGB, 0},
        {"no stream comes before wrong bits", nullptr, 8, 1, 1, Format::NONE, ERR_BADVALUE},
        {"no width", aStream, 0, 1, 1, Format::BW, ERR_BADVALUE},
        {"no height", aStream, 8, 0, 1, Format::BW, ERR_BADVALUE},
        {"no line", aStream, 8, 1, 0, Format::BW, ERR_BADVALUE},
        {"four bytes", aStream, 8, 1, 32, Format::RGBX, ERR_NOTSUPPORT},
        {"no format", aStream, 8, 1, 4, Format::NONE, ERR_NOTSUPPORT},
    };
    for (const auto &c : CALLS) {
        SCOPED_TRACE(c.szName);
        Bytes output(169, 0);
        // A null path is no error: the gray and colour rows still answer 0 with the output filled.
        EXPECT_EQ(SaveG4Tiff(c.pStream, 1, {aStream, c.nWidth, c.nHeight, c.nBytesPerLine, c.format}, {300, 300},
                             nullptr, output.data()),
                  c.lResult);
        // The buffer must change exactly when the call succeeds, so a refusal may not leave half a
        // header in it.
        EXPECT_EQ(output == Bytes(169, 0), c.lResult != 0);
    }
}

TEST(SaveG4Tiff, SucceedsWhenTheFileCannotBeWritten)
{
    const DebugLog log(1);
    const std::uint8_t byStream = 7;
    Bytes output(169);
    // The output in memory counts as the result. A path that cannot be written costs only a line
    // in the log.
    EXPECT_EQ(SaveG4Tiff(&byStream, 1, {&byStream, 8, 1, 1, Format::BW}, {300, 300}, "/nowhere/a.tif", output.data()),
              0);
    EXPECT_EQ(output[168], 7);
    EXPECT_NE(log.Text().find("Save tiff file \"/nowhere/a.tif\" failed.\n"), std::string::npos);
}
