// Cuts the cell map into connected regions and gives every region of print the threshold that its levels call for.
#include "bilevel/regions/Steps.h"

#include "base/Log.h"
#include "base/Threads.h"
#include "platform/Intrinsics.h"
#include "platform/Vectors.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace bilevel
{
namespace
{
// Neighbouring cells of one kind in a row. Runs that touch, be it at their corners, are one region.
struct Run {
    int nFirst, nEnd; // columns
    int nLabel;
    bool bBlank;
    std::uint8_t byLowest; // value of its cells, if they are print
};

struct Region {
    int nParent;
    int nCells;
    int nPartner;          // of print: the blank region that belongs to it; of blank cells: the print above the first
    int nHistogram;        // 0: too small for one
    std::uint8_t byLowest; // value of its cells; of print in the end its threshold
};

// A region may have got several labels before they met. It goes by the lowest, whose record is that of the region.
// Label 0 is no region.
struct Regions {
    Buffer<Region> records;
    int nLabels = 0;

    Region &operator[](int nLabel) const { return records[std::size_t(nLabel)]; }
    int Find(int nLabel) const
    {
        while ((*this)[nLabel].nParent != nLabel)
            nLabel = (*this)[nLabel].nParent = (*this)[(*this)[nLabel].nParent].nParent;
        return nLabel;
    }
    int Unite(int nOne, int nOther) const
    {
        const auto [nLow, nHigh] = std::minmax({Find(nOne), Find(nOther)});
        return (*this)[nHigh].nParent = nLow;
    }
    // Hands the values of all labels to their regions. From then on every label's nParent is its region.
    void Collect() const
    {
        for (int i = 1; i < nLabels; ++i) {
            const int nRegion = (*this)[i].nParent = Find(i);
            if (nRegion == i)
                continue;
            Region &region = (*this)[nRegion];
            region.nCells += (*this)[i].nCells;
            region.byLowest = std::min(region.byLowest, (*this)[i].byLowest);
        }
    }
    Region &Of(int nLabel) const { return (*this)[(*this)[nLabel].nParent]; }
};

struct RegionMap {
    const PageStudy &page;
    Regions print, blank;
    Buffer<Run> runs; // a row has room for one of each cell
    Buffer<int> counts;

    Run *FirstRun(int y) const { return runs.get() + std::int64_t(y) * page.hor; }
    Run *EndOfRuns(int y) const { return FirstRun(y) + counts[std::size_t(y)]; }
    std::uint8_t *Cells(int y) const { return page.CellMap() + std::int64_t(y) * page.hor; }
    void FindRuns(int y);
    void LabelRun(Run &run, const Run *pAbove, const Run *pEnd);
    void LabelRow(int y);
};

// The blank ones of 64 cells as bits, the first lowest.
std::uint64_t FindBlankCells(const std::uint8_t *pCells)
{
    using Cells = std::uint8_t __attribute__((vector_size(16)));
    std::uint64_t unBlank = 0;
    for (int i = 0; i < 64; i += 16) {
        Cells cells;
        std::memcpy(&cells, pCells + i, sizeof cells);
        const auto blank = (cells == CELL_BLANK) | (cells == CELL_OUTSIDE);
        unBlank |= std::uint64_t(_mm_movemask_epi8(__m128i(blank))) << i;
    }
    return unBlank;
}

void RegionMap::FindRuns(int y)
{
    const std::uint8_t *const pCells = Cells(y);
    Run *pRun = FirstRun(y) - 1;
    std::uint64_t unLast = 0;
    for (int x = 0; x < page.hor; x += 64) {
        std::uint8_t abyLast[64]{};
        const bool bLast = x + 64 > page.hor;
        if (bLast)
            std::memcpy(abyLast, pCells + x, std::size_t(page.hor - x));
        const std::uint64_t unBlank = FindBlankCells(bLast ? abyLast : pCells + x);
        std::uint64_t unStarts = (unBlank ^ (unBlank << 1 | unLast)) | (x == 0);
        if (bLast)
            unStarts &= (std::uint64_t(1) << (page.hor - x)) - 1;
        for (; unStarts != 0; unStarts &= unStarts - 1) {
            const int nBit = std::countr_zero(unStarts);
            if (x + nBit > 0)
                pRun->nEnd = x + nBit;
            *++pRun = {x + nBit, page.hor, 0, (unBlank >> nBit & 1) != 0, 255};
        }
        unLast = unBlank >> 63;
    }
    counts[std::size_t(y)] = int(pRun + 1 - FirstRun(y));
    for (pRun = FirstRun(y); pRun < EndOfRuns(y); ++pRun)
        if (!pRun->bBlank)
            pRun->byLowest = *std::min_element(pCells + pRun->nFirst, pCells + pRun->nEnd);
}

// pAbove is the first run of the row above that reaches to this one. The kinds take turns in a row.
void RegionMap::LabelRun(Run &run, const Run *pAbove, const Run *pEnd)
{
    Regions &regions = run.bBlank ? blank : print;
    const bool bOther = pAbove < pEnd && pAbove->bBlank != run.bBlank;
    const Run *pSame = pAbove + bOther;
    if (pSame >= pEnd || pSame->nFirst > run.nFirst + 1) { // nothing touches its first cell
        run.nLabel = regions.nLabels++;
        regions[run.nLabel] = {run.nLabel, 0, run.bBlank && bOther ? pAbove->nLabel : 0, 0, 255};
    } else {
        run.nLabel = regions.Find(pSame->nLabel);
        pSame += 2;
    }
    for (; pSame < pEnd && pSame->nFirst <= run.nEnd; pSame += 2)
        run.nLabel = regions.Unite(run.nLabel, pSame->nLabel);
    Region &region = regions[run.nLabel];
    region.nCells += run.nEnd - run.nFirst;
    region.byLowest = std::min(region.byLowest, run.byLowest);
}

void RegionMap::LabelRow(int y)
{
    const Run *pAbove = FirstRun(std::max(y - 1, 0)), *const pEnd = y > 0 ? EndOfRuns(y - 1) : pAbove;
    for (Run *pRun = FirstRun(y); pRun < EndOfRuns(y); ++pRun) {
        while (pAbove < pEnd && pAbove->nEnd < pRun->nFirst)
            ++pAbove;
        LabelRun(*pRun, pAbove, pEnd);
    }
}

// Blank regions that begin below print belong to it, except the largest, which is the open paper.
void FindPartners(const Regions &print, const Regions &blank)
{
    int nPaper = 0;
    for (int i = 1; i < blank.nLabels; ++i)
        if (blank[i].nParent == i && blank[i].nCells > blank[nPaper].nCells)
            nPaper = i;
    for (int i = 1; i < std::min(print.nLabels, blank.nLabels); ++i) {
        const int nRegion = blank[i].nParent;
        if (nRegion == nPaper)
            continue;
        Region &owner = print.Of(blank[i].nPartner);
        if (owner.nPartner != 0 && nRegion == i)
            blank[i].nCells += blank[owner.nPartner].nCells;
        owner.nPartner = nRegion;
    }
}

// How many labels of print a page may have. With more it is all specks, and FlatColor takes over. The limit is the
// number of histograms that would fit into one work block beside the planes of the page. No such block is allocated:
// the limit is computed from the page's size alone, so that a page comes out the same on every machine.
int MaxPrintLabels(const PageStudy &page)
{
    const std::int64_t nReduced = std::int64_t(page.nThumbnailWidth + 1) * (page.nThumbnailHeight + 1);
    const std::int64_t nPixels = std::int64_t(page.nWidth) * page.nHeight;
    const std::int64_t nPadded = std::int64_t(page.nWidth + 2 * page.nMargin) * (page.nHeight + 2 * page.nMargin);
    const std::int64_t nCells = std::int64_t(page.hor) * page.ver;

    const std::int64_t nBlock = nPixels + std::max(nPixels, 4 * nReduced) + 2 * nReduced + 5 * nPadded;
    const std::int64_t nRegions = nPadded + 4 * nReduced + std::max(2 * nReduced, nPadded);
    const std::int64_t nBlankLine = nRegions + 8 * nCells + 44 * (nCells / 8) + 8 + 4 * page.hor;
    const std::int64_t nHistograms = nBlankLine + 4 * (page.hor + 2);
    const std::int64_t nEnd = nBlock - 2 * nCells - page.hor;
    return int(std::min(std::min((nBlock - (page.hor + 2) - nBlankLine) / 32, nCells) / 16,
                        std::max<std::int64_t>(nEnd - nHistograms, 0) / 1024));
}

// False when there is no memory.
bool FindThresholds(const RegionMap &map)
{
    constexpr int SMALL = 36;
    const PageStudy &page = map.page;
    int nHistograms = 0;
    for (int i = 1; i < map.print.nLabels; ++i)
        if (map.print[i].nParent == i && map.print[i].nCells > SMALL)
            map.print[i].nHistogram = ++nHistograms;
    const auto histograms = MakeRows<std::uint32_t[256]>(1, nHistograms + 1, ZERO_FILLED);
    if (!histograms)
        return false;

    for (int y = 0; y < page.ver - 1; ++y) { // the last row is blank
        const std::uint8_t *const pLevels = page.LevelMap() + std::int64_t(y) * page.hor;
        for (const Run *pRun = map.FirstRun(y); pRun < map.EndOfRuns(y); ++pRun) {
            const int nHistogram = pRun->bBlank ? 0 : map.print.Of(pRun->nLabel).nHistogram;
            if (nHistogram != 0)
                for (int x = pRun->nFirst; x < pRun->nEnd; ++x)
                    ++histograms[std::size_t(nHistogram)][pLevels[x]];
        }
    }
    for (int i = 1; i < map.print.nLabels; ++i) {
        Region &region = map.print[i];
        if (region.nParent == i && region.nHistogram != 0)
            region.byLowest = PrintThreshold(histograms[std::size_t(region.nHistogram)], region.nCells, region.byLowest,
                                             map.blank[region.nPartner].nCells, page.context);
    }
    return true;
}

// Two pixels of the thumbnail for each cell.
VECTOR_FORMS void WriteBlankRow(std::uint8_t *__restrict pDst, const std::uint8_t *__restrict pCells, int nCells)
{
    for (int x = 0; x < nCells; ++x)
        pDst[2 * x] = pDst[2 * x + 1] = pCells[x] == CELL_OUTSIDE ? CELL_OUTSIDE : CELL_BRIGHT;
}

void WriteThresholds(const RegionMap &map)
{
    const PageStudy &page = map.page;
    ForRows(page.ver, [&](int y) {
        std::uint8_t *const pRow = page.regions.get() + page.ThumbnailPlace(page.nMargin + 2 * y, page.nMargin);
        WriteBlankRow(pRow, map.Cells(y), page.hor);
        for (const Run *pRun = map.FirstRun(y); pRun < map.EndOfRuns(y); ++pRun)
            if (!pRun->bBlank)
                std::memset(pRow + 2 * pRun->nFirst, map.print.Of(pRun->nLabel).byLowest,
                            2 * std::size_t(pRun->nEnd - pRun->nFirst));
        std::memcpy(pRow + page.nThumbnailWidth, pRow, 2 * std::size_t(page.hor));
    });
}
} // namespace

bool RegionThresholds(PageStudy &page, bool *pbTooMany)
{
    const int nMaxPrint = MaxPrintLabels(page), nMaxBlank = page.hor * page.ver / 8;
    RegionMap map{page, {}, {}, MakeRows<Run>(page.ver, page.hor), MakeRows<int>(1, page.ver)};
    map.print.records = MakeRows<Region>(1, std::int64_t(nMaxPrint) + page.hor + 1); // a row more may be labelled
    map.blank.records = MakeRows<Region>(1, std::int64_t(nMaxBlank) + page.hor + 1);
    if (!map.runs || !map.counts || !map.print.records || !map.blank.records)
        return false;
    map.print[map.print.nLabels++] = map.blank[map.blank.nLabels++] = {};
    ForRows(page.ver, [&](int y) { map.FindRuns(y); });
    for (int y = 0; y < page.ver; ++y) {
        map.LabelRow(y);
        *pbTooMany = map.print.nLabels > nMaxPrint || map.blank.nLabels > nMaxBlank;
        if (*pbTooMany) {
            QM_LOG(LOG_PLAIN, "*************************************** index > MaxNumHist = OVERMEMORY \n");
            return true;
        }
    }
    map.print.Collect();
    map.blank.Collect();
    FindPartners(map.print, map.blank);
    if (!FindThresholds(map))
        return false;
    WriteThresholds(map);
    return true;
}
} // namespace bilevel
