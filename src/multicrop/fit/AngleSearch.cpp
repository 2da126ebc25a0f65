// Tries every angle within 0.03 radians of the skew of the side lines, in steps of 0.001 (0.06 degrees), and keeps the
// one under which most edge samples lie on four level and vertical lines. Those lines are the range of the document.
// A sample counts up to two pixels off its line, so all angles that move the far end of a side by less than four
// pixels are equally good, and the last of them wins: a card at 150 dpi may be 0.4 degrees off, even if it lies
// straight.
#include "multicrop/fit/Fit.h"
#include "multicrop/Logs.h"

namespace multicrop
{
namespace
{
constexpr double REACH = 0.03, ANGLE_STEP = 0.001;

// What one angle makes of the samples.
struct Trial {
    double dAngle = 0;
    TurnedSamples turned = {};
    Box lines = {};
    FourSides<Extreme> extremes = {};
    int nSupport = 0;              // samples on the lines; one near a corner counts twice
    FourSides<int> outerHalf = {}; // samples in the outer half of the space between a line and the outermost sample
};

// The coordinate that most samples share, of two or more, between the outermost sample and the middle. The search ends
// at one that is plainly an edge.
std::optional<int> DensestLine(std::span<const Point> points, Side side, Walk inward)
{
    constexpr int PLAIN_EDGE = 25, WINDOW = 512;
    std::optional<int> densest;
    int nMost = 1;
    for (int nFirst = inward.nFirst; inward.Holds(nFirst); nFirst += WINDOW * inward.nStep) {
        std::uint16_t aunCounts[WINDOW] = {};
        for (const Point &point : points)
            if (const unsigned unDepth = (point.Across(side) - nFirst) * inward.nStep; unDepth < WINDOW)
                ++aunCounts[unDepth];
        for (int i = 0, nLines = std::min(WINDOW, std::abs(inward.nEnd - nFirst)); i < nLines; ++i) {
            if (aunCounts[i] <= nMost)
                continue;
            nMost = aunCounts[i];
            densest = nFirst + i * inward.nStep;
            if (nMost > PLAIN_EDGE)
                return densest;
        }
    }
    return densest;
}

class AngleSearch
{
  public:
    AngleSearch(const Fit &fit, const EdgeSamples &samples) : m_fit(fit), m_samples(samples)
    {
        const Box &window = samples.window, border = BorderOf(fit.gray);
        for (const Side side : SIDES) {
            const int nQuarter = m_quarter[side] = LengthOf(window, StartOf(side)) / 4;
            const Band outerQuarter =
                IsStart(side) ? Band{0, window[side] + nQuarter} : Band{window[side] - nQuarter, window[side] - 1};
            for (const Point &point : samples.Points()) {
                m_inOuterQuarter[side] += !outerQuarter.Lacks(point.Across(side));
                m_onBorder[side] += !IsStart(side) && !Band{border[side] - 2, border[side]}.Lacks(point.Across(side));
            }
        }
    }

    BestAngle best;

    // The later of two equally good angles wins, but that of the side lines needs one sample less and then stands.
    void Try(double dAngle)
    {
        Evaluate(dAngle);
        const int nSupport = m_trial.nSupport;
        const bool bBetter = IsBetter();
        const bool bOfSideLines =
            !bBetter && nSupport >= m_nMostSupport - 1 && OffSideLines() < ANGLE_STEP && !m_fit.request.IsIDCard;
        if (!bBetter && !bOfSideLines)
            return WidenExtremes();
        m_bPreferredTaken |= bOfSideLines;
        m_nMostSupport = std::max(m_nMostSupport, nSupport);
        m_nBestSupport = nSupport;
        best.dAngle = dAngle;
        best.turned = m_trial.turned;
        best.extremes = m_trial.extremes;
        for (const Side side : SIDES)
            best.range[side] = EndsAtOutermostSample(side) ? m_trial.turned.bounds[side] : m_trial.lines[side];
    }

    // Where much of the edge may have the level of the backing, every sample counts.
    void TakeOutermostSamples()
    {
        Evaluate(best.dAngle);
        if (IsBetter())
            best.extremes = m_trial.extremes;
        else
            WidenExtremes();
        for (const Side side : SIDES)
            best.range[side] = best.extremes[side].nAcross;
    }

  private:
    std::span<const Point> TurnedPoints() const
    {
        return {m_trial.turned.points.data(), std::size_t(m_samples.nCount)};
    }
    double OffSideLines() const { return std::abs(m_trial.dAngle + m_fit.theta); }
    bool IsBetter() const { return m_trial.nSupport >= m_nBestSupport && !m_bPreferredTaken; }

    void Evaluate(double dAngle)
    {
        constexpr int FAR = 999999;
        m_trial.dAngle = dAngle;
        std::ranges::transform(m_samples.Points(), m_trial.turned.points.begin(), Turn(dAngle));
        m_trial.turned.bounds = m_samples.nCount > 0 ? BoxRound(TurnedPoints()) : Box{FAR, FAR, -FAR, -FAR};
        m_trial.nSupport = 0;
        for (const Side side : SIDES) {
            MCDFindSideLines(side);
            MCDCountLineSupport(side);
        }
    }

    void MCDFindSideLines(Side side)
    {
        const Box &bounds = m_trial.turned.bounds;
        const Walk inward = {bounds[side], (bounds[side] + bounds[Opposite(side)]) / 2, Inward(side)};
        const std::span<const Point> points = TurnedPoints();
        m_trial.lines[side] = DensestLine(points, side, inward).value_or(m_fit.range[side]);

        // A kept extreme of 0 counts as not set, and takes the first sample that lies further out than the start.
        Extreme &extreme = m_trial.extremes[side], &kept = best.extremes[side];
        extreme.nAcross = IsStart(side) ? bounds[Opposite(side)] : 0;
        for (int i = 0; i < std::ssize(points) && inward.Holds(inward.nFirst); ++i)
            if ((extreme.nAcross - points[i].Across(side)) * inward.nStep > 0) {
                extreme = {points[i].Across(side), i};
                if (kept.nAcross == 0)
                    kept = extreme;
            }
    }

    void MCDCountLineSupport(Side side)
    {
        constexpr int ON_LINE = 3;
        const int nLine = m_trial.lines[side], nOutermost = m_trial.turned.bounds[side];
        const int nHalfway = (nLine - nOutermost) * Inward(side) / 2;
        int nOnLine = 0, nOuter = 0;
        for (const Point &point : TurnedPoints()) {
            const int nDepth = (point.Across(side) - nOutermost) * Inward(side);
            nOnLine += std::abs(point.Across(side) - nLine) < ON_LINE;
            nOuter += (nDepth > 0) & (nDepth < nHalfway);
        }
        m_trial.nSupport += nOnLine;
        m_trial.outerHalf[side] = nOuter;
    }

    // The densest line lies far inside, and there is a good deal beyond it: at the border of the scan, or elsewhere.
    bool EndsAtOutermostSample(Side side) const
    {
        constexpr double FAR_OFF = 0.1; // radians
        constexpr int MANY_ON_BORDER = 25, SOME = 10;
        const Box &bounds = m_trial.turned.bounds;
        const int nInside = (m_trial.lines[side] - bounds[side]) * Inward(side);
        return OffSideLines() < FAR_OFF &&
               ((m_onBorder[side] > MANY_ON_BORDER && nInside > LengthOf(bounds, StartOf(side)) / 20) ||
                (m_inOuterQuarter[side] > SOME && nInside > m_quarter[side] && m_trial.outerHalf[side] > SOME));
    }

    // By an angle that is nearly as good as the best.
    void WidenExtremes()
    {
        constexpr int NEARLY = 50;
        if (std::abs(m_trial.nSupport - m_nBestSupport) >= NEARLY)
            return;
        for (const Side side : SIDES) {
            Extreme &kept = best.extremes[side];
            if (kept.nAcross != 0 && (kept.nAcross - m_trial.extremes[side].nAcross) * Inward(side) > 0)
                kept = m_trial.extremes[side];
        }
    }

    const Fit &m_fit;
    const EdgeSamples &m_samples;
    // Of the samples as they lie: how many are in the quarter of the window at each side, and on the far borders.
    FourSides<int> m_quarter, m_inOuterQuarter, m_onBorder;
    Trial m_trial;
    int m_nBestSupport = 0, m_nMostSupport = 0;
    bool m_bPreferredTaken = false;
};

// The side lines of a card are less sure, so its angles reach as far as 0.
std::pair<double, double> AnglesToTry(const Fit &fit)
{
    const double theta = fit.theta, dFirst = -theta - REACH, dLast = REACH - theta;
    QM_LOG(FIT, " \n  theta_final[serial_num]=%f\n  RotateAngleStr=%f\n RotateAngleEnd=%f\n \n", theta, dFirst, dLast);
    QM_LOG(FIT, " \n  AngleMaybeWrong=%d\n  IsIDCard=%d\n \n", fit.skew.AngleMaybeWrong, fit.request.IsIDCard);
    for (const char *szName : {"fabs", "abs"})
        QM_LOG(FIT, " \n %s(RotateAngleStr)=%f\n  %s(RotateAngleEnd)=%f\n \n", szName, std::abs(dFirst), szName,
               std::abs(dLast));
    if (fit.request.IsIDCard)
        return {std::min(dFirst, 0.0), std::max(dLast, 0.0)};
    return {dFirst, dLast};
}
} // namespace

BestAngle SearchAngle(const Fit &fit, const EdgeSamples &samples)
{
    constexpr double ROUNDING = 1e-9;
    AngleSearch search(fit, samples);
    const auto [dFirst, dLast] = AnglesToTry(fit);
    // The rounding of the sum decides whether the last angle is tried, and which are those of the side lines.
    for (double dAngle = dFirst; dAngle <= dLast; dAngle += ANGLE_STEP)
        search.Try(dAngle);
    QM_LOG(FIT, " \n angle=%f\n  \n", search.best.dAngle);
    if (std::abs(search.best.dAngle) < ROUNDING)
        search.best.dAngle = 0;
    if (fit.request.IsIDCard && !IsBlackBacking(fit.request) && samples.nCount > 0)
        search.TakeOutermostSamples();
    return search.best;
}
} // namespace multicrop
