/*
 * Checks which level GetChannelLevelWidths picks for each channel of an RGB page. Histograms are
 * drawn from peaks, turned into a page of one row and measured twice: by the library and by a
 * plain restatement of its rules. Known pages tie both to literal levels, so that the restatement
 * can then judge random histograms. A last test passes a mask, where the result is simply the most
 * frequent level.
 */
#include "image/levels/LevelWidths.h"

#include "image/levels/Histogram.h"

#include <array>
#include <cmath>
#include <gtest/gtest.h>
#include <random>
#include <vector>

namespace
{
using Levels = std::array<std::int32_t, 3>;
using Histogram = std::vector<std::int32_t>; // 256 counts

struct Sample {
    int nWidth, nHeight;
    std::vector<std::uint8_t> pixels;
};

// A page of one row with these histograms; what a channel has too little becomes black.
Sample MakeSample(const std::array<Histogram, 3> &histograms)
{
    std::array<std::vector<std::uint8_t>, 3> levels;
    std::size_t nPixels = 0;
    for (int i = 0; i < 3; ++i) {
        // Levels are listed in ascending order, so the row runs from dark to bright and, of two
        // equally frequent levels, the darker one reaches its count first.
        for (int nLevel = 0; nLevel < 256; ++nLevel)
            levels[i].insert(levels[i].end(), std::size_t(histograms[i][nLevel]), std::uint8_t(nLevel));
        nPixels = std::max(nPixels, levels[i].size());
    }
    // The row is as long as the fullest channel needs. The pixels start at zero, which is where
    // the black of the shorter channels comes from.
    Sample page{int(nPixels), 1, std::vector<std::uint8_t>(3 * nPixels)};
    for (std::size_t i = 0; i < 3; ++i)
        for (std::size_t n = 0; n < levels[i].size(); ++n)
            page.pixels[3 * n + i] = levels[i][n];
    return page;
}

Levels Measure(const Sample &page)
{
    Levels found;
    GetChannelLevelWidths(PackedView(page.pixels.data(), page.nWidth, page.nHeight, Format::RGB), &found[0], &found[1],
                          &found[2], 0, page.nWidth);
    return found;
}

// Adds a peak with straight flanks.
void AddPeak(Histogram &h, int nLevel, int nCount, int nHalfWidth)
{
    // Counts are added to what is there and cut off at levels 0 and 255. A count of 3000 with half
    // width 3 gives 3000, 2250, 1500 and 750 at distances 0 to 3; half width 0 fills a single
    // level.
    for (int i = std::max(nLevel - nHalfWidth, 0); i <= std::min(nLevel + nHalfWidth, 255); ++i)
        h[std::size_t(i)] += nCount * (nHalfWidth + 1 - std::abs(i - nLevel)) / (nHalfWidth + 1);
}

Histogram Peaks(std::initializer_list<std::array<int, 3>> peaks)
{
    Histogram h(256);
    for (const auto &[nLevel, nCount, nHalfWidth] : peaks)
        AddPeak(h, nLevel, nCount, nHalfWidth);
    return h;
}

// The rules one after the other, each replacing the choice of the one before.
Levels MeasurePlainly(const Sample &page)
{
    Histogram h[3];
    std::int32_t lMode[3], lModeCount[3], lSpike[3] = {}, lChosen[3], lChosenCount[3];
    std::array<std::array<int, 2>, 10> slots[3] = {};
    int nPeaks[3] = {};
    for (int c = 0; c < 3; ++c) {
        h[c].assign(256, 0);
        lMode[c] = lModeCount[c] = -10000;
        for (int x = 0; x < page.nWidth; ++x) {
            const int v = page.pixels[std::size_t(3 * x + c)];
            ++h[c][v];
            // The count is compared while it grows, so among equally frequent levels the first to
            // get there stays. Black print up to 20 and pure white are left out; if nothing else
            // occurs, the mode remains -10000 and fails the later test for more than 128.
            if (v > 20 && v < 255 && h[c][v] > lModeCount[c]) {
                lMode[c] = v;
                lModeCount[c] = h[c][v];
            }
        }
        // A level that towers over both neighbours by more than 20000 is noted as a spike and
        // levelled to their mean before smoothing, so it can't spread into a peak: 50000 at 250
        // between empty levels becomes 0. The last spike found is kept. Level 255 has no upper
        // neighbour, so it is tested on its own and keeps its count.
        for (int i = 1; i <= 254; ++i)
            if (std::abs(h[c][i] - h[c][i - 1]) > 20000 && std::abs(h[c][i] - h[c][i + 1]) > 20000 &&
                h[c][i - 1] < 20000 && h[c][i + 1] < 20000) {
                h[c][i] = (h[c][i - 1] + h[c][i + 1]) >> 1;
                lSpike[c] = i;
            }
        if (h[c][255] > 20000)
            lSpike[c] = 255;
        SmoothHistogram5(h[c].data());
        // The search runs from bright to dark, so when there are more than ten peaks the darkest
        // are lost. A peak may equal its direct neighbours but must exceed the levels two away,
        // which is why the loop stays within 2 and 253.
        for (int L = 253; L >= 2; --L)
            if (nPeaks[c] < 10 && h[c][L] >= h[c][L - 1] && h[c][L] >= h[c][L + 1] && h[c][L] > h[c][L - 2] &&
                h[c][L] > h[c][L + 2] && h[c][L] > 1000)
                slots[c][std::size_t(nPeaks[c]++)] = {L, h[c][L]};
        // The loop above can't reach the bright end, so three filled levels there count as one
        // peak at 254, even with a count of 1000 or less.
        if (h[c][253] && h[c][254] && h[c][255] && h[c][253] + h[c][254] + h[c][255] > h[c][252] && nPeaks[c] < 10)
            slots[c][std::size_t(nPeaks[c])] = {254, h[c][254]};
    }
    // Peaks below 15 are dropped only if all three channels have one and at least three peaks
    // each; a single channel that doesn't qualify keeps them for all. With peaks at 14, 60 and 100
    // the first goes, with 15 in its place it stays and wins.
    bool bDrop = true;
    for (int c = 0; c < 3; ++c) {
        int nDark = 0;
        for (int i = 0; i < nPeaks[c]; ++i)
            nDark += slots[c][std::size_t(i)][0] < 15;
        bDrop = bDrop && nPeaks[c] >= 3 && nDark > 0;
    }
    for (int c = 0; c < 3; ++c) {
        for (int i = 0; bDrop && i < nPeaks[c]; ++i)
            if (slots[c][std::size_t(i)][0] < 15)
                slots[c][std::size_t(i)] = {0, 0};
        // Unused and dropped slots hold {0, 0}, which still beats -1000, so a channel without
        // peaks yields level 0 with count 0. Of equal counts the brighter one becomes L1, as the
        // slots run from bright to dark.
        int L1 = 0, L2 = 0, V1 = -1000, V2 = -1000;
        for (const auto &[L, V] : slots[c]) {
            if (V > V1) {
                L2 = L1, V2 = V1;
                L1 = L, V1 = V;
            } else if (V > V2) {
                L2 = L, V2 = V;
            }
        }
        bool bSecond = false;
        if (V2 > 800) {
            // Walks away from the peak on both sides while the counts fall strictly and stay above
            // 500. A width over 70 is returned as 0, so a very broad hump loses against a narrow
            // peak.
            const auto width = [&](int L) {
                int nUp = 0, nDown = 0;
                for (int j = L + 1; j <= 253; ++j, ++nUp)
                    if (!(h[c][j] > 500 && h[c][j - 1] > h[c][j] && h[c][j] > h[c][j + 1]))
                        break;
                for (int j = L - 1; j >= 2; --j, ++nDown)
                    if (!(h[c][j] > 500 && h[c][j - 1] < h[c][j] && h[c][j] < h[c][j + 1]))
                        break;
                return 1 + nUp + nDown > 70 ? 0 : 1 + nUp + nDown;
            };
            const int W1 = width(L1), W2 = width(L2);
            // The order of these rules matters, as each overrides the last: the wider peak, then
            // the brighter if the widths differ by less than 10, then the higher if they are less
            // than 20 apart, then the one above 128 if they are more than 50 apart on either side
            // of it. Peaks at 151 and 100 are 51 apart, so 151 wins; 150 and 100 are not, and the
            // wider 100 stays.
            bSecond = W1 == 0 && W2 == 0 ? L1 <= L2 : W2 > W1;
            if (std::abs(W1 - W2) < 10)
                bSecond = L2 > L1;
            // V2 never exceeds V1, so this goes back to the first peak: 200 is kept against a
            // lower peak at 219, but not against one at 220.
            if (std::abs(L1 - L2) < 20)
                bSecond = V2 > V1;
            if (std::abs(L1 - L2) > 50 && L2 >= 129 && L1 <= 128)
                bSecond = true;
            if (std::abs(L1 - L2) > 50 && L2 <= 128 && L1 >= 129)
                bSecond = false;
        }
        lChosen[c] = bSecond ? L2 : L1;
        lChosenCount[c] = bSecond ? V2 : V1;
    }
    Levels out = {lChosen[0], lChosen[1], lChosen[2]};
    const Levels spikes = {lSpike[0], lSpike[1], lSpike[2]};
    int nDark = 0, nSmall = 0;
    // Without a spike the level to compare with is 0, and a level below 70 can't be more than 100
    // away from that, so only real spikes count here.
    for (int c = 0; c < 3; ++c)
        nDark += out[c] < 70 && std::abs(out[c] - spikes[c]) > 100;
    if (nDark == 3 && out[0] < spikes[0])
        out = spikes;
    // The limit is 30 % of the pixels, 18000 in a row of 60000. The histogram is smoothed by now
    // and noted spikes below 255 were levelled, so it is mainly white at 255 that still shows more
    // than 20000.
    for (int c = 0; c < 3; ++c)
        nSmall += lChosenCount[c] < 0.1 * (page.nWidth * 3) && h[c][spikes[c]] > 20000;
    if (nSmall == 3 && out[0] < spikes[0] && out[1] != spikes[1] && out[2] != spikes[2])
        out = spikes;
    // Only the first channel decides whether the choice stands; the fallbacks below are reached
    // when it is under 40. A peak at 39 with a spike at 135 is only 96 away from it, so the spike
    // rule fails and the mode 135 is taken; a mode of 127 isn't above 128 and ends in 180.
    if (out[0] >= 40)
        return out;
    if (out[1] < 40 && out[2] < 40 && lMode[0] > 128 && lMode[1] > 128 && lMode[2] > 128)
        out = {lMode[0], lMode[1], lMode[2]};
    if (out[0] < 40 && out[1] < 40 && out[2] < 40)
        out = {180, 180, 180};
    return out;
}
} // namespace

TEST(LevelWidths, FindThePaperOfKnownPages)
{
    const struct {
        const char *szName;
        Histogram histogram; // of all channels
        int nLevel;
    } CASES[] = {
        {"small plain page", Peaks({{250, 5000, 0}}), 250},
        {"large plain page: a spike", Peaks({{250, 50000, 0}}), 250},
        {"white paper at the very end", Peaks({{255, 50000, 0}}), 254},
        {"the same, larger", Peaks({{255, 60000, 0}}), 255},
        {"paper beside wider print", Peaks({{230, 5000, 6}, {40, 3000, 15}}), 230},
        {"a second peak close by", Peaks({{200, 5000, 3}, {219, 3000, 3}}), 200},
        {"a brighter peak further off", Peaks({{200, 5000, 3}, {220, 3000, 3}}), 220},
        {"a wider peak further off", Peaks({{215, 5000, 3}, {180, 4000, 15}}), 180},
        {"wider print, far enough away", Peaks({{151, 5000, 3}, {100, 4000, 15}}), 151},
        {"wider print, too close for that", Peaks({{150, 5000, 3}, {100, 4000, 15}}), 100},
        {"black backing", Peaks({{14, 9000, 12}, {60, 3000, 3}, {100, 5000, 3}}), 100},
        {"nearly black paper", Peaks({{15, 9000, 12}, {60, 3000, 3}, {100, 5000, 3}}), 180},
        {"print on a spike", Peaks({{30, 3000, 3}, {220, 50000, 0}}), 220},
        {"print on a darker spike", Peaks({{39, 3000, 3}, {135, 50000, 0}}), 135},
        {"print on a spike no brighter than print", Peaks({{39, 3000, 3}, {127, 50000, 0}}), 180},
        {"print on a level too thin for a peak", Peaks({{30, 2000, 8}, {220, 2600, 0}}), 220},
        {"print on nothing much", Peaks({{30, 3000, 3}, {220, 500, 0}}), 180},
        {"print on a flat but frequent level", Peaks({{30, 3000, 3}, {220, 12000, 0}, {221, 1, 0}}), 220},
        {"nothing", Histogram(256), 180},
    };
    // Both measurements are held against the literal level, so an error common to the two would
    // show as well.
    for (const auto &c : CASES) {
        SCOPED_TRACE(c.szName);
        const Sample page = MakeSample({c.histogram, c.histogram, c.histogram});
        EXPECT_EQ(Measure(page), (Levels{c.nLevel, c.nLevel, c.nLevel}));
        EXPECT_EQ(MeasurePlainly(page), (Levels{c.nLevel, c.nLevel, c.nLevel}));
    }
}

TEST(LevelWidths, FollowTheirRulesOnAnyHistogram)
{
    std::minstd_rand random(1);
    // Gives 0 to n inclusive. The seed is fixed, so a failing round can be repeated by its number.
    const auto upTo = [&](int n) { return int(random() >> 8) % (n + 1); };
    for (int nRound = 0; nRound < 200; ++nRound) {
        SCOPED_TRACE(nRound);
        std::array<Histogram, 3> histograms;
        // Drawn once a round and not per channel, because the rules for dark peaks and spikes
        // apply only when all three channels agree; independent draws would seldom get there.
        const int nDark = upTo(3), nSpikes = upTo(3);
        for (Histogram &h : histograms) {
            h.assign(256, upTo(20));
            // One to six peaks. When nDark is 0 their centres stay at 60 or below, which leads to
            // the fallbacks for dark results.
            for (int i = upTo(5); i >= 0; --i)
                AddPeak(h, upTo(nDark == 0 ? 60 : 255), 900 + upTo(6000), upTo(45));
            // Centres from 4 to 16 lie on both sides of the limit of 15 for dropped peaks.
            if (nDark == 1)
                AddPeak(h, 4 + upTo(12), 4000, 2);
            if (nSpikes >= 2)
                AddPeak(h, 150 + upTo(105), 25000 + upTo(60000), 0);
        }
        const Sample page = MakeSample(histograms);
        EXPECT_EQ(Measure(page), MeasurePlainly(page));
    }
}

// Two columns of three pixels: levels 100 and 200 are equally frequent, and 200 gets there first when columns are
// counted one after the other.
TEST(LevelWidths, WithAMaskGiveTheMostFrequentLevel)
{
    constexpr std::uint8_t LEVELS[] = {200, 100, 200, 100, 10, 255};
    std::vector<std::uint8_t> pixels;
    for (std::uint8_t by : LEVELS)
        pixels.insert(pixels.end(), {by, std::uint8_t(by / 2), by});
    // The rows are 200 100, 200 100 and 10 255, with half of each in the middle channel. Masking
    // one 200 or starting at the second column leaves 100 as the most frequent. In the last case
    // only the pixel of level 10 is left, which is too dark to count, so the result stays at
    // -10000.
    const struct {
        std::vector<std::uint8_t> mask;
        int nFirstColumn;
        Levels levels;
    } CASES[] = {
        {{0, 0, 0, 0, 0, 0}, 0, {200, 100, 200}},
        {{255, 0, 254, 0, 0, 0}, 0, {100, 50, 100}},
        {{0, 0, 0, 0, 0, 0}, 1, {100, 50, 100}},
        {{255, 255, 255, 255, 0, 255}, 0, {-10000, -10000, -10000}},
    };
    for (const auto &c : CASES) {
        Levels found;
        GetChannelLevelWidths(PackedView(pixels.data(), 2, 3, Format::RGB), &found[0], &found[1], &found[2],
                              c.nFirstColumn, 2, PackedView(c.mask.data(), 2, 3));
        EXPECT_EQ(found, c.levels);
    }
}
