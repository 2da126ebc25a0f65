// Which of two peaks is the paper, and painting over the backing that lies round it, so that the edges of the sheet do
// not pass for print.
#include "analysis/blank/current/Analysis.h"
#include "image/DebugImage.h"
#include "image/maps/ByteMaps.h"

#include <cstdlib>

namespace blank
{
namespace
{
constexpr std::uint8_t PAPER = 255, NO_PAPER = 0; // in the map

// Two columns near the middle of the page, cut at the valley.
struct ColumnProfile {
    int nDark = 0, nBright = 0;
    bool bDarkEnds = true, bBrightEnds = true;
    bool bOneStretch = false; // both change their tone exactly twice
};

ColumnProfile ProfileOf(const ConstPage &reduced, int nValley)
{
    const int xFirst = reduced.nWidth / 2 + 10, xSecond = xFirst + 10;
    const auto isBright = [&](int y) { return LevelNear(reduced, xFirst, y) >= nValley; };
    const auto overValley = [&](int y) { return LevelNear(reduced, xSecond, y) - nValley; };
    ColumnProfile profile;
    int nChanges = 0, nCrossings = 0;
    for (int y = 0; y < reduced.nHeight; ++y) {
        const bool bBright = isBright(y);
        ++(bBright ? profile.nBright : profile.nDark);
        nChanges += bBright != isBright(y - 1);
        nCrossings += overValley(y) * overValley(y - 1) < 0;
        if (y < 3 || y >= reduced.nHeight - 3)
            (bBright ? profile.bDarkEnds : profile.bBrightEnds) = false;
    }
    profile.bOneStretch = nChanges == 2 && nCrossings == 2;
    return profile;
}

struct PaperChoice {
    bool bDarkerPeak;
    bool bSure = true;
};

PaperChoice ChoosePaper(const ColumnProfile &profile, const Tones &tones, int nBacking)
{
    if (tones.bAfterGrayQuality || (!profile.bDarkEnds && !profile.bBrightEnds))
        return {profile.nDark > profile.nBright};

    const bool bBrightOnWhite = nBacking == 255 && tones.first.nLevel > 140 && tones.second.nCount > 2000;
    if (profile.bDarkEnds) {
        const bool bDarkBacking = nBacking == 0 && tones.first.nLevel < 50;
        if ((profile.nBright > 20 && profile.bOneStretch) || bDarkBacking || bBrightOnWhite)
            return {false};
        return {.bDarkerPeak = true, .bSure = false};
    }
    if (profile.nDark > 20 && profile.bOneStretch)
        return {true};
    if (bBrightOnWhite)
        return {profile.nDark >= profile.nBright || profile.nDark >= 20};
    return {.bDarkerPeak = false, .bSure = false};
}

// Sets the levels of paper and backing. Returns false when the choice between the two peaks is only a guess.
bool SeparateTwoPeaks(const ConstPage &reduced, int nBacking, Tones &tones)
{
    if (tones.nValley == 0 || (tones.first.nLevel < 20 && tones.nValley < 35)) {
        tones.nValley = (tones.first.nLevel + tones.second.nLevel) / 2;
        QM_LOG_AT(LOG_PLAIN, "in , ValleyLevel= %d\n", tones.nValley);
    }
    const PaperChoice choice = ChoosePaper(ProfileOf(reduced, tones.nValley), tones, nBacking);
    tones.nPaperLevel = (choice.bDarkerPeak ? tones.first : tones.second).nLevel;
    tones.nBackLevel = (choice.bDarkerPeak ? tones.second : tones.first).nLevel;
    return choice.bSure;
}

bool HasFilledBacking(const Tones &tones)
{
    return tones.nPeaks == 1 && tones.nBackgroundPeak != 255 &&
           std::abs(tones.first.nLevel - tones.nBackgroundPeak) > 20;
}

void SeparateFromFilledBacking(Tones &tones)
{
    const int nPaper = tones.nPaperLevel = tones.first.nLevel, nFill = tones.nBackLevel = tones.nBackgroundPeak;
    tones.nValley = nPaper > nFill ? nFill + 1 : nFill - 1;
    tones.first.nLevel = std::min(nPaper, nFill);
    tones.second.nLevel = std::max(nPaper, nFill);
}

void MarkRow(const std::uint8_t *pLevels, std::uint8_t *pMap, int nWidth, int nCut, bool bPaperBelow)
{
#pragma omp simd
    for (int x = 0; x < nWidth; ++x)
        pMap[x] = (pLevels[x] < nCut) == bPaperBelow ? PAPER : NO_PAPER;
}

// Marks as paper the pixels whose level lies on the paper's side of the valley.
void MapPaper(const ConstPage &reduced, const Tones &tones, const Page &map)
{
    const int nPaper = tones.nPaperLevel, nBack = tones.nBackLevel;
    const bool bPaperBelow = nPaper != tones.second.nLevel && (nBack < 128 ? nBack > nPaper : nBack >= nPaper);
    // On white backing the shadow of the sheet's ends is as dark as bright paper.
    const int nEndLines = bPaperBelow && nBack > nPaper && nPaper > 180 ? 20 : 0;
    for (int y = 0; y < map.nHeight; ++y)
        if (y < nEndLines || y > map.nHeight - nEndLines)
            std::fill_n(map.Row(y), map.nWidth, NO_PAPER);
        else
            MarkRow(reduced.Row(y), map.Row(y), map.nWidth, tones.nValley, bPaperBelow);
    map.Row(map.nHeight - 1)[map.nWidth - 1] = NO_PAPER;
}

// At the top the band's own level decides alone, at the bottom it only takes paper away.
void MapEdgeBand(const ConstPage &reduced, const EdgeBand &band, const Page &map)
{
    for (int i = 0; i < std::min(EdgeBand::LINES, map.nHeight); ++i) {
        const int y = band.bTop ? i : map.nHeight - 1 - i;
        for (int x = 0; x < map.nWidth; ++x)
            if (reduced.Row(y)[x] < band.nLevel - 30)
                map.Row(y)[x] = NO_PAPER;
            else if (band.bTop)
                map.Row(y)[x] = PAPER;
    }
}

enum class Side { LEFT, RIGHT, TOP, BOTTOM };

// A gray page seen from one of its sides. A lane is a row or a column that leads inwards from that side.
struct Lanes {
    std::uint8_t *pFirst;
    std::ptrdiff_t nAcross, nInwards;
    int nLanes, nLength;

    std::uint8_t &At(int nLane, int nDepth) const { return pFirst[nLane * nAcross + nDepth * nInwards]; }
    void Paint(int nLane, int nPixels) const
    {
        for (int i = 0; i < std::min(nPixels, nLength); ++i)
            At(nLane, i) = PAINTED;
    }
};

Lanes LanesFrom(Side side, const Page &gray)
{
    const std::ptrdiff_t nLine = gray.nBytesPerLine;
    switch (side) {
    case Side::LEFT:
        return {gray.Row(0), nLine, 1, gray.nHeight, gray.nWidth};
    case Side::RIGHT:
        return {gray.Row(0) + gray.nWidth - 1, nLine, -1, gray.nHeight, gray.nWidth};
    case Side::TOP:
        return {gray.Row(0), 1, nLine, gray.nWidth, gray.nHeight};
    default:
        return {gray.Row(gray.nHeight - 1), 1, -nLine, gray.nWidth, gray.nHeight};
    }
}

// Paints each column from the end of the page to four lines beyond the band, or as far as the band was looked for.
void PaintEdgeBand(const Page &reduced, const Page &paperMap, bool bTop)
{
    const Side side = bTop ? Side::TOP : Side::BOTTOM;
    const Lanes page = LanesFrom(side, reduced), map = LanesFrom(side, paperMap);
    const int nSearched = std::min(bTop ? EdgeBand::LINES : EdgeBand::LINES - 1, map.nLength);
    for (int nLane = 0; nLane < map.nLanes; ++nLane) {
        int nDepth = 0;
        while (nDepth < nSearched && map.At(nLane, nDepth) == PAPER)
            ++nDepth;
        page.Paint(nLane, nDepth < nSearched ? nDepth + 5 : nSearched);
    }
}

// The line and the column through the middle each meet the paper once at most.
bool IsOneSheet(const Page &paperMap)
{
    return std::ranges::all_of(std::array{Side::LEFT, Side::TOP}, [&](Side side) {
        const Lanes map = LanesFrom(side, paperMap);
        int nChanges = 0;
        for (int i = 1; i < map.nLength; ++i)
            nChanges += map.At(map.nLanes / 2, i) != map.At(map.nLanes / 2, i - 1);
        return nChanges <= 2;
    });
}

// Closes small gaps and leaves the paper two pixels smaller all round. False without memory.
bool ShrinkPaper(const Page &map)
{
    const PageBuffer other = MakePage(map.nWidth, map.nHeight);
    if (!other)
        return false;
    ByteMapNeighbourFilter2(map, other, NO_PAPER);
    ByteMapNeighbourFilter(other, map, NO_PAPER);
    ByteMapNeighbourFilter(map, other, NO_PAPER);
    ByteMapNeighbourFilter(other, map, NO_PAPER);
    return true;
}

// True for the last backing pixel of a lane: there is only backing behind it, and more than a lone pixel of paper
// ahead.
bool IsLastBeforePaper(const Lanes &map, int nLane, int nDepth)
{
    const auto isPaper = [&](int nAside, int nAhead) { return map.At(nLane + nAside, nDepth + nAhead) == PAPER; };
    return !isPaper(0, 0) && !isPaper(-1, -1) && !isPaper(0, -1) && !isPaper(1, -1) && isPaper(0, 1) &&
           (isPaper(-1, 1) || isPaper(-1, 2) || isPaper(0, 2) || isPaper(1, 1) || isPaper(1, 2));
}

// Paints each lane inwards as far as the paper. The two outermost lanes, and the first two pixels of all others, are
// always painted.
void PaintFrom(Side side, const Page &reduced, const Page &paperMap)
{
    const Lanes page = LanesFrom(side, reduced), map = LanesFrom(side, paperMap);
    page.Paint(0, page.nLength);
    page.Paint(page.nLanes - 1, page.nLength);
    for (int nLane = 1; nLane < map.nLanes - 1; ++nLane) {
        page.Paint(nLane, 2);
        if (map.nLength <= 2 || map.At(nLane, 2) == PAPER)
            continue;
        for (int nDepth = 2; nDepth < map.nLength - 2; ++nDepth) {
            const bool bArrived = IsLastBeforePaper(map, nLane, nDepth);
            if (bArrived || (map.At(nLane, nDepth) == NO_PAPER && map.At(nLane, nDepth + 1) == NO_PAPER))
                page.At(nLane, nDepth) = PAINTED;
            if (bArrived)
                break;
        }
    }
}

// Makes the painted edge straight. Of the first nSearched lines it finds the innermost that has paint away from the
// corners, and paints all lines up to that one from side to side.
void StraightenEnd(Side side, int nSearched, const Page &reduced)
{
    constexpr int CORNER = 17;
    const Lanes page = LanesFrom(side, reduced);
    int nLines = 0;
    for (int nDepth = 0; nDepth < std::min(nSearched, page.nLength); ++nDepth)
        for (int nLane = CORNER; nLane < page.nLanes - CORNER; ++nLane)
            if (page.At(nLane, nDepth) == PAINTED)
                nLines = nDepth + 1;
    for (int nLane = 0; nLane < page.nLanes; ++nLane)
        page.Paint(nLane, nLines);
}

void PaintAroundPaper(const Page &reduced, const Page &map)
{
    PaintFrom(Side::LEFT, reduced, map);
    PaintFrom(Side::RIGHT, reduced, map);
    SaveDebugImage(0, reduced, REDUCED_DPI, "blank_fill.tif");
    PaintFrom(Side::TOP, reduced, map);
    PaintFrom(Side::BOTTOM, reduced, map);
    SaveDebugImage(0, reduced, REDUCED_DPI, "blank_fill2.tif");
    StraightenEnd(Side::TOP, 17, reduced);
    StraightenEnd(Side::BOTTOM, 15, reduced);
    SaveDebugImage(0, reduced, REDUCED_DPI, "blank_fill3.tif");
}
} // namespace

bool PaintBacking(const Page &reduced, int nBacking, Tones &tones)
{
    bool bSure = true;
    if (tones.nPeaks == 2)
        bSure = SeparateTwoPeaks(reduced, nBacking, tones);
    else if (HasFilledBacking(tones))
        SeparateFromFilledBacking(tones);
    else if (!tones.bAfterGrayQuality && !tones.edgeBand)
        return true;
    QM_LOG_AT(LOG_PLAIN, "PaperLevel = %d\n", tones.nPaperLevel);
    QM_LOG_AT(LOG_PLAIN, "BackLevel = %d\n", tones.nBackLevel);
    QM_LOG_AT(LOG_PLAIN, "ValleyLevel = %d\n", tones.nValley);

    const bool bAsCallerSays = nBacking < 128 ? tones.nBackLevel < 128 : tones.nBackLevel >= 128 && bSure;
    if (!bAsCallerSays && !tones.edgeBand)
        return true;
    tones.nMaxHistIndex = (tones.nPaperLevel == tones.second.nLevel ? tones.second : tones.first).nLevel;

    const PageBuffer map = MakePage(reduced.nWidth, reduced.nHeight);
    if (!map)
        return false;
    MapPaper(reduced, tones, map);
    if (tones.edgeBand)
        MapEdgeBand(reduced, *tones.edgeBand, map);
    SaveDebugImage(0, map, REDUCED_DPI, "blank_BW_by_back.tif");

    if (tones.edgeBand) {
        PaintEdgeBand(reduced, map, tones.edgeBand->bTop);
        SaveDebugImage(0, reduced, REDUCED_DPI, "blank_fill_white_background.tif");
    } else if (IsOneSheet(map)) {
        if (!ShrinkPaper(map))
            return false;
        PaintAroundPaper(reduced, map);
    }
    return true;
}
} // namespace blank
