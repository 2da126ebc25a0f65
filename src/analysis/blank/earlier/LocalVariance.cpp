// How much of a page stands out of its surroundings. Small blocks with real contrast are cut into black and white below
// their own mean, all others are white; the result is scored much as Group 4 would code it.
#include "analysis/blank/Converters.h"
#include "analysis/blank/earlier/Steps.h"
#include "base/Threads.h"
#include "bilevel/g4/G4Encoder.h"

#include <atomic>
#include <cmath>
#include <cstring>

namespace blank
{
namespace
{
constexpr std::uint8_t WHITE = 0, BLACK = 1;
constexpr double LEAST_SPREAD = 10.0; // standard deviation of a block with content
constexpr double LEAST_SPREAD_ON_BRIGHT_GROUND = 20.0;

// A square of the page. Where it reaches beyond, the last column and row are repeated.
struct Block {
    const ConstPage &gray;
    int nLeft, nTop, nSide;

    template <class Visit> void ForEachLevel(Visit visit) const
    {
        const int nInside = std::min(nSide, gray.nWidth - nLeft);
        for (int y = nTop; y < nTop + nSide; ++y) {
            const std::uint8_t *pRow = gray.Row(std::min(y, gray.nHeight - 1)) + nLeft;
            for (int x = 0; x < nInside; ++x)
                visit(pRow[x]);
            for (int x = nInside; x < nSide; ++x)
                visit(pRow[nInside - 1]);
        }
    }
};

// The lowest level, from 1 on, up to which there are nRank pixels.
int LevelOfRank(const Histogram &histogram, int nRank)
{
    int nLevel = 1;
    for (int nBelow = histogram[0]; nBelow + histogram[nLevel] < nRank; ++nLevel)
        nBelow += histogram[nLevel];
    return nLevel;
}

// The brightest level that is black in the block; nothing for one without content.
std::optional<int> CutOf(const Block &block, double dLeastSpread)
{
    const int nArea = block.nSide * block.nSide;
    std::int64_t llSum = 0, llSquares = 0;
    block.ForEachLevel([&](int nLevel) {
        llSum += nLevel;
        llSquares += nLevel * nLevel;
    });
    const std::int64_t llMean = llSum / nArea;
    const double dSpread = std::sqrt(double((nArea * llMean - 2 * llSum) * llMean + llSquares) * (1.0 / nArea));
    if (dSpread <= LEAST_SPREAD)
        return {};

    Histogram histogram = {};
    int nDarkest = 255, nBrightest = 0;
    block.ForEachLevel([&](int nLevel) {
        ++histogram[nLevel];
        nDarkest = std::min(nDarkest, nLevel);
        nBrightest = std::max(nBrightest, nLevel);
    });
    const int nMiddleHalf = LevelOfRank(histogram, 3 * nArea / 4) - LevelOfRank(histogram, nArea / 4);
    if (nMiddleHalf + nBrightest - nDarkest <= 200 && (dSpread <= dLeastSpread || llMean >= 200))
        return {};
    return int(llMean) - (nMiddleHalf < 50 ? 20 : 10);
}

void CutBlockRow(const ConstPage &gray, int nTop, int nSide, double dLeastSpread, const Page &tones)
{
    const int nEnd = std::min(nTop + nSide, gray.nHeight);
    std::fill(tones.Row(nTop), tones.Row(nEnd), WHITE);
    if (nTop == gray.nHeight - 1)
        return;
    for (int nLeft = 0; nLeft < gray.nWidth; nLeft += nSide)
        if (const std::optional<int> cut = CutOf({gray, nLeft, nTop, nSide}, dLeastSpread))
            for (int y = nTop; y < nEnd; ++y)
                for (int x = nLeft; x < std::min(nLeft + nSide, gray.nWidth); ++x)
                    tones.Row(y)[x] = gray.Row(y)[x] > *cut ? WHITE : BLACK;
}

// The first pixel of that tone behind xAfter, or the width.
int NextOfTone(const std::uint8_t *pRow, int nWidth, int xAfter, int nTone)
{
    const void *pFound = xAfter < nWidth ? std::memchr(pRow + xAfter + 1, nTone, nWidth - xAfter - 1) : nullptr;
    return pFound ? int(static_cast<const std::uint8_t *>(pFound) - pRow) : nWidth;
}

// Not the code of T.6: a run above is passed when it ends behind the change, not before it, so a row under a white one
// costs next to nothing. The limits of a blank page were found with this measure.
int ScoreOfRow(const std::uint8_t *pRow, const std::uint8_t *pAbove, int nWidth)
{
    constexpr int PASS_BITS = 4, HORIZONTAL_BITS = 3, VERTICAL_BITS[] = {1, 3, 6, 7};
    int nScore = 0, nTone = WHITE;
    for (int xDone = -1;;) {
        const int xChange = NextOfTone(pRow, nWidth, xDone, !nTone);
        if (xChange == nWidth)
            return std::max(nScore, 1);
        const int xAbove = NextOfTone(pAbove, nWidth, xDone, !nTone);
        const int xAboveEnd = NextOfTone(pAbove, nWidth, xAbove, nTone);
        const bool bAboveRunsOut = xAbove < nWidth && xAboveEnd == nWidth;
        if (!bAboveRunsOut && xAboveEnd > xChange) {
            nScore += PASS_BITS;
            xDone = xAboveEnd;
        } else if (const int nDistance = std::abs(xChange - xAbove); nDistance <= 3) {
            nScore += VERTICAL_BITS[nDistance];
            xDone = xChange;
            nTone = !nTone;
        } else {
            const int xEnd = NextOfTone(pRow, nWidth, xChange, nTone);
            nScore += HORIZONTAL_BITS + G4RunBits(false, xChange - xDone) + G4RunBits(true, xEnd - xChange);
            xDone = xEnd;
        }
    }
}

int LeastScoreOfContent(const ConstPage &gray)
{
    const int nLongerSide = std::max(gray.nWidth, gray.nHeight);
    return nLongerSide >= 1000 ? 3 * 8192 : nLongerSide > 500 ? 2 * 8192 : gray.nWidth * gray.nHeight / 10;
}
} // namespace

std::optional<std::int64_t> ContentScore(const ConstPage &gray, int nGroundLevel)
{
    const PageBuffer tones = MakePage(gray.nWidth, gray.nHeight);
    if (!tones)
        return {};
    const int nShorterSide = std::min(gray.nWidth, gray.nHeight);
    const int nSide = nShorterSide > 1000 ? nShorterSide / 150 : 10;
    const double dLeastSpread = nGroundLevel >= 160 ? LEAST_SPREAD_ON_BRIGHT_GROUND : LEAST_SPREAD;
    ForRows((gray.nHeight + nSide - 1) / nSide,
            [&](int i) { CutBlockRow(gray, i * nSide, nSide, dLeastSpread, tones); });

    std::atomic<std::int64_t> llScore = 0;
    ForBands(tones.nHeight - 1, [&](int yFrom, int yTo) {
        std::int64_t llBand = 0;
        for (int y = yFrom; y < yTo; ++y)
            llBand += ScoreOfRow(tones.Row(y + 1), tones.Row(y), tones.nWidth);
        llScore += llBand;
    });
    return llScore;
}

BlankVerdict statistics(const ConstPage &gray, int nGroundLevel)
{
    LogScope scope(LOG_TEST, LOG_HERE, TEST_STEP);
    const std::optional<std::int64_t> score = ContentScore(gray, nGroundLevel);
    if (!score)
        return LogVerdict(scope, LOW_MEMORY);
    QM_LOG(TEST_VALUES, "a1=-1,a2=-1,b1=-1,b2=-1,g4Code=%ld\n", *score);
    return LogVerdict(scope, BlankIf(*score < LeastScoreOfContent(gray)));
}
} // namespace blank
