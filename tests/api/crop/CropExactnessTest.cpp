// Others compare our pages with theirs byte for byte. A second implementation gave the same checksums as these.
#include "api/crop/CropTestSupport.h"

#include <zlib.h>

namespace
{
using CropExactness = CropFixture;

// The defaults describe a plain gray scan on a dark backing, so a case names only the fields in
// which it differs.
struct Case {
    const char *szName;
    std::uint32_t unChecksum;
    const char *szSettings = "";
    Format format = Format::GRAY;
    int nBacking = 20;
    bool bInTwoCalls = false;
    std::uint8_t byScanType = SIMPLEX, byAutoCrop = AUTOCROP_CROP, byRotate = ROTATE_DESKEW;
    std::uint8_t byEdgeCleanup = 0, byBackgroundType = 0;
};

// Each checksum covers both pages of a run together with the data found on them. A change in any
// case therefore points to the settings listed for it, but not to the page.
constexpr Case CASES[] = {
    {"gray on black", 0xE8AB3176},
    {.szName = "colour on gray, turned",
     .unChecksum = 0x256C7B3A,
     .format = Format::RGB,
     .nBacking = 110,
     .byRotate = ROTATE_DESKEW_270},
    {.szName = "not straightened",
     .unChecksum = 0x2302376D,
     .szSettings = "ExtraAdjCrop_Left=90\nKeepShadow=1\n",
     .byAutoCrop = AUTOCROP_CROP | AUTOCROP_WITHIN_IMAGE,
     .byRotate = ROTATE_NONE},
    {.szName = "duplex in a fixed size",
     .unChecksum = 0xBE01A4DB,
     .format = Format::XRGB,
     .byScanType = DUPLEX,
     .byAutoCrop = AUTOCROP_CROP | AUTOCROP_FIXED_SIZE,
     .byRotate = ROTATE_DESKEW_90},
    {.szName = "borders eroded",
     .unChecksum = 0xF0B6EC86,
     .szSettings = "EdgeCleanup_Top=40\nExtraAdjCrop_Top=15\n",
     .byEdgeCleanup = EDGE_AUTOMODE},
    {.szName = "a stream",
     .unChecksum = 0x15B0F1F4,
     .format = Format::RGB,
     .bInTwoCalls = true,
     .byBackgroundType = BACKING_NONUNIFORMBLACK},
    {.szName = "a stream, its backing switched to the paper's colour",
     .unChecksum = 0x3EEF10D3, // ours alone: the second one paints a line where the requested rows begin
     .szSettings = "SwitchBackground=1\n",
     .bInTwoCalls = true,
     .byAutoCrop = 0,
     .byEdgeCleanup = EDGE_AUTOMODE},
    {.szName = "a stream on a backing that is no guide",
     .unChecksum = 0xA4EAA95A, // ours alone: the second one widens the rear at its right, and no mirror image does
     .szSettings = "SwitchBackground=1\nExtraAdjCrop_Right=30\n",
     .nBacking = 70,
     .bInTwoCalls = true,
     .byScanType = DUPLEX,
     .byBackgroundType = BACKING_NONUNIFORM},
};

DrawnPage ScanFor(const Case &c, int nPage)
{
    // Odd pages lean by 5.2 degrees and even ones by -5.2, so the second page of a run cannot pass
    // with the angle of the first.
    DrawnPage scan =
        ScanOf(MarkedSheet(640, 680, c.format, 150), {.dAngle = nPage % 2 ? 5.2 : -5.2, .backing = c.nBacking});
    scan.Fill(200, 0, 1, scan.Height(), 0); // a dead sensor element
    NIDATA &ni = scan.ni;
    ni.InImage.ScanType = c.byScanType;
    ni.InImage.CurPages = std::uint16_t(nPage);
    ni.InImage.BackgroundColor = std::uint8_t(c.nBacking);
    ni.InImage.BackgroundType = c.byBackgroundType;
    ni.OutImage.AutoCrop = c.byAutoCrop | AUTOCROP_NO_CARRIER_SHEET;
    ni.OutImage.Rotate = c.byRotate;
    ni.OutImage.EdgeCleanup = c.byEdgeCleanup;
    ni.OutImage.BadPixelRemoval = BADPIXELS_FILL;
    // Sets the gray level and the green channel. Red and blue keep what the record had, so a
    // colour fill taken from the wrong channel would alter the checksum.
    ni.OutImage.Gray.BackgroundColor = ni.OutImage.Color.BackgroundColorG = 180;
    // Written for all cases, although just one of them asks for a fixed size.
    WriteResultSize(ni, 720, 600);
    return scan;
}

// The page ends above the lowest corner of its sheet.
Cropped CropInTwoCalls(const DrawnPage &scan)
{
    NIDATA ni = scan.ni;
    // The first call is told of 75 rows fewer than the scan has. They stay in memory behind the
    // page and are handed over in the second call.
    ni.InImage.Line -= 75;
    Result result;
    Cropped cropped;
    // The & belongs to lStatus alone, which writes into the outcome. lLines is a plain number that
    // carries the answer of the first call to the second.
    std::int32_t &lStatus = cropped.outcome.lStatus, lLines = 0;
    EXPECT_EQ(DeskewCropCont(scan.data(), &result.pDes, &ni, &cropped.found, &lStatus, &lLines), 0);
    // The first row that the shortened record leaves out. Only the scan's own buffer makes this
    // pointer valid, so the scan must outlive both calls.
    const std::uint8_t *pFollowing = scan.View().Row(int(ni.InImage.Line));
    cropped.outcome.lResult = GetDeskewCropContImage(scan.data(), &result.pDes, &ni, pFollowing, &lStatus, lLines);
    cropped.page = CopyOfResult(result, ni);
    return cropped;
}
} // namespace

TEST_F(CropExactness, OfRunsOfTwoPages)
{
    for (const Case &c : CASES) {
        SCOPED_TRACE(c.szName);
        UseSettings(c.szSettings);
        uLong ulChecksum = 0;
        for (const int nPage : {1, 2}) {
            // Both functions take a scan and return the same type, so the case can choose between
            // them.
            const auto [outcome, found, page] = (c.bInTwoCalls ? CropInTwoCalls : Crop)(ScanFor(c, nPage));
            ASSERT_EQ(outcome, SUCCESS);
            // The checksum of page 1 is the starting value for page 2, so the order of the pages
            // matters. The structure goes in as raw bytes, which means that a new or moved field
            // changes the checksums of all cases.
            ulChecksum = crc32(ulChecksum, reinterpret_cast<const Bytef *>(&found), sizeof found);
            ulChecksum = crc32(ulChecksum, page.data(), uInt(page.pixels.size()));
        }
        EXPECT_EQ(ulChecksum, c.unChecksum);
    }
}
