// Flatbed scans through the exports: cropped and fetched, measured, and given another backing.
#include "api/crop/AngleLog.h"
#include "api/crop/CropTestSupport.h"
#include "image/scale/Rotate.h"
#include "support/Beds.h"
#include "support/DebugLog.h"
#include "support/Scans.h"
#include "support/ScarceMemory.h"
#include "support/ShortBuffer.h"

#include <bit>
#include <cmath>
#include <sys/mman.h>

namespace
{
using FlatbedTest = CropFixture;

// What GetMultipleImage answers once every document has been fetched.
constexpr Outcome NONE_WAITS = {ERR_ENGINE, SS_NOTFOUND};

// The scan type chooses the flatbed path, and the second flag asks for every paper on the bed
// instead of one.
DrawnPage AskingForSeveral(DrawnPage scan)
{
    scan.ni.InImage.ScanType = FLATBED;
    scan.ni.OutImage.AutoCrop = AUTOCROP_CROP | AUTOCROP_SEVERAL_DOCUMENTS;
    scan.ni.OutImage.Rotate = ROTATE_DESKEW;
    return scan;
}

// Centre, width and height in millimetres, then the tilt in degrees. They stand in the order in
// which the exports return them, since the tests compare index by index.
const std::vector<PaperOnBed> SMALL_PAPERS = {{90, 32, 36, 44, -8}, {30, 30, 44, 36, 5}, {60, 92, 70, 36, 2}};

// Drawn once and shared by the tests, so whoever wants to change it takes a copy.
const DrawnPage &SmallBed()
{
    static const DrawnPage scan = AskingForSeveral(ScanOfBed({120, 120, 100, Format::RGB, 18, 3, SMALL_PAPERS}));
    return scan;
}

// Fetches the next waiting document. There is no scan to pass, but the record is still needed to
// read the result. The angle comes through a float of its own and is put where Crop has it.
Cropped Fetch(NIDATA ni)
{
    Result result;
    float fAngle = 0;
    const Outcome outcome = Call(GetMultipleImage, nullptr, &result.pDes, &ni, &fAngle);
    return {outcome, {fAngle, 0}, CopyOfResult(result, ni)};
}

std::vector<Cropped> CropAll(const DrawnPage &scan)
{
    std::vector<Cropped> all = {Crop(scan)};
    // The status says how many documents still wait, so three papers give 2, 1 and 0.
    while (all.back().outcome.lStatus > 0)
        all.push_back(Fetch(scan.ni));
    return all;
}

void ExpectPaper(const Cropped &cropped, const PaperOnBed &paper, double dMillimetres = 1)
{
    // Millimetres per pixel, 0.254 at 100 dpi. The papers are given in millimetres, so one check
    // serves every resolution.
    const double dPixel = 25.4 / cropped.page.ni.InImage.XRes;
    EXPECT_NEAR(cropped.page.Width() * dPixel, paper.dWidth, dMillimetres);
    EXPECT_NEAR(cropped.page.Height() * dPixel, paper.dHeight, dMillimetres);
    EXPECT_NEAR(cropped.found.SkewAngle, paper.dAngle, 0.3);
}

using Numbers = std::array<std::int32_t, 6>; // a DocPlace that can be compared

struct Measured {
    Outcome outcome;
    std::vector<Numbers> places; // as many as there was room for

    bool operator==(const Measured &) const = default;
};

// Shows which records the export has left alone.
constexpr DocPlace UNWRITTEN = {7, 7, 7, 7, 7, 7};

// In bands where there are any.
Measured Measure(const DrawnPage &scan, std::int32_t lRoom = 3, const std::vector<MULTIBANDIMAGE> &bands = {})
{
    NIDATA ni = scan.ni;
    // Just as many records as the export is told of. Room for none means an empty vector.
    std::vector<DocPlace> places(lRoom, UNWRITTEN);
    DocPlace *pPlaces = places.data();
    Measured measured;
    std::int32_t &lStatus = measured.outcome.lStatus;
    measured.outcome.lResult =
        bands.empty() ? DeskewCropOnlyDetectAngle(scan.data(), &pPlaces, &ni, &lRoom, &lStatus)
                      : DeskewCropOnlyDetectAngle_MB(int(bands.size()), bands.data(), &pPlaces, &ni, &lRoom, &lStatus);
    // DocPlace has no comparison of its own, so its 24 bytes are read as six numbers.
    for (const DocPlace &place : places)
        measured.places.push_back(std::bit_cast<Numbers>(place));
    return measured;
}

// Of the whole buffer. The last claims too many lines.
std::vector<MULTIBANDIMAGE> BandsOf(DrawnPage &scan, std::uint32_t unLines)
{
    const NIINIMAGE &in = scan.ni.InImage;
    std::vector<MULTIBANDIMAGE> bands;
    // Counts from the top of the buffer, because the offset in the record applies to bands as
    // well. At an offset of 40 lines, a first band of 30 lies wholly above the region.
    for (std::uint32_t y = 0; y < in.y + in.Line; y += unLines)
        bands.push_back({scan.data() + y * in.BytesPerLine, unLines, {}});
    return bands;
}

Cropped Switch(const DrawnPage &scan)
{
    NIDATA ni = scan.ni;
    Result result;
    DocInfo found = {};
    const Outcome outcome = Call(SwitchBackground, scan.data(), &result.pDes, &ni, &found);
    return {outcome, found, CopyOfResult(result, ni)};
}

// A place for a result that nobody looks at; it is freed at the end of the statement.
std::uint8_t **Unkept(Result &&result = {})
{
    return &result.pDes;
}

// Goes on one character after each hit, so overlapping hits count too.
int CountOf(const std::string &text, const std::string &what)
{
    int nCount = 0;
    for (std::size_t at = text.find(what); at != std::string::npos; at = text.find(what, at + 1))
        ++nCount;
    return nCount;
}
} // namespace

TEST_F(FlatbedTest, HandsOutThreePapersOneByOne)
{
    const DrawnPage scan = AskingForSeveral(ScanOfBed({.nDpi = 300, .papers = ThreePapers()}));
    const std::vector<Cropped> all = CropAll(scan);
    ASSERT_EQ(all.size(), 3u);
    for (int i = 0; i < 3; ++i) {
        // The status counts down 2, 1, 0. The light pixel near the corner shows that the page was
        // straightened and cut to the paper, with no dark backing left there.
        EXPECT_EQ(all[i].outcome, (Outcome{0, 2 - i}));
        ExpectPaper(all[i], ThreePapers()[i]);
        EXPECT_GT(all[i].page.At(6, 6).Level(), 200);
    }
    // The last document has been handed out, so another fetch is an error and not an empty
    // success.
    EXPECT_EQ(Fetch(scan.ni).outcome, NONE_WAITS);
}

TEST_F(FlatbedTest, CropsThePaperOfWholePages)
{
    for (const std::string name : {"letter-gray", "punched-gray", "red-print-colour", "receipt-gray", "card-colour",
                                   "blank-gray", "dog-ear-gray", "torn-gray", "form-colour", "streaks-gray"}) {
        SCOPED_TRACE(name);
        const Cropped cropped = Crop(AskingForSeveral(ScanNamed(name)));
        ASSERT_EQ(cropped.outcome, SUCCESS);
        // Success, where several papers would give a count of those that wait, means that just one
        // was found. The torn page gets 2 millimetres of tolerance.
        ExpectPaper(cropped, BedNamed(name).papers[0], name == "torn-gray" ? 2 : 1);
    }
}

TEST_F(FlatbedTest, DoesWhatRotateAndAutoCropAsk)
{
    using Cut = MultiCropCut;
    // The row is the value of Rotate. The first column holds with AutoCrop on, the second with it
    // off, hence the index !bCrop.
    constexpr MultiCropOption OPTIONS[][2] = {
        {{Cut::BOX}, {Cut::STRAIGHT}},
        {{Cut::STRAIGHT}, {Cut::SCAN_STRAIGHT}},
        {{Cut::STRAIGHT, MCD_TURN_BY_PRINT}, {Cut::SCAN_STRAIGHT, MCD_TURN_BY_PRINT}},
        {{Cut::BOX, ANGLE_90}, {Cut::SCAN, ANGLE_90}},
        {{Cut::BOX, ANGLE_270}, {Cut::SCAN, ANGLE_270}},
        {{Cut::BOX, ANGLE_180}, {Cut::SCAN, ANGLE_180}},
        {{Cut::STRAIGHT}, {Cut::STRAIGHT}},
    };
    DrawnPage scan = ScanOfBed({70, 56, 100, Format::GRAY, 18, 3, {{35, 28, 44, 30, 6}}});
    NIOUTIMAGE &out = scan.ni.OutImage;
    out.Gray.BackgroundColor = 99;
    out.AdjCrop = {1, 2, 3, 4};
    // The loop counts in the record itself: out refers to the scan, so every round already asks
    // for its own rotation.
    for (out.Rotate = 0; out.Rotate < std::size(OPTIONS); ++out.Rotate)
        for (const bool bCrop : {true, false}) {
            out.AutoCrop = bCrop;
            // The request is filled in by hand, with the same fill and margins as the record. The
            // export must give the very pixels that the cropper makes of it, which shows that each
            // field is passed on.
            MultiCropRequest request = RequestFor(scan, OPTIONS[out.Rotate][!bCrop]);
            request.IsAutoCrop = bCrop;
            request.back_gray_out = 99;
            request.AdjCrop_Left = 1, request.AdjCrop_Top = 2, request.AdjCrop_Right = 3, request.AdjCrop_Bottom = 4;
            EXPECT_TRUE(SamePixels(Crop(scan).page.View(), MultiCropDeskew(request).documents[0].page))
                << int(out.Rotate) << ", " << bCrop;
        }
}

TEST_F(FlatbedTest, GivesTheSameDocumentsForEveryLayout)
{
    const std::vector<Cropped> packed = CropAll(SmallBed());
    ASSERT_EQ(packed.size(), 3u);
    DrawnPage fourBytes = SmallBed(), grayAskedFor = SmallBed();
    fourBytes.ni.OutImage.OutMode = COLORIMAGE_XRGB;
    grayAskedFor.ni.OutImage.OutMode = GRAYIMAGE;
    // Padding, an offset or another output mode must not change what is found. The pages are
    // compared as RGB, so a different layout of the same pixels does not count as a difference.
    for (const DrawnPage &scan : {SmallBed().Padded(5), SmallBed().AsRegion(9, 4), fourBytes, grayAskedFor}) {
        const std::vector<Cropped> all = CropAll(scan);
        ASSERT_EQ(all.size(), 3u);
        for (int i = 0; i < 3; ++i)
            EXPECT_TRUE(SamePixels(all[i].page.As(Format::RGB).View(), packed[i].page.View()));
    }
}

TEST_F(FlatbedTest, WritesBackOnlyWhatItHasFound)
{
    DrawnPage scan = SmallBed();
    scan.ni.OutImage.OutMode = 0;
    Result result;
    DocInfo found = {77, 77};
    // Passes the scan's own record, not a copy as Crop does, to see what is written back. The mode
    // 0 is replaced by the one used, while BadPixels keeps its 77.
    ASSERT_EQ(Call(DeskewCrop, scan.data(), &result.pDes, &scan.ni, &found), (Outcome{0, 2}));
    EXPECT_EQ(scan.ni.InImage.BackgroundColor, 0);
    EXPECT_EQ(int(scan.ni.OutImage.OutMode), COLORIMAGE);
    EXPECT_EQ(int(found.BadPixels), 77);

    found.SkewAngle = 77;
    // Now the bed is empty. The whole scan comes back and the angle keeps its 77, as there is no
    // document to take one from.
    scan.Fill(0, 0, scan.Width(), scan.Height(), 18);
    ASSERT_EQ(Call(DeskewCrop, scan.data(), &result.pDes, &scan.ni, &found), SUCCESS);
    EXPECT_TRUE(SamePixels(result.View(scan.ni, Format::RGB), scan.View()));
    EXPECT_EQ(float(found.SkewAngle), 77);
    // Two documents still waited from the first call. The second crop has dropped them, though it
    // found none itself.
    EXPECT_EQ(Fetch(scan.ni).outcome, NONE_WAITS); // none of the scan before
}

TEST_F(FlatbedTest, CleansTheEdgesOfEveryDocument)
{
    for (const Format format : {Format::GRAY, Format::RGB}) {
        DrawnPage scan = SmallBed().As(format);
        scan.ni.OutImage.OutMode = COLORIMAGE_RGBX; // a gray scan stays gray
        // Widens each page by 4 pixels, so that a rim of dark backing is left for the cleaning to
        // paint.
        scan.ni.OutImage.AdjCrop = {4, 4, 4, 4};
        const std::vector<Cropped> plain = CropAll(scan);
        scan.ni.OutImage.EdgeCleanup = EDGE_AUTOMODE;
        scan.ni.OutImage.Gray.BackgroundColor = 255;
        // Green alone is set, so a colour page must get (0, 255, 0), which neither the gray fill
        // nor a plain white could give.
        scan.ni.OutImage.Color.BackgroundColorG = 255;
        const std::vector<Cropped> cleaned = CropAll(scan);
        ASSERT_EQ(cleaned.size(), 3u);
        for (int i = 0; i < 3; ++i) {
            // Cleaning paints the rim and does not cut it off, so the width stays.
            ASSERT_EQ(cleaned[i].page.Width(), plain[i].page.Width());
            EXPECT_LT(plain[i].page.At(1, 50).Level(), 40);
            EXPECT_EQ(cleaned[i].page.At(1, 50), format == Format::GRAY ? Colour(255) : Colour(0, 255, 0));
        }
    }
}

TEST_F(FlatbedTest, NeverWritesToTheScan)
{
    for (const int nBacking : {18, 240}) { // a card on a white plate is marked in a gray image
        DrawnPage scan = AskingForSeveral(
            ScanOfBed({130, 100, 150, Format::GRAY, nBacking, 3, {{65, 50, 85.6, 54, 3, nBacking == 18 ? 230 : 90}}}));
        scan.ni.OutImage.EdgeCleanup = EDGE_AUTOMODE;
        const std::size_t nSize = scan.pixels.size();
        // The scan lies in memory that is made read-only once it has been copied in. A write to it
        // would fault, and the outcomes expected below could not come back.
        auto *pScan = static_cast<std::uint8_t *>(
            mmap(nullptr, nSize, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
        std::memcpy(pScan, scan.data(), nSize);
        mprotect(pScan, nSize, PROT_READ);

        // Index is read as well as written: this value tells the export that the document is a
        // card. The null status is allowed.
        DocPlace place = {DOCPLACE_IDCARD, 0, 0, 0, 0, 0}, *pPlace = &place;
        const std::int32_t lRoom = 1;
        EXPECT_EQ(DeskewCropOnlyDetectAngle(pScan, &pPlace, &scan.ni, &lRoom, nullptr), 0);
        EXPECT_NEAR(place.Angle / 128.0, 3, 0.5);
        for (const auto pfnExport : {DeskewCrop, SwitchBackground})
            EXPECT_EQ(Call(pfnExport, pScan, Unkept(), &scan.ni).lResult, nBacking == 18 ? 0 : ERR_NOTSUPPORT);
        munmap(pScan, nSize);
    }
}

TEST(Flatbed, LeavesNothingBehindWhenDocumentsAreNotFetched)
{
    const int nLiveBefore = ScarceMemory::Live();
    const ScarceMemory host(INT_MAX);
    // Started by hand, after the counting host is in place, and ended by hand below. With the
    // fixture the start would not be counted.
    InitializeLib(nullptr);
    const int nLiveAtStart = ScarceMemory::Live(); // the character networks
    // Leaves two documents waiting, runs the step and counts the blocks beyond those of the start.
    // Each round begins with a crop, which also drops what the round before left behind.
    const auto waitingAfter = [&](auto step) {
        EXPECT_EQ(Crop(SmallBed()).outcome, (Outcome{0, 2}));
        step();
        return ScarceMemory::Live() - nLiveAtStart;
    };
    DrawnPage refused = SmallBed();
    refused.ni.InImage.BackgroundColor = 151;
    // Switching the backing leaves the waiting documents alone. Measuring drops them, and so does
    // a crop that is itself refused.
    EXPECT_EQ(waitingAfter([] {}), 2);
    EXPECT_EQ(waitingAfter([] { Switch(SmallBed()); }), 2);
    EXPECT_EQ(waitingAfter([] { Measure(SmallBed()); }), 0);
    EXPECT_EQ(waitingAfter([&] { Crop(refused); }), 0);
    // Ends the library while two documents wait; these and the networks must both be gone.
    waitingAfter(TerminateLib);
    EXPECT_EQ(ScarceMemory::Live(), nLiveBefore);
}

TEST_F(FlatbedTest, FetchesStreamsFirstAndFreesThePageThatIsHandedBack)
{
    const int nLiveBefore = ScarceMemory::Live();
    const ScarceMemory host(INT_MAX);
    DrawnPage scan = SmallBed(), other(64, 64, Format::RGB);
    other.ni.OutImage.OutMode = GRAYIMAGE;
    Result result;
    ASSERT_EQ(Call(DeskewCrop, scan.data(), &result.pDes, &scan.ni), (Outcome{0, 2}));
    // The stream is put by after the two documents, yet the next fetch hands it out first. The
    // documents follow in their own order.
    ASSERT_EQ(Call(MultiStream, other.data(), nullptr, &other.ni), (Outcome{0, 1}));
    EXPECT_EQ(Call(GetMultipleImage, nullptr, Unkept(), &other.ni), SUCCESS);
    for (const int nLeft : {1, 0}) {
        EXPECT_EQ(Call(GetMultipleImage, nullptr, &result.pDes, &scan.ni), (Outcome{0, nLeft}));
        // The pointer still holds the page fetched before, which the call must free. One page in
        // hand and nLeft waiting are then all that lives; an unfreed page would add one each time.
        EXPECT_EQ(ScarceMemory::Live() - nLiveBefore, 1 + nLeft);
    }
}

TEST_F(FlatbedTest, RefusesWhatItCannotWorkOn)
{
    constexpr struct {
        const char *szName;
        void (*pfnSpoil)(NIINIMAGE &);
        Outcome cropped, switched, measured;
    } CASES[] = {
        {"black and white", [](NIINIMAGE &in) { in.ScanMode = BWIMAGE; }, BAD_SCAN_MODE, BAD_SCAN_MODE, BAD_SCAN_MODE},
        {"four bytes", [](NIINIMAGE &in) { in.ScanMode = 8, in.BitsPerPixel = 32; }, BAD_BITS, BAD_BITS, BAD_BITS},
        {"colour of 8 bits", [](NIINIMAGE &in) { in.BitsPerPixel = 8; }, BAD_BITS, BAD_BITS, BAD_BITS},
        {"no mode", [](NIINIMAGE &in) { in.ScanMode = 3; }, UNSUPPORTED_FUNCTION, UNSUPPORTED_FUNCTION,
         UNSUPPORTED_FUNCTION},
        {"no resolution", [](NIINIMAGE &in) { in.YRes = 0; }, UNSUPPORTED_FUNCTION, UNSUPPORTED_FUNCTION,
         UNSUPPORTED_FUNCTION},
        {"marked as JPEG", [](NIINIMAGE &in) { in.ScanMode |= JPEGACCESS; }, {0, 2}, UNSUPPORTED_FUNCTION, {0, 3}},
    };
    for (const auto &c : CASES) {
        SCOPED_TRACE(c.szName);
        DrawnPage scan = SmallBed();
        c.pfnSpoil(scan.ni.InImage);
        EXPECT_EQ(Crop(scan).outcome, c.cropped);
        EXPECT_EQ(Switch(scan).outcome, c.switched);
        EXPECT_EQ(Measure(scan).outcome, c.measured);
    }
    DrawnPage scan = SmallBed();
    for (const auto pfnExport : {DeskewCrop, SwitchBackground}) {
        EXPECT_EQ(Call(pfnExport, scan.data(), nullptr, &scan.ni), NO_BUFFER);
        // A buffer that ends too early is reported as an outcome and does not bring the process
        // down. The temporary lives until the call has returned.
        EXPECT_EQ(Call(pfnExport, ShortBuffer().get(), Unkept(), &scan.ni), MODULE_FAILED);
    }
    EXPECT_EQ(Measure(scan, 0).outcome, NO_BUFFER);
    scan.ni.InImage.BackgroundColor = 128;
    EXPECT_EQ(Switch(scan).outcome, UNSUPPORTED_DATA);
}

TEST_F(FlatbedTest, MeasuresTheDocumentsThatItWouldCrop)
{
    const std::vector<Cropped> all = CropAll(SmallBed());
    // One has more room than documents, so that the record left over can be checked. The other
    // must give the same places, moved by the offset of the region.
    const Measured measured = Measure(SmallBed(), 4), inRegion = Measure(SmallBed().AsRegion(9, 4));
    ASSERT_EQ(measured.outcome, (Outcome{0, 3}));
    for (int i = 0; i < 3; ++i) {
        const PaperOnBed &paper = SMALL_PAPERS[i];
        const auto place = std::bit_cast<DocPlace>(measured.places[i]);
        EXPECT_EQ(place.Index, i);
        EXPECT_NEAR(place.Width, all[i].page.Width(), 2);
        EXPECT_NEAR(place.Height, all[i].page.Height(), 2);
        EXPECT_NEAR(place.Angle, paper.dAngle * 128, 160);
        const double dSin = std::sin(paper.dAngle * M_PI / 180), dCos = std::cos(paper.dAngle * M_PI / 180);
        // x and y are the upper left corner of the tilted paper: its centre less half the turned
        // diagonal. The first paper, 36 by 44 at -8 degrees around (90, 32), has it at about 69.1
        // and 12.7 millimetres, which is pixel (272, 50) at 100 dpi.
        EXPECT_NEAR(place.x * 0.254, paper.dCentreX - (paper.dWidth * dCos - paper.dHeight * dSin) / 2, 1.5);
        EXPECT_NEAR(place.y * 0.254, paper.dCentreY - (paper.dWidth * dSin + paper.dHeight * dCos) / 2, 1.5);
        EXPECT_EQ(inRegion.places[i], (Numbers{i, place.Width, place.Height, place.x + 9, place.y + 4, place.Angle}));
    }
    EXPECT_EQ(measured.places[3], std::bit_cast<Numbers>(UNWRITTEN));
    // With too little room the status says so in place of the count, and the documents that fit
    // are still written.
    EXPECT_EQ(Measure(SmallBed(), 2), (Measured{{0, SS_MOREDOCUMENTS}, {measured.places[0], measured.places[1]}}));
}

TEST_F(FlatbedTest, ClearsTheCardMarkAndSurvivesTooLittleRoom)
{
    DrawnPage scan = SmallBed();
    const ShortBuffer buffer;
    // The last record that fits in the buffer. The room claimed is 3, so the second and third lie
    // past its end.
    DocPlace *pLast = reinterpret_cast<DocPlace *>(buffer.get() + ShortBuffer::SIZE) - 1;
    const std::int32_t lRoom = 3;
    // Sets a known value first, as Index is read on the way in.
    pLast->Index = 0;
    EXPECT_EQ(DeskewCropOnlyDetectAngle(scan.data(), &pLast, &scan.ni, &lRoom, nullptr), ERR_ILLEGALINPUTBUFFER);

    const DebugLog log(1);
    pLast->Index = DOCPLACE_IDCARD;
    scan.ni.InImage.XRes = 0;
    EXPECT_EQ(DeskewCropOnlyDetectAngle(scan.data(), &pLast, &scan.ni, &lRoom, nullptr), ERR_NOTSUPPORT);
    // The mark is cleared even though the scan is refused for its resolution. The log shows that
    // it had been read before that.
    EXPECT_EQ(int(pLast->Index), 0);
    EXPECT_EQ(CountOf(log.Text(), " IsIDCard= 1\n"), 1);
}

TEST_F(FlatbedTest, MeasuresBandsLikeOneImage)
{
    for (DrawnPage scan : {SmallBed(), SmallBed().As(Format::GRAY).AsRegion(9, 40)})
        for (const std::uint32_t unLines : {30, 200, 1000})
            EXPECT_EQ(Measure(scan, 3, BandsOf(scan, unLines)), Measure(scan)) << unLines;

    DrawnPage scan = SmallBed();
    const auto outcomeWith = [&](auto spoil) {
        std::vector<MULTIBANDIMAGE> bands = BandsOf(scan, 200);
        spoil(bands);
        return Measure(scan, 3, bands).outcome;
    };
    const ShortBuffer shortBuffer;
    EXPECT_EQ(outcomeWith([](auto &bands) { bands[1].pBand = nullptr; }), NO_BUFFER);
    EXPECT_EQ(outcomeWith([](auto &bands) { bands[1].unLines = 0; }), NO_BUFFER);
    // The scan has some 472 lines, in bands of 200, 200 and 200. Without the last there are 400,
    // which is too few.
    EXPECT_EQ(outcomeWith([](auto &bands) { bands.pop_back(); }), NO_BUFFER);
    // The added bands are null, which alone would give NO_BUFFER. The other outcome shows that the
    // number of bands is judged first.
    EXPECT_EQ(outcomeWith([](auto &bands) { bands.resize(31); }), UNSUPPORTED_FUNCTION);
    EXPECT_EQ(outcomeWith([&](auto &bands) { bands[1].pBand = shortBuffer.get(); }), MODULE_FAILED);
}

TEST_F(FlatbedTest, OffersTheAngleLogOnlyWhenAskedAndSendsNothingWithoutAServer)
{
    DrawnPage scan = SmallBed().As(Format::GRAY).Padded(3);
    {
        // Lives in a scope of its own, so that its text and its level do not mix with those of the
        // second log.
        const DebugLog log(LOG_API);
        Measure(scan);
        EXPECT_EQ(CountOf(log.Text(), "Fenra_UploadData"), 0);
    }
    const DebugLog log(LOG_API | DEBUG_UPLOAD);
    Measure(scan);
    // The bodies are the three places of 24 bytes each, a record of 269 bytes and the gray pixels
    // without their padding. Each size is logged three times, which makes the 9 lines about the
    // server below.
    for (const int nBytes : {3 * 24, 269, scan.Width() * scan.Height()})
        EXPECT_EQ(CountOf(log.Text(), "BodyLen = " + std::to_string(nBytes) + ","), 3) << nBytes;
    EXPECT_EQ(CountOf(log.Text(), "no upload server in the settings"), 9);
    // From bands there is no single image to send, and the input check turns all three down.
    Measure(scan, 3, BandsOf(scan, 200));
    EXPECT_EQ(CountOf(log.Text(), "input check failed"), 3);

    // The time is given from the year down to the milliseconds, with the weekday last, where 6
    // gives Sat. The day has one digit, which leaves two underscores before it in the name.
    UploadAngleLog({2026, 12, 5, 9, 30, 0, 0, 6}, {}, scan.ni, {});
    for (const std::string ending : {"LOG.txt", "NI.txt", "IMG"})
        EXPECT_EQ(CountOf(log.Text(), "_filename=Sat_Dec__5_09_30_00_2026_QMDCODA" + ending + " \n"), 1);
}

TEST_F(FlatbedTest, SwitchesTheBackingOfTheBed)
{
    DrawnPage scan = SmallBed();
    NICOLOROUTPUT &color = scan.ni.OutImage.Color;
    color.BackgroundColorR = 200, color.BackgroundColorG = 10, color.BackgroundColorB = 90;
    const Cropped switched = Switch(scan);
    ASSERT_EQ(switched.outcome, SUCCESS);
    ASSERT_EQ(switched.page.pixels.size(), scan.pixels.size());
    // About 60 by 63 millimetres into the bed, a spot between the papers that none of them covers.
    EXPECT_EQ(switched.page.At(236, 250), Colour(200, 10, 90));
    for (const PaperOnBed &paper : SMALL_PAPERS) {
        const int x = int(paper.dCentreX / 0.254), y = int(paper.dCentreY / 0.254);
        // From the centre 40 pixels, about 10 millimetres, to the right and down, well inside even
        // the smallest paper. The paper itself must not change.
        EXPECT_TRUE(SamePixels(switched.page.View().Region(x, y, 40, 40), scan.View().Region(x, y, 40, 40)));
    }

    std::uint8_t *pInPlace = scan.data();
    ASSERT_EQ(Call(SwitchBackground, scan.data(), &pInPlace, &scan.ni), SUCCESS);
    // The scan has been overwritten by now, so it is compared with the page that the first call
    // put elsewhere.
    EXPECT_TRUE(SamePixels(scan.View(), switched.page.View()));
    scan.ni.OutImage.OutMode = COLORIMAGE_RGBX; // too large for the place of the scan
    EXPECT_EQ(Call(SwitchBackground, scan.data(), &pInPlace, &scan.ni), BAD_DATA);
}

TEST_F(FlatbedTest, SwitchesTheBackingOfAFedSheetAndOfNoLaterOne)
{
    DrawnPage scan = ToBeCropped(ScanOf(MarkedSheet(500, 600), {.dAngle = 3}));
    scan.ni.OutImage.Rotate = ROTATE_NONE; // its box shows the backing in the corners
    scan.ni.OutImage.Gray.BackgroundColor = 128;
    // The switch has to come first: the plain crop after it shows that the new backing does not
    // carry over to the next call.
    const Cropped switched = Switch(scan), plain = Crop(scan);
    ASSERT_EQ(switched.outcome, SUCCESS);
    EXPECT_NEAR(switched.found.SkewAngle, 3, 0.2);
    // At 3 degrees the box has a wedge of backing in its corner, which is 128 after the switch and
    // dark in the plain crop. The middle of the sheet is the same in both.
    EXPECT_EQ(switched.page.At(8, 8), Colour(128));
    EXPECT_LT(plain.page.At(8, 8).Level(), 40);
    EXPECT_TRUE(
        SamePixels(switched.page.View().Region(100, 100, 300, 400), plain.page.View().Region(100, 100, 300, 400)));

    const DebugLog log(LOG_API);
    scan.ni.OutImage.Rotate = ROTATE_DESKEW_BY_PRINT;
    EXPECT_EQ(Switch(scan).outcome.lResult, 0);
    // Turning by print is passed over after a switch. The result is still 0, so the log is where
    // this can be seen.
    EXPECT_EQ(CountOf(log.Text(), "SwitchBackground already finished!!AutoOrientation ends."), 1);
}
