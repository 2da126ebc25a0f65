/*
 * Asks cdcCropDeskewInfo for the skew, origin and size of a document in drawn scans and compares
 * the answers with what was drawn. Pages go in as one view or, through cdcCropDeskewInfo_2D, as a
 * table of row pointers. The last test covers refusals and the effect that earlier Crop calls have
 * on a later detection.
 */
#include "carrier/CarrierSheet.h"
#include "carrier/SheetTestSupport.h"

namespace
{
using Detection = SheetFixture;

constexpr Resolution DPI = {SHEET_DPI, SHEET_DPI};
} // namespace

TEST_F(Detection, TellsWhatTheCropWouldCutOut)
{
    const SheetScan inSheet = ScanInSheet(MarkedSheet(500, 700, Format::RGB, SHEET_DPI), {}, {.dAngle = 1.5});
    const DetectAnswer document = cdcCropDeskewInfo(inSheet.scan.View(), {.resolution = DPI});
    ASSERT_EQ(document.outcome, SUCCESS);
    // The angle found has the opposite sign of the drawn one: a sheet turned by 1.5 is reported as
    // -1.5.
    EXPECT_NEAR(document.fSkewedAngle, -1.5, 0.2);
    EXPECT_NEAR(document.lOriginX, inSheet.document.x, 8);
    EXPECT_NEAR(document.lOriginY, inSheet.document.y, 8);
    EXPECT_NEAR(document.lDstWidth, 500, 10);
    EXPECT_NEAR(document.lDstHeight, 700, 10);

    // Without the carrier sheet setting the whole sheet is measured, 853 wide, and not the 500
    // wide document in it.
    const DetectAnswer sheet = cdcCropDeskewInfo(inSheet.scan.View(), {.resolution = DPI, .lCarrierSheet = false});
    EXPECT_NEAR(sheet.lOriginX, inSheet.left.x, 6);
    EXPECT_NEAR(sheet.lDstWidth, 853, 10);
}

TEST_F(Detection, TakesRowsThatLieAnywhereAndLeavesNothingBehind)
{
    const DrawnPage scan = ScanOf(MarkedSheet(300, 400, Format::GRAY, SHEET_DPI), {.dAngle = -4});
    std::vector<std::vector<std::uint8_t>> rows(scan.Height());
    std::vector<const std::uint8_t *> table;
    for (int y = 0; y < scan.Height(); ++y) {
        // Each row has its own allocation, so only the table leads from one row to the next.
        rows[y].assign(scan.View().Row(y), scan.View().Row(y) + scan.Width());
        table.push_back(rows[y].data());
    }
    for (const bool bCarrier : {false, true}) {
        const DetectRequest request = {.resolution = DPI,
                                       .lCarrierSheet = bCarrier,
                                       .lEnableBGColor = true,
                                       .lBGColor = 20,
                                       .lEnableBGLumDiff = true,
                                       .lBGLumDiff = 32};
        const DetectAnswer found =
            cdcCropDeskewInfo_2D(table.data(), scan.Width(), scan.Height(), Format::GRAY, request);
        EXPECT_NEAR(found.fSkewedAngle, 4, 0.3);
        EXPECT_NEAR(found.lDstWidth, 300, 6);

        // An even page of the background value 20 still succeeds and gives its full height. It
        // follows a document 400 high, so 300 also shows that nothing was carried over.
        const DetectAnswer empty = cdcCropDeskewInfo(DrawnPage(200, 300, Format::GRAY, 20).View(), request);
        EXPECT_EQ(empty.outcome, SUCCESS);
        EXPECT_EQ(empty.lDstHeight, 300);
    }
}

TEST_F(Detection, RefusesBadRequestsAndADuplexRun)
{
    DrawnPage scan = ToBeCropped(ScanOf(MarkedSheet(300, 400, Format::GRAY, SHEET_DPI)));
    const ConstPage page = scan.View();
    EXPECT_EQ(cdcCropDeskewInfo({}, {.resolution = DPI}).outcome, NO_RECORD);
    EXPECT_EQ(cdcCropDeskewInfo(scan.As(Format::BW).View(), {.resolution = DPI}).outcome, UNSUPPORTED_BITS);
    EXPECT_EQ(cdcCropDeskewInfo(page, {}).outcome, BAD_DATA);
    EXPECT_EQ(cdcCropDeskewInfo(page, {.resolution = {49, 49}}).outcome, UNSUPPORTED_FUNCTION);
    EXPECT_EQ(cdcCropDeskewInfo(page, {.resolution = DPI, .lEnableBGLumDiff = true, .lBGLumDiff = -1}).outcome,
              BAD_DATA);

    // The same request succeeds after one duplex Crop and fails after pages 3 and 4, so these
    // calls must keep their order.
    scan.ni.InImage.ScanType = DUPLEX;
    Crop(scan);
    EXPECT_EQ(cdcCropDeskewInfo(page, {.resolution = DPI}).outcome, SUCCESS);
    for (const int nPage : {3, 4}) {
        scan.ni.InImage.CurPages = std::uint16_t(nPage);
        ExpectSheet(Crop(scan).page, 300, 400);
    }
    EXPECT_EQ(cdcCropDeskewInfo(page, {.resolution = DPI}).outcome, (Outcome{ERR_FAILURE, SS_ILLEGALDATA}));
}
