// Borders, region and window to the pixel. The numbers were confirmed by an independent implementation.
#include "crop/borders/Borders.h"
#include "crop/output/Output.h"
#include "DrawnSamples.h"

#include <gtest/gtest.h>
#include <zlib.h>

using namespace crop;

namespace
{

// Bits that a case combines and Request turns into settings, so each has to be a power of two.
enum Option { NO_CROP = 1, NO_DESKEW = 2, WITHIN = 4, SWITCH = 8, CUT = 16, EXTRA = 32, UNEVEN = 64, IN_RUN = 128 };

struct Case {
    const char *szName;
    CDCPoint middle, size; // of the sheet, on 520 x 480 samples
    int nRise;             // of its top edge, in thousandths
    int nBacking, nOptions;
    std::array<int, 4> window; // left, top, right, bottom
    int nRequestLines;
    std::uint32_t unChecksum; // of the points and the region
};

// The windows are in source pixels, three to a sample, and may lie outside the scan. In the steep
// case the slope 0.4 has the sine 0.371 and the cosine 0.928, so 1404 lines and 1560 columns reach
// from -521 to 1448 across once straightened.
constexpr Case CASES[] = {
    {"rises, right of the middle", {310, 240}, {330, 380}, 42, 20, 0, {411, 214, 1389, 1306}, 0, 0xC8B587DA},
    {"falls, on gray, switched",
     {230, 230},
     {360, 330},
     -75,
     120,
     SWITCH | EXTRA,
     {216, 120, 1328, 1093},
     0,
     0xA02BB9D4},
    {"card on white", {270, 200}, {330, 210}, 30, 235, 0, {315, 327, 1269, 919}, 0, 0x41E5464A},
    {"dark border cut", {260, 240}, {400, 360}, -20, 60, CUT | SWITCH, {212, 183, 1374, 1227}, 0, 0xD6E774AC},
    {"sides from the corners", {250, 250}, {380, 300}, 110, 40, UNEVEN, {97, 401, 1235, 1256}, 0, 0x6AC48DAE},
    {"leaves at the top left", {170, 160}, {360, 340}, -140, 20, NO_DESKEW | WITHIN, {0, 0, 1098, 1029}, 0, 0x86EC3B0E},
    {"leaves at the bottom right",
     {350, 320},
     {360, 330},
     90,
     20,
     NO_DESKEW | IN_RUN,
     {476, 410, 1630, 1460},
     69,
     0xDBA580AF},
    {"steep, straightened only",
     {260, 240},
     {250, 260},
     400,
     20,
     NO_CROP | IN_RUN,
     {-521, 0, 1448, 1882},
     0,
     0xF545A56A},
};

// The paper's edge is marked, and has a dark band inside it.
void Draw(DrawnSamples &page, const Case &c)
{
    const Page luminance = page.info.Luminance();
    for (int y = 0; y < luminance.nHeight; ++y)
        for (int x = 0; x < luminance.nWidth; ++x) {
            // The depth is the distance in cells to the nearest edge, negative outside, and whole
            // numbers keep the drawing repeatable. In the first case x = 150, y = 240 gives dx =
            // -160 and dy = 0: across, 165 - 160 leaves 5, and down, 190 - 6 leaves 184. The depth
            // is 5, inside the dark band.
            const int dx = x - c.middle.x, dy = y - c.middle.y;
            const int nDepth = std::min(c.size.x / 2 - std::abs(dx * 1000 - dy * c.nRise) / 1000,
                                        c.size.y / 2 - std::abs(dy * 1000 + dx * c.nRise) / 1000);
            page.Shade(x, y, 1, 1, nDepth < 0 ? c.nBacking : nDepth < 7 ? c.nBacking / 3 : 220);
            // On a backing below 100 the whole sheet is marked, on a lighter one only its outer
            // three cells.
            if (nDepth >= 0 && (nDepth < 3 || c.nBacking < 100))
                page.Mark(x, y, 1, 1, nDepth < 3 ? CELL_ANY_MARK : CELL_OFF_BACKING);
        }
}

void Request(DrawnSamples &page, const Case &c)
{
    page.Backing().backgroundVal = c.nBacking;
    page.Backing().nDoDetectHorizontal = !(c.nOptions & UNEVEN);
    page.info.DoCrop = !(c.nOptions & NO_CROP);
    page.info.DoDeskew = !(c.nOptions & NO_DESKEW);
    page.info.nDoCropWithinImage = c.nOptions & WITHIN;
    page.info.nDoGetROI = c.nOptions & SWITCH;
    page.info.DoErodeDarkBorder = c.nOptions & CUT ? 3 : 0;
    if (c.nOptions & EXTRA)
        page.info.ExtraCrop = {0.1, -0.05, 0.2, -0.12};
    if (c.nOptions & IN_RUN) {
        page.in.IsPageMode = page.in.nIsNewDoc = false;
        page.in.SzEOPGap = 0.08;
        page.info.nJunctionRow = 12;
    }
}

std::uint32_t ChecksumOf(const CDCInfo &info)
{
    // The raw bytes of nCutPos go in first, so a change of its layout changes the checksums. The
    // region follows row by row over SampleWidth, which leaves out the frame cells of the stride.
    uLong unSum = crc32(0, reinterpret_cast<const Bytef *>(&info.nCutPos), sizeof info.nCutPos);
    for (int y = 0; y < info.SampleHeight; ++y)
        unSum = crc32(unSum, info.Region().Row(y), info.SampleWidth);
    return unSum;
}

TEST(PageGeometry, IsExact)
{
    for (const Case &c : CASES) {
        SCOPED_TRACE(c.szName);
        DrawnSamples page(520, 480);
        Draw(page, c);
        Request(page, c);
        // The source is counted from the junction row. With IN_RUN that is row 12, which leaves
        // 468 rows or 1404 lines.
        const int nWidth = 3 * 520, nHeight = 3 * (480 - page.info.nJunctionRow);
        const GeometryResult result = cdcCropDeskew(page, {nWidth, nHeight});
        // The output size builds on what cdcCropDeskew left in the bank, so this call has to come
        // second.
        ASSERT_EQ(cdcGetOutputImageSize(page, 0, nWidth, nHeight), MSG_SUCCESS);
        const CDCOut &out = page.out;
        EXPECT_EQ((std::array{out.CropPosX_Beg, out.CropPosY_Beg, out.CropPosX_End, out.CropPosY_End}), c.window);
        EXPECT_EQ(result.RequestHeightLast, c.nRequestLines);
        EXPECT_EQ(ChecksumOf(page.info), c.unChecksum);
    }
}

} // namespace
