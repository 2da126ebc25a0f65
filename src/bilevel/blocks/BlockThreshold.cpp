// Every block of the page has a limit, and its pixels below that become black. A block without an edge takes the level
// of the page when it is dark itself. A block on an edge finds a limit of its own and gives it to its neighbours too;
// the highest that reaches a block counts. At the top and at the bottom, where blocks lack neighbours, the limits
// follow from the nearest row that has them.
//
// Neighbours are reached through the rows of the plane: left of the first column lies the end of the row above, right
// of the last one the beginning of the row below.
#include "bilevel/blocks/BlockThreshold.h"

#include "base/Buffer.h"
#include "base/Guard.h"
#include "base/Threads.h"
#include "bilevel/blocks/EdgeMap.h"
#include "bilevel/blocks/EdgePixel.h"
#include "platform/Vectors.h"

#include <algorithm>
#include <cstring>

namespace bilevel
{
namespace
{
// The functions below work on rows of limits. Limit is a byte, except with sensitivity 0: then even white paper is full
// of edges, and a limit, being one above the mean round an edge, can be 256.

template <class Limit> Limit Highest(Limit unOne, Limit unOther)
{
    return unOne > unOther ? unOne : unOther;
}

template <class Limit>
VECTOR_FORMS void StrongLimits(Limit *__restrict pLimits, const std::uint8_t *pEdge, const std::uint8_t *pThumb,
                               int nThumbWidth)
{
#pragma omp simd
    for (int x = 0; x < nThumbWidth; ++x) {
        const std::uint8_t *p = pThumb + x;
        const std::uint16_t unSum = std::uint16_t(p[-nThumbWidth] + p[nThumbWidth] + p[-1] + p[1] + p[0]);
        pLimits[x] = pEdge[x] >= STRONG_EDGE ? Limit(unSum / 5 + 1) : Limit(0);
    }
}

// The highest limit of a block and its four neighbours, or of the nine in a square.
template <class Limit>
VECTOR_FORMS void JoinCrosses(Limit *__restrict pLimits, const Limit *pFound, std::int64_t llStride, int nCount)
{
#pragma omp simd
    for (int x = 0; x < nCount; ++x) {
        const Limit *p = pFound + x;
        const Limit unRow = Highest(Highest(p[-1], p[1]), p[0]);
        pLimits[x] = Highest(Highest(p[-llStride], p[llStride]), unRow);
    }
}

template <class Limit>
VECTOR_FORMS void JoinSquares(Limit *__restrict pLimits, const Limit *pFound, std::int64_t llStride, int nCount)
{
#pragma omp simd
    for (int x = 0; x < nCount; ++x) {
        const Limit *p = pFound + x, *pUp = p - llStride, *pDown = p + llStride;
        const Limit unLeft = Highest(Highest(pUp[-1], pDown[-1]), p[-1]);
        const Limit unMiddle = Highest(Highest(pUp[0], pDown[0]), p[0]);
        const Limit unRight = Highest(Highest(pUp[1], pDown[1]), p[1]);
        pLimits[x] = Highest(Highest(unLeft, unRight), Highest(unMiddle, pLimits[x]));
    }
}

template <class Limit>
VECTOR_FORMS void RaiseDarkBlocks(Limit *__restrict pLimits, const std::uint8_t *pEdge, const std::uint8_t *pThumb,
                                  std::uint8_t byLevel, int nCount)
{
#pragma omp simd
    for (int x = 0; x < nCount; ++x) {
        const std::uint8_t byLimit = pThumb[x] < byLevel ? byLevel : 0;
        pLimits[x] = Highest(pLimits[x], Limit(pEdge[x] == 0 ? byLimit : 0));
    }
}

template <int K, class Limit>
VECTOR_FORMS void WidenLimits(Limit *__restrict pPixels, const Limit *pBlocks, int nBlocks)
{
#pragma omp simd
    for (int x = 0; x < nBlocks; ++x)
        for (int i = 0; i < K; ++i)
            pPixels[x * K + i] = pBlocks[x];
}

struct Planes {
    const std::uint8_t *pThumbnail, *pEdgeMap, *pImage;
    int nWidth, nHeight, nThumbWidth, nThumbHeight, nLevel;
};

template <class Limit> struct BlockPage : Planes {
    // What the blocks on an edge have found for the cross and for the square round them: rows of nThumbWidth, each
    // between two zeros. The first and the last row are not in use, and in the next two nothing is looked for. Null
    // where that is not done.
    Limit *pCross = nullptr, *pSquare = nullptr;

    std::int64_t Stride() const { return nThumbWidth + 2; }
    std::int64_t Place(int y, int x) const { return y * Stride() + x + 1; }
    bool IsPassed(int y) const { return pCross && y >= 3 && y < nThumbHeight - 3; }
    bool IsReached(int y) const { return pCross && y >= 2 && y < nThumbHeight - 2; }
};

template <class Limit> void FindLimits(const BlockPage<Limit> &page, const EdgePixels &weak)
{
    ForRows(page.nThumbHeight - 2, [&](int i) {
        const int y = i + 1, nWidth = page.nThumbWidth;
        for (Limit *pFound : {page.pCross, page.pSquare})
            if (pFound)
                std::fill_n(pFound + page.Place(y, -1), page.Stride(), Limit(0));
        if (!page.IsPassed(y))
            return;
        const std::uint8_t *pEdges = page.pEdgeMap + std::int64_t(y) * nWidth, *pEnd = pEdges + nWidth;
        StrongLimits(page.pCross + page.Place(y, 0), pEdges, page.pThumbnail + std::int64_t(y) * nWidth, nWidth);
        Limit *pFound = (page.pSquare ? page.pSquare : page.pCross) + page.Place(y, 0);
        for (const std::uint8_t *p = pEdges; p < pEnd; ++p) {
            p = static_cast<const std::uint8_t *>(std::memchr(p, WEAK_EDGE, std::size_t(pEnd - p)));
            if (!p)
                break;
            pFound[p - pEdges] = Limit(weak.FindLimit(y, int(p - pEdges)));
        }
    });
}

// What the block at one end of a row gives to its neighbour outside the page.
template <class Limit> Limit LimitBeside(const BlockPage<Limit> &page, int y, int x)
{
    if (!page.IsReached(y))
        return 0;
    const Limit unCross = page.pCross[page.Place(y, x)];
    if (!page.pSquare)
        return unCross;
    const Limit *p = page.pSquare + page.Place(y, x);
    return std::max({unCross, p[-page.Stride()], p[0], p[page.Stride()]});
}

// Pixel rows at the top or at the bottom with the limits of their columns.
template <class Limit> struct Band {
    int nFirst = 0, nEnd = 0;
    Limit *pLimits = nullptr;

    bool Has(int y) const { return y >= nFirst && y < nEnd; }
};

// Gives the limits of the pixels, row by row.
template <int K, class Limit> class LimitRows
{
  public:
    // pScratch: three rows of pixels
    LimitRows(const BlockPage<Limit> &page, const Band<Limit> (&bands)[2], Limit *pScratch)
        : m_page(page), m_bands(bands), m_pBlocks(pScratch), m_pRow(pScratch + page.nWidth),
          m_pRaised(m_pRow + page.nWidth)
    {
    }

    const Limit *Get(int y)
    {
        if (y / K != m_nBlockRow) {
            m_nBlockRow = y / K;
            LoadBlockRow();
        }
        if (m_page.pCross)
            SetEnds(y);
        const Limit *pRow = m_pRow;
        for (const Band<Limit> &band : m_bands) {
            if (!band.Has(y))
                continue;
            for (int x = 0; x < m_page.nWidth; ++x)
                m_pRaised[x] = std::max(pRow[x], band.pLimits[x]);
            pRow = m_pRaised;
        }
        return pRow;
    }

  private:
    void LoadBlockRow()
    {
        if (!m_page.IsReached(m_nBlockRow)) {
            std::fill_n(m_pBlocks, 2 * m_page.nWidth, Limit(0)); // the pixels' row too
            return;
        }
        const std::int64_t llPlace = m_page.Place(m_nBlockRow, 0);
        const std::int64_t llThumb = std::int64_t(m_nBlockRow) * m_page.nThumbWidth;
        JoinCrosses(m_pBlocks, m_page.pCross + llPlace, m_page.Stride(), m_page.nThumbWidth);
        if (m_page.pSquare)
            JoinSquares(m_pBlocks, m_page.pSquare + llPlace, m_page.Stride(), m_page.nThumbWidth);
        if (m_page.IsPassed(m_nBlockRow))
            RaiseDarkBlocks(m_pBlocks, m_page.pEdgeMap + llThumb, m_page.pThumbnail + llThumb,
                            std::uint8_t(m_page.nLevel), m_page.nThumbWidth);
        WidenLimits<K>(m_pRow, m_pBlocks, m_page.nThumbWidth);
    }

    // The columns behind the last block, and at both ends what comes from the rows above and below.
    void SetEnds(int y)
    {
        const int nWidth = m_page.nWidth, nLast = m_page.nThumbWidth - 1, nBehind = (nLast + 1) * K;
        const Limit unFromAbove = LimitBeside(m_page, (y - 1) / K, nLast);
        const Limit unFromBelow = LimitBeside(m_page, (y + 1) / K, 0);
        const Limit unBehind =
            std::max(LimitBeside(m_page, y / K, nLast), Limit(m_page.IsPassed(m_nBlockRow) ? m_page.nLevel : 0));
        for (int x = 0; x < K; ++x)
            m_pRow[x] = x < K - (nWidth - nBehind) ? std::max(m_pBlocks[0], unFromAbove) : m_pBlocks[0];
        for (int x = nWidth - K; x < nWidth; ++x)
            m_pRow[x] = std::max(x < nBehind ? m_pBlocks[nLast] : unBehind, unFromBelow);
    }

    const BlockPage<Limit> &m_page;
    const Band<Limit> (&m_bands)[2];
    Limit *const m_pBlocks, *const m_pRow, *const m_pRaised;
    int m_nBlockRow = -1;
};

// The limits of a band, from left to right. Each column takes what separates the black pixels of the reference row from
// the white ones there; the columns before may have blackened some of these.
//
// pScratch: four rows of pixels and one more
template <int K, class Limit>
void FillBand(const BlockPage<Limit> &page, const Band<Limit> (&bands)[2], Band<Limit> &band, int nFirst,
              int nReference, Limit *pScratch)
{
    const int nWidth = page.nWidth;
    Limit *pLimits = band.pLimits, *pReference = pScratch + 3 * std::int64_t(nWidth);
    LimitRows<K, Limit> rows(page, bands, pScratch);
    std::copy_n(rows.Get(nReference), nWidth, pReference);
    pReference[nWidth] = rows.Get(nReference + 1)[0]; // the last column looks at this one too

    band.nFirst = nFirst;
    band.nEnd = nFirst + page.nHeight - K * (page.nThumbHeight - 3);
    const std::uint8_t *pPixels = page.pImage + std::int64_t(nReference) * nWidth;
    std::uint8_t byLimit = 0;
    for (int nColumn = 0; nColumn < page.nThumbWidth * K; nColumn += K) {
        int nDark = 0, nLight = 255;
        for (int x = std::max(nColumn - 2, 0); x <= nColumn + 2; ++x) {
            if (pPixels[x] < pReference[x])
                nDark = std::max<int>(nDark, pPixels[x]);
            else
                nLight = std::min<int>(nLight, pPixels[x]);
        }
        byLimit = std::uint8_t(nLight == 255 || nLight - 20 < nDark + 15 ? nDark + 15 : nLight - 20);
        std::fill_n(pLimits + nColumn, K, byLimit);
        if (band.Has(nReference))
            for (int x = nColumn; x < nColumn + K; ++x)
                pReference[x] = std::max<Limit>(pReference[x], byLimit);
        if (nColumn == 0 && band.Has(nReference + 1))
            pReference[nWidth] = std::max<Limit>(pReference[nWidth], byLimit);
    }
    std::fill(pLimits + page.nThumbWidth * K, pLimits + nWidth, byLimit);
}

// Packs eight pixels into a byte, the first one highest: 1 for those that reach their limit.
template <class Limit>
VECTOR_FORMS void PackRow(std::uint8_t *pDst, const std::uint8_t *pPixels, const Limit *pLimits, int nBytes)
{
    constexpr int RUN = 64;
    std::uint8_t abyWhite[8 * RUN];
    for (int nDone = 0; nDone < nBytes; nDone += RUN, pPixels += 8 * RUN, pLimits += 8 * RUN) {
        const int nCount = std::min(RUN, nBytes - nDone);
#pragma omp simd
        for (int i = 0; i < 8 * nCount; ++i)
            abyWhite[i] = pPixels[i] >= pLimits[i];
        for (int i = 0; i < nCount; ++i) {
            std::uint64_t ullWhite;
            std::memcpy(&ullWhite, abyWhite + 8 * i, sizeof ullWhite);
            pDst[nDone + i] = std::uint8_t(ullWhite * 0x8040201008040201 >> 56);
        }
    }
}

// Where a row ends in the middle of a byte, or before the last byte, the rest is fill.
struct Output {
    std::uint8_t *pDst;
    int nBytesPerLine;
    std::uint8_t byFill;

    template <class Limit> void PutRow(int y, const std::uint8_t *pPixels, const Limit *pLimits, int nWidth) const
    {
        std::uint8_t *pRow = pDst + std::int64_t(y) * nBytesPerLine;
        const int nFull = std::min(nWidth / 8, nBytesPerLine), nRest = nWidth % 8;
        PackRow(pRow, pPixels, pLimits, nFull);
        if (nFull == nBytesPerLine)
            return;
        std::uint8_t byLast = byFill >= 127 ? 0xFF >> nRest : 0;
        for (int i = 0; i < nRest; ++i)
            if (pPixels[8 * nFull + i] >= pLimits[8 * nFull + i])
                byLast |= 0x80 >> i;
        pRow[nFull] = byLast;
        std::memset(pRow + nFull + 1, byFill, std::size_t(nBytesPerLine - nFull - 1));
    }
};

template <int K, class Limit>
bool PutPage(const BlockPage<Limit> &page, const Band<Limit> (&bands)[2], Limit *pScratch, int nParts,
             const Output &output)
{
    return !Guarded([&] {
        ForRows(nParts, [&](int i) {
            LimitRows<K, Limit> limits(page, bands, pScratch + 3 * std::int64_t(page.nWidth) * i);
            const std::int64_t llBlockRows = page.nThumbHeight + 1; // one for the rows left over
            const int nEnd = std::min(int(llBlockRows * (i + 1) / nParts) * K, page.nHeight);
            for (int y = int(llBlockRows * i / nParts) * K; y < nEnd; ++y)
                output.PutRow(y, page.pImage + std::int64_t(y) * page.nWidth, limits.Get(y), page.nWidth);
        });
    });
}

// Lets the blocks look for limits; found is what they are kept in. False without memory.
template <int K, class Limit> bool PassBlocks(BlockPage<Limit> &page, int nEdgeParam, Buffer<Limit> &found)
{
    const EdgePixels weak(page.pThumbnail, page.pEdgeMap, page.pImage, page.nThumbWidth, page.nWidth, K, nEdgeParam);
    const std::int64_t llRows = page.nThumbHeight;
    found = MakeRows<Limit>(weak.IsForSquare() ? 2 * llRows : llRows, page.Stride());
    if (!found)
        return false;
    page.pCross = found.get();
    if (weak.IsForSquare())
        page.pSquare = found.get() + llRows * page.Stride();
    FindLimits(page, weak);
    return true;
}

template <int K, class Limit>
std::int32_t ThresholdPage(const Planes &planes, const Output &output, int nSensitivity, int nEdgeParam)
{
    BlockPage<Limit> page{planes};
    const int nWidth = page.nWidth, nParts = 4 * TeamSize();
    const Buffer<Limit> scratch = MakeRows<Limit>(3 * std::int64_t(nParts + 1), nWidth);
    const Buffer<Limit> bandLimits = MakeRows<Limit>(2, nWidth);
    Buffer<Limit> found;
    if (!scratch || !bandLimits)
        return ERR_LOWMEMORY;
    Band<Limit> bands[2]{{0, 0, bandLimits.get()}, {0, 0, bandLimits.get() + nWidth}};
    if (page.nThumbWidth < 3 || page.nThumbHeight < 6) { // too small for blocks: one band with the page's level
        std::fill_n(bands[0].pLimits, nWidth, Limit(page.nLevel));
        bands[0].nEnd = page.nHeight;
    } else {
        const bool bBlocks = nSensitivity < 128 && page.nThumbHeight > 6;
        if (bBlocks && !PassBlocks<K>(page, nEdgeParam, found))
            return ERR_LOWMEMORY;
        const int nBottom = bBlocks ? K * (page.nThumbHeight - 3) : 3 * K;
        FillBand<K>(page, bands, bands[0], nBottom, nBottom - 1, scratch.get());
        FillBand<K>(page, bands, bands[1], 0, 3 * K, scratch.get());
    }
    return PutPage<K>(page, bands, scratch.get(), nParts, output) ? 0 : ERR_EXCEPTION;
}

template <int K>
std::int32_t ThresholdBlocks(const std::uint8_t *pThumbnail, const std::uint8_t *pEdgeMap, const std::uint8_t *pImage,
                             std::uint8_t *pDst, const NIDATA &ni, int nLevel, int nEdgeParam)
{
    const int nWidth = int(ni.InImage.Pixel), nHeight = int(ni.InImage.Line);
    const Planes planes{pThumbnail, pEdgeMap, pImage, nWidth, nHeight, nWidth / K, nHeight / K, nLevel};
    const NIBWOUTPUT &bw = ni.OutImage.BW;
    const Output output{pDst, bw.BytesPerLine, bw.BackgroundColor};
    const auto pfnThreshold = bw.Sensitivity == 0 ? ThresholdPage<K, std::uint16_t> : ThresholdPage<K, std::uint8_t>;
    return pfnThreshold(planes, output, bw.Sensitivity, nEdgeParam);
}
} // namespace

std::int32_t ThresholdBlock200dpi(const std::uint8_t *pThumbnail, const std::uint8_t *pEdgeMap,
                                  const std::uint8_t *pImage, std::uint8_t *pDst, const NIDATA *pNi, int nLevel,
                                  int nEdgeParam)
{
    return ThresholdBlocks<2>(pThumbnail, pEdgeMap, pImage, pDst, *pNi, nLevel, nEdgeParam);
}

std::int32_t ThresholdBlock300dpi(const std::uint8_t *pThumbnail, const std::uint8_t *pEdgeMap,
                                  const std::uint8_t *pImage, std::uint8_t *pDst, const NIDATA *pNi, int nLevel,
                                  int nEdgeParam)
{
    return ThresholdBlocks<3>(pThumbnail, pEdgeMap, pImage, pDst, *pNi, nLevel, nEdgeParam);
}

std::int32_t ThresholdBlock600dpi(const std::uint8_t *pThumbnail, const std::uint8_t *pEdgeMap,
                                  const std::uint8_t *pImage, std::uint8_t *pDst, const NIDATA *pNi, int nLevel,
                                  int nEdgeParam)
{
    return ThresholdBlocks<4>(pThumbnail, pEdgeMap, pImage, pDst, *pNi, nLevel, nEdgeParam);
}

std::int32_t ThresholdBlockNdpi(const std::uint8_t *pThumbnail, const std::uint8_t *pEdgeMap,
                                const std::uint8_t *pImage, std::uint8_t *pDst, const NIDATA *pNi, int nLevel,
                                int nEdgeParam)
{
    return ThresholdBlocks<8>(pThumbnail, pEdgeMap, pImage, pDst, *pNi, nLevel, nEdgeParam);
}
} // namespace bilevel
