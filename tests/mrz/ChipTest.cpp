#include "mrz/Candidates.h"
#include "mrz/MachineReadable.h"
#include "platform/Paths.h"
#include "standins/MRTDReader.h"
#include "support/DebugLog.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

namespace
{
using Texts = std::vector<std::string>;

// The stand-in lies in the library's folder, and is held open so that it remembers beyond the library's end.
class MRDChip : public testing::Test
{
  protected:
    void SetUp() override
    {
        std::filesystem::remove(m_path);
        std::filesystem::create_symlink(platform::LibraryFolder() + "MRTDReader.so", m_path);
        m_pLibrary = dlopen(m_path.c_str(), RTLD_NOW);
        ASSERT_NE(m_pLibrary, nullptr);
        pChip = static_cast<ChipStandIn *>(dlsym(m_pLibrary, "chip"));
        *pChip = {};
    }
    void TearDown() override
    {
        EXPECT_EQ(pChip->nLiveRecords, 0);
        dlclose(m_pLibrary);
        std::filesystem::remove(m_path);
    }

    ChipStandIn *pChip = nullptr;

  private:
    const std::string m_path = platform::LibraryFolder() + "MRTDReader.dll";
    void *m_pLibrary = nullptr;
};

const Texts DOUBTFUL = {"P<GBRDOE", "L898902C[83D]6GBR7408122F1[92]041[745]9<<<<<<<<<<<<<<<0"};
const Texts SURE = {"P<GBRDOE", "L898902C36GBR7408122F1204159<<<<<<<<<<<<<<<8"};
} // namespace

TEST_F(MRDChip, ItsRecordReplacesTheZoneAndGoesBackToIt)
{
    {
        const StartedLibrary library;
        const ZoneText text = AnyZoneText(MRD_PASSPORT, 3);
        const DrawnPage page = DrawDocument(text, {.nDpi = 200});
        ZoneResult chip, zone;
        chip.byReadChip = 1;
        ASSERT_EQ(chip.Read(page), SUCCESS);
        ASSERT_EQ(zone.Read(page), SUCCESS);
        EXPECT_EQ(pChip->szAsked,
                  text.fields.at(103)[0] + " " + text.fields.at(105)[0] + " " + text.fields.at(107)[0] + ";");
        EXPECT_TRUE(chip.byReadChip == 1 && chip.byChip[11] == 1 && chip.nForm == MRD_PASSPORT && !chip.pNamePart);
        EXPECT_EQ(chip.Texts(MRD_LIST_NUMBER), text.fields.at(103));
        EXPECT_EQ(MachineReadableDetectionFreeMemory(&zone), 0);
        EXPECT_EQ(pChip->nLiveRecords, 1);
        EXPECT_EQ(MachineReadableDetectionFreeMemory(&chip), 0);
    }
    EXPECT_TRUE(pChip->nStarts == 1 && pChip->nEnds == 1);
}

TEST_F(MRDChip, IsTriedWithAllReadingsUntilOneFits)
{
    const StartedLibrary library;
    CheckedZone zone(DOUBTFUL);
    pChip->nRefusals = 4;
    EXPECT_EQ(MRDNFCMain(zone), Outcome{ChipStandIn::REFUSED});
    EXPECT_STREQ(pChip->szAsked, "L898902C3 740812 190414;L898902C3 740812 120415;"
                                 "L898902CD 740812 190414;L898902CD 740812 120415;");
    EXPECT_EQ(zone.Texts(MRD_LIST_NUMBER).size(), 2u);
    pChip->nRefusals = 2;
    EXPECT_EQ(MRDNFCMain(zone), SUCCESS);
    EXPECT_EQ(zone.Texts(MRD_LIST_NUMBER), Texts{"L898902CD"});
}

TEST_F(MRDChip, EveryFailureLeavesTheZone)
{
    const auto outcomeFor = [](const Texts &lines) {
        CheckedZone zone(lines);
        const Outcome outcome = MRDNFCMain(zone);
        EXPECT_EQ(zone.Texts(MRD_LIST_ISSUINGSTATE), Texts{"GBR"});
        return outcome;
    };
    {
        const StartedLibrary library;
        EXPECT_EQ(outcomeFor({"V<GBRDOE", SURE[1]}), Outcome{ERR_NOTSUPPORT});
        EXPECT_EQ(outcomeFor({SURE[0], std::string(SURE[1]).replace(27, 1, "?")}), Outcome{ERR_ENGINE});
        EXPECT_STREQ(pChip->szAsked, "");
        pChip->bCrashes = true;
        EXPECT_EQ(outcomeFor(SURE), FAULTED);
    }
    *pChip = {.nStartAnswer = 5};
    {
        const DebugLog log(LOG_API);
        EXPECT_EQ(MRTDReaderInitialize(), 5);
        EXPECT_NE(log.Text().find("MRTDReaderInitialize MRTD NFC Initialize failed, error is 5"), std::string::npos);
        EXPECT_EQ(outcomeFor(SURE), Outcome{ERR_LOADLIBRARY});
        MRTDReaderTerminal();
    }
    EXPECT_TRUE(pChip->nEnds == 0 && pChip->szAsked[0] == 0);
}
