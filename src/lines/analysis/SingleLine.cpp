// An object that is one line. Below 1 mm across it has nothing on it and is relabelled as a whole; a thicker one is
// followed position by position, so that the dots and tails that hang on it stay.
#include "lines/analysis/Analysis.h"
#include "lines/object/Bands.h"
#include "lines/object/Direction.h"

namespace lines
{
namespace
{
// A bar may be too thick by its extent and still have two straight edges that are close enough.
std::optional<Axis> AxisOfStraightBar(const FLRPage &page, const FLRObject &object)
{
    for (const Axis axis : AXES)
        if (object.Along(axis).iMax < page.params.iMaxLineThickness)
            return FLRTestStraightEdges(page, object, axis) ? std::optional(axis) : std::nullopt;
    return {};
}
} // namespace

void FLRFindDirections(const FLRPage &page, FLRObject &object)
{
    if (object.iNumOfAngles == 0)
        FLRRankAngles(FLRFitObjectLine(page, object), object);
}

void FLRAnalyseCandidateLine(FLRAnalysis &analysis, Axis axis)
{
    const FLRPage &page = analysis.page;
    FLRObject &object = analysis.object;
    FLRFindDirections(page, object);
    FLRMeasureObject(object, object.iAngle[0]);
    analysis.work.wPassKind = PassKind::GROWTH;
    if (object.Across(axis).iExtent < page.params.iThinLineThickness) {
        const bool bLongEnough = object.Along(axis).iExtent > page.RequiredLength(object.iMeasuredAngle);
        FLRRelabelObject(page.map, object, bLongEnough ? page.request.LabelOfLine(axis) : KEPT_INK);
        object.iNumOfMarkedPixels = object.iPixelNum;
    } else {
        analysis.work.ForgetThickness();
        if (FLRFindLines(object, axis, page.params.iEightMillimetres) != 1)
            return;
        analysis.work.wPassKind = PassKind::COVERAGE;
        FLRMarkCandidateLines(page, object, analysis.work, axis);
    }
}

bool FLRAnalyseSingleLine(FLRAnalysis &analysis)
{
    const FLRObject &object = analysis.object;
    const FLRParams &params = analysis.params;
    if (const std::optional axis = AxisOfStraightBar(analysis.page, object)) {
        FLRAnalyseCandidateLine(analysis, *axis);
        return true;
    }
    if (object.Thickness() >= params.iMaxLineThickness)
        return false;
    const Axis axis = object.Across(VERTICAL).iExtent < params.iMaxLineThickness ? VERTICAL : HORIZONTAL;
    if (object.Along(axis).iExtent >= params.iMinCandidateLength)
        FLRAnalyseCandidateLine(analysis, axis);
    return true;
}
} // namespace lines
