// The detect-only exports on a fed sheet.
#include "api/crop/CropTestSupport.h"
#include "carrier/SheetTestSupport.h"
#include "support/ShortBuffer.h"

#include <functional>

namespace
{
using DetectOnSheet = CropFixture;

// Result 0 and status 1: on success the status carries the number of documents found.
constexpr Outcome ONE_DOCUMENT = {0, 1};

// The place starts as sevens, so that a record the export never wrote to can be told from a
// written one.
struct Measured {
    Outcome outcome;
    DocPlace place = {7, 7, 7, 7, 7, 7};
};

// With bands, these are measured in place of the page's pixels.
Measured Measure(const DrawnPage &scan, const std::vector<MULTIBANDIMAGE> &bands = {})
{
    Measured measured;
    NIDATA ni = scan.ni;
    DocPlace *pPlace = &measured.place;
    const std::int32_t lRoom = 1;
    auto &[lResult, lStatus] = measured.outcome;
    lResult = bands.empty()
                  ? DeskewCropOnlyDetectAngle(scan.data(), &pPlace, &ni, &lRoom, &lStatus)
                  : DeskewCropOnlyDetectAngle_MB(int(bands.size()), bands.data(), &pPlace, &ni, &lRoom, &lStatus);
    return measured;
}

// The bands start at the top of the buffer, not of the region, so the second has to reach line y +
// Line. They point into the scan, which must outlive them.
std::vector<MULTIBANDIMAGE> TwoBandsOf(DrawnPage &scan)
{
    const NIINIMAGE &in = scan.ni.InImage;
    return {{scan.data(), 100, {}}, {scan.data() + 100 * in.BytesPerLine, in.y + in.Line - 100, {}}};
}

// Makes a place comparable. The shifts turn a place measured on the bare page into the one
// expected for the same page at that offset in a larger buffer.
std::vector<int> Numbers(const DocPlace &place, int nRight = 0, int nDown = 0)
{
    return {place.Index, place.Width, place.Height, place.x + nRight, place.y + nDown, place.Angle};
}

DrawnPage BareScan()
{
    return ScanOf(MarkedSheet(500, 700, Format::GRAY, 150), {.dAngle = 1.5});
}

// Angles come in 1/128 degree: 1.5 degrees is 192, and the allowed 26 is about 0.2 degrees. Once
// the flag denies the carrier sheet, the width is that of the sheet around the document, 853 in
// place of 500.
TEST_F(DetectOnSheet, MeasuresTheDocumentInItsCarrierSheetUnlessToldThereIsNone)
{
    SheetScan inSheet = ScanInSheet(MarkedSheet(500, 700, Format::RGB, SHEET_DPI), {}, {.dAngle = 1.5});
    inSheet.scan.ni.OutImage.AutoCrop = 0;
    const Measured document = Measure(inSheet.scan);
    ASSERT_EQ(document.outcome, ONE_DOCUMENT);
    EXPECT_NEAR(document.place.Angle, 1.5 * 128, 26);
    EXPECT_NEAR(document.place.x, inSheet.document.x, 8);
    EXPECT_NEAR(document.place.y, inSheet.document.y, 8);
    EXPECT_NEAR(document.place.Width, 500, 10);
    EXPECT_NEAR(document.place.Height, 700, 10);

    inSheet.scan.ni.OutImage.AutoCrop = AUTOCROP_NO_CARRIER_SHEET;
    EXPECT_NEAR(Measure(inSheet.scan).place.Width, 853, 10);
}

TEST_F(DetectOnSheet, FindsTheSameInARegionAndInBands)
{
    const DrawnPage scan = BareScan();
    for (const auto &[x, y] : {std::pair(13, 9), {scan.Width() + 2, scan.Height() + 3}}) {
        DrawnPage region = scan.AsRegion(x, y);
        const std::vector<int> expected = Numbers(Measure(scan).place, x, y);
        EXPECT_EQ(Numbers(Measure(region).place), expected);
        const Measured banded = Measure(region, TwoBandsOf(region));
        EXPECT_EQ(banded.outcome, ONE_DOCUMENT);
        EXPECT_EQ(Numbers(banded.place), expected);
    }
}

TEST_F(DetectOnSheet, WidensAWholeScanButNotOneInBands)
{
    DrawnPage scan = BareScan();
    scan.ni.InImage.BackgroundColor = 20;
    // Measured before UseSettings, while the settings file is still empty.
    const DocPlace plain = Measure(scan).place;
    const char *szKeys = "ExtraAdjCrop_Top=20\nExtraAdjCrop_DarkBorder=8\n"; // 10 and 4 pixels at 150 dpi
    scan.ni.OutImage.AdjCrop = {.Left = 3, .Top = 0, .Right = 5, .Bottom = 7};
    UseSettings(szKeys);
    // Each side grows by its AdjCrop, its own key and the dark border: left 3 + 4 = 7, top 0 + 10
    // + 4 = 14, right 5 + 4 = 9, bottom 7 + 4 = 11. In bands neither the keys nor AdjCrop count.
    EXPECT_EQ(Numbers(Measure(scan).place), (std::vector<int>{0, plain.Width + 7 + 9, plain.Height + 14 + 11,
                                                              plain.x - 7, plain.y - 14, plain.Angle}));
    EXPECT_EQ(Numbers(Measure(scan, TwoBandsOf(scan)).place), Numbers(plain));
}

TEST_F(DetectOnSheet, RefusesWhatItCannotMeasureAndLeavesTheRecordAlone)
{
    const ShortBuffer shortBand(4096);
    // The first case empties the bands and so goes through the export for whole images; the others
    // stay in bands. Each starts from a fresh scan, and the sevens must survive the refusal.
    const struct {
        const char *szName;
        std::function<void(NIINIMAGE &, std::vector<MULTIBANDIMAGE> &)> spoil;
        Outcome outcome;
    } CASES[] = {
        {"no scan mode", [](auto &in, auto &bands) { in.ScanMode = 6, bands.clear(); }, UNSUPPORTED_BITS},
        {"an offset beyond the width", [](auto &in, auto &) { in.x = std::uint16_t(in.Pixel); }, BAD_DATA},
        {"too few lines", [](auto &, auto &bands) { --bands[1].unLines; }, NO_BUFFER},
        {"a null band", [](auto &, auto &bands) { bands[1].pBand = nullptr; }, NO_BUFFER},
        {"a short band", [&](auto &, auto &bands) { bands[1].pBand = shortBand.get(); }, FAULTED},
    };
    for (const auto &c : CASES) {
        SCOPED_TRACE(c.szName);
        DrawnPage scan = BareScan();
        std::vector<MULTIBANDIMAGE> bands = TwoBandsOf(scan);
        c.spoil(scan.ni.InImage, bands);
        const Measured refused = Measure(scan, bands);
        EXPECT_EQ(refused.outcome, c.outcome);
        EXPECT_EQ(Numbers(refused.place), Numbers(Measured{}.place));
    }
}

TEST_F(DetectOnSheet, FailsOnceWhileADuplexRunIsInHand)
{
    DrawnPage scan = ToBeCropped(BareScan());
    scan.ni.InImage.ScanType = DUPLEX;
    for (const int nPage : {1, 2}) {
        scan.ni.InImage.CurPages = std::uint16_t(nPage);
        ASSERT_EQ(Crop(scan).outcome, SUCCESS);
    }
    // The two crops leave a duplex run behind. The first measurement fails because of it and also
    // ends it, so the same call then succeeds.
    EXPECT_EQ(Measure(scan).outcome, (Outcome{ERR_FAILURE, SS_ILLEGALDATA}));
    EXPECT_EQ(Measure(scan).outcome, ONE_DOCUMENT);
}
} // namespace
