// The histogram of each channel is freed from spikes, levels that far more pixels have than the levels beside them, and
// smoothed. Of its two highest peaks one is the paper. Where the answer looks like print or backing, the spikes or the
// plainly most frequent levels stand in for it. If it is still dark, the answer is level 180. The limits on counts are
// absolute, so a small page may have no peak at all.
#include "image/levels/LevelWidths.h"

#include "base/Log.h"
#include "image/levels/Histogram.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdlib>

namespace
{
constexpr int NO_LEVEL = -10000, NO_COUNT = -1000;
constexpr int SPIKE_COUNT = 20000; // that many pixels more than the levels beside it
constexpr int MAX_PEAKS = 10;

struct Peak {
    int nLevel = 0, nCount = 0;
};

struct Channel {
    char cName;
    std::int32_t alHist[256] = {};
    Peak mode = {NO_LEVEL, NO_LEVEL};
    int nSpike = 0;
    Peak peaks[MAX_PEAKS] = {};
    int nPeaks = 0;
    Peak chosen = {};

    int SpikeCount() const { return alHist[nSpike]; }
};
using Channels = std::array<Channel, 3>;

// Column by column: of equally frequent levels the one that got there first is the mode.
void CountLevels(Channels &channels, const ConstPage &rgb, int nFirstColumn, int nEndColumn, const ConstPage &mask)
{
    for (int x = nFirstColumn; x < nEndColumn; ++x)
        for (int y = 0; y < rgb.nHeight; ++y) {
            if (mask && mask.Row(y)[x] == 255)
                continue;
            for (std::size_t i = 0; i < channels.size(); ++i) {
                Channel &c = channels[i];
                const int nLevel = rgb.Row(y)[3 * std::size_t(x) + i], nCount = ++c.alHist[nLevel];
                if (nLevel >= 21 && nLevel <= 254 && nCount > c.mode.nCount)
                    c.mode = {nLevel, nCount};
            }
        }
}

void FlattenSpikes(Channel &c)
{
    std::int32_t *h = c.alHist;
    for (int i = 1; i < 255; ++i)
        if (h[i - 1] < SPIKE_COUNT && h[i + 1] < SPIKE_COUNT && h[i] - h[i - 1] > SPIKE_COUNT &&
            h[i] - h[i + 1] > SPIKE_COUNT) {
            h[i] = (h[i - 1] + h[i + 1]) >> 1;
            c.nSpike = i;
        }
    if (h[255] > SPIKE_COUNT)
        c.nSpike = 255;
}

void ListPeaks(Channel &c)
{
    const std::int32_t *h = c.alHist;
    for (int i = 253; i >= 2 && c.nPeaks < MAX_PEAKS; --i)
        if (h[i] >= h[i - 1] && h[i] >= h[i + 1] && h[i] > h[i - 2] && h[i] > h[i + 2] && h[i] > 1000)
            c.peaks[c.nPeaks++] = {i, h[i]};
    // A white that runs into the top end has no peak of its own. It joins the list but is not counted.
    if (c.nPeaks < MAX_PEAKS && h[253] != 0 && h[254] != 0 && h[255] != 0 && h[253] + h[254] + h[255] > h[252])
        c.peaks[c.nPeaks] = {254, h[254]};
}

bool IsDark(const Peak &peak)
{
    return peak.nLevel < 15;
}

// Black backing or borders, when each channel has other peaks to choose from.
void DropDarkPeaks(Channels &channels)
{
    const auto hasSpareDark = [](const Channel &c) {
        return c.nPeaks >= 3 && std::any_of(c.peaks, c.peaks + c.nPeaks, IsDark);
    };
    if (std::all_of(channels.begin(), channels.end(), hasSpareDark))
        for (Channel &c : channels)
            std::replace_if(c.peaks, c.peaks + c.nPeaks, IsDark, Peak());
}

// Levels on the falling flanks to both sides, 0 for what is too wide to be a peak.
int WidthOf(const std::int32_t *h, int nLevel)
{
    int nWidth = 1;
    for (int i = nLevel + 1; i <= 253 && h[i] > 500 && h[i - 1] > h[i] && h[i] > h[i + 1]; ++i)
        ++nWidth;
    for (int i = nLevel - 1; i >= 2 && h[i] > 500 && h[i - 1] < h[i] && h[i] < h[i + 1]; --i)
        ++nWidth;
    return nWidth > 70 ? 0 : nWidth;
}

Peak ChoosePeak(const Channel &c)
{
    Peak first{0, NO_COUNT}, second{0, NO_COUNT};
    for (const Peak &peak : c.peaks) {
        if (peak.nCount > first.nCount) {
            second = first;
            first = peak;
        } else if (peak.nCount > second.nCount) {
            second = peak;
        }
    }
    if (second.nCount <= 800)
        return first;
    const int nWidth1 = WidthOf(c.alHist, first.nLevel), nWidth2 = WidthOf(c.alHist, second.nLevel);
    WriteDebugLog(LOG_PLAIN, "", "", "[%s:%d](%c) width_1st=%d ,width_2nd=%d  \n", __FILE_NAME__, __LINE__, c.cName,
                  nWidth1, nWidth2);
    const int nDistance = std::abs(first.nLevel - second.nLevel);
    if (nDistance < 20)
        return first;
    if (nDistance > 50 && (first.nLevel > 128) != (second.nLevel > 128))
        return first.nLevel > 128 ? first : second;
    const bool bSecond =
        std::abs(nWidth1 - nWidth2) < 10 ? second.nLevel > first.nLevel : nWidth2 > nWidth1; // brighter, or wider
    return bSecond ? second : first;
}

template <class Test> bool All(const Channels &channels, Test test)
{
    return std::all_of(channels.begin(), channels.end(), test);
}
} // namespace

void GetChannelLevelWidths(const ConstPage &rgb, std::int32_t *plR, std::int32_t *plG, std::int32_t *plB,
                           int nFirstColumn, int nEndColumn, const ConstPage &mask)
{
    Channels channels{Channel{'R'}, Channel{'G'}, Channel{'B'}};
    auto &[r, g, b] = channels;
    const auto answer = [&, &r = r, &g = g, &b = b](auto levelOf) { // clang 14 captures no bindings by itself
        *plR = levelOf(r);
        *plG = levelOf(g);
        *plB = levelOf(b);
    };
    const auto mode = [](const Channel &c) { return c.mode.nLevel; };
    const auto spike = [](const Channel &c) { return c.nSpike; };

    CountLevels(channels, rgb, nFirstColumn, nEndColumn, mask);
    if (mask)
        return answer(mode);
    for (Channel &c : channels) {
        FlattenSpikes(c);
        SmoothHistogram5(c.alHist);
        ListPeaks(c);
    }
    DropDarkPeaks(channels);
    for (Channel &c : channels)
        c.chosen = ChoosePeak(c);
    answer([](const Channel &c) { return c.chosen.nLevel; });
    QM_LOG_AT(LOG_PLAIN, "max_R_Level=%d ,max_G_Level=%d  ,max_B_Level=%d in: \n", *plR, *plG, *plB);

    const double dFewPixels = 0.1 * double(std::int64_t(rgb.nWidth) * rgb.nHeight * 3);
    const bool bDark = All(
        channels, [](const Channel &c) { return c.chosen.nLevel < 70 && std::abs(c.chosen.nLevel - c.nSpike) > 100; });
    const bool bWeak =
        All(channels, [=](const Channel &c) { return c.chosen.nCount < dFewPixels && c.SpikeCount() > SPIKE_COUNT; });
    if (*plR < r.nSpike && (bDark || (bWeak && *plG != g.nSpike && *plB != b.nSpike)))
        answer(spike);
    const auto isDark = [&] { return *plR < 40 && *plG < 40 && *plB < 40; };
    if (isDark() && All(channels, [](const Channel &c) { return c.mode.nLevel > 128; }))
        answer(mode);
    if (isDark())
        *plR = *plG = *plB = 180;
}
