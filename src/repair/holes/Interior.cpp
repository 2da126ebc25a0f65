// The inside of a hole shows the backing: it is smooth and, where the backing has a colour of its own, mostly of that
// colour. This tells a hole from a printed ring or dot. The shapes count their pixels in slightly different ways.
#include "repair/holes/Shapes.h"

namespace holes
{
namespace
{
constexpr int RIM = 6;         // is left out: it holds the shadow of the paper
constexpr int STEP = 50;       // more levels than this between two neighbours
constexpr int STEP_SHARE = 28; // of 1024 pixels; an inside with this many steps is not smooth

struct Interior {
    const PHRInfo &info;
    int nArea = 0, nColored = 0, nBacking = 0, nSteps = 0;

    bool StepsRight(int x, int y) const { return std::abs(info.gray.Row(y)[x] - info.gray.Row(y)[x + 1]) > STEP; }
    bool StepsDown(int x, int y) const { return std::abs(info.gray.Row(y)[x] - info.gray.Row(y + 1)[x]) > STEP; }

    void CountColors(int x, int y)
    {
        nColored += info.colorMap && info.colorMap.Row(y)[x] == MARKED;
        nBacking += info.backgroundMap && info.backgroundMap.Row(y)[x] == MARKED;
    }
    void CountSteps(int x, int y)
    {
        ++nArea;
        nSteps += StepsRight(x, y) || StepsDown(x, y);
    }
    void Count(int x, int y)
    {
        CountSteps(x, y);
        CountColors(x, y);
    }

    bool IsTooColored() const { return nColored * 4 > nArea * 3; }
    bool ShowsBacking() const { return nBacking * 4 >= nArea; }
    bool Passes() const
    {
        return nSteps * WHOLE < nArea * STEP_SHARE &&
               (!info.IsColorBackground() || (!IsTooColored() && ShowsBacking()));
    }
};

template <class Visit> void ForPixels(const Box &box, Visit visit)
{
    for (int y = box.top; y <= box.bottom; ++y)
        for (int x = box.left; x <= box.right; ++x)
            visit(x, y);
}

template <class Visit> void ForPixels(const Disc &disc, Half half, Visit visit)
{
    disc.ForSpans(half, [&](int y, int xLeft, int xRight) { ForPixels({xLeft, y, xRight, y}, visit); });
}
} // namespace

bool PHRCheckSquareInterior(const PHRInfo &info, const Box &box)
{
    Interior interior{info};
    ForPixels(box.Grown(-RIM), [&](int x, int y) { interior.Count(x, y); });
    return interior.Passes();
}

bool PHRCheckCircleInterior(const PHRInfo &info, const Box &box)
{
    Interior interior{info};
    ForPixels(Disc::In(box).Shrunk(RIM), Half::BOTH, [&](int x, int y) { interior.Count(x, y); });
    return interior.Passes();
}

bool PHRCheckEllipseInterior(const PHRInfo &info, const Box &box)
{
    const Slot slot = {box};
    Interior interior{info};
    const auto count = [&](int x, int y) { interior.Count(x, y); };
    ForPixels(slot.FirstCap().Shrunk(RIM), slot.FirstHalf(), count);
    ForPixels(slot.LastCap().Shrunk(RIM), slot.LastHalf(), count);
    ForPixels(slot.Straight(RIM), [&](int x, int y) {
        interior.CountSteps(x, y);
        if (!interior.StepsRight(x, y))
            interior.CountColors(x, y);
    });
    return interior.Passes();
}

bool PHRCheckDoubleInterior(const PHRInfo &info, const Box &first, const Box &second)
{
    const Disc firstDisc = Disc::In(first).Shrunk(RIM);
    Interior interior{info};
    ForPixels(firstDisc, Half::BOTH, [&](int x, int y) {
        interior.Count(x, y);
        interior.nSteps += interior.StepsRight(x, y) && interior.StepsDown(x, y); // here both ways count
    });
    ForPixels(Disc::In(second).Shrunk(RIM), Half::BOTH, [&](int x, int y) {
        interior.CountColors(x, y); // also where the discs overlap
        if (!firstDisc.Contains(x, y))
            interior.CountSteps(x, y);
    });
    return interior.Passes();
}

bool PHRCheckColorBackground(const PHRInfo &info, const Box &box, int nScore)
{
    if (!info.IsColorBackground())
        return true;
    Interior interior{info, box.Width() * box.Height()};
    ForPixels(box, [&](int x, int y) { interior.CountColors(x, y); });
    return !interior.IsTooColored() && (nScore > 0 ? interior.ShowsBacking() : interior.nBacking > 0);
}
} // namespace holes
