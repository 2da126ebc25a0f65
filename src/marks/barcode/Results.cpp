/*
 * Parses an engine's block of counts, texts and corner coordinates into a BarcodeResultList.
 * ConvertResults leads a BlockReader through the block, ReadResult gathers the entries in a
 * temporary list, and StoreList hands them over only once the block has been read without an
 * overrun. Until then the texts hang on the temporary list, and ConvertResults frees them after a
 * failure.
 */
#include "marks/barcode/Results.h"

#include "base/List.h"
#include "marks/Truncation.h"

#include <string_view>

namespace barcode
{
namespace
{
constexpr std::uint32_t LIST_HEAD = offsetof(BarcodeResultList, Results);
// The highest count for which 4 + 28 * count still fits into 32 bits.
constexpr std::uint32_t MOST_RESULTS = (UINT32_MAX - LIST_HEAD) / sizeof(BarcodeResult);
static_assert(LIST_HEAD == 4 && sizeof(BarcodeResult) == 28);

// Beyond the end of the block there are no bytes, and numbers are 0.
struct BlockReader {
    std::span<const std::uint8_t> rest;
    bool bOverrun = false;

    std::string_view Bytes(std::size_t nSize)
    {
        // An overrun is final: with 3 bytes left, a 4-byte number sets it and reads as 0, and
        // later reads get nothing even if they would fit.
        bOverrun = bOverrun || nSize > rest.size();
        if (bOverrun)
            return {};
        const std::string_view bytes(reinterpret_cast<const char *>(rest.data()), nSize);
        rest = rest.subspan(nSize);
        return bytes;
    }
    template <class T> T Number()
    {
        T value = 0;
        Bytes(sizeof value).copy(reinterpret_cast<char *>(&value), sizeof value);
        return value;
    }
};

void ReadCorners(BlockReader &reader, BarcodeResult &result)
{
    const auto unCorners = reader.Number<std::uint32_t>();
    for (std::uint32_t i = 0; i < unCorners && !reader.bOverrun; ++i) {
        const std::int64_t x = marks::Truncated(reader.Number<float>());
        const std::int64_t y = marks::Truncated(reader.Number<float>());
        if (i == 0) {
            result.X = std::int32_t(x);
            result.Y = std::int32_t(y);
        }
        // A corner with the first one's x gives the height, one with its y the width. The corners
        // (10,20), (110,20), (110,60), (10,60) give width 100 and height 40; if no later corner
        // shares either, both stay 0.
        if (x == result.X)
            result.Height = std::int32_t(y - result.Y);
        if (y == result.Y)
            result.Width = std::int32_t(x - result.X);
    }
}

// False when there is no memory.
bool ReadResult(BlockReader &reader, List<BarcodeResult> &results)
{
    BarcodeResult result = {};
    result.Type = reader.Number<std::int32_t>();
    const std::string_view bytes = reader.Bytes(std::max(reader.Number<std::int32_t>(), 0));
    ReadCorners(reader, result);
    Buffer<char> text = MakeBuffer<char>(bytes.size() + 1, ZERO_FILLED);
    if (!text || !results.Add(result))
        return false;
    // Stops at the first zero byte. Without one, find gives npos and everything is copied, and the
    // extra byte of the buffer ends the string.
    bytes.copy(text.get(), bytes.find('\0'));
    QM_LOG(PLAIN, "Barcode result: %d : %s, (%d, %d), width:%d, high:%d\n", result.Type, text.get(), result.X, result.Y,
           result.Width, result.Height);
    // The buffer gives up the text only after Add has succeeded; until then it frees it by itself.
    results.Last().Text = text.release();
    return true;
}

bool StoreList(const List<BarcodeResult> &results, BarcodeResultList **ppList)
{
    const std::uint32_t unCount = results.Count();
    auto *pList = static_cast<char *>(AllocateMemory(*ppList, LIST_HEAD + unCount * sizeof(BarcodeResult), 0));
    if (!pList)
        return false;
    std::memcpy(pList, &unCount, sizeof unCount);
    std::ranges::copy(results, reinterpret_cast<BarcodeResult *>(pList + LIST_HEAD));
    *ppList = reinterpret_cast<BarcodeResultList *>(pList);
    return true;
}
} // namespace

Outcome ConvertResults(std::span<const std::uint8_t> block, BarcodeResultList **ppList)
{
    WriteEveryPage(ppList, sizeof *ppList); // a fault further down would lose the texts
    BlockReader reader{block};
    const auto unCount = reader.Number<std::uint32_t>();
    List<BarcodeResult> results;
    // A count too large for the list is treated as a lack of memory before any result is read.
    bool bMemory = unCount <= MOST_RESULTS;
    for (std::uint32_t i = 0; i < unCount && bMemory && !reader.bOverrun; ++i)
        bMemory = ReadResult(reader, results);
    if (bMemory && !reader.bOverrun && StoreList(results, ppList))
        return SUCCESS;
    for (const BarcodeResult &result : results)
        FreeMemory(result.Text);
    if (!reader.bOverrun)
        return NO_MEMORY;
    QM_LOG_AT(LOG_API, "Error! The result of the barcode engine is incomplete.\n");
    return SUCCESS;
}
} // namespace barcode
