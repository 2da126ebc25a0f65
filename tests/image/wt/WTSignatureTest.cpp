/*
 * Checks the steps that turn a contour into a comparable row of numbers: distances from the mean
 * point, resampling to a fixed count with a given maximum, and magnitudes of complex numbers
 * relative to the first; also the rotation of points. The fixture lends the functions an input
 * array over its own values and collects results in m_out, whose pool blocks go back in TearDown.
 * Resampling depends on the state of m_out and changes it.
 */
#include "image/wt/WTSignature.h"

#include "image/wt/WTPool.h"
#include "support/ScarceMemory.h"

#include <algorithm>
#include <cmath>
#include <gtest/gtest.h>
#include <numbers>
#include <vector>

namespace
{
constexpr std::uint64_t OWNER = OWNER_AOContourRotatedExtent;
// The mean is (1, 1), and each corner is the square root of 2 away from it.
constexpr WTPoint SQUARE[] = {{0, 0}, {2, 0}, {2, 2}, {0, 2}};

using Values = std::vector<double>;

Values ValuesOf(const WTArray &array)
{
    return {array.Data<double>(), array.Data<double>() + array.iDataNumber};
}

class WTSignature : public testing::Test
{
  protected:
    WTSignature()
    {
        WTArrayInit(&m_out, OWNER);
        m_out.ullState = WT_TORESAMPLE;
    }
    void TearDown() override { PoolFreeOwner(0, OWNER); }

    // The values as an array of the caller's.
    const WTArray *In(Values values)
    {
        m_values = std::move(values);
        // This points into m_values, so the next call of In replaces the input of the one before.
        m_in.cpBuf = reinterpret_cast<std::uint8_t *>(m_values.data());
        m_in.iDataNumber = int(m_values.size());
        return &m_in;
    }

    Values Resample(const Values &values, int nCount, double dMaximum)
    {
        m_out.iDataNumber = nCount;
        m_out.dMaximum = dMaximum;
        // A finished call leaves WT_RESAMPLED, so the state must be set anew each time.
        m_out.ullState = WT_TORESAMPLE;
        EXPECT_EQ(WTResampleSequence(&m_out, In(values)), WT_SUCCESS);
        EXPECT_EQ(m_out.ullState, WT_RESAMPLED);
        return ValuesOf(m_out);
    }

    Values m_values;
    WTArray m_in;
    WTSequence m_out;
    WTPointMeanRecord m_mean;
};
} // namespace

TEST_F(WTSignature, MeasuresDistancesFromTheMean)
{
    m_mean.iScale = 128;
    EXPECT_EQ(WTCentroidDistances(SQUARE, 4, &m_mean, &m_out), WT_SUCCESS);
    EXPECT_EQ(ValuesOf(m_out), Values(4, std::sqrt(2.0)));
    EXPECT_EQ(m_mean.iScaledX, 128);

    m_out.dFactor = 2.0;
    m_mean.dX = m_mean.dY = 0.0; // computed already, so it stays
    EXPECT_EQ(WTCentroidDistances(SQUARE, 2, &m_mean, &m_out), WT_SUCCESS);
    // Measured from (0, 0), the first two corners are 0 and 2 away, and the factor 2 makes 0 and
    // 4.
    EXPECT_EQ(ValuesOf(m_out), Values({0, 4}));

    EXPECT_EQ(WTCentroidDistances(SQUARE, 0, &m_mean, &m_out), WT_NOTFOUND);
    EXPECT_EQ(WTCentroidDistances(SQUARE, -1, &m_mean, &m_out), WT_PARAERROR);
    EXPECT_EQ(WTCentroidDistances(SQUARE, 4, &m_mean, nullptr), WT_PARAERROR);
    EXPECT_EQ(WTPointMean(nullptr, 4, &m_mean), WT_PARAERROR);
    EXPECT_EQ(m_mean.uComputed, 0u);
}

TEST_F(WTSignature, MeasuresTheDistancesOfAList)
{
    WTNode aNodes[] = {{0, 0, &aNodes[1]}, {2, 0, &aNodes[2]}, {2, 2, &aNodes[3]}, {0, 2, nullptr}};
    // With this mean and a count of 0, the function finds the mean and the number of points
    // itself.
    WTDoublePoint mean{-1.0, 0.0};
    int nPoints = 0;
    double *pdOut = nullptr;
    ASSERT_EQ(WTCentroidDistancesList(0, aNodes, &mean, &nPoints, &pdOut, OWNER), WT_SUCCESS);
    EXPECT_EQ(Values(pdOut, pdOut + nPoints), Values(4, std::sqrt(2.0)));

    nPoints = 1;
    mean = {3.0, 4.0};
    ASSERT_EQ(WTCentroidDistancesList(0, aNodes, &mean, &nPoints, &pdOut, OWNER), WT_SUCCESS);
    EXPECT_EQ(pdOut[0], 5.0);
    // Just one point was asked for, so the second value is still the one from the call before: the
    // block is used again.
    EXPECT_EQ(pdOut[1], std::sqrt(2.0));

    nPoints = 0;
    EXPECT_EQ(WTCentroidDistancesList(0, aNodes, &mean, &nPoints, &pdOut, OWNER), WT_SUCCESS);
    EXPECT_EQ(pdOut, nullptr);
    EXPECT_EQ(WTCentroidDistancesList(0, aNodes, &mean, nullptr, &pdOut, OWNER), WT_PARAERROR);
}

TEST_F(WTSignature, Resamples)
{
    // The step is half a value, so every second sample is the mean of two neighbours. The last
    // lies between 4 and, round the end, 1, which gives 2.5 / 4 = 0.625.
    EXPECT_EQ(Resample({1, 2, 3, 4}, 8, 1.0), Values({0.25, 0.375, 0.5, 0.625, 0.75, 0.875, 1.0, 0.625}));
    EXPECT_EQ(Resample({1, 2, 3, 4}, 4, 8.0), Values({2, 4, 6, 8}));
    // The largest sample is scaled to the maximum, not the largest value: 7 turns into 10 and 2
    // into 2 * 10 / 7, though the contour itself reaches 10.
    EXPECT_EQ(Resample({2, 4, 6, 8, 10}, 2, 10.0), Values({2.0 / 0.7, 10.0})); // the first, and half-way from 6 to 8
    // A contour of zeros has no maximum to divide by and stays 0.
    EXPECT_EQ(Resample({0, 0, 0}, 5, 128.0), Values(5, 0.0));
    for (int nCount = 1; nCount < 400; ++nCount) {
        Values contour;
        for (int i = 0; i < nCount; ++i)
            contour.push_back(std::sqrt(100.0 + i * 37 % 101));
        const Values samples = Resample(contour, 128, 128.0);
        ASSERT_EQ(*std::max_element(samples.begin(), samples.end()), 128.0);
    }

    m_out.ullState = 1;
    EXPECT_EQ(WTResampleSequence(&m_out, In({1, 2})), WT_BADVALUE);
    m_out.ullState = WT_TORESAMPLE;
    EXPECT_EQ(WTResampleSequence(&m_out, In({})), WT_BADVALUE);
    EXPECT_EQ(WTResampleSequence(nullptr, In({1})), WT_PARAERROR);
}

TEST_F(WTSignature, NormalisesMagnitudes)
{
    EXPECT_EQ(WTNormaliseTo10000(In({3, 4, 0, 5, 6, 8}), &m_out), WT_SUCCESS);
    // The pairs have the magnitudes 5, 5 and 10, and the first of them becomes 10000.
    EXPECT_EQ(ValuesOf(m_out), Values({10000, 10000, 20000}));
    EXPECT_EQ(WTNormaliseTo10000(In({0, 0, 0, 5}), &m_out), WT_ZEROREFERENCE);
    EXPECT_EQ(WTNormaliseTo10000(In({}), &m_out), WT_ZEROREFERENCE);
    // After the two failures the output still holds the earlier result.
    EXPECT_EQ(ValuesOf(m_out), Values({10000, 10000, 20000}));
    EXPECT_EQ(WTComplexMagnitudes(In({3, 4, 0, 5}), &m_out), WT_SUCCESS);
    EXPECT_EQ(ValuesOf(m_out), Values({5, 5}));
    EXPECT_EQ(WTComplexMagnitudes(In({3, 4}), nullptr), WT_PARAERROR);
}

TEST_F(WTSignature, RotatesPoints)
{
    const WTPoint aPoints[] = {{1, 0}, {3, 4}};
    WTDoublePoint *pOut = nullptr;
    ASSERT_EQ(WTRotatePoints(aPoints, 2, 90.0, &pOut), WT_SUCCESS);
    // The cosine of 90 degrees comes out near 0 in floating point, not exactly 0, hence the
    // tolerance.
    EXPECT_NEAR(pOut[0].x, 0.0, 1e-15);
    EXPECT_NEAR(pOut[0].y, 1.0, 1e-15);
    EXPECT_NEAR(pOut[1].x, -4.0, 1e-15);
    EXPECT_NEAR(pOut[1].y, 3.0, 1e-15);
    EXPECT_EQ(WTRotatePoints(aPoints, 0, 90.0, &pOut), WT_NOTFOUND);
    EXPECT_EQ(WTRotatePoints(aPoints, -1, 90.0, &pOut), WT_PARAERROR);
    const ScarceMemory memory(0);
    pOut = nullptr;
    EXPECT_EQ(WTRotatePoints(aPoints, 2, 90.0, &pOut), WT_LOWMEMORY);
}
