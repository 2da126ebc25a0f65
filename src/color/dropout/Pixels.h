// What the dropouts do to every pixel of a page. A rule is written for one pixel, without branches (& and | in place of
// && and ||), and becomes vector code in the row loop here.
#pragma once

#include "base/Threads.h"
#include "image/Page.h"
#include "platform/Vectors.h"

#include <algorithm>
#include <array>

namespace dropout
{
constexpr int WHITE = 255, BLACK = 0;

// ---- Rules ----

constexpr int Luminance(int nRed, int nGreen, int nBlue)
{
    return (3 * nRed + 6 * nGreen + nBlue) * 6554 >> 16; // 6554 / 65536 is a tenth
}

constexpr int WhiteIf(bool bWhite)
{
    return bWhite ? WHITE : BLACK;
}

// Stretches the levels so that paper of the given one is white: 255 * level / paper.
class BackgroundLevel
{
  public:
    explicit constexpr BackgroundLevel(int nPaper)
        : m_nPaper(nPaper), m_nScale(nPaper ? ((WHITE << 16) + nPaper - 1) / nPaper : 0)
    {
    }
    constexpr int operator()(int nLevel) const
    {
        return WhiteIf(nLevel >= m_nPaper) | int(unsigned(nLevel) * unsigned(m_nScale) >> 16 & WHITE);
    }

  private:
    int m_nPaper, m_nScale;
};

// A channel, and by how much it is ahead of the brighter and of the darker of the other two.
struct ChannelLead {
    int nLevel, nLeast, nMost;
};

// Every filter but red and green stands for blue.
constexpr ChannelLead LeadOf(int nFilter, int nRed, int nGreen, int nBlue)
{
    const bool bRed = nFilter == COLORFILTER_RED, bGreen = nFilter == COLORFILTER_GREEN;
    const int nLevel = bRed ? nRed : bGreen ? nGreen : nBlue;
    const int nFirst = bRed ? nGreen : nRed, nSecond = bRed || bGreen ? nBlue : nGreen;
    return {nLevel, nLevel - std::max(nFirst, nSecond), nLevel - std::min(nFirst, nSecond)};
}

template <class Value, class Rule>
VECTOR_FORMS void MapRow(const std::uint8_t *pRgb, Value *pDst, int nWidth, Rule rule)
{
#pragma omp simd
    for (int x = 0; x < nWidth; ++x)
        pDst[x] = Value(rule(pRgb[3 * x], pRgb[3 * x + 1], pRgb[3 * x + 2]));
}

// Every pixel of the gray page becomes rule(red, green, blue) of its place in the RGB page.
template <class Rule> void MapPixels(const ConstPage &rgb, const Page &gray, Rule rule)
{
    ForRows(gray.nHeight, [&](int y) { MapRow(rgb.Row(y), gray.Row(y), gray.nWidth, rule); });
}

// Every byte of the page becomes rule(itself, that of the other page).
template <class Rule> void MergePages(const Page &page, const ConstPage &other, Rule rule)
{
    ForRows(page.nHeight, [&](int y) {
        std::uint8_t *pRow = page.Row(y);
        std::transform(pRow, pRow + page.RowBytes(), other.Row(y), pRow, rule);
    });
}

// ---- Tables ----

using LevelTable = std::array<std::uint8_t, 256>;

template <class Rule> LevelTable TableOf(Rule rule)
{
    LevelTable table;
    for (int nLevel = 0; nLevel < 256; ++nLevel)
        table[nLevel] = std::uint8_t(std::clamp(rule(nLevel), BLACK, WHITE));
    return table;
}

// The factor, in 1/1024, that stretches nRange levels to 255.
constexpr int ScaleOfRange(int nRange)
{
    return (WHITE << 10) / nRange;
}

// From the two points to black and white. Where they leave no range, the levels stay.
LevelTable StretchTable(int nBlackPoint, int nWhitePoint);

void ApplyTable(const Page &page, const LevelTable &table); // to every byte

// ---- Counts ----

constexpr int MAX_BINS = 500;
using Counts = std::array<std::int64_t, MAX_BINS>;

std::array<Counts, 3> CountChannels(const ConstPage &rgb);
Counts CountBytes(const ConstPage &page);
Counts CountValues(const std::uint16_t *punValues, int nWidth, int nHeight); // all below MAX_BINS

// The first bin on the way from nFrom to nTo, up or down, with which the sum exceeds llLimit; or nOtherwise.
int BinBeyond(const Counts &counts, int nFrom, int nTo, std::int64_t llLimit, int nOtherwise);

constexpr std::int64_t ShareOf(std::int64_t llCount, double dShare)
{
    return std::int64_t(double(llCount) * dShare);
}
} // namespace dropout
