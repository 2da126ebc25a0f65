// Sheets of types 3 and 4, which have one black bar across their whole width. Columns that are black in most rows of
// the bar's band are compared with a bar of the type's length that has nothing black beside it. The ends are found to a
// sample. The bar is the same from both ends, so a sheet never counts as inverted, and on a black backing any place
// would do.
#include "carrier/recognition/TopEdge.h"

#include <numeric>

namespace carrier
{
namespace
{
// Inches.
constexpr double BAR_OF_TYPE_3 = 8.593, BAR_OF_TYPE_4 = 8.396;
constexpr double BAR_TOP = 0.06, BAR_BOTTOM = 0.415;
constexpr double PATTERN_HEIGHT = 0.475, LINE_FROM = 0.435, LINE_TO = 0.515, LINE_LENGTH = 2;
constexpr double NARROWEST_SAMPLE = 6;

constexpr int BLACK_LEVEL = 30;
constexpr int BESIDE = 8; // columns at each end of the bar that should not be black

int TopRowOf(const TopEdge &edge)
{
    const double c = edge.dCos;
    const std::optional<int> line =
        edge.FindLine(edge.yRef + rd(LINE_FROM / c * DPI), edge.yRef + rd(LINE_TO / c * DPI), rd(LINE_LENGTH * DPI));
    return line ? *line - rd(DPI * PATTERN_HEIGHT / c) : edge.yRef;
}

// Makes each column 1 where it is black and -1 where not. False where too few rows are black along most of a bar.
bool ProjectBand(const TopEdge &edge, int nTopRow, int nLength, int *pColumns)
{
    const ConstPage lum = edge.sample.luminance;
    const int nFirst = nTopRow + rd(DPI * edge.dCos * BAR_TOP), nEnd = nTopRow + rd(edge.dCos * BAR_BOTTOM * DPI);
    const int nNeeded = rd((nEnd - nFirst) * 0.85);
    int nBlackRows = 0;
    for (int nLine = nFirst; nLine < nEnd; ++nLine) {
        const int nShift = -rd((nLine - nTopRow) * edge.dSlope);
        int nCount = 0;
        for (int x = std::max(nShift, 0); x < lum.nWidth + std::min(nShift, 0); ++x)
            if (const int y = nLine + edge.shifts[x]; y >= 0 && y < lum.nHeight && lum.Row(y)[x] <= BLACK_LEVEL) {
                ++pColumns[x];
                ++nCount;
            }
        nBlackRows += nCount > rd(nLength * 0.9);
    }
    for (int x = 0; x < lum.nWidth; ++x)
        pColumns[x] = pColumns[x] >= nNeeded ? 1 : -1;
    return nBlackRows >= nNeeded;
}

// The first column of the bar. pSums[x] is the sum of the columns left of x.
std::optional<int> MatchBar(const int *pSums, int nWidth, int nLength)
{
    const auto sumOf = [=](int x, int nCount) {
        return pSums[std::clamp(x + nCount, 0, nWidth)] - pSums[std::clamp(x, 0, nWidth)];
    };
    const int nLeastScore = rd(nLength * 0.95);
    std::optional<int> best;
    for (int x = -BESIDE, nBestScore = nLeastScore; x < nWidth - nLeastScore + BESIDE; ++x) {
        const int nScore = sumOf(x, nLength) - sumOf(x - BESIDE, BESIDE) - sumOf(x + nLength, BESIDE);
        if (nScore > nBestScore) {
            nBestScore = nScore;
            best = x;
        }
    }
    return best;
}
} // namespace

Recognition cdcsCSRecognition_T3T4(const SheetSample &sample, int nCarrierSheetType, const SheetPattern &known)
{
    LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    if (!AsksForBar(nCarrierSheetType)) {
        QM_LOG(LOG_VALUES, "Skip the recognition of Type 3 & 4 of Carrier sheet.\n");
        return Unchanged(sample, known);
    }
    if (sample.bFailed || HasNoFrontSheet(sample, known))
        return Unchanged(sample, known);
    const TopEdge edge(sample);
    const int nWidth = sample.luminance.nWidth;
    const Buffer<int> sums = MakeBufferRetry<int>(nWidth + 1, ZERO_FILLED);
    if (!edge || !sums)
        return Unchanged(sample, known, scope.Out(cdcNoMemory(LOG_HERE, nWidth * sizeof(int))));

    QM_LOG(LOG_COM, "Get the sample bar positions of Carrier sheet patterns.\n");
    const int nTopRow = TopRowOf(edge);
    const int nLength =
        rd((AsksFor(nCarrierSheetType, SHEET_TYPE_3) ? BAR_OF_TYPE_3 : BAR_OF_TYPE_4) * edge.dCos * DPI);
    SheetPattern pattern;
    pattern.CSPtnHeight = PATTERN_HEIGHT;
    if (rd(DPI * edge.dCos * NARROWEST_SAMPLE) >= nWidth)
        return Conclude(edge, nTopRow, pattern, LOG_HERE);
    QM_LOG(LOG_COM, "Get sample projection.\n");
    if (!ProjectBand(edge, nTopRow, nLength, &sums[1]))
        return Conclude(edge, nTopRow, pattern, LOG_HERE);
    QM_LOG(LOG_COM, "Compare.\n");
    std::partial_sum(sums.get(), sums.get() + nWidth + 1, sums.get());
    if (const std::optional<int> x = MatchBar(sums.get(), nWidth, nLength)) {
        pattern.IsCarrierSheet = nCarrierSheetType & (SHEET_TYPE_3 | SHEET_TYPE_4);
        pattern.left = edge.PointOf(nTopRow, *x);
        pattern.right = edge.PointOf(nTopRow, *x + nLength);
    }
    return Conclude(edge, nTopRow, pattern, LOG_HERE);
}
} // namespace carrier
