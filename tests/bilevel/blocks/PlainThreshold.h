// The first threshold method as one would write it down, block by block and without regard to time. The tests hold the
// library's own, which works on whole rows, against it.
#pragma once

#include "Quillmarch.h"

#include <cstdint>
#include <vector>

struct PlainThreshold {
    PlainThreshold(const std::uint8_t *pSrc, const NIDATA &ni);

    void Reduce(int nMean, bool bGamma); // gray, thumbnail and nBlackPoint
    void MarkEdges(int nSensitivity);    // edges and nEdgeParam
    void Threshold(int nLevel, int nEdgeParam);

    const std::uint8_t *const pSrc;
    const NIDATA ni;
    const int nWidth, nHeight;
    const int k; // pixels to a side of a block
    const int nThumbWidth, nThumbHeight;
    std::vector<std::uint8_t> gray, thumbnail, edges;
    std::vector<std::uint8_t> result; // 0 or 255 a pixel
    int nBlackPoint = 0, nEdgeParam = 0;

  private:
    std::uint8_t GrayAt(int x, int y) const;
    void ThresholdMarked(int x, int y, int nEdgeParam);
    bool LocalThreshold(const std::uint8_t *pBlock, int nMean, int *pnThreshold) const;
    void Blacken(int nRow, int nColumn, int nRows, int nColumns, int nBelow);
    void FillBand(int nFirst, int nReference);
};
