#include "bilevel/CountLevels.h"

#include "platform/Vectors.h"

#include <numeric>

namespace bilevel
{
namespace
{
constexpr int LANES = 64;        // counters side by side, each a byte
constexpr int RUN = LANES * 255; // until one of them could be full
} // namespace

VECTOR_FORMS std::int64_t CountUpTo(const std::uint8_t *pLevels, std::int64_t llCount, std::uint8_t byLevel)
{
    std::int64_t llFound = 0;
    for (; llCount >= RUN; llCount -= RUN) {
        std::uint8_t abyFound[LANES] = {};
        for (const std::uint8_t *pEnd = pLevels + RUN; pLevels < pEnd; pLevels += LANES) {
#pragma omp simd
            for (int i = 0; i < LANES; ++i)
                abyFound[i] = std::uint8_t(abyFound[i] + (pLevels[i] <= byLevel));
        }
        llFound += std::accumulate(abyFound, abyFound + LANES, 0);
    }
    for (; llCount > 0; --llCount, ++pLevels)
        llFound += *pLevels <= byLevel;
    return llFound;
}
} // namespace bilevel
