// Whole pages.
#include "support/RuledForms.h"
#include "support/Scans.h"

#include <gtest/gtest.h>
#include <zlib.h>

namespace
{
// The kinds are flags that can be combined with |. A stroke drawn without a kind is measured as
// WRITING, which is how the bars and figures below are told from lines.
constexpr std::uint8_t LYING = RuledForm::LYING, UPRIGHT = RuledForm::UPRIGHT, WRITING = RuledForm::WRITING;

DrawnPage Cleaned(DrawnPage page)
{
    // The page is a copy, so the call may change its ni without touching the caller's. Without an
    // output image the input comes back as it was, and tests for what stays can compare against it
    // directly.
    Result result;
    EXPECT_EQ(Call(FormLinesRemoval, page.data(), &result.pDes, &page.ni), SUCCESS);
    return result.pDes ? DrawnPage(result.View(page.ni, Format::BW)) : page;
}

DrawnPage Cleaned(DrawnPage page, int nType, int nLength = -1)
{
    // The length is given in pixels at 300 dpi whatever the resolution of the page; -1 fits the
    // signed field and stands for no length asked for.
    page.ni.OutImage.LineTypeBeRemoved = std::uint8_t(nType);
    page.ni.OutImage.LinePixelLengthIn300dpi = std::int16_t(nLength);
    return Cleaned(page);
}

// Forty bars of one to four modules, at distances of one to four.
void DrawBarcode(RuledForm &form, double x, double y, double dModule, double dLength)
{
    for (int i = 0; i < 40; ++i) {
        // The widths follow from i alone, so each call draws the same code. For i = 5 the bar has
        // 1 + 1 + 1 = 3 modules and the gap after it 1 + 25 % 7 % 4 = 1.
        const double dBar = (1 + i * i % 4 + i % 3 / 2) * dModule;
        // The coordinates are those of the middle of the stroke, hence the half widths: x stays
        // the left edge of the bar, and wide and narrow bars keep to the same dLength.
        form.Stroke(x + dBar / 2, y + dBar / 2, x + dBar / 2, y + dLength - dBar / 2, dBar);
        x += dBar + (1 + i * i % 7 % 4) * dModule;
    }
}

// Passing the sum of the pages before chains them into one number that depends on each page and on
// their order. It covers the pixel bytes only, not the size or resolution.
uLong ChecksumOf(const DrawnPage &page, uLong ulBefore = 0)
{
    return crc32(ulBefore, page.data(), uInt(page.pixels.size()));
}
} // namespace

TEST(FormLines, GoFromSkewedTablesAndTheWritingStays)
{
    for (const int nDpi : {200, 300}) {
        for (const double dSkew : {0.0, 0.4, -1.5, 3.0, -3.0}) {
            const RuledForm form = FilledTable(150, 85, nDpi, dSkew);
            const DrawnPage result = Cleaned(form.Page());
            EXPECT_LT(form.ShareLeft(result.View(), LYING | UPRIGHT), 0.03) << nDpi << " dpi, " << dSkew;
            EXPECT_GT(form.ShareLeft(result.View(), WRITING), 0.99) << nDpi << " dpi, " << dSkew;
        }
    }
}

TEST(FormLines, GoOnlyInTheDirectionAndFromTheLengthAskedFor)
{
    // In pixels at 300 dpi the lying lines are 1063 long and the upright ones 567. A length of 500
    // therefore takes both, 700 only the lying ones and 1200 neither, although the page itself has
    // 200 dpi.
    const RuledForm form = RuledForm(110, 70, 200, 1).Table(10, 10, 3, 30, 4, 12); // 90 by 48 mm
    const struct {
        int nType, nLength;
        double dLyingLeft, dUprightLeft;
    } CASES[] = {
        {FORMLINES_HORIZONTAL, -1, 0, 1}, {FORMLINES_VERTICAL, -1, 1, 0}, {FORMLINES_ALL, 500, 0, 0},
        {FORMLINES_ALL, 700, 0, 1},       {FORMLINES_ALL, 1200, 1, 1},
    };
    for (const auto &c : CASES) {
        SCOPED_TRACE(testing::Message() << "type " << c.nType << ", length " << c.nLength);
        const DrawnPage result = Cleaned(form.Page(), c.nType, c.nLength);
        EXPECT_NEAR(form.ShareLeft(result.View(), LYING), c.dLyingLeft, 0.02);
        EXPECT_NEAR(form.ShareLeft(result.View(), UPRIGHT), c.dUprightLeft, 0.02);
    }
}

TEST(FormLines, GoAndBarcodesStay)
{
    // The lengths and modules probe the limits: 14.5 mm is just over the 14 mm from which lines
    // are looked for, and 0.127 mm is one pixel at 200 dpi.
    const struct {
        const char *szName;
        int nDpi, nCodes;
        double dSkew, dModule, dLength;
    } CASES[] = {{"bars that are just long enough for a line", 300, 1, 0, 0.25, 14.5},
                 {"bars as long as on labels for pallets", 200, 1, 1.5, 0.25, 40},
                 {"wide bars and gaps", 200, 1, -3, 0.5, 25},
                 {"bars of a single pixel", 200, 1, 0, 0.127, 20},
                 {"many bars", 300, 5, 0.5, 0.25, 18}};
    for (const auto &c : CASES) {
        SCOPED_TRACE(c.szName);
        RuledForm form(110, 160, c.nDpi, c.dSkew);
        form.Table(5, 5, 1, 100, c.nCodes, 150.0 / c.nCodes);
        // Each code gets a row of the table to itself and starts 5 mm below the line above it, so
        // ruled lines and bars are close but do not touch.
        for (int i = 0; i < c.nCodes; ++i)
            DrawBarcode(form, 10, 10 + i * 150.0 / c.nCodes, c.dModule, c.dLength);
        const DrawnPage result = Cleaned(form.Page());
        // Exactly 1, because a barcode that loses even a few pixels of a bar may no longer be
        // readable.
        EXPECT_EQ(form.ShareLeft(result.View(), WRITING), 1);
        EXPECT_LT(form.ShareLeft(result.View(), LYING | UPRIGHT), 0.03);
    }
}

TEST(FormLines, GoFromBesideBarcodes)
{
    for (const double dSkew : {0.0, 3.0}) {
        RuledForm form(180, 40, 200, dSkew);
        // A code is 148 modules wide, here 37 mm, so the two end at 42 and 167 and leave more than
        // 30 mm free on either side of the four lines between them.
        DrawBarcode(form, 5, 11, 0.25, 18);
        DrawBarcode(form, 130, 11, 0.25, 18);
        // Being equal and side by side, they match each other as bars do, but four are far fewer
        // than the twenty a barcode needs.
        for (int i = 0; i < 4; ++i) // as long as the bars
            form.Stroke(75 + 6 * i, 11, 75 + 6 * i, 29, 0.3, UPRIGHT);
        // It juts out 1 mm beyond the bars at both ends, which keeps it from passing for one of
        // them although it is only 2 mm away.
        form.Stroke(3, 10, 3, 30, 0.3, UPRIGHT); // closer, and longer than the bars
        const DrawnPage result = Cleaned(form.Page());
        EXPECT_EQ(form.ShareLeft(result.View(), WRITING), 1) << dSkew;
        EXPECT_EQ(form.ShareLeft(result.View(), UPRIGHT), 0) << dSkew;
    }
}

// Each page also has a plain line at its foot, which must go whatever became of the object before it.
TEST(FormLines, OfEveryKindOfObjectGoOrStay)
{
    // The lambdas capture nothing, so they convert to plain function pointers. A case draws its
    // lines as LYING or UPRIGHT and all else as WRITING, since dLeft is compared with the share of
    // the lines alone.
    const struct {
        const char *szName;
        void (*pfnDraw)(RuledForm &);
        double dLeft; // of the object's lines
    } CASES[] = {
        {"under 14 mm", [](RuledForm &f) { f.Stroke(10, 10, 23, 10, 0.3, LYING); }, 1},
        {"bold", [](RuledForm &f) { f.Stroke(10, 10, 70, 10, 1.3, LYING); }, 0},
        {"a bar", [](RuledForm &f) { f.Stroke(10, 10, 70, 10, 4, LYING); }, 1},
        {"written on", [](RuledForm &f) { f.Stroke(5, 20, 75, 20, 0.3, LYING).Write(30, 21, 5, 5); }, 0},
        {"a row of fields", [](RuledForm &f) { f.Table(10, 10, 4, 15, 1, 7); }, 0},
        {"a column of fields", [](RuledForm &f) { f.Table(10, 5, 1, 7, 3, 16); }, 0.2}, // its short lines stay
        {"four upright lines", [](RuledForm &f) { f.Table(10, 5, 3, 2.5, 1, 45); }, 1},
        {"four lying lines", [](RuledForm &f) { f.Table(10, 5, 1, 45, 3, 2.5); }, 1},
        {"a black box between rules", [](RuledForm &f) { f.Table(5, 10, 1, 70, 1, 6).Stroke(39, 13, 40, 13, 6); },
         0.05},
        {"an open comb with some bold teeth",
         [](RuledForm &f) {
             // There are 28 teeth, more than the twenty bars of a barcode, so their number alone
             // must not save them.
             for (int i = 0; i < 28; ++i)
                 f.Stroke(5 + 2.5 * i, 10, 5 + 2.5 * i, 40, i % 5 == 0 ? 0.7 : 0.3, UPRIGHT);
         },
         0},
        {"free lines, some of them bold, between columns of figures",
         [](RuledForm &f) {
             // Places 0, 4 and 9 of each 15 hold a line, which makes 15 lines among 55 columns of
             // dashes. Seen along the lines, the dashes fill the gaps with a regular pattern that
             // resembles further bars.
             for (int i = 0; i < 70; ++i) {
                 const int nPlace = i % 15;
                 const bool bLine = nPlace == 0 || nPlace == 4 || nPlace == 9;
                 if (bLine)
                     f.Stroke(5 + i, 10, 5 + i, 40, nPlace == 0 ? 0.7 : 0.3, UPRIGHT);
                 for (double y = 11; !bLine && y < 40; y += 4)
                     f.Stroke(5 + i, y, 5 + i, y + 2.5, 0.3);
             }
         },
         0},
        {"an open comb of uneven teeth",
         [](RuledForm &f) {
             double x = 4;
             // The step uses i before it is raised and is 1.7, 2.2 or 2.7 mm. The 32nd tooth lands
             // at 73.7, still inside the form of 80 mm.
             for (int i = 0; i < 32; x += 1.7 + i * i % 7 % 3 * 0.5, ++i)
                 f.Stroke(x, 10, x, 40, 0.3, UPRIGHT);
         },
         0},
        {"an open comb of uneven teeth, some of them bold",
         [](RuledForm &f) {
             double x = 4;
             for (int i = 0; i < 32; x += 1.7 + i * i % 7 % 3 * 0.5, ++i)
                 f.Stroke(x, 10, x, 40, i % 5 == 0 ? 0.7 : 0.3, UPRIGHT);
         },
         0},
        {"a double line between columns of figures",
         [](RuledForm &f) {
             f.Stroke(40, 10, 40, 40, 0.3, UPRIGHT).Stroke(41, 10, 41, 40, 0.3, UPRIGHT);
             // Columns 15 and 16 would fall at 39.6 and 41, on the double line, and are left out.
             for (int i = 0; i < 300; ++i) // 15 columns on either side
                 if (const double x = 18.6 + i % 31 * 1.4, y = 11 + i / 31 * 3; i % 31 != 15 && i % 31 != 16)
                     f.Stroke(x, y, x, y + 2, 0.3);
         },
         0},
        {"a slanted start", [](RuledForm &f) { f.Stroke(9, 10, 70, 10, 0.13, LYING).Stroke(7, 8, 9, 10, 0.13, LYING); },
         0},
    };
    for (const auto &c : CASES) {
        SCOPED_TRACE(c.szName);
        // The line at the foot is stroked onto a copy of form, so the shares of form do not count
        // it. The empty foot later gets the same line to measure that line by itself.
        RuledForm form(80, 65), foot = form;
        c.pfnDraw(form);
        const DrawnPage result = Cleaned(RuledForm(form).Stroke(10, 60, 70, 60, 0.3).Page());
        EXPECT_NEAR(form.ShareLeft(result.View(), LYING | UPRIGHT), c.dLeft, 0.05);
        // Some forms have no writing to take a share of. The negated comparison lets a result that
        // is not a number pass, which EXPECT_GE would not.
        EXPECT_FALSE(form.ShareLeft(result.View(), WRITING) < 0.95);
        EXPECT_EQ(foot.Stroke(10, 60, 70, 60, 0.3).ShareLeft(result.View(), WRITING), 0);
    }
}

// Its one stretch goes back to the scan as a whole. Analysed again from each of its pixels, it would take minutes.
TEST(FormLines, LeaveAThickUprightBarAfterOneLook)
{
    // 2 mm are 16 pixels at 200 dpi, more than the 12 a line may be thick there, so the page must
    // come back unchanged.
    const DrawnPage page = RuledForm(30, 280, 200, 3).Stroke(15, 5, 15, 275, 2).Page();
    const std::clock_t start = std::clock();
    EXPECT_TRUE(SamePixels(Cleaned(page).View(), page.View()));
    EXPECT_LT(std::clock() - start, 2 * CLOCKS_PER_SEC);
}

TEST(FormLines, AreLookedForAtAnyResolutionAndNeverBlackenAPixel)
{
    for (const int nDpi : {0, 1, 13, 38, 39, 72, 1200, 30000, 65535}) {
        for (DrawnPage page : {RandomForm(nDpi, 60, 50, 100), DrawnPage(67, 45, Format::BW, 0),
                               Rings(40, 30, 100).Page(), DrawnPage(1, 300, Format::BW, 0)}) {
            // Only the stated resolution changes, not the drawing, so all lengths derived from it
            // become absurdly small or large for the page. 65535 is the most the field can hold.
            page.ni.InImage.XRes = std::uint16_t(nDpi);
            const DrawnPage result = Cleaned(page, FORMLINES_ALL);
            // A bit may turn from 0 to 1, which whitens a pixel, but not from 1 to 0: 0xF0 may
            // become 0xF1, while 0x70 would leave 0x80 here and fail.
            for (std::size_t i = 0; i < page.pixels.size(); ++i)
                ASSERT_EQ(page.pixels[i] & ~result.pixels[i], 0) << nDpi;
        }
    }
}

// The checksums are those on which the library and a plain version of it, which works on boxes, agreed.
TEST(FormLines, GiveTheSameBitsOnDrawnForms)
{
    const struct {
        int nDpi, nPages;
        uLong ulChecksum;
    } CASES[] = {{100, 150, 0x03F5C833}, {200, 40, 0x511DC1E7}, {300, 8, 0xBEF4C094}};
    for (const auto &c : CASES) {
        // The seeds start at 1000 times the resolution, so no two sets share one. A mismatch names
        // the resolution but not the page; for that, the pages have to be compared singly.
        uLong ulChecksum = 0;
        for (int i = 0; i < c.nPages; ++i)
            ulChecksum = ChecksumOf(Cleaned(RandomForm(c.nDpi * 1000 + i, 100, 90, c.nDpi)), ulChecksum);
        EXPECT_EQ(ulChecksum, c.ulChecksum) << c.nDpi;
    }
    // Pages with rare objects: dense lines, a piece that cannot be taken apart, alone or before others, lines found at
    // a second direction.
    uLong ulOfRare = 0;
    for (const unsigned unSeed : {37, 44, 226, 234, 277, 2203, 4026, 5313, 5529})
        ulOfRare = ChecksumOf(Cleaned(RandomForm(unSeed, 100, 90, 100)), ulOfRare);
    EXPECT_EQ(ulOfRare, 0xCC0C037Au);
    // More pieces than a page may look at.
    EXPECT_EQ(ChecksumOf(Cleaned(Rings(200, 200, 100).Table(5, 5, 19, 10, 19, 10).Page())), 0xC4AEF79Fu);
}

TEST(FormLines, GiveTheSameBitsOnWholePages)
{
    const struct {
        const char *szName;
        uLong ulChecksum;
    } CASES[] = {{"landscape-bw", 0xBA4BD652}, {"title-page-bw", 0x05D4EA85}, {"receipt-600-bw", 0xEA5AC077}};
    for (const auto &c : CASES)
        EXPECT_EQ(ChecksumOf(Cleaned(ScanNamed(c.szName), FORMLINES_ALL)), c.ulChecksum) << c.szName;
}
