// From the scan to the angle, to the last bit: callers compare the cropped page byte by byte, and all of it follows
// from these numbers.
#include "crop/edges/Edges.h"
#include "crop/engine/Analysis.h"
#include "crop/engine/State.h"
#include "support/Pages.h"

#include <gtest/gtest.h>
#include <zlib.h>

using namespace crop;

namespace
{

// COLUMNS, STRIPES and BLOTCHES brighten pixels by the rules in IsBrightened. PADDING is drawn as
// whole bands in Draw, where COLUMNS also gets its darker line.
enum class Flaw { NONE, COLUMNS, STRIPES, BLOTCHES, PADDING };

struct KnownPage {
    const char *szName;
    Format format;
    int nDpi;
    SheetOnBacking how;
    Flaw flaw;
    std::array<int, 6> backing; // level, the steps in luminance and in chroma, white balance
    // CRC-32 values of the column map with its calibration flags, of the luminance sample and of
    // the edge map. They follow the order of the stages, so the first one that differs shows where
    // a change began.
    std::uint32_t unColumns, unSample, unEdges;
    // The angle as the search returns it, with the sign opposite to the drawn one and including
    // its small error: a sheet drawn at -11 is found at 109 tenths, not 110.
    int nTenthsOfDegree;
};

// clang-format off
const KnownPage PAGES[] = {
    {"black", Format::GRAY, 300, {2.3, 15, 90, 4}, Flaw::NONE,
     {15, 13, 16, 128, 0, 0}, 0xB391DE42, 0xC4F7F5C4, 0x6FB83250, -23},
    {"streak and dead column", Format::GRAY, 200, {-1.2, 20, 70, 3}, Flaw::COLUMNS,
     {20, 15, 18, 128, 0, 0}, 0x36AACE44, 0x1EEF306A, 0x3898E9D4, 12},
    {"gray", Format::BGRX, 150, {-11, 118, 50, 9}, Flaw::COLUMNS,
     {117, 15, 18, 12, 1, 0}, 0x7AD9E961, 0x4104B539, 0x2C0440A5, 109},
    {"white", Format::GRAY, 240, {4, 240, 80, 2}, Flaw::PADDING,
     {240, 8, 11, 128, 0, 0}, 0x1156966A, 0xABCB9CB5, 0x883171EB, -40},
    {"blue", Format::RGB, 200, {31, {40, 70, 150}, 70, 5}, Flaw::NONE,
     {69, 12, 15, 14, -44, 22}, 0x5AE23B1F, 0x22984322, 0x1E06D0B0, -310},
    {"line pairs", Format::RGB, 200, {0.6, 30, 80, 2}, Flaw::STRIPES,
     {59, 13, 16, 18, 1, 0}, 0xABEC1BFC, 0x8FA887CA, 0xE3B7CBC7, -3},
    {"not uniform", Format::XRGB, 100, {-5, 18, 40, 6}, Flaw::BLOTCHES,
     {17, 13, 16, 18, 0, 1}, 0x8C1C2F40, 0x23F02067, 0x6F72C68E, 50},
};
// clang-format on

bool IsBrightened(Flaw flaw, int x, int y, const DrawnPage &scan)
{
    switch (flaw) {
    case Flaw::COLUMNS:
        return x >= scan.Width() / 2 && x < scan.Width() / 2 + 7;
    case Flaw::STRIPES:
        // Bit 1 of x picks columns 2, 3, 6, 7 and so on, which gives pairs of light and dark
        // lines. The level test keeps the stripes off the bright sheet.
        return (x & 2) && scan.At(x, y).Level() < 100;
    case Flaw::BLOTCHES:
        return x % 37 < 6 && y % 41 > 33;
    default:
        return false;
    }
}

DrawnPage Draw(const KnownPage &c)
{
    // A sheet of three by four inches with a printed block of two inches by one, half an inch from
    // the corner, so the scene scales with the resolution.
    DrawnPage sheet(3 * c.nDpi, 4 * c.nDpi, c.format, {200, 190, 170}, c.nDpi);
    DrawnPage scan = ScanOf(sheet.Print(c.nDpi / 2, c.nDpi / 2, 2 * c.nDpi, c.nDpi), c.how);
    // The test for a pixel reads that pixel alone, and before it is overwritten, so changing the
    // scan in place does not affect the pixels still to come.
    for (int y = 0; y < scan.Height(); ++y)
        for (int x = 0; x < scan.Width(); ++x)
            if (IsBrightened(c.flaw, x, y, scan))
                scan.Set(x, y, scan.At(x, y).Level() < 100 ? 90 : 215);
    if (c.flaw == Flaw::COLUMNS)
        scan.Fill(c.nDpi, 0, 2, scan.Height(), 75);
    if (c.flaw == Flaw::PADDING)
        scan.Fill(0, 0, scan.Width(), 11, 0).Fill(0, scan.Height() - 17, scan.Width(), 17, 0);
    return scan;
}

std::uint32_t ChecksumOf(const ConstPage &page)
{
    // The running sum is carried from row to row, so padding between rows never enters it and the
    // result depends on pixels alone.
    uLong unSum = 0;
    for (int y = 0; y < page.nHeight; ++y)
        unSum = crc32(unSum, page.Row(y), page.RowBytes());
    return std::uint32_t(unSum);
}

// The column map, and where the calibration line is corrected.
std::uint32_t ChecksumOf(const CDCIn &in, const ConstPage &scan)
{
    // Two bytes are read for each column of the map. The sum then runs on through the column
    // flags, one byte for each column, and the row flags, one for each row.
    const uLong unMap = crc32(0, reinterpret_cast<const Bytef *>(in.columns.pPOIPos), 2 * scan.nWidth);
    return std::uint32_t(
        crc32(crc32(unMap, in.calibration.pbyCalLOICol, scan.nWidth), in.calibration.pbyCalLOIRow, scan.nHeight));
}

TEST(KnownMaps, BackingSamplesEdgesAndAngleStayAsTheyAre)
{
    for (const KnownPage &c : PAGES) {
        SCOPED_TRACE(c.szName);
        const DrawnPage scan = Draw(c);
        const CDCContSettings settings = {
            .nIsFirstDoc = true,
            .IsPageMode = true,
            .DoUseBackgroundChr = true,
            .options = {.defaultBacking = {.nDefaultIsNonuniformBlackBG = c.flaw == Flaw::BLOTCHES},
                        .DoFillBadPixels = true,
                        .DoFillCalibrationLine = true},
            .padding = {}};
        ASSERT_EQ(QMCropDeskewCont_2D(settings, {}, MakeRowTable(scan.View()), {c.nDpi, c.nDpi}).nMessage, MSG_SUCCESS);

        // The maps are not returned by the call but stay in the engine's bank, so they must be
        // read before cdcResetCDC at the end of the loop.
        const CDCStateBank &bank = cdcEngine().Bank();
        const CDCBacking &backing = bank.Backing();
        EXPECT_EQ((std::array{backing.backgroundVal, backing.BackgroundLumDiff, backing.BackgroundLumVDiff,
                              backing.BackgroundChrDiff, backing.backgroundWBCbStep, backing.backgroundWBCrStep}),
                  c.backing);
        EXPECT_EQ(ChecksumOf(bank.in, scan.View()), c.unColumns);
        EXPECT_EQ(ChecksumOf(bank.info.Luminance()), c.unSample);
        EXPECT_EQ(ChecksumOf(bank.info.Edges()), c.unEdges);

        SkewSearch search = {.nMinSupport = 100};
        double dAngle = 0;
        // This fills search.position, which the angle search below starts from.
        EXPECT_EQ(cdcFindInitPositions(bank.info.Edges(), &search.position), MSG_SUCCESS);
        EXPECT_TRUE(cdcGetSkewedAngle(bank.info.Edges(), search, &dAngle));
        // The result is a widened float, so the expected value is computed the same way; -2.3
        // written as a double would not compare equal.
        EXPECT_EQ(dAngle, double(float(c.nTenthsOfDegree) * 0.1f));
        cdcResetCDC();
    }
}

} // namespace
