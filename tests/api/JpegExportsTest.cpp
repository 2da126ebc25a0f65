/*
 * Compares the streams and pixels of the exported JPEG encoder and decoder with what the helpers
 * Cjpeg and Djpeg give for the same picture. ToBeEncoded fills in a page's record, Encoded turns
 * the page into a stream, and a Reader keeps one stream together with the NIDATA that the decoder
 * updates from call to call. Reading by strips depends on that record: OutImage.InternalUse is
 * nonzero while a picture stays open, so the same Reader has to go on until the last strip or
 * Close. The fixture starts the library for each test and compares the live heap blocks
 * afterwards.
 */
#include "base/Settings.h"
#include "jpeg/stream/Segments.h"
#include "support/DebugLog.h"
#include "support/Jpegs.h"
#include "support/ScarceHeap.h"
#include "support/ShortBuffer.h"

#include <cstring>
#include <gtest/gtest.h>

using namespace std::string_literals;

namespace
{
// The page comes by value, so the caller's own record stays as it was. Compression is set for gray
// and colour alike, but the quality goes only into the half that fits the page's format.
DrawnPage ToBeEncoded(DrawnPage page, int nQuality = 11)
{
    NIOUTIMAGE &out = page.ni.OutImage;
    out.Gray.Compression = out.Color.Compression = JPEGCOMPRESSION;
    (page.View().IsColor() ? out.Color.JPEGQuality : out.Gray.JPEGQuality) = std::uint8_t(nQuality);
    return page;
}

// The destination starts as null, so the block comes from the encoder. After a refusal the size is
// expected to be 0 and the text is therefore empty.
std::string Encoded(DrawnPage page, Outcome expected = SUCCESS)
{
    Result result;
    std::uint32_t ulSize = 0;
    EXPECT_EQ(Call(JpegEncoder, page.data(), &result.pDes, &page.ni, &ulSize), expected);
    return StringOf({result.pDes, ulSize});
}

// A caller with its record, which decodes one stream.
struct Reader {
    std::string stream;
    // Has to live across calls: the decoder leaves the picture's description and InternalUse here
    // and checks both at the next strip.
    NIDATA ni = {};
    DrawnPage lines = {};

    // Leaves the strip fields as they stand, so a caller that needs its own destination sets them
    // itself. A null pDes asks for the headers only.
    Outcome Into(std::uint8_t **pDes)
    {
        const auto ulSize = std::uint32_t(stream.size());
        return Call(JpegDecoder, BytesOf(stream).data(), pDes, &ni, &ulSize);
    }
    // Both strip fields are written at every call, so a strip asked for earlier cannot leak into a
    // reading of the whole picture, which is nLines = 0.
    Outcome Read(int nStart = 0, int nLines = 0)
    {
        ni.OutImage.JpegStripStart = std::uint16_t(nStart);
        ni.OutImage.JpegStripLines = std::uint16_t(nLines);
        Result result;
        const Outcome outcome = Into(&result.pDes);
        // The format is taken from the record after the call, since the decoder may deliver
        // another one than was asked for.
        const ConstPage all = result.View(ni, FormatOfMode(ni.InImage.ScanMode));
        // A strip's lines begin at the top of the destination, while the record gives the height
        // of the whole picture. The last strip can be shorter: start 96 with 16 lines in a picture
        // of 100 gives min(16, 4) = 4 lines.
        lines =
            all ? DrawnPage(all.Region(0, 0, all.nWidth, nLines ? std::min(nLines, all.nHeight - nStart) : all.nHeight))
                : DrawnPage();
        return outcome;
    }
    // A call with neither source nor destination ends the picture that the record holds open and
    // sets InternalUse to 0.
    Outcome Close() { return Call(JpegDecoder, nullptr, nullptr, &ni); }
};

// Only the own codec reads a stream whose height stands at its end.
std::string ForOwnCodec(std::string stream)
{
    // In a frame header the height follows two bytes of marker, two of length and one of
    // precision, hence 2 + 2 + 1 = 5.
    const std::size_t nHeight = PlaceOfMarker(stream, jpeg::SOF0) + 5;
    // The last two bytes are the end marker, and the DNL segment has to stand before it. The
    // height must be copied before the next line overwrites it; the insertion lies behind nHeight,
    // so that offset stays right.
    stream.insert(stream.size() - 2, JpegSegment(jpeg::DNL, stream.substr(nHeight, 2)));
    return stream.replace(nHeight, 2, "\0\0"s);
}

class JpegExports : public testing::Test
{
  protected:
    void TearDown() override { EXPECT_LE(ScarceHeap::LiveBlocks(), m_nLiveBefore); }

    const StartedLibrary m_library;
    const std::string m_stream = Cjpeg(JpegSample(70, 100));

  private:
    // Declared last and so initialised last: the blocks of m_library and m_stream are already in
    // this count, and both members are still alive when TearDown compares.
    const int m_nLiveBefore = ScarceHeap::LiveBlocks();
};
} // namespace

TEST_F(JpegExports, EncodeAsCjpegDoes)
{
    // One byte holds quality and sampling together, so 0xBB has to give the same stream as quality
    // 77 with 2x2 sampling.
    const struct {
        Format format;
        int nQuality;
        const char *szOptions;
    } CASES[] = {
        {Format::GRAY, 0x00, "-quality 20 -sample 2x1"},
        {Format::RGB, 0x1F, "-quality 98 -sample 1x1"},
        {Format::RGBX, 0x25, "-quality 46 -sample 1x2"},
        {Format::XRGB, 0xBB, "-quality 77 -sample 2x2"},
    };
    for (const auto &c : CASES) {
        const DrawnPage page = ToBeEncoded(JpegSample(301, 203, c.format), c.nQuality);
        // The density in a JFIF stream begins at byte 13: 2 for the start marker, 2 for the
        // segment marker, 2 for its length, 5 for the identifier and 2 for the version. The five
        // bytes replaced are the unit and two big-endian numbers, 0x00C8 = 200 each.
        const std::string expected =
            Cjpeg(page, "-baseline "s + c.szOptions).replace(13, 5, "\x01\0\xC8\0\xC8"s); // 200 dpi
        EXPECT_TRUE(Encoded(page) == expected) << c.szOptions;
        EXPECT_TRUE(Encoded(page.AsRegion(5, 3)) == expected) << c.szOptions;
    }
}

TEST_F(JpegExports, EncodeInPlaceAndWriteTheRecord)
{
    DrawnPage page = ToBeEncoded(JpegSample(70, 100));
    const std::string expected = Encoded(page);
    // Set only after the expected stream was made, so the comparison also shows that this mode
    // leaves the stream's bytes alone.
    page.ni.OutImage.OutMode = JPEGCOMPACT;
    std::uint8_t *pDes = page.data();
    std::uint32_t ulSize = 0;
    ASSERT_EQ(Call(JpegEncoder, page.data(), &pDes, &page.ni, &ulSize), SUCCESS);
    EXPECT_TRUE(StringOf({page.data(), ulSize}) == expected);
    // The encoder adds its flags to the mode it was given. The unary plus hands the macro a value
    // in place of a reference into the record.
    EXPECT_EQ(+page.ni.OutImage.OutMode, JPEGCOMPACT | JPEGACCESS | COLORIMAGE);
    EXPECT_EQ(+page.ni.OutImage.ImageHeight, 100u);

    Result result;
    ASSERT_EQ(Call(JpegEncoder, page.data(), &result.pDes, &page.ni, &ulSize), SUCCESS);
    // The page now holds a stream in place of pixels, so only the block is looked at: it must have
    // 4 << 20 = 4194304 bytes more than the stream takes.
    EXPECT_GE(SizeOfBlock(result.pDes, false), ulSize + (4u << 20));
}

TEST_F(JpegExports, NeverWriteAStreamBehindItsRoom)
{
    DrawnPage page = ToBeEncoded(JpegSample(200, 200), JPEGSAMPLING_1X1 | 15);
    const std::string expected = Encoded(page);
    std::uint32_t ulSize = 0;
    Result ours;
    // Sixteen bytes are too few even for the headers, so success means that the encoder has put a
    // larger block into ours.pDes.
    ours.pDes = MakeBuffer<std::uint8_t>(16).release();
    ASSERT_EQ(Call(JpegEncoder, page.data(), &ours.pDes, &page.ni, &ulSize), SUCCESS);
    EXPECT_TRUE(StringOf({ours.pDes, ulSize}) == expected);

    const ShortBuffer shortBuffer;
    std::uint8_t *pDes = shortBuffer.get();
    // This memory cannot be exchanged for a larger block, so the write runs into its end and the
    // export reports the fault. ulSize still holds the size from the call before and has to be set
    // to 0.
    EXPECT_EQ(Call(JpegEncoder, page.data(), &pDes, &page.ni, &ulSize), FAULTED);
    EXPECT_EQ(ulSize, 0u);

    DrawnPage tiny = ToBeEncoded(DrawnPage(8, 8)); // smaller than the headers
    pDes = tiny.data();
    EXPECT_EQ(Call(JpegEncoder, tiny.data(), &pDes, &tiny.ni, &ulSize), BAD_DATA);
}

TEST_F(JpegExports, RefuseToEncodeWhatTheyCannot)
{
    // Each function spoils one field of a good record, so the outcome can only come from that
    // field. A width of 65536 is one more than the 16 bits in a JPEG header can hold.
    const struct {
        void (*pfnSpoil)(NIDATA &);
        Outcome expected;
    } CASES[] = {
        {[](NIDATA &ni) { ni.InImage.ScanMode = BWIMAGE; }, BAD_SCAN_MODE},
        {[](NIDATA &ni) { ni.InImage.BitsPerPixel = 1; }, UNSUPPORTED_FUNCTION},
        {[](NIDATA &ni) { ni.OutImage.Gray.Compression = 1; }, BAD_SCAN_MODE},
        {[](NIDATA &ni) { ni.OutImage.Gray.JPEGQuality = 0x4F; }, BAD_DATA},
        {[](NIDATA &ni) { ni.InImage.Line = 0; }, BAD_DATA},
        {[](NIDATA &ni) { ni.InImage.Pixel = 65536; }, UNSUPPORTED_DATA},
    };
    DrawnPage page;
    for (const auto &c : CASES) {
        SCOPED_TRACE(&c - CASES);
        page = ToBeEncoded(DrawnPage(20, 20));
        c.pfnSpoil(page.ni);
        EXPECT_EQ(Encoded(page, c.expected), "");
    }
    // The page still has the width 65536 of the last case, so NO_RECORD shows that the missing
    // arguments are noticed before the picture is judged.
    EXPECT_EQ(Call(JpegEncoder, page.data(), nullptr, &page.ni), NO_RECORD);
}

TEST_F(JpegExports, LeaveToTheOwnCodecWhatLibJpegRefuses)
{
    // libjpeg takes at most 65500 pixels a side, though the format allows 65535. The darker area
    // covers columns 65000 to 65534, so losing the far right would raise the mean difference.
    const DrawnPage page = ToBeEncoded(DrawnPage(65535, 3, Format::GRAY, 200).Fill(65000, 0, 535, 3, 50));
    Reader reader{Encoded(page)};
    ASSERT_EQ(reader.Read(), SUCCESS);
    EXPECT_LT(MeanDifference(reader.lines, page), 2);
    EXPECT_EQ(Encoded(ToBeEncoded(DrawnPage(8, 8))).find("Quillmarch"), std::string::npos); // for that call only
}

TEST_F(JpegExports, DecodeAsDjpegDoes)
{
    for (const char *szOptions : {"", "-grayscale", "-progressive", "-sample 4x1 -restart 1", "-rgb -arithmetic"})
        for (const Format asked : {Format::GRAY, Format::RGBX, Format::XRGB}) {
            SCOPED_TRACE(szOptions);
            // Neither 71 nor 37 is a multiple of 8, so the blocks at the right and lower edges are
            // only partly filled.
            Reader reader{Cjpeg(JpegSample(71, 37), szOptions)};
            reader.ni.OutImage.OutMode = std::uint16_t(asked);
            // BWIMAGE is wrong on purpose: the decoder has to replace it with the real format and
            // keep JPEGACCESS.
            reader.ni.InImage.ScanMode = JPEGACCESS | BWIMAGE;
            reader.ni.InImage.XRes = 150;
            ASSERT_EQ(reader.Read(), SUCCESS);
            const DrawnPage expected = Djpeg(reader.stream);
            EXPECT_EQ(MeanDifference(reader.lines, expected), 0);
            // The format asked for counts only when the stream has colour and the wish is not
            // gray. Asking for RGBX from a gray stream gives gray, and asking for gray leaves a
            // colour stream in colour.
            const Format format = expected.View().IsColor() && asked != Format::GRAY ? asked : expected.View().format;
            const NIINIMAGE in = reader.ni.InImage;
            EXPECT_EQ(in.ScanMode, JPEGACCESS | int(format));
            EXPECT_EQ(in.BitsPerPixel, LayoutOf(format).nBits);
            EXPECT_EQ(+in.BytesPerLine, 71u * in.Channels);
            EXPECT_EQ(+in.XRes, 150); // the stream has none
            // Only formats with four channels have a filler byte; for the others the loop ends at
            // once.
            for (std::size_t i = 0; in.Channels == 4 && i < reader.lines.pixels.size(); i += 4)
                ASSERT_EQ(reader.lines.pixels[i + LayoutOf(format).nPad], 0);
        }
}

// A scanner wrote the height that it had planned, and then fed another sheet.
TEST_F(JpegExports, DecodeTheLinesThatAreNamedAtTheEnd)
{
    for (const char *szOptions : {"-sample 2x2", "-progressive"}) {
        const std::string sound = Cjpeg(JpegSample(71, 96), szOptions);
        // These four bytes are height 0x0060 = 96 and width 0x0047 = 71, so nHeight + 1 is the low
        // byte of the height.
        const std::size_t nHeight = sound.find("\0\x60\0\x47"s);
        // 0x28 plans 40 lines, fewer than the 96 that are there, and 0x7F plans 127, more than
        // there are. Both have to end with 96.
        for (const char cPlanned : {'\x28', '\x7F'}) {
            Reader reader{std::string(sound).replace(nHeight + 1, 1, 1, cPlanned)};
            reader.stream.insert(sound.size() - 2, JpegSegment(jpeg::DNL, "\0\x60"s));
            EXPECT_EQ(reader.Read(), SUCCESS);
            EXPECT_EQ(MeanDifference(reader.lines, Djpeg(sound)), 0);
        }
    }
}

TEST_F(JpegExports, ReadOnlyTheHeadersWithoutADestination)
{
    Reader reader{Encoded(ToBeEncoded(JpegSample(70, 100)))};
    // No picture is open under this number; a call for the headers must neither look it up nor
    // change it.
    reader.ni.OutImage.InternalUse = 9;
    ASSERT_EQ(reader.Into(nullptr), SUCCESS);
    const NIINIMAGE in = reader.ni.InImage;
    // The record began as zeros, so these values come from the stream: a line has 3 x 70 = 210
    // bytes.
    EXPECT_EQ((std::vector<unsigned>{in.Pixel, in.Line, in.BytesPerLine, in.BitsPerPixel, in.ScanMode, in.YRes}),
              (std::vector<unsigned>{70, 100, 210, 24, COLORIMAGE, 200}));
    EXPECT_EQ(reader.ni.OutImage.InternalUse, 9);
}

TEST_F(JpegExports, DecodeOverTheStream)
{
    const DrawnPage expected = Djpeg(m_stream);
    const auto ulSize = std::uint32_t(m_stream.size());
    NIDATA ni = {};
    std::vector<std::uint8_t> own(expected.pixels.size());
    Result ours; // too small, so it moves
    ours.pDes = MakeBuffer<std::uint8_t>(ulSize).release();
    std::uint8_t *pOwn = own.data();
    // Source and destination are the same memory here, so no pixel may be written over bytes of
    // the stream that are still to be read.
    for (std::uint8_t **pDes : {&pOwn, &ours.pDes}) {
        std::ranges::copy(m_stream, *pDes);
        ASSERT_EQ(Call(JpegDecoder, *pDes, pDes, &ni, &ulSize), SUCCESS);
        EXPECT_TRUE(SamePixels(PackedView(*pDes, 70, 100, Format::RGB), expected.View()));
    }
}

TEST_F(JpegExports, GiveTheWholePictureStripByStrip)
{
    for (const std::string &stream : {m_stream, ForOwnCodec(m_stream), Cjpeg(JpegSample(70, 100), "-progressive")}) {
        Reader reader{stream};
        ASSERT_EQ(reader.Read(), SUCCESS);
        const DrawnPage whole = reader.lines;
        // In order; then without an id, going back, and leaving lines out.
        for (const int nStart : {0, 16, 32, 48, 64, 80, 96, 48, 16, 37, 90}) {
            ASSERT_EQ(reader.Read(nStart, 16), SUCCESS);
            EXPECT_TRUE(
                SamePixels(reader.lines.View(), whole.View().Region(0, nStart, 70, std::min(16, 100 - nStart))));
            EXPECT_EQ(reader.ni.OutImage.InternalUse != 0, nStart + 16 < 100) << nStart;
            reader.stream = std::string(stream); // the next call finds it elsewhere
        }
        // Start 96 was accepted with 16 lines above, so it is the count of 8 that is refused. A
        // start without a count is refused as well.
        EXPECT_EQ(reader.Read(96, 8), BAD_DATA);
        EXPECT_EQ(reader.Read(16, 0), BAD_DATA);
        // A number that belongs to no open picture fails and is cleared, so the next call can
        // begin anew.
        reader.ni.OutImage.InternalUse = 5;
        EXPECT_EQ(reader.Read(16, 16), ENGINE_FAILED);
        EXPECT_EQ(reader.ni.OutImage.InternalUse, 0);
    }
}

TEST_F(JpegExports, RefuseLinesTooShortForTheirPixels)
{
    Reader reader{m_stream};
    reader.ni.OutImage.OutMode = COLORIMAGE_RGBX;
    ASSERT_EQ(reader.Read(0, 16), SUCCESS);
    // With four bytes a pixel a line needs 4 x 70 = 280 bytes, and 210 would let each line run
    // into the next one.
    reader.ni.InImage.BytesPerLine = 3 * 70;
    EXPECT_EQ(reader.Read(16, 16), ENGINE_FAILED);
}

TEST_F(JpegExports, KeepSixtyFourPicturesOpen)
{
    std::vector<Reader> readers(65, Reader{m_stream});
    for (int i = 0; i < 64; ++i)
        ASSERT_EQ(readers[i].Read(0, 16), SUCCESS);
    EXPECT_TRUE(readers[63].lines.pixels == readers[0].lines.pixels);
    // All 64 places are taken. Reading the whole picture still works below, since it keeps nothing
    // open.
    EXPECT_EQ(readers[64].Read(0, 16), (Outcome{ERR_FAILURE, SS_ILLEGALDATA}));
    EXPECT_EQ(readers[64].Read(), SUCCESS);
    EXPECT_EQ(readers[3].Read(0, 16), SUCCESS); // gives up its old picture first
    EXPECT_EQ(readers[7].Close(), SUCCESS);
    EXPECT_EQ(readers[7].ni.OutImage.InternalUse, 0);
    EXPECT_EQ(readers[64].Read(0, 16), SUCCESS);
    // Ending the library must also close the pictures that are still open, or TearDown would count
    // their blocks. The restart keeps the calls balanced for m_library, but numbers given out
    // before it are no longer valid.
    TerminateLib();
    InitializeLib(nullptr);
    EXPECT_EQ(readers[64].Read(16, 16), ENGINE_FAILED);
}

TEST_F(JpegExports, TellOfDamage)
{
    Reader cut{m_stream.substr(0, m_stream.size() * 3 / 4)};
    EXPECT_EQ(cut.Read(), JPEG_DAMAGED);
    // A damaged stream still delivers the lines in front of the damage, so the first 16 must be
    // exact.
    EXPECT_TRUE(SamePixels(cut.lines.View().Region(0, 0, 70, 16), Djpeg(m_stream).View().Region(0, 0, 70, 16)));
    EXPECT_EQ(Reader{"no picture"}.Read(), (Outcome{ERR_ENGINE, SS_ILLEGALDATA}));
    // Height and width both become 0x7000 = 28672, which at three bytes a pixel makes 2466250752
    // bytes, more than a signed 32-bit number holds.
    Reader huge{std::string(m_stream).replace(PlaceOfMarker(m_stream, jpeg::SOF0) + 5, 4, "\x70\0\x70\0"s)};
    EXPECT_EQ(huge.Read(), ENGINE_FAILED);
    EXPECT_EQ(Reader{}.Read(), NO_BUFFER);
    EXPECT_EQ(Call(JpegDecoder, BytesOf(m_stream).data(), nullptr, &cut.ni), NO_RECORD);
}

// The fixture counts the blocks.
TEST_F(JpegExports, LeaveNothingBehindAfterAFaultOrWithoutMemory)
{
    for (const std::string &stream : {m_stream, ForOwnCodec(m_stream)}) {
        Reader reader{stream};
        ASSERT_EQ(reader.Read(0, 16), SUCCESS);
        const ShortBuffer shortBuffer;
        std::uint8_t *pShort = shortBuffer.get();
        reader.ni.OutImage.JpegStripStart = 16, reader.ni.OutImage.JpegStripLines = 32;
        // A fault in the middle of a strip has to close the picture too, and so the number goes
        // back to 0.
        EXPECT_EQ(reader.Into(&pShort), FAULTED);
        EXPECT_EQ(reader.ni.OutImage.InternalUse, 0);

        ASSERT_EQ(reader.Read(16, 16), SUCCESS);
        const DrawnPage sound = reader.lines;
        // Each round allows one more block than the last, so the refusal moves through the
        // allocations one by one. The loop ends at the first round without a refusal and not at
        // the first success, because a call can succeed in spite of one.
        for (int nBlocks = 0;; ++nBlocks) {
            const ScarceHeap heap(nBlocks);
            const Outcome outcome = reader.Read(16, 16); // libjpeg-turbo makes do with smaller blocks where it can
            EXPECT_TRUE(outcome == SUCCESS ? reader.lines.pixels == sound.pixels : outcome == NO_MEMORY) << outcome;
            EXPECT_EQ(reader.ni.OutImage.InternalUse, outcome.Failed() ? 0 : 1);
            if (!heap.HasRefused())
                break;
        }
        reader.Close();
    }
}

TEST_F(JpegExports, CarryTheExifTexts)
{
    EXIFImageInfo full;
    // Fills the fields to their last byte, so these texts have no terminating zero.
    std::memset(&full, 'x', sizeof full);
    for (const EXIFImageInfo &texts : {EXIFImageInfo{"abc", "x"}, EXIFImageInfo{}, full}) {
        DrawnPage page = ToBeEncoded(JpegSample(40, 30));
        Result stream, decoded;
        std::uint32_t ulSize = 0;
        ASSERT_EQ(JpegEncoderEXIF(page.data(), &stream.pDes, &page.ni, &texts, &ulSize, nullptr), 0);
        EXPECT_LE(ulSize, Encoded(page).size() + 562);
        for (std::uint8_t **pDes : {&decoded.pDes, static_cast<std::uint8_t **>(nullptr)}) {
            // Filled beforehand, so that empty texts have to be written too. The comparison covers
            // the whole record, including the bytes behind each text.
            EXIFImageInfo read = {"something", "else"};
            ASSERT_EQ(JpegDecoderEXIF(stream.pDes, pDes, &page.ni, &read, &ulSize, nullptr), 0);
            EXPECT_EQ(std::memcmp(&read, &texts, sizeof read), 0);
        }
        EXPECT_TRUE(SamePixels(decoded.View(page.ni, Format::RGB), Djpeg(StringOf({stream.pDes, ulSize})).View()));
    }
}

TEST_F(JpegExports, DumpTheirStreamsWhileDebugging)
{
    const DebugLog log(DEBUG_IMAGES | 10);
    DrawnPage page = ToBeEncoded(JpegSample(40, 30));
    // The page number becomes the 0012 in the names of the dumps. The Reader gets a copy of this
    // record, so the decoder uses the same number.
    page.ni.InImage.CurPages = 12;
    Reader reader{Encoded(page), page.ni};
    ASSERT_EQ(reader.Read(), SUCCESS);
    for (const char *szName : {"QMJpegEN_0012_pDes.jpg", "QMJpegDE_0012_pSrc.jpg", "QMJpegDE_Current_pSrc.jpg"})
        EXPECT_TRUE(log.Text(szName) == reader.stream) << szName;
    for (const char *szName : {"QMJpegEN_0012_pSrc.tif", "QMJpegDE_0012_pDes.tif"})
        EXPECT_GT(log.Text(szName).size(), page.pixels.size()) << szName;
    std::uint32_t ulSize = 0;
    EXPECT_EQ(Call(JpegEncoder, nullptr, nullptr, &page.ni, &ulSize), SUCCESS);
    Reader{"no picture"}.Read();
    // 0x6e and 0x6f are the letters "no" at the start of the false stream.
    EXPECT_NE(log.Text().find("libjpeg Code=53, Msg=Not a JPEG file: starts with 0x6e 0x6f"), std::string::npos);
}

// Both settings last as long as the process, so each is tried in a child.
TEST(JpegSettings, SwitchLibJpegOrItsVectorsOff)
{
    const TestFolder folder;
    const auto startWith = [&](const std::string &line) {
        WriteFile(folder.File("Quillmarch.ini"), "[Quillmarch]\n" + line + "\n");
        ReadIniFile("", nullptr, nullptr, nullptr, nullptr, 0); // forgets the folder of an earlier test
        SetQuillmarchINIPath(folder.Path().c_str());
        ResetIniCache();
        unsetenv("JSIMD_FORCENONE");
        InitializeLib(nullptr);
        const bool bOwnCodec = Encoded(ToBeEncoded(DrawnPage(8, 8))).find("Quillmarch") != std::string::npos;
        // The exit code carries two answers: 1 for a stream by the own codec, plus 2 when
        // InitializeLib has set the variable that turns libjpeg-turbo's vector code off. _Exit
        // runs no destructors, so the child does not remove the folder that the parent still
        // needs.
        std::_Exit(bOwnCodec + 2 * (std::getenv("JSIMD_FORCENONE") != nullptr));
    };
    EXPECT_EXIT(startWith("QMDisableLibJpeg=0"), testing::ExitedWithCode(0), "");
    EXPECT_EXIT(startWith("QMDisableLibJpeg=1"), testing::ExitedWithCode(1), "");
    EXPECT_EXIT(startWith("nQMEnableLibJpegSIMD=0"), testing::ExitedWithCode(2), "");
}
