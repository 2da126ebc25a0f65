// Convolutions, pooling and fully connected layers in double precision. The weights of eight units lie side by side,
// term by term behind their biases, so that one vector operation serves all eight. Each sum still starts from its bias
// and takes its terms in order, which makes it the same on every processor.
#include "mrz/network/MRDNetwork.h"

#include "platform/Vectors.h"

#include <cmath>
#include <limits>

namespace mrz
{
namespace
{
// The weights are laid out by this number: Append rounds up to it, MRDSetWeights interleaves by it
// and SumWindow reads by it, in two halves of four.
constexpr int LANES = 8;

// Layers and weights go together, so that no layer is left pointing at weights that are gone.
int Refuse(MRDNetwork &network, int nResult)
{
    network = {};
    return nResult;
}

int Append(MRDNetwork &network, MRDLayer layer)
{
    layer.nFirstWeight = network.weights.Count();
    // Units are rounded up to whole groups, and the 1 added to the terms makes room for the bias.
    // Ten units of 3 terms take 16 * 4 = 64 doubles; pooling has no units and takes none.
    const std::int64_t llUnits = (std::int64_t(layer.nUnits) + LANES - 1) / LANES * LANES;
    // Multiplied as doubles, because Shape::Count() works in int and must fit for the layer to be
    // accepted.
    const double dOutputs = double(layer.output.nRows) * layer.output.nColumns * layer.output.nChannels;
    if (dOutputs > INT32_MAX || !network.weights.Resize(layer.nFirstWeight + llUnits * (layer.nTerms + 1LL)) ||
        !network.layers.Add(layer))
        return Refuse(network, ERR_LOWMEMORY);
    return 0;
}

// A rectangle of the input, and where its weights begin within those of eight units.
struct Window {
    const double *pdInput;
    int nFirstTerm, nRows, nTermsOfRow;
    int nInputStride, nTermStride;
};

// Adds up one window for all units, a group of eight at a time. Terms that the window leaves out
// are skipped in the weights too, so each value still meets its own weight.
[[gnu::always_inline]] inline void SumWindow(const MRDLayer &layer, const double *pdWeights, const Window &window,
                                             double *pdOutput)
{
    for (int nUnit = 0; nUnit < layer.nUnits; nUnit += LANES, pdWeights += LANES * (layer.nTerms + 1)) {
        using Half [[gnu::vector_size(LANES / 2 * sizeof(double)), gnu::aligned(alignof(double))]] = double;
        // Half needs no more alignment than a double, so weights and outputs may begin at any
        // double.
        const Half *pWeights = reinterpret_cast<const Half *>(pdWeights);
        Half low = pWeights[0], high = pWeights[1];
        for (int i = 0; i < window.nRows; ++i) {
            const double *pdValues = window.pdInput + i * window.nInputStride;
            // Counted in halves, two to a term, with the 1 stepping over the biases: term 5 begins
            // at half 12, which is double 48 of the group.
            const Half *pRow = pWeights + 2 * (1 + window.nFirstTerm + i * window.nTermStride);
            for (int k = 0; k < window.nTermsOfRow; ++k) {
                low += pRow[2 * k] * pdValues[k];
                high += pRow[2 * k + 1] * pdValues[k];
            }
        }
        // An incomplete last group is calculated in full, but only its real units are stored. Of
        // ten units the second group stores two; storing eight would run past the end of the
        // output at the last position.
        if (nUnit + LANES <= layer.nUnits) {
            reinterpret_cast<Half *>(pdOutput + nUnit)[0] = low;
            reinterpret_cast<Half *>(pdOutput + nUnit)[1] = high;
        } else {
            for (int k = 0; k < layer.nUnits - nUnit; ++k)
                pdOutput[nUnit + k] = k < LANES / 2 ? low[k] : high[k - LANES / 2];
        }
    }
}

// An even kernel reaches one position further down and to the right. What lies outside the input adds nothing.
VECTOR_FORMS void MRDConvForward(const MRDLayer layer, const double *pdWeights, const double *pdInput, double *pdOutput)
{
    const auto [nRows, nColumns, nChannels] = layer.input;
    for (int y = 0; y < nRows; ++y) {
        // The input row under the kernel's first row, which may be negative: three rows at y = 0
        // begin at -1.
        const int yKernel = y - (layer.nWindowRows - 1) / 2;
        const int yFrom = std::max(yKernel, 0), yTo = std::min(yKernel + layer.nWindowRows, nRows);
        for (int x = 0; x < nColumns; ++x, pdOutput += layer.nUnits) {
            const int xKernel = x - (layer.nWindowColumns - 1) / 2;
            const int xFrom = std::max(xKernel, 0), xTo = std::min(xKernel + layer.nWindowColumns, nColumns);
            // The clipped part of the kernel. For a 3 x 3 kernel on one channel, the upper left
            // corner of a larger input has yKernel = xKernel = -1, so nFirstTerm is 1 * 3 + 1 = 4
            // and two rows of two use terms 4, 5, 7 and 8.
            const Window window = {
                .pdInput = pdInput + (yFrom * nColumns + xFrom) * nChannels,
                .nFirstTerm = ((yFrom - yKernel) * layer.nWindowColumns + xFrom - xKernel) * nChannels,
                .nRows = yTo - yFrom,
                .nTermsOfRow = (xTo - xFrom) * nChannels,
                .nInputStride = nColumns * nChannels,
                .nTermStride = layer.nWindowColumns * nChannels,
            };
            SumWindow(layer, pdWeights, window, pdOutput);
        }
    }
}

VECTOR_FORMS void MRDFullForward(const MRDLayer layer, const double *pdWeights, const double *pdInput, double *pdOutput)
{
    // The whole input is a single row of the window, so the strides are only ever multiplied by 0.
    SumWindow(layer, pdWeights, {pdInput, 0, 1, layer.nTerms, 0, 0}, pdOutput);
}

VECTOR_FORMS void MRDPoolForward(const MRDLayer layer, const double *pdInput, double *pdOutput)
{
    const bool bMax = layer.unFunction & MRD_POOL_MAX;
    const int nChannels = layer.input.nChannels, nCount = layer.output.Count();
    // The maximum starts from the lowest double, not from 0, so that a window of negative values
    // keeps its own maximum. With neither kind set, the output stays 0.
    std::fill_n(pdOutput, nCount, bMax ? std::numeric_limits<double>::lowest() : 0);
    if (!bMax && !(layer.unFunction & MRD_POOL_AVERAGE))
        return;
    // Goes through the input in the order it lies in memory, and only through whole windows: 7
    // rows with a window of 2 give 3 rows of output, and the seventh is not read.
    for (int y = 0; y < layer.output.nRows * layer.nWindowRows; ++y) {
        const double *pdValues = pdInput + y * layer.input.nColumns * nChannels;
        // The division must come first: it gives all rows of one window the same row of output.
        double *pdPooled = pdOutput + y / layer.nWindowRows * layer.output.nColumns * nChannels;
        for (int x = 0; x < layer.output.nColumns; ++x, pdPooled += nChannels)
            for (int j = 0; j < layer.nWindowColumns; ++j, pdValues += nChannels) {
#pragma omp simd simdlen(LANES)
                for (int k = 0; k < nChannels; ++k)
                    pdPooled[k] = bMax ? std::max(pdPooled[k], pdValues[k]) : pdPooled[k] + pdValues[k];
            }
    }
    const double dReciprocal = 1.0 / (layer.nWindowRows * layer.nWindowColumns);
    for (int i = 0; !bMax && i < nCount; ++i)
        pdOutput[i] *= dReciprocal;
}

// A NaN fails the comparison and becomes 0 as well.
VECTOR_FORMS void Rectify(double *pdValues, int nCount)
{
    for (int i = 0; i < nCount; ++i)
        pdValues[i] = pdValues[i] > 0 ? pdValues[i] : 0;
}
} // namespace

int MRDNetwork::LargestOutput() const
{
    int nLargest = 0;
    for (const MRDLayer &layer : layers)
        nLargest = std::max(nLargest, layer.output.Count());
    return nLargest;
}

int MRDAddConvLayer(MRDNetwork &network, Shape input, int nChannels, int nKernelRows, int nKernelColumns,
                    std::uint32_t unActivation)
{
    input = network.layers.IsEmpty()
                ? Shape{std::max(input.nRows, 1), std::max(input.nColumns, 1), std::max(input.nChannels, 1)}
                : network.layers.Last().output;
    // Runs after the input has been settled, so a kernel is fitted to what the layer really
    // receives.
    const auto fitted = [](int nKernel, int nInput) { return nKernel < 1 || nKernel > nInput ? nInput : nKernel; };
    const int nRows = fitted(nKernelRows, input.nRows), nColumns = fitted(nKernelColumns, input.nColumns);
    const Shape output = {input.nRows, input.nColumns, nChannels};
    // Each unit sums over all input channels: a 3 x 3 kernel on 8 channels has 72 terms.
    const int nTerms = nRows * nColumns * input.nChannels;
    return Append(network, {MRD_LAYER_CONV, input, output, nRows, nColumns, unActivation, nChannels, nTerms});
}

int MRDAddPoolLayer(MRDNetwork &network, std::uint32_t unKind, int nWindowRows, int nWindowColumns)
{
    const Shape input = network.layers.IsEmpty() ? Shape{} : network.layers.Last().output;
    const int nRows = std::max(nWindowRows, 1), nColumns = std::max(nWindowColumns, 1);
    // Without a layer before it the input is 0 x 0, which even the smallest window exceeds.
    if (nRows > input.nRows || nColumns > input.nColumns)
        return Refuse(network, ERR_ENGINE);
    const Shape output = {input.nRows / nRows, input.nColumns / nColumns, input.nChannels};
    return Append(network, {MRD_LAYER_POOL, input, output, nRows, nColumns, unKind});
}

int MRDAddFullLayer(MRDNetwork &network, int nInputs, int nOutputs, std::uint32_t unActivation)
{
    const Shape input = network.layers.IsEmpty() ? Shape{nInputs, 1, 1} : network.layers.Last().output;
    // The previous output is taken flat, so the terms follow its order in memory: rows, then
    // columns, then channels.
    return Append(network, {MRD_LAYER_FULL, input, {nOutputs, 1, 1}, 0, 0, unActivation, nOutputs, input.Count()});
}

// Rearranges weights that come unit by unit into the interleaved groups. There must be a last
// layer, and pValues must hold nUnits * (nTerms + 1) doubles.
void MRDSetWeights(MRDNetwork &network, const void *pValues)
{
    const MRDLayer &layer = network.layers.Last();
    const auto *pWeights = static_cast<const std::uint8_t *>(pValues);
    const std::uint8_t *pBiases = pWeights + sizeof(double) * layer.nUnits * layer.nTerms;
    for (int nUnit = 0; nUnit < layer.nUnits; ++nUnit) {
        // Dividing before multiplying finds the group, the remainder the lane. With 3 terms, unit
        // 10 has its bias at 32 + 2 = 34 and its weights at 42, 50 and 58.
        double *pdLane =
            &network.weights[layer.nFirstWeight + nUnit / LANES * LANES * (layer.nTerms + 1) + nUnit % LANES];
        std::memcpy(pdLane, pBiases + nUnit * sizeof(double), sizeof(double));
        for (int k = 1; k <= layer.nTerms; ++k, pWeights += sizeof(double))
            std::memcpy(pdLane + k * LANES, pWeights, sizeof(double));
    }
}

void MRDActivate(double *pdValues, int nCount, std::uint32_t unActivation)
{
    const std::span values(pdValues, std::size_t(nCount));
    // The first flag that matches wins, and without any the values stay as they are.
    if (unActivation & MRD_ACT_SIGMOID) {
        for (double &dValue : values)
            dValue = 1 / (1 + std::exp(-dValue));
    } else if (unActivation & MRD_ACT_RELU) {
        Rectify(pdValues, nCount);
    } else if (unActivation & MRD_ACT_SOFTMAX) {
        double dSum = 0;
        for (double &dValue : values)
            dSum += dValue = std::exp(dValue);
        // If all exponentials underflow to 0, the outputs become 0 instead of 0 / 0.
        for (double &dValue : values)
            dValue = dSum > 0 ? dValue / dSum : 0;
    }
}

std::span<const double> MRDNetRun(const MRDNetwork &network, const double *pdInput, double *pdWork)
{
    // The two halves of the work memory take turns, so no layer overwrites what it is reading. The
    // caller's input is only read and must lie outside the work memory.
    double *pdOutput = pdWork, *pdNext = pdWork + network.LargestOutput();
    for (const MRDLayer &layer : network.layers) {
        const double *pdWeights = network.weights.begin() + layer.nFirstWeight;
        if (layer.unType == MRD_LAYER_POOL) {
            MRDPoolForward(layer, pdInput, pdOutput);
        } else {
            if (layer.unType == MRD_LAYER_CONV)
                MRDConvForward(layer, pdWeights, pdInput, pdOutput);
            else
                MRDFullForward(layer, pdWeights, pdInput, pdOutput);
            MRDActivate(pdOutput, layer.output.Count(), layer.unFunction);
        }
        pdInput = pdOutput;
        std::swap(pdOutput, pdNext);
    }
    // After the last swap pdInput still points to the newest output. It lasts until the work
    // memory is used again, and the network must have a layer.
    return {pdInput, std::size_t(network.layers.Last().output.Count())};
}

Strongest MRDNetArgMax(std::span<const double> outputs)
{
    // There must be at least one output, since the iterator is dereferenced.
    const auto strongest = std::ranges::max_element(outputs);
    return {int(strongest - outputs.begin()), *strongest};
}

Strongest MRDNetForward(const MRDNetwork &network, const double *pdInput, double *pdWork)
{
    return MRDNetArgMax(MRDNetRun(network, pdInput, pdWork));
}
} // namespace mrz
