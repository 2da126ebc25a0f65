// What holds for every image export, whatever the host does. A new export gets a row in REQUESTS.
#include "support/Files.h"
#include "support/Forms.h"
#include "support/Pages.h"
#include "support/ScarceHeap.h"
#include "support/ShortBuffer.h"
#include "support/Team.h"
#include "support/Zones.h"

#include <gtest/gtest.h>
#include <pthread.h>

namespace
{
// The pointers that the exports have in common, so that a test can spoil one of them without
// knowing which export it calls. The wrappers below bring the other exports into this form; they
// hand on a negative result as a failure.
struct Arguments {
    const std::uint8_t *pSrc;
    std::uint8_t **pDes;
    NIDATA *pNi;
    std::int32_t *pStatus;
};

// Each EXPORT makes a function with an address of its own, and PageOf and SizeOfResult recognise
// their special cases by it. Without FOURTH the export gets a null pointer in fourth place.
template <auto EXPORT, auto... FOURTH> std::int32_t Usual(const Arguments &a)
{
    if constexpr (sizeof...(FOURTH) == 0)
        return EXPORT(a.pSrc, a.pDes, a.pNi, nullptr, a.pStatus);
    else
        return EXPORT(a.pSrc, a.pDes, a.pNi, FOURTH..., a.pStatus);
}

std::int32_t CropInTwoCalls(const Arguments &a)
{
    std::int32_t lLines = 0;
    const std::int32_t lResult = DeskewCropCont(a.pSrc, a.pDes, a.pNi, nullptr, a.pStatus, &lLines);
    // The second call fetches what the first has left in the library, so it is made only if the
    // first has not failed. Another call between the two would disturb them, hence bSharesState in
    // the table.
    return lResult < 0 ? lResult : GetDeskewCropContImage(a.pSrc, a.pDes, a.pNi, nullptr, a.pStatus, 0);
}

std::int32_t CropCard(const Arguments &a)
{
    return TaiwanIDCard(a.pSrc, nullptr, a.pDes, nullptr, a.pNi, nullptr, a.pStatus);
}

// An export of its own in the table, since its result is always a new block.
std::int32_t CropBed(const Arguments &a)
{
    return Usual<DeskewCrop>(a);
}

// A success that has not found the card gives 1.
template <bool BANDED> std::int32_t MeasureBed(const Arguments &a)
{
    const MULTIBANDIMAGE bands[] = {{const_cast<std::uint8_t *>(a.pSrc), UINT32_MAX, {}}};
    const std::int32_t lRoom = 1;
    DocPlace place = {}, *pPlace = &place;
    const std::int32_t lResult = BANDED ? DeskewCropOnlyDetectAngle_MB(1, bands, &pPlace, a.pNi, &lRoom, a.pStatus)
                                        : DeskewCropOnlyDetectAngle(a.pSrc, &pPlace, a.pNi, &lRoom, a.pStatus);
    // The card of PageOf is 500 pixels wide and lies 2 degrees askew, with 128 codes to a degree.
    // Widths from 491 to 509 and angles from 157 to 355 codes pass. Anything else becomes 1, which
    // the tests take for neither a sound answer nor a refusal.
    const bool bIsTheCard = std::abs(place.Width - 500) < 10 && std::abs(place.Angle - 2 * 128) < 100;
    return lResult < 0 || bIsTheCard ? lResult : 1;
}

std::int32_t MergeWithItself(const Arguments &a)
{
    return Merge2Side(a.pSrc, a.pDes, a.pNi, a.pSrc, a.pStatus);
}

std::int32_t Magnify(const Arguments &a)
{
    const MagnificationParameters parameters = {MAGNIFICATION_FEEDER, 0, 150, 0};
    return ImageMagnification(a.pSrc, a.pDes, a.pNi, &parameters, nullptr, a.pStatus);
}

std::int32_t Proofread(const Arguments &a)
{
    const ProofreadParameters parameters = {{}, 1, {}, 150};
    return ImageMagnificationProofread(a.pSrc, a.pNi, &parameters, nullptr, a.pStatus);
}

std::int32_t MakeAndFetchStream(const Arguments &a)
{
    const std::int32_t lResult = Usual<MultiStream>(a);
    return lResult < 0 ? lResult : Usual<GetMultipleImage>(a);
}

std::int32_t DropListedColors(const Arguments &a)
{
    // The red of the field that PageOf draws, so that there is something to drop.
    CustomColor red = {200, 40, 40, 30, 255, {}};
    CustomColorStructure colors = {&red, 1};
    return AdvColorDrop3(a.pSrc, a.pDes, a.pNi, &colors, a.pStatus);
}

// A whole stream in one strip. A null record or source is no error here, but gives no page.
std::int32_t CutFormPaper(const Arguments &a)
{
    std::int32_t lGot = 0;
    const std::int32_t lResult = ContFormPaper(a.pSrc, a.pDes, a.pNi, &lGot, a.pStatus, 1, 3, 6, 0, 0);
    return lResult < 0 || lGot ? lResult : ERR_FAILURE;
}

std::int32_t FindHoles(const Arguments &a)
{
    PHRHoleList list = {};
    const std::int32_t lResult = PunchHoleDetection(a.pSrc, a.pDes, a.pNi, nullptr, a.pStatus, &list);
    // The blocks of the list are the caller's to free. This is done after a failure too, or
    // TearDown would count those already made as left behind.
    for (void *pBlock :
         std::initializer_list<void *>{list.pSquareBox, list.pCircleBox, list.pEllipseBox, list.pDoubleBox})
        FreeMemory(pBlock);
    return lResult;
}

std::int32_t FillListedHole(const Arguments &a)
{
    PHRBox box = {20, 40, 60, 80};
    PHRBoxPair pair = {};
    PHRHoleList list = {&box, &box, &box, &pair, 0, 1, 0, 0}; // FreeMemory leaves alone what is no block of ours
    return PunchHoleRepair(a.pSrc, a.pDes, a.pNi, nullptr, a.pStatus, &list);
}

// A stream has no size in the record, and is no page: it is encoded, and the result is what it decodes to.
template <bool EXIF> std::int32_t ThroughJpeg(const Arguments &a)
{
    EXIFImageInfo texts = {"a driver", "its user"};
    Result stream;
    std::uint32_t ulSize = 0;
    const std::int32_t lResult = EXIF ? JpegEncoderEXIF(a.pSrc, &stream.pDes, a.pNi, &texts, &ulSize, a.pStatus)
                                      : JpegEncoder(a.pSrc, &stream.pDes, a.pNi, &ulSize, a.pStatus);
    // Without a stream there is nothing to decode, so the encoder's failure is the answer.
    // Otherwise ulSize carries the length of the stream from the encoder to the decoder.
    if (lResult < 0)
        return lResult;
    return EXIF ? JpegDecoderEXIF(stream.pDes, a.pDes, a.pNi, &texts, &ulSize, a.pStatus)
                : JpegDecoder(stream.pDes, a.pDes, a.pNi, &ulSize, a.pStatus);
}

std::int32_t CutFormPaperInJpeg(const Arguments &a)
{
    Result strip, page;
    std::uint32_t ulSize = 0;
    std::int32_t lGot = 0, lResult = JpegEncoder(a.pSrc, &strip.pDes, a.pNi, &ulSize, a.pStatus);
    if (lResult < 0)
        return lResult;
    // Reached only if the encoder has accepted the record, so a null or wild one is not written to
    // here. The flag marks the source as a stream, and the cleared x and y make sure that its size
    // is not taken from the record.
    a.pNi->InImage.ScanMode |= JPEGACCESS;
    a.pNi->InImage.x = a.pNi->InImage.y = 0;
    lResult = ContFormPaperJpeg(strip.pDes, &page.pDes, a.pNi, &lGot, a.pStatus, &ulSize, 1, 3, 6, 0, 0);
    return lResult < 0 ? lResult : JpegDecoder(page.pDes, a.pDes, a.pNi, &ulSize, a.pStatus);
}

// In one call, or handed in first and fetched then. A null record or source is no error here, but gives no page.
template <bool CONTINUOUS, bool HELD> std::int32_t CropForJpeg(const Arguments &a)
{
    std::int32_t lRows = 0;
    const auto call = [&](const std::uint8_t *pSrc, std::uint8_t **pDes) {
        return CONTINUOUS ? JpegCropCont(pSrc, pDes, a.pNi, nullptr, a.pStatus, 0, nullptr, 0, 0, &lRows)
                          : JpegCrop(pSrc, pDes, a.pNi, nullptr, a.pStatus, 0, &lRows);
    };
    // A page is handed in by a call without a destination and fetched by one without a source. The
    // second call is made only if the first gave 0.
    std::int32_t lResult = HELD ? call(a.pSrc, nullptr) : 0;
    if (lResult == 0)
        lResult = call(HELD ? nullptr : a.pSrc, a.pDes);
    // Without a destination the page has been handed in but not fetched. The call with neither
    // pointer ends that, so that the page does not wait for the next request.
    if (lResult == 0 && !a.pDes)
        call(nullptr, nullptr);
    return lResult < 0 || lRows ? lResult : ERR_FAILURE;
}

std::int32_t CropJpegStream(const Arguments &a)
{
    Result scan, cropped;
    std::uint32_t ulSize = 0;
    std::int32_t lResult = JpegEncoder(a.pSrc, &scan.pDes, a.pNi, &ulSize, a.pStatus);
    if (lResult < 0)
        return lResult;
    a.pNi->InImage.ScanMode |= JPEGACCESS;
    // ulSize goes in twice. Its value, the length of the scan, is copied before the call; through
    // its address comes back the length of the cropped stream, which the decoder needs.
    lResult = JpegCropEx(scan.pDes, &cropped.pDes, a.pNi, nullptr, &ulSize, a.pStatus, ulSize, nullptr);
    return lResult < 0 ? lResult : JpegDecoder(cropped.pDes, a.pDes, a.pNi, &ulSize, a.pStatus);
}

void AskForJpeg(NIOUTIMAGE &out)
{
    out.Gray.Compression = out.Color.Compression = JPEGCOMPRESSION;
}

std::int32_t MeasureForm(const Arguments &a)
{
    MeasuredForm form;
    return OMRAutoDetection(a.pSrc, a.pDes, a.pNi, &form, nullptr, a.pStatus);
}

// A straight page is not written to.
std::int32_t CorrectForm(const Arguments &a)
{
    static const TestFolder folder;
    // Written once, in the first call, while other threads wait for it as the language demands of
    // a static. The heap test asks for a sound answer first, so the file is not made while blocks
    // are being refused.
    [[maybe_unused]] static const bool bWritten = (WriteFile(folder.File("form.json"), FormFile{}.Text()), true);
    return OMRCorrection(const_cast<std::uint8_t *>(a.pSrc), a.pDes, a.pNi, folder.Path().c_str(), a.pStatus);
}

// PageOf draws this zone and ReadZone expects its fields, so both have to use the same one.
const ZoneText CARD_ZONE = AnyZoneText(MRD_IDCARD, 1);

// 1 for a success with other fields than those of the card.
std::int32_t ReadZone(const Arguments &a)
{
    ZoneResult zone;
    const std::int32_t lResult = MachineReadableDetection(a.pSrc, &zone, a.pNi, nullptr, a.pStatus);
    return lResult != 0 ? lResult : zone.FirstReadings() != CARD_ZONE.fields;
}

template <int MODE, int FILTER, int DROP> void AskForDropout(NIOUTIMAGE &out)
{
    out.OutMode = MODE;
    // Set for black-and-white and for grey alike, so that one function serves both modes.
    out.BW.ColorFilter = out.Gray.ColorFilter = FILTER;
    out.BW.AdvDrop = out.Gray.AdvDrop = ADVDROP_ON | DROP;
    out.BW.DropThreshold = out.Gray.DropThreshold = 10;
}

template <int MODE> void AskFor(NIOUTIMAGE &out)
{
    out.OutMode = MODE;
}

template <int ROTATE, int CLEANUP, int WAY = 0> void AskForCrop(NIOUTIMAGE &out)
{
    out.AutoCrop = AUTOCROP_CROP | WAY;
    out.Rotate = ROTATE;
    out.EdgeCleanup = CLEANUP;
}

// What becomes of *pDes: a block that the library makes, a page that the caller supplies, or nothing.
enum Output { MADE, SUPPLIED, UNUSED };

// One export with the page and the settings it is tried with. pfnCall is also the key by which
// PageOf, SizeOfResult and AlwaysMakesANewBlock find their exceptions, so an export that needs
// such treatment needs a function of its own, as CropBed shows.
struct Request {
    const char *szName;
    std::int32_t (*pfnCall)(const Arguments &);
    Format format;
    Output output;
    void (*pfnAsk)(NIOUTIMAGE &) = nullptr;
    bool bSharesState = false; // another thread's call may come between its two, or leave a run that it refuses
    bool bFlatbed = false;
    bool bCutsWhenShort = false; // without memory the page comes cut but not straightened
};

constexpr Format BW = Format::BW, GRAY = Format::GRAY, RGB = Format::RGB;

// Each row has to give 0 for its own page, since the tests measure spoilt calls against that sound
// answer. The name appears in the message of a failing test. An export can have several rows where
// format, scanner or settings lead it along another path.
const Request REQUESTS[] = {
    {"lThreshold", Usual<lThreshold>, GRAY, SUPPLIED, AskFor<BWIMAGE>},
    {"DeskewCrop", Usual<DeskewCrop>, RGB, MADE, AskForCrop<ROTATE_DESKEW, EDGE_AUTOMODE>},
    {"DeskewCrop of a bare sheet", Usual<DeskewCrop>, RGB, MADE,
     AskForCrop<ROTATE_DESKEW, EDGE_AUTOMODE, AUTOCROP_NO_CARRIER_SHEET>},
    {"DeskewCrop by print", Usual<DeskewCrop>, GRAY, MADE, AskForCrop<ROTATE_DESKEW_BY_PRINT, 0>},
    {"DeskewCropCont", CropInTwoCalls, GRAY, MADE, AskForCrop<ROTATE_DESKEW, 0>, true},
    {"TaiwanIDCard", CropCard, RGB, MADE, AskForCrop<ROTATE_DESKEW, EDGE_TAIWANIDCARD>},
    {"DeskewCrop of a flatbed", CropBed, RGB, MADE, AskForCrop<ROTATE_DESKEW, EDGE_AUTOMODE>, false, true},
    {"DeskewCrop of a flatbed by print", CropBed, GRAY, MADE, AskForCrop<ROTATE_DESKEW_BY_PRINT, 0>, false, true},
    {"DeskewCropOnlyDetectAngle", MeasureBed<false>, GRAY, UNUSED, nullptr, false, true},
    {"DeskewCropOnlyDetectAngle_MB", MeasureBed<true>, RGB, UNUSED, nullptr, false, true},
    {"DeskewCropOnlyDetectAngle of a fed sheet", MeasureBed<false>, RGB, UNUSED, nullptr, true},
    {"SwitchBackground", Usual<SwitchBackground>, GRAY, MADE, AskForCrop<ROTATE_NONE, 0>},
    {"SwitchBackground of a flatbed", Usual<SwitchBackground>, RGB, MADE, nullptr, false, true},
    {"Merge2Side", MergeWithItself, RGB, MADE, AskForCrop<ROTATE_DESKEW_90, EDGE_AUTOMODE>},
    {"ContFormPaper", CutFormPaper, RGB, MADE},
    {"ContFormPaperJpeg", CutFormPaperInJpeg, RGB, MADE, AskForJpeg},
    {"EdgeCleanup", Usual<EdgeCleanup>, RGB, MADE, AskForCrop<ROTATE_NONE, EDGE_AUTOTEARMODE>},
    {"DetectDogEar", Usual<DetectDogEar>, GRAY, UNUSED, [](NIOUTIMAGE &out) { out.DetectDogEar = 2; }},
    {"DoFilter", Usual<DoFilter>, RGB, MADE, [](NIOUTIMAGE &out) { out.Filter = FILTER_UNSHARPMASK; }},
    {"DoDespeckle", Usual<DoDespeckle>, BW, MADE, [](NIOUTIMAGE &out) { out.DespeckleSize = out.DespeckleLimit = 2; }},
    {"GrayQuality", Usual<GrayQuality>, RGB, SUPPLIED,
     [](NIOUTIMAGE &out) { out.OutMode = GRAYIMAGE, out.Gray.Mode = GRAYMODE_PHOTO; }},
    {"AutoContrast", Usual<AutoContrast>, GRAY, SUPPLIED},
    {"ImageMagnification", Magnify, GRAY, MADE},
    {"ImageMagnificationProofread", Proofread, GRAY, UNUSED},
    {"MultiStream", MakeAndFetchStream, RGB, MADE, AskFor<GRAYIMAGE | BWIMAGE>, true},
    {"BackgroundProcess", Usual<BackgroundProcess>, RGB, MADE,
     [](NIOUTIMAGE &out) { out.BackgroundSmooth = BGPFILLALL | BGPDOCTYPETEXT; }},
    {"PunchHoleDetection", FindHoles, GRAY, UNUSED},
    {"PunchHoleRepair", FillListedHole, GRAY, MADE},
    {"PunchHoleRemoval", Usual<PunchHoleRemoval>, RGB, MADE},
    {"BookScanCorrection", Usual<BookScanCorrection>, RGB, MADE},
    {"ColorRegistration", Usual<ColorRegistration>, RGB, MADE},
    {"AdvColorDrop", Usual<AdvColorDrop>, RGB, SUPPLIED, AskForDropout<BWIMAGE, COLORFILTER_RED, 0>},
    {"AdvColorDrop2", Usual<AdvColorDrop2>, RGB, MADE, AskForDropout<GRAYIMAGE, COLORFILTER_RED, ADVDROP_QUALITY>},
    {"AdvColorDrop3", DropListedColors, RGB, SUPPLIED, AskForDropout<BWIMAGE, COLORFILTER_CUSTOM, 0>},
    {"AdvColorKeep", Usual<AdvColorKeep>, RGB, SUPPLIED, AskForDropout<GRAYIMAGE, COLORFILTER_RED, 0>},
    {"BlankPageDetection", Usual<BlankPageDetection>, RGB, UNUSED},
    {"AutoOrientation", Usual<AutoOrientation>, GRAY, MADE},
    {"AutoOrientationOnlyDetectAngle", Usual<AutoOrientationOnlyDetectAngle>, BW, MADE},
    {"AutoColorDetection", Usual<AutoColorDetection>, RGB, SUPPLIED},
    {"AutoResolution", Usual<AutoResolution>, RGB, MADE, AskFor<GRAYIMAGE>},
    {"DocumentType", Usual<DocumentType>, RGB, UNUSED},
    {"DetectChinaIDCard", Usual<DetectChinaIDCard>, RGB, UNUSED},
    {"FormLinesRemoval", Usual<FormLinesRemoval>, BW, MADE,
     [](NIOUTIMAGE &out) { out.LineTypeBeRemoved = FORMLINES_ALL; }},
    {"JpegEncoder and JpegDecoder", ThroughJpeg<false>, RGB, MADE, AskForJpeg},
    {"JpegEncoderEXIF and JpegDecoderEXIF", ThroughJpeg<true>, GRAY, MADE, AskForJpeg},
    {"PatchCode", Usual<PatchCode>, RGB, UNUSED},
    {"OMRAutoDetection", MeasureForm, GRAY, UNUSED},
    {"OMRCorrection", CorrectForm, GRAY, MADE},
    {"MachineReadableDetection", ReadZone, GRAY, UNUSED},
    {"JpegCrop of a held page", CropForJpeg<false, true>, RGB, MADE, AskFor<COLORIMAGE_XRGB | JPEGCOMPACT>},
    {"JpegCropCont", CropForJpeg<true, false>, GRAY, MADE, AskForCrop<ROTATE_DESKEW, 0>, false, false, true},
    {"JpegCropEx", CropJpegStream, RGB, MADE,
     [](NIOUTIMAGE &out) { AskForCrop<ROTATE_DESKEW, 0>(out), AskForJpeg(out); }, false, false, true},
};

// What *pDes holds beforehand does not matter to these. The tests that put a bad pointer or a
// block that is too small there leave them out, as no refusal and no larger block could be
// expected.
bool AlwaysMakesANewBlock(const Request &request)
{
    return request.pfnCall == Magnify || request.pfnCall == CropBed || request.pfnCall == CorrectForm;
}

// A card with print and a red field, lying askew.
DrawnPage PageOf(const Request &request)
{
    if (request.pfnCall == ReadZone)
        return DrawDocument(CARD_ZONE, {.nDpi = 200});
    static const DrawnPage scan = ScanOf(
        DrawnPage(500, 320, RGB, {235, 230, 215}, 150).Print(30, 30, 300, 260).Fill(360, 40, 100, 120, {200, 40, 40}),
        {.dAngle = 2, .nMargin = 12});
    DrawnPage page = scan.As(request.format);
    // Replaces the whole page together with its record, so it has to come before the settings
    // below, which would be lost otherwise.
    if (request.pfnCall == MeasureForm || request.pfnCall == CorrectForm)
        page = DrawnForm(100);
    if (request.pfnCall == Usual<AutoResolution>) // it takes no other
        page.ni.InImage.XRes = page.ni.InImage.YRes = 300;
    if (request.bFlatbed)
        page.ni.InImage.ScanType = FLATBED;
    if (request.pfnCall == MergeWithItself)
        page.ni.InImage.ScanType = DUPLEX, page.ni.OutImage.Merge2Side = MERGE_SIDES;
    NIOUTIMAGE &out = page.ni.OutImage;
    out.OutMode = std::uint16_t(request.format);
    out.BW.Mode = BWMODE_DYNAMIC;
    out.Gray.BackgroundLevel = 230;
    out.Mask = 3;
    // Comes last, so that a request can override the settings above. Without it the output has the
    // format of the input.
    if (request.pfnAsk)
        request.pfnAsk(out);
    return page;
}

// All that a caller sees of a call.
struct Answer {
    Outcome outcome;
    std::uint32_t unWidth = 0, unHeight = 0;
    std::vector<std::uint8_t> bytes;

    bool operator==(const Answer &) const = default;
};

std::size_t SizeOfResult(const Request &request, const NIOUTIMAGE &out)
{
    // This export gives one 32-bit angle in place of a page. For the others the product is worked
    // out in size_t, so that it does not overflow in 32 bits.
    if (request.pfnCall == Usual<AutoOrientationOnlyDetectAngle>)
        return sizeof(std::int32_t);
    return std::size_t(BytesOfPixels(out.ImageWidth, FormatOfMode(out.OutMode))) * out.ImageHeight;
}

// The page may be read from a copy that lies elsewhere.
Answer AnswerTo(const Request &request, const DrawnPage &page, const std::uint8_t *pCopy = nullptr)
{
    // A copy, because a call writes its results into the record. The page stays as it was and can
    // serve for further calls and for several threads at once.
    NIDATA ni = page.ni;
    Answer answer;
    Result result;
    if (request.output == SUPPLIED) {
        // As large as the source, so a request may be SUPPLIED only if its result is no larger.
        // The buffer starts as zeros and is compared whole, so a byte written beyond the result
        // shows as well when two answers differ in it.
        answer.bytes.resize(page.pixels.size());
        result.pDes = answer.bytes.data();
    }
    answer.outcome.lResult = request.pfnCall({pCopy ? pCopy : page.data(), &result.pDes, &ni, &answer.outcome.lStatus});
    answer.unWidth = ni.OutImage.ImageWidth;
    answer.unHeight = ni.OutImage.ImageHeight;
    if (request.output == MADE && !answer.outcome.Failed())
        answer.bytes.assign(result.pDes, result.pDes + SizeOfResult(request, ni.OutImage));
    return answer;
}

class AllExports : public testing::Test
{
  protected:
    void SetUp() override
    {
        std::filesystem::current_path(m_folder.Path()); // the proofreading writes its files there
        InitializeLib(nullptr);
    }
    void TearDown() override
    {
        // The library is ended before the count, so that what it keeps for itself is gone by then.
        // The old folder is restored before m_folder is destroyed, which happens only after
        // TearDown. Fewer blocks than before are no error, hence the comparison with LE.
        TerminateLib();
        std::filesystem::current_path(m_folderBefore);
        EXPECT_LE(ScarceHeap::LiveBlocks(), m_nLiveBefore);
    }

  private:
    const TestFolder m_folder;
    const std::filesystem::path m_folderBefore = std::filesystem::current_path();
    const int m_nLiveBefore = ScarceHeap::LiveBlocks();
};
} // namespace

TEST_F(AllExports, RefuseNullWildAndShortArgumentsAndWorkOn)
{
    const ShortBuffer shortBuffer, readOnly(true);
    // pReadOnly begins right behind the SIZE bytes of the buffer. pWild lies another SIZE further
    // on and serves as a pointer that is not null and still no good.
    std::uint8_t *const pReadOnly = readOnly.get() + ShortBuffer::SIZE, *const pWild = pReadOnly + ShortBuffer::SIZE;
    for (const Request &request : REQUESTS) {
        SCOPED_TRACE(request.szName);
        const DrawnPage page = PageOf(request);
        const Answer sound = AnswerTo(request, page);
        ASSERT_EQ(sound.outcome.lResult, 0);
        // Calls the export with fresh arguments, of which spoil may change any. Record, status and
        // destination are made anew each time, so one spoilt call cannot colour the next through
        // them.
        const auto resultWith = [&](auto spoil) {
            NIDATA ni = page.ni;
            std::int32_t lStatus = 0;
            std::vector<std::uint8_t> supplied(page.pixels.size());
            Result result;
            result.pDes = request.output == SUPPLIED ? supplied.data() : nullptr;
            Arguments arguments = {page.data(), &result.pDes, &ni, &lStatus};
            spoil(arguments);
            return request.pfnCall(arguments);
        };
        for (std::uint8_t *pBad : {static_cast<std::uint8_t *>(nullptr), pWild}) {
            EXPECT_LT(resultWith([&](Arguments &a) { a.pSrc = pBad; }), 0);
            EXPECT_LT(resultWith([&](Arguments &a) { a.pNi = reinterpret_cast<NIDATA *>(pBad); }), 0);
            // Some can do without these two.
            resultWith([&](Arguments &a) { a.pDes = reinterpret_cast<std::uint8_t **>(pBad); });
            // No result is demanded for these two; the call only has to come back.
            resultWith([&](Arguments &a) { a.pStatus = reinterpret_cast<std::int32_t *>(pBad); });
        }
        EXPECT_LT(resultWith([&](Arguments &a) { a.pSrc = shortBuffer.get(); }), 0);
        // With such a distance between rows the second row already lies far outside the buffer,
        // and sums of 32 bits would wrap round.
        EXPECT_LT(resultWith([&](Arguments &a) { a.pNi->InImage.Line = UINT32_MAX, a.pSrc = shortBuffer.get(); }), 0);
        if (request.output != UNUSED && !AlwaysMakesANewBlock(request)) {
            // The first of these leaves two bytes before the read-only part, so a look at the
            // first byte alone does not find the fault.
            for (std::uint8_t *pBad : {pReadOnly - 2, pWild})
                EXPECT_LT(resultWith([&](Arguments &a) { *a.pDes = pBad; }), 0);
        }
        // After all the refusals the same call must still give the same answer, so a failed call
        // may leave nothing behind in the library.
        EXPECT_TRUE(AnswerTo(request, page) == sound);
    }
}

// In a program that is no PIE the heap can begin below the size of a page, so that null is less than a page away.
TEST_F(AllExports, GiveTheSameForASourceAtALowAddress)
{
    constexpr std::size_t ROOM = 2 << 20;
    void *const pWish = reinterpret_cast<void *>(4096); // the system gives the lowest place that it allows
    void *const pLow = mmap(pWish, ROOM, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    // Also catches a failed mapping, since MAP_FAILED is the highest address there is. From here
    // on every page has to fit into ROOM.
    if (std::uintptr_t(pLow) > 65536)
        GTEST_SKIP() << "there is no memory at a low address";
    for (const Request &request : REQUESTS) {
        const DrawnPage page = PageOf(request);
        auto *const pCopy = static_cast<std::uint8_t *>(pLow);
        std::ranges::copy(page.pixels, pCopy);
        EXPECT_TRUE(AnswerTo(request, page, pCopy) == AnswerTo(request, page)) << request.szName;
    }
    munmap(pLow, ROOM);
}

TEST_F(AllExports, NeverWriteBehindABlockOfOursThatIsTooSmall)
{
    for (const Request &request : REQUESTS) {
        if (request.output == UNUSED || AlwaysMakesANewBlock(request))
            continue;
        SCOPED_TRACE(request.szName);
        DrawnPage page = PageOf(request);
        Result result;
        // A block of the library itself, but of only 16 bytes. The export has to notice that and
        // put a larger one in its place; the size of the block that is there after the call proves
        // it.
        result.pDes = MakeBuffer<std::uint8_t>(16).release();
        std::int32_t lStatus = 0;
        ASSERT_EQ(request.pfnCall({page.data(), &result.pDes, &page.ni, &lStatus}), 0);
        EXPECT_GE(SizeOfBlock(result.pDes, false), SizeOfResult(request, page.ni.OutImage));
    }
}

TEST_F(AllExports, FailOrGiveTheSameWhicheverBlockIsRefused)
{
    if (const ScarceHeap heap(0); MakeBuffer<int>(1))
        GTEST_SKIP() << "the program is linked without the wrappers of the heap";
    for (const Request &request : REQUESTS) {
        const DrawnPage page = PageOf(request);
        const Answer sound = AnswerTo(request, page);
        // Grants nBlocks blocks before the heap refuses, one more in each pass, so that a refusal
        // falls on each allocation in turn. A call that makes three blocks runs with 0, 1 and 2,
        // and then with 3, where nothing is refused and the loop ends.
        for (int nBlocks = 0;; ++nBlocks) {
            const ScarceHeap heap(nBlocks);
            const Answer answer = AnswerTo(request, page);
            // A different answer is allowed only if a block was really refused, and then it has to
            // be a failure, except for the exports with bCutsWhenShort. A success after a refusal
            // is fine when it equals the sound answer.
            EXPECT_TRUE(answer == sound || ((answer.outcome.Failed() || request.bCutsWhenShort) && heap.HasRefused()))
                << request.szName << " after " << nBlocks << " blocks: " << answer.outcome;
            if (!heap.HasRefused())
                break;
        }
    }
}

TEST_F(AllExports, GiveTheSameOnManyThreadsWithSmallStacks)
{
    constexpr std::size_t STACK_SIZE = 256 << 10;
    struct Job {
        const Request &request;
        // Members are initialised in the order of their declaration, so the page has to stand
        // before the answer that is made from it.
        DrawnPage page = PageOf(request);
        Answer alone = AnswerTo(request, page);
    };
    std::vector<Job> jobs;
    // The answers to compare with are made here with a team of one and before any thread starts.
    // After that the threads only read the jobs.
    for (const OnTeam team(1); const Request &request : REQUESTS)
        jobs.push_back({request});
    const auto work = [](void *pJobs) -> void * {
        // All threads go through the same list, so the same export often runs in several of them
        // at once. Requests that share state are called as well, to disturb the others, but their
        // own answers are not compared.
        for (int nRound = 0; nRound < 2; ++nRound)
            for (const Job &job : *static_cast<std::vector<Job> *>(pJobs))
                if (job.request.bSharesState)
                    AnswerTo(job.request, job.page);
                else
                    EXPECT_TRUE(AnswerTo(job.request, job.page) == job.alone) << job.request.szName;
        return nullptr;
    };
    // Six threads of 256 KiB of stack each now call with a team of three, so calls from several
    // threads meet in the team as well. The answers must still be those of a team of one.
    const OnTeam team(3);
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    pthread_attr_setstacksize(&attributes, STACK_SIZE);
    pthread_t aThreads[6];
    for (pthread_t &thread : aThreads)
        ASSERT_EQ(pthread_create(&thread, &attributes, work, &jobs), 0);
    for (const pthread_t thread : aThreads)
        pthread_join(thread, nullptr);
    pthread_attr_destroy(&attributes);
}
