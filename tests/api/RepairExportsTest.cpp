/*
 * Draws pages with known damage, sends them through the hole, book-shadow and colour-fringe
 * exports, and compares what comes back with the page before the damage or with a pinned checksum.
 * Holes can be handled in two steps, where detection fills a list that a later repair uses up, or
 * in one call of PunchHoleRemoval. The helpers take pages by value, so an export may write into
 * the record without disturbing the caller's page. One test changes the process-wide settings
 * folder and has to put it back before it ends.
 */
#include "base/Settings.h"
#include "repair/RepairPages.h"
#include "support/DebugLog.h"
#include "support/Scans.h"
#include "support/Team.h"

#include <gtest/gtest.h>
#include <zlib.h>

namespace
{
// Red and blue differ, so a fill that swaps the two channels does not compare equal to the blank
// sheet.
constexpr Colour PAPER = {235, 230, 215};

// Detects in its constructor and then serves as the list itself, so it can be handed straight to
// Repair. The blocks that detection allocates belong to this object until it is destroyed.
struct FoundHoles : PHRHoleList {
    explicit FoundHoles(DrawnPage page) : PHRHoleList{}
    {
        // Detection has a destination parameter like the other exports. It gets the address of a
        // null pointer here, and nothing is read from it afterwards.
        std::uint8_t *pUnused = nullptr;
        outcome.lResult = PunchHoleDetection(page.data(), &pUnused, &page.ni, nullptr, &outcome.lStatus, this);
    }
    // A copy would hold the same four block pointers and free them a second time.
    FoundHoles(const FoundHoles &) = delete;
    ~FoundHoles()
    {
        // This also runs after a repair has used the list, so whatever pointers a repair leaves in
        // it must be ones that FreeMemory accepts.
        for (void *pBlock : std::initializer_list<void *>{pSquareBox, pCircleBox, pEllipseBox, pDoubleBox})
            FreeMemory(pBlock);
    }
    // The order is square, circle, ellipse, double. The expected vectors in the tests rely on it,
    // so {7, 2, 2, 2} means seven squares and two of each other shape.
    std::vector<int> Counts() const { return {nSquareNum, nCircleNum, nEllipseNum, nDoubleNum}; }

    Outcome outcome;
};

// The page is a copy, which allows a padded temporary as the argument. Changes that the export
// makes to the record are lost with it.
Outcome Repair(DrawnPage page, std::uint8_t **pDes, PHRHoleList *pList)
{
    Outcome outcome;
    outcome.lResult = PunchHoleRepair(page.data(), pDes, &page.ni, nullptr, &outcome.lStatus, pList);
    return outcome;
}

// Runs one export that has a single source and gives its result as an independent page. The result
// is read with the record as the call left it but with the format of the source. If no block came
// back, a page of one pixel stands for it, so a later comparison fails instead of reading through
// null.
template <class Export> DrawnPage Through(Export pfnExport, DrawnPage page)
{
    Result result;
    // ASSERT_EQ cannot be used here, because it returns without a value and this function has one
    // to return.
    EXPECT_EQ(Call(pfnExport, page.data(), &result.pDes, &page.ni), SUCCESS);
    return result.pDes ? DrawnPage(result.View(page.ni, page.View().format)) : DrawnPage(1, 1);
}

// Covers the pixel bytes alone. Width, height and the record do not enter it, but padding bytes
// would, so pages are packed before they get here.
std::uint32_t Checksum(const DrawnPage &page)
{
    return std::uint32_t(crc32_z(0, page.data(), page.pixels.size()));
}

// Four inches square with a block of print in the middle: at 200 dpi that is 800 by 800 pixels
// with print from 200 to 600. The margin of one inch around it stays blank for the holes.
DrawnPage Sheet(Format format, int nBacking, int nDpi = 200)
{
    DrawnPage page(4 * nDpi, 4 * nDpi, format, PAPER, nDpi);
    page.Print(nDpi, nDpi, 2 * nDpi, 2 * nDpi).ni.InImage.BackgroundColor = std::uint8_t(nBacking);
    return page;
}

// Seven rectangles along the top, slots and double punches both ways, and two round holes. A white backing has shadows.
DrawnPage WithAllHoles(DrawnPage page, Colour backing)
{
    // Positions are written for 200 dpi and scaled with integer division: 50 becomes 75 at 300
    // dpi, and 37 at 150 dpi.
    const auto scaled = [&](int n) { return n * page.ni.InImage.XRes / 200; };
    const bool bShadows = backing.Level() > 200;
    // On a light backing the first pass draws each hole at full size in level 120 and the second
    // draws it again 2 pixels further in with the backing colour, which leaves a dark rim. A
    // rectangle of 56 by 28 thus gets a light inside of 52 by 24. On other backings both passes
    // draw the same thing.
    for (const int nRim : {0, bShadows ? 2 : 0}) {
        const Colour colour = bShadows && nRim == 0 ? Colour(120) : backing;
        const auto punch = [&](int x, int y, int dx = 0, int dy = 0) {
            Punch(page, scaled(x + nRim), scaled(y + nRim), scaled(48 - 2 * nRim), colour, scaled(dx), scaled(dy));
        };
        // x takes the values 40, 150, 260, 370, 480, 590 and 700, which gives the seven squares
        // that the tests expect.
        for (int x = 40; x < 760; x += 110)
            page.Fill(scaled(x + nRim), scaled(30 + nRim), scaled(56 - 2 * nRim), scaled(28 - 2 * nRim), colour);
        punch(50, 250), punch(50, 500);
        // The last two arguments stretch the hole by 30 in one direction. These are the two that
        // count as ellipses.
        punch(700, 200, 0, 30), punch(200, 700, 30, 0);
        // Each pair lies 35 apart with holes 48 wide, so the two overlap by 13 and count as one
        // double hole. The shift of 2 or 3 pixels sideways keeps them from being exactly in line.
        punch(700, 450), punch(702, 485), punch(450, 700), punch(485, 703);
    }
    return page;
}

TEST(PunchHoles, OfEveryShapeAreFoundAndFilled)
{
    const struct {
        Format format;
        int nBacking, nDpi;
    } CASES[] = {{Format::GRAY, 0, 200}, {Format::RGB, 30, 300}, {Format::RGB, 120, 200}, {Format::GRAY, 255, 200}};
    for (const auto &c : CASES) {
        SCOPED_TRACE(c.nBacking);
        const DrawnPage sheet = Sheet(c.format, c.nBacking, c.nDpi), page = WithAllHoles(sheet, c.nBacking);
        FoundHoles found(page);
        ASSERT_EQ(found.outcome, SUCCESS);
        EXPECT_EQ(found.Counts(), (std::vector{7, 2, 2, 2}));
        Result repaired;
        // The list was made from packed rows and is applied to rows with 5 bytes of padding, so
        // the positions in it must not depend on the row length. The result comes back packed.
        ASSERT_EQ(Repair(page.Padded(5), &repaired.pDes, &found), SUCCESS);
        // The paper is one flat colour, so a correct fill restores the blank sheet exactly and
        // needs no tolerance.
        EXPECT_TRUE(SamePixels(PackedView(repaired.pDes, page.Width(), page.Height(), c.format), sheet.View()));
        EXPECT_EQ(Repair(page, &repaired.pDes, &found), ENGINE_FAILED) << "the list is used up";
    }
}

TEST(PunchHoles, OfAScanGoAndNothingElseChanges)
{
    const DrawnPage whole = ScanNamed("punched-gray");
    EXPECT_EQ(FoundHoles(whole).Counts(), (std::vector{0, 0, 0, 0})) << "uncropped, the holes reach out of the band";
    // After the cut, column x of the scan is column x + 45 of the whole page. The comparison below
    // adds CUT back for that reason.
    constexpr int CUT = 45; // columns of backing at the left
    DrawnPage scan(whole.View().Region(CUT, 0, whole.Width() - CUT, whole.Height()), 200);
    // The page built from the region has a record of its own, so the backing level has to be
    // carried over by hand.
    scan.ni.InImage.BackgroundColor = whole.ni.InImage.BackgroundColor;
    EXPECT_EQ(FoundHoles(scan).Counts(), (std::vector{0, 2, 0, 0}));
    const DrawnPage filled = Through(PunchHoleRemoval, scan);
    const Bed bed = BedNamed("punched-gray");
    // Centres of the two holes, given as places on the sheet and converted to pixels of the uncut
    // scan.
    const PixelPoint upper = PlaceOnScan(bed, bed.papers[0], 12, 65), lower = PlaceOnScan(bed, bed.papers[0], 12, 145);
    int nDark = 0, nChanged = 0;
    // Within 31 pixels of either centre nothing may stay darker than 190. Everywhere else each
    // pixel must be what it was.
    for (int y = 0; y < scan.Height(); ++y)
        for (int x = 0; x < scan.Width(); ++x)
            if (std::min(std::hypot(x + CUT - upper.x, y - upper.y), std::hypot(x + CUT - lower.x, y - lower.y)) < 31)
                nDark += filled.At(x, y).Level() < 190;
            else
                nChanged += filled.At(x, y) != scan.At(x, y);
    EXPECT_EQ(nDark, 0);
    EXPECT_EQ(nChanged, 0);
    // The two counts tell where a result went wrong, while this pins the exact bytes of the fill.
    EXPECT_EQ(Checksum(filled), 0xB0D88ACEu);
}

TEST(PunchHoles, OfAScanAreFoundAfterDeskewCrop)
{
    DrawnPage whole = ScanNamed("punched-gray");
    whole.ni.OutImage.AutoCrop = AUTOCROP_CROP;
    whole.ni.OutImage.Rotate = ROTATE_DESKEW;
    DrawnPage cropped = Through(DeskewCrop, whole);
    // Through gives back a page made from a bare view, so resolution and backing level are copied
    // from the scan before detection reads the record.
    cropped.ni.InImage.XRes = whole.ni.InImage.XRes;
    cropped.ni.InImage.BackgroundColor = whole.ni.InImage.BackgroundColor;
    EXPECT_EQ(FoundHoles(cropped).Counts(), (std::vector{0, 2, 0, 0}));
}

TEST(PunchHoles, OfNoShapeGoAtTheSensitiveLevelsOnly)
{
    const DrawnPage sheet = Sheet(Format::GRAY, 30);
    // The two rectangles share their top left corner and form an L, which fits none of the four
    // shapes. Level 9 still removes it and level 10 leaves it alone.
    DrawnPage page = DrawnPage(sheet).Fill(50, 300, 20, 40, 30).Fill(50, 300, 45, 15, 30);
    page.ni.OutImage.HoleSensitiveLevel = 9;
    EXPECT_TRUE(Through(PunchHoleRemoval, page).pixels == sheet.pixels);
    page.ni.OutImage.HoleSensitiveLevel = 10;
    EXPECT_TRUE(Through(PunchHoleRemoval, page).pixels == page.pixels);
}

TEST(PunchHoles, ShowTheBackingOfTheCallOrElseThatOfTheSettings)
{
    const TestFolder folder;
    // Red is 300 and blue is missing on purpose. The holes below are drawn in {44, 70, 255}, so
    // 300 has to arrive as 300 - 256 = 44 and an absent channel as 255.
    WriteFile(folder.File("Quillmarch.ini"), "[Blue]\nPHRBackgroundColorR=300\nPHRBackgroundColorG=70\n");
    ReadIniFile("", nullptr, nullptr, nullptr, nullptr, 0); // forgets the folder of an earlier test
    SetQuillmarchINIPath(folder.Path().c_str());
    // Without this, values cached from an earlier test could be used in place of the file just
    // written.
    ResetIniCache();
    DrawnPage page = Sheet(Format::RGB, 30);
    Punch(page, 50, 250, 48, {44, 70, 255});
    Punch(page, 50, 500, 48, {44, 70, 255});
    // The model name picks the section of the settings file.
    std::strcpy(page.ni.Model, "Blue");
    // Level 30 comes a second time to show that the call with 255 leaves nothing behind. The check
    // inside is an EXPECT, so a failure still reaches the lines that restore the settings.
    for (const int nLevel : {30, 255, 30}) {
        page.ni.InImage.BackgroundColor = std::uint8_t(nLevel);
        EXPECT_EQ(FoundHoles(page).nCircleNum, nLevel == 255 ? 2 : 0) << "on a dark backing they are printed dots";
    }
    SetQuillmarchINIPath(nullptr);
    ResetIniCache();
}

TEST(PunchHoles, ListsThatCannotBeUsedStayTheCallers)
{
    const DrawnPage page(60, 60);
    FoundHoles found(page);
    Result result;
    // One below and one above the range that a count may have. The other counts stay valid, so a
    // single bad one must be enough for a refusal.
    for (const int nCount : {-1, PHR_MAX_HOLES + 1}) {
        found.nDoubleNum = nCount;
        EXPECT_EQ(Repair(page, &result.pDes, &found), ENGINE_FAILED);
        // After a refusal the caller still owns the blocks of the list, and no result has been
        // allocated.
        EXPECT_TRUE(found.pCircleBox && !result.pDes);
    }
    EXPECT_EQ(Repair(page, &result.pDes, nullptr), NO_RECORD);
}

TEST(PunchHoles, TooManyForTheListsAreAFailure)
{
    DrawnPage page(6000, 140, Format::GRAY, PAPER, 200); // a third stays blank, so that no rows are tried
    // Makes 1760 marks of 7 by 7 in 220 columns of 8. The last column starts at 10 + 219 * 18 =
    // 3952, so the page is blank from 3959 on.
    for (int i = 0; i < 8 * 220; ++i)
        page.Fill(10 + i / 8 * 18, 6 + i % 8 * 16, 7, 7, 0);
    page.ni.OutImage.HoleSensitiveLevel = 1;
    Result result;
    EXPECT_EQ(Call(PunchHoleRemoval, page.data(), &result.pDes, &page.ni), (Outcome{ERR_LOWMEMORY, SS_MODULEFAILED}));
    EXPECT_EQ(result.pDes, nullptr);
}

TEST(BookScanCorrection, LiftsTheShadowAndKeepsThePrint)
{
    for (const bool bVertical : {true, false}) {
        // One stroke runs down and one across from the same corner, so the print crosses the
        // shadow in both directions of the binding.
        const DrawnPage flat =
            DrawnPage(800, 800, Format::RGB, PAPER, 200).Fill(420, 420, 4, 60, 30).Fill(420, 420, 60, 4, 30);
        const DrawnPage lifted = Through(BookScanCorrection, WithBindingShadow(flat, bVertical));
        // These points have 200 as their other coordinate, clear of the strokes that begin at 420,
        // so they show bare paper.
        for (const int n : {100, 340, 380, 430})
            EXPECT_NEAR(lifted.At(bVertical ? n : 200, bVertical ? 200 : n).Level(), PAPER.Level(), 8) << n;
        EXPECT_NEAR(lifted.At(421, 421).Level(), 30, 8);
    }
    const DrawnPage black(100, 100, Format::GRAY, 0);
    EXPECT_TRUE(Through(BookScanCorrection, black).pixels == black.pixels) << "no binding";
}

TEST(ColorRegistration, TakesFringesAndLeavesColouredAreasAndThePadding)
{
    // The dark bar covers columns 10 to 14, and the red square starts at 40, well away from it.
    const DrawnPage sheet =
        DrawnPage(80, 60, Format::RGB, 240).Fill(10, 10, 5, 20, 20).Fill(40, 30, 20, 20, {200, 40, 40});
    DrawnPage page = OutOfRegister(sheet).Padded(7);
    // Seven more bytes at the end, so the padding compared behind the last row is sure to lie
    // inside the buffer.
    page.pixels.resize(page.pixels.size() + 7, 99);
    Result result;
    ASSERT_EQ(Call(ColorRegistration, page.data(), &result.pDes, &page.ni), SUCCESS);
    DrawnPage registered = page;
    // This export keeps the row length of its source, so the result is copied with its padding and
    // read through the same record.
    std::copy_n(result.pDes, page.pixels.size(), registered.data());
    // Columns at the edges of the bar, where the shifted channels disagree. Afterwards all three
    // channels must equal the green one, which therefore serves as the reference.
    for (const int x : {9, 10, 15}) {
        EXPECT_NE(page.At(x, 20).byRed, page.At(x, 20).byBlue);
        EXPECT_EQ(registered.At(x, 20), Colour(registered.At(x, 20).byGreen)) << x;
    }
    EXPECT_EQ(registered.At(50, 40), Colour(200, 40, 40));
    // 80 pixels of 3 bytes make 240, so the 7 bytes compared are the padding of the row.
    for (int y = 0; y < 60; ++y)
        EXPECT_EQ(std::memcmp(registered.View().Row(y) + 240, page.View().Row(y) + 240, 7), 0);
}

TEST(RepairExports, RefuseRecordsThatDoNotDescribeTheirPage)
{
    constexpr Outcome REFUSED = {ERR_BADVALUE, SS_MODULEFAILED}, COLOR_ONLY = {ERR_BADVALUE, SS_COLORONLY};
    // One record is tried on all exports, and each group has its own expected answer. 49 dpi, for
    // example, is refused for holes but accepted by the other two.
    const struct {
        std::uint8_t byMode, byBits;
        std::uint16_t unDpi;
        std::uint32_t unBytesPerLine;
        Outcome holes, book, fringes;
    } CASES[] = {{BWIMAGE, 1, 200, 5, BAD_SCAN_MODE, BAD_SCAN_MODE, COLOR_ONLY},
                 {COLORIMAGE, 8, 200, 40, BAD_BITS, BAD_BITS, BAD_BITS},
                 {COLORIMAGE_RGBX, 24, 200, 120, BAD_BITS, REFUSED, BAD_BITS},
                 {COLORIMAGE_RGBX, 32, 200, 160, BAD_BITS, BAD_BITS, SUCCESS},
                 {3, 8, 200, 40, REFUSED, REFUSED, COLOR_ONLY},
                 {COLORIMAGE, 24, 49, 120, REFUSED, SUCCESS, SUCCESS},
                 {COLORIMAGE, 24, 0, 119, REFUSED, SUCCESS, BAD_DATA}};
    for (const auto &c : CASES) {
        SCOPED_TRACE(&c - CASES);
        // Drawn with 4 bytes per pixel, so the buffer holds 160 bytes for each row, the longest
        // row that a case claims. 119 is one byte short of 40 pixels of 3 bytes.
        DrawnPage page(40, 40, Format::RGBX, PAPER, c.unDpi);
        NIINIMAGE &in = page.ni.InImage;
        in.ScanMode = c.byMode, in.BitsPerPixel = c.byBits, in.BytesPerLine = c.unBytesPerLine;
        Result result;
        EXPECT_EQ(FoundHoles(page).outcome, c.holes);
        EXPECT_EQ(Call(PunchHoleRemoval, page.data(), &result.pDes, &page.ni), c.holes);
        EXPECT_EQ(Call(BookScanCorrection, page.data(), &result.pDes, &page.ni), c.book);
        EXPECT_EQ(Call(ColorRegistration, page.data(), &result.pDes, &page.ni), c.fringes);
    }
}

TEST(RepairExports, WriteTheirStepsIntoTheLog)
{
    // The log has to exist before the export runs, or its lines would not be caught. The texts are
    // matched letter for letter, spelling included.
    const DebugLog log(LOG_ENGINE);
    Through(PunchHoleRemoval, WithAllHoles(Sheet(Format::GRAY, 0), 0));
    for (const char *szText : {"] Punch Hole Removel start.\n", "] SensitiveLevel = 80\n", "] Detected 7 SquareHole.\n",
                               "] Punch Hole Removal End.\n"})
        EXPECT_NE(log.Text().find(szText), std::string::npos) << szText;
}

// Others compare our pages with theirs byte for byte.
TEST(RepairExports, GiveThePinnedBytesPaddedInPlaceAndOnAnyTeam)
{
    // The noise makes the pinned bytes depend on how the fill treats uneven paper, which the flat
    // sheets above cannot show.
    const auto punched = [](Format format, int nBacking, int nLevel) {
        DrawnPage page = WithAllHoles(Sheet(format, nBacking, 150), nBacking).AddNoise(6);
        page.ni.OutImage.HoleSensitiveLevel = std::uint8_t(nLevel);
        return page;
    };
    const struct {
        decltype(&PunchHoleRemoval) pfnExport;
        DrawnPage page;
        std::uint32_t unChecksum;
    } CASES[] = {
        {PunchHoleRemoval, punched(Format::GRAY, 20, 0), 0x7EF73BF0},
        {PunchHoleRemoval, punched(Format::RGB, 120, 5), 0xFAE3E03E},
        {PunchHoleRemoval, punched(Format::RGB, 255, 11), 0x8AFCB870},
        {BookScanCorrection, WithBindingShadow(Sheet(Format::RGB, 0, 150), true, 0.02).AddNoise(4), 0x880C4E7F},
        {BookScanCorrection, WithBindingShadow(Sheet(Format::GRAY, 0, 100), false, -0.03).AddNoise(4), 0x347D675E},
        {ColorRegistration, OutOfRegister(Sheet(Format::RGB, 0, 150)).AddNoise(9), 0xBE8DE95C},
    };
    for (const auto &c : CASES) {
        SCOPED_TRACE(&c - CASES);
        // The first run has a team of one and the second a team of three. Both must give the same
        // checksum, so the split of the work may not show in the bytes.
        const OnTeam alone(1);
        EXPECT_EQ(Checksum(Through(c.pfnExport, c.page)), c.unChecksum);
        const OnTeam team(3);
        DrawnPage padded = c.page.Padded(3);
        padded.pixels.resize(padded.pixels.size() + 3);
        // Source and destination are the same buffer, so each export must cope with overwriting
        // the rows it reads.
        std::uint8_t *pDes = padded.data();
        ASSERT_EQ(Call(c.pfnExport, pDes, &pDes, &padded.ni), SUCCESS);
        const ConstPage packed = PackedView(pDes, padded.Width(), padded.Height(), padded.View().format);
        // ColorRegistration leaves the rows padded while the others pack them, so the result is
        // viewed accordingly. Copying the view into a page drops the padding before the checksum.
        EXPECT_EQ(Checksum(DrawnPage(c.pfnExport == ColorRegistration ? padded.View() : packed)), c.unChecksum);
    }
}
} // namespace
