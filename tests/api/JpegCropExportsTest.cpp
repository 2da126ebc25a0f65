/*
 * Runs the JpegCrop family of exports as a driver would and compares its results with those of
 * decoding, cropping and encoding one after the other. Caller keeps the NIDATA record between
 * calls, because its InternalUse field carries the id of the open page: strips are given, the
 * result is fetched, and the id returns to 0 with the last part. Feeder and SidesToBeMerged supply
 * sheets whose lines or sides depend on the page before, state that lies in the engine. The
 * fixture starts and ends the library around each test and counts the heap blocks left.
 */
#include "analysis/orientation/Lettering.h"
#include "carrier/DrawnSheets.h"
#include "crop/Crop.h"
#include "jpeg/CropInput.h"
#include "jpeg/stream/Segments.h"
#include "support/Beds.h"
#include "support/DebugLog.h"
#include "support/Jpegs.h"
#include "support/ScarceHeap.h"
#include "support/ShortBuffer.h"

#include <gtest/gtest.h>
#include <malloc.h>
#include <sys/prctl.h>
#include <sys/resource.h>

using namespace std::string_literals;

namespace
{
constexpr Format GRAY = Format::GRAY, RGB = Format::RGB;
// Both have a result of 0, so the status alone tells a result with more to come from a front that
// is held back for its rear.
constexpr Outcome MORE = {0, SS_NOPAGEFINISHED}, WITHHELD = {0, SS_BLANKPAGE};
constexpr std::uint8_t QUALITY = 0x0C;

const std::uint8_t *DataOf(const std::string &stream)
{
    return BytesOf(stream).data();
}

DrawnPage RowsOf(const DrawnPage &page, int y, int nRows)
{
    // The last strip may be shorter: of 700 rows in strips of 150, the fifth begins at 600 and has
    // 100.
    DrawnPage rows(page.View().Region(0, y, page.Width(), std::min(nRows, page.Height() - y)), page.ni.InImage.XRes);
    rows.ni.OutImage = page.ni.OutImage;
    return rows;
}

NIDATA Asking(NIDATA ni, bool bCrop, bool bJpegOut)
{
    NIOUTIMAGE &out = ni.OutImage;
    // Crop and deskewing go together here. A test that wants a carrier sheet to be sought must
    // overwrite this field afterwards.
    out.AutoCrop = AUTOCROP_NO_CARRIER_SHEET | (bCrop ? AUTOCROP_CROP : 0);
    out.Rotate = bCrop ? ROTATE_DESKEW : ROTATE_NONE;
    // Set for gray and colour alike, so that the same request serves either format.
    out.Gray.Compression = out.Color.Compression = bJpegOut ? JPEGCOMPRESSION : 0;
    out.Gray.JPEGQuality = out.Color.JPEGQuality = QUALITY;
    return ni;
}

DrawnPage Scan(Format format)
{
    return ScanOf(DrawnPage(400, 500, format, {235, 230, 215}, 150).Print(30, 30, 340, 440), {.dAngle = 3});
}

std::string Encoded(const DrawnPage &page, int nDpi)
{
    JpegStream stream;
    // Uses the library's own encoder, so the tests can compare streams byte for byte.
    EXPECT_EQ(EncodeJpeg(page.View(), {{nDpi, nDpi}, QUALITY}, stream), SUCCESS);
    return StringOf(stream);
}

DrawnPage Cropped(const DrawnPage &scan, NIDATA ni)
{
    // The page may be a decoded one whose layout differs from that in the record, so its layout is
    // written in anew. The record is a copy, and the caller's stays as it was.
    DescribeSource(ni, scan.View());
    Result result;
    // Looks at the result alone, because the status may count further documents, as it does for a
    // flatbed.
    EXPECT_EQ(Call(DeskewCrop, scan.data(), &result.pDes, &ni).lResult, 0);
    return DrawnPage(result.View(ni, FormatOfMode(ni.OutImage.OutMode)));
}

struct Output {
    Outcome outcome;
    DrawnPage rows = {}; // decoded, where a stream came
    std::string stream = {};
};

// A driver's side of the calls.
struct Caller {
    // Lives across the calls: the export writes the id of the open page into it and needs it back
    // with the next call.
    NIDATA ni;
    bool bContinuous = false;
    // This and the next two fields reach the export only when bContinuous is set.
    const std::uint8_t *pFollowing = nullptr;
    std::uint32_t ulFollowingSize = 0;
    std::int32_t lFollowingLines = 0;
    DocInfo found = {};

    // The arguments choose the kind of call: a source without an output address adds a strip, an
    // output address without a source fetches, and neither gives the page up.
    Output Ask(const std::uint8_t *pSrc, std::size_t nSize, bool bOutput)
    {
        Result result;
        std::uint8_t **pDes = bOutput ? &result.pDes : nullptr;
        // The 7 in both counts is there to be overwritten: a call that hands out nothing must set
        // them to 0, or the checks below fail.
        std::uint32_t ulSize = 7;
        std::int32_t lRows = 7;
        Output output;
        auto &[lResult, lStatus] = output.outcome;
        lResult = bContinuous ? JpegCropContEx(pSrc, pDes, &ni, &found, &ulSize, &lStatus, std::uint32_t(nSize),
                                               pFollowing, ulFollowingSize, lFollowingLines, &lRows)
                              : JpegCropEx(pSrc, pDes, &ni, &found, &ulSize, &lStatus, std::uint32_t(nSize), &lRows);
        // A block may come back only where one was asked for, the call succeeded and the page is
        // not withheld.
        EXPECT_EQ(result.pDes != nullptr, bOutput && lResult == 0 && output.outcome != WITHHELD);
        EXPECT_EQ(ulSize > 0, result.pDes && (ni.OutImage.OutMode & JPEGACCESS));
        if (ulSize > 0)
            output.rows = Djpeg(output.stream = StringOf({result.pDes, ulSize}));
        else if (result.pDes)
            output.rows = DrawnPage(
                PackedView(result.pDes, int(ni.OutImage.ImageWidth), lRows, FormatOfMode(ni.OutImage.OutMode)));
        // Rows without pixels have the height 0, so this also checks the count after a failure.
        EXPECT_EQ(output.rows.Height(), lRows);
        return output;
    }
    Output Give(const DrawnPage &rows, bool bOutput = false)
    {
        // Restores the layout of raw rows too, after a stream has set ScanMode and BitsPerPixel
        // otherwise.
        DescribeSource(ni, rows.View());
        return Ask(rows.data(), 0, bOutput);
    }
    Output Give(const std::string &stream, bool bOutput = false)
    {
        ni.InImage.ScanMode = JPEGACCESS;
        // A stream tells its own depth, so the record need not.
        ni.InImage.BitsPerPixel = 0;
        return Ask(DataOf(stream), stream.size(), bOutput);
    }
    Output Fetch() { return Ask(nullptr, 0, true); }

    // All strips of the result as one page.
    DrawnPage FetchAll(int nExpectedCalls)
    {
        Output output = Fetch();
        DrawnPage page = output.rows;
        int nCalls = 1;
        // The limit of 20 ends the loop if the export should go on answering MORE.
        for (; output.outcome == MORE && nCalls < 20; ++nCalls) {
            output = Fetch();
            // The strips hold no padding and have one width, so joining them needs no more than
            // adding bytes and rows.
            page.pixels.insert(page.pixels.end(), output.rows.pixels.begin(), output.rows.pixels.end());
            page.ni.InImage.Line += output.rows.ni.InImage.Line;
        }
        EXPECT_EQ(output.outcome, SUCCESS);
        EXPECT_EQ(nCalls, nExpectedCalls);
        EXPECT_EQ(page.Height(), int(ni.OutImage.ImageHeight));
        // The id must be gone with the last part, or the next source would be taken for a strip of
        // this page.
        EXPECT_EQ(ni.OutImage.InternalUse, 0);
        return page;
    }
};

class JpegCropExports : public testing::Test
{
  protected:
    void SetUp() override { InitializeLib(nullptr); }
    void TearDown() override
    {
        TerminateLib();
        // Comes after TerminateLib, which also frees pages that a test has left open. The count
        // may be lower than before, but not higher.
        EXPECT_LE(ScarceHeap::LiveBlocks(), m_nLiveBefore);
    }

  private:
    // Set when the fixture is constructed, before SetUp starts the library, so blocks taken by the
    // start count as well.
    const int m_nLiveBefore = ScarceHeap::LiveBlocks();
};
} // namespace

TEST_F(JpegCropExports, GiveWhatDecodingCroppingAndEncodingGive)
{
    for (const Format format : {GRAY, RGB})
        for (const int nCase : {0, 1, 2, 3, 4, 5, 6, 7}) {
            // The three bits of the number make the eight combinations: 5, for example, is a JPEG
            // source, cropped, with raw rows as its result.
            SCOPED_TRACE(nCase);
            const bool bJpegIn = nCase & 1, bJpegOut = nCase & 2, bCrop = nCase & 4;
            const DrawnPage scan = Scan(format);
            const std::string stream = Cjpeg(scan);
            // Coding loses detail, so a JPEG source is measured against its decoded pixels and not
            // against the scan.
            DrawnPage expected = bJpegIn ? Djpeg(stream) : scan;
            if (bCrop)
                expected = Cropped(expected, Asking(scan.ni, true, false));

            Caller caller = {Asking(scan.ni, bCrop, bJpegOut)};
            // Raw rows come with 5 bytes of padding, which must not show in the result. A stream
            // that is neither cropped nor decoded has to come back byte for byte.
            const Output output = bJpegIn ? caller.Give(stream, true) : caller.Give(scan.Padded(5), true);
            EXPECT_EQ(output.outcome, SUCCESS);
            EXPECT_EQ(caller.ni.OutImage.InternalUse, 0);
            EXPECT_NEAR(caller.found.SkewAngle, bCrop ? 3 : 0, 0.3);
            if (bJpegOut)
                EXPECT_TRUE(output.stream == (bJpegIn && !bCrop ? stream : Encoded(expected, 150)));
            else
                EXPECT_TRUE(SamePixels(output.rows.View(), expected.View()));
        }
}

TEST_F(JpegCropExports, CropAPageFedInStripsLikeTheWholeOne)
{
    // Tables made for each strip keep the strips apart; they are then decoded one by one.
    for (const char *szCoding : {"", "-sample 2x2", "-sample 2x1 -restart 200", "-grayscale", "-sample 1x1 -optimize",
                                 "-sample 2x1 -restart 1", "-grayscale -progressive"}) {
        SCOPED_TRACE(szCoding);
        const DrawnPage scan = Scan(RGB);
        // Both callers begin with the same request and no id, so they open separate pages.
        Caller whole = {Asking(scan.ni, true, false)}, strips = whole;
        // The strips have 64 rows, a whole number of MCU rows at 8 as well as at 16 rows, so none
        // but the last ends within one.
        for (int y = 0; y < scan.Height(); y += 64) {
            const DrawnPage rows = RowsOf(scan, y, 64);
            // The empty coding stands for raw rows. Their padding changes from strip to strip, 0,
            // 1 and 2 bytes for the first three, so each has to be read with its own stride.
            const Output taken = *szCoding ? strips.Give(Cjpeg(rows, szCoding)) : strips.Give(rows.Padded(y % 7));
            ASSERT_EQ(taken.outcome, SUCCESS);
        }
        const Output expected = *szCoding ? whole.Give(Cjpeg(scan, szCoding), true) : whole.Give(scan, true);
        EXPECT_TRUE(SamePixels(strips.FetchAll(1).View(), expected.rows.View()));
        EXPECT_EQ(strips.found.SkewAngle, whole.found.SkewAngle);
    }
}

TEST_F(JpegCropExports, JoinOnlyStripsThatFitTogether)
{
    struct Strip {
        int nRows;
        const char *szOptions = "";
        // Takes the place of the two bytes of the end marker, so a strip can also end without one
        // or behind a restart marker.
        const char *szEnd = "\xFF\xD9";
    };
    // With 2x1 sampling an MCU row has 8 rows. Eleven strips have ten joints, more than the eight
    // restart markers there are, while 20 rows end in the middle of an MCU row and cannot be
    // continued. After 32 rows a strip of 16 still fits but closes the stream, so the third one
    // opens another.
    const struct {
        const char *szName;
        std::vector<Strip> strips;
        int nStreams;
    } CASES[] = {
        {"the restart markers wrap", std::vector<Strip>(11, {16}), 1},
        {"a taller one", {{16}, {16}, {32}, {32}}, 2},
        {"a shorter one is the last", {{32}, {16}, {16}}, 2},
        {"part of an MCU row", {{20}, {20}}, 2},
        {"another quality", {{16}, {16, "-quality 40"}, {16, "-quality 40"}}, 2},
        {"restart markers of its own", {{16}, {16, "-restart 1"}, {16}}, 3},
        {"an interval longer than the strip", {{16, "-restart 50"}, {16}}, 1},
        {"other endings", {{16, "", ""}, {16, "", "\xFF\xD0"}, {16, "", "\xFF\xD3\xFF\xD9"}, {16}}, 1},
    };
    const DrawnPage page = JpegSample(70, 200);
    for (const auto &c : CASES) {
        SCOPED_TRACE(c.szName);
        Caller caller = {Asking(page.ni, false, true)};
        caller.ni.OutImage.OutMode |= JPEGCOMPACT;
        std::vector<std::uint8_t> expected;
        for (int y = 0; const Strip &strip : c.strips) {
            const std::string stream =
                Cjpeg(RowsOf(page, y, strip.nRows), std::string("-sample 2x1 ") + strip.szOptions);
            const DrawnPage decoded = Djpeg(stream);
            expected.insert(expected.end(), decoded.pixels.begin(), decoded.pixels.end());
            // The segment holds a whole JPEG with markers of its own, which must not be mistaken
            // for those of the strip.
            const std::string withThumbnail = WithSegment(stream, 0xE1, Cjpeg(JpegSample(8, 8)));
            ASSERT_EQ(caller.Give(withThumbnail.substr(0, withThumbnail.size() - 2) + strip.szEnd).outcome, SUCCESS);
            y += strip.nRows;
        }
        // The expected pixels come from decoding each strip by itself, so joining must neither
        // change nor shift any of them.
        EXPECT_TRUE(caller.FetchAll(c.nStreams).pixels == expected);
    }
}

TEST_F(JpegCropExports, JoinNothingToAStripWithAStrayRestartMarker)
{
    const DrawnPage rows = JpegSample(70, 16);
    const std::string stream = Cjpeg(rows);
    Caller caller = {Asking(rows.ni, false, false)};
    // Leaves a restart marker and two more bytes before the end marker, although the stream
    // announces no restarts. The next strip must then begin a stream of its own, as the two
    // fetches show.
    caller.Give(stream.substr(0, stream.size() - 2) + "\xFF\xD0\x12\x34\xFF\xD9");
    caller.Give(stream);
    ASSERT_EQ(caller.Fetch().outcome, MORE);
    EXPECT_TRUE(SamePixels(caller.Fetch().rows.View(), Djpeg(stream).View()));
}

// Fresh memory for each sheet took many times as long as its crop. It is counted in small pages: of huge ones a sheet
// fills only 20, and up to 511 small ones where its block does not begin on a huge one.
TEST_F(JpegCropExports, GatherTheStripsOfEachSheetInTheMemoryOfTheLastOnes)
{
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "no block is kept under the sanitizer";
#endif
    // Minor page faults count the memory pages that the process touches for the first time, and so
    // tell fresh memory from memory used before.
    const auto memoryPagesSoFar = [] {
        rusage usage;
        getrusage(RUSAGE_SELF, &usage);
        return usage.ru_minflt;
    };
    const DrawnPage strip(5000, 250);
    Caller caller = {Asking(strip.ni, false, false)};
    // Sizes learnt in earlier tests would let the first sheet begin with another amount of memory.
    jpgQMForgetUsualSizes();
    // Holds for the whole process and is therefore taken back after the loop.
    prctl(PR_SET_THP_DISABLE, 1, 0, 0, 0);
    // A sheet of 33 strips has 8250 rows of 5000 bytes, or 41,250,000 bytes. The first sheet has
    // to fill them; the later ones are no longer and should find them in place.
    for (int nSheet = 0; const int nStrips : {33, 28, 12, 33, 31}) {
        const long lBefore = memoryPagesSoFar();
        for (int i = 0; i < nStrips; ++i)
            ASSERT_EQ(caller.Give(strip).outcome, SUCCESS);
        const long lFresh = memoryPagesSoFar() - lBefore;
        EXPECT_TRUE(nSheet++ == 0 || lFresh < 500) << lFresh; // a sheet of 33 fills 10,000
        // Gives the sheet up without fetching it; its memory has to be kept for the next one.
        caller.Ask(nullptr, 0, false);
    }
    prctl(PR_SET_THP_DISABLE, 0, 0, 0, 0);
}

TEST_F(JpegCropExports, BeginWithLittleMemoryAgainWhenAPageHasTakenTooMuch)
{
    const DrawnPage page(100, 800), strip(100, 10);
    // Takes the caller by value, so the id of the page that it opens and drops never reaches the
    // caller outside.
    const auto memoryOfNextPage = [&](Caller caller) {
        EXPECT_EQ(caller.Give(strip).outcome, SUCCESS);
        const int nSize = jpgQMRecord(caller.ni.OutImage.InternalUse).nodes[0].nMemorySize;
        caller.Ask(nullptr, 0, false);
        return nSize;
    };
    jpgQMForgetUsualSizes();
    Caller caller = {Asking(page.ni, false, false)};
    caller.Give(page);
    caller.Fetch();
    // The strip alone needs 1000 bytes. After a page of 800 rows the next one begins with room for
    // 900, whatever its first strip needs.
    EXPECT_EQ(memoryOfNextPage(caller), 100 * 900);
    caller.Give(page);
    const ScarceHeap heap(0);
    caller.Fetch();
    // Read before the next page makes requests of its own, so it tells of the fetch alone.
    const bool bRefused = heap.HasRefused();
    EXPECT_EQ(memoryOfNextPage(caller), bRefused ? 100 * 10 : 100 * 900);
}

// Its result may come in parts, and then it ends in a later call than the one that had too little.
TEST_F(JpegCropExports, BeginWithLittleMemoryAgainWhenAPageHasComeInPartsForWantOfIt)
{
    const DrawnPage page(100, 5000), strip(100, 10);
    Caller caller = {Asking(page.ni, false, false)};
    // The fixed size of 100 by 5000 makes the result as large as the page, 500,000 bytes.
    caller.ni.OutImage.AutoCrop |= AUTOCROP_FIXED_SIZE;
    caller.ni.OutImage.ImageWidth = 100;
    caller.ni.OutImage.ImageHeight = 5000;
    jpgQMForgetUsualSizes();
    caller.Give(page);
    // Refuses blocks of 450,000 bytes and more, so the result of 500,000 does not fit into one and
    // has to come in parts.
    SetAllocFunctions([](std::size_t nSize) { return nSize < 100 * 4500 ? std::malloc(nSize) : nullptr; }, std::free,
                      std::realloc, malloc_usable_size);
    EXPECT_EQ(caller.Fetch().outcome, MORE);
    SetAllocFunctions(nullptr, nullptr, nullptr, nullptr);
    // The rest of the large page is still waiting when this strip arrives. The new page must begin
    // with 10 rows of memory and not with what the large one took.
    caller.Give(strip);
    EXPECT_EQ(jpgQMRecord(caller.ni.OutImage.InternalUse).nodes[0].nMemorySize, 100 * 10);
    caller.Ask(nullptr, 0, false);
}

// A scanner that learns the length of a sheet only at its end names it there, behind the one that it had planned.
TEST_F(JpegCropExports, PassAStreamOnWithItsTrueHeightInTheFrame)
{
    const DrawnPage page = JpegSample(71, 96);
    const std::string sound = Cjpeg(page);
    // The segment before the end marker names 0x0060, or 96 rows. The suffix s is needed because
    // the text begins with a zero byte, which would end a plain literal.
    const std::string expected = std::string(sound).insert(sound.size() - 2, JpegSegment(jpeg::DNL, "\0\x60"s));
    for (const int nPlanned : {0, 40, 96, 127}) {
        std::string stream = expected;
        // Six bytes behind the start of the frame marker lies the low byte of the height: marker,
        // length, precision and high byte come before it. A height of 0 means that it is named
        // later.
        stream[PlaceOfMarker(stream, jpeg::SOF0) + 6] = char(nPlanned);
        // With 0 the stream goes through in one call, otherwise it is given as one or two strips.
        // Two do not join, since each has named its own end, and come back as two streams.
        for (const int nStrips : {0, 1, 2}) {
            SCOPED_TRACE(nPlanned * 10 + nStrips);
            Caller caller = {Asking(page.ni, false, true)};
            caller.ni.OutImage.OutMode |= JPEGCOMPACT;
            for (int i = 0; i < nStrips; ++i)
                ASSERT_EQ(caller.Give(stream).outcome, SUCCESS);
            for (int nLeft = std::max(nStrips, 1); nLeft > 0; --nLeft) {
                const Output output = nStrips == 0 ? caller.Give(stream, true) : caller.Fetch();
                EXPECT_EQ(output.outcome, nLeft > 1 ? MORE : SUCCESS);
                EXPECT_TRUE(output.stream == expected);
                EXPECT_EQ(MeanDifference(output.rows, Djpeg(sound)), 0);
            }
        }
    }
}

TEST_F(JpegCropExports, KeepRawStripsAsJpegWhenCompactOrLong)
{
    const struct {
        int nDpi, nOutMode;
        bool bExact;
    } CASES[] = {{100, 0, true}, {100, JPEGCOMPACT, false}, {20, 0, false}};
    // At 20 dots per inch the 700 rows are 35 inches, at 100 they are 7. The long page and the
    // compact one are kept as JPEG and lose detail, while the short one must come back exactly.
    for (const auto &c : CASES) {
        SCOPED_TRACE(c.nDpi + c.nOutMode);
        DrawnPage page = JpegSample(2040, 700, Format::XRGB);
        for (int y = 0; y < page.Height(); y += 50)
            page.Fill(0, y, 600, 25, {y / 3, 90, 200});
        Caller caller = {Asking(page.ni, false, false)};
        caller.ni.InImage.XRes = caller.ni.InImage.YRes = std::uint16_t(c.nDpi);
        caller.ni.OutImage.OutMode = std::uint16_t(COLORIMAGE_RGBX | c.nOutMode);
        for (int y = 0; y < page.Height(); y += 150)
            ASSERT_EQ(caller.Give(RowsOf(page, y, 150)).outcome, SUCCESS);
        const DrawnPage result = caller.FetchAll(1);
        EXPECT_EQ(result.View().format, Format::RGBX);
        // The comparison works both ways: a page meant to be compressed has to differ, or the case
        // would not have tested it.
        EXPECT_EQ(MeanDifference(result, page) == 0, c.bExact);
        EXPECT_LT(MeanDifference(result, page), 4);
    }
}

TEST_F(JpegCropExports, CompressAWidePageInSeveralTailsAndHandOutRawNodesOneByOne)
{
    DrawnPage wide = DrawnPage(16000, 600, GRAY, 200).Print(0, 0, 300, 600); // a tail holds 256 rows
    Caller compact = {Asking(wide.ni, false, true)};
    ASSERT_EQ(compact.Give(RowsOf(wide, 0, 300)).outcome, SUCCESS);
    // Set between the strips, so the page begins with raw rows and turns compact on the way. At
    // 256 rows each, its 600 rows need three tails.
    compact.ni.OutImage.OutMode |= JPEGCOMPACT;
    ASSERT_EQ(compact.Give(RowsOf(wide, 300, 300)).outcome, SUCCESS);
    EXPECT_TRUE(SamePixels(compact.FetchAll(1).View(), Djpeg(Encoded(wide, 300)).View()));

    // At 4800 dots per inch 120,000 rows are just 25 inches, many rows without being a long sheet.
    const DrawnPage tall = DrawnPage(8, 120000, GRAY, 128, 4800).AddNoise(100);
    Caller raw = {Asking(tall.ni, false, false)};
    for (int y = 0; y < tall.Height(); y += 40000)
        ASSERT_EQ(raw.Give(RowsOf(tall, y, 40000)).outcome, SUCCESS);
    EXPECT_TRUE(SamePixels(raw.FetchAll(3).View(), tall.View()));
}

TEST_F(JpegCropExports, GoOnWithThePageWhoseSourceIsNamedAgain)
{
    const DrawnPage tall(8, 70000, GRAY, 128, 4800); // a stream holds 65408 rows at most
    Caller caller = {Asking(tall.ni, false, true)};
    ASSERT_EQ(caller.Give(tall).outcome, SUCCESS);
    ASSERT_EQ(caller.Fetch().outcome, MORE);
    // Names the same source again instead of passing null, and must still get the remaining 4592
    // rows rather than begin the page anew.
    const Output rest = caller.Give(tall, true);
    EXPECT_EQ(rest.outcome, SUCCESS);
    EXPECT_EQ(rest.rows.Height(), 70000 - 65408);
}

TEST_F(JpegCropExports, CutALongSheetWithoutStraighteningIt)
{
    const DrawnPage scan = ScanOf(DrawnPage(200, 2300, GRAY, 230, 50), {.dAngle = 1, .nMargin = 40});
    Caller sheet = {Asking(scan.ni, true, false)}, strips = sheet;
    // A stale angle, which the call must overwrite with 0 because it does not straighten a sheet
    // of 46 inches.
    sheet.found.SkewAngle = 9;
    const Output cut = sheet.Give(scan, true);
    EXPECT_EQ(sheet.found.SkewAngle, 0);
    // The box round the tilted sheet: at 1 degree its 2300 rows lean over by 40 columns, which
    // makes 240, and its 200 columns add about 3 rows.
    EXPECT_NEAR(cut.rows.Width(), 240, 16);
    EXPECT_NEAR(cut.rows.Height(), 2304, 16);

    const std::string stream = Cjpeg(scan);
    ASSERT_EQ(strips.Give(stream).outcome, SUCCESS);
    EXPECT_TRUE(SamePixels(strips.FetchAll(1).View(), sheet.Give(stream, true).rows.View()));
}

TEST_F(JpegCropExports, StraightenASheetBeforeTheyPadItToAFixedSize)
{
    const DrawnPage scan = Scan(RGB);
    // The second height is 42 inches at this resolution, so both a usual and a long result are
    // padded.
    for (const int nHeight : {600, 42 * 150}) {
        Caller caller = {Asking(scan.ni, true, false)};
        NIOUTIMAGE &out = caller.ni.OutImage;
        out.OutMode = COLORIMAGE_XRGB;
        out.AutoCrop |= AUTOCROP_FIXED_SIZE;
        out.ImageWidth = 500, out.ImageHeight = std::uint32_t(nHeight);
        // Blue alone is set, so the padding in the last row shows both the colour and the order of
        // the bytes.
        out.Color.BackgroundColorB = 200;
        ASSERT_EQ(caller.Give(scan).outcome, SUCCESS);
        const DrawnPage result = caller.FetchAll(1);
        ASSERT_EQ(result.Width(), 500);
        ASSERT_EQ(result.Height(), nHeight);
        // The 400 columns of the sheet lie centred in 500, from 50 to 449, so these points are
        // about 8 columns inside its corners. Left tilted by 3 degrees, its sides would lean by 26
        // columns and miss some of them.
        for (const int x : {58, 442})
            for (const int y : {8, 490})
                EXPECT_NEAR(result.At(x, y).byRed, 235, 10);
        EXPECT_EQ(result.At(250, nHeight - 1), Colour(0, 0, 200));
    }
}

TEST_F(JpegCropExports, RefuseAFixedSizeThatDoesNotFitInThePlaceOfItsSource)
{
    const DrawnPage scan = ScanOf(DrawnPage(120, 80, GRAY, 235, 150), {.dAngle = 10});
    constexpr struct {
        const char *szName;
        std::uint32_t unWidth, unHeight;
        bool bJpegOut;
        Outcome expected;
    } CASES[] = {
        {"smaller", 200, 160, false, SUCCESS},
        {"larger", 300, 300, false, BAD_DATA},
        {"too long for the engine", 20, 42 * 150, false, BAD_DATA},
        {"none, so the sheet with its margins", 0, 0, false, BAD_DATA},
        {"larger, as a stream that is smaller", 300, 300, true, SUCCESS},
        {"larger, as a stream that is larger too", 3000, 3000, true, BAD_DATA},
    };
    // Bit 0 chooses the continuous export, and bit 1 puts ten rows before the page, so that source
    // and output address differ.
    for (const int nCase : {0, 1, 2, 3})
        for (const auto &c : CASES) {
            SCOPED_TRACE(c.szName);
            const bool bContinuous = nCase & 1;
            std::vector<std::uint8_t> memory(nCase & 2 ? 10 * scan.Width() : 0); // rows above the page, passed over
            const std::ptrdiff_t nAbove = std::ssize(memory), nEnd = nAbove + std::ssize(scan.pixels);
            memory.insert(memory.end(), scan.pixels.begin(), scan.pixels.end());
            // Everything behind the source holds 7, and a call that writes past the end of the
            // source changes it.
            memory.resize(10'000'000, 7);
            NIDATA ni = Asking(scan.ni, true, c.bJpegOut);
            NIOUTIMAGE &out = ni.OutImage;
            out.AutoCrop |= AUTOCROP_FIXED_SIZE;
            out.ImageWidth = c.unWidth, out.ImageHeight = c.unHeight;
            // Margins of 100 on all sides make the sheet outgrow its source where no fixed size is
            // given.
            out.AdjCrop = {100, 100, 100, 100};
            std::uint8_t *pDes = memory.data();
            std::uint32_t ulSize = 0;
            std::int32_t lRows = 0;
            Outcome outcome;
            const std::uint8_t *pSrc = pDes + nAbove;
            outcome.lResult = bContinuous
                                  ? JpegCropCont(pSrc, &pDes, &ni, &ulSize, &outcome.lStatus, 0, nullptr, 0, 0, &lRows)
                                  : JpegCrop(pSrc, &pDes, &ni, &ulSize, &outcome.lStatus, 0, &lRows);
            EXPECT_EQ(outcome, c.expected);
            // A refused call must report no rows, even though it knew the size that was asked for.
            EXPECT_EQ(lRows, c.expected.Failed() ? 0 : int(c.unHeight));
            EXPECT_EQ(ulSize > 0, c.bJpegOut && !c.expected.Failed());
            EXPECT_EQ(pDes, memory.data());
            EXPECT_TRUE(std::all_of(memory.begin() + nEnd, memory.end(), [](int n) { return n == 7; }));
        }
}

// A long sheet is decoded while its rows are written.
TEST_F(JpegCropExports, ReadTheStreamOfALongSheetThatLiesInTheMemoryForItsRows)
{
    const DrawnPage sheet = DrawnPage(200, 42 * 50, GRAY, 128, 50).AddNoise(40);
    const std::string stream = Cjpeg(sheet);
    // Just as large as the rows that come out, with the stream inside it, so the rows are written
    // over bytes that are still to be decoded.
    std::vector<std::uint8_t> memory(sheet.pixels.size());
    const std::uint8_t *const pSrc = memory.data() + 100; // behind a header of the driver's own
    std::ranges::copy(stream, memory.begin() + 100);
    NIDATA ni = Asking(sheet.ni, false, false);
    ni.InImage.ScanMode |= JPEGACCESS;
    std::uint8_t *pDes = memory.data();
    Outcome outcome;
    std::int32_t lRows = 0;
    outcome.lResult = JpegCrop(pSrc, &pDes, &ni, nullptr, &outcome.lStatus, std::uint32_t(stream.size()), &lRows);
    EXPECT_EQ(outcome, SUCCESS);
    EXPECT_TRUE(SamePixels(PackedView(pDes, 200, lRows), Djpeg(stream).View()));
}

// A long sheet goes through a stream, so that its result can take its place without more memory.
TEST_F(JpegCropExports, RefuseALongSheetThatWouldGrowInItsPlace)
{
    constexpr int DPI = 50;
    // With 3 bytes a pixel the source has 75,600 bytes. COLORIMAGE needs as many, but RGBX needs
    // 100,800 and would run over its end.
    constexpr struct {
        Format format;
        int nOutMode;
        bool bJpegOut;
        Outcome expected;
    } CASES[] = {
        {RGB, COLORIMAGE, false, SUCCESS},
        {RGB, COLORIMAGE_RGBX, false, BAD_DATA},
        {GRAY, GRAYIMAGE, true, BAD_DATA}, // noise of the highest quality
    };
    for (const auto &c : CASES) {
        SCOPED_TRACE(c.nOutMode);
        const DrawnPage sheet = DrawnPage(12, 42 * DPI, c.format, 128, DPI).AddNoise(127);
        std::vector<std::uint8_t> memory = sheet.pixels;
        // Four times the size leaves room for a result that grows, so writing too far shows as a
        // changed 7 instead of a crash.
        memory.resize(4 * sheet.pixels.size(), 7);
        NIDATA ni = Asking(sheet.ni, true, c.bJpegOut);
        ni.OutImage.OutMode = std::uint16_t(c.nOutMode);
        ni.OutImage.Gray.JPEGQuality = 0x0F;
        std::uint8_t *pDes = memory.data();
        std::uint32_t ulSize = 0;
        std::int32_t lRows = 0;
        Outcome outcome;
        outcome.lResult = JpegCrop(pDes, &pDes, &ni, &ulSize, &outcome.lStatus, 0, &lRows);
        EXPECT_EQ(outcome, c.expected);
        const auto end = memory.begin() + std::ssize(sheet.pixels);
        EXPECT_TRUE(std::all_of(end, memory.end(), [](int n) { return n == 7; }));
        // A refusal must leave the source as it was, and a success must have changed it.
        EXPECT_EQ(std::equal(memory.begin(), end, sheet.pixels.begin()), c.expected.Failed());
    }
}

TEST_F(JpegCropExports, ConvertInPlaceAndCleanTheEdgesOfAPageThatPassesThrough)
{
    DrawnPage page = JpegSample(300, 300, Format::RGBX).Padded(8);
    DrawnPage expected = page.As(RGB);
    expected.Fill(0, 0, 300, 10, {1, 2, 3});
    NIDATA ni = Asking(page.ni, false, false);
    NIOUTIMAGE &out = ni.OutImage;
    // Asks for the JPEG flag although no compression is set. The export has to clear it, since raw
    // rows come out.
    out.OutMode = COLORIMAGE_XRGB | JPEGACCESS;
    out.EdgeCleanup = EDGE_FIXMODE;
    out.Edge.Top = 10;
    out.Color.BackgroundColorR = 1, out.Color.BackgroundColorG = 2, out.Color.BackgroundColorB = 3;
    std::uint8_t *pDes = page.data();
    // The size, the status and the count of rows are all left out here, and the call must do
    // without them.
    ASSERT_EQ(JpegCrop(page.data(), &pDes, &ni, nullptr, nullptr, 0, nullptr), 0);
    EXPECT_EQ(+out.OutMode, COLORIMAGE_XRGB);
    EXPECT_EQ(MeanDifference(DrawnPage(PackedView(page.data(), 300, 300, Format::XRGB)), expected), 0);
}

TEST_F(JpegCropExports, HandOutEachDocumentOfAFlatbedOnce)
{
    const DrawnPage bed = ScanOfBed({.nDpi = 100, .format = RGB, .papers = ThreePapers()});
    for (const bool bJpeg : {false, true}) {
        NIDATA ni = Asking(bed.ni, true, false);
        ni.OutImage.AutoCrop |= AUTOCROP_SEVERAL_DOCUMENTS;
        Caller caller = {ni};
        // The expected documents come from the raw exports: the first from the crop itself, the
        // other two from GetMultipleImage.
        std::vector<DrawnPage> documents = {Cropped(bed, ni)};
        for (int i = 0; i < 2; ++i) {
            Result next;
            ASSERT_EQ(Call(GetMultipleImage, nullptr, &next.pDes, &ni).lResult, 0);
            documents.emplace_back(next.View(ni, RGB));
        }
        caller.ni.OutImage.Color.Compression = bJpeg ? JPEGCOMPRESSION : 0;
        // In the JPEG round the bed is given without an output address, so all three documents
        // have to be fetched.
        if (bJpeg) // as a strip
            caller.Give(bed);
        for (int i = 0; i < 3; ++i) {
            const Output output = i == 0 && !bJpeg ? caller.Give(bed, true) : caller.Fetch();
            // The status counts the documents still waiting: 2, 1 and then 0. The id has to last
            // just as long.
            EXPECT_EQ(output.outcome, (Outcome{0, 2 - i}));
            EXPECT_TRUE(bJpeg ? output.stream == Encoded(documents[i], 100)
                              : SamePixels(output.rows.View(), documents[i].View()));
            EXPECT_EQ(caller.ni.OutImage.InternalUse != 0, i < 2);
        }
        for (int nScan = 0; nScan < 2; ++nScan) { // the others may also be fetched past the id
            // In the second round the record still holds the id of a bed whose other documents
            // were fetched without it. The call must crop the bed anew and report two more again.
            EXPECT_EQ(caller.Give(bed, true).outcome, (Outcome{0, 2}));
            for (Result next; Call(GetMultipleImage, nullptr, &next.pDes, &ni).lStatus > 0;) {
            }
        }
    }
}

namespace
{
// Three sheets whose lowest corners reach into the next page.
struct Feeder {
    static constexpr int PAGE_ROWS = 640;
    // Three pages of 640 rows and 128 rows behind them, so the third sheet has lines that follow
    // as well.
    DrawnPage lines{560, 3 * PAGE_ROWS + 128, GRAY, 20, 150};

    explicit Feeder(double dAngle = 7)
    {
        const DrawnPage sheet =
            ScanOf(DrawnPage(400, 500, GRAY, 230, 150).Print(30, 30, 340, 440), {.dAngle = dAngle, .nMargin = 2});
        // Puts the lower end of sheet i 12 rows into the next page: the first ends before row 652,
        // while its page ends before row 640.
        for (int i = 1; i <= 3; ++i)
            CopyPixels(sheet.View(),
                       lines.View().Region(50, i * PAGE_ROWS + 12 - sheet.Height(), sheet.Width(), sheet.Height()));
        lines.ni.InImage.BackgroundColor = 20;
        lines.ni = Asking(lines.ni, true, false);
    }
    static std::string Coded(const DrawnPage &rows) { return Cjpeg(rows, "-quality 90"); }

    // A sheet through the two calls of the raw crop, without the nTaken rows that came with the page before.
    DrawnPage CropRaw(int nSheet, NIDATA ni, int &nTaken) const
    {
        // Shortens the page by the rows already used and moves its start down by as many. With 20
        // rows taken, the second page would begin at row 660 and have 620 left.
        ni.InImage.Line = std::uint32_t(PAGE_ROWS - nTaken);
        const std::uint8_t *pPage = lines.View().Row(nSheet * PAGE_ROWS + nTaken);
        const std::uint8_t *pFollowing = lines.View().Row((nSheet + 1) * PAGE_ROWS);
        Result result;
        // Overwrites nTaken with the lines wanted from the following page. The next call needs
        // that number, and through the reference it also reaches the caller for the next sheet.
        EXPECT_EQ(DeskewCropCont(pPage, &result.pDes, &ni, nullptr, nullptr, &nTaken), 0);
        EXPECT_EQ(GetDeskewCropContImage(pPage, &result.pDes, &ni, pFollowing, nullptr, nTaken), 0);
        return DrawnPage(result.View(ni, GRAY));
    }

    // The same through the JPEG crop. The second sheet comes in two strips.
    DrawnPage Crop(int nSheet, const NIDATA &ni, bool bJpeg) const
    {
        // These rows and their stream are kept in variables because the caller holds nothing but
        // addresses of them.
        const DrawnPage following = RowsOf(lines, (nSheet + 1) * PAGE_ROWS, 128);
        const std::string stream = bJpeg ? Coded(following) : "";
        Caller caller = {ni, true, bJpeg ? DataOf(stream) : following.data(), std::uint32_t(stream.size()),
                         following.Height()};
        const auto give = [&](int y, int nRows, bool bOutput) {
            const DrawnPage rows = RowsOf(lines, nSheet * PAGE_ROWS + y, nRows);
            return bJpeg ? caller.Give(Coded(rows), bOutput) : caller.Give(rows, bOutput);
        };
        const int nFirst = nSheet == 1 ? 320 : 0;
        if (nFirst)
            give(0, nFirst, false);
        const Output output = give(nFirst, PAGE_ROWS - nFirst, true);
        // The record must describe the whole page afterwards, also where the last strip had 320
        // rows or lines were skipped.
        EXPECT_EQ(int(caller.ni.InImage.Line), PAGE_ROWS);
        return output.rows;
    }
};
} // namespace

TEST_F(JpegCropExports, SkipTheLinesThatTheEngineHasTakenWithThePageBefore)
{
    const Feeder sides[] = {Feeder(7), Feeder(-7)};
    Feeder decoded[] = {sides[0], sides[1]};
    // Coding all lines at once gives the same pixels as coding them page by page, because pages
    // and strips begin at multiples of 320 rows and so on the borders of the 8 x 8 blocks.
    for (Feeder &side : decoded)
        side.lines.pixels = Djpeg(Feeder::Coded(side.lines)).pixels;
    constexpr int BARE = AUTOCROP_NO_CARRIER_SHEET;
    const struct {
        int nScanType, nAutoCrop;
        bool bJpeg;
    } CASES[] = {{SIMPLEX, BARE, false},
                 {SIMPLEX, BARE, true},
                 {SIMPLEX, 0, true},
                 {SIMPLEXREAR, 0, false},
                 {DUPLEX, BARE, true},
                 {DUPLEX, 0, false},
                 {DUPLEX, AUTOCROP_SIDES_APART, true}};
    for (const auto &c : CASES) {
        SCOPED_TRACE(&c - CASES);
        const int nSides = c.nScanType == DUPLEX ? 2 : 1;
        NIDATA ni = sides[0].lines.ni;
        ni.InImage.ScanType = std::uint8_t(c.nScanType);
        ni.OutImage.AutoCrop = std::uint8_t(AUTOCROP_CROP | c.nAutoCrop);
        const Feeder *pSeen = c.bJpeg ? decoded : sides;
        std::vector<DrawnPage> expected;
        // Pages of a duplex job alternate: number 3, counted from 0, is side 1 of sheet 1. The
        // taken lines are kept apart for each side.
        for (int i = 0, anTaken[2] = {}; i < 3 * nSides; ++i) {
            ni.InImage.CurPages = std::uint16_t(i + 1);
            expected.push_back(pSeen[i % nSides].CropRaw(i / nSides, ni, anTaken[i % nSides]));
            // Without taken lines the next page would have nothing to skip, and the comparison
            // would prove little.
            ASSERT_GT(anTaken[i % nSides], 0) << i;
        }
        for (int i = 0; i < 3 * nSides; ++i) { // the engine still holds lines when this job begins
            ni.InImage.CurPages = std::uint16_t(i + 1);
            EXPECT_TRUE(SamePixels(sides[i % nSides].Crop(i / nSides, ni, c.bJpeg).View(), expected[i].View())) << i;
        }
    }
}

TEST_F(JpegCropExports, SkipNoLinesOfAPageAboveWhichTheEngineWillPutNone)
{
    const Feeder feeder;
    const struct {
        const char *szName;
        void (*pfnChange)(NIDATA &);
    } CASES[] = {
        {"the same number", [](NIDATA &ni) { ni.InImage.CurPages = 5; }},
        {"another resolution", [](NIDATA &ni) { ni.InImage.YRes = 160; }},
        {"no carrier sheet is sought", [](NIDATA &ni) { ni.OutImage.AutoCrop |= AUTOCROP_NO_CARRIER_SHEET; }},
        {"only a fixed size",
         [](NIDATA &ni) {
             ni.OutImage.AutoCrop = AUTOCROP_FIXED_SIZE, ni.OutImage.Rotate = ROTATE_NONE;
             WriteResultSize(ni, 560, 640);
         }},
        {"another export has counted anew",
         [](NIDATA &) {
             DrawnPage rear = Scan(GRAY);
             rear.ni.InImage.ScanType = SIMPLEXREAR;
             Cropped(rear, Asking(rear.ni, true, false));
         }},
    };
    // Without backing above it, the sheet would show the loss of the first rows.
    const int yTop = 2 * Feeder::PAGE_ROWS - 540;
    // Rows 740 to 1339 of the lines hold the lower part of the second sheet, which ends at row
    // 1291.
    const DrawnPage page = RowsOf(feeder.lines, yTop, 600);
    for (const auto &c : CASES) {
        SCOPED_TRACE(c.szName);
        NIDATA ni = feeder.lines.ni;
        ni.OutImage.AutoCrop = AUTOCROP_CROP;
        ni.InImage.CurPages = 5;
        feeder.Crop(0, ni, false);
        // The case makes sense only if the page before has really left lines in the engine.
        ASSERT_GT(CarriedLines(false), 0);
        ni.InImage.CurPages = 6;
        // Comes after the number has been raised to 6, so that the first case can set it back to
        // 5.
        c.pfnChange(ni);
        const Output output = Caller{ni, true}.Give(page, true);
        std::int32_t lLines = 0;
        // Without a source this makes the engine forget its lines. The crop after it cannot skip
        // any, and the first one must equal it.
        DeskewCropCont(nullptr, nullptr, &ni, nullptr, nullptr, &lLines);
        EXPECT_TRUE(SamePixels(output.rows.View(), Caller{ni, true}.Give(page, true).rows.View()));
    }
}

namespace
{
std::vector<DrawnPage> SidesToBeMerged()
{
    std::vector<DrawnPage> sides;
    for (const bool bRear : {false, true}) {
        // The print lies lower on the rear than on the front, so sides that are swapped or doubled
        // show in the merged image.
        const DrawnPage document = DrawnPage(500, 400, GRAY, 235, 100).Print(40, bRear ? 200 : 40, 400, 150);
        DrawnPage scan = ScanInSheet(document, {.dLength = 6.2}, {.bRear = bRear, .dAngle = 1}).scan;
        scan.ni = Asking(scan.ni, true, false);
        scan.ni.InImage.BackgroundColor = 130;
        scan.ni.InImage.ScanType = DUPLEX;
        scan.ni.InImage.CurPages = 1 + bRear;
        // Replaces the flags set by Asking, since the sheet round the document has to be found
        // here.
        scan.ni.OutImage.AutoCrop = AUTOCROP_CROP;
        scan.ni.OutImage.Merge2Side = MERGE_SIDES;
        sides.push_back(scan);
    }
    return sides;
}

Output GiveSide(const DrawnPage &scan, bool bContinuous, bool bInStrips, bool bJpegOut = false)
{
    Caller caller = {scan.ni, bContinuous};
    caller.ni.OutImage.Gray.Compression = bJpegOut ? JPEGCOMPRESSION : 0;
    const int nFirst = bInStrips ? 320 : 0;
    Output output = bInStrips ? caller.Give(RowsOf(scan, 0, nFirst)) : Output{};
    // Goes on with the rest only if the first strip was taken. When all rows go in one call, the
    // empty Output stands for that strip.
    if (!output.outcome.Failed())
        output = caller.Give(RowsOf(scan, nFirst, scan.Height()), true);
    // The page is closed after this call however it ended, withheld and failed ones included.
    EXPECT_EQ(caller.ni.OutImage.InternalUse, 0);
    return output;
}
} // namespace

TEST_F(JpegCropExports, WithholdTheFrontOfAMergedSheetAndGiveBothSidesWithTheRear)
{
    const std::vector<DrawnPage> sides = SidesToBeMerged();
    for (const bool bContinuous : {false, true}) {
        Result merged;
        NIDATA ni;
        // Runs the front and then the rear through the raw exports; what merged holds at the end
        // is the result of the rear, with both sides in it.
        for (const DrawnPage &side : sides) {
            std::int32_t lLines = 0;
            ni = side.ni;
            if (bContinuous) {
                ASSERT_EQ(DeskewCropCont(side.data(), nullptr, &ni, nullptr, nullptr, &lLines), 0);
                ASSERT_EQ(GetDeskewCropContImage(side.data(), &merged.pDes, &ni, nullptr, nullptr, 0), 0);
            } else {
                ASSERT_EQ(Call(DeskewCrop, side.data(), &merged.pDes, &ni).lResult, 0);
            }
        }
        const DrawnPage expected(merged.View(ni, GRAY));
        // Two sides of 500 columns next to each other; one side alone would be half as wide.
        ASSERT_NEAR(expected.Width(), 1000, 20);
        for (const int nCase : {0, 1, 2, 3}) {
            // Bit 0 of nCase gives the side in two strips and bit 1 asks for a stream; the
            // continuous round adds 4.
            SCOPED_TRACE(nCase + 4 * bContinuous);
            const bool bInStrips = nCase & 1, bJpegOut = nCase & 2;
            EXPECT_EQ(GiveSide(sides[0], bContinuous, bInStrips, bJpegOut).outcome, WITHHELD);
            const Output output = GiveSide(sides[1], bContinuous, bInStrips, bJpegOut);
            EXPECT_EQ(output.outcome, SUCCESS);
            EXPECT_TRUE(bJpegOut ? output.stream == Encoded(expected, 100)
                                 : SamePixels(output.rows.View(), expected.View()));
        }
    }
}

TEST_F(JpegCropExports, NeverPassOffTheRearAloneForAMergedSheet)
{
    const std::vector<DrawnPage> sides = SidesToBeMerged();
    ASSERT_EQ(GiveSide(sides[0], false, false).outcome, WITHHELD);
    EXPECT_EQ(GiveSide(sides[1].As(RGB), false, true).outcome, NO_RECORD); // the sides do not match

    // The front has to be given again, because the failed rear has used up the one before.
    ASSERT_EQ(GiveSide(sides[0], false, false).outcome, WITHHELD);
    // Begins after the front is stored, so memory is short for the rear alone. Its call may then
    // fail or, where nothing is refused, merge, but it may not hand out one side.
    const ScarceHeap heap(0);
    const Outcome outcome = GiveSide(sides[1], false, false).outcome;
    EXPECT_EQ(outcome, heap.HasRefused() ? NO_MEMORY : SUCCESS);
}

TEST_F(JpegCropExports, ForgetCarriedLinesWhoseOwnPageNeverReachesTheEngine)
{
    const Feeder feeder;
    const DrawnPage page = RowsOf(feeder.lines, 0, Feeder::PAGE_ROWS);
    // The second page misses the engine in three ways: it is not cropped, it is 300 bytes that are
    // no JPEG, or it is a strip given up before its result is fetched.
    for (const std::string what : {"passes through", "fails", "is dropped"}) {
        Caller caller = {feeder.lines.ni, true, feeder.lines.View().Row(page.Height()), 0, 128};
        ASSERT_EQ(caller.Give(page, true).outcome, SUCCESS);
        caller.Ask(nullptr, 0, false);
        ASSERT_GT(CarriedLines(false), 0);
        caller.ni = Asking(caller.ni, false, false);
        caller.ni.InImage.CurPages = 2;
        if (what == "fails")
            caller.Give(std::string(300, 'x'), true);
        else
            caller.Give(page, what == "passes through");
        caller.Ask(nullptr, 0, false);
        EXPECT_EQ(CarriedLines(false), 0) << what;
    }
    // The following lines are 64 columns wide and the page is 560, so they cannot continue it. The
    // page is still cropped, but nothing may be carried over.
    const std::string narrow = Cjpeg(JpegSample(64, 128, GRAY));
    Caller caller = {feeder.lines.ni, true, DataOf(narrow), std::uint32_t(narrow.size())};
    EXPECT_EQ(caller.Give(Cjpeg(page), true).outcome, SUCCESS);
    EXPECT_EQ(CarriedLines(false), 0);
}

TEST_F(JpegCropExports, HandOutThirtyTwoIdsAndTakeThemBack)
{
    const DrawnPage strip = JpegSample(40, 16);
    std::vector<Caller> callers(33, {Asking(strip.ni, false, false)});
    // Ids are given out from 1 on, and all 32 pages stay open for what follows.
    for (int i = 0; i < 32; ++i) {
        ASSERT_EQ(callers[i].Give(strip).outcome, SUCCESS);
        EXPECT_EQ(callers[i].ni.OutImage.InternalUse, i + 1);
    }
    Caller &late = callers[32];
    // A call without any argument must be accepted and must not free a place, as the refusal after
    // it shows.
    EXPECT_EQ(JpegCropCont(nullptr, nullptr, nullptr, nullptr, nullptr, 0, nullptr, 0, 0, nullptr), 0);
    {
        const DebugLog log(1);
        EXPECT_EQ(late.Give(strip).outcome, MODULE_FAILED);
        EXPECT_NE(log.Text().find("All 32 places for open pages are taken"), std::string::npos);
    }
    // Gives up the page with id 5, the place that the late caller gets further down.
    EXPECT_EQ(callers[4].Ask(nullptr, 0, false).outcome, SUCCESS);
    EXPECT_EQ(callers[4].ni.OutImage.InternalUse, 0);

    // The number 40 is not an id that was handed out. The continuous export refuses it and leaves
    // it in the record, while the other one takes the source for a new page and replaces it.
    late.ni.OutImage.InternalUse = 40;
    late.bContinuous = true;
    EXPECT_EQ(late.Give(strip).outcome, MODULE_FAILED);
    EXPECT_EQ(late.ni.OutImage.InternalUse, 40);
    late.bContinuous = false;
    EXPECT_EQ(late.Give(strip).outcome, SUCCESS);
    EXPECT_EQ(late.ni.OutImage.InternalUse, 5);
    EXPECT_TRUE(SamePixels(late.FetchAll(1).View(), strip.View())); // the others are left to TerminateLib
}

TEST_F(JpegCropExports, ReleaseThePageAfterAFailureAndReportDamage)
{
    const DrawnPage strip = JpegSample(200, 64);
    const std::string stream = Cjpeg(strip);
    const ShortBuffer shortBuffer;
    // Opens a page with the first strip, lets the next call fail and checks that the id has gone,
    // so that a driver need not close the page itself.
    const auto after = [&](auto first, auto next) {
        Caller caller = {Asking(strip.ni, false, false)};
        EXPECT_EQ(caller.Give(first).outcome, SUCCESS);
        const Outcome outcome = next(caller).outcome;
        EXPECT_EQ(caller.ni.OutImage.InternalUse, 0);
        return outcome;
    };
    EXPECT_EQ(after(strip, [&](Caller &c) { return c.Give(JpegSample(201, 16)); }), BAD_DATA);
    EXPECT_EQ(after(strip, [&](Caller &c) { return c.Give(stream); }), BAD_DATA);
    EXPECT_EQ(after(strip, [&](Caller &c) { return c.Give(strip.As(Format::BW)); }), UNSUPPORTED_FUNCTION);
    // The strip was taken with other offsets, and changing one before the fetch must be refused.
    EXPECT_EQ(after(strip, [&](Caller &c) { return c.ni.InImage.x = 1, c.Fetch(); }), UNSUPPORTED_DATA);
    EXPECT_EQ(after(stream, [&](Caller &c) { return c.Give(stream.substr(0, 255)); }), BAD_DATA);
    EXPECT_EQ(after(stream, [&](Caller &c) { return c.Give(Cjpeg(strip, "-grayscale")); }), BAD_DATA);
    // Claims 1,048,576 bytes, far more than lie behind the address. The fault must come back as an
    // outcome, and the page must be closed all the same.
    EXPECT_EQ(after(stream, [&](Caller &c) { return c.Ask(shortBuffer.get(), 1 << 20, false); }), FAULTED);
    EXPECT_EQ(after(stream, [&](Caller &c) { return c.Give(stream.substr(0, stream.size() - 300), true); }),
              JPEG_DAMAGED);
    // With no open page there is nothing to fetch.
    EXPECT_EQ(Caller{strip.ni}.Fetch().outcome, BAD_DATA);

    Caller probed = {Asking(strip.ni, false, false)};
    probed.Give(strip);
    const DebugLog log(10); // from this level on a call begins with a test of the heap
    const ScarceHeap heap(0);
    // Adds a second strip with no memory for the test of the heap. If that is refused, the call
    // fails and closes the page; otherwise the page stays open.
    const std::int32_t lResult = JpegCrop(strip.data(), nullptr, &probed.ni, nullptr, nullptr, 0, nullptr);
    EXPECT_EQ(lResult < 0, heap.HasRefused());
    EXPECT_EQ(probed.ni.OutImage.InternalUse == 0, lResult < 0);
}

TEST_F(JpegCropExports, CutWithoutARasterWhenThereIsNoMemoryForOne)
{
    // Where nothing can be refused, the sheet would be straightened and the width checked below
    // would not fit.
    if (const ScarceHeap heap(0); MakeBuffer<int>(1))
        GTEST_SKIP() << "the program is linked without the wrappers of the heap";
    const DrawnPage scan = Scan(GRAY);
    const std::string stream = Cjpeg(scan);
    Caller caller = {Asking(scan.ni, true, false)};
    const ScarceHeap heap(0);
    const Output output = caller.Give(stream, true);
    EXPECT_EQ(output.outcome, SUCCESS);
    // At 3 degrees the box is 400 * cos 3 + 500 * sin 3 = 399 + 26 columns wide.
    EXPECT_NEAR(output.rows.Width(), 426, 16); // the box round the sheet as it lay
}

// It may run out as late as at the turn by the print, when the page has been cropped.
TEST_F(JpegCropExports, CutTheScanAsItWasWhenMemoryRunsOutInItsPlace)
{
    DrawnPage scan = ScanOf(LetteredPage(), {.dAngle = 2});
    scan.ni = Asking(scan.ni, true, false);
    scan.ni.OutImage.Rotate = ROTATE_DESKEW_BY_PRINT;
    bool bRefused = false;
    const auto crop = [&](int nBlocks, bool bInPlace) {
        // A crop in place overwrites its source, so each run needs a copy. It is made before the
        // heap is limited.
        DrawnPage page = scan;
        Result result;
        std::uint8_t *pInPlace = page.data(), **pDes = bInPlace ? &pInPlace : &result.pDes;
        std::int32_t lRows = 0;
        const ScarceHeap heap(nBlocks);
        EXPECT_EQ(JpegCrop(page.data(), pDes, &page.ni, nullptr, nullptr, 0, &lRows), 0);
        bRefused = heap.HasRefused();
        return DrawnPage(PackedView(*pDes, int(page.ni.OutImage.ImageWidth), lRows));
    };
    // The two results that are allowed: cut without any block, and turned with as many as the crop
    // wants.
    const DrawnPage cut = crop(0, false), turned = crop(INT32_MAX, false);
    for (int nBlocks = 0;; ++nBlocks) {
        const DrawnPage page = crop(nBlocks, true);
        // The width tells which of the two a run has reached. A page left half turned would be far
        // from both.
        EXPECT_LT(MeanDifference(page, page.Width() == cut.Width() ? cut : turned), 4) << nBlocks;
        if (!bRefused)
            break;
    }
}
