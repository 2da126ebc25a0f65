// Skew angle of a page, found by voting. Scan lines cross the top, the left and the right edge at even distances, and
// the first two marks on each are taken as points of that edge. Every pair of points on one edge votes for its slope,
// in bins of 0.1 degree up to 45 degrees either way. The angle is the mean of the seven neighbouring bins with the most
// votes. Pairs on a straight edge agree, while those with a point on dust or a torn corner scatter, so these cannot
// turn the page. The bottom edge and the lower part of the sides do not vote: the next sheet may lie there.
//
// The angle is rounded to 0.1 degree, and the tests find drawn sheets within 0.11 degree up to 44 degrees. There is no
// angle when the best bins have too few votes, as for a very small sheet or one that does not stand out from the
// backing. Where the paper's edge leaves no marks, the first print votes in its place; where the edges are not at right
// angles, the one with the most votes wins.
#include "crop/edges/Edges.h"
#include "crop/engine/Common.h"
#include "image/DebugImage.h"

#include <array>
#include <cmath>
#include <cstdlib>
#include <numeric>

namespace crop
{
namespace
{

constexpr float ANGLE_STEP = 0.1f; // degrees
constexpr int BINS = 450;          // on each side of the one for no skew
constexpr int HALF_WINDOW = 3;     // bins
constexpr int SLOPE_ONE = 1 << 14;
constexpr int POINTS_PER_LINE = 2;
constexpr int RIM = 6; // cells. An edge along the rim of the map may be the end of the scan, and weighs less.
constexpr double RIM_WEIGHT = 0.15;

// The bin of each slope from 0 up to the first that is too steep.
struct BinTable {
    std::array<std::int16_t, SLOPE_ONE + 64> anBin;
    int nTooSteep;

    BinTable()
    {
        constexpr float EIGHTH_TURN = 0.78539807f;
        const auto slopeOf = [](float fRadians) { return rd(std::tan(double(fRadians)) * SLOPE_ONE); };
        nTooSteep = slopeOf(ANGLE_STEP * float(CDC_RADIANS) + EIGHTH_TURN);
        for (int nBin = 0, nSlope = 0; nBin <= BINS; ++nBin)
            for (const int nNext = nBin < BINS ? slopeOf(float(nBin + 1) * (EIGHTH_TURN / BINS)) : nTooSteep;
                 nSlope < nNext; ++nSlope)
                anBin[nSlope] = std::int16_t(nBin);
    }
};

struct Votes {
    std::array<std::int64_t, 2 *BINS + 1> allCounts = {};

    std::int64_t &operator[](int nBin) { return allCounts[BINS + nBin]; }
    std::int64_t operator[](int nBin) const { return allCounts[BINS + nBin]; }
    std::int64_t Window(int nCentre) const
    {
        const auto centre = allCounts.begin() + BINS + nCentre;
        return std::accumulate(centre - HALF_WINDOW, centre + HALF_WINDOW + 1, std::int64_t(0));
    }
};

// A point of an edge: its position along the edge, and across it in the direction in which a positive angle moves it.
struct EdgePoint {
    int nAlong, nAcross;
};

struct Voting {
    ConstPage map;
    const SkewSearch &search;
    int nColumnSpacing, nRowSpacing;
    int nEndRow;            // the lower part of the document is left out: the next sheet may lie there
    std::uint32_t unRandom; // own generator: the same page gives the same angle, whatever else runs
    Buffer<EdgePoint> points = {};
    int nPoints = 0;
    Votes votes = {};

    bool IsEdge(int x, int y) const
    {
        return x >= 0 && x < map.nWidth && y >= 0 && y < map.nHeight && (map.Row(y)[x] & search.byEdgeMask);
    }
};

Voting PlanVoting(const ConstPage &map, const SkewSearch &search)
{
    constexpr int INCH = CDC_SAMPLE_RESOLUTION;
    const DocPosition &position = search.position;
    const int nWidth = position.nRight - position.nLeft, nHeight = position.nBottom - position.nTop;
    return {.map = map,
            .search = search,
            .nColumnSpacing = nWidth > 6 * INCH ? 12 : 8,
            .nRowSpacing = nHeight > 7 * INCH   ? 16
                           : nHeight > 6 * INCH ? 12
                                                : 4,
            .nEndRow = std::max(position.nBottom - (nHeight > 6 * INCH ? nHeight / 3 : nHeight >> 3), 0),
            .unRandom = std::uint32_t(position.nTop)};
}

// Calls scan with evenly spaced positions. Every fourth is moved a little, or a few slopes would have all the votes.
template <class Scan> void ForScanLines(Voting &voting, int nFrom, int nTo, int nSpacing, Scan scan)
{
    voting.nPoints = 0;
    for (int i = 0; i < (nTo - nFrom - nSpacing / 2) / nSpacing; ++i) {
        int nJitter = 0;
        if (i % 4 == 1) {
            voting.unRandom = voting.unRandom * 214013 + 2531011;
            nJitter = int(voting.unRandom >> 16 & 0x7FFF) % nSpacing - nSpacing / 2;
        }
        scan(nFrom + i * nSpacing + nJitter, voting.nPoints + POINTS_PER_LINE);
    }
}

// Counts the slopes of all pairs of points at least nMinDist apart. The rim lies at nRim across the edge.
void cdcGetTanMtx(Voting &voting, int nMinDist, int nRim)
{
    LogScope scope(LOG_COM, LOG_HERE);
    static const BinTable TABLE;
    const auto isAtRim = [=](EdgePoint point) { return std::abs(point.nAcross - nRim) <= RIM; };
    int nAtRim = 0;
    for (int i = 0; i < voting.nPoints; ++i)
        for (int j = i + 1; j < voting.nPoints; ++j) {
            const EdgePoint first = voting.points[i], second = voting.points[j];
            const int nDistance = second.nAlong - first.nAlong;
            if (std::abs(nDistance) < nMinDist)
                continue;
            const std::int64_t llSlope = std::int64_t(second.nAcross - first.nAcross) * SLOPE_ONE / nDistance;
            if (std::abs(llSlope) >= TABLE.nTooSteep)
                continue;
            const int nBin = TABLE.anBin[std::abs(llSlope)];
            ++voting.votes[llSlope < 0 ? -nBin : nBin];
            nAtRim += nBin == 0 && isAtRim(first) && isAtRim(second);
        }
    voting.votes[0] += rd(RIM_WEIGHT * nAtRim) - nAtRim;
}

void VoteTopEdge(Voting &voting)
{
    const SkewSearch &search = voting.search;
    const int nTop = search.position.nTop;
    const int nSeamFrom = search.bHasJunction ? std::max(search.nJunctionRow - search.nSeamHalf, 1) : 0;
    const int nSeamTo =
        search.bHasJunction ? std::min(search.nJunctionRow + search.nSeamHalf, voting.map.nHeight - 2) : 0;
    ForScanLines(voting, search.position.nLeft, search.position.nRight, voting.nColumnSpacing, [&](int x, int nEnough) {
        const auto walk = [&](int yFrom, int yTo) {
            for (int y = yFrom; y < yTo && voting.nPoints < nEnough; ++y)
                if (voting.IsEdge(x, y) && (voting.IsEdge(x - 1, y) || voting.IsEdge(x + 1, y)))
                    voting.points[voting.nPoints++] = {x, -y};
        };
        walk(nTop, std::min(nSeamFrom, voting.nEndRow));
        walk(std::max(nTop, nSeamTo), voting.nEndRow);
    });
    cdcGetTanMtx(voting, voting.nColumnSpacing, 0);
}

void VoteSideEdge(Voting &voting, bool bLeft)
{
    const DocPosition &position = voting.search.position;
    const int nFirstRow = position.nTop + ((position.nBottom - position.nTop) >> 4);
    const int xOuter = bLeft ? position.nLeft : position.nRight - 1, xMiddle = voting.map.nWidth / 2;
    ForScanLines(voting, nFirstRow, voting.nEndRow, voting.nRowSpacing, [&](int y, int nEnough) {
        for (int x = xOuter; (x < xMiddle) == bLeft && voting.nPoints < nEnough; x += bLeft ? 1 : -1)
            if (voting.IsEdge(x, y) && (voting.IsEdge(x, y - 1) || voting.IsEdge(x, y + 1)))
                voting.points[voting.nPoints++] = {y, x};
    });
    cdcGetTanMtx(voting, voting.nRowSpacing, bLeft ? 0 : voting.map.nWidth);
}

void SaveHistogram(const Votes &votes)
{
    constexpr int LEVEL = 5, BAR_WIDTH = 3, HEIGHT = 512;
    if (!(DebugLevel & DEBUG_IMAGES) || (DebugLevel & 0xFFFF) < LEVEL)
        return;
    const std::int64_t llMost = std::ranges::max(votes.allCounts);
    const PageBuffer picture = MakePage(BAR_WIDTH * (2 * BINS + 1), HEIGHT);
    if (llMost < 1 || !picture)
        return;
    const double dPerVote = 1.0 / rd(1.2 * double(llMost));
    for (int x = 0; x < picture.nWidth; ++x) {
        const int nBar = rd(double(votes.allCounts[x / BAR_WIDTH] * HEIGHT) * dPerVote);
        for (int y = 0; y < HEIGHT; ++y)
            picture.Row(y)[x] = y < HEIGHT - nBar ? 255 : 0;
    }
    SaveDebugImage(LEVEL, picture, CDC_SAMPLE_DPI, "QMCDC_Deskew_Histogram.tif");
}

// The centre of the window of bins with the most votes; of equal ones that with less skew.
int DensestWindow(const Votes &votes)
{
    int nBest = 0;
    for (int nBin = 1; nBin <= BINS - HALF_WINDOW; ++nBin)
        for (const int nCentre : {-nBin, nBin})
            if (votes.Window(nCentre) > votes.Window(nBest))
                nBest = nCentre;
    return nBest;
}

// In single precision throughout: the last bit of the angle decides sine and cosine, and so every pixel of the output.
double MeanAngle(const Votes &votes, int nCentre)
{
    std::int64_t llMoment = 0;
    for (int nBin = nCentre - HALF_WINDOW; nBin <= nCentre + HALF_WINDOW; ++nBin)
        llMoment += nBin * votes[nBin];
    const float fMean = float(45 * llMoment) / float(BINS * votes.Window(nCentre));
    const int nSteps = int(fMean / ANGLE_STEP + (fMean < 0 ? -0.5f : 0.5f));
    return std::clamp(float(nSteps) * ANGLE_STEP, -45.0f, 45.0f);
}

} // namespace

bool cdcGetSkewedAngle(const ConstPage &map, const SkewSearch &search, double *pdAngle)
{
    LogScope scope(LOG_VALUES, LOG_HERE);
    Voting voting = PlanVoting(map, search);
    const DocPosition &position = search.position;
    const int nSpacing = std::min(voting.nColumnSpacing, voting.nRowSpacing);
    const int nLongSide = std::max({position.nRight - position.nLeft, position.nBottom - position.nTop, 0});
    const int nMostPoints = nLongSide * POINTS_PER_LINE / nSpacing + 4 * POINTS_PER_LINE;
    const int nTooFewVotes = std::max(search.nMinSupport / nSpacing, 0);
    if (nMostPoints >= nTooFewVotes)
        voting.points = MakeBufferRetry<EdgePoint>(nMostPoints);
    if (!voting.points)
        return scope.Out("nDoGetAngle", false);

    VoteTopEdge(voting);
    VoteSideEdge(voting, true);
    VoteSideEdge(voting, false);
    SaveHistogram(voting.votes);

    const int nCentre = DensestWindow(voting.votes);
    const bool bFound = voting.votes.Window(nCentre) > nTooFewVotes;
    if (bFound)
        *pdAngle = MeanAngle(voting.votes, nCentre);
    return scope.Out("nDoGetAngle", bFound);
}
} // namespace crop
