// What the steps of the current method hand on to one another. They run in the order in which they stand here.
#pragma once

#include "analysis/blank/Converters.h"
#include "analysis/blank/Job.h"

#include <algorithm>
#include <optional>
#include <span>

namespace blank
{
constexpr std::uint8_t PAINTED = 255; // backing in the reduced page: no edge counts beside it
constexpr Resolution REDUCED_DPI = {50, 50};
constexpr int REACHES_PER_SIDE = 16; // a region reaches 1/16 of the page's longer side from its seed

// What follows from the caller's sensitivity and the resolution.
struct Limits {
    int nThresholdOfDifference; // neighbours in the reduced page that differ by more make a point
    int nThresholdOfTransition; // and on the page a transition,
    int nThresholdOfGradation;  // if one of them is darker than this
    int nAreaTH;                // pixels of the page that content must cover
    double dResolutionArea;     // the most pixels that the largest region may cover per point
    int nMinWidth, nWidth20mm;  // 0.8 and 20 mm in pixels of the page
    int nMostPoints;            // with more points the page is not blank, unless they are grain
};

Limits LimitsFor(const Job &job);

struct Peak {
    int nLevel = 0; // 0 for none, and for a peak at black
    int nCount = 0;
};

// A thin dark band along the top or bottom of a page on bright backing: the shadow of the sheet's edge.
struct EdgeBand {
    static constexpr int LINES = 59; // searched

    bool bTop;
    int nLevel; // where the paper's levels end in those lines
};

// What the histogram tells of the reduced page.
struct Tones {
    Histogram histogram = {};
    bool bAfterGrayQuality = false; // cleaned to black and white already
    int nBackgroundPeak = 255;      // a backing of one single level; 255 for none
    int nPeaks = 0;                 // may be more than the three that are kept
    Peak first, second, third;      // from dark to bright
    int nValley = 0;                // the level of the valley after the first peak; 0 for none
    int nMaxHistIndex = 0;          // the most frequent level, or the paper's once that is known
    int nPaperLevel = 0, nBackLevel = 0;
    std::optional<EdgeBand> edgeBand;
};

struct Point {
    int x, y;
};

// A point is a pixel of the reduced page that lies on an edge. Once the list is full, further points are only counted.
struct PointList {
    Buffer<Point> points;
    int nRoom = 0;
    std::int64_t llCount = 0;

    explicit PointList(int nMost) : points(MakeBuffer<Point>(nMost + 1)), nRoom(nMost + 1) {}
    bool Add(Point point) // false when it was only counted
    {
        if (llCount++ >= nRoom)
            return false;
        points[llCount - 1] = point;
        return true;
    }
    std::span<const Point> Stored() const
    {
        return {points.get(), std::size_t(std::min<std::int64_t>(llCount, nRoom))};
    }
};

// Where the reduced page has edges.
struct Information {
    int nEdgeMargin; // pixels along the border that are left out
    PointList list;
    PageBuffer map;           // 0 at the stored points, else 255
    Histogram histogram = {}; // inside the margin
};

struct Analysis {
    const Job &job;
    int nBacking; // 0, 61 to 179, or 255
    Limits limits;
    int nScale = 1;
    PageBuffer reduced = {};
    Tones tones = {};
};

// Points near one another. The box is in the reduced page and includes its right and bottom.
struct ContentRegion {
    int nPoints;
    Point seed;
    int nLeft, nTop, nRight, nBottom;
};

// May take lines of backing off the end of the page. Nothing when there is no peak, or no line left.
std::optional<Tones> ReadTones(Page &reduced, int nBacking);

// Tells paper from backing, where the tones allow it, and paints the backing. False without memory.
bool PaintBacking(const Page &reduced, int nBacking, Tones &tones);

// Nothing without memory.
std::optional<Information> FindInformation(const Analysis &analysis);

// Gives the verdict. It overwrites the map and the count of points on the way.
BlankVerdict JudgeInformation(const Analysis &analysis, Information &information);

// The two tests of a region that the last step makes: on a two-level image of the reduced page, and on the page itself.
bool IsDenseInLevels(const ConstPage &levels, int nEdgeMargin, const ContentRegion &region, bool bLargest);
// llAreaSum adds up the areas of a page's dense regions from call to call. The caller starts it at 0.
bool IsContentOnPage(const Analysis &analysis, const Information &information, const ContentRegion &region,
                     bool bLargest, std::int64_t &llAreaSum);

// The level of a pixel, with the coordinates clamped to the page.
inline int LevelNear(const ConstPage &gray, int x, int y)
{
    return gray.Row(std::clamp(y, 0, gray.nHeight - 1))[std::clamp(x, 0, gray.nWidth - 1)];
}

// Of levels that are equally frequent it gives the lowest.
inline int MostFrequentLevel(const Histogram &histogram)
{
    return int(std::ranges::max_element(histogram) - histogram.begin());
}

// The pixels with levels from nFrom up to, not including, nTo. The range is clamped to the histogram.
inline std::int64_t CountOfLevels(const Histogram &histogram, int nFrom, int nTo)
{
    std::int64_t llCount = 0;
    for (int nLevel = std::max(nFrom, 0); nLevel < std::min(nTo, 256); ++nLevel)
        llCount += histogram[nLevel];
    return llCount;
}
} // namespace blank
