// Several lines in one object, found as the peaks of its profiles. An object of less than 10 mm across is a row of
// fields with up to three lines: its free stretches are marked, then what is left of its lines, then the strokes
// between them. A larger one is a grid, whose bands are marked one by one, the lying ones first.
//
// An object at its first direction, at its other directions, and a piece of one take these steps with small
// differences.
#include "image/wt/WTShear.h"
#include "lines/analysis/Analysis.h"
#include "lines/object/Bands.h"
#include "lines/row/Row.h"

namespace lines
{
namespace
{
std::optional<Axis> AxisOfRow(const FLRObject &object, const FLRParams &params)
{
    for (const Axis axis : AXES)
        if (object.Along(axis).iExtent > params.iMinLineLength && object.Across(axis).iExtent < params.iTenMillimetres)
            return axis;
    return {};
}

void LogLineCount(const char *szObject, const FLRObject &object, Axis axis, const char *szSpace = "")
{
    QM_LOG(WT_LINE, " %siNumOfCandidateLines_ProjectTo%sAxis %s= %d\n ", szObject, axis == HORIZONTAL ? "Ver" : "Hor",
           szSpace, object.Across(axis).bands.Count());
    QM_LOG(WT_LINE, " Return ERROR = %d\n", ERR_FAILURE);
}

constexpr int MOST_LINES_OF_ROW = 3;

std::optional<FLRRow> MakeRow(const FLRObject &object, const FLRShear &shear, Axis axis)
{
    std::optional<FLRRow> row = FLRListSegmentsAndGaps(object, shear, axis);
    if (!row)
        QM_LOG(WT_LINE, " Return ERROR = %d\n", WT_BADVALUE);
    return row;
}

// Makes both the lines and the strokes across them straight. The first shear is that of the profile, so that its bins
// are the rows of the copy.
std::optional<FLRRow> StraightenRow(FLRAnalysis &analysis, Axis axis)
{
    const FLRObject &object = analysis.object;
    const FLRProjection &across = object.Across(axis);
    const bool bAlongLines = WTIsSteep(object.iMeasuredAngle) == (axis == VERTICAL);
    List<int> &shifts = analysis.secondShear;
    Need(shifts.Resize(across.profile.Count()));
    WTShearShifts(object.iMeasuredAngle + (bAlongLines ? 90000 : 0), shifts.Count(), shifts.begin());
    return MakeRow(object, {across.shifts, shifts}, axis);
}

bool HasFields(FLRObject &object, const FLRRow &row, int iLeastGap)
{
    FLRProjection &across = object.Across(row.axis);
    FLRMeasureCandidateGaps(across);
    return across.iMaxGap >= iLeastGap && !FLRCompareGapSections(row);
}

// A stroke must span about the whole gap between the lines, so the profile is taken unfiltered.
void MarkCrossingStrokes(FLRAnalysis &analysis, FLRObject &object, Axis axisOfLines)
{
    FLRProjection &along = object.Along(axisOfLines);
    const int iThreshold = object.Across(axisOfLines).iMaxGap - analysis.params.iStrokeShortfall;
    FLRMarkProfileBins(along.profile, along.bitmap, iThreshold);
    FLRCountSegments(object, Other(axisOfLines));
    analysis.work.wPassKind = PassKind::STROKES;
    FLRMarkCandidateLines(analysis.page, object, analysis.work, Other(axisOfLines));
}

// False when nothing was marked.
bool MarkFields(FLRAnalysis &analysis, const FLRRow &row)
{
    FLRObject &object = analysis.object;
    FLRMarkLineStretches(analysis.page, object, row);
    analysis.work.wPassKind = PassKind::COVERAGE;
    FLRMarkListedCandidateLines(analysis.page, object, analysis.work, row.lines, row.axis);
    if (object.iNumOfMarkedPixels == 0)
        return false;
    MarkCrossingStrokes(analysis, object, row.axis);
    return true;
}

enum class Grid { NONE, DENSE, MARKED };

// Lines of a direction that stays are marked too, as kept, unless bOnlyRequested.
Grid MarkGrid(FLRAnalysis &analysis, bool bOnlyRequested)
{
    FLRObject &object = analysis.object;
    for (const Axis axis : AXES)
        if (FLRFindGridLines(object, axis, analysis.params) < 2)
            return Grid::NONE;
    if (FLRIsDenseParallelLines(object, analysis.params))
        return Grid::DENSE;
    for (const Axis axis : AXES)
        FLRRejectLines(analysis.page, object, axis);
    for (const Axis axis : AXES)
        if (!bOnlyRequested || analysis.page.request.Removes(axis))
            FLRMarkCandidateLines(analysis.page, object, analysis.work, axis);
    return Grid::MARKED;
}

// ---- The first direction ----

Rest FLRAnalyseProjectToAxis(FLRAnalysis &analysis, Axis axis)
{
    FLRObject &object = analysis.object;
    object.iAnalysisType = AnalysisType::ROW;
    FLRFindRowLines(object, axis);
    const int nLines = FLRRejectLines(analysis.page, object, axis);
    if (nLines == 0) {
        FLRAnalyseWholeObject(analysis);
        return Rest::IS_INK;
    }
    if (nLines > MOST_LINES_OF_ROW) {
        LogLineCount("flr_s_Object.", object, axis, axis == HORIZONTAL ? " " : "");
        return Rest::IS_INK;
    }
    const std::optional row = StraightenRow(analysis, axis);
    if (row && nLines == 1 && analysis.page.request.Removes(axis))
        FLRMarkLineStretches(analysis.page, object, *row);
    if (!row || nLines == 1 || !HasFields(object, *row, analysis.params.iMinGapLength))
        return Rest::IS_INK;
    return MarkFields(analysis, *row) ? Rest::MAY_HOLD_LINES : FLRAnalyseWholeObject(analysis);
}

Rest FLRAnalyseProjectToBothAxes(FLRAnalysis &analysis)
{
    return MarkGrid(analysis, false) == Grid::DENSE ? Rest::IS_INK : Rest::MAY_HOLD_LINES;
}

// ---- The other directions. A step gives Rest::IS_INK to end the search for good. ----

Rest TryAsRow(FLRAnalysis &analysis, Axis axis)
{
    FLRObject &object = analysis.object;
    object.iAnalysisType = AnalysisType::ROW;
    const int nLines = FLRFindRowLines(object, axis);
    if (nLines > MOST_LINES_OF_ROW)
        LogLineCount("flr_sp_TheWholeObj->", object, axis);
    if (nLines == 0 || nLines > MOST_LINES_OF_ROW)
        return Rest::MAY_HOLD_LINES;
    const std::optional row = StraightenRow(analysis, axis);
    if (!row)
        return Rest::IS_INK;
    if (nLines == 1)
        FLRMarkLineStretches(analysis.page, object, *row);
    else if (HasFields(object, *row, analysis.params.iSpeckSize))
        MarkFields(analysis, *row);
    return Rest::MAY_HOLD_LINES;
}

Rest TryDirection(FLRAnalysis &analysis, int iAngle)
{
    FLRObject &object = analysis.object;
    analysis.work.wPassKind = PassKind::GROWTH;
    FLRMeasureObject(object, iAngle);
    const bool bUndecided = object.iAnalysisType == AnalysisType::WHOLE;
    if (bUndecided) {
        if (object.Thickness() > object.iMinSide + analysis.params.iThicknessTolerance)
            return Rest::MAY_HOLD_LINES;
        object.iMinSide = std::min(object.iMinSide, object.Thickness());
    }
    if (FLRAnalyseSingleLine(analysis))
        return Rest::IS_INK;
    if (const std::optional axis = AxisOfRow(object, analysis.params))
        return TryAsRow(analysis, *axis);
    if (bUndecided && FLRHasGridPeaks(object, analysis.params) && MarkGrid(analysis, true) == Grid::DENSE)
        return Rest::IS_INK;
    return Rest::MAY_HOLD_LINES;
}
} // namespace

Rest FLRAnalyseProjections(FLRAnalysis &analysis)
{
    if (const std::optional axis = AxisOfRow(analysis.object, analysis.params))
        return FLRAnalyseProjectToAxis(analysis, *axis);
    if (FLRHasGridPeaks(analysis.object, analysis.params))
        return FLRAnalyseProjectToBothAxes(analysis);
    return Rest::MAY_HOLD_LINES;
}

Rest FLRAnalyseWholeObject(FLRAnalysis &analysis)
{
    const FLRObject &object = analysis.object;
    analysis.work.ForgetThickness();
    for (int i = 1; i < object.iNumOfAngles && object.iNumOfMarkedPixels == 0; ++i)
        if (TryDirection(analysis, object.iAngle[i]) == Rest::IS_INK)
            return Rest::IS_INK;
    return Rest::MAY_HOLD_LINES;
}

void FLRAnalyseBoxRow(FLRAnalysis &analysis, FLRObject &piece, Axis axis)
{
    if (axis == HORIZONTAL)
        QM_LOG(WT_LINE, " ");
    ++analysis.iAnalysisCount;
    FLRFindRowLines(piece, axis);
    const int nLines = FLRRejectLines(analysis.page, piece, axis);
    if (nLines < 2 || nLines > MOST_LINES_OF_ROW) {
        if (nLines > 0)
            LogLineCount("flr_s_PartialObject.", piece, axis);
        return;
    }
    // A piece is sheared only once, at the angle in hand, also where that is the one across its lines.
    const bool bAlongLines = WTIsSteep(piece.iMeasuredAngle) == (axis == VERTICAL);
    const FLRShear shear =
        bAlongLines ? FLRShear{piece.Across(axis).shifts, {}} : FLRShear{{}, piece.Along(axis).shifts};
    const std::optional row = MakeRow(piece, shear, axis);
    if (row && HasFields(piece, *row, analysis.params.iSpeckSize)) {
        FLRMarkCandidateLines(analysis.page, piece, analysis.work, axis);
        MarkCrossingStrokes(analysis, piece, axis);
    }
}
} // namespace lines
