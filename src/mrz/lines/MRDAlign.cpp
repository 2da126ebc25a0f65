// Both lines are printed in the same columns and at one pitch. Characters that stand one above the other, each a pitch
// from a neighbour, are anchors: the strip is sheared so that the line through each such pair is upright, and then
// stretched so that neighbouring anchors are the mean pitch apart. That pitch is cut to whole pixels, so the lines
// shrink by up to a twentieth. Without anchors only the last column is lost.
#include "mrz/lines/MRDAlign.h"

#include "base/Threads.h"
#include "mrz/lines/MRDRuns.h"
#include "mrz/lines/MRDStraighten.h"

namespace mrz
{
namespace
{
constexpr int PITCH_BINS = 50;
constexpr int ANY_INK = 1, MOSTLY_INK = 129; // the level from which an interpolated pixel is ink

struct LabelRun : Run {
    bool bGap = false;
    bool bRegular = false; // a pitch from the next run of its kind, to either side
};

struct Pitch {
    int nUsual = 0;
    int nMean = 0;

    bool Fits(double dDistance) const { return 0.8 * nUsual <= dDistance && dDistance <= 1.25 * nUsual; }
};

// A line across the strip that is to become a column.
struct Anchor {
    int nColumn;
    double dX, dY = 0, dSlope = 0;

    double At(int y) const { return (y - dY) * dSlope + dX; }
};

bool FindRuns(const ConstPage &labels, const Band &band, List<LabelRun> &runs)
{
    const std::uint8_t *pRow = labels.Row(band.Middle());
    for (int x = 1, xFirst = 0; x < labels.nWidth; ++x) {
        if (pRow[x] == pRow[xFirst])
            continue;
        if (!runs.Add({{{xFirst, band.nTop, x - 1, band.nBottom}}, pRow[xFirst] == GAP}))
            return false;
        xFirst = x;
    }
    return true;
}

Pitch MarkRegularRuns(List<LabelRun> (&lines)[2])
{
    const auto forNeighbours = [&](auto visit) {
        for (List<LabelRun> &runs : lines)
            for (int i = 2; i < runs.Count(); ++i)
                visit(runs[i - 2], runs[i], runs[i].CenterX() - runs[i - 2].CenterX());
    };
    int anBins[PITCH_BINS] = {};
    forNeighbours(
        [&](LabelRun &, LabelRun &, double dDistance) { ++anBins[std::min(int(dDistance), PITCH_BINS - 1)]; });
    Pitch pitch = {int(std::ranges::max_element(anBins) - anBins)};
    double dSum = 0;
    int nCount = 0;
    forNeighbours([&](LabelRun &a, LabelRun &b, double dDistance) {
        if (pitch.Fits(dDistance)) {
            a.bRegular = b.bRegular = true;
            dSum += dDistance;
            ++nCount;
        }
    });
    pitch.nMean = nCount > 0 ? int(dSum / nCount) : pitch.nUsual;
    return pitch;
}

// The first and the last column of the strip are anchors too.
bool FindAnchors(List<LabelRun> (&lines)[2], int nWidth, List<Anchor> &anchors)
{
    FindPartners(lines, [](const LabelRun &run, const LabelRun &other) {
        return run.bRegular && ((other.bRegular && other.bGap == run.bGap && run.HoldsColumn(other.CenterX())) ||
                                other.HoldsColumn(run.CenterX()));
    });
    if (!anchors.Add({0, 0}))
        return false;
    for (int i = 0; i < lines[0].Count(); ++i) {
        const LabelRun &upper = lines[0][i], *pLower = MutualPartner(lines, i);
        if (!pLower || upper.bGap || pLower->bGap)
            continue;
        const double dSlope = (pLower->CenterX() - upper.CenterX()) / (pLower->CenterY() - upper.CenterY());
        if (!anchors.Add({int((pLower->CenterX() + upper.CenterX()) * 0.5), upper.CenterX(), upper.CenterY(), dSlope}))
            return false;
    }
    return anchors.Add({nWidth - 1, double(nWidth - 1)});
}

// One row on its way from a pair of strips to another. What is not sampled is 0.
class RowSampler
{
  public:
    RowSampler(const Strips &src, const Strips &dst, int y)
        : m_pGray(src.gray.Row(y)), m_pBW(src.bw.Row(y)), m_pNewGray(dst.gray.Row(y)), m_pNewBW(dst.bw.Row(y)),
          m_nWidth(src.Width())
    {
        std::fill_n(m_pNewGray, m_nWidth, 0);
        std::fill_n(m_pNewBW, m_nWidth, 0);
    }

    // Column xFrom comes from dFirst, and each up to xTo from dStep further on.
    void Sample(int xFrom, int xTo, double dFirst, double dStep, int nInkLevel) const
    {
        for (int x = std::max(xFrom, 0); x < std::min(xTo, m_nWidth); ++x) {
            const double dColumn = dStep * (x - xFrom) + dFirst;
            if (!(dColumn > -1 && dColumn < m_nWidth - 1))
                continue;
            const int nColumn = int(dColumn);
            m_pNewGray[x] = Interpolate(m_pGray + nColumn, 1, dColumn - nColumn);
            m_pNewBW[x] = Interpolate(m_pBW + nColumn, 1, dColumn - nColumn) >= nInkLevel ? INK : 0;
        }
    }

  private:
    const std::uint8_t *const m_pGray, *const m_pBW;
    std::uint8_t *const m_pNewGray, *const m_pNewBW;
    const int m_nWidth;
};

void SetUpright(const RowSampler row, int y, const List<Anchor> &anchors)
{
    for (int i = 1; i < anchors.Count(); ++i) {
        const Anchor &left = anchors[i - 1], &right = anchors[i];
        const double dStep = (right.At(y) - left.At(y)) * (1.0 / (right.nColumn - left.nColumn));
        row.Sample(left.nColumn, right.nColumn, left.At(y), dStep, i + 1 < anchors.Count() ? ANY_INK : MOSTLY_INK);
    }
}

void SpaceEvenly(const RowSampler row, const List<Anchor> &anchors, const Pitch &pitch)
{
    for (int i = 1, x = 0; i < anchors.Count(); ++i) {
        const int nDistance = anchors[i].nColumn - anchors[i - 1].nColumn;
        const int nNewDistance = pitch.Fits(nDistance) ? pitch.nMean : nDistance;
        row.Sample(x, x + nNewDistance, anchors[i - 1].nColumn, double(nDistance) / nNewDistance, MOSTLY_INK);
        x += nNewDistance;
    }
}
} // namespace

int MRDAlignTwoLines(const Page &labels, Strips &strips, const Strips &spare, const Bands &bands)
{
    List<LabelRun> lines[2];
    List<Anchor> anchors;
    if (!FindRuns(labels, bands.lines[0], lines[0]) || !FindRuns(labels, bands.lines[1], lines[1]))
        return ERR_LOWMEMORY;
    const Pitch pitch = MarkRegularRuns(lines);
    if (!FindAnchors(lines, strips.Width(), anchors))
        return ERR_LOWMEMORY;
    ForRows(STRIP_ROWS, [&](int y) {
        SetUpright(RowSampler(strips, spare, y), y, anchors);
        SpaceEvenly(RowSampler(spare, strips, y), anchors, pitch);
    });
    LabelGaps(strips.bw, bands, labels);
    return 0;
}
} // namespace mrz
