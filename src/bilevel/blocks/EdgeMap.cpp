// Every pixel is compared with the two before it, along the rows and along the columns. A step marks whichever of the
// three begins its dark side. So that rows can be worked on side by side, each pixel asks for the marks it receives:
// from its own step and from those of the two pixels after it.
#include "bilevel/blocks/EdgeMap.h"

#include "base/Threads.h"
#include "bilevel/CountLevels.h"
#include "platform/Vectors.h"

#include <algorithm>
#include <atomic>

namespace bilevel
{
namespace
{
using Level = std::uint8_t;

constexpr Level BRIGHT = 192; // steps among levels from here on leave no weak edge

// With sensitivity 0 equal levels are a step up to the brighter pixel before, but none down.
struct Steps {
    explicit Steps(int nSensitivity)
        : up(Level(nSensitivity)), upTwice(Level(2 * nSensitivity)), upHalf(Level(nSensitivity / 2)),
          down(std::max<Level>(up, 1)), downTwice(std::max<Level>(upTwice, 1)), downHalf(up == 0 ? Level(1) : upHalf)
    {
    }
    Level up, upTwice, upHalf, down, downTwice, downHalf;
};

// How much higher the one is, or 0. Bytes all the way, so that a vector holds many.
[[gnu::always_inline]] inline Level Above(Level one, Level other)
{
    return Level((one > other ? one : other) - other);
}

[[gnu::always_inline]] inline Level Mark(bool bStrong, bool bWeak)
{
    return Level((bStrong ? STRONG_EDGE : 0) | (bWeak ? WEAK_EDGE : 0));
}

// The marks of a step at level c0, after c1 and before that c2, for c0 itself, c1 and c2.
[[gnu::always_inline]] inline Level OwnMark(Level c0, Level c1, Level c2, const Steps &steps)
{
    const Level up1 = Above(c1, c0), up2 = Above(c2, c0);
    const bool bStrong = (up1 >= steps.upTwice) | ((up2 >= steps.upTwice) & (up1 >= steps.up));
    const bool bWeak = (up1 >= steps.up) | ((up2 >= steps.up) & (up1 >= steps.upHalf));
    return Mark(bStrong & (c1 >= c0), bWeak & (c1 >= c0) & (c1 < BRIGHT) & (c2 < BRIGHT));
}

[[gnu::always_inline]] inline Level MarkBefore(Level c0, Level c1, const Steps &steps)
{
    const Level down = Above(c0, c1);
    return Mark(down >= steps.downTwice, (down >= steps.down) & (c0 < BRIGHT));
}

[[gnu::always_inline]] inline Level MarkTwoBefore(Level c0, Level c1, Level c2, const Steps &steps)
{
    const Level down1 = Above(c0, c1), down2 = Above(c0, c2);
    const bool bStrong = (down1 < steps.downTwice) & (down2 >= steps.downTwice) & (down1 >= steps.down);
    const bool bWeak = (down1 < steps.down) & (down2 >= steps.down) & (down1 >= steps.downHalf) & (c0 >= c1);
    return Mark(bStrong, bWeak & (c0 < BRIGHT));
}

// All marks of the pixel p points to, along the direction that llStep leads in.
[[gnu::always_inline]] inline Level MarksAlong(const std::uint8_t *p, std::int64_t llStep, const Steps &steps)
{
    return OwnMark(p[0], p[-llStep], p[-2 * llStep], steps) | MarkBefore(p[llStep], p[0], steps) |
           MarkTwoBefore(p[2 * llStep], p[llStep], p[0], steps);
}

// Runs over several rows as if they were one, because stopping at the end of each costs more than the row itself.
// MarkRows corrects the ends afterwards.
VECTOR_FORMS void MarkRun(std::uint8_t *__restrict pMarks, const std::uint8_t *pLevels, std::int64_t llWidth,
                          std::int64_t llCount, const Steps steps)
{
#pragma omp simd
    for (std::int64_t i = 0; i < llCount; ++i)
        pMarks[i] = MarksAlong(pLevels + i, 1, steps) | MarksAlong(pLevels + i, llWidth, steps);
}

struct Thumbnail {
    const std::uint8_t *pLevels;
    const int nWidth, nHeight;

    // Whether the step at a place counts: there are none in the first two rows and in the first column. A place right
    // of the last column lies in the next row.
    bool HasStep(int y, int x) const
    {
        y += x / nWidth;
        return y >= 2 && y < nHeight && x % nWidth != 0;
    }
    std::uint8_t MarkAt(int y, int x, const Steps &steps) const;
};

// The marks of one pixel near the border of the thumbnail, where some of the steps do not exist.
std::uint8_t Thumbnail::MarkAt(int y, int x, const Steps &steps) const
{
    const std::uint8_t *p = pLevels + std::int64_t(y) * nWidth + x;
    int nMarks = 0;
    for (const bool bAlongRow : {true, false}) {
        const int nDown = !bAlongRow, nRight = bAlongRow;
        const std::int64_t llStep = bAlongRow ? 1 : nWidth;
        if (HasStep(y, x))
            nMarks |= OwnMark(p[0], p[-llStep], p[-2 * llStep], steps);
        if (HasStep(y + nDown, x + nRight))
            nMarks |= MarkBefore(p[llStep], p[0], steps);
        if (HasStep(y + 2 * nDown, x + 2 * nRight))
            nMarks |= MarkTwoBefore(p[2 * llStep], p[llStep], p[0], steps);
    }
    return std::uint8_t(nMarks);
}

void MarkRows(std::uint8_t *pMarks, const Thumbnail &thumbnail, int yFrom, int yTo, const Steps &steps)
{
    const int nWidth = thumbnail.nWidth;
    const int yInner = std::max(yFrom, 2), yInnerEnd = std::min(yTo, thumbnail.nHeight - 2);
    if (yInner < yInnerEnd)
        MarkRun(pMarks + std::int64_t(yInner) * nWidth, thumbnail.pLevels + std::int64_t(yInner) * nWidth, nWidth,
                std::int64_t(yInnerEnd - yInner) * nWidth, steps);
    for (int y = yFrom; y < yTo; ++y) { // what that has left out, and the ends of rows once more
        const int nLastTwo = y >= yInner && y < yInnerEnd ? std::max(nWidth - 2, 1) : 1;
        for (int x = 0; x < nWidth; x = x == 0 ? nLastTwo : x + 1)
            pMarks[std::int64_t(y) * nWidth + x] = thumbnail.MarkAt(y, x, steps);
    }
}

struct MarkCounts {
    std::atomic<std::int64_t> llAny{0}, llStrong{0};
};

// The first two rows and the first column do not count.
void CountMarks(MarkCounts &counts, const std::uint8_t *pMarks, int nWidth, int yFrom, int yTo)
{
    yFrom = std::max(yFrom, 2);
    const std::uint8_t *pFirst = pMarks + std::int64_t(yFrom) * nWidth;
    const std::int64_t llCount = std::max<std::int64_t>(yTo - yFrom, 0) * nWidth;
    std::int64_t llAny = llCount - CountUpTo(pFirst, llCount, 0);
    std::int64_t llStrong = llCount - CountUpTo(pFirst, llCount, WEAK_EDGE);
    for (std::int64_t i = 0; i < llCount; i += nWidth) {
        llAny -= pFirst[i] != 0;
        llStrong -= pFirst[i] >= STRONG_EDGE;
    }
    counts.llAny += llAny;
    counts.llStrong += llStrong;
}

int EdgeParameter(const MarkCounts &counts)
{
    const std::int64_t llWeak = counts.llAny - counts.llStrong;
    const float fShare = float(counts.llStrong) / float(std::max<std::int64_t>(llWeak, 1));
    return fShare < 0.5f ? 30 : fShare < 1.0f ? 40 : 1;
}
} // namespace

int MarkEdges(std::uint8_t *pEdgeMap, const std::uint8_t *pThumbnail, int nThumbWidth, int nThumbHeight,
              int nSensitivity)
{
    if (nThumbHeight <= 2 || nThumbWidth == 0) // no steps
        return 30;
    std::fill_n(pEdgeMap - EDGE_PADDING, EDGE_PADDING, std::uint8_t(0));
    std::fill_n(pEdgeMap + std::int64_t(nThumbHeight) * nThumbWidth, nThumbWidth + EDGE_PADDING, std::uint8_t(0));
    const Thumbnail thumbnail{pThumbnail, nThumbWidth, nThumbHeight};
    const Steps steps(nSensitivity);
    MarkCounts counts;
    ForBands(nThumbHeight, [&](int yFrom, int yTo) {
        MarkRows(pEdgeMap, thumbnail, yFrom, yTo, steps);
        CountMarks(counts, pEdgeMap, nThumbWidth, yFrom, yTo);
    });
    return EdgeParameter(counts);
}
} // namespace bilevel
