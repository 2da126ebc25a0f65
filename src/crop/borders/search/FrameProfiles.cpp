// Runs of marks along the rim of the edge map, where a skewed document is cut off by the scan.
#include "crop/borders/search/BorderSearch.h"

namespace crop
{
namespace
{

// Finds long runs of marked cells on the four rims of a skewed edge map and credits each run's
// mark count to a single cell. MakeFrameProfiles must come first, since only the cells that end a
// run are written and the others keep its zeros. The side search later reads a positive count as a
// run ending in that row.
constexpr double STRAIGHT = 0.1; // degrees

// The outermost cells along one border of the map.
struct Rim {
    const std::uint8_t *pFirst;
    std::ptrdiff_t nAlong, nInwards;
    int nLength;

    std::uint8_t At(int i, int nDepth = 0) const { return pFirst[i * nAlong + nDepth * nInwards]; }
};

// Bottom and right step inwards by a negative offset, so a growing depth leads into the map from
// every border.
Rim RimOf(const ConstPage &edges, CDCBorder border)
{
    const int nStride = edges.nBytesPerLine;
    switch (border) {
    case CDC_TOP:
        return {edges.Row(0), 1, nStride, edges.nWidth};
    case CDC_BOTTOM:
        return {edges.Row(edges.nHeight - 1), 1, -nStride, edges.nWidth};
    case CDC_LEFT:
        return {edges.Row(0), nStride, 1, edges.nHeight};
    default:
        return {edges.Row(0) + edges.nWidth - 1, nStride, -1, edges.nHeight};
    }
}

int CountMarks(const Rim &rim, int nFirst, int nLast)
{
    int nMarks = 0;
    for (int nDepth = 0; nDepth < EDGE_REACH; ++nDepth)
        for (int i = nFirst; i <= nLast; ++i)
            nMarks += (rim.At(i, nDepth) & CELL_ANY_MARK) != 0;
    return nMarks;
}

void EnterRuns(const Rim &rim, bool bAtFirstCell, int nMaxGap, int nMinRun, int *pnCounts)
{
    for (int i = 0; i < rim.nLength; ++i) {
        if (!rim.At(i))
            continue;
        const int nFirst = i;
        int nLast = i;
        // Ends on the cell behind the gap, which is passed over too.
        for (++i; i < rim.nLength && i - nLast - 1 <= nMaxGap; ++i)
            if (rim.At(i))
                nLast = i;
        // Length includes bridged gaps and must exceed the minimum: with nMinRun 10, cells 3 to 12
        // fail, 3 to 13 pass.
        if (nLast - nFirst + 1 > nMinRun)
            pnCounts[bAtFirstCell ? nFirst : nLast] = CountMarks(rim, nFirst, nLast);
    }
}

} // namespace

FrameProfiles MakeFrameProfiles(int nWidth, int nHeight)
{
    FrameProfiles profiles = {MakeBufferRetry<int>(2 * (std::uint64_t(nWidth) + nHeight), ZERO_FILLED)};
    // Order is top, left, right, bottom: for 100 by 150 the offsets are 0, 100, 250 and 400, of
    // 500 in all.
    if (int *pnTop = profiles.block.get())
        profiles.pnCounts = {pnTop, pnTop + nWidth, pnTop + nWidth + nHeight, pnTop + nWidth + 2 * nHeight};
    return profiles;
}

int cdcCompensateRotatedBorder(const ConstPage &edges, double dAngle, int nMaxGap, int nMinRun, FrameProfiles &profiles)
{
    LogScope scope(LOG_VALUES, LOG_HERE, MESSAGES);
    if (std::abs(dAngle) < STRAIGHT)
        return scope.Out(MSG_SUCCESS);
    if (edges.nWidth < nMinRun || edges.nHeight < nMinRun) {
        QM_LOG(LOG_API, "Error!! Wrong parameters - Bad edge image.\n");
        return scope.Out(MSG_BADPARAMETER);
    }
    for (const CDCBorder border : CDC_BORDERS) {
        // A positive angle picks the first cell at top and right, the last at left and bottom; a
        // negative one swaps them.
        const bool bAtFirstCell = (border == CDC_TOP || border == CDC_RIGHT) == (dAngle > 0);
        EnterRuns(RimOf(edges, border), bAtFirstCell, nMaxGap, nMinRun, profiles.pnCounts[border]);
    }
    return scope.Out(MSG_SUCCESS);
}
} // namespace crop
