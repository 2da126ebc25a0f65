// Tuning values that differ between scanner models, from the product data file quillmarch.dat.
#pragma once

#include <cstdint>

#pragma pack(push, 1)
// As it stands in the file, little-endian.
struct ProductRecord {
    char acVendor[4], acProduct[4]; // hexadecimal digits; all zero while no record is loaded
    std::uint8_t abyReserved1[34];
    std::uint8_t byColorThreshold; // of automatic colour detection, 1 to 99
    std::uint8_t abyReserved2[33];
    double adBackgroundSwitch[5]; // millimetres: margins left out at the top, bottom, left and right; gap of documents
    std::uint8_t abyReserved3[8];
    std::uint8_t bySensitivity;  // of the dynamic threshold
    std::uint8_t byConvertGamma; // of the dynamic threshold; 0 leaves its own value
    std::uint8_t abyReserved4[8];
    std::uint8_t abyOffered[6]; // for callers of GetProductData
    std::uint8_t abyReserved5[97];
};
#pragma pack(pop)
static_assert(sizeof(ProductRecord) == 237);

ProductRecord ProductData(); // the values in force

// Selector 0 loads the record of a model: szID holds the product id, then the vendor id, four hexadecimal digits each;
// szFile is null for the file in the library's folder. 0 when it is loaded or nothing was to be loaded, ERR_BADVALUE
// without a record of the model, ERR_ENGINE without a product data file. Built-in values are in force unless one
// is loaded.
// The other selectors write one value each and return 0: 1 to 6, 8 and 40 a std::uint32_t, 41 a std::uint8_t, 35 to 39
// a double; 34 a std::uint32_t that says whether the record loaded is that of szID.
std::int32_t GetProductData(const char *szFile, const char *szID, std::uint32_t unSelector, void *pValue);

void SetProductDataDefaults(ProductRecord *pRecord); // leaves the ids alone
