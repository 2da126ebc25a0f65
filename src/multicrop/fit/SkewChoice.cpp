// The skew of a document from its four fitted sides. Sides count for more the better they were fitted, when they agree
// in their angle, and when they meet their neighbours at right angles. The rules are tried from the strongest evidence
// to the weakest.
#include "multicrop/fit/Fit.h"
#include "multicrop/Logs.h"

#include <initializer_list>

namespace multicrop
{
namespace
{
// About 0.4 degrees. Agree wants the spread below this, while WithoutSide calls two sides apart
// only above it.
constexpr double AGREEMENT = 0.007; // radians
// Limits of the error of a fit.
constexpr double GOOD = 8, FAIR = 16, PASSABLE = 20, USABLE = 45, BARELY_USABLE = 50;

using Group = std::initializer_list<int>; // of sides
using Choice = std::optional<Skew>;

// In LaySideLines an angle of 0 with bUpright set puts the lines through the outermost edge
// points; without it the fitted lines are kept.
constexpr Skew UPRIGHT = {.bUpright = true};

// Indexed by side, clockwise from the top: k and (k + 1) % 4 are neighbours, k and k + 2 are
// opposite.
struct Sides {
    std::array<double, 4> theta, error;
    std::array<double, 4> multi; // the product of the slopes of a side and the next

    // Perpendicular slopes multiply to -1. Slopes of 0.1 and -12 give -1.2 and still pass; 0.1 and
    // -13 give -1.3 and do not.
    bool IsSquare(int k) const { return multi[k] > -1.21 && multi[k] < -0.79; }
    double Apart(int i, int j) const { return std::abs(theta[i] - theta[j]); }
    int LevelCount() const { return int(std::ranges::count(theta, 0.0)); }

    // The whole spread counts, not the steps between: 0, 0.004 and 0.008 do not agree. The group
    // must not be empty, since both ends are dereferenced.
    bool Agree(Group group) const
    {
        const auto [pLow, pHigh] = std::ranges::minmax_element(group, {}, [&](int k) { return theta[k]; });
        return Apart(*pLow, *pHigh) < AGREEMENT;
    }
    bool Below(Group group, double dLimit) const
    {
        return std::ranges::all_of(group, [&](int k) { return error[k] < dLimit; });
    }
    // A level side makes the product 0, so a group that holds one fails, even where that side is
    // the first.
    bool SameSign(Group group) const
    {
        return std::ranges::all_of(group, [&](int k) { return theta[k] * theta[*group.begin()] > 0; });
    }
    bool AnyTurnedBelow(Group group, double dLimit) const
    {
        return std::ranges::any_of(group, [&](int k) { return error[k] < dLimit && theta[k] != 0; });
    }

    // Weighted by the reciprocals of the errors.
    Skew Mean(Group group) const
    {
        // Keeps an error of 0 from dividing by zero and caps a weight at 2. Angles 0.010 and 0.005
        // with errors 0 and 2 weigh 2 and 0.5, which gives 0.0225 / 2.5 = 0.009.
        constexpr double LEAST_ERROR = 0.5;
        Skew skew;
        double dSum = 0, dWeights = 0;
        for (const int k : group) {
            dSum += theta[k] / std::max(error[k], LEAST_ERROR);
            dWeights += 1 / std::max(error[k], LEAST_ERROR);
            // SetSlopes looks up the first flagged side and reads its slope, so a skew with an
            // angle other than 0 needs at least one flag.
            skew.flag_theta_is_right[k] = true;
        }
        skew.dAngle = dSum / dWeights;
        return skew;
    }
    Skew One(int k) const
    {
        Skew skew = {theta[k]};
        skew.flag_theta_is_right[k] = true;
        return skew;
    }
    // Where the two disagree, the smaller error wins, and a tie goes to i.
    Skew MeanOrBetter(int i, int j) const { return Agree({i, j}) ? Mean({i, j}) : One(error[i] <= error[j] ? i : j); }

    // The first side with the smallest error that is not 0, nor that of the side left out.
    Skew Best(int nLeftOut = -1) const
    {
        // 0 means that no error has been taken yet. If it stays 0, the search below can still
        // return a side whose own error is 0.
        double dLeast = 0;
        for (const double dError : error)
            if (dError != 0 && (nLeftOut < 0 || dError != error[nLeftOut]) && (dLeast == 0 || dError < dLeast))
                dLeast = dError;
        for (int k = 0; k < 4; ++k)
            if (k != nLeftOut && error[k] == dLeast)
                return One(k);
        // Reached when the other three sides all share the nonzero error of the side left out.
        return {};
    }

    // Of the first group that agrees and passes the test.
    template <class Test> Choice MeanOfFirst(std::initializer_list<Group> groups, Test test) const
    {
        for (const Group group : groups)
            if (Agree(group) && test(group))
                return Mean(group);
        return std::nullopt;
    }
    template <class Test> Choice MeanOfThreeOrFour(Test test) const
    {
        // All four come first, because whenever they agree each group of three does too and would
        // hide the fuller evidence.
        return MeanOfFirst({{0, 1, 2, 3}, {0, 1, 2}, {1, 2, 3}, {0, 2, 3}, {0, 1, 3}}, test);
    }
    template <class Test> Choice MeanOfTwo(Test test) const
    {
        // Neighbours are tried before opposite sides; the first pair that passes wins, not the
        // closest one.
        return MeanOfFirst({{0, 1}, {1, 2}, {2, 3}, {3, 0}, {0, 2}, {1, 3}}, test);
    }

    // The sides that are level, or those that are not, where these are two.
    std::pair<int, int> TwoSides(bool bLevel) const
    {
        // There is room for all four, so a call with another count stays in bounds, but the result
        // means something only when exactly two match. The first is then the lower index.
        int anFound[4] = {}, nFound = 0;
        for (int k = 0; k < 4; ++k)
            if ((theta[k] == 0) == bLevel)
                anFound[nFound++] = k;
        return {anFound[0], anFound[1]};
    }
};

Sides Measure(const FittedLines &lines)
{
    constexpr double LEVEL_ANGLE = 0.001, LEVEL_SLOPE = 0.006;
    Sides sides;
    for (int k = 0; k < 4; ++k) {
        const double m = lines[k].slope, dNext = lines[(k + 1) % 4].slope;
        // Folding gives perpendicular sides the same angle: slope 0.1 gives -0.0997, and slope -10
        // gives 1.4711, less a quarter turn also -0.0997.
        const double dAngle = WithinEighthTurn(std::atan(-m));
        // Set to exactly 0, because LevelCount, TwoSides and AnyTurnedBelow compare with 0.
        sides.theta[k] = std::abs(dAngle) < LEVEL_ANGLE ? 0 : dAngle;
        sides.error[k] = lines[k].error;
        // A level side of slope 0 makes the product useless beside a vertical one, so this pair is
        // declared square outright.
        const bool bExact = std::max(m, dNext) == Line::VERTICAL && std::abs(std::min(m, dNext)) < LEVEL_SLOPE;
        sides.multi[k] = bExact ? -1 : m * dNext;
    }
    LogFour("multi", sides.multi);
    LogFour("theta", sides.theta);
    LogFour("slope", {lines[0].slope, lines[1].slope, lines[2].slope, lines[3].slope});
    LogFour("error", sides.error);
    return sides;
}

Choice ByTwoTurnedSides(const Sides &sides)
{
    constexpr double CLEARLY_TURNED = 0.005;
    // i is below j, so a difference of 2 means opposite sides; the neighbours 0 and 3 differ by 3.
    const auto [i, j] = sides.TwoSides(false);
    const bool bOpposite = j - i == 2;
    // Neighbours must both be turned by more than 0.005, opposite sides need not. Failing here
    // leaves the decision to the right angles in ChooseSkew.
    if (!sides.Below({i, j}, USABLE) || !sides.SameSign({i, j}) ||
        (!bOpposite && std::min(std::abs(sides.theta[i]), std::abs(sides.theta[j])) <= CLEARLY_TURNED))
        return std::nullopt;
    if (!sides.Agree({i, j}) && std::min(sides.error[i], sides.error[j]) >= FAIR)
        return UPRIGHT;
    return sides.MeanOrBetter(i, j);
}

Skew OfRectangle(const Sides &sides)
{
    const auto IsUsable = [&](Group group) { return sides.Below(group, USABLE); };
    if (const Choice choice = sides.MeanOfThreeOrFour(IsUsable))
        return *choice;
    const double dTopLimit = sides.IsSquare(0) && sides.IsSquare(1) && sides.IsSquare(2) ? BARELY_USABLE : USABLE;
    // Each opposite pair may agree although the two pairs differ, as with 0.010 and 0.020. The
    // pair with the smaller spread gives the skew, and a tie goes to the right and left sides.
    if (sides.Agree({0, 2}) && sides.Agree({1, 3}) && IsUsable({1, 2, 3}) && sides.error[0] < dTopLimit)
        return sides.Apart(1, 3) <= sides.Apart(0, 2) ? sides.Mean({1, 3}) : sides.Mean({0, 2});
    if (const Choice choice = sides.MeanOfTwo(IsUsable))
        return *choice;
    return sides.AnyTurnedBelow({0, 1, 2, 3}, GOOD) ? sides.Best() : UPRIGHT;
}

// That side is at a right angle to neither of its neighbours.
Skew WithoutSide(const Sides &sides, int nCrooked)
{
    // In order round the document: m is opposite the crooked side, a and c are its neighbours.
    const int a = (nCrooked + 1) % 4, m = (nCrooked + 2) % 4, c = (nCrooked + 3) % 4;
    const auto IsUsable = [&](Group group) { return sides.Below(group, BARELY_USABLE); };
    Choice choice;
    // With a, m, c at 0.010, 0.012 and 0.030, a and m agree but m and c do not, so the mean of a
    // and m is taken. Where m agrees with both, no pair is chosen and the fallback below decides.
    if (sides.Apart(a, m) > AGREEMENT)
        choice = sides.MeanOfFirst({{m, c}, {a, c}}, IsUsable);
    else if (sides.Apart(m, c) > AGREEMENT)
        choice = sides.MeanOfFirst({{a, m}}, IsUsable);
    if (choice)
        return *choice;
    return sides.AnyTurnedBelow({a, m, c}, GOOD) ? sides.Best(nCrooked) : sides.Mean({a, m, c});
}

Skew ByLastResort(const Sides &sides)
{
    constexpr double CONTRADICTION = 0.0087;
    if (!sides.AnyTurnedBelow({0, 1, 2, 3}, PASSABLE))
        return UPRIGHT;
    const auto [i, j] = sides.TwoSides(false);
    // Two turned sides more than 0.0087 apart cancel each other out, so a level side is taken
    // instead. TwoSides(false) may be meaningless for other counts, but i and j are used only
    // after LevelCount has been checked.
    Skew skew = sides.LevelCount() == 2 && sides.Apart(i, j) > CONTRADICTION ? sides.One(sides.TwoSides(true).second)
                                                                             : sides.Best();
    skew.AngleMaybeWrong = true;
    return skew;
}

// One right angle, two opposite ones, or none.
Skew WithFewRightAngles(const Sides &sides, int nRightAngles)
{
    const auto HasFairSide = [&](int i, int j) { return std::min(sides.error[i], sides.error[j]) < FAIR; };
    Choice choice;
    // Two right angles here are at opposite corners; ChooseSkew has sent adjacent ones to
    // WithoutSide.
    if (nRightAngles == 2)
        choice = sides.MeanOfFirst({{0, 1}, {2, 3}, {1, 2}, {3, 0}, {1, 3}, {0, 2}}, [&](Group pair) {
            return sides.SameSign(pair) && HasFairSide(pair.begin()[0], pair.begin()[1]);
        });
    for (int k = 0; k < 4 && nRightAngles == 1; ++k)
        if (sides.IsSquare(k) && HasFairSide(k, (k + 1) % 4))
            choice = sides.MeanOrBetter(k, (k + 1) % 4);
    if (!choice)
        choice = sides.MeanOfThreeOrFour([&](Group group) {
            // BOTTOM is the highest index only in the group 0, 1, 2, so the limit rises from 16 to
            // 50 just where the left side is left out.
            return sides.SameSign(group) && sides.Below(group, std::max(group) == BOTTOM ? BARELY_USABLE : FAIR);
        });
    // Two sides with the same angle and error were fitted to the same stretch.
    if (!choice)
        choice = sides.MeanOfTwo([&](Group pair) {
            const int i = pair.begin()[0], j = pair.begin()[1];
            return sides.SameSign(pair) && sides.Below(pair, FAIR) &&
                   (sides.theta[i] != sides.theta[j] || sides.error[i] != sides.error[j]);
        });
    return choice ? *choice : ByLastResort(sides);
}
} // namespace

double WithinEighthTurn(double dAngle)
{
    constexpr double QUARTER = std::numbers::pi / 2;
    // One quarter turn is enough, because atan stays within a quarter turn either way. Exactly an
    // eighth of a turn is left as it is.
    return dAngle > QUARTER / 2 ? dAngle - QUARTER : dAngle < -QUARTER / 2 ? dAngle + QUARTER : dAngle;
}

void LogFour(const char *szName, const std::array<double, 4> &values)
{
    QM_LOG(FIT, " \n  %s[0]: %f\n  %s[1]: %f\n  %s[2]: %f\n  %s[3]: %f\n", szName, values[0], szName, values[1], szName,
           values[2], szName, values[3]);
}

Skew ChooseSkew(const FittedLines &lines)
{
    const Sides sides = Measure(lines);
    // Three level sides outvote the fourth, however well that one was fitted.
    if (std::ranges::min(sides.error) > USABLE || sides.LevelCount() >= 3)
        return UPRIGHT;
    if (sides.LevelCount() == 2)
        if (const Choice choice = ByTwoTurnedSides(sides))
            return *choice;

    const int nRightAngles = int(std::ranges::count_if(SIDES, [&](int k) { return sides.IsSquare(k); }));
    if (nRightAngles >= 3)
        return OfRectangle(sides);
    // Corner k lies after side k and corner k + 3 before it. If only corners 0 and 1 are square, k
    // = 3 is found and the left side is dropped.
    for (int k = 0; k < 4 && nRightAngles == 2; ++k)
        if (!sides.IsSquare(k) && !sides.IsSquare((k + 3) % 4))
            return WithoutSide(sides, k);
    return WithFewRightAngles(sides, nRightAngles);
}
} // namespace multicrop
