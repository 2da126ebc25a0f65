/*
 * Draws passports, visas and cards with known texts, has their machine-readable zones read and
 * compares the fields. AnyZoneText makes a text from a form and a seed, DrawDocument turns it into
 * a page, and ZoneResult passes the page to the detection and keeps the record. The networks have
 * to be loaded first, which InitializeLib does, so most tests hold a StartedLibrary. The later
 * tests cover refusals, bad pointers, and where the networks come from and how long they live.
 */
#include "mrz/MachineReadable.h"
#include "support/DebugLog.h"
#include "support/ScarceHeap.h"
#include "support/ShortBuffer.h"
#include "support/Team.h"
#include "support/Zones.h"

#include <gtest/gtest.h>

namespace
{
constexpr Outcome NO_ZONE = {ERR_NOTSUPPORT, SS_MODULEFAILED};

const ZoneText VISA = AnyZoneText(MRD_VISA_36, 2);

// Drawn at the first call and then shared, so a test that wants to change it has to take a copy.
const DrawnPage &Visa()
{
    static const DrawnPage page = DrawDocument(VISA, {.nDpi = 200, .dAngle = 1});
    return page;
}

bool IsCleared(const MRDResultRecord &record)
{
    MRDResultRecord cleared = {};
    // byReadChip is the caller's wish and survives the clearing; all other bytes must be 0.
    cleared.byReadChip = record.byReadChip;
    return std::memcmp(&record, &cleared, sizeof record) == 0;
}
} // namespace

TEST(MachineReadableDetection, ReadsAllFormsWhicheverWayUp)
{
    const struct {
        std::uint32_t unForm;
        // Resolution and angle come first. The angles lie near all four quarter turns, each with
        // some skew or none: 93.5 is 90 + 3.5, and 176 is 180 - 4.
        DocumentScan how;
    } DOCUMENTS[] = {
        {MRD_PASSPORT, {300, 0}},  {MRD_PASSPORT, {200, 93.5, 1.3, Format::RGB}},
        {MRD_VISA_44, {240, 176}}, {MRD_VISA_36, {300, 272, 0.9}},
        {MRD_IDCARD, {600, -2.5}}, {MRD_IDCARD, {200, 91, 1.2, Format::RGB}},
    };
    const StartedLibrary library;
    // Counted up before use, so the seeds are 11 to 16 and each document gets its own text.
    for (unsigned unSeed = 10; const auto &c : DOCUMENTS) {
        const ZoneText text = AnyZoneText(c.unForm, ++unSeed);
        ZoneResult zone;
        EXPECT_EQ(zone.Read(DrawDocument(text, c.how)), SUCCESS) << text.lines[0];
        EXPECT_EQ(zone.nForm + 0, c.unForm);
        EXPECT_EQ(zone.FirstReadings(), text.fields);
    }
}

TEST(MachineReadableDetection, ReadsAPassportAtTheFootOfALargerScan)
{
    const ZoneText text = AnyZoneText(MRD_PASSPORT, 5);
    const DrawnPage passport = DrawDocument(text, {.nDpi = 200});
    DrawnPage sheet = DrawnPage(1653, 1100, Format::GRAY, 230, 200).Print(250, 250, 1100, 150);
    // The lower edge of the passport lies on the lower edge of the sheet, so there is no margin
    // below the zone.
    CopyPixels(passport.View(),
               sheet.View().Region(400, 1100 - passport.Height(), passport.Width(), passport.Height()));
    const StartedLibrary library;
    ZoneResult zone;
    EXPECT_EQ(zone.Read(sheet.AsRegion(7, 3).Padded(5)), SUCCESS);
    EXPECT_EQ(zone.FirstReadings(), text.fields);
}

TEST(MachineReadableDetection, AMarkAtTheFirstLetterNeverMakesTheZoneBeginWithinTheName)
{
    // Each mark is a dark square over the beginning of the first line. The zone is then read in
    // full or not at all; a zone that began further right would give a wrong name.
    const struct {
        std::uint32_t unForm;
        int xMark, yMark, nSize;
        Outcome outcome;
    } MARKS[] = {
        {MRD_PASSPORT, 55, 573, 14, SUCCESS}, // P<KORJVG; all check digits agree
        {MRD_IDCARD, 41, 314, 14, SUCCESS},   {MRD_VISA_44, 44, 528, 8, SUCCESS},
        {MRD_VISA_44, 28, 528, 8, NO_ZONE}, // a "V" that looks like a "P"
        {MRD_VISA_36, 65, 481, 8, SUCCESS},
    };
    const StartedLibrary library;
    for (const auto &c : MARKS) {
        const ZoneText text = AnyZoneText(c.unForm, 2);
        ZoneResult zone;
        EXPECT_EQ(zone.Read(DrawDocument(text, {.nDpi = 200}).Fill(c.xMark, c.yMark, c.nSize, c.nSize, 30)), c.outcome)
            << c.xMark;
        // After a refusal the fields must be empty, so no half-read text reaches the caller.
        EXPECT_EQ(zone.FirstReadings(), c.outcome == SUCCESS ? text.fields : decltype(text.fields){}) << c.xMark;
    }
}

TEST(MachineReadableDetection, AMarkedVisaIsNoPassportThoughItsCheckDigitsAgree)
{
    ZoneText visa = AnyZoneText(MRD_PASSPORT, 2);
    // The check digits of this form stand in the second line and do not cover the first letter, so
    // they still agree. Only the letter itself tells that this is no passport.
    visa.lines[0][0] = 'V';
    const StartedLibrary library;
    ZoneResult zone;
    EXPECT_EQ(zone.Read(DrawDocument(visa, {.nDpi = 200}).Fill(52, 582, 10, 10, 30)), NO_ZONE);
}

TEST(MachineReadableDetection, ReadsAZoneUnderAPrintedLine)
{
    const ZoneText text = AnyZoneText(MRD_PASSPORT, 1);
    DrawnPage page = DrawDocument(text);
    page.Print(70, 796, page.Width() - 140, 28);
    const StartedLibrary library;
    ZoneResult zone;
    EXPECT_EQ(zone.Read(page), SUCCESS);
    EXPECT_EQ(zone.FirstReadings(), text.fields);
}

TEST(MachineReadableDetection, TellsWhyThereIsNoZone)
{
    // Copies the visa and changes its record only; the pixels stay good, so the outcome comes from
    // the record.
    const auto with = [](auto change) {
        DrawnPage page = Visa();
        change(page.ni.InImage);
        return page;
    };
    ZoneText other = VISA;
    // 14 letters and 22 fillers make the 36 characters of a line in this form.
    other.lines[0] = "K<GBRDOE<<JANE" + std::string(22, '<');
    const struct {
        const char *szName;
        DrawnPage page;
        Outcome outcome;
        const char *szLog;
    } CASES[] = {
        {"blank", DrawnPage(900, 600), NO_ZONE, "MRD Flood fill detect object fail."},
        {"print", DrawnPage(900, 600, Format::GRAY, {}, 200).Print(20, 20, 860, 560), NO_ZONE, "MRD First Line fail."},
        {"another letter", DrawDocument(other, {.nDpi = 200}), NO_ZONE, "MRD Block image fail is -4002."},
        {"lower than a strip", DrawnPage(Visa().View().Region(0, 440, 800, 150), 200), NO_ZONE, "image fail is -4002"},
        {"no resolution", with([](NIINIMAGE &in) { in.XRes = 0; }), NO_ZONE, "MRD Not support image mode."},
        {"far too large", with([](NIINIMAGE &in) { in.XRes = 1; }), NO_ZONE, "Error! Allocate memory fail."},
        {"enlarged too far", with([](NIINIMAGE &in) { in.XRes = 20; }), NO_ZONE, "Error! Allocate memory fail."},
        {"one column", with([](NIINIMAGE &in) { in.Pixel = 1, in.XRes = 50; }), NO_ZONE, "MRD First Line fail."},
        {"a stream", with([](NIINIMAGE &in) { in.ScanMode |= JPEGACCESS, in.Line = 99999; }), NO_ZONE, "First Line"},
        {"black and white", Visa().As(Format::BW), BAD_SCAN_MODE, "pNi->InImage.ScanMode=0x1"},
        {"four bytes", Visa().As(Format::RGBX), BAD_BITS, "BitsPerPixel=0x32"},
        {"colour in one byte", with([](NIINIMAGE &in) { in.ScanMode = COLORIMAGE; }), BAD_BITS, "BitsPerPixel=0x8"},
        {"gray in three", with([](NIINIMAGE &in) { in.BitsPerPixel = 24; }), BAD_BITS, "BitsPerPixel=0x24"},
    };
    const StartedLibrary library;
    for (const auto &c : CASES) {
        SCOPED_TRACE(c.szName);
        // A new log for each case, so a message from an earlier one cannot satisfy the search.
        const DebugLog log(LOG_API);
        ZoneResult zone;
        zone.byReadChip = 1;
        // Puts something into the record that has to be cleared, but only for pages that are
        // examined and have no zone. For a refused image mode the record begins clean, so the test
        // does not demand that it is cleared.
        zone.byChip[0] = c.outcome == NO_ZONE;
        EXPECT_EQ(zone.Read(c.page), c.outcome);
        EXPECT_TRUE(zone.byReadChip == 1 && IsCleared(zone));
        EXPECT_NE(log.Text().find(c.szLog), std::string::npos);
    }
}

TEST(MachineReadableDetection, NeedsItsRecordAndItsStatus)
{
    const StartedLibrary library;
    const ShortBuffer memory;
    // Only the first 100 bytes of such a record lie in the buffer, so touching the rest faults,
    // and both exports have to turn that into ERR_EXCEPTION.
    const auto pWild = reinterpret_cast<MRDResultRecord *>(memory.get() + ShortBuffer::SIZE - 100);
    NIDATA ni = Visa().ni;
    std::int32_t lStatus = 0;
    ZoneResult zone;
    EXPECT_EQ(MachineReadableDetection(Visa().data(), &zone, &ni, nullptr, nullptr), ERR_BADVALUE);
    EXPECT_EQ(MachineReadableDetection(Visa().data(), nullptr, &ni, nullptr, &lStatus), ERR_ILLEGALINPUTBUFFER);
    EXPECT_EQ(MachineReadableDetection(Visa().data(), pWild, &ni, nullptr, &lStatus), ERR_EXCEPTION);
    EXPECT_EQ(MachineReadableDetectionFreeMemory(pWild), ERR_EXCEPTION);
    EXPECT_EQ(MachineReadableDetectionFreeMemory(nullptr), 0);

    // Taken after the calls above, so only the blocks of the next reading count, and the call that
    // frees them must bring the number back to this one.
    const int nLiveBefore = ScarceHeap::LiveBlocks();
    zone.byReadChip = 1;
    EXPECT_EQ(zone.Read(Visa()), Outcome{ERR_NOTSUPPORT}); // a visa has no chip
    // The missing chip makes the outcome an error, yet the zone was read and its fields are
    // delivered.
    EXPECT_EQ(zone.FirstReadings(), VISA.fields);
    EXPECT_EQ(MachineReadableDetectionFreeMemory(&zone), 0);
    EXPECT_TRUE(IsCleared(zone));
    EXPECT_EQ(ScarceHeap::LiveBlocks(), nLiveBefore);
}

TEST(MachineReadableDetection, TakesNetworksFromTheCurrentFolderFirst)
{
    const TestFolder folder;
    const auto folderBefore = std::filesystem::current_path();
    std::filesystem::current_path(folder.Path());
    ZoneResult zone;
    // The library has not been started here, so there are no networks to read with.
    EXPECT_EQ(zone.Read(Visa()), ENGINE_FAILED);
    // A file of this name in the current folder is taken even though it is broken; the library
    // does not fall back to its own networks.
    WriteFile("MRDAllDatabase", "cnn, and then it ends");
    {
        const DebugLog log(LOG_API);
        EXPECT_EQ(MRTDReaderInitialize(), -8);
        EXPECT_NE(log.Text().find("MRTDReaderInitialize MRD database load in failed, error is -8"), std::string::npos);
    }
    {
        const StartedLibrary library;
        EXPECT_EQ(zone.Read(Visa()), ENGINE_FAILED);
    }
    std::filesystem::remove("MRDAllDatabase");
    {
        const StartedLibrary library;
        // A second start and its end inside the first: the networks must stay until the last
        // TerminateLib, after which the reading below fails again.
        InitializeLib(nullptr);
        TerminateLib();
        EXPECT_EQ(zone.Read(Visa()), SUCCESS);
    }
    EXPECT_EQ(zone.Read(Visa()), ENGINE_FAILED);
    // Reached even after a failed check, since the test uses only EXPECT. Later tests would
    // otherwise start in the removed folder.
    std::filesystem::current_path(folderBefore);
}

TEST(MachineReadableDetection, ARequestOutlivesTheEndOfTheLibrary)
{
    InitializeLib(nullptr);
    // Fetched while the library runs, this pointer keeps the networks alive after TerminateLib has
    // let go of them. The detection is then called directly, because the export refuses once the
    // library has ended.
    const auto pNetworks = LoadedNetworks();
    TerminateLib();
    const OnTeam team(3);
    ZoneResult zone;
    EXPECT_EQ(MRDDetectMain({Visa().View(), 200, pNetworks.get()}, zone), 0);
    EXPECT_EQ(zone.FirstReadings(), VISA.fields);
}
