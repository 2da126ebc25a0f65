// One row of a sample image from two rows of the source.
#pragma once

#include "crop/samples/Pixels.h"

#include <cstdint>

namespace crop
{
// The length of the chroma vector, 182 at most.
std::uint8_t ChromaAmount(int nCb, int nCr);

struct RowPair {
    const std::uint8_t *pUpper, *pLower;
};

// For each sample, where in a row its two pixels begin.
struct SampleColumns {
    const int *pnFirst, *pnSecond;
    int nCount;
};

class RowSampler
{
  public:
    RowSampler(SampleColumns columns, int nSourceWidth, Format format);

    void Luminance(RowPair rows, std::uint8_t *pOut) const;
    // Of colour rows, and of each sample's first column only.
    void Chroma(RowPair rows, int nCbStep, int nCrStep, std::uint8_t *pOut) const;

  private:
    SampleColumns m_columns;
    PixelReader m_pixels;
    int m_nInVectors = 0; // the first so many samples are made eight at a time
};
} // namespace crop
