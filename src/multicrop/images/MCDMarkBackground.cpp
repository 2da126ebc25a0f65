// Finds the level of a dark backing and marks all other pixels. The level is first taken from the backing right beside
// the edges of the documents, or, where there are none, from the darkest peak of the histogram; then it is moved to
// the backing's peak in the smoothed histogram. On a black backing everything brighter is marked, on a gray one
// everything outside a band round the peak. The limits are for a test area of 100 dpi.
#include "image/levels/Histogram.h"
#include "image/levels/LevelCounter.h"
#include "multicrop/images/Images.h"
#include "multicrop/Logs.h"
#include "platform/Vectors.h"

namespace multicrop
{
namespace
{
constexpr LogWording MARKING =
    Tagged("\n =>In MCDMarkBackground <MCDMark> \n ", "\n <=Out MCDMarkBackground <MCDMark> \n ");

constexpr int DARKEST_PAPER = 26; // on a black backing no level below it is marked
constexpr int BRIGHTEST_BLACK_PEAK = 69, USUAL_BLACK_END = 45;
constexpr int ABOVE_BLACK_PEAK = 15; // so far a black backing reaches above its peak, noise and uneven light included
constexpr int EDGE_SAMPLES = 21;

using Histogram = std::array<std::int32_t, 256>;

// The levels that the backing may have, both ends left out.
struct DarkLevels {
    int nAbove, nBelow;

    bool Hold(double dLevel) const { return dLevel > nAbove && dLevel < nBelow; }
};

// The sum of the backing's levels beside the first edges that the lines from one side meet; nothing if these are too
// few. All edges are of the kind of the first: into a document, or out of one.
std::optional<double> SumOfEdgeSamples(const ConstPage &area, Side side, DarkLevels dark)
{
    constexpr int JUMP = 30, RUN = 5;
    const bool bVertical = IsVertical(side);
    const int nLines = bVertical ? area.nHeight : area.nWidth, nDepth = bVertical ? area.nWidth : area.nHeight;
    const std::ptrdiff_t nStep = Inward(side) * (bVertical ? 1 : area.nBytesPerLine);
    const Walk lines = side == LEFT || side == BOTTOM ? Walk{0, nLines} : Walk{nLines - 1, 0, -1};

    double dSum = 0;
    int nSamples = 0;
    bool bRising = false;
    for (int nLine = lines.nFirst; lines.Holds(nLine); nLine += lines.nStep) {
        const Point start = PointAt(side, IsStart(side) ? 0 : nDepth - 1, nLine);
        const std::uint8_t *pLine = area.Row(start.y) + start.x;
        for (int i = RUN; i < nDepth - RUN - 1; ++i) {
            const int nFirst = pLine[i * nStep], nSecond = pLine[(i + 1) * nStep];
            if (std::abs(nSecond - nFirst) <= JUMP)
                continue;
            const bool bRises = nSecond > nFirst;
            if ((nSamples > 0 && bRises != bRising) || !dark.Hold(std::min(nFirst, nSecond)))
                continue;
            int nRun = 0;
            for (int j = 0; j < RUN; ++j)
                nRun += pLine[(bRises ? i - 1 - j : i + 1 + j) * nStep];
            const double dMean = nRun * (1.0 / RUN);
            if (!dark.Hold(dMean))
                continue;
            dSum += dMean;
            bRising = bRises;
            if (++nSamples == EDGE_SAMPLES)
                return dSum;
        }
    }
    return std::nullopt;
}

// Divided by one sample less than there are, which lifts the level above the peak of the backing.
std::optional<double> LevelBesideEdges(const ConstPage &area, DarkLevels dark)
{
    double dTotal = 0;
    int nSides = 0;
    for (const Side side : {LEFT, TOP, RIGHT, BOTTOM})
        if (const std::optional<double> sum = SumOfEdgeSamples(area, side, dark)) {
            dTotal += *sum;
            ++nSides;
        }
    return nSides > 0 ? std::optional(dTotal / ((EDGE_SAMPLES - 1) * nSides)) : std::nullopt;
}

Histogram HistogramOf(const ConstPage &area)
{
    std::uint32_t aunCounts[256] = {};
    CountRows(area.nHeight, {aunCounts},
              [&](int y, LevelCounter *pCounter) { pCounter->Count(area.Row(y), area.Row(y) + area.nWidth); });
    Histogram hist;
    // Limited so that the smoothing cannot overflow.
    std::ranges::transform(aunCounts, hist.begin(), [](std::uint32_t un) { return std::min(un, INT32_MAX / 16u); });
    return hist;
}

std::optional<double> LevelOfDarkestPeak(const ConstPage &area)
{
    constexpr int PEAK_PIXELS = 2000, ABOVE_PEAK = 5;
    if (area.IsEmpty())
        return std::nullopt;
    Histogram hist = HistogramOf(area);
    --hist[area.Row(area.nHeight - 1)[area.nWidth - 1]]; // the last pixel does not count
    for (int i = 0; i <= BRIGHTEST_BLACK_PEAK; ++i)
        if (hist[i] > PEAK_PIXELS && (i == 0 ? hist[0] > hist[1] : hist[i] >= hist[i - 1] && hist[i] >= hist[i + 1]))
            return i + ABOVE_PEAK;
    return std::nullopt;
}

double LevelByPeak(const Histogram &hist, double dLevel, bool bBlack)
{
    constexpr int DARKEST_GRAY = 71, BRIGHTEST_GRAY = 127;
    const int nLevel = int(dLevel);
    int nPeak = 0;
    for (int i = nLevel - 1, nHighest = hist[nLevel]; i >= 0; --i)
        if (hist[i] > nHighest) {
            nHighest = hist[i];
            nPeak = i;
        }
    if (nPeak == 0 && bBlack) {
        // Shadows beside the edges put the level at or below the peak, and half the backing would count as paper. Only
        // a backing that hardly reaches the level of paper is safe from that.
        int nAbove = nLevel;
        while (nAbove < 255 && hist[nAbove + 1] > hist[nAbove])
            ++nAbove;
        const bool bReachesPaper = nAbove >= DARKEST_PAPER || hist[DARKEST_PAPER] > hist[nAbove] / 10;
        nPeak = bReachesPaper ? nAbove : 0;
    }
    QM_LOG(STEP, " \n background_max(gray_level): %d \n", nPeak);
    if (bBlack)
        return nPeak != 0 ? nPeak + ABOVE_BLACK_PEAK : dLevel;
    return nPeak >= DARKEST_GRAY && nPeak <= BRIGHTEST_GRAY ? nPeak : dLevel;
}

// A bright card lights up the backing round it. The level moves halfway to 128, or to the valley below that.
double LevelBesideBrightCard(const Histogram &hist, double dLevel, bool bBlack)
{
    constexpr int CARD_PIXELS = 30000, FEW_PIXELS = 100, GRAY_LIFT = 10;
    const double dHalfway = dLevel * 0.5 + 64;
    const int nHalfway = int(dHalfway);
    std::int64_t llBright = 0;
    for (int i = nHalfway; i < 256; ++i)
        llBright += hist[i];
    if (llBright <= CARD_PIXELS)
        return dLevel;
    if (!bBlack)
        return dLevel + GRAY_LIFT;
    int nValley = nHalfway;
    while (nValley > 1 && hist[nValley] > FEW_PIXELS && hist[nValley - 1] < hist[nValley + 1])
        --nValley;
    return nValley == nHalfway ? dHalfway : std::max<double>(dLevel, nValley);
}

// The first valley beside the level, if it lies where the foot of a backing's peak may.
int EndOfBand(const Histogram &hist, int nLevel, int nStep)
{
    constexpr int NEAREST = 8, FARTHEST = 24, USUAL = 20;
    int nValley = 0;
    for (int i = nLevel; i >= 1 && i <= 254 && nValley == 0; i += nStep)
        if (hist[i] < hist[i - nStep] && hist[i] <= hist[i + nStep])
            nValley = i;
    const int nDistance = std::abs(nLevel - nValley);
    return nDistance >= NEAREST && nDistance <= FARTHEST ? nValley : nLevel + nStep * USUAL;
}

// The level moves to the first high peak between it and the level that the caller reports. That may be the shadow of
// the lid or a gray paper, so another peak that lies clearly nearer to the caller's level is preferred.
Band BandOfGrayBacking(const Histogram &hist, double &dLevel, const MarkRequest &request)
{
    constexpr int REACH = 15, HIGH_PEAK = 10000, LOW_PEAK = 2000, CLEARLY_NEARER = 12;
    constexpr int YELLOW_DOUBT = 30, YELLOW_BAND = 6;
    if (request.bYellow && std::abs(int(request.nBacking - dLevel)) > YELLOW_DOUBT)
        dLevel = request.nBacking;
    const int nFirst = std::max(int(dLevel) - REACH, 1);
    const int nEnd = std::min(std::max(int(dLevel), request.nBacking) + REACH, 255);
    const auto IsPeak = [&](int i, int nPixels) {
        return hist[i] > hist[i - 1] && hist[i] > hist[i + 1] && hist[i] > nPixels;
    };
    int nHigh = nFirst;
    while (nHigh < nEnd && !IsPeak(nHigh, HIGH_PEAK))
        ++nHigh;
    if (nHigh < nEnd)
        dLevel = nHigh;
    for (int i = nFirst; i < nEnd; ++i)
        if (IsPeak(i, LOW_PEAK) &&
            std::abs(i - request.nBacking) + CLEARLY_NEARER <= std::abs(dLevel - request.nBacking))
            dLevel = i;
    Band band = {EndOfBand(hist, int(dLevel), -1), EndOfBand(hist, int(dLevel), 1)};
    if (request.bYellow && request.bThreeByteColor)
        band = {int(dLevel - YELLOW_BAND), int(dLevel + YELLOW_BAND)};
    QM_LOG(STEP, " \n background_avg(modify): %f \n", dLevel);
    QM_LOG(STEP, " \n mean_background_upper = %d \n", band.nUpper);
    QM_LOG(STEP, " \n mean_background_lower = %d \n", band.nLower);
    return band;
}

VECTOR_FORMS void MarkRow(const std::uint8_t *pGray, std::uint8_t *pMarks, int nWidth, std::uint8_t byLower,
                          std::uint8_t byUpper)
{
#pragma omp simd
    for (int x = 0; x < nWidth; ++x)
        pMarks[x] = (pGray[x] < byLower) | (pGray[x] > byUpper) ? MARK : 0;
}

void MarkOutside(Band band, const ConstPage &area, const Page &marks)
{
    const int nLower = std::clamp(band.nLower, 0, 255), nUpper = std::clamp(band.nUpper, 0, 255);
    ForRows(area.nHeight, [&](int y) { MarkRow(area.Row(y), marks.Row(y + 1) + 1, area.nWidth, nLower, nUpper); });
}

int MeanOfBlackBacking(const ConstPage &area, int nBrightest)
{
    constexpr int STILL_BLACK = 49;
    const Histogram hist = HistogramOf(area);
    std::int64_t llSum = 0, llCount = 0;
    for (int i = 0; i <= std::min(nBrightest, STILL_BLACK); ++i) {
        llSum += std::int64_t(i) * hist[i];
        llCount += hist[i];
    }
    return llCount > 0 ? int(llSum / llCount) : 0;
}

std::uint64_t EightAt(const std::uint8_t *p)
{
    std::uint64_t unEight;
    std::memcpy(&unEight, p, sizeof unEight);
    return unEight;
}

// A mark with fewer than four marked neighbours goes, and no longer counts for those after it. So the rows cannot be
// shared out, but most of them are passed over eight pixels at a time.
void ClearSpecks(const Page &marks)
{
    const int xEnd = marks.nWidth - 2;
    for (int y = 2; y < marks.nHeight - 2; ++y) {
        std::uint8_t *pRow = marks.Row(y);
        const std::uint8_t *pUp = marks.Row(y - 1), *pDown = marks.Row(y + 1);
        for (int xFirst = 2; xFirst < xEnd; xFirst += 8) {
            if (xFirst + 8 <= xEnd) {
                const std::uint64_t unHeld = EightAt(pRow + xFirst + 1) & EightAt(pDown + xFirst - 1) &
                                             EightAt(pDown + xFirst) & EightAt(pDown + xFirst + 1);
                if ((EightAt(pRow + xFirst) & ~unHeld) == 0)
                    continue;
            }
            for (int x = xFirst; x < std::min(xFirst + 8, xEnd); ++x)
                if (pUp[x - 1] + pUp[x] + pUp[x + 1] + pRow[x - 1] + pRow[x + 1] + pDown[x - 1] + pDown[x] +
                        pDown[x + 1] <
                    4 * MARK)
                    pRow[x] = 0;
        }
    }
}

// The most common level along the border, where the backing shows.
int LevelAtBorder(const ConstPage &area)
{
    Histogram hist = {};
    for (const Side side : SIDES) {
        const SideView view(area, side);
        for (int n = 0; n < view.nLength; ++n)
            ++hist[view(view.Line(0), n)];
    }
    return int(std::ranges::max_element(hist) - hist.begin());
}

std::optional<double> FirstLevel(const ConstPage &area, bool bBlack)
{
    const int nAtBorder = bBlack ? LevelAtBorder(area) : 0;
    const int nBlackEnd = nAtBorder <= BRIGHTEST_BLACK_PEAK ? nAtBorder + ABOVE_BLACK_PEAK : 0;
    const DarkLevels dark = bBlack ? DarkLevels{-1, std::max(USUAL_BLACK_END, nBlackEnd)} : DarkLevels{80, 130};
    std::optional<double> level = LevelBesideEdges(area, dark);
    QM_LOG(STEP, " \n background_avg: %f \n", level.value_or(-1));
    if (level) {
        // Samples of black ink may have lowered it.
        return nAtBorder >= DARKEST_PAPER && dark.Hold(nAtBorder) ? std::max<double>(*level, nAtBorder) : level;
    }
    level = LevelOfDarkestPeak(area);
    if (level)
        QM_LOG(STEP, " \n background_avg2: %f \n", *level);
    else
        QM_LOG(STEP, " \n Didn't find black background! \n");
    return level;
}

Backing MarkByLevel(const ConstPage &area, const Page &marks, double background_avg, const MarkRequest &request)
{
    const bool bBlack = request.nBacking == 0;
    Histogram hist = HistogramOf(area.Region(0, 0, area.nWidth - 1, area.nHeight - 1));
    SmoothHistogram5(hist.data());
    SmoothHistogram5(hist.data());
    const double dPeakLevel = LevelByPeak(hist, background_avg, bBlack);
    background_avg = request.IDCardRequest ? LevelBesideBrightCard(hist, dPeakLevel, bBlack) : dPeakLevel;
    QM_LOG(STEP, " \n background_avg: %f \n", background_avg);

    Backing backing;
    if (bBlack) {
        const int nBrightest = std::max(int(background_avg), DARKEST_PAPER - 1);
        MarkOutside({0, nBrightest}, area, marks);
        QM_LOG(STEP, " \n avg_temp(average of out area): %d \n", MeanOfBlackBacking(area, nBrightest));
    } else {
        backing.band = BandOfGrayBacking(hist, background_avg, request);
        backing.nPeak = int(background_avg);
        MarkOutside(backing.band, area, marks);
    }
    ClearSpecks(marks);
    backing.background_level = int(request.IDCardRequest ? dPeakLevel : background_avg);
    return backing;
}
} // namespace

std::optional<Backing> MCDMarkBackground(const ConstPage &testArea, const Page &marks, const MarkRequest &request)
{
    const std::uint32_t unStart = Ticks();
    LogScope scope(LEVEL_STEP, LOG_HERE, MARKING);
    std::optional<Backing> backing;
    if (const std::optional<double> level = FirstLevel(testArea, request.nBacking == 0))
        backing = MarkByLevel(testArea, marks, *level, request);
    LogOutAndTime(scope, unStart);
    return backing;
}

Backing MCDMarkWhiteBackground(const ConstPage &testArea, const Page &marks)
{
    constexpr int DARKEST_PLATE = 110;
    MarkOutside({DARKEST_PLATE, 255}, testArea, marks);
    return {DARKEST_PLATE};
}
} // namespace multicrop
