/*
 * Checks measuring and cutting out a box of an image along an angle, by comparing the functions
 * with a plain model. The model works out how far each row or column moves, and the tests then
 * count or copy pixel by pixel with these shifts. The fixture supplies the random image, the
 * result arrays and a shared list of angles and boxes. Angles are in thousandths of a degree, and
 * box edges are inclusive.
 */
#include "image/wt/WTMeasure.h"

#include "image/wt/WTPool.h"
#include "support/ScarceMemory.h"

#include <cmath>
#include <gtest/gtest.h>
#include <random>
#include <vector>

namespace
{
using Numbers = std::vector<std::int32_t>;

constexpr std::uint64_t OWNER = 1000;

Numbers NumbersOf(const WTArray &array)
{
    return {array.Data<std::int32_t>(), array.Data<std::int32_t>() + array.iDataNumber};
}

// How far the lines of a box move, told step by step: the whole shift and, for the fraction, one pixel more from half
// on.
struct Shear {
    // The largest shift in whole pixels, and so how much longer than the box a profile or a
    // cut-out becomes.
    int nSpread = 0;
    // One entry for each row when rows move sideways, or for each column when columns move up or
    // down.
    Numbers shifts;
};

// The angle must already be folded into 0 to 179999. From 45000 up to, but not including, 135000
// the rows move; otherwise the columns do, which keeps the step from line to line at one pixel or
// less.
Shear ShearAt(int nAngle, int nRows, int nColumns)
{
    const double dTangent = std::tan(nAngle * 1.7453292519943296e-5);
    const bool bSteep = nAngle >= 45000 && nAngle < 135000;
    const int nLines = bSteep ? nRows : nColumns;
    Shear shear;
    if (nAngle == 0 || nAngle == 90000) {
        shear.shifts.assign(std::size_t(nLines), 0);
        return shear;
    }
    const double dDrift = bSteep ? nRows / dTangent : nColumns * dTangent;
    // The cast cuts toward zero, so half a pixel is added away from zero first: 100 rows at 60000
    // drift 57.7 pixels, which gives 58.
    const int nNear = int(dDrift >= 0 ? dDrift + 0.5 : dDrift - 0.5);
    shear.nSpread = std::abs(nNear);
    // With a positive drift the first line starts at the far end and later ones move back, so
    // shifts never fall below 0 in either direction.
    const int nStart = dDrift >= 0 ? nNear : 0;
    int nStep = 0;
    // The step is kept as a positive whole number of 1/100000 pixel, cut and not rounded; the
    // shifts depend on this exact value.
    if (bSteep)
        nStep = nAngle < 90000 ? int(100000 / dTangent) : int(-100000 / dTangent);
    else
        nStep = nAngle < 45000 ? int(dTangent * 100000) : int(-dTangent * 100000);
    // Starting one step back gives the first line the fraction 0. At 60000 with 100 rows the step
    // is 57735, and the fractions run 0, 57735, 15470 after a carry, 73205, which gives the shifts
    // 58, 57, 57, 56.
    int nFraction = -nStep, nMoved = 0;
    for (int i = 0; i < nLines; ++i) {
        nFraction += nStep;
        // One subtraction is enough, because a step is at most 100000.
        if (nFraction >= 100000) {
            nFraction -= 100000;
            ++nMoved;
        }
        const int nShift = nMoved + (nFraction >= 50000 ? 1 : 0);
        shear.shifts.push_back(dDrift >= 0 ? nStart - nShift : nShift);
    }
    return shear;
}

// A line looks the same after half a turn, so -45000 becomes 135000 and 270000 becomes 90000.
int Fold(int nAngle)
{
    while (nAngle < 0)
        nAngle += 180000;
    while (nAngle >= 180000)
        nAngle -= 180000;
    return nAngle;
}

// A padded image of random bytes.
class WTMeasure : public testing::Test
{
  protected:
    WTMeasure()
    {
        // The 10 bytes of padding in each row are random too, so a read past the width changes the
        // counts.
        for (std::uint8_t &byPixel : m_pixels)
            byPixel = std::uint8_t(m_random());
        m_image.pPixels = m_pixels.data();
        m_image.iWidth = 80;
        m_image.iBytesPerLine = 90;
        m_image.iHeight = 100;
        m_image.byBitsPerPixel = 8;
        m_image.wXRes = 300;
        for (WTArray &array : m_aArrays)
            WTArrayInit(&array, OWNER);
        WTArrayInit(&m_out.pixels, OWNER);
    }
    void TearDown() override { PoolFreeOwner(1, OWNER); }

    // The arrays receive, in this order, the steep profile, its shifts, the flat profile and its
    // shifts.
    int Measure(const WTBox &box, int nAngle, std::uint8_t byMask)
    {
        return WTMeasureObjectAtAngle(&m_image, &box, nAngle, byMask, &m_aArrays[0], &m_aArrays[1], &m_aArrays[2],
                                      &m_aArrays[3], WT_STEEPPROFILE | WT_FLATPROFILE);
    }

    // 200 is the value for output pixels that no box pixel lands on.
    int Project(const WTBox &box, int nAngle, WTArray *pShifts)
    {
        return WTProjectObjectAtAngle(1, &m_image, &box, nAngle, &m_out, pShifts, 200);
    }

    // The fixed angles sit on and beside the limits where the moving direction changes, and
    // include some that are negative or beyond a full turn.
    std::vector<std::pair<int, WTBox>> Cases()
    {
        std::vector<std::pair<int, WTBox>> cases;
        const WTBox all{0, 79, 0, 99};
        for (int nAngle : {0, 1, 700, 44999, 45000, 60000, 89999, 90000, 90001, 134999, 135000, 179999, 180000, 270000,
                           -45000, -180000, -1000000000, 2000000000})
            cases.push_back({nAngle, all});
        for (int i = 0; i < 300; ++i) {
            // Each remainder leaves room up to the edge: from x = 70 the right side is at most 70
            // + 9 = 79.
            const int x = int(m_random() % 80), y = int(m_random() % 100);
            cases.push_back(
                {int(m_random() % 720000) - 360000,
                 {x, x + int(m_random() % (80u - unsigned(x))), y, y + int(m_random() % (100u - unsigned(y)))}});
        }
        return cases;
    }

    // The fixed seed repeats the same pixels and boxes in each run. It must stay declared before
    // the constructor body draws from it.
    std::mt19937 m_random{1};
    std::vector<std::uint8_t> m_pixels = std::vector<std::uint8_t>(90 * 100);
    WTImage m_image;
    WTImageBuffer m_out;
    WTArray m_aArrays[4];
};
} // namespace

TEST_F(WTMeasure, FindsPointsAlongAnAngle)
{
    // Angles count by full turns here, so -60000 and 300000 agree. Opposite ways aren't exact
    // mirrors: 30000 gives (139, 80), but 210000 gives (-138, -79). Keep these values as they are
    // when changing the rounding.
    const struct {
        int nAngle, nLength;
        WTPoint way;
    } WAYS[] = {
        {0, 254, {160, 0}},        {90000, 254, {0, 160}},    {45000, 254, {113, 113}},  {30000, 254, {139, 80}},
        {120000, 254, {-80, 139}}, {150000, 254, {-138, 79}}, {-60000, 254, {79, -138}}, {210000, 254, {-138, -79}},
        {270000, 254, {0, -159}},  {300000, 254, {79, -138}}, {45000, 0, {0, 0}},        {90000, 1, {0, 0}},
    };
    const WTPoint start{1000, 2000};
    for (const auto &c : WAYS) {
        SCOPED_TRACE(c.nAngle);
        WTPoint end;
        ASSERT_EQ(WTPointAlongAngle(&start, &end, c.nAngle, c.nLength), WT_SUCCESS);
        EXPECT_EQ(end.x - start.x, c.way.x);
        EXPECT_EQ(end.y - start.y, c.way.y);
    }
    EXPECT_EQ(WTPointAlongAngle(&start, nullptr, 0, 254), WT_PARAERROR);
}

TEST_F(WTMeasure, CountsAlongTheAngleAndAcross)
{
    for (const auto &[nAngle, box] : Cases()) {
        SCOPED_TRACE(nAngle);
        constexpr std::uint8_t MASK = 0x30;
        const int nWidth = box.iRight - box.iLeft + 1, nHeight = box.iBottom - box.iTop + 1;
        // The two directions are at right angles, so exactly one is steep, and the steep one is
        // reported first whichever was asked for. Angle 1 gives 1 and 90001, which are then
        // swapped.
        int nSteep = Fold(nAngle), nFlat = Fold(nSteep + 90000);
        if (nSteep < 45000 || nSteep >= 135000)
            std::swap(nSteep, nFlat);
        const Shear steep = ShearAt(nSteep, nHeight, nWidth), flat = ShearAt(nFlat, nHeight, nWidth);
        Numbers steepProfile(std::size_t(nWidth + steep.nSpread)), flatProfile(std::size_t(nHeight + flat.nSpread));
        for (int y = 0; y < nHeight; ++y) {
            for (int x = 0; x < nWidth; ++x) {
                // A pixel counts once if it has at least one bit of the mask, however many match.
                const bool bCounts = m_image.Row(box.iTop + y)[box.iLeft + x] & MASK;
                // The checked access makes a shift beyond the spread fail here instead of writing
                // past the profile.
                steepProfile.at(std::size_t(steep.shifts[std::size_t(y)] + x)) += bCounts;
                flatProfile.at(std::size_t(flat.shifts[std::size_t(x)] + y)) += bCounts;
            }
        }
        ASSERT_EQ(Measure(box, nAngle, MASK), WT_SUCCESS);
        ASSERT_EQ(NumbersOf(m_aArrays[0]), steepProfile);
        ASSERT_EQ(NumbersOf(m_aArrays[1]), steep.shifts);
        ASSERT_EQ(NumbersOf(m_aArrays[2]), flatProfile);
        ASSERT_EQ(NumbersOf(m_aArrays[3]), flat.shifts);
    }
}

TEST_F(WTMeasure, CutsOutAShearedBox)
{
    for (const auto &[nAngle, box] : Cases()) {
        SCOPED_TRACE(nAngle);
        const int nWidth = box.iRight - box.iLeft + 1, nHeight = box.iBottom - box.iTop + 1, nFolded = Fold(nAngle);
        const Shear shear = ShearAt(nFolded, nHeight, nWidth);
        const bool bSteep = nFolded >= 45000 && nFolded < 135000;
        // Moved rows widen the cut-out, and moved columns make it taller; never both.
        const int nOutWidth = nWidth + (bSteep ? shear.nSpread : 0),
                  nOutHeight = nHeight + (bSteep ? 0 : shear.nSpread);
        std::vector<std::uint8_t> expected(std::size_t(nOutWidth * nOutHeight), 200);
        for (int y = 0; y < nHeight; ++y) {
            for (int x = 0; x < nWidth; ++x) {
                const int xOut = x + (bSteep ? shear.shifts[std::size_t(y)] : 0);
                const int yOut = y + (bSteep ? 0 : shear.shifts[std::size_t(x)]);
                expected.at(std::size_t(yOut * nOutWidth + xOut)) = m_image.Row(box.iTop + y)[box.iLeft + x];
            }
        }
        // Odd angles ask for the shifts and even ones pass null, so both ways are covered.
        ASSERT_EQ(Project(box, nAngle, nAngle % 2 ? &m_aArrays[0] : nullptr), WT_SUCCESS);
        ASSERT_EQ(std::vector(m_out.pPixels, m_out.pPixels + m_out.pixels.iDataNumber), expected);
        // The rows of the result follow each other without padding, and the resolution comes from
        // the source.
        ASSERT_EQ(std::vector({m_out.iWidth, m_out.iBytesPerLine, m_out.iHeight, std::int32_t(m_out.wXRes)}),
                  std::vector({nOutWidth, nOutWidth, nOutHeight, 300}));
        if (nAngle % 2) {
            Numbers shifts = NumbersOf(m_aArrays[0]);
            // Only one entry per line of the box is compared, so the array may hold more.
            shifts.resize(shear.shifts.size());
            ASSERT_EQ(shifts, shear.shifts);
        }
    }
}

TEST_F(WTMeasure, AnswersAnEmptyBoxWithNothing)
{
    // A right edge one below the left means width 0. The pixel pointer is null, so no pixel may be
    // read.
    const WTBox empty{0, -1, 0, -1};
    m_image.pPixels = nullptr;
    EXPECT_EQ(Measure(empty, 1000, 255), WT_SUCCESS);
    EXPECT_EQ(m_aArrays[0].iDataNumber, 0);
    EXPECT_EQ(Project(empty, 1000, nullptr), WT_SUCCESS);
    EXPECT_EQ(m_out.iWidth, 0);
}

TEST_F(WTMeasure, RefusesBadArguments)
{
    const WTBox box{0, 9, 0, 9};
    EXPECT_EQ(WTProjectObjectAtAngle(1, &m_image, &box, 0, nullptr, nullptr, 0), WT_PARAERROR);
    m_image.byBitsPerPixel = 1;
    EXPECT_EQ(Project(box, 0, nullptr), WT_NOTSUPPORT);
    m_image.byBitsPerPixel = 8;
    // The same unknown allocation mode gives different codes: WT_PARAERROR when projecting,
    // WT_BADVALUE when measuring.
    m_aArrays[0].iAllocMode = 3;
    EXPECT_EQ(Project(box, 0, &m_aArrays[0]), WT_PARAERROR);
    EXPECT_EQ(Measure(box, 0, 1), WT_BADVALUE);
    const ScarceMemory memory(0);
    EXPECT_EQ(Project(box, 0, nullptr), WT_LOWMEMORY);
    EXPECT_EQ(Project(box, 0, &m_aArrays[1]), WT_LOWMEMORY);
}
