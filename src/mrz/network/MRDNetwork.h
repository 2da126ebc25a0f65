// A small feed-forward network: how it is put together, and how it is evaluated.
#pragma once

#include "base/List.h"

#include <cstdint>

namespace mrz
{
constexpr std::uint32_t MRD_LAYER_CONV = 0x1000, MRD_LAYER_POOL = 0x2000, MRD_LAYER_FULL = 0x4000;
constexpr std::uint32_t MRD_POOL_MAX = 1, MRD_POOL_AVERAGE = 2;
constexpr std::uint32_t MRD_ACT_SIGMOID = 1, MRD_ACT_RELU = 2, MRD_ACT_SOFTMAX = 4;

// Values lie row by row, the channels of a position side by side.
struct Shape {
    int nRows = 0, nColumns = 0, nChannels = 0;

    int Count() const { return nRows * nColumns * nChannels; }
    bool operator==(const Shape &) const = default;
};

struct MRDLayer {
    std::uint32_t unType;
    Shape input, output;
    int nWindowRows = 0, nWindowColumns = 0; // the kernel of a convolution, or what is pooled
    std::uint32_t unFunction = 0;            // the activation, or the kind of pooling
    int nUnits = 0, nTerms = 0;              // how many sums have weights of their own, and how many each
    int nFirstWeight = 0;
};

// Constant once it is loaded: an evaluation keeps the layers' outputs in memory of its own.
struct MRDNetwork {
    LastingList<MRDLayer> layers;
    LastingList<double> weights;

    int LargestOutput() const;
};

// Each appends a layer whose weights are 0. The input that is given counts only for a first layer, and a kernel size
// outside 1 to the input's size becomes that size. 0 or ERR_LOWMEMORY, and ERR_ENGINE for pooling that comes first or
// has a window larger than its input. After a failure the network is empty.
int MRDAddConvLayer(MRDNetwork &network, Shape input, int nChannels, int nKernelRows, int nKernelColumns,
                    std::uint32_t unActivation);
int MRDAddPoolLayer(MRDNetwork &network, std::uint32_t unKind, int nWindowRows, int nWindowColumns);
int MRDAddFullLayer(MRDNetwork &network, int nInputs, int nOutputs, std::uint32_t unActivation);

// Of the last layer: the doubles of each unit's weights, then all biases. They need not be aligned.
void MRDSetWeights(MRDNetwork &network, const void *pValues);

void MRDActivate(double *pdValues, int nCount, std::uint32_t unActivation);

// The work memory holds twice the largest output; the last layer's output is returned, and lies in it.
std::span<const double> MRDNetRun(const MRDNetwork &network, const double *pdInput, double *pdWork);

struct Strongest {
    int nIndex; // the first of equal ones
    double dValue;
};

Strongest MRDNetArgMax(std::span<const double> outputs);
Strongest MRDNetForward(const MRDNetwork &network, const double *pdInput, double *pdWork);
} // namespace mrz
