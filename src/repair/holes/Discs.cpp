/*
 * Counts edge pixels under boxes and discs from running sums. The constructor sums each mask row
 * once; a count then adds, row by row, the difference between the sums at a span's two ends. Disc
 * spans come from a table built at compile time.
 */
#include "repair/holes/Discs.h"

#include "base/Threads.h"

namespace holes
{
// A pixel belongs to a disc when its centre does. Coordinates are doubled, so that the disc's centre is a whole number.
constexpr decltype(DISC_INSETS) DISC_INSETS = [] {
    std::remove_const_t<decltype(DISC_INSETS)> insets = {};
    for (int d = SMALLEST_DISC; d <= LARGEST_DISC; ++d) {
        const auto square = [d](int i) { return (2 * i - d + 1) * (2 * i - d + 1); };
        for (int y = 0; y < d; ++y) {
            int x = 0;
            // For d = 20 and y = 0, square(y) is 361, which leaves 39 for square(x): x = 6 gives
            // 49, x = 7 gives 25, so the inset is 7.
            while (square(x) + square(y) > d * d)
                ++x;
            insets[d][y] = std::uint8_t(x);
        }
    }
    return insets;
}();

EdgeCounts::EdgeCounts(const ConstPage &edgeMask)
    : m_page(BoxOf(edgeMask)), m_sums(MakePage(edgeMask.nWidth + ABREAST, edgeMask.nHeight))
{
    if (!m_sums)
        return;
    ForRows(edgeMask.nHeight, [&, nWidth = edgeMask.nWidth](int y) {
        const std::uint8_t *pMask = edgeMask.Row(y);
        std::uint8_t *pSums = m_sums.Row(y), bySum = 0;
        for (int x = 0; x < nWidth; ++x) {
            pSums[x] = bySum;
            bySum += pMask[x] & PHR_MASK_EDGE;
        }
        // Repeats the row's total past the edge, so that shifted discs read within the row.
        std::fill_n(pSums + nWidth, ABREAST, bySum);
    });
}

Tally EdgeCounts::Of(const Box &box) const
{
    Tally tally;
    for (int y = box.top; y <= box.bottom; ++y)
        tally = tally + OfSpan(y, box.left, box.right);
    return tally;
}

Tally EdgeCounts::Of(const Disc &disc, Half half) const
{
    Tally tally;
    disc.ForSpans(half, [&](int y, int xLeft, int xRight) { tally = tally + OfSpan(y, xLeft, xRight); });
    return tally;
}

Tally EdgeCounts::OfUnion(const Disc &first, const Disc &second) const
{
    Tally tally = Of(first) + Of(second);
    const Box shared = first.Bounds().Within(second.Bounds());
    // Shared pixels were counted twice; rows where only the bounding boxes meet give xLeft >
    // xRight.
    for (int y = shared.top; y <= shared.bottom; ++y) {
        const int xLeft = std::max(first.Left(y), second.Left(y)), xRight = std::min(first.Right(y), second.Right(y));
        if (xLeft <= xRight)
            tally = tally - OfSpan(y, xLeft, xRight);
    }
    return tally;
}

EdgeCounts::Abreast EdgeCounts::OfDiscsAbreast(const Disc &first) const
{
    Abreast counts = {};
    first.ForSpans(Half::BOTH, [&](int y, int xLeft, int xRight) {
        const std::uint8_t *pLeft = m_sums.Row(y) + xLeft, *pRight = m_sums.Row(y) + xRight + 1;
#pragma omp simd
        // The cast undoes a wrap: 3 - 250 is -247 as an int, but 9 as a byte.
        for (int i = 0; i < ABREAST; ++i)
            counts[i] += std::uint8_t(pRight[i] - pLeft[i]);
    });
    return counts;
}
} // namespace holes
