// Stands in for "DynamicBarcode.dll". The type that is asked for tells it what to do.
#include "DynamicBarcode.h"

#include <cstdlib>
#include <cstring>
#include <initializer_list>
#include <string>

namespace
{
template <class T> std::string Bytes(std::initializer_list<T> values)
{
    return {reinterpret_cast<const char *>(values.begin()), values.size() * sizeof(T)};
}

// Type, text length, text, number of points, then x and y of each. The text has no terminator:
// "12345" with three points takes 4 + 4 + 5 + 4 + 24 = 41 bytes.
std::string Barcode(int nType, const std::string &text, std::initializer_list<float> corners)
{
    return Bytes({nType, int(text.size())}) + text + Bytes({int(corners.size() / 2)}) + Bytes(corners);
}

// Zero bytes count as well, so the answer shows the bitmap exactly as it arrived.
std::string Hex(const void *pBytes, std::uint32_t unSize)
{
    std::string text;
    for (const unsigned char by : std::string(static_cast<const char *>(pBytes), unSize))
        text += {"0123456789abcdef"[by >> 4], "0123456789abcdef"[by & 15]};
    return text;
}
} // namespace

extern "C" QMBarcodeSearch Search;

__attribute__((no_sanitize("undefined"))) void *Search(void *pBitmap, std::uint32_t unSize, std::int32_t lZero,
                                                       std::int32_t lLeft, std::int32_t lTop, std::int32_t lRight,
                                                       std::int32_t lBottom, std::int32_t lType, std::uint32_t *punSize,
                                                       std::int32_t l240)
{
    // Volatile, so that the null read below is really made and brings the process down.
    void **volatile ppNowhere = nullptr;
    if (lType == CRASH)
        return *ppNowhere;
    if (lType == FIND_NOTHING || lZero != 0 || *punSize != unSize || l240 != 240)
        return nullptr;
    const float fLeft = float(lLeft), fTop = float(lTop);
    // The type is the index, so it must be 0 to 4 by now. The answers are an echo of the
    // arguments, three barcodes with odd texts, places and a negative length, none, a negative
    // count, and a text that claims more bytes than follow.
    const std::string answers[] = {
        Bytes({1}) + Barcode(lType, Hex(pBitmap, unSize), {fLeft, fTop, float(lRight), fTop, fLeft, float(lBottom)}),
        Bytes({3}) + Barcode(7, "12345", {10.7f, 20.2f, 110.0f, 20.9f, 10.2f, 60.0f}) +
            Barcode(8, {"ab\0cd", 5}, {-3.9f, 1e30f}) + Bytes({9, -5, 1}) + Bytes({1.0f, 2.0f}),
        Bytes({0}),
        Bytes({-1}),
        Bytes({2}) + Barcode(7, "12345", {1, 2}) + Bytes({7, 1000000}),
    };
    const std::string &answer = answers[lType];
    // The size is not reported, so the reader has to find the end from the counts and lengths
    // inside.
    return std::memcpy(std::malloc(answer.size()), answer.data(), answer.size());
}
