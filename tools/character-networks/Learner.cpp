// Back-propagation in single precision, with Adam and a little weight decay. Sixteen samples go through the network
// side by side, one in each lane of a vector, so every loop has the form that it has for one sample, and every
// processor adds in the same order.
#include "Learner.h"

#include "platform/Vectors.h"

#include <cmath>

using namespace mrz;

namespace
{
constexpr int LANES = 16;
typedef float Lanes __attribute__((vector_size(LANES * sizeof(float)), aligned(LANES * sizeof(float))));

// Sum writes whole groups of eight units, so MOST_CLASSES has to hold the number of classes
// rounded up: 37 classes fill all 40 places.
constexpr int FIRST_CHANNELS = 8, SECOND_CHANNELS = 16, HIDDEN_UNITS = 48, MOST_CLASSES = 40;
constexpr int KERNEL = 3, UNITS_AT_ONCE = 8;
// Two poolings halve each side twice, which leaves a sixteenth of the cells, each with the
// channels of the second stage.
constexpr int HIDDEN_TERMS = GRID_SIZE / 16 * SECOND_CHANNELS;
constexpr float TARGET = 0.98f; // of the right class; a network that is never quite sure keeps its weights small
constexpr double WEIGHT_STEP = 1.0 / 4096; // coarse weights pack well

// A square of values with a border of zeros, which a kernel may reach into.
template <int SIDE, int CHANNELS> struct Map {
    Lanes values[SIDE + 2][SIDE + 2][CHANNELS] = {};

    Lanes *At(int x, int y) { return values[y + 1][x + 1]; }
};

// The terms of a sum, as so many rows of values; a full layer has one row.
struct Terms {
    Lanes *pFirst;
    int nRows, nOfRow, nStride;
};

template <int SIDE, int CHANNELS> Terms KernelAt(Map<SIDE, CHANNELS> &map, int x, int y)
{
    // At the edge the kernel starts in the border of zeros. The stride counts that border too, as
    // it leads from one row of the map to the next.
    return {map.At(x - 1, y - 1), KERNEL, KERNEL * CHANNELS, (SIDE + 2) * CHANNELS};
}

template <int COUNT> Terms Row(Lanes (&values)[COUNT])
{
    return {values, 1, COUNT, 0};
}

// The weights lie unit by unit, nTerms for each, and the biases of all units follow at nUnits *
// nTerms. Eight units are summed together, so layer.nUnits must be a multiple of eight, which
// RandomLayer sees to.
VECTOR_FORMS void Sum(const Parameters &layer, const Terms terms, Lanes *pSums)
{
    const int nTerms = layer.nTerms;
    for (int nUnit = 0; nUnit < layer.nUnits; nUnit += UNITS_AT_ONCE) {
        const float *pfWeight = &layer.values[nUnit * nTerms];
        Lanes aSums[UNITS_AT_ONCE];
        for (int u = 0; u < UNITS_AT_ONCE; ++u)
            aSums[u] = Lanes{} + layer.values[layer.nUnits * nTerms + nUnit + u];
        for (int i = 0; i < terms.nRows; ++i)
            for (int k = 0; k < terms.nOfRow; ++k, ++pfWeight)
                for (int u = 0; u < UNITS_AT_ONCE; ++u)
                    aSums[u] += terms.pFirst[i * terms.nStride + k] * pfWeight[u * nTerms];
        for (int u = 0; u < UNITS_AT_ONCE; ++u)
            pSums[nUnit + u] = aSums[u];
    }
}

// Adds the errors of the sums to the errors of their terms.
VECTOR_FORMS void PassBack(const Parameters &layer, const Lanes *pErrors, const Terms terms)
{
    const int nTerms = layer.nTerms;
    for (int i = 0; i < terms.nRows; ++i)
        for (int k = 0; k < terms.nOfRow; k += UNITS_AT_ONCE) {
            // The weights of one term lie nTerms apart from unit to unit. The rows of terms must
            // be a multiple of eight long: 24 in the second kernel, 48 in the last layer. The
            // first layer's rows of 3 never come here, since nothing before it needs errors.
            const float *pfWeights = &layer.values[i * terms.nOfRow + k];
            Lanes aSums[UNITS_AT_ONCE] = {};
            for (int nUnit = 0; nUnit < layer.nUnits; ++nUnit)
                for (int j = 0; j < UNITS_AT_ONCE; ++j)
                    aSums[j] += pErrors[nUnit] * pfWeights[nUnit * nTerms + j];
            for (int j = 0; j < UNITS_AT_ONCE; ++j)
                terms.pFirst[i * terms.nStride + k + j] += aSums[j];
        }
}

// The places at which a layer's weights are used, as offsets from the first, among its terms and among its errors.
struct Use {
    int nTerms, nErrors;
};

// A weight's slope is its term times the error of its unit, summed over the places where the
// weight is used: one in a full layer, SIDE * SIDE in a convolution. pErrors must hold errors by
// now, no longer sums.
VECTOR_FORMS void AddSlopes(Parameters &layer, const Terms terms, const Lanes *pErrors, std::span<const Use> uses)
{
    const Lanes ONE = Lanes{} + 1;
    for (int nUnit = 0; nUnit < layer.nUnits; nUnit += UNITS_AT_ONCE)
        for (int k = 0; k <= layer.nTerms; ++k) {
            // The step after the last term stands for the bias, whose term is 1 at every place.
            const bool bBias = k == layer.nTerms;
            const Lanes *pTerm = bBias ? &ONE : terms.pFirst + k / terms.nOfRow * terms.nStride + k % terms.nOfRow;
            Lanes aSums[UNITS_AT_ONCE] = {};
            for (const Use &use : uses)
                for (int u = 0; u < UNITS_AT_ONCE; ++u)
                    aSums[u] += pTerm[bBias ? 0 : use.nTerms] * pErrors[use.nErrors + nUnit + u];
            for (int u = 0; u < UNITS_AT_ONCE; ++u) {
                const int nAt = bBias ? layer.nUnits * layer.nTerms + nUnit + u : (nUnit + u) * layer.nTerms + k;
                // The lanes stay apart here, 16 slopes for each weight, until Adam adds them up.
                float *pfSlopes = &layer.slopes[nAt * LANES];
                for (int nLane = 0; nLane < LANES; ++nLane)
                    pfSlopes[nLane] += aSums[u][nLane];
            }
        }
}

// Convolution, rectifier and pooling. The pooled values are found through pooledAt(x, y).
template <int SIDE, int INPUTS, int OUTPUTS> struct Stage {
    static constexpr std::array<Use, SIDE *SIDE> USES = [] {
        std::array<Use, SIDE * SIDE> uses;
        // The input has a border and the sums have none, so their offsets differ. With a SIDE of
        // 8, 1 input and 8 outputs, place 9 is column 1 of row 1: (10 + 1) * 1 = 11 among the
        // terms, 9 * 8 = 72 among the errors.
        for (int i = 0; i < SIDE * SIDE; ++i)
            uses[i] = {(i / SIDE * (SIDE + 2) + i % SIDE) * INPUTS, i * OUTPUTS};
        return uses;
    }();

    Map<SIDE, INPUTS> input;
    Lanes sums[SIDE][SIDE][OUTPUTS]; // on the way back their errors

    template <class At> [[gnu::always_inline]] void Forward(const Parameters &layer, At pooledAt)
    {
        for (int y = 0; y < SIDE; ++y)
            for (int x = 0; x < SIDE; ++x) {
                Sum(layer, KernelAt(input, x, y), sums[y][x]);
                // Four sums share a pooled value. The one with even x and y is visited first and
                // starts it afresh, so nothing remains of the previous samples.
                KeepLarger(pooledAt(x / 2, y / 2), sums[y][x], x % 2 == 0 && y % 2 == 0);
            }
    }

    template <class At, class ErrorAt> void Backward(Parameters &layer, At pooledAt, ErrorAt errorAt)
    {
        // Overwrites the sums with their errors, so each Backward needs a Forward before it. Only
        // the largest of four sums gets the error of the pooled value; the others get 0.
        for (int y = 0; y < SIDE; ++y)
            for (int x = 0; x < SIDE; ++x)
                BlameLargest(sums[y][x], pooledAt(x / 2, y / 2), errorAt(x / 2, y / 2));
        AddSlopes(layer, KernelAt(input, 0, 0), sums[0][0], USES);
    }

    VECTOR_FORMS static void KeepLarger(Lanes *pPooled, const Lanes *pSums, bool bFirst)
    {
        for (int k = 0; k < OUTPUTS; ++k) {
            // Starting from zero makes this the rectifier as well: four negative sums pool to 0.
            const Lanes before = bFirst ? Lanes{} : pPooled[k];
            pPooled[k] = pSums[k] > before ? pSums[k] : before;
        }
    }

    // A sum below 0 equals no pooled value.
    VECTOR_FORMS static void BlameLargest(Lanes *pSums, const Lanes *pPooled, const Lanes *pErrors)
    {
        for (int k = 0; k < OUTPUTS; ++k)
            pSums[k] = pSums[k] == pPooled[k] ? pErrors[k] : Lanes{};
    }
};

// Units beyond those asked for fill up the last group of eight, and are never written.
Parameters RandomLayer(int nUnits, int nTerms, Dice &dice)
{
    // 37 units become (37 + 7) / 8 * 8 = 40. Each has nTerms weights and a bias, which stays 0
    // here.
    Parameters layer = {(nUnits + UNITS_AT_ONCE - 1) / UNITS_AT_ONCE * UNITS_AT_ONCE, nTerms};
    layer.values.resize(layer.nUnits * (nTerms + 1));
    layer.meanSlopes = layer.meanSquares = layer.values;
    layer.slopes.resize(layer.values.size() * LANES);
    // Keeps the spread of the sums about the same from layer to layer, although the rectifier
    // drops about half of them.
    for (int i = 0; i < layer.nUnits * nTerms; ++i)
        layer.values[i] = float(dice.Bell() * std::sqrt(2.0 / nTerms));
    return layer;
}

VECTOR_FORMS void Adam(Parameters &layer, float fRate, float fDecay)
{
    for (std::size_t i = 0; i < layer.values.size(); ++i) {
        float *pfLanes = &layer.slopes[i * LANES];
        // Folds 16 lanes into 8, 4, 2 and 1, always in the same pairs, as the rounding of a float
        // sum depends on the order.
        for (int nHalf = LANES / 2; nHalf > 0; nHalf /= 2)
            for (int k = 0; k < nHalf; ++k)
                pfLanes[k] += pfLanes[k + nHalf];
        // By now the slopes hold the whole batch, not just one group of lanes. They are cleared
        // below for the next one.
        const float fSlope = pfLanes[0] / BATCH + 1e-12f; // the means stay clear of denormal numbers, which are slow
        std::fill_n(pfLanes, LANES, 0.0f);
        layer.meanSlopes[i] += 0.1f * (fSlope - layer.meanSlopes[i]);
        layer.meanSquares[i] += 0.001f * (fSlope * fSlope - layer.meanSquares[i]);
        // The decay is taken from the weight directly, apart from the slope, so the division by
        // the root of the mean square doesn't touch it.
        layer.values[i] -=
            fRate * layer.meanSlopes[i] / (std::sqrt(layer.meanSquares[i]) + 1e-7f) + fDecay * layer.values[i];
    }
}

void Put(std::string &record, std::initializer_list<int> numbers)
{
    record.append(reinterpret_cast<const char *>(numbers.begin()), numbers.size() * sizeof(int));
}

void PutLayer(std::string &record, int nType, Shape in, Shape out, std::initializer_list<int> settings)
{
    Put(record, {nType, in.nRows, in.nColumns, in.nChannels, in.Count()});
    Put(record, {out.nRows, out.nColumns, out.nChannels, out.Count()});
    Put(record, settings);
}

void PutWeights(std::string &record, const Parameters &layer, int nUnits)
{
    const std::span values = layer.values;
    // Leaves out the units that only fill up a group. With 37 of 40 units and 48 terms, it writes
    // the first 1776 weights, then skips to the biases at 1920 and writes 37.
    for (const auto part : {values.first(nUnits * layer.nTerms), values.subspan(layer.nUnits * layer.nTerms, nUnits)})
        for (const float fValue : part) {
            // Rounds to the nearest multiple of the step: 0.1 is 409.6 steps, so 410, and is
            // written as 0.10009765625.
            const double dValue = double(std::lround(fValue / WEIGHT_STEP)) * WEIGHT_STEP;
            record.append(reinterpret_cast<const char *>(&dValue), sizeof dValue);
        }
}
} // namespace

// The values of one run through the network, which Forward fills and Backward reads. The first
// stage pools straight into the input of the second, so nothing is copied between them.
struct Learner::Pass {
    static constexpr int HALF = GRID_SIDE / 2, QUARTER = GRID_SIDE / 4;

    Stage<GRID_SIDE, 1, FIRST_CHANNELS> first;
    Stage<HALF, FIRST_CHANNELS, SECOND_CHANNELS> second;
    Lanes features[HIDDEN_TERMS], hidden[HIDDEN_UNITS];
    Lanes classes[MOST_CLASSES]; // on the way back their errors

    Lanes *SecondInput(int x, int y) { return second.input.At(x, y); }
    static Lanes *FeatureAt(Lanes *pFeatures, int x, int y) { return pFeatures + (y * QUARTER + x) * SECOND_CHANNELS; }
};

Learner::Learner(int nClasses, Dice &dice)
    : m_nClasses(nClasses), m_first(RandomLayer(FIRST_CHANNELS, KERNEL * KERNEL, dice)),
      m_second(RandomLayer(SECOND_CHANNELS, KERNEL * KERNEL * FIRST_CHANNELS, dice)),
      m_hidden(RandomLayer(HIDDEN_UNITS, HIDDEN_TERMS, dice)), m_last(RandomLayer(nClasses, HIDDEN_UNITS, dice)),
      m_pPass(std::make_unique<Pass>())
{
    // The levels are all positive, so a kernel starts out silent on mid gray, or it might never fire at all.
    for (int i = 0; i < FIRST_CHANNELS * m_first.nTerms; ++i)
        m_first.values[FIRST_CHANNELS * m_first.nTerms + i / m_first.nTerms] -= 0.6f * m_first.values[i];
}

Learner::~Learner() = default;

void Learner::Forward(std::span<const Lesson> lessons)
{
    Pass &pass = *m_pPass;
    // Spreads the samples over the lanes: lane n of each cell belongs to lesson n, with levels
    // from 0 to 1.
    for (int nLane = 0; nLane < LANES; ++nLane)
        for (int i = 0; i < GRID_SIZE; ++i)
            pass.first.input.At(i % GRID_SIDE, i / GRID_SIDE)[0][nLane] = (*lessons[nLane].pGrid)[i] * (1.0f / 255);
    pass.first.Forward(m_first, [&](int x, int y) { return pass.SecondInput(x, y); });
    pass.second.Forward(m_second, [&](int x, int y) { return Pass::FeatureAt(pass.features, x, y); });
    Sum(m_hidden, Row(pass.features), pass.hidden);
    for (Lanes &unit : pass.hidden)
        unit = unit > 0 ? unit : Lanes{};
    // No rectifier here, as Judge turns these sums into shares by softmax.
    Sum(m_last, Row(pass.hidden), pass.classes);
}

// Softmax less the target is the slope of the cross-entropy.
void Learner::Judge(std::span<const Lesson> lessons)
{
    for (int nLane = 0; nLane < LANES; ++nLane) {
        double adShares[MOST_CLASSES];
        for (int i = 0; i < m_nClasses; ++i)
            adShares[i] = m_pPass->classes[i][nLane];
        MRDActivate(adShares, m_nClasses, MRD_ACT_SOFTMAX);
        // The wrong classes share what the right one lacks: with 37 classes, 0.02 / 36 each. Units
        // beyond m_nClasses get an error of 0, so they neither learn nor pass anything back.
        for (int i = 0; i < m_last.nUnits; ++i) {
            const float fTarget = i == lessons[nLane].nClass ? TARGET : (1 - TARGET) / float(m_nClasses - 1);
            m_pPass->classes[i][nLane] = i < m_nClasses ? float(adShares[i]) - fTarget : 0;
        }
    }
}

void Learner::Backward()
{
    constexpr Use ONCE[] = {{0, 0}};
    Pass &pass = *m_pPass;
    // Both start at zero because PassBack adds to what is there.
    Lanes aHiddenErrors[HIDDEN_UNITS] = {}, aFeatureErrors[HIDDEN_TERMS] = {};
    AddSlopes(m_last, Row(pass.hidden), pass.classes, ONCE);
    PassBack(m_last, pass.classes, Row(aHiddenErrors));
    // A unit that the rectifier silenced had no influence on the result, so it takes no blame.
    for (int i = 0; i < HIDDEN_UNITS; ++i)
        aHiddenErrors[i] = pass.hidden[i] > 0 ? aHiddenErrors[i] : Lanes{};
    AddSlopes(m_hidden, Row(pass.features), aHiddenErrors, ONCE);
    PassBack(m_hidden, aHiddenErrors, Row(aFeatureErrors));

    pass.second.Backward(
        m_second, [&](int x, int y) { return Pass::FeatureAt(pass.features, x, y); },
        [&](int x, int y) { return Pass::FeatureAt(aFeatureErrors, x, y); });
    // The errors of the second stage's input. Overlapping kernels add up here, and what they pass
    // over the edge lands in the border, which is not read.
    Map<Pass::HALF, FIRST_CHANNELS> errors;
    // Has to follow second.Backward, which turns the sums of the second stage into the errors used
    // here.
    for (int y = 0; y < Pass::HALF; ++y)
        for (int x = 0; x < Pass::HALF; ++x)
            PassBack(m_second, pass.second.sums[y][x], KernelAt(errors, x, y));
    pass.first.Backward(
        m_first, [&](int x, int y) { return pass.SecondInput(x, y); }, [&](int x, int y) { return errors.At(x, y); });
}

void Learner::Learn(const Batch &batch, double dRate)
{
    constexpr double DECAY = 0.02;
    // Slopes add up over all groups of 16 before the weights change once. BATCH must be a multiple
    // of LANES, or the last group would reach past the lessons.
    for (int i = 0; i < BATCH; i += LANES) {
        const std::span lessons = std::span(batch).subspan(i, LANES);
        Forward(lessons);
        Judge(lessons);
        Backward();
    }
    ++m_nSteps;
    // Adam's means start at 0 and are too small at first; this makes up for it. In step 1 the
    // factor is sqrt(0.001) / 0.1, about 0.316. The step is counted beforehand, as step 0 would
    // divide by zero. The constants must match the 0.1 and 0.001 in Adam.
    const double dUnbiased = dRate * std::sqrt(1 - std::pow(0.999, m_nSteps)) / (1 - std::pow(0.9, m_nSteps));
    for (Parameters *pLayer : {&m_first, &m_second, &m_hidden, &m_last})
        Adam(*pLayer, float(dUnbiased), float(dRate * DECAY));
}

std::string Learner::Record() const
{
    std::string record = "cnn";
    Put(record, {1, 6});
    Shape shape = {GRID_SIDE, GRID_SIDE, 1};
    for (const Parameters *pLayer : {&m_first, &m_second}) {
        const Shape convolved = {shape.nRows, shape.nColumns, pLayer->nUnits};
        PutLayer(record, MRD_LAYER_CONV, shape, convolved, {pLayer->nUnits, KERNEL, KERNEL, MRD_ACT_RELU});
        PutWeights(record, *pLayer, pLayer->nUnits);
        shape = {shape.nRows / 2, shape.nColumns / 2, pLayer->nUnits};
        PutLayer(record, MRD_LAYER_POOL, convolved, shape, {MRD_POOL_MAX, 2, 2});
    }
    // The full layer takes the features row by row, then by column and channel, the order in which
    // FeatureAt lays them out.
    PutLayer(record, MRD_LAYER_FULL, shape, {HIDDEN_UNITS, 1, 1}, {MRD_ACT_RELU});
    PutWeights(record, m_hidden, HIDDEN_UNITS);
    PutLayer(record, MRD_LAYER_FULL, {HIDDEN_UNITS, 1, 1}, {m_nClasses, 1, 1}, {MRD_ACT_SOFTMAX});
    // Writes m_nClasses units, not m_last.nUnits, to agree with the shape put before them.
    PutWeights(record, m_last, m_nClasses);
    for (int i = 0; i < m_nClasses; ++i)
        Put(record, {i});
    return record;
}
