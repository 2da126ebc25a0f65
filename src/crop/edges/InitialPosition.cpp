// A first guess at where the document lies. A few columns are probed from the top, which gives its sides; its top and
// bottom are where the number of marks jumps from one band of rows to the next. The guess only narrows the later
// searches and stands in for a border that they do not find. It is rough: the sides are found in steps of a twentieth
// of the map's width, and a height below 4 inches is widened to that.
#include "crop/edges/Edges.h"
#include "crop/engine/Common.h"

#include <array>
#include <numeric>
#include <optional>

namespace crop
{
namespace
{

// In cells.
constexpr int PROBE_STEPS = 20;
constexpr int LEAST_PROBES = 3;
constexpr int INSIDE = 8, LEAST_INSIDE_MARKS = 4; // so far inside the outermost probe a column must have some marks
constexpr int BAND_ROWS = 10;
constexpr int MOST_IN_COLUMN = 8; // of a band: an upright edge is not to pass for the top
constexpr int JUMP = 50;
constexpr int LEAST_HEIGHT = 400;

bool IsMarked(std::uint8_t byCell)
{
    return byCell & CELL_ANY_MARK;
}

// The first mark of some columns, from left to right.
struct Probes {
    std::array<int, 2 * PROBE_STEPS> anX, anY; // the step is rounded down, which nearly doubles their number at worst
    int nFirst = 0, nEnd = 0;
    int nStep = 0;

    int Count() const { return nEnd - nFirst; }
};

Probes Probe(const ConstPage &map, int xFrom, int xTo)
{
    Probes probes;
    probes.nStep = std::max((xTo - xFrom) / PROBE_STEPS, 1);
    for (int x = xFrom; x < xTo; x += probes.nStep) {
        int y = 0;
        while (y < map.nHeight && !IsMarked(map.Row(y)[x]))
            ++y;
        if (y < map.nHeight) {
            probes.anX[probes.nEnd] = x;
            probes.anY[probes.nEnd++] = y;
        }
    }
    return probes;
}

bool IsColumnMarked(const ConstPage &map, int x)
{
    int nMarks = 0;
    if (x >= 0 && x < map.nWidth)
        for (int y = 0; y < map.nHeight && nMarks < LEAST_INSIDE_MARKS; ++y)
            nMarks += IsMarked(map.Row(y)[x]);
    return nMarks >= LEAST_INSIDE_MARKS;
}

void DropStrayProbes(const ConstPage &map, Probes &probes)
{
    while (probes.Count() > 1 && !IsColumnMarked(map, probes.anX[probes.nFirst] + INSIDE))
        ++probes.nFirst;
    while (probes.Count() > 1 && !IsColumnMarked(map, probes.anX[probes.nEnd - 1] - INSIDE))
        --probes.nEnd;
}

int CountMarks(const ConstPage &map, int yFrom, int yTo, int nMostInColumn = MOST_IN_COLUMN)
{
    yFrom = std::max(yFrom, 0);
    yTo = std::min(yTo, map.nHeight);
    int nMarks = 0;
    for (int x = 0; x < map.nWidth; ++x) {
        int nInColumn = 0;
        for (int y = yFrom; y < yTo; ++y)
            nInColumn += IsMarked(map.Row(y)[x]);
        nMarks += std::min(nInColumn, nMostInColumn);
    }
    return nMarks;
}

std::optional<int> TopByProbes(const ConstPage &map, Probes probes)
{
    int *pFirst = probes.anY.data() + probes.nFirst, *pEnd = probes.anY.data() + probes.nEnd;
    const int nMeanRow = std::accumulate(pFirst, pEnd, 0) / probes.Count();
    if (nMeanRow < JUMP && CountMarks(map, 0, BAND_ROWS, BAND_ROWS) > JUMP)
        return {}; // the document begins in the first rows

    std::sort(pFirst, pEnd);
    const int nOutliers = int(float(probes.Count()) * 0.1f + 0.5f);
    for (const int *pRow = pFirst + nOutliers; pRow < pEnd - nOutliers; ++pRow)
        if (*pRow > BAND_ROWS)
            return *pRow - JUMP;
    return {};
}

int FindTop(const ConstPage &map, const Probes &probes)
{
    const std::optional<int> byProbes = TopByProbes(map, probes);
    for (int y = 0, nBefore = 0; y < map.nHeight; y += BAND_ROWS) {
        const int nMarks = CountMarks(map, y, y + BAND_ROWS);
        if (nMarks - nBefore > JUMP)
            return std::min(y - BAND_ROWS, byProbes.value_or(y));
        nBefore = nMarks;
    }
    return byProbes.value_or(1);
}

int FindBottom(const ConstPage &map)
{
    for (int y = map.nHeight, nBefore = 0; y > 0; y -= BAND_ROWS) {
        const int nMarks = CountMarks(map, y - BAND_ROWS, y + 1);
        if (nMarks - nBefore > JUMP)
            return y + BAND_ROWS;
        nBefore = nMarks;
    }
    return map.nHeight - 1;
}

} // namespace

int cdcFindInitPositions(const ConstPage &map, DocPosition *pPosition)
{
    LogScope scope(LOG_VALUES, LOG_HERE, MESSAGES);
    const int xLast = map.nWidth - 1, yLast = map.nHeight - 1;
    *pPosition = {.nTop = 1, .nLeft = 1, .nRight = xLast, .nBottom = yLast};

    Probes probes = Probe(map, 0, map.nWidth);
    if (probes.Count() == 2)
        probes = Probe(map, probes.anX[0], probes.anX[1]);
    if (probes.Count() < LEAST_PROBES) {
        QM_LOG(LOG_API, "Warning!! No edge.\n");
        return scope.Out(CDC_NOEDGE);
    }
    DropStrayProbes(map, probes);

    const int nLeft = std::max(probes.anX[probes.nFirst] - probes.nStep, 1);
    const int nRight = std::min(probes.anX[probes.nEnd - 1] + probes.nStep, xLast);
    if (nLeft < nRight) {
        pPosition->nLeft = nLeft;
        pPosition->nRight = nRight;
    }

    int nTop = std::max(FindTop(map, probes), 1), nBottom = std::min(FindBottom(map), yLast);
    const int nWidening = std::max(LEAST_HEIGHT - (nBottom - nTop), 0) / 2;
    nTop = std::max(nTop - nWidening, 1);
    nBottom = std::min(nBottom + nWidening, yLast);
    if (nTop < nBottom) {
        pPosition->nTop = nTop;
        pPosition->nBottom = nBottom;
    }
    return scope.Out(MSG_SUCCESS);
}
} // namespace crop
