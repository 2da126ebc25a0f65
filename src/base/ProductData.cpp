/*
 * Keeps one product record in force for the whole process and answers queries from it. Selector 0
 * starts from the built-in values, lays the model's record from the file over them and swaps the
 * result in under a lock; the other selectors work on a copy taken under the same lock. A load
 * that fails therefore puts the built-in values back and drops an earlier record. Records are
 * copied as raw bytes, so the layout of ProductRecord is the file format. Before the first load
 * the record is all zeros.
 */
#include "base/ProductData.h"

#include "platform/Locks.h"
#include "platform/Paths.h"
#include "platform/Text.h"
#include "Quillmarch.h"

#include <cstddef>
#include <cstring>
#include <optional>
#include <string>

namespace
{
constexpr std::string_view TAG = "Odvp";
constexpr std::size_t HEADER_SIZE = 8; // the tag, the number of records in 16 bits, 2 unused bytes
// 8 bytes of ids and the first 20 reserved ones, 28 in all: the part that SetProductDataDefaults
// leaves alone.
constexpr std::size_t HEAD_SIZE = offsetof(ProductRecord, abyReserved1) + 20;
constexpr std::size_t ID_PART = 4;

constexpr ProductRecord BuiltIn()
{
    ProductRecord record = {};
    record.byColorThreshold = 37;
    record.adBackgroundSwitch[0] = record.adBackgroundSwitch[1] = 2.0;
    record.adBackgroundSwitch[2] = record.adBackgroundSwitch[3] = 2.0;
    record.adBackgroundSwitch[4] = 12.7;
    record.bySensitivity = 20;
    record.abyOffered[0] = 20;
    record.abyOffered[1] = 25;
    record.abyOffered[4] = record.abyOffered[5] = 50;
    return record;
}

ProductRecord inForce = {}; // the built-in values come with the start of the library

// An id that ends early is that of no model.
std::string_view IdText(const char *szID)
{
    // Looks at eight characters at most, so a longer text is cut and needs no terminator within
    // them.
    return szID ? std::string_view(szID, strnlen(szID, 2 * ID_PART)) : std::string_view();
}

bool Matches(const ProductRecord &record, std::string_view id)
{
    // The id has the product first, the record the vendor: "12ab34cd" is product 12ab of vendor
    // 34cd. The length is tested first, as substr throws when it starts beyond the end.
    return id.size() == 2 * ID_PART &&
           platform::CompareNoCase({record.acProduct, ID_PART}, id.substr(0, ID_PART)) == 0 &&
           platform::CompareNoCase({record.acVendor, ID_PART}, id.substr(ID_PART)) == 0;
}

// The file may hold fewer records than it says.
std::optional<ProductRecord> FindRecord(const std::string &content, std::string_view id)
{
    std::uint16_t unRecords;
    std::memcpy(&unRecords, content.data() + TAG.size(), sizeof unRecords);
    // A file of 500 bytes that claims five records yields two, since the third would end at byte
    // 719. Of duplicates the first wins.
    for (std::size_t i = 0, nAt = HEADER_SIZE; i < unRecords && nAt + sizeof(ProductRecord) <= content.size();
         ++i, nAt += sizeof(ProductRecord)) {
        ProductRecord record;
        std::memcpy(&record, content.data() + nAt, sizeof record);
        if (Matches(record, id))
            return record;
    }
    return std::nullopt;
}

std::int32_t Load(const std::string &path, const char *szID, ProductRecord *pRecord)
{
    const std::optional<std::string> content =
        platform::ReadFile(path, HEADER_SIZE + std::size_t(UINT16_MAX) * sizeof(ProductRecord));
    // FindRecord reads the count without a check and relies on this one for the size.
    if (!content || content->size() < HEADER_SIZE || !content->starts_with(TAG))
        return ERR_ENGINE;
    const std::optional<ProductRecord> found = FindRecord(*content, IdText(szID));
    if (!found)
        return ERR_BADVALUE;
    *pRecord = *found;
    return 0;
}

std::int32_t LoadInForce(const char *szFile, const char *szID)
{
    ProductRecord record = BuiltIn();
    std::int32_t lResult = 0;
    const std::string path =
        szFile ? std::string(szFile) : platform::JoinPath(platform::LibraryFolder(), "quillmarch.dat");
    // Without an id or a path the built-in values come into force, and the result is 0.
    if (szID && !path.empty())
        lResult = Load(path, szID, &record);
    // Taken after the file has been read, so that readers wait for the assignment only.
    const platform::Hold lock(platform::LOCK_PRODUCT_DATA);
    inForce = record;
    return lResult;
}

bool IsLoaded(const ProductRecord &record, std::string_view id)
{
    // An id of zeros alone names no model.
    const bool bNamesAModel = id.find_first_of("123456789abcdefABCDEF") != std::string_view::npos;
    return bNamesAModel && Matches(record, id);
}

// Writes exactly the size of T to an address of any alignment; the casts at the calls thus fix how
// many bytes the caller must provide.
template <class T> void Put(void *pValue, T value)
{
    std::memcpy(pValue, &value, sizeof value);
}
} // namespace

ProductRecord ProductData()
{
    const platform::Hold lock(platform::LOCK_PRODUCT_DATA);
    return inForce;
}

std::int32_t GetProductData(const char *szFile, const char *szID, std::uint32_t unSelector, void *pValue)
{
    if (unSelector == 0)
        return LoadInForce(szFile, szID);
    const ProductRecord record = ProductData();
    // Selector 0 has left already, so the index runs from 0 to 5. A selector without a branch
    // writes nothing and still gives 0.
    if (unSelector <= 6)
        Put(pValue, std::uint32_t(record.abyOffered[unSelector - 1]));
    else if (unSelector == 8)
        Put(pValue, std::uint32_t(record.byColorThreshold));
    else if (unSelector == 34)
        Put(pValue, std::uint32_t(IsLoaded(record, IdText(szID))));
    else if (unSelector >= 35 && unSelector <= 39)
        Put(pValue, double(record.adBackgroundSwitch[unSelector - 35]));
    else if (unSelector == 40)
        Put(pValue, std::uint32_t(record.bySensitivity));
    else if (unSelector == 41)
        Put(pValue, record.byConvertGamma);
    return 0;
}

void SetProductDataDefaults(ProductRecord *pRecord)
{
    ProductRecord record = BuiltIn();
    std::memcpy(&record, pRecord, HEAD_SIZE);
    *pRecord = record;
}
