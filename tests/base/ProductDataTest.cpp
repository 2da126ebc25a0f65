/*
 * Checks loading one model's record from a product file and asking for its values by selector.
 * GetProductData does both: selector 0 loads a file or, with nulls, goes back to the built-in
 * values, while the others write an answer through the last pointer. The loaded record is state
 * shared between calls, so the fixture resets it around each test. Record and File build file
 * contents byte by byte.
 */
#include "base/ProductData.h"

#include "Quillmarch.h"
#include "support/Files.h"

#include <cstring>
#include <gtest/gtest.h>

namespace
{
constexpr char ID[] = "00aB1f2C"; // product, vendor

// Builds 237 bytes that begin with the eight id characters. The values start after 28 bytes: the
// gap at 108 and the sensitivity at 124. The double is copied bytewise because 108 is no multiple
// of 8.
std::string Record(const char *szVendorAndProduct, std::uint8_t bySensitivity, double dGap = 3.5)
{
    std::string record(237, '\0');
    record.replace(0, 8, szVendorAndProduct, 8);
    record[28 + 96] = char(bySensitivity);
    std::memcpy(record.data() + 28 + 80, &dGap, sizeof dGap);
    return record;
}

// The header has eight bytes: the tag, the record count with its low byte first, and two zeros.
std::string File(int nRecords, const std::string &records)
{
    return std::string("Odvp") + char(nRecords) + char(nRecords >> 8) + std::string(2, '\0') + records;
}

template <class T = std::uint32_t> T Get(std::uint32_t unSelector, const char *szID = nullptr)
{
    // The 99 remains when a selector is not answered, which still returns 0.
    T value = T(99);
    EXPECT_EQ(GetProductData(nullptr, szID, unSelector, &value), 0);
    return value;
}

class ProductFile : public testing::Test
{
  protected:
    void SetUp() override { GetProductData(nullptr, nullptr, 0, nullptr); } // as the start of the library does
    void TearDown() override { GetProductData(nullptr, nullptr, 0, nullptr); }
    std::int32_t Load(const std::string &content, const char *szID = ID)
    {
        const std::string path = m_folder.File("quillmarch.dat");
        WriteFile(path, content);
        return GetProductData(path.c_str(), szID, 0, nullptr);
    }

  private:
    const TestFolder m_folder;
};
} // namespace

TEST_F(ProductFile, GivesTheRecordOfTheModel)
{
    // The file has the two halves of the id the other way round, and case does not matter. Both
    // the second and third record match 00aB1f2C; the first match wins, hence sensitivity 2.
    const std::string records = Record("1F2C00AC", 1) + Record("1f2c00ab", 2) + Record("1F2C00AB", 3);
    EXPECT_EQ(Load(File(3, records)), 0);
    EXPECT_EQ(Get(40), 2u);
    EXPECT_EQ(Get<double>(39), 3.5);
    EXPECT_EQ(Get(34, ID), 1u);
    // Selector 34 tells whether the given id is that of the loaded model; a shortened id does not
    // match.
    EXPECT_EQ(Get(34, "00aB1f2D"), 0u);
    EXPECT_EQ(Get(34, "00aB1f2"), 0u);
}

TEST_F(ProductFile, LeavesTheBuiltInValuesWhenNothingIsLoaded)
{
    const std::string mine = Record("1F2C00AB", 2), zero = Record("00000000", 3);
    const struct {
        const char *szName;
        std::string content;
        const char *szID;
        std::int32_t lResult;
    } CASES[] = {
        {"no id", File(1, mine), nullptr, 0},
        {"no records", File(0, mine), ID, ERR_BADVALUE},
        {"another model", File(1, Record("1F2C00AC", 2)), ID, ERR_BADVALUE},
        {"short id", File(1, mine), "00aB1f2", ERR_BADVALUE},
        {"empty file", "", ID, ERR_ENGINE},
        {"tag only", "Odvp", ID, ERR_ENGINE},
        {"another tag", "odvp" + File(1, mine).substr(4), ID, ERR_ENGINE},
        {"fewer records than it says", File(65535, zero), ID, ERR_BADVALUE},
        {"record cut short", File(1, mine.substr(0, 236)), ID, ERR_BADVALUE},
    };
    for (const auto &c : CASES) {
        SCOPED_TRACE(c.szName);
        // A good record with sensitivity 2 is loaded first. The failed load must not leave it
        // behind, so 20, the built-in value, is expected afterwards.
        ASSERT_EQ(Load(File(1, mine)), 0);
        EXPECT_EQ(Load(c.content, c.szID), c.lResult);
        EXPECT_EQ(Get(40), 20u);
        EXPECT_EQ(Get(34, ID), 0u); // nor is the model loaded before still there
    }
    // A file that cannot be opened gives ERR_ENGINE, like a bad tag. An empty path counts as
    // nothing to load and gives 0.
    EXPECT_EQ(GetProductData("/missing/quillmarch.dat", ID, 0, nullptr), ERR_ENGINE);
    EXPECT_EQ(GetProductData("", ID, 0, nullptr), 0);
    Load(File(1, zero), "00000000");
    EXPECT_EQ(Get(34, "00000000"), 0u); // names no model
}

TEST_F(ProductFile, AnswersEachSelectorInItsOwnType)
{
    const std::uint32_t BYTES[][2] = {{1, 20}, {2, 25}, {3, 0}, {4, 0}, {5, 50}, {6, 50}, {8, 37}, {40, 20}};
    for (const auto &[unSelector, unValue] : BYTES)
        EXPECT_EQ(Get(unSelector), unValue) << unSelector;
    for (std::uint32_t unSelector = 35; unSelector <= 39; ++unSelector)
        EXPECT_EQ(Get<double>(unSelector), unSelector == 39 ? 12.7 : 2.0);
    EXPECT_EQ(Get(41), 99u & ~0xFFu); // one byte
    for (std::uint32_t unSelector : {7u, 9u, 33u, 42u, 1000u})
        EXPECT_EQ(Get(unSelector), 99u) << unSelector;
}

TEST_F(ProductFile, DefaultsLeaveTheIdsOfARecord)
{
    ProductRecord record;
    // Filling with x shows which bytes the defaults touch: the first 28 stay, and byte 28 becomes
    // zero.
    std::memset(&record, 'x', sizeof record);
    SetProductDataDefaults(&record);
    const std::string bytes(reinterpret_cast<const char *>(&record), sizeof record);
    EXPECT_EQ(bytes.substr(0, 29), std::string(28, 'x') + '\0');
    EXPECT_EQ(record.bySensitivity, 20);
}
