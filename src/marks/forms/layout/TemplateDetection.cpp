// A cell is dark when it lies below the valley next to the paper's peak in the histogram of the cells, so a thin line
// is enough to darken it. A page without grain, such as a drawn one, may have no valley; the threshold is then the
// middle gray, and only black lines of half a cell or more are seen.
#include "marks/forms/layout/TemplateDetection.h"

#include "image/maps/SketchContour.h"
#include "marks/forms/Common.h"
#include "marks/forms/layout/CellGrid.h"
#include "platform/Clock.h"

#include <cstdarg>
#include <cstdio>
#include <numeric>

namespace omr
{
namespace
{
constexpr LogWording DETECTION = {
    .szIn = "Template detection start!\n", .szOut = "Template detection end!\n", .head = LogHead::TICKS};

int ThresholdOf(const ConstPage &grid)
{
    constexpr int WITHOUT_VALLEY = 128, SMOOTHING = 5, LAST = 253;
    int anCounts[256] = {}, anSmooth[256] = {};
    for (const std::uint8_t byCell : std::span(grid.pPixels, grid.Extent()))
        ++anCounts[byCell];
    for (int k = 2; k <= LAST; ++k)
        anSmooth[k] = std::accumulate(anCounts + k - 2, anCounts + k + 3, 0) / SMOOTHING;

    int nThreshold = WITHOUT_VALLEY, nLastValley = WITHOUT_VALLEY, nHighestPeak = 0;
    for (int k = 1; k <= LAST; ++k) {
        const int nBefore = anSmooth[k - 1], nHere = anSmooth[k], nAfter = anSmooth[k + 1];
        // The last level is a peak only at the end of a longer rise.
        const bool bPeak = nBefore < nHere && (k < LAST ? nAfter < nHere : anSmooth[k - 2] < nBefore);
        if (bPeak && nHere > nHighestPeak) {
            nHighestPeak = nHere;
            nThreshold = nLastValley;
        }
        if (nBefore > nHere && nAfter > nHere)
            nLastValley = k;
    }
    return nThreshold;
}

PageBuffer DarkAndBrightCells(const ConstPage &gray)
{
    constexpr double CELL = 0.005; // of the page
    PageBuffer grid = CellMeans(gray, {GRID_CELLS, (gray.nWidth - 1) * CELL}, {GRID_CELLS, (gray.nHeight - 1) * CELL});
    if (grid)
        SplitCells(grid, ThresholdOf(grid));
    else
        LogNoMemory(LOG_HERE);
    return grid;
}

enum class Line { ROW, COLUMN };

// At how many places from nFrom to nTo any of the rows or columns from llFirst to llLast is dark. The count ends where
// it leaves the grid, and lines outside it are bright.
int CountHits(const ConstPage &grid, Line line, std::int64_t llFirst, std::int64_t llLast, int nFrom, int nTo)
{
    const int nFirst = int(std::clamp<std::int64_t>(llFirst, 0, GRID_CELLS));
    const int nLast = int(std::clamp<std::int64_t>(llLast, -1, GRID_CELLS - 1));
    int nHits = 0;
    for (int i = nFrom; i <= nTo && i >= 0 && i < GRID_CELLS; ++i) {
        bool bDark = false;
        for (int n = nFirst; n <= nLast; ++n)
            bDark = bDark || (line == Line::ROW ? grid.Row(n)[i] : grid.Row(i)[n]) == 0;
        nHits += bDark;
    }
    return nHits;
}

bool IsOutlined(const ConstPage &grid, const OMRRegionInfo &box)
{
    constexpr int SMALLEST = 15;
    constexpr double DARK_SHARE = 0.95;
    if (box.width < SMALLEST || box.height < SMALLEST || (box.width == GRID_CELLS && box.height == GRID_CELLS))
        return false;
    const auto rows = [&](int y) { return CountHits(grid, Line::ROW, y, y + 1, box.left, box.right); };
    const auto columns = [&](int x) { return CountHits(grid, Line::COLUMN, x, x + 1, box.top, box.bottom); };
    return std::min(rows(box.top), rows(box.bottom - 1)) >= DARK_SHARE * box.width &&
           std::min(columns(box.left), columns(box.right - 1)) >= DARK_SHARE * box.height;
}

// The contours run on bright cells: an outline lies a cell outside an outer one, and a cell inside an inner one.
int FindBoxes(const Page &grid, List<OMRRegionInfo> &boxes)
{
    SCContourContext contours;
    if (const int nResult = SCContourInit(&contours, GRID_CELLS * GRID_CELLS)) {
        QM_LOG_AT(LOG_API, "Error! Contour iniit fail.\n");
        return nResult;
    }
    if (const int nResult = SCSketchContour(grid, &contours)) {
        QM_LOG_AT(LOG_API, "Error! Contour sketch fail.\n");
        return nResult;
    }
    for (const SCContourList *pList : {&contours.outer, &contours.inner})
        for (const SCContourRecord &contour : std::span(pList->records.get(), pList->count)) {
            const int nOut = pList == &contours.outer ? 1 : -1;
            const OMRRegionInfo box = RegionInfoOf(
                BoxBetween(contour.minX - nOut, contour.minY - nOut, contour.maxX + nOut, contour.maxY + nOut), 0,
                OMRKIND_BOX);
            if (IsOutlined(grid, box) && !boxes.Add(box))
                return LogNoMemory(LOG_HERE);
        }
    QM_LOG(TIMED, "detection template count %d\n", boxes.Count());
    return boxes.IsEmpty() ? LogNoMemory(LOG_HERE) : 0;
}

// The figures behind a choice have a log file of their own, for whoever makes templates.
[[gnu::format(printf, 2, 3)]] void LogFigures(const LogPlace &place, const char *szFormat, ...)
{
    if (!IsLogging())
        return;
    char szText[512];
    std::va_list arguments;
    va_start(arguments, szFormat);
    std::vsnprintf(szText, sizeof szText, szFormat, arguments);
    va_end(arguments);
    WriteDebugLog(LOG_API, "./Template.log", "", "%d:[%s:%d] %s", int(platform::TickCount()), place.szFile, place.nLine,
                  szText);
}

struct Fit {
    double dRatio = 0; // the share of the outlines that is dark
    std::int64_t llMissingSides = 0;
};

double Share(double dPart, std::int64_t llWhole)
{
    return llWhole > 0 ? dPart / double(llWhole) : 0;
}

// A line may lie a cell off either way.
Fit FitOfArea(const ConstPage &grid, const OMRTemplateArea &area, int nTemplate, int nArea)
{
    constexpr double LEAST_SHARE = 0.5;
    const auto rows = [&](std::int64_t y) {
        return CountHits(grid, Line::ROW, y - 1, y + 1, area.nStartX, area.nEndX);
    };
    const auto columns = [&](std::int64_t x) {
        return CountHits(grid, Line::COLUMN, x - 1, x + 1, area.nStartY, area.nEndY);
    };
    const int nTop = rows(area.nStartY), nBottom = rows(area.nEndY);
    const int nLeft = columns(area.nStartX), nRight = columns(area.nEndX);
    const double adSides[] = {Share(nTop, area.llWidth), Share(nBottom, area.llWidth), Share(nLeft, area.llHeight),
                              Share(nRight, area.llHeight)};
    const double dRatio = Share(nTop + nBottom + nLeft + nRight, 2 * (area.llWidth + area.llHeight));
    LogFigures(LOG_HERE,
               "detection index %d-%d, ratio is %f, top size %f, bottom size %f, left size %f, right size %f\n",
               nTemplate, nArea, dRatio, adSides[0], adSides[1], adSides[2], adSides[3]);
    return {dRatio, std::ranges::count_if(adSides, [](double dShare) { return dShare < LEAST_SHARE; })};
}

// Each box adds a hundredth, so that of two templates that fit the one that says more wins. 0 with a side missing.
double ScoreOf(const ConstPage &grid, const OMRTemplateTable &table, int nTemplate)
{
    const OMRJsonInfo &info = table.templates[nTemplate];
    const int nListed = std::clamp(info.nAreaCount, 0, info.nAreas);
    Fit sum = {0, 4 * std::int64_t(std::max(info.nAreaCount, 0) - nListed)};
    for (int n = 0; n < nListed; ++n) {
        const Fit fit = FitOfArea(grid, table.AreasOf(info)[n], nTemplate, n);
        sum = {sum.dRatio + fit.dRatio, sum.llMissingSides + fit.llMissingSides};
    }
    const double dMean = Share(sum.dRatio, info.nAreaCount), dScore = dMean * (1 + 0.01 * info.nAreaCount);
    QM_LOG(TIMED, "detection index %d, ratio is %f, weighting ratio is %f, no line size %d\n", nTemplate, dMean, dScore,
           int(sum.llMissingSides));
    LogFigures(LOG_HERE, "detection index %d, ratio is %f, weighting ratio is %f, error weighting ratio is %f\n",
               nTemplate, dMean, dScore, Share(double(sum.llMissingSides), 4 * std::int64_t(info.nAreaCount)));
    return sum.llMissingSides == 0 ? dScore : 0;
}

const OMRJsonInfo *ChooseTemplate(const ConstPage &grid, const OMRTemplateTable &table, int nCornerCode)
{
    QM_LOG(TIMED, "detection size %d\n", table.templates.Count());
    LogFigures(LOG_HERE, "detection size %d\n", table.templates.Count());
    int nBest = -1;
    double dBest = 0;
    for (int n = 0; n < table.templates.Count(); ++n)
        if (const double dScore = table.templates[n].nMode == nCornerCode ? ScoreOf(grid, table, n) : 0;
            dScore > dBest) {
            dBest = dScore;
            nBest = n;
        }
    if (nBest < 0)
        return nullptr;
    const OMRJsonInfo &best = table.templates[nBest];
    QM_LOG(TIMED, "final detection index %d, %s\n", nBest, best.szName);
    LogFigures(LOG_HERE, "final detection index %d, %s\n", nBest, best.szName);
    LogFigures(LOG_HERE, "---------------------------------------------\n");
    return &best;
}
} // namespace

int OMRTemplateDetection(const ConstPage &gray, List<OMRRegionInfo> &boxes)
{
    const LogScope scope(LOG_API, LOG_HERE, DETECTION);
    const PageBuffer grid = DarkAndBrightCells(gray);
    const int nResult = grid ? FindBoxes(grid, boxes) : ERR_LOWMEMORY;
    if (nResult != 0)
        QM_LOG(TIMED, "Template detection fail!\n");
    return nResult;
}

const OMRJsonInfo *OMRTemplateDetection(const ConstPage &gray, const OMRTemplateTable &table, int nCornerCode)
{
    const LogScope scope(LOG_API, LOG_HERE, DETECTION);
    if (const PageBuffer grid = DarkAndBrightCells(gray))
        return ChooseTemplate(grid, table, nCornerCode);
    QM_LOG(TIMED, "Template detection fail!\n");
    return nullptr;
}
} // namespace omr
