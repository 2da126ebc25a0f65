// For pages with too many regions of print to give each a threshold of its own: every flat area of the cell map is
// filled with one value, which comes from the mean levels of its text and of the rest.
#include "bilevel/regions/Steps.h"

#include "bilevel/Wording.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace bilevel
{
namespace
{
// Cells that touch at their sides. Text is told from the rest only away from bright cells.
struct FlatArea {
    // Equals unPlain plus unText, as each cell taken counts in just one of the two, and is the
    // length of the list in pAreaCells.
    int nCells = 0;
    std::uint32_t unPlain = 0, unPlainSum = 0; // number and sum of levels
    std::uint32_t unText = 0, unTextSum = 0;
    // Histogram of the text cells alone, so its entries add up to unText.
    std::uint32_t textLevels[256]{};
    // Lowest value that the cell map had, before the fill, among cells with no bright neighbour;
    // it stays 255 if there is none.
    int nLowest = 255; // cell value
};

// The maps have no frame: a step beyond the end of a row leads to the other end of the neighbouring row.
struct FlatFill {
    PageStudy &page;
    const PaperRect area;              // in cells
    std::uint8_t *const pMap;          // the cell map
    const std::uint8_t *const pLevels; // of the cells
    std::uint8_t *const pOpen;         // the cell map, with CELL_BRIGHT where an area has been filled
    // Queue of the area being filled. The next RegionMin writes over it from the start, so it is
    // valid only until then.
    std::int32_t *const pAreaCells;    // places in the maps
    const int T = page.context.nSensitivity, nHalf = page.context.nSensitivityHalf;

    // Also turns a step into an offset: At(-1, 1) is one row back and one cell on.
    std::int64_t At(int y, int x) const { return std::int64_t(y) * page.hor + x; }
    std::uint8_t &Cell(int y, int x) const { return pMap[At(y, x)]; }
    int Level(int y, int x) const { return pLevels[At(y, x)]; }

    void CutColumn(int x, int yFrom, int yEnd) const;
    void CutRow(int y, int xFrom, int xEnd) const;
    void CutDarkBacking() const;
    void FillLightBorder() const;

    bool IsInside(std::int64_t llPlace) const;
    FlatArea RegionMin(int y, int x, std::uint8_t byFill) const;
    int AreaValue(const FlatArea &found) const;
    void FillFrom(int y, int x) const;
};

// Marks the backing that still shows at one end of a column as outside: up to three dark cells before much brighter
// ones.
void FlatFill::CutColumn(int x, int yFrom, int yEnd) const
{
    // The order of yFrom and yEnd gives the direction, so one method serves both ends of a column.
    const int nStep = yFrom < yEnd ? 1 : -1;
    int y = yFrom;
    while (y != yEnd && Cell(y, x) == CELL_OUTSIDE)
        y += nStep;
    if (y == yEnd || (nStep < 0 && y >= page.ver - 1))
        return;
    // Index 0 is the first cell that is not outside, higher ones lie further into the paper, and
    // -1 is the last backing cell passed.
    const auto cell = [&](int i) -> std::uint8_t & { return Cell(y + i * nStep, x); };
    const auto level = [&](int i) { return Level(y + i * nStep, x); };
    const auto isBeforePaper = [&](int i, int nPaper) {
        return cell(nPaper) == CELL_BRIGHT && level(i) + T < level(nPaper);
    };
    // Going up, row 0 is left out of the count, so cell(nAhead) is row 1.
    const int nAhead = nStep > 0 ? page.ver - 1 - y : y - 1;
    // A shadow is hardly brighter than the backing behind it and clearly darker than the paper
    // four cells on. With nHalf 10, backing 30, cell 38 and paper 60 pass, as 38 < 40 and 48 < 60.
    const bool bShadow =
        nAhead >= 4 && y > 0 && cell(-1) == CELL_OUTSIDE && level(0) < level(-1) + nHalf && level(0) + nHalf < level(4);
    if (!bShadow && (nAhead < 2 || !isBeforePaper(0, 2)))
        return;
    cell(0) = CELL_OUTSIDE;
    if (cell(1) != CELL_BRIGHT && (isBeforePaper(1, 2) || isBeforePaper(1, 3)))
        cell(1) = CELL_OUTSIDE;
    // Matters only for a shadow: without one, isBeforePaper(0, 2) has already shown that this cell
    // is bright.
    if (cell(2) != CELL_BRIGHT && isBeforePaper(2, 3))
        cell(2) = CELL_OUTSIDE;
}

// The same for one end of a row, but stricter: a shadow must be darker than the backing cell
// behind it, and two cells at most are cut.
void FlatFill::CutRow(int y, int xFrom, int xEnd) const
{
    const int nStep = xFrom < xEnd ? 1 : -1;
    int x = xFrom;
    while (x != xEnd && Cell(y, x) == CELL_OUTSIDE)
        x += nStep;
    if (x == xEnd)
        return;
    const auto cell = [&](int i) -> std::uint8_t & { return Cell(y, x + i * nStep); };
    const auto level = [&](int i) { return Level(y, x + i * nStep); };
    const int nAhead = nStep > 0 ? page.hor - 1 - x : x - 1;
    // Keeps cell(-1) in this row, as a step over its end would read the neighbouring row.
    const bool bBehind = nStep > 0 ? x > 1 : x + 1 < page.hor;
    const bool bBeforePaper = nAhead >= 2 && cell(2) == CELL_BRIGHT && level(0) + T < level(2);
    const bool bShadow =
        nAhead >= 4 && bBehind && cell(-1) == CELL_OUTSIDE && level(0) < level(-1) && level(0) + nHalf < level(4);
    if (!bBeforePaper && !bShadow)
        return;
    cell(0) = CELL_OUTSIDE;
    if (cell(1) == 0 && level(1) < level(-1))
        cell(1) = CELL_OUTSIDE;
}

// The rows come after the columns and pass over what those have marked outside, so at a corner
// they start their tests further in.
void FlatFill::CutDarkBacking() const
{
    for (int x = area.left; x < area.right; ++x)
        CutColumn(x, area.top, area.bottom);
    for (int x = area.left; x < area.right; ++x)
        CutColumn(x, area.bottom, area.top);
    for (int y = area.top; y < area.bottom; ++y)
        CutRow(y, area.left, area.right);
    for (int y = area.top; y < area.bottom; ++y)
        CutRow(y, area.right, area.left);
}

// For light backing: cells of value 0 along the border whose levels are near the backing get a
// higher value. With parting 150 and backing 200, levels 176 to 214 fit and the cells become 128.
void FlatFill::FillLightBorder() const
{
    const int nParting = page.context.valley[9], nBacking = page.byBacking;
    const int nLow = (nParting + nBacking) / 2, nHigh = std::uint8_t(nBacking + 15);
    const auto fill = [&](int y, int x) {
        const bool bFits = nLow < Level(y, x) && Level(y, x) < nHigh && Cell(y, x) == 0;
        if (bFits)
            Cell(y, x) = std::uint8_t(std::min(nParting, 128));
        return bFits;
    };
    // The work is done in the condition: each walk stops at the first cell that does not fit, and
    // what lies beyond it is left alone.
    for (int y : {area.top, area.bottom - 1})
        for (int x = area.left; x < area.right && fill(y, x); ++x)
            ;
    for (int x : {area.left, area.right})
        for (int y = area.top; y < area.bottom && fill(y, x); ++y)
            ;
}

// Closes diagonal gaps between cells of print and blanks cells that stand alone.
void Connect(std::uint8_t *pMap, std::uint8_t *pScratch, int nWidth, int nHeight)
{
    const LogScope scope(LOG_PLAIN, LOG_HERE, DASHED_STEP);
    const std::size_t nSize = std::size_t(nWidth) * std::size_t(nHeight);
    // The loops skip the outermost rows and columns, so this copy is what gives them their values
    // in the result.
    std::memcpy(pScratch, pMap, nSize);
    for (int y = 1; y < nHeight - 1; ++y)
        for (int x = 1; x < nWidth - 1; ++x) {
            // pCell sees the map as it was, pFilled as changed so far, including gaps that cells
            // visited earlier have filled.
            const std::uint8_t *const pCell = pMap + std::int64_t(y) * nWidth + x;
            std::uint8_t *const pFilled = pScratch + std::int64_t(y) * nWidth + x;
            if (*pFilled == CELL_BRIGHT) {
                // The cell below is not asked. With none of these five bright, the gap takes over
                // the value of its left neighbour.
                const bool bOpen = pFilled[-1] == CELL_BRIGHT || pFilled[1] == CELL_BRIGHT ||
                                   pFilled[-nWidth] == CELL_BRIGHT || pFilled[-nWidth - 1] == CELL_BRIGHT ||
                                   pFilled[-nWidth + 1] == CELL_BRIGHT;
                *pFilled = bOpen ? CELL_BLANK : pFilled[-1];
                continue;
            }
            bool bConnected = pCell[-1] != CELL_BRIGHT || pCell[1] != CELL_BRIGHT || pFilled[nWidth] != CELL_BRIGHT ||
                              pFilled[-nWidth] != CELL_BRIGHT;
            // With print at (5, 5) and (6, 6) and a bright cell at (6, 5), that cell takes the
            // value of (5, 5), which joins the two by their sides.
            const auto fill = [&](int nGap, int nDiagonal) {
                if (pFilled[nGap] == CELL_BRIGHT && pCell[nDiagonal] != CELL_BRIGHT) {
                    pFilled[nGap] = *pCell;
                    bConnected = true;
                }
            };
            fill(nWidth, nWidth + 1);
            fill(nWidth, nWidth - 1);
            fill(-nWidth, -nWidth + 1);
            fill(-nWidth, -nWidth - 1);
            if (!bConnected)
                *pFilled = CELL_BLANK;
        }
    // Leaves both maps equal. FlatColor relies on it, as it goes on to use the scratch map as
    // pOpen.
    std::memcpy(pMap, pScratch, nSize);
}

// True when neither the cell nor any of the eight round it is bright.
bool FlatFill::IsInside(std::int64_t llPlace) const
{
    for (int dy = -1; dy <= 1; ++dy)
        for (int dx = -1; dx <= 1; ++dx) {
            const std::int64_t llNeighbour = llPlace + At(dy, dx);
            // The place is negative for neighbours above the first row. Outside cells do not count
            // as bright, so print next to the backing can still be inside.
            if (llNeighbour >= 0 && pMap[llNeighbour] == CELL_BRIGHT)
                return false;
        }
    return true;
}

// Fills the area that a cell belongs to, and measures it.
FlatArea FlatFill::RegionMin(int yStart, int xStart, std::uint8_t byFill) const
{
    FlatArea found;
    const auto visit = [&](int y, int x) {
        // Has to be tested on y and x: as a place in the map, x = -1 would be the last cell of the
        // row above.
        if (x < area.left || x >= area.right || y < area.top || y >= area.bottom)
            return;
        const std::int64_t llPlace = At(y, x);
        if (pOpen[llPlace] == CELL_BRIGHT || pOpen[llPlace] == CELL_OUTSIDE)
            return;
        const std::uint32_t unLevel = pLevels[llPlace];
        const bool bInside = IsInside(llPlace);
        // Reads pOpen before it is marked below; pMap would not do once byFill is in it.
        if (bInside)
            found.nLowest = std::min<int>(found.nLowest, pOpen[llPlace]);
        // The classes are kept per thumbnail pixel, two by two to a cell, and the upper left one
        // speaks for the cell.
        if (bInside && page.classes[page.ThumbnailPlace(page.nMargin + 2 * y, page.nMargin + 2 * x)] == CLASS_TEXT) {
            ++found.unText;
            found.unTextSum += unLevel;
            ++found.textLevels[unLevel];
        } else {
            ++found.unPlain;
            found.unPlainSum += unLevel;
        }
        // Marking the cell as it is queued keeps it from being taken twice, so the queue never
        // needs more places than the map has cells.
        pOpen[llPlace] = CELL_BRIGHT;
        pMap[llPlace] = byFill;
        pAreaCells[found.nCells++] = std::int32_t(llPlace);
    };
    visit(yStart, xStart);
    // The list grows while it is walked: each cell taken brings in its four side neighbours, and
    // the loop ends when no new ones turn up. No recursion, so a large area costs no stack.
    for (int i = 0; i < found.nCells; ++i) {
        const int y = pAreaCells[i] / page.hor, x = pAreaCells[i] % page.hor;
        visit(y + 1, x);
        visit(y, x + 1);
        visit(y - 1, x);
        visit(y, x - 1);
    }
    return found;
}

// The value of an area with much text: a level between its darkest text and the rest of the text.
int DarkTextValue(const FlatArea &found, int nText)
{
    const std::uint32_t *const h = found.textLevels;
    // Only levels more than 3 below the mean are of interest; for a mean of 3 or less there are
    // none.
    const int nEnd = nText - 3, nDark = nText <= 3 ? 0 : FindShare(h, nEnd, found.unText / 8);
    // The lowest cell value is above the dark text, so the middle is taken: 40 and 100 give 70. At
    // 127 the mean of the text stands in for it.
    if (found.nLowest > nDark)
        return found.nLowest == 127 ? (nDark + nText) / 2 : (nDark + found.nLowest) / 2;
    if (h[nDark] >= h[nDark + 1])
        return nDark;
    // The histogram rises here: climb to its next peak, then go down to the valley behind it.
    // Counts 5, 8, 12, 9, 4, 6 from level 40 on lead to 44, unless nEnd stops the walk earlier.
    int i = nDark + 1;
    while (i < nEnd && h[i] <= h[i + 1])
        ++i;
    ++i;
    while (i < nEnd && h[i] >= h[i + 1])
        ++i;
    return i;
}

// Needs at least one cell of each kind, or the means divide by zero; FillFrom sees to that. The
// fewer text cells there are, the more the other levels decide.
int FlatFill::AreaValue(const FlatArea &found) const
{
    const int nPlain = int(found.unPlainSum / found.unPlain), nText = int(found.unTextSum / found.unText);
    const int nLowest = found.nLowest;
    if (found.unText > 500)
        return DarkTextValue(found, nText);
    // Text 60, lowest 90 and plain 120 give 75; if the lowest value is not between the means, the
    // mean of the text stands.
    if (found.unText > 150)
        return nText < nLowest && nLowest < nPlain ? (nText + nLowest) / 2 : nText;
    if (found.unPlain <= 150) {
        if (nText > T + nPlain && found.unText > 9)
            return nText;
        return (std::min(nText, std::min(page.context.valley[0], 128)) + nLowest) / 2;
    }
    const std::uint32_t unShare = found.unPlain / 8;
    // Too little text to go by. The plain mean is used, but at least T above text that is no
    // brighter: with T 20, text 100 and plain 110 give 120.
    if (found.unText < 9 || (unShare > found.unText && unShare < 50))
        return nPlain > nText + T || nText > nPlain ? nPlain : T + nText;
    if (FindShare(found.textLevels, nText - 3, unShare) != nText - 3)
        return nText;
    // Means well apart are parted in the middle, close ones from above: with nHalf 10, 80 and 120
    // give 100, but 100 and 105 give 115.
    return std::abs(nPlain - nText) > nHalf ? (nText + nPlain) / 2 : std::max(nPlain, nText) + nHalf;
}

void FlatFill::FillFrom(int y, int x) const
{
    // A provisional value, which the area keeps if nothing better is found below.
    const int nCell = Cell(y, x), nFill = nCell < 16 ? 15 : nCell == CELL_BLANK ? 127 : nCell;
    const FlatArea found = RegionMin(y, x, std::uint8_t(nFill));
    // Without both kinds there is nothing to compare, and AreaValue would divide by zero.
    if (found.unPlain == 0 || found.unText == 0)
        return;
    int nValue = std::max<int>(std::uint8_t(AreaValue(found)), 15);
    if (nValue == nFill)
        nValue = std::min(nValue + 1, 255);
    // A cell is two by two thumbnail pixels, hence the quarter. At 800 by 600 that makes 120000
    // cells, and 72000 plain ones reach the three fifths below.
    const std::int64_t llCells = std::int64_t(page.nThumbnailWidth) * page.nThumbnailHeight / 4;
    if (nValue > 127 && (nValue > 198 || 5 * std::int64_t(found.unPlain) >= 3 * llCells))
        nValue = 127;
    // Differences of up to 5 are not worth a second pass; the area then keeps nFill.
    if (std::abs(nValue - nFill) > 5)
        for (int i = 0; i < found.nCells; ++i)
            pMap[pAreaCells[i]] = std::uint8_t(nValue);
}
} // namespace

// Returns false only when memory is short, and then before any map has been changed.
bool FlatColor(PageStudy &page)
{
    const LogScope scope(LOG_PLAIN, LOG_HERE, STEP);
    const Buffer<std::uint8_t> open = MakeRows<std::uint8_t>(page.ver, page.hor);
    const Buffer<std::int32_t> areaCells = MakeRows<std::int32_t>(page.ver, page.hor);
    if (!open || !areaCells)
        return false;
    const PaperRect &paper = page.context.ImageArea;
    // ImageArea is in page pixels, and a cell spans two thumbnail pixels. With a reduction of 3, a
    // left edge of 60 becomes cell 10.
    const int nPixels = 2 * page.nReduction;
    const PaperRect area{paper.left / nPixels, paper.top / nPixels, paper.right / nPixels, paper.bottom / nPixels};
    QM_LOG(LOG_PLAIN, "- confirmed area, hor=%d, ver=%d, Area.left:%d, Area.top=%d, Area.right=%d, Area.bottom=%d\n",
           page.hor, page.ver, area.left, area.top, area.right, area.bottom);
    const FlatFill fill{page, area, page.CellMap(), page.LevelMap(), open.get(), areaCells.get()};
    if (page.byBacking < 128)
        fill.CutDarkBacking();
    else
        fill.FillLightBorder();
    // Has to follow the cutting, so that cells now outside are left out, and precede the fill,
    // which needs open as a copy of the map.
    Connect(page.CellMap(), open.get(), page.hor, page.ver);
    // Each area is filled from its first cell in reading order; its other cells are bright in open
    // by then and are skipped.
    for (int y = area.top; y < area.bottom; ++y)
        for (int x = area.left; x < area.right; ++x)
            if (open[std::size_t(fill.At(y, x))] != CELL_BRIGHT && fill.Cell(y, x) != CELL_OUTSIDE)
                fill.FillFrom(y, x);

    // Spreads each cell over its two by two pixels of the region map: doubled along the row, then
    // the row copied to the one below.
    for (int y = 0; y < page.ver; ++y) {
        std::uint8_t *const pRow = page.regions.get() + page.ThumbnailPlace(page.nMargin + 2 * y, page.nMargin);
        for (int x = 0; x < page.hor; ++x)
            pRow[2 * x] = pRow[2 * x + 1] = fill.Cell(y, x);
        std::memcpy(pRow + page.nThumbnailWidth, pRow, 2 * std::size_t(page.hor));
    }
    return true;
}
} // namespace bilevel
