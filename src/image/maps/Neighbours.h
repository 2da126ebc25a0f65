// A row of pixels with their neighbours to the left and right.
#pragma once

#include <algorithm>

// Calls put(xLeft, x, xRight) for each pixel. At the ends of the row the pixel itself stands in for its missing
// neighbour. The calls must not depend on each other. Inlined, or the loop would miss the wider vectors of its caller.
template <class Put> [[gnu::always_inline]] inline void ForNeighbours(int nWidth, Put put)
{
    const int nLast = nWidth - 1;
    put(0, 0, std::min(1, nLast));
#pragma omp simd
    for (int x = 1; x < nLast; ++x)
        put(x - 1, x, x + 1);
    put(std::max(nLast - 1, 0), nLast, nLast);
}
