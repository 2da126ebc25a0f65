/*
 * Holds the calls that work on plain buffers against their counterparts that work on WTArray: both
 * get the same input and must give the same numbers. TestBuffer hands over memory in a chosen mode
 * and shows afterwards what the call left there. After the comparison, most tests go on to buffers
 * that are missing or one element short, and check that a refused call changes nothing. Pool
 * memory is asked for under one owner, which the fixture frees after each test.
 */
#include "image/wt/WTBuffers.h"

#include "image/wt/WTFourier.h"
#include "image/wt/WTMeasure.h"
#include "image/wt/WTPool.h"
#include "support/RandomBytes.h"
#include "support/ScarceMemory.h"

#include <cmath>
#include <gtest/gtest.h>
#include <numbers>
#include <vector>

namespace
{
using Bytes = std::vector<std::uint8_t>;
using Numbers = std::vector<std::int32_t>;

// The owner given to the array and buffer calls, so that their pool memory can be freed together.
constexpr std::uint64_t MINE = 1000;

// A buffer in each of the modes, and what it holds after the call.
template <class T> class TestBuffer
{
  public:
    // Fixed storage is filled with 77, which tells elements that a call has written from those it
    // left alone.
    explicit TestBuffer(int nMode, int nCount = 0) : m_fixed(std::size_t(nCount), T(77)), m_nMode(nMode)
    {
        // The capacity is counted in bytes, as WTBuffer wants it, while the constructor and
        // Capacity count elements.
        m_iCapacity = std::int32_t(m_fixed.size() * sizeof(T));
    }
    // A growable buffer passes the address of its pointer, so that the call can put a block there;
    // the other modes pass the storage itself. The capacity goes by address too and can change.
    // The result points into this object, which must outlive the call.
    operator WTBuffer()
    {
        return {m_nMode == WT_GROWABLE ? static_cast<void *>(&m_pBlock) : m_fixed.data(), &m_iCapacity, m_nMode};
    }
    // Doesn't check the count: the caller must not ask for more elements than the buffer holds.
    std::vector<T> Content(int nCount) const
    {
        const T *const pFirst = m_nMode == WT_GROWABLE ? static_cast<const T *>(m_pBlock) : m_fixed.data();
        return {pFirst, pFirst + nCount};
    }
    int Capacity() const { return m_iCapacity / int(sizeof(T)); }

  private:
    std::vector<T> m_fixed;
    void *m_pBlock = nullptr;
    std::int32_t m_iCapacity = 0;
    int m_nMode;
};

Numbers ToNumbers(const WTArray &array, int nCount)
{
    return {array.Data<std::int32_t>(), array.Data<std::int32_t>() + nCount};
}

class WTBuffers : public testing::Test
{
  protected:
    // Runs after a failed ASSERT as well, so the tests needn't free pool memory themselves. The
    // tests pass 0 or 1 as the first argument of their calls, so both are cleared.
    ~WTBuffers()
    {
        PoolFreeOwner(1, MINE);
        PoolFreeOwner(0, MINE);
    }
};
} // namespace

TEST_F(WTBuffers, FilterAsTheArraysDo)
{
    // With blocks of 2^6 = 64 samples these are less than a block, exactly one, one with 6 left
    // over, and three with 8 left over.
    for (int nCount : {5, 64, 70, 200}) {
        SCOPED_TRACE(nCount);
        Numbers sequence;
        for (std::uint8_t by : RandomBytes(std::size_t(nCount), 1))
            sequence.push_back(by);
        // Both calls filter in place, so each needs its own copy of the samples.
        Numbers filtered = sequence;
        WTArray array, aWork[5];
        array.cpBuf = reinterpret_cast<std::uint8_t *>(filtered.data());
        array.iDataNumber = nCount;
        for (WTArray &work : aWork)
            WTArrayInit(&work, MINE);
        ASSERT_EQ(WTObjectRunStatistics(0, &array, 6, 62, &aWork[0], &aWork[1], &aWork[2], &aWork[3], &aWork[4]), 0);

        // Three modes in one call: a growable buffer, a fixed one of exactly the needed size, and
        // a temporary one. The empty braces leave out the buffers that aren't wanted.
        TestBuffer<double> time(WT_GROWABLE), spectrum(4, 128), cosines(WT_TEMPORARY);
        ASSERT_EQ(WTFourierBandFilterBuffers(0, sequence.data(), nCount, 6, 62, time, spectrum, cosines, {}, {}, MINE),
                  WT_SUCCESS);
        EXPECT_EQ(sequence, filtered);
        // 64 complex numbers take 128 doubles.
        EXPECT_EQ(time.Capacity(), 128);
    }
    Numbers sequence = {1, 2, 3, 4};
    // Order 2 needs four complex numbers, eight doubles, so a buffer of seven is one short.
    TestBuffer<double> small(WT_FIXED, 7), none(WT_NOBUFFER), growable(WT_GROWABLE);
    const auto filter = [&](const WTBuffer &time, const WTBuffer &sines, int nOrder) {
        return WTFourierBandFilterBuffers(0, sequence.data(), 4, nOrder, 2, time, {}, {}, sines, {}, MINE);
    };
    EXPECT_EQ(filter(small, {}, 2), WT_BUFFERTOOSMALL);
    // The time buffer can grow here, so it is the fixed buffer for the sines that fails the call.
    EXPECT_EQ(filter(growable, small, 3), WT_BUFFERTOOSMALL);
    EXPECT_EQ(filter(none, {}, 2), WT_PARAERROR);
    EXPECT_EQ(filter(growable, {}, 0), WT_PARAERROR);
    // 2^40 complex numbers must be reported as a lack of memory, not as a bad argument.
    EXPECT_EQ(filter(growable, {}, 40), WT_LOWMEMORY);
    // The samples are filtered in place, so each refusal has to come before the first of them is
    // written.
    EXPECT_EQ(sequence, Numbers({1, 2, 3, 4}));
}

TEST_F(WTBuffers, MeasureAsTheArraysDo)
{
    constexpr int WIDTH = 50, HEIGHT = 40;
    const Bytes pixels = RandomBytes(WIDTH * HEIGHT, 5, {0, 128, 128});
    WTImage image;
    image.pPixels = const_cast<std::uint8_t *>(pixels.data());
    image.iWidth = image.iBytesPerLine = WIDTH;
    image.iHeight = HEIGHT;
    const WTBox box = {3, 45, 5, 30};
    for (int nAngle : {0, 90000, 20000, 70000, 110000, 170000, -45000, 270000}) {
        SCOPED_TRACE(nAngle);
        WTArray aArrays[4];
        for (WTArray &array : aArrays)
            WTArrayInit(&array, MINE);
        ASSERT_EQ(
            WTMeasureObjectAtAngle(&image, &box, nAngle, 128, &aArrays[0], &aArrays[1], &aArrays[2], &aArrays[3], 3),
            WT_SUCCESS);
        // The pixels are made from 0 and 128, so counting those equal to 128 and counting those
        // other than 0 must agree with the one array result. The third case counts no pixels and
        // asks for the shifts alone.
        for (const auto &[byValue, nTest] : {std::pair(128, WT_COUNTEQUAL), {0, WT_COUNTOTHERS}, {0, 0}}) {
            // Without a test the first profile has no buffer at all, which is accepted here but
            // refused below, where pixels are counted.
            TestBuffer<std::int32_t> a(nTest ? WT_GROWABLE : WT_NOBUFFER), shiftsA(WT_FIXED, 200), b(WT_FIXED, 200),
                shiftsB(WT_GROWABLE);
            std::int32_t aiCounts[4];
            ASSERT_EQ(WTMeasureObjectAtAngleBuffers(0, pixels.data(), WIDTH, &box, nAngle, std::uint8_t(byValue), nTest,
                                                    {a, &aiCounts[0], shiftsA, &aiCounts[1]},
                                                    {b, &aiCounts[2], shiftsB, &aiCounts[3]}, 3, MINE),
                      WT_SUCCESS);
            // The counts are passed in the order of the arrays: profile and shifts of the first
            // set, then of the second.
            for (int i = 0; i < 4; ++i)
                ASSERT_EQ(aiCounts[i], aArrays[i].iDataNumber);
            if (nTest) {
                EXPECT_EQ(a.Content(aiCounts[0]), ToNumbers(aArrays[0], aiCounts[0]));
                EXPECT_EQ(b.Content(aiCounts[2]), ToNumbers(aArrays[2], aiCounts[2]));
            } else {
                // The buffer held 77 before, so the zeros show that the call cleared it to its
                // full capacity although it counted nothing.
                EXPECT_EQ(b.Content(200), Numbers(200, 0));
            }
            EXPECT_EQ(shiftsA.Content(aiCounts[1]), ToNumbers(aArrays[1], aiCounts[1]));
            EXPECT_EQ(shiftsB.Content(aiCounts[3]), ToNumbers(aArrays[3], aiCounts[3]));
        }
    }
    // The box is inclusive: columns 3 to 45 make 43 numbers, which fit, but rows 5 to 30 make 26
    // shifts, and there is room for 25.
    TestBuffer<std::int32_t> a(WT_FIXED, 43), shifts(WT_FIXED, 25), none(WT_NOBUFFER);
    std::int32_t iCount = -1, iShifts = -1;
    const auto measure = [&](const WTBuffer &profile, const WTBuffer &lines) {
        return WTMeasureObjectAtAngleBuffers(0, pixels.data(), WIDTH, &box, 90000, 0, WT_COUNTEQUAL,
                                             {profile, &iCount, lines, &iShifts}, {}, 1, MINE);
    };
    EXPECT_EQ(measure(a, shifts), WT_BUFFERTOOSMALL); // one row is missing
    EXPECT_EQ(measure(none, shifts), WT_PARAERROR);
    EXPECT_EQ(measure(a, none), WT_PARAERROR);
    // The profile had enough room and still must not be written when the shifts don't fit.
    EXPECT_EQ(a.Content(43), Numbers(43, 77));
    // Both counts started at -1, so a refused call has to leave them alone as well.
    EXPECT_EQ(iCount + iShifts, -2);
}

TEST_F(WTBuffers, ExtractAsTheArraysDo)
{
    // Three pixels a row. From the top left the zeros go on across corners, to the middle of the
    // second row and the right end of the first. The two zeros in the last row are cut off by a
    // full row of 128 and must not become 9.
    const Bytes before = {0, 128, 0, 128, 0, 128, 128, 128, 128, 0, 0, 128};
    const Bytes after = {9, 128, 9, 128, 9, 128, 128, 128, 128, 0, 0, 128};
    void *pA = nullptr, *pB = nullptr;
    std::int32_t iA = 0, iB = 0;
    WTObjectBox box;
    // The temporary mode has to come first: the growable one leaves blocks in pA and pB, and the
    // check for a null pointer would then fail.
    for (int nMode : {WT_TEMPORARY, WT_GROWABLE}) {
        Bytes pixels = before;
        const auto extract = [&](int x, int y, int nModeGiven) {
            return WTExtractObjectBuffers(0, PackedView(pixels.data(), 3, 4), x, y, 9, &box, &pA, &iA, &pB, &iB,
                                          nModeGiven, MINE);
        };
        EXPECT_EQ(extract(0, 0, WT_FIXED), WT_PARAERROR);
        EXPECT_EQ(extract(0, 0, nMode), WT_SUCCESS);
        EXPECT_EQ(pixels, after);
        EXPECT_EQ(box.iPixelNum, 3);
        // The size is reported in both modes, even where the block itself isn't handed over.
        EXPECT_GE(iA, 3 * 16);
        EXPECT_EQ(pA != nullptr, nMode == WT_GROWABLE);
        // The start pixel is 9 by now, so there is no object left to find there.
        EXPECT_EQ(extract(0, 0, nMode), WT_NOTFOUND);
        EXPECT_EQ(pixels, after);
    }
}

TEST_F(WTBuffers, ProjectAsTheArraysDo)
{
    constexpr int WIDTH = 31, HEIGHT = 23;
    const Bytes pixels = RandomBytes(WIDTH * HEIGHT, 5);
    WTImage image;
    image.pPixels = const_cast<std::uint8_t *>(pixels.data());
    image.iWidth = image.iBytesPerLine = WIDTH;
    image.iHeight = HEIGHT;
    image.byBitsPerPixel = 8;
    const WTBox all = {0, WIDTH - 1, 0, HEIGHT - 1};
    // Lives across the angles on purpose: the capacity must match the image of each angle,
    // although a block from the angle before is handed in.
    TestBuffer<std::uint8_t> growable(WT_GROWABLE);
    for (int nAngle : {0, 90000, 20000, 70000, 110000, 170000}) {
        SCOPED_TRACE(nAngle);
        WTImageBuffer sheared;
        WTArray shifts;
        WTArrayInit(&sheared.pixels, MINE);
        WTArrayInit(&shifts, MINE);
        // Uses 1 as its first argument where the buffer call below uses 0.
        ASSERT_EQ(WTProjectObjectAtAngle(1, &image, &all, nAngle, &sheared, &shifts, 200), WT_SUCCESS);
        const int nBytes = sheared.iWidth * sheared.iHeight;

        TestBuffer<std::int32_t> lines(WT_FIXED, 100);
        std::int32_t iWidth = 0, iHeight = 0;
        ASSERT_EQ(WTProjectObjectAtAngleBuffers(0, PackedView(pixels.data(), WIDTH, HEIGHT), nAngle, growable, &iWidth,
                                                &iHeight, lines, 200, MINE),
                  WT_SUCCESS);
        EXPECT_EQ(iWidth, sheared.iWidth);
        EXPECT_EQ(iHeight, sheared.iHeight);
        EXPECT_EQ(growable.Capacity(), nBytes);
        EXPECT_EQ(growable.Content(nBytes), Bytes(sheared.pPixels, sheared.pPixels + nBytes));
        EXPECT_EQ(lines.Content(HEIGHT), ToNumbers(shifts, HEIGHT));

        // One byte too few counts as a lack of memory in this call, not as WT_BUFFERTOOSMALL as in
        // the measuring and filtering calls.
        TestBuffer<std::uint8_t> small(WT_FIXED, nBytes - 1), none(WT_NOBUFFER);
        EXPECT_EQ(WTProjectObjectAtAngleBuffers(0, PackedView(pixels.data(), WIDTH, HEIGHT), nAngle, small, &iWidth,
                                                &iHeight, lines, 200, MINE),
                  WT_LOWMEMORY);
        EXPECT_EQ(small.Content(nBytes - 1), Bytes(std::size_t(nBytes - 1), 77));
        EXPECT_EQ(WTProjectObjectAtAngleBuffers(0, PackedView(pixels.data(), WIDTH, HEIGHT), nAngle, none, &iWidth,
                                                &iHeight, lines, 200, MINE),
                  WT_PARAERROR);
    }
}

// The expected values are summed up from the definition, for lengths that are no power of two.
// Forward turns by a positive angle and divides by the length; inverse turns back and doesn't
// divide. With the ten real values, number 0 of the forward result is their sum, 17, divided by
// 10.
TEST_F(WTBuffers, TransformAnyLength)
{
    const std::vector<double> in = {3, -1, 4, 1, -5, 9, 2, 6, -5, 3};
    for (int nForm : {WT_REALVALUES, WT_COMPLEXVALUES})
        for (int nDirection : {WT_FORWARD, WT_INVERSE, 3}) {
            // The same ten doubles serve as ten real values or as five pairs of real and imaginary
            // part.
            const int nLength = nForm == WT_REALVALUES ? 10 : 5;
            double *pOut = nullptr;
            ASSERT_EQ(WTDirectFourierTransform(0, in.data(), &pOut, nLength, nDirection, nForm, MINE), WT_SUCCESS);
            for (int k = 0; k < nLength; ++k) {
                double dReal = 0, dImaginary = 0;
                // For the unknown direction 3 nothing is summed: the call succeeds, and its result
                // must be zeros.
                for (int m = 0; m < nLength && nDirection != 3; ++m) {
                    const double dRe = in[std::size_t(nForm == WT_REALVALUES ? m : 2 * m)],
                                 dIm = nForm == WT_REALVALUES ? 0 : in[std::size_t(2 * m + 1)];
                    const double dAngle = (nDirection == WT_FORWARD ? 2 : -2) * std::numbers::pi * k * m / nLength;
                    // The product of the complex value and cos + i sin, split into its two parts.
                    dReal += dRe * std::cos(dAngle) - dIm * std::sin(dAngle);
                    dImaginary += dRe * std::sin(dAngle) + dIm * std::cos(dAngle);
                }
                const double dScale = nDirection == WT_FORWARD ? 1.0 / nLength : 1.0;
                // The output is complex for both forms, so even real input needs two doubles for
                // each value.
                EXPECT_NEAR(pOut[2 * k], dReal * dScale, 1e-12);
                EXPECT_NEAR(pOut[2 * k + 1], dImaginary * dScale, 1e-12);
            }
        }
    EXPECT_EQ(WTDirectFourierTransform(0, in.data(), nullptr, 10, WT_FORWARD, WT_REALVALUES, MINE), WT_PARAERROR);
}

TEST_F(WTBuffers, SayWhenMemoryIsShort)
{
    Bytes pixels(100);
    Numbers sequence(8);
    double *pOut = nullptr;
    std::int32_t iWidth, iHeight, iA = 0, iB = 0;
    void *pA = nullptr, *pB = nullptr;
    WTObjectBox box;
    const WTBox all = {0, 9, 0, 9};
    for (int nMode : {WT_GROWABLE, WT_TEMPORARY}) {
        TestBuffer<double> buffer(nMode);
        // Made anew in each round, after the buffer, so that the shortage is over before the
        // buffer goes away.
        const ScarceMemory memory(0);
        EXPECT_EQ(WTFourierBandFilterBuffers(0, sequence.data(), 8, 2, 1, buffer, {}, {}, {}, {}, MINE), WT_LOWMEMORY);
        EXPECT_EQ(WTMeasureObjectAtAngleBuffers(0, pixels.data(), 10, &all, 0, 0, WT_COUNTEQUAL,
                                                {buffer, &iA, buffer, &iB}, {}, 1, MINE),
                  WT_LOWMEMORY);
        EXPECT_EQ(WTProjectObjectAtAngleBuffers(0, PackedView(pixels.data(), 10, 10), 0, buffer, &iWidth, &iHeight,
                                                buffer, 0, MINE),
                  WT_LOWMEMORY);
        EXPECT_EQ(WTExtractObjectBuffers(0, PackedView(pixels.data(), 10, 10), 0, 0, 9, &box, &pA, &iA, &pB, &iB, nMode,
                                         MINE),
                  WT_LOWMEMORY);
        // The input is null, and still the shortage is what gets reported.
        EXPECT_EQ(WTDirectFourierTransform(0, nullptr, &pOut, 10, WT_FORWARD, WT_REALVALUES, MINE), WT_LOWMEMORY);
    }
    // The extraction would have painted the whole page with 9, so it must get its memory before it
    // changes a pixel.
    EXPECT_EQ(pixels, Bytes(100));
}
