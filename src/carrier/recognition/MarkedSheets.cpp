// Sheets of types 1, 2, 5 and 6. The line below the pattern gives the scale of the pattern, and a bare spot of its band
// the level that marks stand out from. Two rows of cells are read along the top edge and matched with the template of
// the type, forwards and mirrored. Where that fails, a second pass takes the first long line near the top border for
// the sheet's edge. The ends are found to half a cell, 0.06 inch, or to a sample where the pattern ends in a block.
// It fails where the reference column misses the band, as on a narrow sheet far from the left of the scan, and may
// where over an inch of light backing shows beside the sheet, which counts as marks. The block of a mirrored type 6
// lies at the limit of the search for it, and such a sheet can be placed a quarter inch off.
#include "carrier/recognition/MarkMatch.h"
#include "carrier/recognition/TopEdge.h"

#include <cstdlib>
#include <numeric>

namespace carrier
{
namespace
{
constexpr double CELL_INCHES = 0.125;
constexpr double LINE_REACH = USUAL_PATTERN_HEIGHT / 2; // inches round its place in which a line is sought
constexpr int BLACK_LEVEL = 24, LIGHT_BAND_LEVEL = 96, HIGHEST_THRESHOLD = 180;
constexpr int FEWEST_MARKS = 6;
constexpr DocumentSize SMALL_SHEET_LIMIT = {3.713, 6.073};

struct MarkSearch {
    const MarkScheme &scheme;
    const TopEdge &edge;
    bool bHasLine = false;
    int nTopRow = edge.yRef;
    double dScale = 1;        // of the pattern's height
    bool bBlackSheet = false; // levels are inverted, so that marks are always the brighter
    int nThreshold = 0;       // above which a level is a mark

    int Shown(int nLevel) const { return bBlackSheet ? 255 - nLevel : nLevel; }
    int PatternRows() const { return rd(dScale * USUAL_PATTERN_HEIGHT / edge.dCos * DPI); }
};

void FindLineBelowPattern(MarkSearch &search)
{
    const TopEdge &edge = search.edge;
    const double c = edge.dCos;
    const std::optional<int> line = edge.FindLine(edge.yRef + rd((USUAL_PATTERN_HEIGHT - LINE_REACH / c) / c * DPI),
                                                  edge.yRef + rd((USUAL_PATTERN_HEIGHT + LINE_REACH / c) / c * DPI),
                                                  rd(search.scheme.dLineLength * DPI));
    search.bHasLine = line.has_value();
    if (line) {
        search.dScale = (*line - edge.yRef) / (USUAL_PATTERN_HEIGHT / c * DPI);
        search.nTopRow = *line - search.PatternRows();
    }
}

void FindLineNearTop(MarkSearch &search)
{
    constexpr double REACH_DOWN = 0.668;
    const TopEdge &edge = search.edge;
    const double c = edge.dCos;
    search.nTopRow = edge.FindLine(edge.yRef - tr(DPI / c * LINE_REACH / c - 0.5), edge.yRef + rd(REACH_DOWN / c * DPI),
                                   rd(search.scheme.dLineLength * DPI))
                         .value_or(edge.yRef);
}

// The mean of a window of 0.4 by 0.08 inch. Nothing where it lies outside the sample.
std::optional<int> BandLevel(const MarkSearch &search)
{
    const TopEdge &edge = search.edge;
    const ConstPage lum = edge.sample.luminance;
    const double dDepth = search.dScale * search.scheme.dReferenceDepth;
    const int xMiddle = edge.xRef - rd(dDepth * edge.dSin * DPI), yTop = search.nTopRow + rd(dDepth * edge.dCos * DPI);
    const int xFrom = std::max(xMiddle - rd(0.2 * DPI), 0), xTo = std::min(xMiddle + rd(0.2 * DPI), lum.nWidth);
    const int yTo = std::min(yTop + rd(search.dScale * 0.08 * DPI), lum.nHeight);
    int nSum = 0, nCount = 0;
    for (int y = std::max(yTop, 0); y < yTo; ++y)
        for (int x = xFrom; x < xTo; ++x, ++nCount)
            nSum += lum.Row(y)[x];
    return nCount ? std::optional(nSum / nCount) : std::nullopt;
}

bool ChooseThreshold(MarkSearch &search)
{
    std::optional<int> level = BandLevel(search);
    const std::optional<int> backing = search.edge.sample.backingLevel;
    if (level && *level <= BLACK_LEVEL && backing && *backing <= BLACK_LEVEL && search.bHasLine) {
        // A black band shows no top edge on a black backing, so only the line below it can be trusted.
        search.nTopRow += search.PatternRows();
        search.dScale = 1;
        search.nTopRow -= search.PatternRows();
        level = BandLevel(search);
    }
    if (!level)
        return false;
    search.bBlackSheet = search.scheme.bSmallSheet && *level >= LIGHT_BAND_LEVEL;
    search.nThreshold = search.Shown(*level) + search.scheme.nMarkContrast;
    return search.scheme.bSmallSheet || search.nThreshold <= HIGHEST_THRESHOLD;
}

// Of both rows together.
struct MarkCount {
    int nMarks = 0, nChanges = 0;
};

void ReadRow(const MarkSearch &search, double dDepth, std::int8_t *pCells, MarkCount &count)
{
    constexpr int SECOND_LOOK = 4;              // rows further down
    constexpr int UNSURE_STEP = 20;             // levels between two bare cells that leave both undecided
    constexpr int LONG_RUN = 4, LONG_MARKS = 8; // of the cells in longer runs only so many count as marks
    const TopEdge &edge = search.edge;
    const ConstPage lum = edge.sample.luminance;
    const int nStep = rd(DPI * edge.dCos * 512); // a cell, in 4096ths of a sample
    const int nCells = (lum.nWidth * 4096 - nStep - 1) / nStep;
    const int nStart = nStep / 2 - rd(edge.dSin * dDepth * DPI * 4096);
    const int nLine = search.nTopRow + rd(edge.dCos * dDepth * DPI);
    const auto pairAt = [&](int x, int y) { return search.Shown((lum.Row(y)[x] + lum.Row(y)[x + 1]) >> 1); };

    int nRun = 0, nInLongRuns = 0, nPrevious = 0;
    const auto endRun = [&] {
        nInLongRuns += nRun > LONG_RUN ? nRun : 0;
        nRun = 0;
    };
    for (int i = 0; i < nCells; ++i) {
        const int x = (nStart + i * nStep + 2048) >> 12;
        if (x < 0 || x + 1 >= lum.nWidth)
            continue;
        const int y = nLine + edge.shifts[x];
        if (y < 0 || y + SECOND_LOOK >= lum.nHeight)
            continue;
        const int nLevel = std::max(pairAt(x, y), pairAt(x, y + SECOND_LOOK));
        if (nLevel > search.nThreshold) {
            pCells[i] = CELL_MARK;
            ++count.nMarks;
            ++nRun;
            count.nChanges += pCells[i - 1] != CELL_MARK;
        } else {
            if (pCells[i - 1] == CELL_BARE && std::abs(nLevel - nPrevious) > UNSURE_STEP) {
                pCells[i - 1] = CELL_UNDECIDED;
                ++count.nChanges;
            } else {
                pCells[i] = CELL_BARE;
            }
            endRun();
        }
        nPrevious = nLevel;
    }
    endRun();
    count.nMarks -= std::max(nInLongRuns - LONG_MARKS, 0);
}

std::optional<Reading> ReadMarks(const MarkSearch &search, const CellRows &cells)
{
    const MarkScheme &scheme = search.scheme;
    MarkCount count;
    for (const int nRow : {ROW_A, ROW_B})
        ReadRow(search, scheme.rows[nRow].dDepth * search.dScale, cells.rows[nRow], count);
    if (count.nMarks < FEWEST_MARKS || count.nMarks > scheme.nMostMarks || count.nChanges > scheme.nMostChanges)
        return std::nullopt;
    return MatchMarks(scheme, cells, !search.bBlackSheet);
}

// The samples by which the sheet lies right of where its cells put it. The block at its end is sought half an inch down
// the sheet, and stops 0.04 inch short of the edge.
int OffsetOfEnd(const MarkSearch &search, int xEnd, bool bMirrored)
{
    constexpr int SIDE = rd(0.03 * DPI), REACH = rd(1.5 * CELL_INCHES * DPI), RIM = rd(0.04 * DPI);
    constexpr int LEAST_CONTRAST = 16;
    const TopEdge &edge = search.edge;
    const ConstPage lum = edge.sample.luminance;
    const int xStart = xEnd - rd(search.dScale * 0.5 * edge.dSin * DPI);
    const int y = edge.PointOf(search.nTopRow, xEnd).y + rd(search.dScale * 0.5 * edge.dCos * DPI);
    if (y < 0 || y >= lum.nHeight)
        return 0;
    const auto meanFrom = [&](int x) {
        return search.Shown(std::accumulate(lum.Row(y) + x, lum.Row(y) + x + SIDE, SIDE / 2) / SIDE);
    };
    int nBest = LEAST_CONTRAST, nOffset = 0;
    bool bLooked = false;
    for (int nAway = 0; nAway < REACH; ++nAway)
        for (const int x : {xStart - nAway, xStart + nAway}) {
            if (x - SIDE < 0 || x + SIDE >= lum.nWidth)
                continue;
            bLooked = true;
            const int nLeft = meanFrom(x - SIDE), nRight = meanFrom(x + 1);
            if ((nLeft > search.nThreshold) != (nRight > search.nThreshold) && std::abs(nLeft - nRight) >= nBest) {
                nBest = std::abs(nLeft - nRight);
                nOffset = x - xStart;
            }
        }
    return bLooked ? nOffset + (bMirrored ? -RIM : RIM) : 0;
}

void PlaceEnds(const MarkSearch &search, Reading reading, SheetPattern &pattern)
{
    const MarkScheme &scheme = search.scheme;
    const TopEdge &edge = search.edge;
    const double c = edge.dCos, dCutOff = scheme.dCutOff * c;
    const double dLeft = (reading.nShift + 0.5) * c * CELL_INCHES;
    const double dRight = ((reading.nShift + scheme.Cells()) * CELL_INCHES + scheme.dRightEnd) * c;
    pattern.left = edge.PointOf(search.nTopRow, rd((reading.bMirrored ? dLeft : dLeft + dCutOff) * DPI));
    pattern.right = edge.PointOf(search.nTopRow, rd((reading.bMirrored ? dRight - dCutOff : dRight) * DPI));
    if (!scheme.bRefinesEnd)
        return;
    const int nOffset = OffsetOfEnd(search, reading.bMirrored ? pattern.left.x : pattern.right.x, reading.bMirrored);
    for (SamplePoint *pEnd : {&pattern.left, &pattern.right}) {
        pEnd->x += nOffset;
        pEnd->y += rd(nOffset * edge.dSlope);
    }
}

struct Pass {
    Recognition answer;
    bool bHasLine = false;
};

Pass RunPass(const MarkScheme &scheme, int nCode, const SheetSample &sample, const SheetPattern &known,
             void (*pfnFindLine)(MarkSearch &), const LogPlace &place)
{
    if (sample.bFailed || (!scheme.bSmallSheet && HasNoFrontSheet(sample, known)))
        return {Unchanged(sample, known)};
    const TopEdge edge(sample);
    const int nWidth = sample.luminance.nWidth, nCells = rd(double(nWidth) / DPI / edge.dCos * 8);
    const int nRoom = CELLS_BEFORE + nCells + scheme.Cells() + CELLS_BEHIND;
    const Buffer<std::int8_t> block = MakeBufferRetry<std::int8_t>(2 * nRoom, ZERO_FILLED);
    if (!edge || !block)
        return {Unchanged(sample, known, cdcNoMemory(place, 2 * nRoom + nWidth * sizeof(int)))};

    MarkSearch search{scheme, edge};
    pfnFindLine(search);
    const CellRows cells = {{&block[CELLS_BEFORE], &block[nRoom + CELLS_BEFORE]}, nCells};
    const std::optional<Reading> reading = ChooseThreshold(search) ? ReadMarks(search, cells) : std::nullopt;
    SheetPattern pattern;
    pattern.CheckIsBlackSheet = search.bBlackSheet;
    pattern.CSPtnHeight = search.dScale * USUAL_PATTERN_HEIGHT;
    if (reading) {
        pattern.IsCarrierSheet = nCode;
        pattern.IsCSInvert = reading->bMirrored != scheme.bInvertsForward;
        PlaceEnds(search, *reading, pattern);
    }
    return {Conclude(edge, search.nTopRow, pattern, place, scheme.bSmallSheet), search.bHasLine};
}

Recognition Recognize(const MarkScheme &scheme, int nCode, SheetSample sample, const SheetPattern &known,
                      LogScope &scope)
{
    auto [answer, bHasLine] = RunPass(scheme, nCode, sample, known, FindLineBelowPattern, scope.Place());
    const bool bNeedsLine = scheme.bSmallSheet || sample.bRearOfDuplex;
    const bool bSure = answer.pattern.IsCarrierSheet != SHEET_NONE && (bHasLine || !bNeedsLine);
    if (answer.nMessage == MSG_SUCCESS && !bSure) {
        sample.top.y = answer.nTopY;
        answer = RunPass(scheme, nCode, sample, answer.pattern, FindLineNearTop, scope.Place()).answer;
    }
    scope.Out(answer.nMessage);
    return answer;
}
} // namespace

Recognition cdcsCSRecognition_T1T2(const SheetSample &sample, int nTypeSelect, const SheetPattern &known)
{
    LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    const int nCode = nTypeSelect == 0 ? SHEET_TYPE_1 : nTypeSelect & (SHEET_TYPE_1 | SHEET_TYPE_2);
    if (nCode != SHEET_NONE)
        return Recognize(AsksFor(nCode, SHEET_TYPE_1) ? SCHEME_1 : SCHEME_2, nCode, sample, known, scope);
    QM_LOG(LOG_VALUES, "Skip the recognition of Type 1 & 2 of Carrier sheet.\n");
    return Unchanged(sample, known);
}

Recognition cdcsCSRecognition_T5(const SheetSample &sample, int nCarrierSheetType, const SheetPattern &known)
{
    LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    if (AsksFor(nCarrierSheetType, SHEET_TYPE_5))
        return Recognize(SCHEME_5, SHEET_TYPE_5, sample, known, scope);
    QM_LOG(LOG_VALUES, "Skip the recognition of Type 5 of Carrier sheet.\n");
    return Unchanged(sample, known);
}

Recognition cdcsCSRecognition_T6(const SheetSample &sample, int nCarrierSheetType, DocumentSize size,
                                 const SheetPattern &known)
{
    LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    if (!AsksFor(nCarrierSheetType, SHEET_TYPE_6))
        QM_LOG(LOG_VALUES, "Skip the recognition of Type 6 of Carrier sheet.\n");
    else if (size.dWidth > 0 && size.dWidth < SMALL_SHEET_LIMIT.dWidth && size.dHeight > 0 &&
             size.dHeight < SMALL_SHEET_LIMIT.dHeight)
        return Recognize(SCHEME_6, SHEET_TYPE_6, sample, known, scope);
    return Unchanged(sample, known);
}
} // namespace carrier
