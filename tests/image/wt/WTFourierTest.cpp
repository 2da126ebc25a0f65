/*
 * Checks the fast Fourier transform and the band filter built on it. Transform is compared with
 * DirectTransform, which sums up the definition, and the filter with FilterByTheBook, which cuts
 * the samples into blocks and filters each of them through Transform. The filter test thus relies
 * on the transform being right, which the first test shows. The last test goes through bad
 * arguments and a lack of memory.
 */
#include "image/wt/WTFourier.h"

#include "image/wt/WTPool.h"
#include "support/ScarceMemory.h"

#include <algorithm>
#include <complex>
#include <gtest/gtest.h>
#include <numbers>
#include <random>
#include <vector>

namespace
{
using Complex = std::complex<double>;

constexpr std::uint64_t OWNER = 1000;

// The array borrows the memory of the vector, which must outlive it and keep its size. The number
// counts elements of T, so a complex value counts once.
template <class T> WTArray Wrap(std::vector<T> &values)
{
    WTArray array;
    array.cpBuf = reinterpret_cast<std::uint8_t *>(values.data());
    array.iDataNumber = int(values.size());
    return array;
}

std::vector<Complex> Transform(std::vector<Complex> values, int nOrder, int nDirection)
{
    WTArray in = Wrap(values), out;
    WTArrayInit(&out, OWNER);
    EXPECT_EQ(WTFourierTransform(0, &in, &out, nOrder, nDirection, WT_COMPLEXVALUES, nullptr, nullptr, nullptr),
              WT_SUCCESS);
    // The output is counted in doubles, two for each complex value: order 3 gives 16.
    EXPECT_EQ(out.iDataNumber, 2 << nOrder);
    // The result must be copied before the pool memory behind out is freed.
    const std::vector<Complex> result(out.Data<Complex>(), out.Data<Complex>() + (1 << nOrder));
    PoolFreeOwner(0, OWNER);
    return result;
}

std::vector<Complex> DirectTransform(const std::vector<Complex> &values)
{
    const double dSize = double(values.size());
    std::vector<Complex> result(values.size());
    for (std::size_t k = 0; k < values.size(); ++k) {
        // The remainder keeps the angle below a full turn, where it loses less precision: with 128
        // values, 127 * 127 = 16129 becomes 1.
        for (std::size_t i = 0; i < values.size(); ++i)
            result[k] += std::polar(1.0, -2 * std::numbers::pi * double(i * k % values.size()) / dSize) * values[i];
        // Dividing by the root in both directions makes the inverse give back the values without
        // further scaling.
        result[k] /= std::sqrt(dSize);
    }
    return result;
}

double Difference(const std::vector<Complex> &a, const std::vector<Complex> &b)
{
    // Different lengths count as a huge difference, so they fail any limit.
    double dMax = a.size() == b.size() ? 0.0 : 1e9;
    for (std::size_t i = 0; i < std::min(a.size(), b.size()); ++i)
        dMax = std::max(dMax, std::abs(a[i] - b[i]));
    return dMax;
}

// Keeps nKeep values in the middle of the spectrum and clears the rest. Of 64 values with nKeep =
// 62 the first kept is (64 - 62 + 1) / 2 = 1, so 0 and 63 go. With nKeep = 100 the range reaches
// beyond both ends, and everything stays.
void FilterBlock(std::int32_t *pSamples, int nSamples, int nFirstWritten, int nOrder, int nKeep)
{
    const int nSize = 1 << nOrder, nFirst = (nSize - nKeep + 1) / 2;
    std::vector<Complex> values(pSamples, pSamples + nSamples);
    // A block that is too short is filled up with zeros.
    values.resize(std::size_t(nSize));
    values = Transform(values, nOrder, WT_FORWARD);
    for (int i = 0; i < nSize; ++i) {
        if (i < nFirst || i >= nFirst + nKeep)
            values[std::size_t(i)] = 0.0;
    }
    values = Transform(values, nOrder, WT_INVERSE);
    // The samples before nFirstWritten take part in the transform but keep their values. The
    // conversion cuts off toward zero, and the filter must do just the same to match.
    for (int i = nFirstWritten; i < nSamples; ++i)
        pSamples[i] = int(values[std::size_t(i)].real());
}

// The rest has to be filtered first, while the samples before it are still unfiltered. With 70
// samples and blocks of 64 it uses samples 6 to 69 and writes 64 to 69; then the whole block 0 to
// 63 follows from its original values.
std::vector<std::int32_t> FilterByTheBook(std::vector<std::int32_t> samples, int nOrder, int nKeep)
{
    const int nSize = 1 << nOrder, nCount = int(samples.size()), nRest = nCount % nSize;
    if (nRest != 0 && nCount < nSize)
        FilterBlock(samples.data(), nCount, 0, nOrder, nKeep);
    else if (nRest != 0)
        FilterBlock(samples.data() + nCount - nSize, nSize, nSize - nRest, nOrder, nKeep);
    for (int i = 0; i < nCount / nSize; ++i)
        FilterBlock(samples.data() + i * nSize, nSize, 0, nOrder, nKeep);
    return samples;
}

std::vector<std::int32_t> Filter(std::vector<std::int32_t> samples, int nOrder, int nKeep)
{
    WTArray sequence = Wrap(samples);
    EXPECT_EQ(WTObjectRunStatistics(1, &sequence, nOrder, nKeep, nullptr, nullptr, nullptr, nullptr, nullptr),
              WT_SUCCESS);
    return samples;
}
} // namespace

TEST(WTFourier, TransformsThereAndBack)
{
    std::mt19937 random(1);
    std::uniform_real_distribution<double> value(-1.0, 1.0);
    // Order 0 is the smallest case, a single value that is its own spectrum.
    for (int nOrder : {0, 1, 2, 3, 7}) {
        SCOPED_TRACE(nOrder);
        std::vector<Complex> values(std::size_t(1) << nOrder);
        for (Complex &v : values)
            v = {value(random), value(random)};
        const std::vector<Complex> spectrum = Transform(values, nOrder, WT_FORWARD);
        EXPECT_LT(Difference(spectrum, DirectTransform(values)), 1e-13);
        EXPECT_LT(Difference(Transform(spectrum, nOrder, WT_INVERSE), values), 1e-14);

        double *pdOut = nullptr, *pdCosines = nullptr;
        const auto *pdIn = reinterpret_cast<const double *>(values.data());
        EXPECT_EQ(WTFourierTransformBuffers(2, pdIn, &pdOut, nOrder, WT_FORWARD, &pdCosines, nullptr, nullptr),
                  WT_SUCCESS);
        // The call on plain buffers must agree to the last bit, not just within a limit. The cast
        // relies on std::complex<double> being laid out as two doubles.
        EXPECT_TRUE(std::equal(spectrum.begin(), spectrum.end(), reinterpret_cast<Complex *>(pdOut)));
        EXPECT_EQ(pdCosines[0], 1.0);
        // This call takes no owner from its caller, so its blocks are freed under an owner of its
        // own.
        PoolFreeOwner(2, OWNER_WTFourierTransformBuffers);
    }
}

TEST(WTFourier, TakesRealValues)
{
    std::vector<double> ones(4, 1.0);
    WTArray in = Wrap(ones), out, work;
    WTArrayInit(&out, OWNER);
    WTArrayInit(&work, OWNER);
    ASSERT_EQ(WTFourierTransform(0, &in, &out, 2, WT_FORWARD, WT_REALVALUES, nullptr, nullptr, &work), WT_SUCCESS);
    // Four ones add up to 4, and divided by the root of 4 that makes 2 in the first value.
    EXPECT_EQ(std::vector(out.Data<double>(), out.Data<double>() + 8), std::vector<double>({2, 0, 0, 0, 0, 0, 0, 0}));
    EXPECT_EQ(work.iDataNumber, 8);
    PoolFreeOwner(0, OWNER);
}

TEST(WTFourier, FiltersBlockByBlock)
{
    // A constant has just value 0 in its spectrum, and the filter keeps 1 and 2 of the four, so
    // nothing is left.
    EXPECT_EQ(Filter({5, 5, 5, 5}, 2, 2), std::vector<std::int32_t>(4, 0));
    std::mt19937 random(1);
    // Below, at and above the block size of 64, with and without a rest.
    for (int nCount : {1, 5, 63, 64, 70, 128, 1000}) {
        SCOPED_TRACE(nCount);
        std::vector<std::int32_t> samples;
        for (int i = 0; i < nCount; ++i)
            samples.push_back(int(random() % 3000));
        // From nothing kept to more than the block has; 64 and 100 must both keep everything.
        for (int nKeep : {0, 1, 30, 62, 64, 100})
            ASSERT_EQ(Filter(samples, 6, nKeep), FilterByTheBook(samples, 6, nKeep)) << nKeep;
    }
}

TEST(WTFourier, RefusesBadArguments)
{
    std::vector<double> values(4);
    std::vector<std::int32_t> samples{1, 2, 3};
    WTArray in = Wrap(values), out, sequence = Wrap(samples), empty, noMode;
    double *pdOut = nullptr;
    const auto transform = [&](const WTArray *pIn, WTArray *pOut, int nOrder, int nForm) {
        return WTFourierTransform(0, pIn, pOut, nOrder, WT_FORWARD, nForm, nullptr, nullptr, nullptr);
    };
    EXPECT_EQ(transform(&in, &out, -1, WT_REALVALUES), WT_PARAERROR);
    EXPECT_EQ(transform(nullptr, &out, 2, WT_REALVALUES), WT_PARAERROR);
    EXPECT_EQ(transform(&in, nullptr, 2, WT_REALVALUES), WT_PARAERROR);
    EXPECT_EQ(transform(&in, &out, 2, 3), WT_PARAERROR);
    EXPECT_EQ(transform(&in, &out, 31, WT_REALVALUES), WT_LOWMEMORY);
    EXPECT_EQ(WTFourierTransformBuffers(0, values.data(), nullptr, 1, 1, nullptr, nullptr, nullptr), WT_PARAERROR);
    // 2^27 complex numbers take 2^31 bytes, one more than a signed 32-bit number can hold.
    EXPECT_EQ(WTFourierTransformBuffers(0, values.data(), &pdOut, 27, 1, nullptr, nullptr, nullptr), WT_LOWMEMORY);

    const auto filter = [&](WTArray *pSequence, int nOrder, int nKeep, WTArray *pWork) {
        return WTObjectRunStatistics(1, pSequence, nOrder, nKeep, nullptr, nullptr, nullptr, nullptr, pWork);
    };
    EXPECT_EQ(filter(nullptr, 6, 62, nullptr), WT_PARAERROR);
    // A negative count is refused, while 0 is allowed and clears everything.
    EXPECT_EQ(filter(&sequence, 6, -1, nullptr), WT_PARAERROR);
    EXPECT_EQ(filter(&empty, 6, 62, nullptr), WT_BADVALUE);
    // The work array was never given to WTArrayInit, so it can't be used for memory.
    EXPECT_EQ(filter(&sequence, 6, 62, &noMode), WT_BADVALUE);
    const ScarceMemory memory(4);
    EXPECT_EQ(filter(&sequence, 6, 62, nullptr), WT_LOWMEMORY);
    EXPECT_EQ(samples, std::vector<std::int32_t>({1, 2, 3}));
    // What the call got before memory ran out must have been given back.
    EXPECT_EQ(ScarceMemory::Live(), 0);
}
