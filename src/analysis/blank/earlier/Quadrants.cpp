// The search for print in the body of the page. Each quadrant is scanned along some columns and a row, then its outer
// quarter along one column and one row, and so on into the corner. Wherever such a line leaves the level of the ground
// (the paper), the transitions in a window are counted.
#include "analysis/blank/earlier/Steps.h"

#include "platform/Vectors.h"

namespace blank
{
namespace
{
constexpr int GROUND_TOLERANCE = 50;

struct LevelRange {
    int nLowest, nHighest;

    template <int BYTES> bool Holds(const std::uint8_t *pPixel) const
    {
        bool bHolds = true;
        for (int i = 0; i < BYTES; ++i)
            bHolds &= (pPixel[i] >= nLowest) & (pPixel[i] <= nHighest);
        return bHolds;
    }
};

// Counts the drops of brightness that end on a pixel which does not have the level of the ground.
template <int BYTES>
VECTOR_FORMS int CountTransitions(const std::uint8_t *pFrom, const std::uint8_t *pTo, int nPixels, int nDrop,
                                  LevelRange ground)
{
    int nCount = 0;
#pragma omp simd reduction(+ : nCount)
    for (std::ptrdiff_t x = 0; x < nPixels; ++x)
        nCount += (SumOfColours<BYTES>(pFrom + x * BYTES) > SumOfColours<BYTES>(pTo + x * BYTES) + nDrop) &
                  !ground.Holds<BYTES>(pTo + x * BYTES);
    return nCount;
}

// The stretch of a column or row that is scanned, and in which direction: always away from the middle of the page.
struct Stretch {
    int nLow, nHigh;
    bool bAscending;
};

// One of the two directions of the page, as a quadrant sees it.
struct Axis {
    int nLast;   // the last position at which a line may lie
    int nWindow; // a window's size
    bool bFar;   // the quadrant lies towards nLast, not towards 0

    int FromCorner(int nDistance) const { return bFar ? nLast - nDistance : nDistance; }
    bool HasRoomBeyond(int nAt) const { return FromCorner(nAt) > nWindow; }

    // From nDistance to the paper's edge at the corner; where that is the whole page, from edge to edge.
    template <class IsPaper> Stretch StretchFrom(int nDistance, IsPaper isPaper) const
    {
        const auto edge = [&](int nAt, int nStep) {
            for (int i = 0; i < nWindow && !isPaper(nAt); ++i)
                nAt += nStep;
            return nAt;
        };
        if (!bFar)
            return {edge(0, 1), nDistance, false};
        return {nDistance == nLast ? edge(0, 1) : nLast - nDistance, edge(nLast, -1), true};
    }
};

class QuadrantScan
{
  public:
    QuadrantScan(const Search &search, Quadrant quadrant)
        : m_search(search), m_across{search.page.nWidth - 2 * search.nWindowWidth, search.nWindowWidth,
                                     quadrant == Quadrant::BOTTOM_RIGHT || quadrant == Quadrant::TOP_RIGHT},
          m_down{search.page.nHeight - search.nWindowWidth, search.nWindowHeight,
                 quadrant == Quadrant::BOTTOM_RIGHT || quadrant == Quadrant::BOTTOM_LEFT},
          m_ground{search.ground.nLevel - GROUND_TOLERANCE, search.ground.nLevel + GROUND_TOLERANCE},
          m_counted(search.content & Bounds{search.nBorder, search.nBorder, search.page.nWidth - search.nBorder,
                                            search.page.nHeight - search.nBorder})
    {
    }

    bool FindsContent() const;

  private:
    bool IsGround(int x, int y) const
    {
        return m_search.Darkest(x, y) >= m_ground.nLowest && m_search.Brightest(x, y) <= m_ground.nHighest;
    }
    bool IsDense(const Bounds &window, int nJump, const char *szScan) const;
    bool ScanColumn(int x, int nDistance) const;
    bool ScanRow(int y, int nDistance) const;

    const Search &m_search;
    Axis m_across, m_down;
    LevelRange m_ground;
    Bounds m_counted;
};

// Asks isContent(position) wherever the stretch leaves the ground, and goes on behind that window.
template <class IsGround, class IsContent>
bool Walk(const Stretch &stretch, int nWindow, IsGround isGround, IsContent isContent)
{
    for (int nDone = 0; nDone < stretch.nHigh - stretch.nLow; ++nDone) {
        const int nAt = stretch.bAscending ? stretch.nLow + nDone : stretch.nHigh - nDone;
        if (isGround(nAt))
            continue;
        if (isContent(nAt))
            return true;
        nDone += nWindow;
    }
    return false;
}

bool QuadrantScan::IsDense(const Bounds &window, int nJump, const char *szScan) const
{
    const auto [nLeft, nTop, nRight, nBottom] = window & m_counted;
    const auto count = m_search.page.IsColor() ? CountTransitions<3> : CountTransitions<1>;
    std::int64_t llCount = 0;
    for (int y = nTop; y <= nBottom && nLeft <= nRight; ++y)
        llCount += count(m_search.Colours(nLeft, y).data(), m_search.Colours(nLeft + nJump, y).data(),
                         nRight - nLeft + 1, m_search.nDrop, m_ground);
    if (m_search.Density(llCount) < m_search.nQuadrantLimit)
        return false;
    QM_LOG(HELPER_VALUES, "%s: tr_count=%ld,tr_var=%ld,Intline=%d\n", szScan, llCount, m_search.Density(llCount),
           m_search.nQuadrantLimit);
    return true;
}

bool QuadrantScan::ScanColumn(int x, int nDistance) const
{
    const int nHeight = m_down.nWindow;
    if (m_across.FromCorner(x) < nHeight)
        return false;
    const int nLeft = x - nHeight, nRight = nLeft + m_across.nWindow - 1;
    const Stretch stretch = m_down.StretchFrom(nDistance, [&](int y) { return m_search.IsPaper(x, y); });
    const auto isContent = [&](int y) {
        const int nTop = m_down.bFar ? y : y - nHeight + 1;
        return m_down.FromCorner(y) >= nHeight &&
               IsDense({nLeft, nTop, nRight, nTop + nHeight - 1}, m_search.nJump, m_down.bFar ? "1&2" : "3&4");
    };
    const auto isGround = [&](int y) { return IsGround(x, y); };
    return Walk(stretch, nHeight, isGround, isContent);
}

bool QuadrantScan::ScanRow(int y, int nDistance) const
{
    const int nWidth = m_across.nWindow, nHalf = m_down.nWindow / 2;
    if (m_down.FromCorner(y) < nHalf)
        return false;
    const int nTop = y - nHalf, nBottom = nTop + m_down.nWindow - 1;
    const Stretch stretch = m_across.StretchFrom(nDistance, [&](int x) { return m_search.IsPaper(x, y); });
    const auto isContent = [&](int x) {
        if (m_across.bFar)
            return x + nWidth <= m_across.nLast &&
                   IsDense({x, nTop, std::min(x + nWidth - 1, stretch.nHigh), nBottom}, m_search.nJump, "1&4");
        return x > nWidth &&
               IsDense({std::max(x - nWidth + 1, stretch.nLow), nTop, x, nBottom}, -m_search.nJump, "2&3");
    };
    const auto isGround = [&](int x) { return IsGround(x, y); };
    return Walk(stretch, nWidth, isGround, isContent);
}

bool QuadrantScan::FindsContent() const
{
    constexpr int QUADRANT = 2; // a cross of this level spans it: its lines lie a quarter of the page from the corner
    const int nWidth = m_across.nLast, nHeight = m_down.nLast;
    if (nWidth <= 0 || nHeight <= 0)
        return false;
    // The quadrant that comes first begins with a cross over the whole page.
    const bool bFirst = m_across.bFar && m_down.bFar;
    int x = bFirst ? nWidth / 2 : m_across.bFar ? 3 * nWidth / 4 : nWidth / 4;
    int y = bFirst ? nHeight / 2 : m_down.bFar ? 3 * nHeight / 4 : nHeight / 4;
    for (int nLevel = bFirst ? 1 : QUADRANT; m_across.HasRoomBeyond(x) && m_down.HasRoomBeyond(y); ++nLevel) {
        const int nColumns = nLevel == QUADRANT ? m_search.nVerticalLines : 1;
        for (std::int64_t i = 1; i <= nColumns; ++i) {
            x = nLevel == QUADRANT ? int((m_across.bFar ? nWidth : 0) + i * nWidth / (nColumns + 1)) / 2
                                   : m_across.FromCorner(nWidth >> nLevel);
            if (ScanColumn(x, nHeight >> (nLevel - 1)))
                return true;
        }
        y = m_down.FromCorner(nHeight >> nLevel);
        if (ScanRow(y, nWidth >> (nLevel - 1)))
            return true;
    }
    return false;
}
} // namespace

BlankVerdict CountTransitionNumber(const Search &search, Quadrant quadrant)
{
    const bool bColor = search.page.IsColor();
    LogScope scope(LOG_HELPER,
                   {__FILE_NAME__, __LINE__, bColor ? "ColorCountTransitionNumber" : "GrayCountTransitionNumber"},
                   HELPER_STEP);
    if (QuadrantScan(search, quadrant).FindsContent())
        return LogVerdict(scope, NOT_BLANK, bColor ? "(false)" : "(Not blank page)");
    return LogVerdict(scope, BLANK, bColor ? "" : "(Blank page)");
}
} // namespace blank
