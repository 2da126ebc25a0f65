// A dead or stuck sensor element leaves a column that does not follow the image round it. Rows at even distances vote
// for each column in which they look ordinary: clearly unlike the backing, or alike to the columns beside it. A column
// with too few votes is bad, and takes with it a neighbour that stands out too. A printed line that runs down the whole
// scan looks the same, which is why the read-out does not fill columns where a straight document fills the scan.
#include "base/Threads.h"
#include "crop/samples/ColumnFaults.h"
#include "crop/samples/ColumnSearch.h"
#include "crop/samples/Pixels.h"

#include <array>
#include <cstdlib>

namespace crop
{
namespace
{

constexpr int BACKING_ROWS = 32;
constexpr int DARK_BELOW = 64;
constexpr int FAR_FROM_BACKING = 48;
constexpr int REGIONS = 8;

constexpr std::uint8_t SOUND = 255;
// Bad, but set to 0 only after the next column is judged, so that it does not spread.
constexpr std::uint8_t DOOMED = 128;

// What follows from the page's size and resolution.
struct Limits {
    int nFar, nNear;     // distances of the columns to compare with
    int nRowStep;        // between the rows that vote
    int nEndRows;        // so many at the top and at the bottom count twice
    int nLeastVotes;     // of a sound column
    int nSafeVotes;      // with fewer the top and the bottom decide
    int nRaise;          // on both, in a raised region
    int nStandOutRows;   // a neighbour that differs in so many voting rows is bad too
    int nRunRows;        // looked at from the top and from the bottom
    int nLeastRunRows;   // of these so many must be steady for a verdict
    int nLeastAlikeRows; // and so many alike to a neighbour for a good one

    Limits(const BadPixelSearch &search, int nHeight)
    {
        const int nDpi = search.resolution.nY;
        nFar = rd(0.1 * search.resolution.nX);
        nNear = nFar / 2;
        nRowStep = rd((nDpi < 300 ? 0.04 : 0.06) * nDpi);
        const auto votesOf = [&](int nRows) { return rd(nRows * (1.0 / nRowStep)); };
        const int nLeastRows = rd((search.bPageMode ? 0.15 : 0.2) * nDpi);
        nEndRows = (nLeastRows + 1) / 2;
        nLeastVotes = votesOf(nLeastRows);
        // Never fewer than the least, or all columns of a short page would be bad.
        nSafeVotes = std::max(nLeastVotes, search.bAdaptive ? votesOf(std::min(nDpi, rd(0.15 * nHeight))) : 0);
        nRaise = votesOf(std::min(nDpi, rd(0.1 * nHeight)));
        nStandOutRows = tr(0.8f * float(nDpi) / float(nRowStep) + 0.5f);
        nRunRows = rd(0.08 * nDpi);
        nLeastRunRows = rd(0.04 * nDpi);
        nLeastAlikeRows = std::max(rd(0.008 * nDpi), 1);
    }
};

class ColumnJudge
{
  public:
    ColumnJudge(const SourceRows &rows, const BadPixelSearch &search)
        : m_rows(rows), m_search(search), m_limits(search, rows.nHeight),
          m_pixels(rows.format), m_anOffsets{m_pixels.nRed, m_pixels.nGreen, m_pixels.nBlue},
          m_nChannels(m_pixels.IsColor() ? 3 : 1)
    {
    }

    int Reach() const { return m_limits.nFar; }

    // pBacking is a row of the backing's mean levels.
    bool IsBad(int x, const std::uint8_t *pBacking) const
    {
        const int nRaise = IsRaised(x) ? m_limits.nRaise : 0;
        for (int c = 0; c < m_nChannels; ++c) {
            const int nVotes = CountVotes(x, c, pBacking, m_limits.nSafeVotes + nRaise) - nRaise;
            if (nVotes < m_limits.nLeastVotes || (nVotes < m_limits.nSafeVotes && IsInner(x) && IsAloneAtEnds(x, c)))
                return true;
        }
        return false;
    }

    bool StandsOut(int x, int xOther) const
    {
        for (int c = 0; c < m_nChannels; ++c)
            for (int y = 0, nUnlike = 0; y < m_rows.nHeight; y += m_limits.nRowStep)
                if (!AreAlike(At(x, y, c), At(xOther, y, c)) && ++nUnlike >= m_limits.nStandOutRows)
                    return true;
        return false;
    }

  private:
    int Byte(int x, int c) const { return x * m_pixels.nBytes + m_anOffsets[c]; }
    int At(int x, int y, int c) const { return m_rows.Row(y)[Byte(x, c)]; }
    bool AreAlike(int nFirst, int nSecond) const { return std::abs(nFirst - nSecond) < m_search.nDiffThr; }
    bool IsInner(int x) const { return x >= m_limits.nFar && x < m_rows.nWidth - m_limits.nFar; }

    bool IsRaised(int x) const
    {
        const auto isInRegion = [&](int xAny) {
            return xAny >= 0 && xAny < m_rows.nWidth &&
                   (m_search.byRaisedRegions >> xAny / ((m_rows.nWidth + REGIONS - 1) / REGIONS) & 1);
        };
        return m_search.byRaisedRegions &&
               (isInRegion(x) || isInRegion(x - m_limits.nFar) || isInRegion(x + m_limits.nFar));
    }

    bool LooksOrdinary(int x, int y, int c, int nBacking, bool bDark) const
    {
        const int nLevel = At(x, y, c), nFar = m_limits.nFar, nNear = m_limits.nNear;
        const auto alike = [&](int nDistance) { return AreAlike(nLevel, At(x + nDistance, y, c)); };
        const bool bOffBacking = std::abs(nLevel - nBacking) >= FAR_FROM_BACKING;
        if (!IsInner(x)) {
            const int nInwards = x < nFar ? 1 : -1;
            return bOffBacking || (alike(nInwards * nFar) && alike(nInwards * nNear));
        }
        if (bOffBacking && (!bDark || nLevel > nBacking))
            return true;
        if (m_pixels.IsColor())
            return (alike(-nFar) || alike(nFar)) && (alike(-nNear) || alike(nNear));
        return alike(-nFar) ? alike(-nNear) : alike(nFar) && alike(nNear);
    }

    int CountVotes(int x, int c, const std::uint8_t *pBacking, int nEnough) const
    {
        const bool bLightBacking = std::max({m_pixels.Red(pBacking, x), m_pixels.Green(pBacking, x),
                                             m_pixels.Blue(pBacking, x)}) >= DARK_BELOW;
        int nVotes = 0;
        for (int y = 0; y < m_rows.nHeight && nVotes < nEnough; y += m_limits.nRowStep) {
            const bool bDark = m_pixels.RoundedLevel(m_rows.Row(y), x) < DARK_BELOW;
            if (!(bLightBacking && bDark) && LooksOrdinary(x, y, c, pBacking[Byte(x, c)], bDark))
                nVotes += y < m_limits.nEndRows || y >= m_rows.nHeight - m_limits.nEndRows ? 2 : 1;
        }
        return nVotes;
    }

    // Whether the column is steady in the first and last rows, and there like none of its neighbours.
    bool IsAloneAtEnds(int x, int c) const
    {
        int nSteady = 0, nAlike = 0;
        for (const int nInwards : {1, -1})
            for (int i = 0, y = nInwards > 0 ? 0 : m_rows.nHeight - 1; i < m_limits.nRunRows; ++i, y += nInwards) {
                const int nLevel = At(x, y, c);
                if (!AreAlike(nLevel, At(x, y + nInwards, c)))
                    break;
                ++nSteady;
                nAlike +=
                    AreAlike(nLevel, At(x + m_limits.nFar, y, c)) || AreAlike(nLevel, At(x - m_limits.nFar, y, c));
            }
        return nSteady >= m_limits.nLeastRunRows && nAlike < m_limits.nLeastAlikeRows;
    }

    SourceRows m_rows;
    BadPixelSearch m_search;
    Limits m_limits;
    PixelReader m_pixels;
    std::array<int, 3> m_anOffsets;
    int m_nChannels;
};

// The mean of the first rows, byte by byte. It overwrites the start of punSums, which must come filled with zeros.
const std::uint8_t *MeanOfFirstRows(const SourceRows &rows, std::uint16_t *punSums)
{
    const int nBytes = rows.RowBytes();
    for (int y = 0; y < BACKING_ROWS; ++y)
        std::transform(punSums, punSums + nBytes, rows.Row(y), punSums,
                       [](int nSum, int nLevel) { return nSum + nLevel; });
    auto *pMeans = reinterpret_cast<std::uint8_t *>(punSums);
    for (int i = 0; i < nBytes; ++i)
        pMeans[i] = std::uint8_t(RoundedMean<int>(punSums[i], BACKING_ROWS));
    return pMeans;
}

// Flags the bad columns and the neighbours that go with them. Those to the left are counted as bad too.
void FlagColumns(const ColumnJudge &judge, bool *pbBad, const CDCColumnMap &columns)
{
    std::uint8_t *pFlags = columns.pbyPOI;
    const int nReach = judge.Reach();
    for (int x = 0; x < columns.nPOIWidth; ++x) {
        if (pbBad[x]) {
            pFlags[x] = 0;
            if (x > nReach && (pFlags[x - 1] & ~DOOMED) && judge.StandsOut(x - 1, x - 1 - nReach)) {
                pbBad[x - 1] = true;
                pFlags[x - 1] = 0;
            }
        } else if (x >= nReach && x < columns.nPOIWidth - 2 * nReach && !pFlags[x - 1] &&
                   judge.StandsOut(x, x + nReach))
            pFlags[x] = DOOMED;
        if (pFlags[x - 1] == DOOMED)
            pFlags[x - 1] = 0;
    }
}

// From the inside outwards at the left end, so that a column without a sound one in reach can follow its neighbour.
void ReplaceBadColumns(const CDCColumnMap &columns, int nReach)
{
    const int nWidth = columns.nPOIWidth;
    for (int x = std::min(nReach, nWidth) - 1; x >= 0; --x)
        ReplaceColumn(columns, x, nReach, x + 1);
    for (int x = nReach; x < nWidth - nReach; ++x)
        ReplaceColumn(columns, x, nReach, x - 1);
    if (nReach < nWidth && !columns.pbyPOI[nReach - 1] && !columns.pbyPOI[nReach])
        columns.pPOIPos[nReach - 1] = columns.pPOIPos[nReach];
    for (int x = std::max(nWidth - nReach, 0); x < nWidth; ++x)
        ReplaceColumn(columns, x, nReach, x - 1);
}

int CountGroups(const bool *pbBad, int xFrom, int xTo)
{
    int nGroups = 0;
    for (int x = xFrom; x < xTo; ++x)
        nGroups += pbBad[x] && (x == xFrom || !pbBad[x - 1]);
    return nGroups;
}

void RestoreSides(const CDCColumnMap &columns, int nSideRange)
{
    for (int i = 0; i < std::min(nSideRange, columns.nPOIWidth); ++i)
        for (const int x : {i, columns.nPOIWidth - 1 - i}) {
            columns.pbyPOI[x] = SOUND;
            columns.pPOIPos[x] = std::uint16_t(x);
        }
}

} // namespace

int cdcGetBadPixels_8u(const SourceRows &rows, const BadPixelSearch &search, const CDCColumnMap &columns)
{
    LogScope scope(LOG_VALUES, LOG_HERE);
    if (!HasRoomForColumnSearch(rows, search.resolution) || search.nDiffThr < 1)
        return 0;
    const Buffer<std::uint16_t> sums = MakeBufferRetry<std::uint16_t>(rows.RowBytes(), ZERO_FILLED);
    if (!sums) {
        QM_LOG(LOG_API, "Warning!! - Memory allocated. AllocatedSize=%u, skip function.\n", 2u * rows.RowBytes());
        return 0;
    }
    const Buffer<bool> bad = MakeBufferRetry<bool>(rows.nWidth);
    if (!bad) {
        QM_LOG(LOG_API, "Warning!! Memory allocation failed! Use pbyPOI information.\n");
        return 0;
    }

    QM_LOG(LOG_COM, "Get background value.\n");
    const std::uint8_t *pBacking = MeanOfFirstRows(rows, sums.get());
    QM_LOG(LOG_COM, "Count uniform pixels.\n");
    const ColumnJudge judge(rows, search);
    ForRows(rows.nWidth, [&](int x) { bad[x] = judge.IsBad(x, pBacking); });
    QM_LOG(LOG_COM, "Get bad pixels.\n");
    FlagColumns(judge, bad.get(), columns);
    QM_LOG(LOG_COM, "Check POIPos.\n");
    ReplaceBadColumns(columns, search.resolution.nX);

    const int nUncounted = rd(0.2 * search.resolution.nX);
    const int nGroups = CountGroups(bad.get(), nUncounted, rows.nWidth - nUncounted);
    QM_LOG(LOG_COM, "pnBadPixelsCount[0]=%d\n", nGroups);
    QM_LOG(LOG_COM, "Pad the side of document.\n");
    RestoreSides(columns, search.nSideRange);
    return nGroups;
}
} // namespace crop
