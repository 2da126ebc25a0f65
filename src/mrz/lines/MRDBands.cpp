// Smearing turns a line of characters into a solid bar, which shows as a peak when the ink of each row is counted. The
// zone's lines are the peaks that are long enough and whose height and distance fit the characters best. Lines that
// still slant by more than their own height, or fill less than half of the strip's width, are not found. Print above
// the zone, or a rim of dark backing below it, can score better than a line of its own; the next best choice is then
// worth a try.
#include "mrz/lines/MRDBands.h"

#include "image/levels/Histogram.h"

#include <algorithm>
#include <cstdlib>

namespace mrz
{
namespace
{
constexpr int SMOOTHING_PASSES = 20;
constexpr int PERFECT_SCORE = 200;

struct LineRules {
    double dShortest;             // of a line, in widths of the strip
    double dLeastSpan, dMostSpan; // from the first peak to the last, in heights of a character
};

constexpr LineRules TWO_LINES = {0.5, 1, 3.25}, THREE_LINES = {0.7, 2, 4};

// Gives the number of ink pixels.
int SmearRow(std::uint8_t *pRow, int nWidth, int nWidestGap)
{
    std::uint8_t *const pEnd = pRow + nWidth;
    for (std::uint8_t *p = std::find(pRow, pEnd, INK); p != pEnd;) {
        std::uint8_t *const pGap = std::find(p, pEnd, 0);
        p = std::find(pGap, pEnd, INK);
        if (p != pEnd && p - pGap <= nWidestGap)
            std::fill(pGap, p, INK);
    }
    return int(std::count(pRow, pEnd, INK));
}

struct BandSearch {
    const Profile &profile;
    int nCharHeight, nLines;
    const LineRules &rules;
    std::span<const std::uint32_t> peaks;
    BandChoices &found;
    int anChosen[MOST_LINES] = {};
};

void ScoreChosenPeaks(BandSearch &search)
{
    const int h = search.nCharHeight, nSpan = search.anChosen[search.nLines - 1] - search.anChosen[0] + 1;
    if (nSpan <= search.rules.dLeastSpan * h || nSpan >= search.rules.dMostSpan * h)
        return;
    Bands bands = {search.nLines, {}, PERFECT_SCORE};
    for (int i = 0; i < search.nLines; ++i) {
        bands.lines[i] = BandAround(search.profile, search.anChosen[i], h);
        bands.nScore -= std::abs(h - bands.lines[i].Height());
        if (i > 0)
            bands.nScore -= std::abs(2 * h - (search.anChosen[i] - search.anChosen[i - 1] + 1));
    }
    bands.nScore = std::max(bands.nScore, 0);
    Bands *const pLast = search.found.choices + search.found.nCount++;
    *pLast = bands;
    // Behind those that are as good.
    std::rotate(std::ranges::upper_bound(search.found.choices, pLast, bands.nScore, std::greater(), &Bands::nScore),
                pLast, pLast + 1);
}

void ChoosePeaks(BandSearch &search, int nLine, std::size_t nFirstPeak)
{
    if (nLine == search.nLines || nLine == MOST_LINES)
        return ScoreChosenPeaks(search);
    for (std::size_t i = nFirstPeak; i < search.peaks.size() && search.found.nCount < BandChoices::MOST; ++i) {
        search.anChosen[nLine] = int(search.peaks[i]);
        ChoosePeaks(search, nLine + 1, i + 1);
    }
}
} // namespace

Profile SmearedProfile(const ConstPage &bw, const Page &smeared, int nCharWidth)
{
    CopyPixels(bw, smeared);
    Profile profile;
    for (int y = 0; y < STRIP_ROWS; ++y)
        profile[y] = SmearRow(smeared.Row(y), smeared.nWidth, 2 * nCharWidth - 1);
    MRDSmoothProfile(profile);
    return profile;
}

void MRDSmoothProfile(Profile &profile)
{
    constexpr int LAST = STRIP_ROWS - 1;
    for (int nPass = 0; nPass < SMOOTHING_PASSES; ++nPass) {
        const Profile before = profile;
        for (int i = 0; i <= LAST; ++i) {
            const int nSum = (i > 0 ? before[i - 1] : 0) + 2 * before[i] + (i < LAST ? before[i + 1] : 0);
            if (before[i] != 0)
                profile[i] = i == 0 || i == LAST ? nSum / 3 : nSum / 4;
        }
    }
}

Band BandAround(const Profile &profile, int nRow, int nCharHeight)
{
    const auto edge = [&](int nStep) {
        const int nLimit = std::clamp(nRow + nStep * nCharHeight, 0, STRIP_ROWS - 1);
        int y = nRow;
        while (y != nLimit && 2 * profile[y] >= profile[nRow])
            y += nStep;
        return y;
    };
    return {edge(-1), edge(+1)};
}

int FindBands(const Profile &profile, int nWidth, int nCharHeight, int nLines, BandChoices &found)
{
    found = {};
    std::uint32_t aunPeaks[STRIP_ROWS], unPeaks = 0;
    FindHistogramPeaks(profile.data(), aunPeaks, &unPeaks, nullptr, STRIP_ROWS);
    if (unPeaks < 2)
        return ERR_NOTSUPPORT;
    const LineRules &rules = nLines == 2 ? TWO_LINES : THREE_LINES;
    std::uint32_t *const punEnd = std::remove_if(
        aunPeaks, aunPeaks + unPeaks, [&](std::uint32_t unRow) { return profile[unRow] <= nWidth * rules.dShortest; });
    BandSearch search{profile, nCharHeight, nLines, rules, {aunPeaks, punEnd}, found};
    ChoosePeaks(search, 0, 0);
    return 0;
}

bool HasInk(const ConstPage &bw, int y, int xFirst, int xLast)
{
    return std::memchr(bw.Row(y) + xFirst, INK, std::size_t(xLast - xFirst + 1)) != nullptr;
}

bool HasInkInColumn(const ConstPage &bw, int x, const Band &band)
{
    for (int y = band.nTop; y <= band.nBottom; ++y)
        if (bw.Row(y)[x] != 0)
            return true;
    return false;
}

void LabelGaps(const ConstPage &bw, const Bands &bands, const Page &labels)
{
    std::memset(labels.pPixels, 0, labels.Extent());
    for (const Band &band : std::span(bands.lines, bands.nCount))
        for (int x = 0; x < bw.nWidth; ++x)
            if (!HasInkInColumn(bw, x, band))
                for (int y = band.nTop; y <= band.nBottom; ++y)
                    labels.Row(y)[x] = GAP;
}
} // namespace mrz
