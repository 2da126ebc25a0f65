// Print in a photograph. Each block with some contrast is parted at its own mean, and its dark pixels are weighed by
// how far they lie from the top and the bottom, where shadows of the page's edges would pass for print.
#include "enhance/gray/PhotoLog.h"
#include "enhance/gray/PhotoSample.h"

#include <algorithm>
#include <span>

namespace toning
{
namespace
{
constexpr int MAX_BLOCK_SIDE = 20; // that of the largest sample

using Block = std::span<const std::uint8_t>;

// Beyond the sample its last row and column go on. Clipped black is fill, and counts as white.
void ReadBlock(std::uint8_t *pBlock, const ConstPage &sample, int xFrom, int yFrom, int nSide)
{
    for (int y = yFrom; y < yFrom + nSide; ++y) {
        const std::uint8_t *pRow = sample.Row(std::min(y, sample.nHeight - 1));
        for (int x = xFrom; x < xFrom + nSide; ++x) {
            const std::uint8_t byLevel = pRow[std::min(x, sample.nWidth - 1)];
            *pBlock++ = byLevel ? byLevel : 255;
        }
    }
}

int MeanOf(Block block)
{
    int nSum = 0;
    for (const std::uint8_t byLevel : block)
        nSum += byLevel;
    return nSum / int(block.size());
}

bool IsFlat(Block block, int nMean, int nTopHighlight)
{
    const int nPixels = int(block.size());
    int nSquares = 0;
    for (const std::uint8_t byLevel : block)
        nSquares += (byLevel - nMean) * (byLevel - nMean);
    if (nSquares <= 25 * nPixels)
        return true;
    if (nSquares > 100 * nPixels || std::ranges::max(block) + 1 >= nTopHighlight)
        return false;

    std::array<std::uint8_t, MAX_BLOCK_SIDE * MAX_BLOCK_SIDE> sorted;
    std::sort(sorted.begin(), std::ranges::copy(block, sorted.begin()).out);
    const int nQuartiles = sorted[(3 * nPixels >> 2) - 1] - sorted[(nPixels >> 2) - 1];
    return nQuartiles + sorted[nPixels - 1] - sorted[0] <= 100;
}

// Adds up the weights of the dark pixels. The arithmetic is unsigned on purpose: on a page that is nearly all fill, the
// lower bounds wrap round to huge values and no row passes them.
struct Evidence {
    std::uint32_t unWidth, unHeight;
    std::uint32_t unBodyHeight; // without the fill rows
    std::uint32_t unMarginX = std::max(unWidth / 9, 1u), unMarginY = std::max(unHeight / 9, 1u);
    std::uint32_t unEnough = (unWidth + unHeight) * 10;
    std::uint32_t unWeight = 0, unDark = 0, unInner = 0;

    void Add(std::uint32_t x, std::uint32_t y)
    {
        ++unDark;
        if (y < unMarginY || y > unBodyHeight - unMarginY) {
            ++unWeight;
        } else if (x >= unWidth) {
            unWeight += WeightOfRow(y, unBodyHeight);
        } else if (x > unMarginX && x < unWidth - unMarginX) {
            unWeight += WeightOfRow(y, unHeight);
            ++unInner;
        } else {
            unWeight += FULL_WEIGHT;
        }
    }

    bool IsBeyondDoubt(std::uint32_t y) const
    {
        return unWeight >= 2 * unEnough && unDark >= unWidth * unHeight / 50 && y < unHeight - 2 * unMarginY &&
               unInner > unDark / 3;
    }

    bool IsEnough() const { return (unWeight >= unEnough && unInner >= unDark / 2) || unWeight > 20 * unEnough; }

    static constexpr std::uint32_t FULL_WEIGHT = 21;

    std::uint32_t WeightOfRow(std::uint32_t y, std::uint32_t unBottom) const
    {
        for (std::uint32_t unMargins = 2; unMargins <= 4; ++unMargins)
            if (y < unMargins * unMarginY || y > unBottom - unMargins * unMarginY)
                return 5 * unMargins - 4;
        return FULL_WEIGHT;
    }
};
} // namespace

bool CheckWord(const ConstPage &sample, int nFillRows, int nTopHighlight)
{
    const LogScope scope(LOG_PHOTO_STEP, LOG_HERE, PHOTO_STEP);
    const int nShortSide = std::min(sample.nWidth, sample.nHeight), nBodyHeight = sample.nHeight - nFillRows;
    const int nSide = nShortSide > 1000 ? std::min(nShortSide / 150, MAX_BLOCK_SIDE) : std::min(nShortSide, 10);
    Evidence evidence{std::uint32_t(sample.nWidth), std::uint32_t(sample.nHeight), std::uint32_t(nBodyHeight)};
    std::array<std::uint8_t, MAX_BLOCK_SIDE * MAX_BLOCK_SIDE> levels;
    const Block block(levels.data(), std::size_t(nSide * nSide));

    for (int y = 0; y < nBodyHeight - 1; y += nSide)
        for (int x = 0; x < sample.nWidth; x += nSide) {
            ReadBlock(levels.data(), sample, x, y, nSide);
            const int nMean = MeanOf(block);
            if (IsFlat(block, nMean, nTopHighlight))
                continue;
            for (int i = 0; i < nSide * nSide; ++i)
                if (block[i] < nMean)
                    evidence.Add(x + i % nSide, y + i / nSide);
            if (evidence.IsBeyondDoubt(y))
                return true;
        }
    QM_LOG_AT(LOG_PHOTO_VALUES, "sum=%u, countall=%u\n", evidence.unWeight, evidence.unDark);
    return evidence.IsEnough();
}
} // namespace toning
