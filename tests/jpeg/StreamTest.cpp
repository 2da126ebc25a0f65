/*
 * Checks how JPEG headers are read, how senseless ones are refused, and how EXIF texts are read
 * and replaced. One small stream from Cjpeg is the base: the helpers copy it and overwrite bytes
 * at a distance from a marker, or put a segment in, and each table pairs the changed stream with
 * what it must give. The EXIF helper builds a directory of a single entry by hand, so its offsets
 * have to be counted out.
 */
#include "jpeg/Decoder.h"
#include "jpeg/stream/Segments.h"
#include "support/Jpegs.h"

#include <cstring>
#include <gtest/gtest.h>

using namespace jpeg;
using namespace std::string_literals;

namespace
{
// Expected where the bytes already fail as a stream of segments. Headers that can be read but not
// decoded give UNSUPPORTED_DATA or ENGINE_FAILED instead.
constexpr Outcome NO_STREAM = {ERR_ENGINE, SS_ILLEGALDATA};

// Encoded on the first call and shared by the tests, so whoever edits it takes a copy first.
const std::string &Plain()
{
    static const std::string stream = Cjpeg(JpegSample(40, 30));
    return stream;
}

// With other bytes at a distance from the marker.
std::string Patched(int nMarker, int nOffset, const std::string &bytes, std::string stream = Plain())
{
    // Overwrites without changing the length, so later segments stay in place. The offset counts
    // from the marker's 0xFF: in APP0 the length is at 2, the identifier at 4, the density unit at
    // 11 and the densities at 12 and 14.
    return stream.replace(PlaceOfMarker(stream, nMarker) + nOffset, bytes.size(), bytes);
}

std::string Repeated(const std::string &bytes, int nTimes)
{
    return nTimes == 0 ? "" : bytes + Repeated(bytes, nTimes - 1);
}

// Big-endian, with one entry; what follows it stands at offset 26.
std::string Exif(const std::string &entry, const std::string &rest = "")
{
    // Offsets count from MM, not from Exif: 8 bytes of header, 2 for the number of entries, 12 for
    // the entry and 4 for the next directory make 26, or 0x1A. The entry must therefore be exactly
    // 12 bytes long.
    return "Exif\0\0MM\0*\0\0\0\x08\0\x01"s + entry + "\0\0\0\0"s + rest;
}

// A fraction at offset 0x1A: 0x4B0 / 2 = 1200 / 2 = 600.
const std::string X_RESOLUTION_600 = Exif("\x01\x1A\0\x05\0\0\0\x01\0\0\0\x1A"s, "\0\0\x04\xB0\0\0\0\x02"s);
} // namespace

TEST(JpegHeaders, TellSizeAndResolution)
{
    // Goes in just before the two bytes of the end marker and sets the height to 0x14 = 20 lines.
    const std::string withDNL = std::string(Plain()).insert(Plain().size() - 2, JpegSegment(DNL, "\0\x14"s));
    const struct {
        const char *szName;
        std::string stream;
        // The defaults are those of the plain stream. Among the cases, 0x76 = 118 per centimetre
        // is 299.7 per inch and rounds to 300. The thumbnail segment holds the bytes of 300 per
        // inch at the same place, but under the identifier JFXX they are no density.
        int nDpi = 0, nHeight = 30;
    } CASES[] = {
        {"only an aspect ratio", Plain()},
        {"per inch", Patched(APP0, 11, "\x01\x01\x2C"), 300},
        {"per centimetre", Patched(APP0, 11, "\x02\0\x76"s), 300},
        {"EXIF", WithSegment(Plain(), APP1, X_RESOLUTION_600), 600},
        {"JFIF before EXIF", WithSegment(Patched(APP0, 11, "\x01\x01\x2C"), APP1, X_RESOLUTION_600), 300},
        {"thumbnail", Patched(APP0, 4, "JFXX\0\x10\x01\x01\x01\x2C"s)},
        {"markers in a comment", WithSegment(Plain(), COM, "\xFF\xD9\xFF\xC0")},
        {"fill bytes, and bytes behind the end", std::string(Plain()).insert(2, "\xFF\xFF") + "\xFF\xC0rest"},
        {"progressive", Cjpeg(JpegSample(40, 30), "-progressive")},
        {"fewer lines at the end", withDNL, 0, 20},
        {"fewer lines, and padding behind the end", withDNL + "\0\0\0"s, 0, 20},
        {"fewer lines in stale bytes behind the end", Plain() + JpegSegment(DNL, "\0\x14"s) + "\0\0"s},
        {"fewer lines before the scan",
         std::string(Plain()).insert(PlaceOfMarker(Plain(), SOS), JpegSegment(DNL, "\0\x01"s))},
        {"lines only at the end", Patched(SOF0, 5, "\0\0"s, withDNL), 0, 20},
        {"more lines at the end", Patched(SOF0, 5, "\0\x08"s, withDNL), 0, 20},
    };
    for (const auto &c : CASES) {
        SCOPED_TRACE(c.szName);
        JpegImageInfo info;
        Decoder decoder;
        ASSERT_EQ(jpgGetJFIFImageInfo(BytesOf(c.stream), info), SUCCESS);
        ASSERT_EQ(decoder.Open(BytesOf(c.stream)), SUCCESS);
        // The header reader and the decoder must agree on the picture.
        for (const JpegPicture &picture : {JpegPicture(info), decoder.Picture()}) {
            EXPECT_EQ(picture.nWidth, 40);
            EXPECT_EQ(picture.nHeight, c.nHeight);
            EXPECT_EQ(picture.resolution.nX, c.nDpi);
        }
        // 40 by 30 pixels take 3 by 2 MCUs of 16 by 16. A height of 20 still takes two rows, so
        // one count fits all the cases.
        EXPECT_EQ(info.nMCUCount, 3 * 2);
    }
}

TEST(JpegHeaders, ThatMakeNoSenseAreRefused)
{
    // The frame's content behind its length: precision, height, width, number of components, and
    // three bytes for each of three components, 15 in all.
    const std::string frame = Plain().substr(PlaceOfMarker(Plain(), SOF0) + 4, 15);
    // Three codes of one bit are more than the two there can be, and 17 codes in each of 16
    // lengths make 272. Six restart markers make seven intervals for six MCUs. Marker 0xFE turns
    // the frame into a comment, which leaves the scan without one.
    const struct {
        const char *szName;
        std::string stream;
        Outcome expected;
    } CASES[] = {
        {"no marker", "no picture", NO_STREAM},
        {"cut in a segment", Plain().substr(0, 100), NO_STREAM},
        {"no scan", Plain().substr(0, PlaceOfMarker(Plain(), SOS)) + "\xFF\xD9", NO_STREAM},
        {"length 0", Patched(APP0, 2, "\0\0"s), NO_STREAM},
        {"width 0", Patched(SOF0, 7, "\0\0"s), NO_STREAM},
        {"quantisation slot 4", Patched(DQT, 4, "\x04"), NO_STREAM},
        {"Huffman slot 4", Patched(DHT, 4, "\x04"), NO_STREAM},
        {"too many short codes", Patched(DHT, 5, "\x03\x01\x02"), NO_STREAM},
        {"more than 256 codes", WithSegment(Plain(), DHT, "\0"s + std::string(16 + 17 * 16, 17)), NO_STREAM},
        {"restart before the scan", std::string(Plain()).insert(2, "\xFF\xD0"), NO_STREAM},
        {"no TIFF in EXIF", WithSegment(Plain(), APP1, "Exif\0\0something else"s), NO_STREAM},
        {"12 bits", Patched(SOF0, 4, "\x0C"), UNSUPPORTED_DATA},
        {"two components", Patched(SOF0, 9, "\x02"), UNSUPPORTED_DATA},
        {"sampling 3", Patched(SOF0, 11, "\x31"), UNSUPPORTED_DATA},
        {"progressive", Patched(SOF0, 1, "\xC2"), UNSUPPORTED_DATA},
        {"sampling 0", Patched(SOF0, 11, "\x20"), ENGINE_FAILED},
        {"no such quantisation table", Patched(SOF0, 12, "\x03"), ENGINE_FAILED},
        {"no such Huffman table", Patched(SOS, 6, "\x0F"), ENGINE_FAILED},
        {"scan before frame", Patched(SOF0, 1, "\xFE"), ENGINE_FAILED},
        {"second frame", WithSegment(Plain(), SOF0, frame), ENGINE_FAILED},
        {"more intervals than MCUs", std::string(Plain()).insert(Plain().size() - 2, Repeated("\xFF\xD0x", 6)),
         ENGINE_FAILED},
        {"far larger than its data", Patched(SOF0, 5, "\xF0\0\xF0\0"s), ENGINE_FAILED},
    };
    // Asks the own codec itself: Open accepts a progressive stream, as the test above shows, while
    // here it counts as unsupported.
    for (const auto &c : CASES)
        EXPECT_EQ(Decoder().OpenWithOwnCodec(BytesOf(c.stream)), c.expected) << c.szName;
}

TEST(JpegHeaders, OfEndlessScansAreRefused)
{
    std::string stream = Cjpeg(JpegSample(16, 16, Format::GRAY), "-progressive");
    // The last scan reaches from the last SOS marker to the end marker, which stays last when the
    // copies go in before it.
    const std::size_t nLast = stream.rfind("\xFF\xDA"), nEnd = stream.size() - 2;
    stream.insert(nEnd, Repeated(stream.substr(nLast, nEnd - nLast), 300));
    EXPECT_TRUE(Decoder().Open(BytesOf(stream)).Failed());
}

// A picture in several scans is held in memory before its first line comes out.
TEST(JpegHeaders, OfSeveralScansNeedABitForEachBlock)
{
    std::string stream = Cjpeg(JpegSample(16, 16, Format::GRAY), "-progressive");
    // Height and width, both 16, stand side by side in the frame header.
    const std::size_t nSize = stream.find("\0\x10\0\x10"s);
    // 1000 bytes are 8000 bits. A side of 0x2C0 = 704 pixels makes 88 * 88 = 7744 blocks, which
    // fit; 0x320 = 800 makes 10,000, which do not. Both replacements overwrite the same four
    // bytes, so the size stays 1000.
    stream.resize(1000);
    EXPECT_EQ(Decoder().Open(BytesOf(stream.replace(nSize, 4, "\x02\xC0\x02\xC0"))), SUCCESS);   // 88 blocks a side
    EXPECT_TRUE(Decoder().Open(BytesOf(stream.replace(nSize, 4, "\x03\x20\x03\x20"))).Failed()); // 100
}

TEST(JpegExif, ReadsTheTextsOfOtherWriters)
{
    // The count includes the closing null, and up to four bytes can stand in the entry itself. A
    // count of 3 with an offset must be read all the same. For the text outside, 0xFFFFFFFE + 6
    // would wrap to 4 in 32 bits and seem to lie inside.
    const struct {
        const char *szName;
        std::string segment;
        const char *szSoftware; // null: refused
    } CASES[] = {
        {"by offset", Exif("\x01\x31\0\x02\0\0\0\x06\0\0\0\x1A"s, "hello\0"s), "hello"},
        {"in the entry", Exif("\x01\x31\0\x02\0\0\0\x04"s + "abc\0"s), "abc"},
        {"empty in the entry", Exif("\x01\x31\0\x02\0\0\0\x01\0\0\0\0"s), ""},
        {"short, by offset", Exif("\x01\x31\0\x02\0\0\0\x03\0\0\0\x1A"s, "ab\0"s), "ab"},
        {"little-endian, with the directory further on",
         "Exif\0\0II*\0\x0E\0\0\0hello\0\x01\0\x31\x01\x02\0\x06\0\0\0\x08\0\0\0\0\0\0\0"s, "hello"},
        {"other tags", X_RESOLUTION_600, ""},
        {"no EXIF", "http://ns.adobe.com/xap/1.0/", ""},
        {"another identifier", Exif("\x01\x31\0\x02\0\0\0\x04"s + "abc\0"s).replace(5, 1, "\xFF"), ""},
        {"text outside", Exif("\x01\x31\0\x02\0\0\0\x06\xFF\xFF\xFF\xFE"s), nullptr},
        {"entries outside", "Exif\0\0MM\0*\0\0\0\x08\xFF\xFF"s, nullptr},
    };
    for (const auto &c : CASES) {
        // Filled beforehand to show two rules: a refusal leaves both texts alone, and a success
        // empties those the stream does not give.
        EXIFImageInfo info = {"before", "before"};
        const Outcome outcome = jpgReadEXIFImageInfo(BytesOf(WithSegment(Plain(), APP1, c.segment)), info);
        EXPECT_EQ(outcome, c.szSoftware ? SUCCESS : NO_STREAM) << c.szName;
        EXPECT_STREQ(info.Software, c.szSoftware ? c.szSoftware : "before") << c.szName;
        EXPECT_STREQ(info.Artist, c.szSoftware ? "" : "before") << c.szName;
    }
}

TEST(JpegExif, ReplacesOnlyTheOldSegment)
{
    // The start marker's 2 bytes and the JFIF segment's 18.
    const std::size_t nBehindJFIF = 20;
    const std::string comment = JpegSegment(COM, "kept"), old = JpegSegment(APP1, X_RESOLUTION_600);
    // The text is written with a second null: four bytes would fit into the entry, five go to
    // offset 0x1A.
    const std::string fresh = JpegSegment(APP1, Exif("\x01\x31\0\x02\0\0\0\x05\0\0\0\x1A"s, "abc\0\0"s));
    JpegStream stream;
    const std::string source = std::string(Plain()).insert(nBehindJFIF, comment + old);
    ASSERT_EQ(jpgWriteEXIFImageInfo(BytesOf(source), {"abc", ""}, stream), SUCCESS);
    // The new segment comes straight after JFIF, ahead of the comment, although the old one stood
    // behind it.
    EXPECT_EQ(StringOf(stream), std::string(Plain()).insert(nBehindJFIF, fresh + comment));

    const std::string bare = std::string(Plain()).erase(2, nBehindJFIF - 2);
    // Without JFIF the new segment follows the start marker. The stream still holds the first
    // result, which the write must replace.
    ASSERT_EQ(jpgWriteEXIFImageInfo(BytesOf(std::string(bare).insert(2, old)), {"abc", ""}, stream), SUCCESS);
    EXPECT_EQ(StringOf(stream), std::string(bare).insert(2, fresh));
    EXPECT_EQ(jpgWriteEXIFImageInfo(BytesOf("no picture"), {}, stream), NO_STREAM);
}
