// Quantisation and Huffman tables: as a stream holds them, as the own codec works with them, and its defaults.
#pragma once

#include <array>
#include <cstdint>

namespace jpeg
{
constexpr int BLOCK_SIDE = 8, BLOCK_SIZE = 64;

// The place in a block, row by row, of each coefficient in the order of the stream.
inline constexpr std::array<std::uint8_t, BLOCK_SIZE> ZIGZAG = {
    0,  1,  8,  16, 9,  2,  3,  10, 17, 24, 32, 25, 18, 11, 4,  5,  12, 19, 26, 33, 40, 48,
    41, 34, 27, 20, 13, 6,  7,  14, 21, 28, 35, 42, 49, 56, 57, 50, 43, 36, 29, 22, 15, 23,
    30, 37, 44, 51, 58, 59, 52, 45, 38, 31, 39, 46, 53, 60, 61, 54, 47, 55, 62, 63};

struct JFIFQuantTb {
    bool bPresent = false;
    std::uint8_t byValue[BLOCK_SIZE] = {};             // row by row
    alignas(16) std::int16_t lScaled[BLOCK_SIZE] = {}; // with the factors that the fast DCT leaves out
};

// Shifts for jpgBuildQuantTb: multipliers with two bits of fraction, and divisors that are eight times too large.
constexpr int SHIFT_DECODING = 12, SHIFT_ENCODING = 11;
void jpgBuildQuantTb(JFIFQuantTb &table, int nShift);

constexpr int LONGEST_CODE = 16, FAST_CODE_BITS = 10;

struct HuffSymbol {
    std::uint8_t byLength = 0; // of its code; 0 for none
    std::uint8_t byValue = 0;
};

struct JFIFHuffTb {
    int lCount = 0;                         // 0: the slot is empty
    std::uint8_t byBits[LONGEST_CODE] = {}; // how many codes have 1, 2, ... bits
    std::uint8_t byHuffVal[256] = {};       // the symbols in the order of their codes

    // For encoding, by symbol.
    std::uint16_t wCode[256] = {};
    std::uint8_t byCodeLen[256] = {};

    // For decoding: short codes by the next bits; for each length the first code that is too large, and what turns a
    // code into its place in byHuffVal.
    HuffSymbol aFast[1 << FAST_CODE_BITS];
    int anCodeEnd[LONGEST_CODE + 1] = {}, anIndexOffset[LONGEST_CODE + 1] = {};
};

// Fills the forms for coding. False when there are more codes of a length than it has room for.
bool jpgBuildHuffTb(JFIFHuffTb &table);

// The tables that ITU-T T.81 suggests, for slot 0, luminance, or 1, chrominance. The quality goes from 0 to 100.
void jpgInitBaselineDCTHuffmanTb(JFIFHuffTb &dc, JFIFHuffTb &ac, int nSlot);
void jpgInitBaselineDCTQuantTb(JFIFQuantTb &table, int nSlot, int nQuality);
} // namespace jpeg
