// The paper falls into areas that print, the binding and the frame of the image keep apart. Each large one has a level,
// the peak of its histogram, and every pixel of it gets the gain that brings it to that level. Print and small areas
// take their gain from the open paper before and behind them along the binding, where the shadow is the same.
// A large smooth part of a picture passes for paper, and is evened out.
#include "base/List.h"
#include "base/Threads.h"
#include "image/levels/Histogram.h"
#include "image/maps/Morphology.h"
#include "platform/Vectors.h"
#include "repair/books/Steps.h"
#include "repair/Pixels.h"

namespace books
{
namespace
{
constexpr int LARGE_AREA_DIVISOR = 64; // of the page
constexpr int DARKEST_PAPER = 65;

// The gradient that makes an edge grows with the level, so that print is found in the shadow too.
VECTOR_FORMS void EdgeRow(std::uint8_t *pMask, const std::uint8_t *pRow, std::ptrdiff_t nStride, int nWidth)
{
#pragma omp simd
    for (int x = 1; x < nWidth - 1; ++x) {
        const int nLimit = (70 * pRow[x] >> 8) + 10;
        pMask[x] = repair::SquaredGradient(pRow - nStride, pRow, pRow + nStride, x) > 2 * nLimit * nLimit ? BARRIER : 0;
    }
}

void MarkSides(const Page &mask, const BSCBindingLine &line)
{
    const std::ptrdiff_t nStep = line.bVertical ? 1 : mask.nBytesPerLine;
    ForRows(LengthAlong(mask, line.bVertical), [&](int nAlong) {
        const SCPoint point = line.PointAt(nAlong);
        std::uint8_t *pOnLine = mask.Row(point.y) + point.x;
        for (int n = 1, nEnd = LengthAcross(mask, line.bVertical) - int(line.Across(nAlong)); n < nEnd; ++n)
            pOnLine[n * nStep] |= BEYOND_BINDING;
    });
}

void BSCMarkFrameAndLine(const Page &mask, const BSCBindingLine &line, bool bSet)
{
    const auto mark = [&](SCPoint point) {
        std::uint8_t &by = mask.Row(point.y)[point.x];
        by = std::uint8_t(bSet ? by | BARRIER : by & ~BARRIER);
    };
    for (int x = 0; x < mask.nWidth; ++x) {
        mark({x, 0});
        mark({x, mask.nHeight - 1});
    }
    for (int y = 0; y < mask.nHeight; ++y) {
        mark({0, y});
        mark({mask.nWidth - 1, y});
    }
    for (int n = 0; n < LengthAlong(mask, line.bVertical); ++n)
        mark(line.PointAt(n));
}

struct Span {
    int y, xFrom, xTo; // xTo not included
};

bool IsOpen(std::uint8_t byMask)
{
    return !(byMask & (BARRIER | VISITED));
}

// Collects the open pixels that are joined to (x, y) by their sides, and marks them. The frame is a barrier.
bool CollectArea(const Page &mask, int x, int y, List<Span> &spans)
{
    const auto takeSpanAt = [&](int xSeed, int ySeed) {
        std::uint8_t *pRow = mask.Row(ySeed);
        Span span = {ySeed, xSeed, xSeed};
        while (IsOpen(pRow[span.xFrom - 1]))
            pRow[--span.xFrom] |= VISITED;
        while (IsOpen(pRow[span.xTo]))
            pRow[span.xTo++] |= VISITED;
        return spans.Add(span);
    };
    spans.Clear();
    if (!takeSpanAt(x, y))
        return false;
    for (int i = 0; i < spans.Count(); ++i) {
        const Span span = spans[i];
        for (const int yNext : {span.y - 1, span.y + 1}) {
            const std::uint8_t *pRow = mask.Row(yNext);
            for (int xNext = span.xFrom; xNext < span.xTo; ++xNext)
                if (IsOpen(pRow[xNext]) && !takeSpanAt(xNext, yNext))
                    return false;
        }
    }
    return true;
}

// The highest peak, or the next brighter one of more than half its height: much of an area may lie in the shadow.
int PaperLevel(const ConstPage &gray, const List<Span> &area)
{
    std::int32_t alHistogram[256] = {};
    for (const Span span : area)
        for (const std::uint8_t byLevel : std::span(gray.Row(span.y) + span.xFrom, gray.Row(span.y) + span.xTo))
            ++alHistogram[byLevel];
    SmoothHistogram(alHistogram);
    std::uint32_t aunPeaks[128], unPeaks = 0, unHighest = 0;
    FindHistogramPeaks(alHistogram, aunPeaks, &unPeaks, &unHighest);
    for (const std::uint32_t unPeak : std::span(aunPeaks, unPeaks))
        if (unPeak > unHighest && alHistogram[unPeak] > alHistogram[unHighest] / 2)
            return int(unPeak);
    return int(unHighest);
}

// A small area becomes a barrier.
void SetGainsOfArea(const ConstPage &gray, const Page &mask, const List<Span> &area, const GainMap &map)
{
    std::int64_t llPixels = 0;
    for (const Span &span : area)
        llPixels += span.xTo - span.xFrom;
    if (llPixels < std::int64_t(gray.nWidth) * gray.nHeight / LARGE_AREA_DIVISOR) {
        for (const Span span : area)
            for (int x = span.xFrom; x < span.xTo; ++x)
                mask.Row(span.y)[x] |= BARRIER;
        return;
    }
    const int nPaper = PaperLevel(gray, area);
    if (nPaper < DARKEST_PAPER)
        return;
    std::uint32_t aunGains[256];
    for (int nLevel = 0; nLevel < 256; ++nLevel)
        aunGains[nLevel] = nPaper * GainMap::UNCHANGED / (nLevel + 1);
    for (const Span span : area)
        std::transform(gray.Row(span.y) + span.xFrom, gray.Row(span.y) + span.xTo, map.Row(span.y) + span.xFrom,
                       [&](std::uint8_t byLevel) { return aunGains[byLevel]; });
}

bool SetGainsOfPaper(const ConstPage &gray, const Page &mask, const GainMap &map)
{
    List<Span> area;
    for (int y = 0, nWidth = mask.nWidth; y < mask.nHeight; ++y) {
        const std::uint8_t *pRow = mask.Row(y);
        for (int x = 0; x < nWidth; ++x) {
            if (!IsOpen(pRow[x]))
                continue;
            if (!CollectArea(mask, x, y, area))
                return false;
            SetGainsOfArea(gray, mask, area, map);
        }
    }
    return true;
}

// The mean gain of the pixels of a window that are no barrier, from sums over all that lies above and left of a place.
// The sums wrap round, which does no harm to those of a window.
class WindowMeans
{
  public:
    WindowMeans(const ConstPage &mask, const GainMap &map)
        : m_nWidth(map.nWidth), m_nHeight(map.nHeight), m_sums(MakeRows<Sum>(m_nHeight + 1, m_nWidth + 1))
    {
        if (!m_sums)
            return;
        std::fill_n(Row(0), m_nWidth + 1, Sum{});
        for (int y = 0, nWidth = m_nWidth; y < m_nHeight; ++y) {
            const std::uint8_t *pMask = mask.Row(y);
            const std::uint32_t *pGains = map.Row(y);
            Sum *pAbove = Row(y), *pSums = Row(y + 1), inRow = pSums[0] = {};
            for (int x = 0; x < nWidth; ++x) {
                const std::uint32_t unOpen = !(pMask[x] & BARRIER);
                inRow = {inRow.unGains + unOpen * pGains[x], inRow.unPixels + unOpen};
                pSums[x + 1] = {pAbove[x + 1].unGains + inRow.unGains, pAbove[x + 1].unPixels + inRow.unPixels};
            }
        }
    }
    explicit operator bool() const { return bool(m_sums); }

    // Both corners belong to the window, which holds at least one such pixel.
    std::uint32_t Of(SCPoint from, SCPoint to) const
    {
        const int xFrom = std::max(from.x, 0), xTo = std::min(to.x + 1, m_nWidth);
        const Sum *pTop = Row(std::max(from.y, 0)), *pBottom = Row(std::min(to.y + 1, m_nHeight));
        const auto within = [&](std::uint32_t Sum::*pSum) {
            return pBottom[xTo].*pSum - pBottom[xFrom].*pSum - pTop[xTo].*pSum + pTop[xFrom].*pSum;
        };
        return within(&Sum::unGains) / within(&Sum::unPixels);
    }

  private:
    struct Sum {
        std::uint32_t unGains, unPixels;
    };

    Sum *Row(int y) const { return m_sums.get() + std::ptrdiff_t(y) * (m_nWidth + 1); }

    const int m_nWidth, m_nHeight;
    const Buffer<Sum> m_sums;
};

// One column, or for a horizontal binding one row. Its two ends are no barriers.
void InterpolateLine(const ConstPage &mask, const WindowMeans &means, bool bVertical, int nAcross, const GainMap &map)
{
    constexpr int REACH = 16, SIDEWAYS = 8; // of the windows before and behind a barrier
    const auto indexOf = [=, nWidth = std::ptrdiff_t(mask.nWidth)](int nAlong) {
        return bVertical ? nAlong * nWidth + nAcross : nAcross * nWidth + nAlong;
    };
    const auto meanOf = [&](int nFrom, int nTo) -> std::uint64_t {
        return means.Of(BSCBindingLine::PointOf(bVertical, nFrom, nAcross - SIDEWAYS),
                        BSCBindingLine::PointOf(bVertical, nTo, nAcross + SIDEWAYS));
    };
    for (int nBehind = 1, nBefore = 0; nBehind < LengthAlong(mask, bVertical); ++nBehind) {
        if (mask.pPixels[indexOf(nBehind)] & BARRIER)
            continue;
        if (nBehind - nBefore > 1) {
            const std::uint64_t unBefore = meanOf(nBefore - REACH, nBefore),
                                unBehind = meanOf(nBehind, nBehind + REACH);
            for (int n = nBefore + 1; n < nBehind; ++n)
                map.gains[indexOf(n)] =
                    std::uint32_t((unBefore * (nBehind - n) + unBehind * (n - nBefore)) / (nBehind - nBefore));
        }
        nBefore = nBehind;
    }
}
} // namespace

PageBuffer MakeEdgeSideMask(const ConstPage &gray, const BSCBindingLine &line)
{
    PageBuffer mask = MakePage(gray.nWidth, gray.nHeight, Format::GRAY, ZERO_FILLED);
    if (!mask)
        return {};
    ForRows(gray.nHeight - 2,
            [&](int i) { EdgeRow(mask.Row(i + 1), gray.Row(i + 1), gray.nBytesPerLine, gray.nWidth); });
    MarkSides(mask, line);
    QM_LOG_AT(LOG_ENGINE, "Checked! Preprocess done.\n");
    if (MarkBitDilate3x3(mask) != 0 || MarkBitErode3x3(mask) != 0)
        return {};
    return mask;
}

GainMap BSCBuildGainMap(const ConstPage &gray, const Page &mask, const BSCBindingLine &line)
{
    GainMap map = {MakeRows<std::uint32_t>(gray.nHeight, gray.nWidth), gray.nWidth, gray.nHeight};
    if (!map)
        return {};
    std::fill(map.Row(0), map.Row(map.nHeight), GainMap::UNCHANGED); // which the frame and the line keep
    BSCMarkFrameAndLine(mask, line, true);
    if (!SetGainsOfPaper(gray, mask, map))
        return {};
    BSCMarkFrameAndLine(mask, line, false);
    const WindowMeans means(mask, map);
    if (!means)
        return {};
    ForRows(LengthAcross(mask, line.bVertical), [&](int n) { InterpolateLine(mask, means, line.bVertical, n, map); });
    return map;
}
} // namespace books
