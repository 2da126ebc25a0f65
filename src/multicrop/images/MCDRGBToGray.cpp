// One byte a pixel from a colour scan, in which documents differ from the backing as much as they can.
#include "base/Threads.h"
#include "image/DebugImage.h"
#include "multicrop/images/Images.h"
#include "multicrop/Logs.h"
#include "platform/Vectors.h"

namespace multicrop
{
namespace
{
constexpr LogWording TO_GRAY =
    Tagged("\n =>In MCDRGBToGray <MCDRGBToGray> \n ", "\n <=Out MCDRGBToGray <MCDRGBToGray> \n ");
constexpr LogWording TO_LAB =
    Tagged("\n =>In MCDRGBToLabGray <MCDRGBToLabGray> \n ", "\n <=Out MCDRGBToLabGray <MCDRGBToLabGray> \n ");

// A pixel that is as dark as the backing but clearly coloured is lifted above it.
constexpr std::uint8_t BACKING_DARK = 40, CLEARLY_COLORED = 26, LIFT = 20;

// Computes both the darkest and the brightest channel for each pixel and lets a mask pick one, so
// the loop needs no branch. The order of the channels does not matter, but pColor must point at
// the first colour byte of a pixel, not at padding.
template <int BYTES>
VECTOR_FORMS void GrayRow(const std::uint8_t *pColor, std::uint8_t *pGray, int nWidth, bool bDarkest)
{
    const std::uint8_t byDarkestMask = bDarkest ? 255 : 0;
#pragma omp simd
    for (int x = 0; x < nWidth; ++x) {
        const std::uint8_t a = pColor[BYTES * x], b = pColor[BYTES * x + 1], c = pColor[BYTES * x + 2];
        const std::uint8_t byHigh = a > b ? a : b, byMax = byHigh > c ? byHigh : c;
        const std::uint8_t byLow = a < b ? a : b, byMin = byLow < c ? byLow : c;
        // Affects only the brightest-channel result. Channels 30, 2 and 5 differ by 28 and stay
        // below 40, so the pixel becomes 50. The highest lifted value is 39 + 20 = 59, so the byte
        // cannot overflow.
        const bool bLift = (std::uint8_t(byMax - byMin) >= CLEARLY_COLORED) & (byMax < BACKING_DARK);
        const std::uint8_t byBrightest = byMax + (bLift ? LIFT : 0);
        pGray[x] = (byMin & byDarkestMask) | (byBrightest & ~byDarkestMask);
    }
}

using Lab = std::array<int, 3>;

// A quick stand-in for CIE Lab: the luma of BT.709 and two colour differences round 128, all from 0 to 255.
Lab LabAt(const ConstPage &color, Point point)
{
    // Three bytes in a row are read from the red one on, so green and blue must follow it in
    // memory.
    const std::uint8_t *p = color.Row(point.y) + point.x * color.PixelBytes() + LayoutOf(color.format).nRed;
    // The luma weights add up to 65536, so white gives exactly 255. The largest sum of a colour
    // difference, 8394880 * 255, still fits 32 bits, and after the shift and the 128 it stays
    // within 0 to 255, which lets callers use it as a histogram index.
    return {(13933 * p[0] + 46871 * p[1] + 4732 * p[2]) >> 16,
            ((5467631 * p[0] - 8376186 * p[1] + 2908178 * p[2]) >> 24) + 128,
            ((2043680 * p[0] + 6351200 * p[1] - 8394880 * p[2]) >> 24) + 128};
}

// The mean colour of the quarter of the image in a corner, read in lines from this side on, up to the first pixel that
// stands out.
std::optional<Lab> MeanFromCorner(const ConstPage &color, Side side, int nMargin)
{
    constexpr int SAMPLE_STEP = 5;
    constexpr Lab TOLERANCE = {8, 4, 4};
    const Point size = {color.nWidth, color.nHeight};
    // Applied to both coordinates, so a start side reads from the corner at the origin and an end
    // side from the opposite one. With a size of 1000, distance 20 becomes 20 or 980; the limit
    // keeps distance 0 inside the image.
    const auto Inside = [&](int nSize, int nDistance) {
        return IsStart(side) ? nDistance : std::min(nSize - nDistance, nSize - 1);
    };

    std::optional<Lab> mean;
    std::array<std::int64_t, 3> sums = {};
    std::int64_t llCount = 0;
    // A margin of a quarter of the size or more leaves nothing to read, and the result is empty.
    for (int nLine = nMargin; nLine < size.Across(side) / 4; ++nLine)
        for (int nAlong = nMargin; nAlong < size.Along(side) / 4; nAlong += SAMPLE_STEP) {
            const Lab lab =
                LabAt(color, PointAt(side, Inside(size.Across(side), nLine), Inside(size.Along(side), nAlong)));
            const double dShare = 1.0 / double(++llCount);
            bool bStandsOut = false;
            mean.emplace();
            for (int i = 0; i < 3; ++i) {
                // The pixel joins the mean before it is compared, so the first never stands out,
                // and the one that ends the reading is part of the result. Lumas 100 and 118 give
                // 109, which is 9 away and stops; 100 and 116 give 108, and reading goes on.
                sums[i] += lab[i];
                (*mean)[i] = int(double(sums[i]) * dShare);
                bStandsOut |= std::abs(lab[i] - (*mean)[i]) > TOLERANCE[i];
            }
            if (bStandsOut)
                return mean;
        }
    return mean;
}

Lab ColorOfBacking(const ConstPage &color, int nXRes)
{
    constexpr Lab YELLOW = {143, 121, 174};
    constexpr int NEAR_YELLOW = 20;
    Lab sums = {};
    int nCount = 0;
    for (const Side side : SIDES) {
        const std::optional<Lab> mean = MeanFromCorner(color, side, Whole(nXRes * (5 / 25.4)));
        // Luma is not compared, so a brighter or darker yellow still counts. Neutral gray has
        // about 128 in the last value, 46 from the yellow, and is left out.
        if (!mean || std::abs((*mean)[1] - YELLOW[1]) >= NEAR_YELLOW || std::abs((*mean)[2] - YELLOW[2]) >= NEAR_YELLOW)
            continue;
        for (int i = 0; i < 3; ++i)
            sums[i] += (*mean)[i];
        ++nCount;
    }
    return nCount == 0 ? YELLOW : Lab{sums[0] / nCount, sums[1] / nCount, sums[2] / nCount};
}

// Where the flank of a peak has become low, and is flat or turns up again. 0 where it never does.
int FootOfPeak(const std::int32_t *plHist, int nPeak, int nStep)
{
    constexpr int LOW = 10000, FLAT = 100; // pixels
    // The bound keeps both pixels of lookahead within the 256 levels.
    for (int i = nPeak; i + 2 * nStep >= 0 && i + 2 * nStep <= 255; i += nStep) {
        const int nNext = plHist[i + nStep];
        // Counts of 5000, 3000 and 3200 end the search at the 5000, one step before the valley
        // itself.
        if (plHist[i] < LOW &&
            (std::abs(plHist[i] - nNext) < FLAT || (plHist[i] > nNext && nNext < plHist[i + 2 * nStep])))
            return i;
    }
    return 0;
}
} // namespace

void MCDRGBToGray(const ConstPage &color, const Page &gray, bool bWhitePlate)
{
    const std::uint32_t unStart = Ticks();
    LogScope scope(LEVEL_STEP, LOG_HERE, TO_GRAY);
    // Where padding comes first in a four-byte pixel, reading starts one byte later, or the
    // padding would count as a channel.
    const int nFirstColor = LayoutOf(color.format).nPad == 0;
    ForRows(color.nHeight, [&](int y) {
        if (color.PixelBytes() == 3)
            GrayRow<3>(color.Row(y), gray.Row(y), color.nWidth, bWhitePlate);
        else
            GrayRow<4>(color.Row(y) + nFirstColor, gray.Row(y), color.nWidth, bWhitePlate);
    });
    LogOutAndTime(scope, unStart);
}

std::array<Band, 3> MCDRGBToLabGray(const ConstPage &color, const Page &mask, int nXRes)
{
    const std::uint32_t unStart = Ticks();
    LogScope scope(LEVEL_STEP, LOG_HERE, TO_LAB);
    std::int32_t aalHists[3][256] = {};
    for (int y = 0; y < color.nHeight; ++y)
        for (int x = 0; x < color.nWidth; ++x) {
            const Lab lab = LabAt(color, {x, y});
            for (int i = 0; i < 3; ++i)
                ++aalHists[i][lab[i]];
        }

    const Lab backing = ColorOfBacking(color, nXRes);
    std::array<Band, 3> bands;
    // The search starts at the measured backing colour, not at the highest count nearby.
    for (int i = 0; i < 3; ++i)
        bands[i] = {FootOfPeak(aalHists[i], backing[i], -1), FootOfPeak(aalHists[i], backing[i], 1)};
    ForRows(color.nHeight, [&](int y) {
        for (int x = 0; x < color.nWidth; ++x) {
            const Lab lab = LabAt(color, {x, y});
            // One value outside its band is enough for a mark, so a paper as bright as the backing
            // is still found by its colour.
            mask.Row(y)[x] = bands[0].Lacks(lab[0]) || bands[1].Lacks(lab[1]) || bands[2].Lacks(lab[2]) ? MARK : 0;
        }
    });
    SaveDebugImage(0, mask, {WORK_DPI, WORK_DPI}, "MCD_output_raw_image.tif");
    LogOutAndTime(scope, unStart);
    return bands;
}
} // namespace multicrop
