// The width of the shadow at a border. The luminance is averaged along the middle of the border into a profile across
// it, which is walked from outside inwards until its shape shows that the paper has begun: a steep rise, a steep fall
// that comes to rest, a slow rise, or the end of a flat stretch. One width serves the whole border, and a profile with
// none of these shapes has no shadow.
#include "crop/borders/search/Shadow.h"

#include <optional>

namespace crop
{
namespace
{

constexpr int CDC_NOSHADOW = 105; // a message for the log alone

constexpr int JUMP = 40;          // a fall of so many levels ends within one more step
constexpr int DARK_STRETCH = 102; // a flat stretch below this level is shadow, not paper
constexpr int LEAST_RISE = 3;     // top and bottom: less is noise
constexpr int LOW_RUN_SUM = 10;   // top and bottom: enough for a long rise that breaks off

// Position 0 is the border; negative ones lie outside the document.
struct Profile {
    static constexpr int REACH = 32;
    std::array<int, 2 *REACH> means = {};
    int nFirst = 0, nEnd = 0; // the positions that have a step

    int &Mean(int t) { return means[REACH + t]; }
    int Mean(int t) const { return means[REACH + t]; }
    int Step(int t) const { return Mean(t) - Mean(t - 1); }
};

// None where the lines are too few, or the border lies outside the image on all of them.
std::optional<Profile> ProfileAcross(const ConstPage &luminance, CDCBorder border, std::span<const SamplePoint> cells,
                                     const ShadowLimits &limits)
{
    const int nLines = int(cells.size()), nTaken = limits.nShadowRows;
    if (nLines < nTaken)
        return {};
    const auto middle = cells.subspan(nTaken < nLines / 2 ? nLines / 2 - nTaken / 2 : (nLines - nTaken) / 2, nTaken);
    constexpr PerBorder<SamplePoint> INWARDS = {{{0, 1}, {1, 0}, {-1, 0}, {0, -1}}};

    Profile profile;
    profile.nEnd = std::min(limits.nProfileIn, Profile::REACH);
    std::optional<int> outermost;
    for (int t = -std::min(limits.nProfileOut, Profile::REACH); t < profile.nEnd; ++t) {
        int nSum = 0, nCount = 0;
        for (const SamplePoint &cell : middle) {
            const int x = cell.x + t * INWARDS[border].x, y = cell.y + t * INWARDS[border].y;
            if (x >= 0 && x < luminance.nWidth && y >= 0 && y < luminance.nHeight) {
                nSum += luminance.Row(y)[x];
                ++nCount;
            }
        }
        profile.Mean(t) = nCount ? nSum / nCount : 0;
        if (nCount && !outermost && t <= 0)
            outermost = t;
    }
    if (!outermost)
        return {};
    profile.nFirst = *outermost + 1;
    return profile;
}

enum class Fall { NONE, STEEP, JUMP };

// Steps in a row, with the sum of their heights or levels.
struct Stretch {
    int nCount = 0, nSum = 0;

    void Add(int nValue)
    {
        ++nCount;
        nSum += nValue;
    }
    bool IsDark() const { return nSum / nCount < DARK_STRETCH; }
};

int EndOfSteepPhase(const ShadowLimits &limits)
{
    return std::max(limits.nProfileIn - limits.nPhaseEnd, limits.nPhaseEnd);
}

// A steep fall has come to rest at t: the shadow goes on to the next steep step, if there is one.
int EndAfterFall(const Profile &profile, int t, int nSteep)
{
    for (int nNext = t + 1; nNext < profile.nEnd; ++nNext) {
        if (profile.Step(nNext) >= nSteep)
            return nNext - 1;
        if (profile.Step(nNext) <= -nSteep)
            return nNext;
    }
    return t;
}

class SideWalk
{
  public:
    SideWalk(const Profile &profile, const ShadowLimits &limits, bool bCorner)
        : m_profile(profile), m_limits(limits), m_bCorner(bCorner)
    {
    }

    int Width()
    {
        int t = m_profile.nFirst;
        std::optional<int> end;
        while (t < m_profile.nEnd && !(end = EndAt(t)))
            ++t;
        if (m_flat.nCount > 0 && m_run.nCount == 0 && (m_bCorner ? t == m_profile.nEnd : m_flat.IsDark()))
            return t;
        return end.value_or(0);
    }

  private:
    int OnSidesOnly(int nEnd) const { return m_bCorner ? 0 : nEnd; }

    std::optional<int> EndAt(int t)
    {
        const int nStep = m_profile.Step(t), nSteep = m_limits.nStepThreshold;
        if (t < EndOfSteepPhase(m_limits)) {
            if (nStep <= -JUMP || (nStep <= -nSteep && m_fall != Fall::JUMP)) {
                m_fall = nStep <= -JUMP ? Fall::JUMP : Fall::STEEP;
                m_run = {};
                return {};
            }
            if (nStep >= nSteep)
                return OnSidesOnly(t);
        }
        if (const std::optional<int> end = nStep < 0 ? Sink(t, nStep) : Rise(t, nStep))
            return end;
        if (m_fall != Fall::NONE)
            return OnSidesOnly(m_fall == Fall::JUMP ? t : EndAfterFall(m_profile, t, nSteep));
        if (m_run.nCount >= m_limits.nRunCount && m_run.nSum >= m_limits.nRunSum)
            return OnSidesOnly(t - m_run.nCount);
        return {};
    }

    std::optional<int> Sink(int t, int nStep)
    {
        m_run.Add(nStep);
        if (nStep > -m_limits.nStepThreshold && m_run.nCount >= m_limits.nRunCount && m_run.nSum >= m_limits.nRunSum)
            return OnSidesOnly(t - m_run.nCount);
        m_run = {};
        m_flat.Add(m_profile.Mean(t));
        return {};
    }

    std::optional<int> Rise(int t, int nStep)
    {
        if (nStep < m_limits.nStepThreshold)
            m_run.Add(nStep);
        else
            m_run = {};
        if (nStep > 0 && m_flat.nCount > 0 && m_flat.nCount >= m_limits.nFlatCount)
            return m_bCorner || m_flat.IsDark() ? t - 1 : 0;
        if (nStep == 0 && m_run.nCount < m_limits.nRunCount)
            m_flat.Add(m_profile.Mean(t));
        else
            m_flat = {};
        return {};
    }

    const Profile &m_profile;
    const ShadowLimits &m_limits;
    bool m_bCorner;
    Fall m_fall = Fall::NONE;
    Stretch m_run, m_flat;
};

int WalkTopOrBottom(const Profile &profile, const ShadowLimits &limits)
{
    const int nSteep = limits.nStepThreshold;
    Fall fall = Fall::NONE;
    Stretch run;
    int nFlat = 0;
    bool bRoseOutside = false; // then a flat stretch inside tells nothing
    for (int t = profile.nFirst; t < profile.nEnd; ++t) {
        const int nStep = profile.Step(t);
        if (t < EndOfSteepPhase(limits)) {
            if (nStep <= -JUMP || (nStep <= -nSteep && fall != Fall::JUMP)) {
                if (t > profile.nFirst && profile.Step(t - 1) > LEAST_RISE)
                    return t;
                fall = nStep <= -JUMP ? Fall::JUMP : Fall::STEEP;
                run = {};
                continue;
            }
            if (nStep >= nSteep)
                return t;
        }

        if (nStep >= LEAST_RISE && nStep < nSteep) {
            run.Add(nStep);
            bRoseOutside |= t < 1;
        } else if ((run.nCount >= limits.nRunCount && run.nSum > LOW_RUN_SUM) || run.nSum > limits.nRunSum) {
            return t;
        } else {
            run = {};
        }
        if (!bRoseOutside) {
            if (nStep >= 1 && nFlat >= limits.nFlatCount)
                return t;
            nFlat = nStep >= 1 ? 0 : nFlat + 1;
        }

        if (fall != Fall::NONE)
            return fall == Fall::JUMP ? t : EndAfterFall(profile, t, nSteep);
        if (run.nCount >= limits.nRunCount && run.nSum >= limits.nRunSum)
            return t - (run.nCount - limits.nRunCount);
        if (run.nCount >= limits.nRunMax && t > 0)
            break;
    }
    return 0;
}

int NoShadow(LogScope &scope, const LogPlace &place)
{
    QM_LOG_FROM(LOG_API, place, "Warning!! No shadow.\n");
    scope.Out(CDC_NOSHADOW);
    return 0;
}

} // namespace

int cdcDetectShadowLR(const ConstPage &luminance, CDCBorder border, std::span<const SamplePoint> cells,
                      const ShadowLimits &limits, bool nIsCorner)
{
    LogScope scope(LOG_COM, LOG_HERE, MESSAGES);
    const std::optional<Profile> profile = ProfileAcross(luminance, border, cells, limits);
    if (!profile)
        return NoShadow(scope, LOG_HERE);
    scope.Out(MSG_SUCCESS);
    return -std::max(SideWalk(*profile, limits, nIsCorner).Width(), 0);
}

int cdcDetectShadowTB(const ConstPage &luminance, CDCBorder border, std::span<const SamplePoint> cells,
                      const ShadowLimits &limits)
{
    LogScope scope(LOG_COM, LOG_HERE, MESSAGES);
    const std::optional<Profile> profile = ProfileAcross(luminance, border, cells, limits);
    if (!profile)
        return NoShadow(scope, LOG_HERE);
    scope.Out(MSG_SUCCESS);
    return -std::max(WalkTopOrBottom(*profile, limits), 0);
}
} // namespace crop
