// The scaled DCT of Arai, Agui and Nakajima in 16-bit fixed point, eight rows or columns at a time. The scale of each
// coefficient is left to the quantisation table. Nothing is rounded.
#pragma once

#include "jpeg/stream/Tables.h"
#include "platform/Intrinsics.h"

namespace jpeg
{
// Signed values, held as unsigned ones so that the sums of a damaged stream may wrap.
using Lanes [[gnu::vector_size(16), gnu::may_alias]] = std::uint16_t;

struct Block {
    Lanes aRows[BLOCK_SIDE];

    using Value [[gnu::may_alias]] = std::int16_t;
    Value &operator[](int i) { return reinterpret_cast<Value *>(aRows)[i]; }
};

// The high half of (x << SHIFT) * FACTOR. The shift comes after the product: black print on white would not survive it
// in 16 bits.
template <std::uint16_t FACTOR, int SHIFT> inline Lanes Times(Lanes x)
{
    const auto high = Lanes(_mm_mulhi_epi16(__m128i(x), _mm_set1_epi16(FACTOR)));
    if constexpr (SHIFT == 0)
        return high;
    else
        return high << SHIFT | (x * FACTOR) >> (16 - SHIFT);
}

inline void Transpose(Block &block)
{
    for (int nRound = 0; nRound < 3; ++nRound) {
        const Block before = block;
        for (int i = 0; i < 4; ++i) {
            const auto upper = __m128i(before.aRows[i]), lower = __m128i(before.aRows[i + 4]);
            block.aRows[2 * i] = Lanes(_mm_unpacklo_epi16(upper, lower));
            block.aRows[2 * i + 1] = Lanes(_mm_unpackhi_epi16(upper, lower));
        }
    }
}

inline void ForwardColumns(Block &block)
{
    Lanes *d = block.aRows;
    const Lanes tmp0 = d[0] + d[7], tmp7 = d[0] - d[7], tmp1 = d[1] + d[6], tmp6 = d[1] - d[6];
    const Lanes tmp2 = d[2] + d[5], tmp5 = d[2] - d[5], tmp3 = d[3] + d[4], tmp4 = d[3] - d[4];

    const Lanes even10 = tmp0 + tmp3, even13 = tmp0 - tmp3, even11 = tmp1 + tmp2, even12 = tmp1 - tmp2;
    const Lanes z1 = Times<23170, 1>(even12 + even13); // 0.707107
    d[0] = even10 + even11, d[4] = even10 - even11;
    d[2] = even13 + z1, d[6] = even13 - z1;

    const Lanes odd10 = tmp4 + tmp5, odd11 = tmp5 + tmp6, odd12 = tmp6 + tmp7;
    const Lanes z5 = Times<25080, 0>(odd10 - odd12); // 0.382683
    const Lanes z2 = Times<17734, 1>(odd10) + z5;    // 0.541196
    const Lanes z4 = Times<21407, 2>(odd12) + z5;    // 1.306563
    const Lanes z3 = Times<23170, 1>(odd11);
    const Lanes z11 = tmp7 + z3, z13 = tmp7 - z3;
    d[5] = z13 + z2, d[3] = z13 - z2;
    d[1] = z11 + z4, d[7] = z11 - z4;
}

inline void InverseColumns(Block &block)
{
    Lanes *d = block.aRows;
    const Lanes even10 = d[0] + d[4], even11 = d[0] - d[4], even13 = d[2] + d[6];
    const Lanes even12 = Times<23170, 2>(d[2] - d[6]) - even13; // 1.414214
    const Lanes tmp0 = even10 + even13, tmp3 = even10 - even13, tmp1 = even11 + even12, tmp2 = even11 - even12;

    const Lanes z13 = d[5] + d[3], z10 = d[5] - d[3], z11 = d[1] + d[7], z12 = d[1] - d[7];
    const Lanes z5 = Times<30274, 2>(z10 + z12);    // 1.847759
    const Lanes odd10 = Times<17734, 2>(z12) - z5;  // 1.082392
    const Lanes odd12 = z5 + Times<21407, 3>(-z10); // 2.613126
    const Lanes tmp7 = z11 + z13, tmp6 = odd12 - tmp7, tmp5 = Times<23170, 2>(z11 - z13) - tmp6, tmp4 = odd10 + tmp5;

    d[0] = tmp0 + tmp7, d[7] = tmp0 - tmp7;
    d[1] = tmp1 + tmp6, d[6] = tmp1 - tmp6;
    d[2] = tmp2 + tmp5, d[5] = tmp2 - tmp5;
    d[4] = tmp3 + tmp4, d[3] = tmp3 - tmp4;
}

// From samples round 0 to quantised coefficients, which are truncated towards 0.
inline void jpgFDCTQuant(Block &block, const JFIFQuantTb &table)
{
    Transpose(block);
    ForwardColumns(block);
    Transpose(block);
    ForwardColumns(block);
    // Dividing in float is exact here: no quotient of 16-bit numbers is so near a whole number as to round to it.
#pragma omp simd
    for (int i = 0; i < BLOCK_SIZE; ++i)
        block[i] = std::int16_t(int(float(block[i]) / float(table.lScaled[i])));
}

// From quantised coefficients to samples round 0, which may lie outside -128 to 127.
inline void jpgDequantIDCT(Block &block, const JFIFQuantTb &table)
{
    constexpr int FRACTION_BITS = 5; // two of the multipliers and three of the transform
    for (int y = 0; y < BLOCK_SIDE; ++y)
        block.aRows[y] *= reinterpret_cast<const Lanes *>(table.lScaled)[y];
    InverseColumns(block);
    Transpose(block);
    InverseColumns(block);
    Transpose(block);
    for (Lanes &row : block.aRows)
        row = Lanes(_mm_srai_epi16(__m128i(row), FRACTION_BITS));
}
} // namespace jpeg
