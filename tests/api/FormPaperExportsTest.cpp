/*
 * Feeds drawn fan-fold scans strip by strip to the ContFormPaper exports and checks where the
 * stream is cut into pages. FormDriver makes the calls and gathers the finished pages, and a last
 * call without a source ends the stream. The rows still waiting are held by the library and not by
 * the driver, so a second driver meets the stream of the first. The fixture therefore starts the
 * library and points it to a settings file of its own for each test. Pages are compared with rows
 * of the scan, with known checksums, or with a second stream.
 */
#include "api/FormPaperExports.h"

#include "base/Settings.h"
#include "carrier/formpaper/DrawnForms.h"
#include "support/DebugLog.h"
#include "support/Jpegs.h"
#include "support/ShortBuffer.h"
#include "support/Team.h"

#include <gtest/gtest.h>
#include <zlib.h>

namespace
{
constexpr Outcome GOES_ON = {0, SS_NOPAGEFINISHED};

class FormPaper : public testing::Test
{
  protected:
    // The members are ready before this body runs, so the folder exists and the library is started
    // when the empty settings are written.
    FormPaper() { UseSettings(""); }
    ~FormPaper() override
    {
        // This body runs before the members are destroyed, so the path is withdrawn while its
        // folder still exists.
        SetQuillmarchINIPath(nullptr);
        ResetIniCache();
        TheFormPaperSettings().reset();
    }
    void UseSettings(const std::string &lines)
    {
        WriteFile(m_folder.File("Quillmarch.ini"), "[Quillmarch]\n" + lines);
        ReadIniFile("", nullptr, nullptr, nullptr, nullptr, 0); // forgets the folder of an earlier test
        SetQuillmarchINIPath(m_folder.Path().c_str());
        // Both the cached file and the settings made from it are dropped, so that a second call
        // within one test takes effect.
        ResetIniCache();
        TheFormPaperSettings().reset();
    }

  private:
    // Declared before m_library and therefore destroyed after it, so the folder outlasts the
    // library.
    const TestFolder m_folder;
    const StartedLibrary m_library;
};

std::uint32_t ChecksumOf(const std::vector<DrawnPage> &pages)
{
    uLong unSum = 0;
    // A CRC carried from page to page equals that of all bytes joined together. Adding the height
    // makes the places of the cuts count as well.
    for (const DrawnPage &page : pages)
        unSum = crc32(unSum + page.Height(), page.data(), uInt(page.pixels.size()));
    return std::uint32_t(unSum);
}

// One after the other, the pages are these rows of the scan.
void ExpectRows(const std::vector<DrawnPage> &pages, const DrawnPage &scan, int yFrom, int yTo)
{
    for (const DrawnPage &page : pages) {
        // Stops before the comparison would reach for rows below the end of the scan.
        ASSERT_LE(yFrom + page.Height(), scan.Height());
        EXPECT_TRUE(SamePixels(page.View(), scan.View().Region(0, yFrom, scan.Width(), page.Height())));
        yFrom += page.Height();
    }
    // Catches rows missing at the end, and also an empty list of pages, for which the loop checks
    // nothing.
    EXPECT_EQ(yFrom, yTo);
}

DrawnPage OnlyBacking(int nRows)
{
    // There is no paper, hole or perforation in these rows, so cuts can follow from nothing but
    // the length. At 50 dots per inch, 1150 rows are 23 inches.
    return DrawnPage(120, nRows, Format::GRAY, 20, 50).AddNoise(3);
}

struct Case {
    const char *szName;
    // The expected ChecksumOf all pages of the case; it changes with a single pixel or a cut moved
    // by one row.
    std::uint32_t unChecksum;
    FanFold paper;
    int nCutMode, nHoles, nStripRows;
};

constexpr Case CASES[] = {
    {"between holes", 0x8B115E6D, {}, 0, 8, 64},
    {"at the perforation", 0x3BC45BA6, {.format = Format::RGB, .bHoles = false}, FORMPAPER_CUT_AT_PERFORATION, 0, 37},
    {"at a gap", 0x030CADB0, {.nDpi = 150, .bHoles = false, .bPerforated = false}, FORMPAPER_CUT_AT_GAP, 0, 200},
    {"holes and perforation on a light backing",
     0x2BEE5F96,
     {.nPages = 3, .nDpi = 200, .format = Format::XRGB, .backing = 150},
     FORMPAPER_CUT_AT_PERFORATION,
     8,
     128},
    {"all in one strip", 0x0665329A, {.nPages = 3, .nDpi = 400}, FORMPAPER_CUT_AT_GAP, 8, 10000},
};
} // namespace

// Callers compare our pages with others byte for byte.
TEST_F(FormPaper, CutsAStreamIntoItsPagesOnAnyTeamAndFromAnyMemory)
{
    for (const Case &c : CASES) {
        SCOPED_TRACE(c.szName);
        DrawnPage scan = c.paper.Draw();
        scan.ni.OutImage.AutoCrop = AUTOCROP_CROP;
        scan.ni.OutImage.ContFormPaper = std::uint8_t(c.nCutMode);
        for (const int nThreads : {1, 3}) {
            const OnTeam team(nThreads);
            FormDriver driver{.lHolesNum = c.nHoles};
            // The run on three threads also gets its scan as a region of other memory. Both runs
            // must reach the same checksum, so neither the team nor the place of the rows may show
            // in the pages.
            ASSERT_EQ(driver.Stream(nThreads == 1 ? scan : scan.AsRegion(7, 3), c.nStripRows), SUCCESS);
            ASSERT_EQ(std::ssize(driver.pages), c.paper.nPages);
            for (const DrawnPage &page : driver.pages) {
                EXPECT_NEAR(page.Width(), c.paper.Dots(4), c.paper.Dots(0.04));
                EXPECT_NEAR(page.Height(), c.paper.Dots(4), c.paper.Dots(0.08));
            }
            EXPECT_EQ(ChecksumOf(driver.pages), c.unChecksum);
        }
    }
}

TEST_F(FormPaper, PutsNoPageOutOfStepWhenAFoldDoesNotShow)
{
    constexpr FanFold HOLES, PERFORATED = {.bHoles = false}, PLAIN = {.bHoles = false, .bPerforated = false};
    // With these numbers the folds lie at rows 440, 840 and 1240, and the paper covers columns 30
    // to 429.
    constexpr int LEFT = 30, TOP = 40, SIZE = 400, WHITE = 235; // of a page, in pixels
    // The strip height matters in the last case: 760 rows bring the top edge at row 40 and the
    // hidden fold at row 440 in together, while the fold at row 840 is still to come.
    const struct {
        const char *szName;
        FanFold paper;
        int nCutMode, nHoles, nStripRows;
        void (*pfnHide)(DrawnPage &);
    } CASES[] = {
        {"rules across one fold", PLAIN, FORMPAPER_CUT_AT_GAP, 0, 64,
         [](DrawnPage &scan) {
             // Five rules from row 380 to row 499 cross the fold at row 440, so that no empty gap
             // is left there.
             for (int x = 150; x < 350; x += 40)
                 scan.Fill(x, TOP + SIZE - 60, 2, 120, 60);
         }},
        {"rules across all folds", PLAIN, FORMPAPER_CUT_AT_GAP, 0, 64,
         [](DrawnPage &scan) {
             // The rules run through all 1600 rows of paper, so no fold shows a gap and the cuts
             // must come from the length of a page.
             for (int x = 150; x < 350; x += 40)
                 scan.Fill(x, TOP, 2, 4 * SIZE, 60);
         }},
        {"a worn perforation", PERFORATED, FORMPAPER_CUT_AT_PERFORATION, 0, 64,
         [](DrawnPage &scan) { scan.Fill(LEFT, TOP + SIZE, SIZE, 2, WHITE); }},
        {"a worn perforation near a line of print", PERFORATED, FORMPAPER_CUT_AT_PERFORATION, 0, 64,
         [](DrawnPage &scan) {
             scan.Fill(LEFT, TOP + SIZE, SIZE, 2, WHITE);
             // Puts strokes 17 rows below the top of each page, at rows 57, 457, 857 and 1257.
             // Those at 457 are the nearest dark rows below the worn fold at 440 and must not be
             // taken for it.
             for (int y = TOP + 17; y < TOP + 4 * SIZE; y += SIZE)
                 for (int x = LEFT + 40; x < LEFT + SIZE - 40; x += 5)
                     scan.Fill(x, y, 2, 10, 60);
         }},
        {"a hole covered at either side", HOLES, 0, 8, 64,
         [](DrawnPage &scan) {
             // Covers columns 40 to 69 and 390 to 419 on rows 490 to 539, below the first fold.
             for (const int x : {LEFT + 10, LEFT + SIZE - 40})
                 scan.Fill(x, TOP + SIZE + 50, 30, 50, WHITE);
         }},
        {"no print behind a worn perforation, in the strip with the top edge", PERFORATED, FORMPAPER_CUT_AT_PERFORATION,
         0, 760, [](DrawnPage &scan) { scan.Fill(LEFT, TOP + SIZE, SIZE, SIZE - 10, WHITE); }},
    };
    for (const auto &c : CASES) {
        SCOPED_TRACE(c.szName);
        DrawnPage scan = c.paper.Draw();
        c.pfnHide(scan);
        scan.ni.OutImage.ContFormPaper = std::uint8_t(c.nCutMode);
        FormDriver driver{.lHolesNum = c.nHoles};
        EXPECT_EQ(driver.Stream(scan, c.nStripRows), SUCCESS);
        EXPECT_EQ(driver.pages.size(), 4u);
        for (const DrawnPage &page : driver.pages)
            EXPECT_NEAR(page.Height(), SIZE, 4);
    }
}

TEST_F(FormPaper, CutsASideOnlyWhereThePaperEnds)
{
    constexpr struct {
        const char *szName;
        FanFold paper;
        // The paper is 400 columns wide. Where the backing looks like the paper no edge can be
        // found, and the full 30 + 400 + 30 = 460 columns stay.
        int nWidth;
    } CASES[] = {
        {"backing at both sides", {.bHoles = false}, 400},
        {"paper that fills its scan", {.dMargin = 0, .bHoles = false}, 400},
        {"on a backing like the paper", {.backing = 230, .bHoles = false}, 460},
    };
    for (const auto &c : CASES) {
        SCOPED_TRACE(c.szName);
        DrawnPage scan = c.paper.Draw();
        scan.ni.OutImage.AutoCrop = AUTOCROP_CROP;
        scan.ni.OutImage.ContFormPaper = FORMPAPER_CUT_AT_PERFORATION;
        FormDriver driver{.lHolesNum = 0};
        EXPECT_EQ(driver.Stream(scan, 64), SUCCESS);
        EXPECT_EQ(driver.pages.size(), 4u);
        for (const DrawnPage &page : driver.pages)
            EXPECT_NEAR(page.Width(), c.nWidth, 4);
    }
}

TEST_F(FormPaper, RepeatsTheOverlapsAndLosesNoRow)
{
    const DrawnPage scan = FanFold().Draw();
    FormDriver plain, overlapped{.fOverlappedT = 0.2f, .fOverlappedB = 3};
    ASSERT_EQ(plain.Stream(scan, 50), SUCCESS);
    // Without overlaps the pages join without a gap. The rows above the paper, 0 to 39, belong to
    // none of them.
    ExpectRows(plain.pages, scan, 40, 1638);
    ASSERT_EQ(overlapped.Stream(scan, 50), SUCCESS);
    ASSERT_EQ(overlapped.pages.size(), plain.pages.size());
    // At 100 dots per inch 0.2 adds 20 rows above. The 3 asked for below gives 100 rows, so an
    // overlap ends at one inch, and for the last page at the end of the scan. The loop adds the
    // height of page i before it moves on to the next.
    for (int i = 0, y = 40; i < std::ssize(plain.pages); y += plain.pages[i++].Height())
        ExpectRows({overlapped.pages[i]}, scan, y - 20, std::min(y + plain.pages[i].Height() + 100, scan.Height()));
}

TEST_F(FormPaper, KeepsTheTwoSidesApartAndResetsEach)
{
    DrawnPage front = FanFold{.nPages = 1}.Draw(), rear = FanFold{.nPages = 1, .dWidth = 3}.Draw();
    front.ni.InImage.ScanType = rear.ni.InImage.ScanType = DUPLEX;
    // The odd number stands for a front and the even one for a rear. The rear is also an inch
    // narrower, so the widths below tell which stream a page came from.
    front.ni.InImage.CurPages = 5;
    rear.ni.InImage.CurPages = 4;
    // Feeds two strips of either side in turn, runs the reset, and then ends both streams. The
    // widths it returns are those of the sides that still had rows to give.
    const auto widthsLeftAfter = [&](auto reset) {
        FormDriver driver;
        for (const int y : {0, 100})
            for (const DrawnPage *pSide : {&front, &rear})
                EXPECT_EQ(driver.Strip(*pSide, y, 100), GOES_ON);
        EXPECT_EQ(driver.result.pDes, nullptr);
        reset();
        std::vector<int> widths;
        for (const DrawnPage *pSide : {&front, &rear})
            if (driver.Call(nullptr, pSide->ni, true) == NOTHING_FOUND) {
                // All 200 rows must come back from their own side, although the strips of both
                // were mixed.
                ExpectRows({driver.pages.back()}, *pSide, 0, 200);
                widths.push_back(pSide->Width());
            }
        return widths;
    };
    const auto resetBy = [](NIDATA *pNi) {
        return [=] { EXPECT_EQ(ContFormPaper(nullptr, nullptr, pNi, nullptr, nullptr, 0, 0, 0, 0, 0), 0); };
    };
    // The widths are 30 + 400 + 30 and 30 + 300 + 30. A reset with the record of the rear forgets
    // that side alone, while one without a record, or a restart of the library, forgets both.
    EXPECT_EQ(widthsLeftAfter([] {}), (std::vector{460, 360}));
    EXPECT_EQ(widthsLeftAfter(resetBy(&rear.ni)), std::vector{460});
    EXPECT_EQ(widthsLeftAfter(resetBy(nullptr)), std::vector<int>());
    EXPECT_EQ(widthsLeftAfter([] { TerminateLib(), InitializeLib(nullptr); }), std::vector<int>());
}

TEST_F(FormPaper, GrowsABlockForAnOverlongPageAndSplitsItForOtherMemory)
{
    const DrawnPage scan = OnlyBacking(1300);
    FormDriver own;
    ASSERT_EQ(own.Stream(scan, 50), SUCCESS);
    EXPECT_EQ(own.pages.at(0).Height(), 23 * 50);
    ExpectRows(own.pages, scan, 0, 1300);

    for (const int nRows : {1300, 1140}) { // the second ends before the first page is out
        // The caller's block holds 1132 rows of 120 bytes and cannot grow, so the first page must
        // end there. In the library's own memory it reached 1150 rows.
        std::vector<std::uint8_t> memory(120 * (22 * 50 + 32));
        FormDriver foreign;
        foreign.result.pDes = memory.data();
        for (int y = 0; y < nRows; y += 10)
            ASSERT_EQ(foreign.Strip(scan, y, 10), GOES_ON);
        NIDATA narrow = scan.ni;
        // The ending call has no source, so a wrong width in its record must not change the pages.
        narrow.InImage.Pixel = 1;
        // A page may come out while another still waits, so the end is asked for until it no
        // longer goes on. The check within stops a loop that would not end.
        while (foreign.Call(nullptr, narrow, true) == GOES_ON)
            ASSERT_LT(foreign.pages.size(), 3u);
        // The address belongs to the vector, so it must be gone before the driver's result is
        // destroyed.
        foreign.result.pDes = nullptr;
        EXPECT_EQ(foreign.pages.at(0).Height(), 22 * 50 + 32);
        ExpectRows(foreign.pages, scan, 0, nRows);
    }
}

TEST_F(FormPaper, EndsWellWhenTheLastPageHasTakenEveryRow)
{
    // Exactly the 1150 rows after which a page is cut, so the ending call finds nothing left and
    // answers SUCCESS instead of NOTHING_FOUND.
    const DrawnPage scan = OnlyBacking(23 * 50);
    FormDriver driver;
    EXPECT_EQ(driver.Strip(scan, 0, scan.Height()), GOES_ON);
    EXPECT_EQ(driver.Call(nullptr, scan.ni, true), SUCCESS);
    ExpectRows(driver.pages, scan, 0, scan.Height());
}

TEST_F(FormPaper, KeepsTheWidthOfItsFirstStripAndGivesColourInTheLayoutAskedFor)
{
    const Colour red = {200, 30, 10};
    FormDriver driver;
    // Three strips of 10 rows with different widths and resolutions. The page keeps the 120
    // columns of the first: the second loses its columns from 120 on, and the third fills 60 and
    // leaves the rest 0.
    for (const auto &[nWidth, nDpi] : {std::pair{120, 100}, {300, 600}, {60, 50}})
        ASSERT_EQ(driver.Strip(DrawnPage(nWidth, 10, Format::RGB, red, nDpi), 0, 10), GOES_ON);
    NIDATA ni = DrawnPage(1, 1, Format::RGB).ni;
    ni.OutImage.OutMode = COLORIMAGE_XRGB;
    ASSERT_EQ(driver.Call(nullptr, ni, true), NOTHING_FOUND);
    const DrawnPage &page = driver.pages.at(0);
    ASSERT_EQ(std::pair(page.Width(), page.Height()), std::pair(120, 30));
    EXPECT_EQ(page.At(119, 19), red);
    EXPECT_EQ(page.At(59, 20), red);
    EXPECT_EQ(page.At(60, 20), Colour(0));
    // In the XRGB layout the red byte comes first.
    EXPECT_EQ(page.pixels[0], red.byRed);
}

TEST_F(FormPaper, RefusesBadRequestsAndEndsTheStreamOnlyOnceAtWork)
{
    using Spoil = void (*)(NIINIMAGE &, FormDriver &);
    constexpr struct {
        Spoil pfnSpoil;
        Outcome outcome;
        // Tells whether rows already taken in survive the bad request. Requests turned down by the
        // first checks leave the stream open, while the last three end it.
        bool bStreamLasts;
    } BAD[] = {
        {[](NIINIMAGE &in, FormDriver &) { in.BitsPerPixel = 1; }, UNSUPPORTED_FUNCTION, true},
        {[](NIINIMAGE &in, FormDriver &) { in.BytesPerLine = 119; }, BAD_DATA, true},
        {[](NIINIMAGE &in, FormDriver &) { in.ScanMode |= JPEGACCESS; }, BAD_DATA, true},
        {[](NIINIMAGE &, FormDriver &driver) { driver.fPaperLength = 20.01f; }, BAD_DATA, true},
        {[](NIINIMAGE &, FormDriver &driver) { driver.fPaperLength = NAN; }, BAD_DATA, true},
        {[](NIINIMAGE &, FormDriver &driver) { driver.fPaperLength = 2.4f; }, BAD_DATA, true},
        {[](NIINIMAGE &, FormDriver &driver) { driver.fPaperLength = 2.4f, driver.lHolesNum = 50; }, GOES_ON, true},
        {[](NIINIMAGE &in, FormDriver &) { in.YRes = 49; }, UNSUPPORTED_FUNCTION, false},
        {[](NIINIMAGE &in, FormDriver &) { in.BitsPerPixel = 24, in.Pixel = 40; }, BAD_DATA, false},
        {[](NIINIMAGE &in, FormDriver &) { in.Line = 100; }, FAULTED, false},
    };
    const DrawnPage strip = OnlyBacking(20);
    const ShortBuffer memory;
    for (const auto &c : BAD) {
        SCOPED_TRACE(&c - BAD);
        // The first driver opens the stream and the second sends the bad request into it, so that
        // the state of the first stays as it was for the ending call.
        FormDriver driver, spoilt;
        ASSERT_EQ(driver.Strip(strip, 0, 20), GOES_ON);
        NIDATA ni = strip.ni;
        c.pfnSpoil(ni.InImage, spoilt);
        EXPECT_EQ(spoilt.Call(memory.get(), ni, false), c.outcome);
        // Ending a stream that still has rows gives NOTHING_FOUND here, and ending one that is
        // gone gives SUCCESS.
        EXPECT_EQ(driver.Call(nullptr, strip.ni, true), c.bStreamLasts ? NOTHING_FOUND : SUCCESS);
    }
    EXPECT_EQ(FormDriver().Strip(DrawnPage(99, 20, Format::GRAY, 20, 100), 0, 20), BAD_DATA);
    EXPECT_EQ(FormDriver().Strip(strip, 0, 1, true), BAD_DATA);
    DrawnPage asJpeg = strip;
    asJpeg.ni.OutImage.Gray.Compression = 2;
    EXPECT_EQ(FormDriver().Stream(asJpeg, 20), NO_RECORD);
}

TEST_F(FormPaper, TakesCutModeAndBackingFromTheSettings)
{
    DrawnPage scan = FanFold{.bHoles = false}.Draw();
    const auto pagesWith = [&](const char *szSettings) {
        // Writes a new file and drops what was cached, so each set of settings starts afresh
        // within the one test.
        UseSettings(szSettings);
        FormDriver driver{.lHolesNum = 0};
        EXPECT_EQ(driver.Stream(scan, 50), SUCCESS);
        return driver.pages;
    };
    EXPECT_EQ(pagesWith("CFPCutMode=2\n").size(), 4u);
    EXPECT_EQ(pagesWith("CFPCutMode=5\n").size(), 3u); // as much as has come in

    scan = FanFold{.dLead = 0, .bHoles = false}.Draw(); // no backing to measure
    scan.ni.OutImage.AutoCrop = AUTOCROP_CROP;
    scan.ni.InImage.BackgroundColor = 235;
    // Even rows get 0 and odd rows 200 in columns 100 to 199, a pattern at the very top where
    // backing would otherwise be seen.
    for (int y = 0; y < 60; ++y)
        scan.Fill(100, y, 100, 1, y % 2 * 200);
    // The scan is a front, so a setting for the rear must not touch it. That makes this width the
    // measure for the next line.
    const int nOnBacking = pagesWith("CFPBackgroundLumRear=20\n").at(0).Width();
    EXPECT_LT(pagesWith("CFPBackgroundLumFront=20\nCFPBackgroundLumDiffFront=0\n").at(0).Width(), nOnBacking);
}

TEST_F(FormPaper, DumpsItsPagesAndLogsHowTheyEnded)
{
    DrawnPage scan = FanFold{.nPages = 2}.Draw();
    scan.ni.InImage.ScanType = SIMPLEXREAR;
    // Has to exist before the stream begins, and until the checks are done, since the dumps and
    // the text are read through it.
    const DebugLog log(DEBUG_IMAGES | 5);
    ASSERT_EQ(FormDriver().Stream(scan, 400), SUCCESS);
    EXPECT_TRUE(std::filesystem::exists(log.Folder() + "/QMCFP_2002_pDes.tif"));
    EXPECT_NE(log.Text().find("QMCFPContFormPaper [Page Ended] Page: Output the total length by using ((nHolePosBeg"),
              std::string::npos);
}

TEST_F(FormPaper, JpegStripsAndPagesAreThoseOfTheRawStream)
{
    for (const Format format : {Format::GRAY, Format::RGB}) {
        const DrawnPage scan = FanFold{.nPages = 2, .format = format}.Draw();
        NIDATA ni = scan.ni;
        ni.InImage.ScanMode |= JPEGACCESS;
        // The size of a strip is left at zero, because its JPEG header gives it.
        ni.InImage.Pixel = ni.InImage.Line = ni.InImage.BytesPerLine = 0;
        // Passes over five columns on the left, which is why the decoded page below is five
        // columns narrower.
        ni.InImage.x = 5;
        ni.OutImage.Gray.Compression = ni.OutImage.Color.Compression = JPEGCOMPRESSION;
        (format == Format::GRAY ? ni.OutImage.Gray.JPEGQuality : ni.OutImage.Color.JPEGQuality) = JPEGSAMPLING_1X1 | 15;
        // Collects the decoded strips, so that the raw stream at the end sees the very pixels that
        // the JPEG stream had.
        DrawnPage decoded(scan.Width() - 5, scan.Height(), format, 0, 100);
        decoded.ni.InImage.BackgroundColor = scan.ni.InImage.BackgroundColor;
        std::vector<std::string> pages;
        Result page;
        Outcome outcome = GOES_ON;
        // Goes on past the end of the scan with empty strips and a null source until the export
        // says that the stream is over.
        for (int y = 0; outcome == GOES_ON; y += 110) {
            std::string strip;
            if (y < scan.Height()) {
                strip = Cjpeg(DrawnPage(scan.View().Region(0, y, scan.Width(), 110)), "-quality 90");
                CopyPixels(Djpeg(strip).View().Region(5, 0, decoded.Width(), 110),
                           decoded.View().Region(0, y, decoded.Width(), 110));
            }
            // Goes in as the size of the strip and comes back as the size of the page, if there is
            // one.
            auto ulSize = std::uint32_t(strip.size());
            std::int32_t lGot = 0;
            outcome.lResult = ContFormPaperJpeg(ulSize ? BytesOf(strip).data() : nullptr, &page.pDes, &ni, &lGot,
                                                &outcome.lStatus, &ulSize, y + 110 >= scan.Height(), 4, 8, 0, 0);
            EXPECT_EQ(ni.OutImage.ImageHeight != 0, lGot == 1);
            if (lGot)
                pages.push_back(StringOf({page.pDes, ulSize}));
        }
        EXPECT_EQ(outcome, SUCCESS);
        EXPECT_EQ(ni.OutImage.OutMode, int(format) | JPEGACCESS);
        FormDriver raw;
        ASSERT_EQ(raw.Stream(decoded, 110), SUCCESS);
        ASSERT_EQ(pages.size(), 2u);
        // The raw pages are coded at quality 98 without subsampling to match the quality asked for
        // above. Both sides are then decoded, so that pixels are compared and not the bytes of two
        // encoders.
        for (const int i : {0, 1})
            EXPECT_TRUE(
                SamePixels(Djpeg(pages[i]).View(), Djpeg(Cjpeg(raw.pages.at(i), "-quality 98 -sample 1x1")).View()));
    }
}

TEST_F(FormPaper, RefusesBadJpegStripsAndDumpsGoodOnes)
{
    const DrawnPage backing = OnlyBacking(32);
    const std::string good = Cjpeg(backing);
    const auto feed = [&](const std::string &strip, int nMode, unsigned y = 0) {
        NIDATA ni = backing.ni;
        ni.InImage.ScanMode |= nMode;
        ni.InImage.y = y;
        Result page;
        Outcome outcome;
        auto ulSize = std::uint32_t(strip.size());
        outcome.lResult = ContFormPaperJpeg(BytesOf(strip).data(), &page.pDes, &ni, nullptr, &outcome.lStatus, &ulSize,
                                            0, 4, 0, 0, 0);
        return outcome;
    };
    // Skipping 32 of 32 rows leaves nothing and is refused; skipping 31 leaves one row, which is
    // accepted further down.
    EXPECT_EQ(feed(good, JPEGACCESS, 32), BAD_DATA);
    EXPECT_EQ(feed("", JPEGACCESS), NO_BUFFER);
    EXPECT_TRUE(feed(good.substr(0, 100), JPEGACCESS).Failed());
    const DebugLog log(DEBUG_IMAGES | 15);
    EXPECT_EQ(feed(good, JPEGACCESS, 31), GOES_ON);
    // The number in brackets counts the refused calls too: after the three above, this strip is
    // the fourth. A JPEG source is dumped byte for byte.
    EXPECT_EQ(log.Text("QMContFormPaper_0001(0004)_pSrc.jpg"), good);
    EXPECT_EQ(feed(StringOf(backing.pixels), 0), GOES_ON);
    // A raw strip is coded for its dump, so it can only be close to the source and not equal.
    EXPECT_LT(MeanDifference(Djpeg(log.Text("QMContFormPaper_0001(0005)_pSrc.jpg")), backing), 3);
}
