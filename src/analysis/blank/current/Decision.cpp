// From edge points to a verdict. A page with very few points is blank and one with very many is not, unless they are
// only the grain of the paper. In between, lone specks are removed, the other points are gathered into regions, and the
// regions are tested one by one. On dark paper print has too little contrast for the fixed threshold that makes a
// point. There the page is also cut into black and white just below the paper's level, and that image decides if it has
// at least as many points.
#include "analysis/blank/current/Analysis.h"
#include "image/DebugImage.h"
#include "image/levels/ProfilePeaks.h"

#include <cstdlib>

namespace blank
{
namespace
{
constexpr int FEWEST_POINTS = 15; // of a page with content, and of its largest region
constexpr int DARK_PAPER = 60;    // levels below this
constexpr std::uint8_t NO_POINT = 255;
constexpr Resolution MAP_DPI = {200, 200};

// The pixels on the side of the paper's peak where print would be.
std::int64_t CountBesidePeak(const Tones &tones, const Histogram &inner, int nLeft, int nRight)
{
    const int nPeak = MostFrequentLevel(tones.histogram);
    const int nPaper = tones.nPaperLevel > 0 ? tones.nPaperLevel : nPeak; // on a page of many tones it is not known
    if (nPaper <= 128) {
        const int nFrom = nPeak - nRight;
        return CountOfLevels(inner, nFrom + 10 <= 255 ? nFrom + 10 : nFrom, 256);
    }
    const int nTo = (nPeak >= 128 ? nPeak : nPaper) - nLeft;
    return CountOfLevels(inner, 0, nTo >= 10 ? nTo - 10 : nTo);
}

// True when the points are only the grain of the paper: there are very many, but the histogram has one nearly symmetric
// peak and next to no pixels beside it.
bool IsOnlyTexture(const Analysis &analysis, const Information &information)
{
    const std::int64_t llPoints = information.list.llCount;
    if (llPoints < analysis.limits.nMostPoints || analysis.tones.bAfterGrayQuality || analysis.job.dUser > 60.0)
        return false;
    std::uint32_t unSymmetric = 0, unRight = 0, unLeft = 0;
    FindProfilePeaks(information.histogram.data(), std::int32_t(llPoints), &unSymmetric, &unRight, &unLeft);
    const std::int64_t llBeside = CountBesidePeak(analysis.tones, information.histogram, int(unLeft), int(unRight));
    QM_LOG_AT(LOG_PLAIN, "IsSymmetry = %u\n", unSymmetric);
    QM_LOG_AT(LOG_PLAIN, "Temp = %ld\n", llBeside);
    if (unRight == 0 || unLeft == 0)
        return false;
    if (unSymmetric)
        return llBeside < 50;
    return llBeside < 30 && std::abs(int(unRight) - int(unLeft)) <= (llPoints > 8000 ? 20 : 16);
}

// Erases a speck from the map: a point with at most one neighbour, or with two and no other point near. Points that
// have joined a region carry its mark in place of 0, which changes the sums for the points after them.
bool WipeIfSpeck(const Page &map, Point point)
{
    const auto at = [&](int dx, int dy) { return LevelNear(map, point.x + dx, point.y + dy); };
    int nAround = -at(0, 0), nFurther = 0;
    for (int i = -1; i <= 1; ++i) {
        nAround += at(i, -1) + at(i, 0) + at(i, 1);
        nFurther += at(i, -2) + at(i, 2) + at(-2, i) + at(2, i);
    }
    if (nAround != 8 * NO_POINT && nAround != 7 * NO_POINT && (nAround != 6 * NO_POINT || nFurther != 12 * NO_POINT))
        return false;
    for (int y = point.y - 1; y <= point.y + 1; ++y)
        std::fill_n(map.Row(y) + point.x - 1, 3, NO_POINT);
    return true;
}

class Regions
{
  public:
    explicit Regions(const Analysis &analysis)
        : m_table(MakeBuffer<ContentRegion>(analysis.limits.nMostPoints)),
          m_nReach(std::max(analysis.job.page.nWidth, analysis.job.page.nHeight) / analysis.nScale / REACHES_PER_SIDE)
    {
    }

    explicit operator bool() const { return bool(m_table); }
    int MostPoints() const { return m_nCount > 0 ? m_table[m_nLargest].nPoints : 0; }

    // Adds the point to the first region whose seed is within reach, or makes it the seed of a new one. Returns the
    // region's index.
    int Add(Point point)
    {
        const auto distance = [&](Point seed) { return std::abs(point.x - seed.x) + std::abs(point.y - seed.y); };
        int i = 0;
        while (i < m_nCount && distance(m_table[i].seed) >= m_nReach)
            ++i;
        if (i == m_nCount)
            m_table[m_nCount++] = {0, point, point.x, point.y, point.x, point.y};
        ContentRegion &region = m_table[i];
        region.nLeft = std::min(region.nLeft, point.x);
        region.nRight = std::max(region.nRight, point.x);
        region.nBottom = point.y; // the points come line by line
        if (++region.nPoints > MostPoints())
            m_nLargest = i;
        return i;
    }

    // Asks test(region, bLargest) of the largest region, then of the smaller ones with at least nFewest points.
    template <class Test> bool HaveContent(int nFewest, Test test) const
    {
        if (MostPoints() < FEWEST_POINTS)
            return false;
        return test(m_table[m_nLargest], true) ||
               std::any_of(m_table.get(), m_table.get() + m_nCount, [&](const ContentRegion &region) {
                   return region.nPoints >= nFewest && region.nPoints < MostPoints() && test(region, false);
               });
    }

  private:
    Buffer<ContentRegion> m_table;
    int m_nReach;
    int m_nCount = 0, m_nLargest = 0;
};

// The verdict by the number of points alone, or nothing when the regions have to be tested.
std::optional<BlankVerdict> JudgeByNumber(const Analysis &analysis, std::int64_t llPoints, int nMostOnCleanedPage)
{
    if (analysis.tones.bAfterGrayQuality)
        return BlankIf(llPoints <= nMostOnCleanedPage);
    if (llPoints < FEWEST_POINTS || llPoints > analysis.limits.nMostPoints)
        return BlankIf(llPoints < FEWEST_POINTS);
    return {};
}

BlankVerdict JudgePoints(const Analysis &analysis, const Information &information)
{
    const double dUser = analysis.job.dUser;
    const Page &map = information.map;
    QM_LOG(SUMMARY, "NumInfo = %ld\t\n", information.list.llCount);
    const int nMostOnCleanedPage = dUser > 30 ? 20 : dUser > 10 ? 50 : 100;
    if (const auto verdict = JudgeByNumber(analysis, information.list.llCount, nMostOnCleanedPage)) {
        SaveDebugImage(0, map, MAP_DPI, "blank_pInfoArea.tif");
        return *verdict;
    }

    Regions regions(analysis);
    if (!regions)
        return LOW_MEMORY;
    for (const Point point : information.list.Stored())
        if (!WipeIfSpeck(map, point))
            map.Row(point.y)[point.x] = std::uint8_t((regions.Add(point) + 3) * 10);
    SaveDebugImage(0, map, MAP_DPI, "blank_pInfoArea3.tif");
    QM_LOG(SUMMARY, "InfoDataClassNumMax = %d\t\n", regions.MostPoints());

    std::int64_t llAreaSum = 0;
    return BlankIf(!regions.HaveContent(10, [&](const ContentRegion &region, bool bLargest) {
        return IsContentOnPage(analysis, information, region, bLargest, llAreaSum);
    }));
}

// A two-level image: black below about 86 % (220 / 255) of a level just under the paper's.
PageBuffer CutBelowPaper(const ConstPage &reduced, int nPaper)
{
    PageBuffer levels = MakePage(reduced.nWidth, reduced.nHeight);
    if (!levels)
        return {};
    const int nCut = nPaper > 10 ? nPaper - 10 : 50;
    const int nFactor = 255 * 1024 / nCut;
    std::transform(reduced.pPixels, reduced.pPixels + reduced.Extent(), levels.pPixels,
                   [=](int nLevel) { return nLevel * nFactor / 1024 > 220 ? 255 : 0; });
    SaveDebugImage(0, levels, MAP_DPI, "blank_level.tif");
    return levels;
}

void CollectLevelPoints(const ConstPage &levels, int nEdgeMargin, int nThreshold, PointList &list)
{
    const int nMargin = std::max(nEdgeMargin, 1);
    for (int y = nMargin; y < levels.nHeight - nMargin; ++y)
        for (int x = nMargin; x < levels.nWidth - nMargin; ++x)
            if (std::abs(levels.Row(y)[x] - levels.Row(y)[x + 1]) > nThreshold)
                list.Add({x, y});
}

BlankVerdict JudgeLevelPoints(const Analysis &analysis, const ConstPage &levels, int nEdgeMargin, const PointList &list)
{
    QM_LOG(SUMMARY, "NumInfo = %ld\t\t\n", list.llCount);
    if (const auto verdict = JudgeByNumber(analysis, list.llCount, 20))
        return *verdict;
    Regions regions(analysis);
    if (!regions)
        return LOW_MEMORY;
    for (const Point point : list.Stored())
        regions.Add(point);
    return BlankIf(!regions.HaveContent(20, [&](const ContentRegion &region, bool bLargest) {
        return IsDenseInLevels(levels, nEdgeMargin, region, bLargest);
    }));
}
} // namespace

BlankVerdict JudgeInformation(const Analysis &analysis, Information &information)
{
    if (IsOnlyTexture(analysis, information))
        information.list.llCount = 0;
    QM_LOG_AT(LOG_PLAIN, "NumInfo = %ld\n", information.list.llCount);
    SaveDebugImage(0, information.map, MAP_DPI, "blank_Info.tif");
    QM_LOG(SUMMARY, "nMaxHistIndex = %d\t\n", analysis.tones.nMaxHistIndex);

    if (analysis.tones.nMaxHistIndex < DARK_PAPER) {
        const PageBuffer levels = CutBelowPaper(analysis.reduced, analysis.tones.nMaxHistIndex);
        PointList list(analysis.limits.nMostPoints);
        if (!levels || !list.points)
            return LOW_MEMORY;
        CollectLevelPoints(levels, information.nEdgeMargin, analysis.limits.nThresholdOfDifference, list);
        if (list.llCount >= information.list.llCount)
            return JudgeLevelPoints(analysis, levels, information.nEdgeMargin, list);
    }
    return JudgePoints(analysis, information);
}
} // namespace blank
