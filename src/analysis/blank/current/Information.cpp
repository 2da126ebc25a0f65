// Information points: the pixels of the reduced page that differ from the one to their right or below.
#include "analysis/blank/current/Analysis.h"

#include <cstdlib>

namespace blank
{
namespace
{
// The mean level of 5 x 5 pixels (0.04 is 1/25).
int MeanOfBlock(const ConstPage &reduced, int xLeft, int yTop)
{
    int nSum = 0;
    for (int y = yTop; y < yTop + 5; ++y)
        for (int x = xLeft; x < xLeft + 5; ++x)
            nSum += LevelNear(reduced, x, y);
    return int(nSum * 0.04);
}

// True when some side of the page has another tone than the paper, unless three or all four sides share that tone, as a
// frame does.
bool HasOddEdge(const ConstPage &reduced, int nPaper)
{
    const int xMiddle = reduced.nWidth / 2 + 5, yMiddle = reduced.nHeight / 2;
    const int anRing[] = {MeanOfBlock(reduced, xMiddle, 0), MeanOfBlock(reduced, xMiddle, reduced.nHeight - 5),
                          MeanOfBlock(reduced, reduced.nWidth - 5, yMiddle), MeanOfBlock(reduced, 0, yMiddle)};
    const auto isFar = [&](int i) { return std::abs(anRing[i % 4] - nPaper) > 10; };
    const auto areFarAndAlike = [&](int i, int j) {
        return isFar(i) && isFar(j) && std::abs(anRing[i % 4] - anRing[j % 4]) < 10;
    };
    bool bAnyFar = false, bAllRound = true, bThreeSides = false;
    for (int i = 0; i < 4; ++i) {
        bAnyFar |= isFar(i);
        bAllRound &= areFarAndAlike(i, i + 1);
        bThreeSides |= areFarAndAlike(i, i + 1) && areFarAndAlike(i + 1, i + 2) && areFarAndAlike(i, i + 2);
    }
    return bAnyFar && !bAllRound && !bThreeSides;
}

// The width of the border in which no points are looked for, in pixels of the reduced page.
int EdgeMargin(const Analysis &analysis)
{
    const ConstPage reduced = analysis.reduced;
    if (analysis.tones.nPeaks == 1 && !(analysis.nBacking > 90 && HasOddEdge(reduced, analysis.tones.first.nLevel)))
        return 9;
    return std::min(int(std::max(reduced.nWidth, reduced.nHeight) * 0.04), 19);
}

bool TouchesPaint(const std::uint8_t *pPixel, std::ptrdiff_t nLine)
{
    for (const std::uint8_t *p : {pPixel - nLine, pPixel, pPixel + nLine})
        if (p[-1] == PAINTED || p[0] == PAINTED || p[1] == PAINTED)
            return true;
    return false;
}

// On a page of many tones a pixel makes one point at most, as long as the list has room to remember it.
void CollectPoints(const Analysis &analysis, Information &information)
{
    const ConstPage reduced = analysis.reduced;
    const int nThreshold = analysis.limits.nThresholdOfDifference;
    const bool bTwoTones = analysis.tones.bAfterGrayQuality; // then black and white are print and paper
    const int nMargin = std::max(information.nEdgeMargin, 1);
    for (int y = nMargin; y < reduced.nHeight - nMargin; ++y) {
        const std::uint8_t *pRow = reduced.Row(y), *pBelow = reduced.Row(y + 1);
        std::uint8_t *pMap = information.map.Row(y);
        for (int x = nMargin; x < reduced.nWidth - nMargin; ++x) {
            const int nLevel = pRow[x];
            ++information.histogram[nLevel];
            for (const int nOther : {pRow[x + 1], pBelow[x]}) {
                if (std::abs(nLevel - nOther) <= nThreshold)
                    continue;
                if (!bTwoTones &&
                    (nLevel == 0 || nOther == 0 || pMap[x] == 0 || TouchesPaint(pRow + x, reduced.nBytesPerLine)))
                    continue;
                if (information.list.Add({x, y}))
                    pMap[x] = 0;
            }
        }
    }
}

// Flattens single levels that stand out from well filled neighbours. The two peaks stay.
void FlattenSpikes(Histogram &counts, const Tones &tones)
{
    for (int i = 1; i <= 254; ++i) {
        const auto [nLower, nHigher] = std::minmax(counts[i - 1], counts[i + 1]);
        if (i != tones.first.nLevel && i != tones.second.nLevel && counts[i] > nHigher && nLower > 50)
            counts[i] = nLower + (nHigher - nLower) / 2;
    }
}
} // namespace

std::optional<Information> FindInformation(const Analysis &analysis)
{
    Information information{EdgeMargin(analysis), PointList(analysis.limits.nMostPoints),
                            MakePage(analysis.reduced.nWidth, analysis.reduced.nHeight)};
    const Page &map = information.map;
    if (!information.list.points || !map)
        return {};
    std::fill_n(map.pPixels, map.Extent() - 1, 255);
    map.pPixels[map.Extent() - 1] = 0;

    CollectPoints(analysis, information);
    if (analysis.tones.second.nLevel != 0)
        FlattenSpikes(information.histogram, analysis.tones);
    QM_LOG_AT(LOG_PLAIN, "NumInfo = %ld\n", information.list.llCount);
    return information;
}
} // namespace blank
