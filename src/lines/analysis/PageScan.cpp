// The page is scanned from the top, and every black pixel without a label starts an object. Small objects are print.
// The others are measured at the direction of their outline, and are a single line, a row of fields or a grid; where
// that direction does not fit, the others are tried. What the lines leave of an object is looked at piece by piece, and
// all that has no mark then is ink. An object that cannot be taken apart is ink too, and the scan goes on.
#include "lines/analysis/Analysis.h"

#include <cstring>

namespace lines
{
namespace
{
Rest AnalyseObject(FLRAnalysis &analysis)
{
    FLRObject &object = analysis.object;
    const FLRParams &params = analysis.params;
    if (object.iMinSide < params.iMaxLineThickness) {
        FLRAnalyseCandidateLine(analysis, object.iWidth < params.iMaxLineThickness ? VERTICAL : HORIZONTAL);
        return Rest::IS_INK;
    }
    FLRFindDirections(analysis.page, object);
    FLRMeasureObject(object, object.iAngle[0]);
    analysis.work.wPassKind = PassKind::GROWTH;
    if (object.Thickness() > object.iMinSide + params.iThicknessTolerance) {
        object.iAnalysisType = AnalysisType::WHOLE;
        FLRAnalyseWholeObject(analysis);
        return Rest::IS_INK;
    }
    analysis.work.ForgetThickness();
    return FLRAnalyseSingleLine(analysis) ? Rest::IS_INK : FLRAnalyseProjections(analysis);
}

// Stretches of upright lines go back to the scan. If that is all of the object, the scan would find the same object
// again from each of its pixels.
bool IsAllUnvisited(const WTImage &map, const FLRObject &object)
{
    return std::ranges::all_of(object.runs, [&](const WTRun &run) {
        return std::all_of(map.Row(run.y) + run.xFirst, map.Row(run.y) + run.xLast + 1,
                           [](std::uint8_t byPixel) { return byPixel == UNVISITED; });
    });
}

// Lists the object if it is short and thin enough for the bar of a barcode. One that is too thick for a line stays ink
// anyway, but shows what the others belong to.
void ListShortLine(FLRAnalysis &analysis)
{
    const FLRObject &object = analysis.object;
    const Axis axis = object.iHeight > object.iWidth ? VERTICAL : HORIZONTAL;
    const FLRProjection &across = object.Across(axis);
    if (object.Along(axis).iExtent >= analysis.params.iMaxShortLineLength ||
        across.iExtent >= analysis.params.iMaxShortLineThickness)
        return;
    const auto isOfLine = [&](int nPixels) { return 2 * nPixels >= across.iMax; };
    const auto iThickness = int(std::ranges::count_if(across.profile, isOfLine));
    const auto iMarked = int(object.iNumOfMarkedPixels);
    const int iAngle = object.iWidth == 1 ? 90000 : object.iMeasuredAngle; // a column of pixels has no edge to measure
    Need(analysis.shortLines.Add({object, iAngle, iMarked, object.seed, iThickness}));
}

void LabelObjectAt(FLRAnalysis &analysis, WTPoint seed)
{
    const WTImage &map = analysis.page.map;
    FLRObject &object = analysis.object;
    FLRObjectReset(object, seed, OBJECT);
    FLRExtractObject(map, object, OBJECT, analysis.arrays);
    if (object.iWidth < analysis.params.iMinObjectWidth && object.iHeight < analysis.params.iMinObjectHeight)
        return FLRRelabelObject(map, object, KEPT_INK);

    const Rest rest = AnalyseObject(analysis);
    if (rest == Rest::MAY_HOLD_LINES && !object.IsAllMarked() && analysis.work.wPassKind != PassKind::COVERAGE)
        FLRAnalysePartialObject(analysis);
    if (IsAllUnvisited(map, object))
        FLRRelabelObject(map, object, KEPT_INK);
    else
        FLRMarkBoxPixels(map, object, UNDER_ANALYSIS);
    ListShortLine(analysis);
}
} // namespace

void FLRAnalyseObjects(const FLRPage &page, FLRBlockList &shortLines)
{
    FLRAnalysis analysis(page, shortLines);
    for (int y = 0; y < page.map.iHeight; ++y) {
        const std::uint8_t *const pRow = page.map.Row(y);
        for (int x = 0; const void *pSeed = std::memchr(pRow + x, UNVISITED, page.map.iWidth - x); ++x) {
            x = int(static_cast<const std::uint8_t *>(pSeed) - pRow);
            LabelObjectAt(analysis, {x, y});
        }
    }
    QM_LOG(WT_LINE, " Return WT_SUCCESS!\n");
}
} // namespace lines
