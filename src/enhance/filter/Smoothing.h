// The smoothed plane that all filters compare a page with.
#pragma once

#include "image/Page.h"

#include <array>

namespace filtering
{
constexpr int MAX_FILTER_RADIUS = 7;
constexpr int FILTER_BITS = 12; // behind the point, in weights

// Rows and columns 0 to 2 * radius are in use.
using FilterKernel = std::array<std::array<int, 2 * MAX_FILTER_RADIUS + 1>, 2 * MAX_FILTER_RADIUS + 1>;

// A bell of radius 2 or more: the smallest is given, and each pass of 1-2-1 widens it by one. The weights are rounded
// down, so they add up to a little less than 1, and wide kernels darken slightly.
constexpr FilterKernel fGetFixedFilter(int nRadius)
{
    constexpr int LARGEST_WEIGHT = 1024, ONE_TWO_ONE[] = {1, 2, 1};
    FilterKernel kernel{
        {{2, 7, 12, 7, 2}, {7, 31, 52, 31, 7}, {12, 52, 127, 52, 12}, {7, 31, 52, 31, 7}, {2, 7, 12, 7, 2}}};
    for (int r = 2; r < nRadius; ++r) {
        FilterKernel wider{};
        for (int y = 0; y <= 2 * r; ++y)
            for (int x = 0; x <= 2 * r; ++x)
                for (int i = 0; i < 9; ++i)
                    wider[y + i / 3][x + i % 3] += kernel[y][x] * ONE_TWO_ONE[i / 3] * ONE_TWO_ONE[i % 3];
        while (wider[r + 1][r + 1] > LARGEST_WEIGHT)
            for (auto &row : wider)
                for (int &nWeight : row)
                    nWeight = (nWeight + 1) >> 1;
        kernel = wider;
    }
    int nSum = 0;
    for (const auto &row : kernel)
        for (const int nWeight : row)
            nSum += nWeight;
    for (auto &row : kernel)
        for (int &nWeight : row)
            nWeight = (nWeight << FILTER_BITS) / nSum;
    return kernel;
}

constexpr bool IsFilterRadius(int nRadius)
{
    return nRadius == 1 || (nRadius >= 3 && nRadius <= MAX_FILTER_RADIUS);
}

// Gray planes of one size that do not overlap. Radius 1 weighs by 1-2-1 both ways. Edge pixels go on beyond the edge.
void fConvolveAtCenter_8u(const ConstPage &src, const Page &dst, int nRadius);
} // namespace filtering
