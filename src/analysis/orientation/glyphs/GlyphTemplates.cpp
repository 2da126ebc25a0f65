/*
 * Decides whether a chain follows a template. It starts at the chain's point nearest to the
 * template's start and goes round once. Each leg must be left through its gate, and until then no
 * point may stray from its corridor.
 */
#include "analysis/orientation/glyphs/GlyphTemplates.h"

#include "platform/Vectors.h"

namespace orientation
{
namespace
{
constexpr int FARTHEST_START = 200; // squared

// The first of the nearest among every second point; -1 where none is near.
VECTOR_FORMS int NearestEvenPoint(const GlyphChain &chain, SCPoint aim)
{
    constexpr int INDEX_BITS = 15; // below the distance, so that one minimum finds both
    static_assert(GlyphChain::CAPACITY < 1 << INDEX_BITS);
    const std::uint8_t *pX = chain.x.data(), *pY = chain.y.data();
    const int nPoints = chain.nPoints;
    int nBest = INT32_MAX;
#pragma omp simd reduction(min : nBest)
    for (int i = 0; i < nPoints; ++i) {
        const int dx = pX[i] - aim.x, dy = pY[i] - aim.y;
        // Distance above, index below: distance 5 at point 12 gives 5 * 32768 + 12. Odd points get
        // 201 more, which puts them beyond FARTHEST_START even at distance 0.
        nBest = std::min(nBest, (dx * dx + dy * dy + (i & 1) * (FARTHEST_START + 1)) << INDEX_BITS | i);
    }
    return nBest >> INDEX_BITS <= FARTHEST_START ? nBest & ((1 << INDEX_BITS) - 1) : -1;
}
} // namespace

bool AOContourInTemplateBand(const GlyphChain &chain, const AOGlyphTemplate &course)
{
    const int nStart = NearestEvenPoint(chain, course.start);
    if (nStart < 0)
        return false;
    auto leg = course.legs.begin();
    for (const auto &[nFrom, nTo] : {std::pair{nStart, chain.nPoints}, {0, nStart}})
        for (int i = nFrom; i < nTo; ++i) {
            // The gate is asked first, so a point in it may lie outside the corridor.
            if (!leg->gate.Holds(chain.x[i], chain.y[i])) {
                if (!leg->corridor.Holds(chain.x[i], chain.y[i]))
                    return false;
            } else if (++leg == course.legs.end()) {
                return true;
            }
        }
    return false;
}
} // namespace orientation
