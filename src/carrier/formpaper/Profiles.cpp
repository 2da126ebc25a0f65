// Edges counted by rows and by columns. Nothing is straightened, so the edge of skewed paper is spread over many
// entries. A neighbour beyond the left or right end of a row is that end's pixel.
#include "base/Threads.h"
#include "carrier/formpaper/Detection.h"
#include "platform/Vectors.h"

namespace formpaper
{
namespace
{
constexpr int PRINT_STEP = 24; // levels between neighbours that make an edge on the paper

constexpr std::uint8_t Distance(std::uint8_t byFirst, std::uint8_t bySecond)
{
    return std::uint8_t(std::max(byFirst, bySecond) - std::min(byFirst, bySecond));
}

// In bytes throughout, so that a vector takes the most pixels.
constexpr bool IsPaperEdge(std::uint8_t byLevel, std::uint8_t byBefore, std::uint8_t byAfter, std::uint8_t byBacking,
                           std::uint8_t byTolerance)
{
    const std::uint8_t byStep = std::max(Distance(byLevel, byBefore), Distance(byLevel, byAfter));
    return std::min(byStep, Distance(byLevel, byBacking)) >= byTolerance;
}

VECTOR_FORMS int CountPaperEdges(const std::uint8_t *pRow, const std::uint8_t *pAbove, const std::uint8_t *pBelow,
                                 int nWidth, std::uint8_t byBacking, std::uint8_t byTolerance)
{
    int nCount = 0;
    for (int x = 0; x < nWidth; ++x)
        nCount += IsPaperEdge(pRow[x], pAbove[x], pBelow[x], byBacking, byTolerance);
    return nCount;
}

VECTOR_FORMS void AddPaperEdges(std::uint8_t *pCounts, const std::uint8_t *pRow, int nWidth, int nDistance,
                                std::uint8_t byBacking, std::uint8_t byTolerance)
{
    const int xInner = std::min(nDistance, nWidth), xOuter = std::max(nWidth - nDistance, xInner);
#pragma omp simd
    for (int x = xInner; x < xOuter; ++x)
        pCounts[x] += IsPaperEdge(pRow[x], pRow[x - nDistance], pRow[x + nDistance], byBacking, byTolerance);
    for (const Span end : {Span{0, xInner}, Span{xOuter, nWidth}})
        for (int x = end.nBegin; x < end.nEnd; ++x)
            pCounts[x] += IsPaperEdge(pRow[x], pRow[std::max(x - nDistance, 0)],
                                      pRow[std::min(x + nDistance, nWidth - 1)], byBacking, byTolerance);
}

// The whole row where it shows no paper.
Span PaperOfRow(const std::uint8_t *pLum, int nWidth, Backing backing, int nMargin)
{
    int xFirst = 0, xLast = nWidth - 1;
    while (xFirst < nWidth && !backing.IsPaper(pLum[xFirst]))
        ++xFirst;
    if (xFirst == nWidth)
        return {0, nWidth};
    while (!backing.IsPaper(pLum[xLast]))
        --xLast;
    return {xFirst + nMargin, xLast - nMargin};
}
} // namespace

void cfpRowHistogram(const ConstPage &lum, Backing backing, int nDistance, int yFrom, Profile rows)
{
    LogScope scope(LOG_INNER, {__FILE_NAME__, __LINE__, "cfpPositionHistogram"}, MESSAGES);
    ForRows(lum.nHeight - yFrom, [&](int i) {
        const int y = yFrom + i;
        const int yAbove = y >= nDistance ? y - nDistance : y, yBelow = y + nDistance < lum.nHeight ? y + nDistance : y;
        rows[y] = CountPaperEdges(lum.Row(y), lum.Row(yAbove), lum.Row(yBelow), lum.nWidth, std::uint8_t(backing.nLum),
                                  std::uint8_t(backing.nLumDiff));
    });
}

bool cfpColumnHistogram(const ConstPage &lum, Backing backing, int nDistance, Profile columns)
{
    constexpr int BAND = 255; // rows whose counts fit a byte
    LogScope scope(LOG_INNER, {__FILE_NAME__, __LINE__, "cfpPositionHistogram"}, MESSAGES);
    const PageBuffer counts = MakePageRetry(lum.nWidth, (lum.nHeight + BAND - 1) / BAND);
    if (!counts)
        return OutWith(scope, false);
    ForRows(counts.nHeight, [&](int nBand) {
        std::fill_n(counts.Row(nBand), lum.nWidth, 0);
        for (int y = nBand * BAND; y < std::min((nBand + 1) * BAND, lum.nHeight); ++y)
            AddPaperEdges(counts.Row(nBand), lum.Row(y), lum.nWidth, nDistance, std::uint8_t(backing.nLum),
                          std::uint8_t(backing.nLumDiff));
    });
    std::ranges::fill(columns, 0);
    for (int nBand = 0; nBand < counts.nHeight; ++nBand)
        std::transform(columns.begin(), columns.end(), counts.Row(nBand), columns.begin(), std::plus());
    return true;
}

void cfpEdgeHistogram(const Area &area, Backing backing, int nMargin, int nDistance, Profile rows)
{
    LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    const ConstPage lum = area.lum;
    const bool bColor = area.pixels.IsColor();
    ForRows(lum.nHeight, [&](int y) {
        // Luminance is a mean of the channels, so it never differs by more than all of them do.
        const auto differs = [&](int x, int xOther, int yOther) {
            return bColor ? ColorsDiffer(area.Colors(x, y), area.Colors(xOther, yOther), PRINT_STEP)
                          : std::abs(lum.Row(y)[x] - lum.Row(yOther)[xOther]) >= PRINT_STEP;
        };
        const Span paper = PaperOfRow(lum.Row(y), lum.nWidth, backing, nMargin);
        const int yBelow = std::min(y + 1, lum.nHeight - 1);
        int nCount = 0;
        for (int x = paper.nBegin; x < paper.nEnd; ++x)
            nCount += differs(x, std::min(x + nDistance, lum.nWidth - 1), y) || differs(x, x, yBelow);
        rows[y] = nCount;
    });
}
} // namespace formpaper
