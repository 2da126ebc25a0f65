// Which pixels are fringes, decided for sixteen at once. A fringe has one channel that leads, and lies between dark and
// light or beside a fringe of the opposite colour; the inside of a coloured area has neighbours like itself and stays.
// Thin coloured strokes cannot be told from fringes, and a fringe that runs along a row often stays. The rules are not
// quite symmetric.
#pragma once

#include <cstdint>

namespace fringes
{
constexpr int LANES = 16;
using Levels = std::uint8_t __attribute__((vector_size(LANES)));
using Flags = std::int8_t __attribute__((vector_size(LANES))); // -1 for yes, as comparisons give it

constexpr std::uint8_t DEEP = 32, NEAR_BLACK = 48, DARK = 64;    // every channel is below
constexpr std::uint8_t LIGHT = 148, NEAR_WHITE = 165;            // every channel has at least
constexpr std::uint8_t TINT = 10, COLOR = 25, STRONG_COLOR = 48; // differences between two channels

// The lowest and the highest channel.
struct Shade {
    Levels low, high;

    Flags IsBelow(std::uint8_t byLevel) const { return high < byLevel; }
    Flags Reaches(std::uint8_t byLevel) const { return low >= byLevel; }
};

struct Pixels : Shade {
    Levels c[3];
};

struct Neighbourhood {
    Pixels upLeft, up, upRight, left, self, right, downLeft, down, downRight; // of the source
    Shade doneUpLeft, doneUp, doneUpRight;                                    // of the result
};

struct Verdict {
    Flags fringe;
    Flags fringeAfterDeep; // if the result's pixel to the left is deep, which is not known yet
};

inline Levels Max(Levels a, Levels b)
{
    return a > b ? a : b;
}

inline Levels Min(Levels a, Levels b)
{
    return a < b ? a : b;
}

// a > b + byMargin
inline Flags Exceeds(Levels a, Levels b, std::uint8_t byMargin)
{
    return Max(a, b) - b > byMargin;
}

inline Flags Differ(Levels a, Levels b, std::uint8_t byMargin)
{
    return Max(a, b) - Min(a, b) > byMargin;
}

// Only an earlier channel above a later one counts as colour here.
inline Flags IsFlat(const Pixels &x)
{
    return ~(Exceeds(x.c[0], x.c[1], COLOR) | Exceeds(Max(x.c[0], x.c[1]), x.c[2], COLOR));
}

// The rules for pixels in which channel K is the highest.
template <int K> class ChannelRules
{
  public:
    explicit ChannelRules(const Neighbourhood &around) : n(around) {}

    [[gnu::always_inline]] void AddTo(Verdict &verdict) const
    {
        const Flags leads = n.self.c[K] == n.self.high;
        const Flags inStroke = leads & (IsStrong(n.up) | IsStrong(n.down)), elsewhere = leads & ~inStroke;
        const Flags nearDarker = ~IsInLightArea();
        const Flags isDim = n.self.IsBelow(128);
        verdict.fringe |= inStroke & nearDarker & (IsBetweenExtremes() | (isDim & n.right.IsBelow(DEEP)));
        verdict.fringeAfterDeep |= inStroke & nearDarker & isDim;
        verdict.fringe |= elsewhere & (IsAtEdge() | (nearDarker & StandsOut()));
    }

  private:
    static constexpr int I = K == 0 ? 1 : 0, J = K == 2 ? 1 : 2; // the other two

    static Flags IsStrong(const Pixels &x) { return Exceeds(x.c[K], Max(x.c[I], x.c[J]), COLOR); }
    static Flags Lags(const Pixels &x, std::uint8_t byMargin) { return x.high - x.c[K] > byMargin; }

    Flags IsInLightArea() const
    {
        const Levels above = Min(Min(n.upLeft.c[K], n.up.c[K]), n.upRight.c[K]);
        const Levels below = Min(Min(n.downLeft.c[K], n.down.c[K]), n.downRight.c[K]);
        return Min(Min(above, below), Min(n.left.c[K], n.right.c[K])) >= LIGHT;
    }

    // For a colour that goes on above or below: left and right are black, white or of another tint.
    Flags IsBetweenExtremes() const
    {
        const Flags leftWhite = n.left.Reaches(NEAR_WHITE), rightWhite = n.right.Reaches(NEAR_WHITE);
        const Flags leftBlack = n.left.IsBelow(NEAR_BLACK), rightBlack = n.right.IsBelow(NEAR_BLACK);
        return (leftBlack & (rightBlack | rightWhite | Lags(n.right, TINT))) |
               (rightBlack & (leftWhite | Lags(n.left, TINT))) | (leftWhite & rightWhite);
    }

    Flags DiffersFromSelf(const Pixels &x) const
    {
        return Differ(x.c[K], n.self.c[K], COLOR) | Differ(x.c[I], n.self.c[I], COLOR + 1) |
               Differ(x.c[J], n.self.c[J], COLOR + 1);
    }

    // Next to dark print, or to the opposite colour.
    Flags IsAtEdge() const
    {
        const Flags upLags = Lags(n.up, COLOR), downLags = Lags(n.down, COLOR);
        const Flags leftOff = Lags(n.left, STRONG_COLOR), leftDark = n.left.IsBelow(DARK),
                    upDone = n.doneUp.IsBelow(DARK);
        const Flags darkElsewhere = Min(Min(Min(n.doneUpLeft.high, n.doneUpRight.high), n.right.high),
                                        Min(Min(n.downLeft.high, n.down.high), n.downRight.high)) < DARK;
        return ((upLags | downLags) & (n.doneUp.Reaches(LIGHT) | upDone) & (darkElsewhere | leftDark)) |
               ((n.left.Reaches(LIGHT) | leftDark | leftOff) & (darkElsewhere | upDone)) |
               ((upLags | n.up.IsBelow(DARK)) & (downLags | n.down.IsBelow(DARK))) |
               ((leftOff | Lags(n.right, STRONG_COLOR)) & (DiffersFromSelf(n.left) | DiffersFromSelf(n.right)));
    }

    // Whether the channels of a neighbour fall in the order of the pixel's own, the last two give or take a margin.
    Flags HasOwnOrder(const Pixels &x, std::uint8_t byMargin) const
    {
        const Flags swapped =
            n.self.c[I] >= n.self.c[J] ? Exceeds(x.c[J], x.c[I], byMargin) : Exceeds(x.c[I], x.c[J], byMargin);
        return (x.c[K] == x.high) & ~swapped;
    }

    // Beside a neutral pixel that is dark or of another order, or unlike the pixels above and below.
    Flags StandsOut() const
    {
        const auto isNeutral = [&](const Pixels &x, const Shade &shade) {
            return IsFlat(x) & (~HasOwnOrder(x, 0) | shade.IsBelow(DARK));
        };
        const auto isUnlike = [&](const Pixels &x) { return ~HasOwnOrder(x, TINT) & Differ(x.c[K], n.self.c[K], 20); };
        return isNeutral(n.up, n.doneUp) | isNeutral(n.down, n.down) | isNeutral(n.left, n.left) |
               isNeutral(n.right, n.right) | (isUnlike(n.up) & isUnlike(n.down));
    }

    const Neighbourhood &n;
};

[[gnu::always_inline]] inline Verdict Judge(const Neighbourhood &around)
{
    Verdict verdict = {};
    ChannelRules<0>(around).AddTo(verdict);
    ChannelRules<1>(around).AddTo(verdict);
    ChannelRules<2>(around).AddTo(verdict);
    return verdict;
}
} // namespace fringes
