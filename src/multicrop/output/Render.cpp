// Each row of a straightened page is a straight line through the scan, followed in fixed point with 11 bits. Its pixels
// are mixed from the four round each point. Sine and cosine are cut to those 11 bits too, which shifts the far corner
// of an A4 scan by up to two pixels.
#include "multicrop/output/Render.h"

#include "base/Threads.h"
#include "multicrop/Logs.h"
#include "platform/Gathers.h"
#include "platform/Vectors.h"

#include <cstring>

namespace multicrop
{
namespace
{
constexpr LogWording DESKEW = Tagged("\n =>In MCDDeskew <MCDDeskew> \n ", "\n <=Out MCDDeskew <MCDDeskew> \n ");
constexpr LogWording DESKEW_ONLY =
    Tagged("\n =>In MCDDeskewOnly <MCDDesOnly> \n ", "\n <=Out MCDDeskewOnly <MCDDesOnly> \n ");
constexpr LogWording CROP_ONLY =
    Tagged("\n =>In MCDCropOnly <MCDCropOnly> \n ", "\n <=Out MCDCropOnly <MCDCropOnly> \n ");
constexpr LogWording CHANGE_BACKGROUND =
    Tagged("\n =>In MCDChangeBackground <MCDChangBack> \n ", "\n <=Out MCDChangeBackground <MCDChangBack> \n ");

constexpr int BITS = 11, ONE = 1 << BITS, FRACTION = ONE - 1;

// From one pixel of the straightened frame to the next of its row, and of its column.
struct Steps {
    Point row, column;
};

Steps StepsOf(double theta, Resolution resolution)
{
    const Turn turn(theta);
    const double dRows = RowsPerColumn(resolution);
    const int nCos = int(turn.dCos * ONE);
    return {{nCos, int(turn.dSin * dRows * ONE)}, {int(-turn.dSin / dRows * ONE), nCos}};
}

// The part of a row whose points have all four pixels within the scan.
struct Stretch {
    int nFirst = 0, nCount = 0;
    Point at = {}, step = {}; // in the scan, in fixed point

    void Skip(int nPixels)
    {
        nFirst += nPixels;
        nCount -= nPixels;
        at = {at.x + nPixels * step.x, at.y + nPixels * step.y};
    }
};

// Narrows the pixels to those for which start + i step lies from 0 up to, but not at, the limit.
void KeepWithin(std::int64_t llStart, int nStep, std::int64_t llLimit, Walk &pixels)
{
    if (nStep < 0)
        return KeepWithin(llLimit - 1 - llStart, -nStep, llLimit, pixels);
    const auto FirstToReach = [&](std::int64_t llValue) {
        const std::int64_t llPixel = llStart >= llValue ? 0
                                     : nStep == 0       ? pixels.nEnd
                                                        : (llValue - llStart + nStep - 1) / nStep;
        return int(std::clamp<std::int64_t>(llPixel, pixels.nFirst, pixels.nEnd));
    };
    pixels = {FirstToReach(0), FirstToReach(llLimit)};
}

Stretch WithinScan(const ConstPage &scan, const Steps &steps, Point first, int nWidth)
{
    const Point step = steps.row;
    const std::int64_t u = std::int64_t(step.x) * first.x + std::int64_t(steps.column.x) * first.y;
    const std::int64_t v = std::int64_t(step.y) * first.x + std::int64_t(steps.column.y) * first.y;
    Walk pixels = {0, nWidth};
    KeepWithin(u, step.x, std::int64_t(scan.nWidth - 1) * ONE, pixels);
    KeepWithin(v, step.y, std::int64_t(scan.nHeight - 1) * ONE, pixels);
    if (pixels.nFirst >= pixels.nEnd)
        return {};
    const std::int64_t i = pixels.nFirst;
    return {pixels.nFirst, pixels.nEnd - pixels.nFirst, {int(u + i * step.x), int(v + i * step.y)}, step};
}

template <int BYTES> void MixPlainly(const ConstPage scan, Stretch stretch, std::uint8_t *pRow)
{
    for (; stretch.nCount > 0; stretch.Skip(1)) {
        const auto [u, v] = stretch.at;
        const std::uint8_t *pUpper = scan.Row(v >> BITS) + BYTES * (u >> BITS), *pLower = pUpper + scan.nBytesPerLine;
        const int fx = u & FRACTION, fy = v & FRACTION;
        for (int c = 0; c < BYTES; ++c) {
            const int nUpper = pUpper[c] * (ONE - fx) + pUpper[c + BYTES] * fx;
            const int nLower = pLower[c] * (ONE - fx) + pLower[c + BYTES] * fx;
            pRow[BYTES * stretch.nFirst + c] = std::uint8_t((nUpper * (ONE - fy) + nLower * fy) >> 2 * BITS);
        }
    }
}

// One channel of eight pixels. Each lane of upper and lower holds the left pixel in its low half, the right in its
// high.
[[WRITTEN_FOR("avx2")]] inline __m256i MixLanes(__m256i upper, __m256i lower, __v8si fx, __v8si fy)
{
    const __m256i weights = __m256i((ONE - fx) | fx << 16);
    const __v8si above = __v8si(_mm256_madd_epi16(upper, weights)), below = __v8si(_mm256_madd_epi16(lower, weights));
    return __m256i(((above << BITS) + (below - above) * fy) >> 2 * BITS);
}

// Picks bytes within each lane; -1 gives 0.
[[WRITTEN_FOR("avx2")]] inline __m256i PickBytes(__m256i lanes, int nLow, int nHigh)
{
    const auto Lane = [&](int n) {
        return (nLow < 0 ? 0x80 : nLow + n) | (nHigh < 0 ? 0x80 : nHigh + n) << 16 | int(0x80008000);
    };
    return _mm256_shuffle_epi8(
        lanes, _mm256_setr_epi32(Lane(0), Lane(4), Lane(8), Lane(12), Lane(0), Lane(4), Lane(8), Lane(12)));
}

// Eight pixels at a time; the stretch is left with the rest. No byte outside the two rows of a point is read.
template <int BYTES> [[WRITTEN_FOR("avx2")]] void MixByEights(const ConstPage scan, Stretch &rest, std::uint8_t *pRow)
{
    constexpr __v8si LANES = {0, 1, 2, 3, 4, 5, 6, 7};
    const std::uint8_t *pUpper = scan.pPixels, *pLower = pUpper + scan.nBytesPerLine;
    Stretch stretch = rest;
    for (; stretch.nCount >= 8; stretch.Skip(8)) {
        const __v8si u = stretch.at.x + LANES * stretch.step.x, v = stretch.at.y + LANES * stretch.step.y;
        const __v8si offsets = (v >> BITS) * scan.nBytesPerLine + (u >> BITS) * BYTES, fx = u & FRACTION,
                     fy = v & FRACTION;
        int anOffsets[8];
        std::memcpy(anOffsets, &offsets, sizeof anOffsets);
        std::uint8_t *pOut = pRow + BYTES * stretch.nFirst;
        if constexpr (BYTES == 1) {
            const __m256i gray = MixLanes(PickBytes(GatherFours(pUpper, anOffsets), 0, 1),
                                          PickBytes(GatherFours(pLower - 2, anOffsets), 2, 3), fx, fy);
            const __m128i words = _mm_packus_epi32(_mm256_castsi256_si128(gray), _mm256_extracti128_si256(gray, 1));
            _mm_storeu_si64(pOut, _mm_packus_epi16(words, words));
        } else {
            const __m256i upperLeft = GatherFours(pUpper, anOffsets), upperRight = GatherFours(pUpper + 2, anOffsets);
            const __m256i lowerLeft = GatherFours(pLower, anOffsets), lowerRight = GatherFours(pLower + 2, anOffsets);
            __m256i pixels = {};
            for (int c = 0; c < 3; ++c)
                pixels |=
                    _mm256_slli_epi32(MixLanes(PickBytes(upperLeft, c, -1) | PickBytes(upperRight, -1, c + 1),
                                               PickBytes(lowerLeft, c, -1) | PickBytes(lowerRight, -1, c + 1), fx, fy),
                                      8 * c);
            const __m128i DROP_FOURTH = _mm_setr_epi8(0, 1, 2, 4, 5, 6, 8, 9, 10, 12, 13, 14, -1, -1, -1, -1);
            const __m256i packed =
                _mm256_permutevar8x32_epi32(_mm256_shuffle_epi8(pixels, _mm256_broadcastsi128_si256(DROP_FOURTH)),
                                            _mm256_setr_epi32(0, 1, 2, 4, 5, 6, 3, 7));
            std::memcpy(pOut, &packed, 8 * BYTES);
        }
    }
    rest = stretch;
}

template <int BYTES> void Mix(const ConstPage &scan, Stretch stretch, std::uint8_t *pRow)
{
    if (stretch.nCount == 0)
        return;
    if (stretch.step == Point{ONE, 0}) {
        const std::uint8_t *pFirst = scan.Row(stretch.at.y >> BITS) + BYTES * (stretch.at.x >> BITS);
        std::copy_n(pFirst, BYTES * stretch.nCount, pRow + BYTES * stretch.nFirst);
        return;
    }
    if (HAS_VECTORS("avx2") && scan.Extent() <= INT32_MAX)
        MixByEights<BYTES>(scan, stretch, pRow);
    MixPlainly<BYTES>(scan, stretch, pRow);
}

void FillRow(const Page &page, int y, int xFirst, int xEnd, Rgb fill)
{
    std::uint8_t *pFirst = page.Row(y) + xFirst * page.PixelBytes();
    const int nBytes = (xEnd - xFirst) * page.PixelBytes();
    if (!page.IsColor() || fill == Rgb{fill.byRed, fill.byRed, fill.byRed} || nBytes == 0) {
        std::memset(pFirst, fill.byRed, nBytes);
        return;
    }
    std::memcpy(pFirst, &fill, sizeof fill);
    for (int nDone = sizeof fill; nDone < nBytes; nDone *= 2)
        std::memcpy(pFirst + nDone, pFirst, std::min(nDone, nBytes - nDone));
}

void Straighten(const LogWording &wording, const ConstPage &scan, const Steps &steps, Point origin, Rgb fill,
                const Page &page)
{
    const std::uint32_t unStart = Ticks();
    LogScope scope(LEVEL_STEP, LOG_HERE, wording);
    ForRows(page.nHeight, [&](int y) {
        const Stretch stretch = WithinScan(scan, steps, {origin.x, origin.y + y}, page.nWidth);
        FillRow(page, y, 0, stretch.nFirst, fill);
        (page.IsColor() ? Mix<3> : Mix<1>)(scan, stretch, page.Row(y));
        FillRow(page, y, stretch.nFirst + stretch.nCount, page.nWidth, fill);
    });
    LogOutAndTime(scope, unStart);
}
} // namespace

void FillPage(const Page &page, Rgb fill)
{
    ForRows(page.nHeight, [&](int y) { FillRow(page, y, 0, page.nWidth, fill); });
}

void MCDDeskew(const ConstPage &scan, Resolution resolution, double theta, Point origin, Rgb fill, const Page &page)
{
    Straighten(DESKEW, scan, StepsOf(theta, resolution), origin, fill, page);
}

void MCDDeskewOnly(const ConstPage &scan, Resolution resolution, double theta, Point origin, Rgb fill, const Page &page)
{
    Straighten(DESKEW_ONLY, scan, StepsOf(theta, resolution), origin, fill, page);
}

void MCDCropOnly(const ConstPage &scan, Point origin, const Page &page)
{
    const std::uint32_t unStart = Ticks();
    LogScope scope(LEVEL_STEP, LOG_HERE, CROP_ONLY);
    CopyPixels(scan.Region(origin.x, origin.y, page.nWidth, page.nHeight), page);
    LogOutAndTime(scope, unStart);
}

// Each point of the range brings the four pixels round it, which leaves no gaps. The points that lie between the same
// two rows of the scan are copied at once. Rows of the range overlap there, so they are not shared out.
void MCDChangeBackground(const ConstPage &scan, Resolution resolution, double theta, const Box &range, const Page &page)
{
    const std::uint32_t unStart = Ticks();
    LogScope scope(LEVEL_STEP, LOG_HERE, CHANGE_BACKGROUND);
    const Steps steps = StepsOf(theta, resolution);
    const Point step = steps.row;
    const int nBytes = scan.PixelBytes();
    for (int y = range.top; y < range.bottom - 1; ++y)
        for (Stretch rest = WithinScan(scan, steps, {range.left, y}, Width(range) - 1); rest.nCount > 0;) {
            const auto [u, v] = rest.at;
            const int nToNextRow = step.y > 0 ? FRACTION - (v & FRACTION) : v & FRACTION;
            const int nPoints = step.y == 0 ? rest.nCount : std::min(rest.nCount, nToNextRow / std::abs(step.y) + 1);
            const int xFirst = u >> BITS, xEnd = ((u + (nPoints - 1) * step.x) >> BITS) + 2;
            for (const int sy : {v >> BITS, (v >> BITS) + 1})
                std::memcpy(page.Row(sy) + xFirst * nBytes, scan.Row(sy) + xFirst * nBytes, (xEnd - xFirst) * nBytes);
            rest.Skip(nPoints);
        }
    LogOutAndTime(scope, unStart);
}
} // namespace multicrop
