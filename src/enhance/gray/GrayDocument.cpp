// The levels of a document: a highlight becomes white, a shadow black, and what lies between is stretched. Both are
// found by giving up a share of the pixels at each end of the histogram or, for automatic contrast, at its outer peaks.
// One table serves the whole page, so uneven lighting stays, and all that is lighter than the highlight is lost.
// Without automatic contrast an S-curve follows the stretch, and a dark page without structure comes out all black.
#include "base/Log.h"
#include "enhance/gray/Levels.h"
#include "enhance/GrayQuality.h"
#include "image/PixelFormats.h"

#include <algorithm>
#include <cstdlib>
#include <optional>

using namespace toning;

namespace
{
// Steep in the middle: print gets darker and paper cleaner.
// clang-format off
constexpr ToneTable CONTRAST_CURVE = {
      0,   0,   0,   0,   0,   0,   1,   1,   1,   1,   1,   1,   2,   2,   2,   2,
      2,   3,   3,   3,   3,   3,   4,   4,   4,   4,   5,   5,   5,   6,   6,   6,
      7,   7,   7,   8,   8,   8,   9,   9,  10,  10,  10,  11,  11,  12,  12,  13,
     13,  14,  15,  15,  16,  16,  17,  18,  18,  19,  20,  20,  21,  22,  23,  24,
     24,  25,  26,  27,  28,  29,  30,  31,  32,  33,  34,  35,  36,  37,  38,  39,
     41,  42,  43,  44,  46,  47,  48,  50,  51,  53,  54,  56,  57,  59,  60,  62,
     64,  65,  67,  69,  70,  72,  74,  76,  78,  80,  82,  84,  85,  87,  89,  91,
     94,  96,  98, 100, 102, 104, 106, 108, 110, 112, 115, 117, 119, 121, 123, 125,
    128, 130, 132, 134, 136, 138, 141, 143, 145, 147, 149, 151, 153, 155, 157, 160,
    162, 164, 166, 168, 170, 172, 173, 175, 177, 179, 181, 183, 185, 186, 188, 190,
    192, 193, 195, 196, 198, 199, 201, 202, 204, 205, 207, 208, 209, 211, 212, 213,
    214, 215, 217, 218, 219, 220, 221, 222, 223, 224, 225, 226, 227, 228, 229, 230,
    230, 231, 232, 233, 233, 234, 235, 236, 236, 237, 238, 238, 239, 239, 240, 241,
    241, 242, 242, 243, 243, 244, 244, 244, 245, 245, 246, 246, 246, 247, 247, 247,
    248, 248, 248, 249, 249, 249, 250, 250, 250, 250, 251, 251, 251, 251, 251, 252,
    252, 252, 252, 252, 253, 253, 253, 253, 253, 254, 254, 254, 254, 254, 254, 255,
};
// clang-format on

constexpr int DARK_END = 164; // no shadow lies above this level

struct Range {
    int nShadow, nHighlight;
};

// ---- By peaks ----

bool IsPeak(const LevelCounts &counts, int i)
{
    return counts[i] > std::max({counts[i - 2], counts[i - 1], counts[i + 1], counts[i + 2]}) &&
           std::min(counts[i - 1], counts[i + 1]) > counts[i] >> 4;
}

// The first peak on the way from nFrom to level 128, or 128 when there is none.
int OuterPeak(const LevelCounts &counts, int nFrom)
{
    constexpr int MIDDLE = 128;
    int i = nFrom;
    while (i != MIDDLE && !IsPeak(counts, i))
        i += nFrom < MIDDLE ? 1 : -1;
    return i;
}

Range RangeByPeaks(const LevelCounts &counts, int nPercent)
{
    const int nMore = (nPercent - 100) / 10;
    return {OuterPeak(counts, 2) + std::min(5 + nMore, 40), OuterPeak(counts, 253) - std::min(15 + nMore, 60)};
}

// ---- By clipping ----

// A level that stands alone among its neighbours below nEnd is a fill colour, not paper or print.
bool IsSpike(const LevelCounts &counts, int i, int nEnd, const char *szLevel)
{
    const std::uint32_t unAround = SumOfCounts(counts, i - 2, std::min(i + 2, nEnd - 1));
    if (10ull * counts[i] <= 7ull * unAround)
        return false;
    QM_LOG_AT(LOG_PLAIN, "don't meet the %s standard: hist[%d] = %u, count = %u\n", szLevel, i, counts[i], unAround);
    return true;
}

int ClippedHighlight(const LevelCounts &counts, std::uint32_t unClip)
{
    std::uint32_t unAbove = 0;
    for (int i = 254; i > 0; --i) {
        if (unAbove + counts[i] < unClip)
            unAbove += counts[i];
        else if (!IsSpike(counts, i, 255, "highlight"))
            return i;
    }
    return 0;
}

int ClippedShadow(const LevelCounts &counts, std::uint32_t unClip, int nHighlight)
{
    std::uint32_t unBelow = 0;
    int i = 0, nHalfway = 0;
    for (; i < nHighlight; ++i) {
        const bool bReached = unBelow + counts[i] >= unClip;
        if (bReached && IsSpike(counts, i, nHighlight, "shadow"))
            continue;
        unBelow += counts[i];
        if (nHalfway == 0 && unBelow > unClip / 2)
            nHalfway = i;
        if (bReached)
            break;
    }
    return i > DARK_END ? 0 : i > nHalfway + 5 ? nHalfway : i;
}

// The sum is a float and is added up pixel by pixel on purpose. On a large page it stops growing, and which pages count
// as black depends on that.
int MeanLevel(const ConstPage &gray)
{
    float fSum = 0;
    for (int y = 0; y < gray.nHeight; ++y)
        std::for_each_n(gray.Row(y), gray.nWidth, [&](std::uint8_t byLevel) { fSum += byLevel; });
    return int(fSum / (float(gray.nWidth) * float(gray.nHeight)));
}

// Walks up the dark part of a histogram and counts its hills: peaks with a clear valley behind them.
class DarkHills
{
  public:
    DarkHills(const LevelCounts &counts, std::uint32_t unLeast) : m_counts(counts), m_unLeast(unLeast) {}

    // A last peak that has no valley behind it lowers the count by one.
    int Count()
    {
        constexpr int MAX_HILLS = 10;
        while (m_nHills < MAX_HILLS && FindPeak())
            if (!LeavePeak())
                return m_nHills - 1;
        return m_nHills;
    }

  private:
    bool FindPeak()
    {
        while (++m_nLevel < DARK_END) {
            const std::uint32_t unCount = m_counts[m_nLevel];
            if (unCount >= m_unLeast && unCount > std::max(m_counts[m_nLevel + 1], m_counts[m_nLevel + 2])) {
                if (m_nHills == 0 || unCount >= m_counts[m_nValley] + m_unLeast)
                    return true;
            } else if (m_nHills > 0 && unCount < m_counts[m_nValley]) {
                m_nValley = m_nLevel;
            }
        }
        return false;
    }

    // On to the valley, or to where the peak turns out to be none. False when the dark part ends first.
    bool LeavePeak()
    {
        const int nPeak = m_nLevel;
        const std::uint32_t unPeak = m_counts[nPeak], unTolerance = std::min(unPeak >> 2, m_unLeast);
        while (++m_nLevel < DARK_END) {
            const std::uint32_t unHere = m_counts[m_nLevel], unNext = m_counts[m_nLevel + 1];
            if (unHere > unPeak)
                return true;
            if ((unHere >= unNext && unHere != 0) || unNext > m_counts[m_nLevel + 2])
                continue;
            if (unPeak <= unHere + unTolerance && unPeak < unNext)
                return true;
            if (m_nLevel > nPeak + 3 && unPeak >= unHere + m_unLeast - 1) {
                if (m_nHills == 0 || nPeak >= m_nValley + 3 || m_counts[m_nValley + 1] >= m_counts[m_nValley - 1])
                    ++m_nHills; // else it is a shoulder of the hill before
                m_nValley = m_nLevel;
                return true;
            }
        }
        return false;
    }

    const LevelCounts &m_counts;
    const std::uint32_t m_unLeast; // pixels by which a peak stands out
    int m_nLevel = 0, m_nValley = 0, m_nHills = 0;
};

// Nothing for a page that is dark all over and shows no structure: stretched, it would be noise.
std::optional<Range> RangeByClipping(const ConstPage &gray, const LevelCounts &counts, int nPercent)
{
    const auto unClip = std::uint32_t(float(gray.nWidth) * float(gray.nHeight) * (float(nPercent) * 0.0001f));
    const int nHighlight = ClippedHighlight(counts, unClip);
    if (nHighlight < 64 && DarkHills(counts, unClip / 10).Count() == 0 && std::abs(nHighlight - MeanLevel(gray)) < 15)
        return std::nullopt;
    const int nShadow = ClippedShadow(counts, unClip, nHighlight);
    return nHighlight > nShadow ? Range{nShadow, nHighlight} : Range{0, 255};
}

// ---- The table ----

Range Capped(Range range, std::uint8_t byBackgroundLevel)
{
    constexpr int USUAL_BACKGROUND = 230, NARROW = 72, NARROW_SHADOW = 96;
    range.nHighlight = std::min<int>(range.nHighlight, byBackgroundLevel ? byBackgroundLevel : USUAL_BACKGROUND);
    range.nShadow = std::max(range.nShadow, 0);
    if (range.nHighlight - range.nShadow < NARROW)
        range.nShadow = std::min(range.nShadow, NARROW_SHADOW);
    return range;
}

ToneTable DocumentTable(const ConstPage &gray, const DocumentTones &tones)
{
    const int nPercent = tones.unPercent == 0 || tones.unPercent >= 10000 ? 100 : tones.unPercent;
    const LevelCounts counts = CountPageLevels(gray);
    const std::optional<Range> found =
        tones.bAutoContrast ? RangeByPeaks(counts, nPercent) : RangeByClipping(gray, counts, nPercent);
    ToneTable table{};
    if (!found) {
        QM_LOG_AT(LOG_PLAIN, "GrayDocument out - Success [black]\n");
        return table;
    }
    const Range range = Capped(*found, tones.byBackgroundLevel);
    QM_LOG_AT(LOG_PLAIN, "Brightness=100, Contrast=100, Highlight=%d, Shadow=%d, gamma=100\n", range.nHighlight,
              range.nShadow);
    BuildLevelTable(table.data(), std::uint8_t(range.nHighlight), std::uint8_t(range.nShadow));
    if (!tones.bAutoContrast)
        for (std::uint8_t &byLevel : table)
            byLevel = CONTRAST_CURVE[byLevel];
    QM_LOG_AT(LOG_PLAIN, "GrayDocument out - Success\n");
    return table;
}
} // namespace

std::int32_t GrayDocument(const ConstPage &src, const Page &dst, const DocumentTones &tones)
{
    QM_LOG_AT(LOG_PLAIN, "GrayDocument in\n");
    QM_LOG_AT(LOG_PLAIN, "Brightness=100, Contrast=100, gamma=100, percent=%d, color filter=%d, autocontrast=%d\n",
              tones.unPercent, tones.byColorFilter, tones.bAutoContrast ? GRAYOPTION_AUTOCONTRAST : 0);
    if (src.IsEmpty())
        return 0;
    ConstPage gray = src;
    if (src.IsColor()) {
        if (const std::int32_t lResult = Color2Gray(src, dst, std::min<std::uint8_t>(tones.byColorFilter, 3)))
            return lResult;
        gray = dst;
    }
    FinalColor(gray, dst, DocumentTable(gray, tones));
    return 0;
}
