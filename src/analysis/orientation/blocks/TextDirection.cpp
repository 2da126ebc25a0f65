// The direction of the lines, in whole degrees. The commonest direction from a character to its neighbours of similar
// size runs either along the lines or across them. The centres of the characters are projected along both, and the
// projection with the clearer gaps between lines wins. Characters on a regular grid, with equal gaps both ways, can
// give either.
#include "analysis/orientation/blocks/TextDirection.h"

#include "analysis/orientation/blocks/Tiling.h"

#include <algorithm>
#include <cmath>

namespace orientation
{
namespace
{
using AngleCounts = std::array<int, 360>;

constexpr std::size_t SAMPLED_CHARACTERS = 20; // about so many look for their neighbours

bool IsElongated(const SCContourRecord &box)
{
    return box.boxWidth > 3 * box.boxHeight || box.boxHeight > 3 * box.boxWidth;
}

bool HoldsCentreOf(const SCContourRecord &box, const SCContourRecord &other)
{
    return other.centerX >= box.minX && other.centerX <= box.maxX && other.centerY >= box.minY &&
           other.centerY <= box.maxY;
}

bool IsNeighbour(const SCContourRecord &own, const SCContourRecord &other)
{
    const int dx = own.centerX - other.centerX, dy = own.centerY - other.centerY;
    const int nReach = 2 * (own.boxWidth + own.boxHeight);
    const int nArea = own.boxWidth * own.boxHeight, nOtherArea = other.boxWidth * other.boxHeight;
    return dx * dx + dy * dy <= nReach * nReach && nOtherArea >= nArea / 2 && nOtherArea <= 2 * nArea &&
           !IsElongated(other) && !HoldsCentreOf(own, other) && !HoldsCentreOf(other, own);
}

int DirectionOfStep(int dx, int dy)
{
    if (dx == 0)
        return dy > 0 ? 270 : 90;
    return (int(std::atan(double(dy) / dx) * -DEGREES_PER_RADIAN) + 360) % 360;
}

AngleCounts CountNeighbours(std::span<const AOCharacter> characters)
{
    AngleCounts counts{};
    const std::size_t nStride = std::max<std::size_t>(characters.size() / SAMPLED_CHARACTERS, 1);
    for (std::size_t i = 0; i < characters.size();) {
        const SCContourRecord &own = *characters[i].pOutline;
        if (IsElongated(own)) {
            ++i;
            continue;
        }
        for (const AOCharacter &other : characters)
            if (IsNeighbour(own, *other.pOutline))
                ++counts[DirectionOfStep(own.centerX - other.pOutline->centerX, own.centerY - other.pOutline->centerY)];
        i += nStride;
    }
    return counts;
}

int CommonestDirection(const AngleCounts &counts)
{
    const auto smoothed = [&](int n) { return counts[(n + 359) % 360] + 2 * counts[n] + counts[(n + 1) % 360]; };
    int nBest = 0;
    for (const auto &[nFrom, nTo] : {std::pair{359, 359}, {1, 90}, {270, 358}}) // the earlier wins a tie
        for (int n = nFrom; n <= nTo; ++n)
            if (smoothed(n) > smoothed(nBest))
                nBest = n;
    return nBest;
}

// High for many lines with wide gaps, and for full lines.
int ClearnessOfLines(std::span<const AOCharacter> characters, int nDirection)
{
    constexpr int SPREAD = 10; // a centre counts in so many more bins
    const LineTurn turn(nDirection);
    const auto across = [=](const AOCharacter &character) {
        return (turn.nSine * character.pOutline->centerX + turn.nCosine * character.pOutline->centerY) >> 10;
    };
    const auto [first, last] = std::ranges::minmax(characters, {}, across);
    const int nFirst = across(first), nRange = across(last) - nFirst + SPREAD;
    std::array<int, 2 * PLANE_SIDE> bins{};
    for (const AOCharacter &character : characters)
        for (int i = 0; i <= SPREAD; ++i)
            ++bins[across(character) - nFirst + i];

    int nEdges = 0, nEmpty = 0, nFullest = 0;
    bool bInLine = true;
    for (const int nCount : std::span(bins).first(nRange)) {
        nEmpty += nCount == 0;
        nFullest = std::max(nFullest, nCount);
        if (bInLine ? nCount == 0 : nCount > 2) {
            bInLine = !bInLine;
            ++nEdges;
        }
    }
    return 2 * nEdges + nEmpty + nFullest - nRange;
}
} // namespace

int AOPTextDirection(std::span<const AOCharacter> characters)
{
    if (characters.size() < 3)
        return NO_DIRECTION;
    const int nAlong = CommonestDirection(CountNeighbours(characters));
    const int nAcross = nAlong <= 90 ? (nAlong + 270) % 360 : nAlong - 270;
    return ClearnessOfLines(characters, nAcross) > ClearnessOfLines(characters, nAlong) ? nAcross : nAlong;
}
} // namespace orientation
