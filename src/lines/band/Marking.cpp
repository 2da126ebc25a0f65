// Only the cross runs of segments with a verdict are marked. Where a stroke crosses the line the run is thicker, keeps
// the object's label, and so stays black.
#include "lines/band/LineWork.h"

namespace lines
{
namespace
{
// Neighbouring segments differ in class and together cover every position without a gap. With
// positions from 100 on, the classes MAIN, MAIN, THICKER, MAIN give 100 to 101, 102, and 103.
void CutIntoSegments(const FLRPage &page, FLRLineWork &work)
{
    work.segments.Clear();
    for (int i = 0, iEnd; i < work.classes.Count(); i = iEnd) {
        for (iEnd = i + 1; iEnd < work.classes.Count() && work.classes[iEnd] == work.classes[i];)
            ++iEnd;
        FLRAddSegment(page, work, {work.positions.iStart + i, work.positions.iStart + iEnd - 1}, work.classes[i]);
    }
}

// Gives the number of pixels.
int MarkSegment(const WTImage &map, const FLRLineWork &work, FLRRange segment, std::uint8_t byLabel,
                std::uint8_t byMark)
{
    const DirectedMap pixels(map, work.axis);
    int nMarked = 0, iPosition = segment.iStart;
    for (const FLRRange run : work.CrossRunsOf(segment)) {
        for (int i = run.iStart; i <= run.iEnd; ++i) {
            // A cross run may span gaps and foreign pixels, because its length is a sum, so each
            // pixel is checked before it is overwritten. The reference writes straight into the
            // map.
            if (std::uint8_t &byPixel = pixels.At(iPosition, i); byPixel == byLabel) {
                byPixel = byMark;
                ++nMarked;
            }
        }
        ++iPosition;
    }
    return nMarked;
}
} // namespace

void FLRBuildSegmentLists(FLRLineWork &work)
{
    // The list holds indices into the segments and must be built again whenever those are cut
    // anew. Empty and thinner segments are in it too.
    work.lineClassList.Clear();
    for (int i = 0; i < work.segments.Count(); ++i)
        if (work.segments[i].byClass != RunClass::THICKER)
            Need(work.lineClassList.Add(i));
}

// Of equal lengths the later segment comes first, but the first two of the list keep their order. The order decides
// which of two seeds takes up the other.
void FLRSortSegmentsByLength(FLRLineWork &work)
{
    if (work.lineClassList.Count() < 2)
        return;
    const int iSecond = work.lineClassList[1];
    // The -1 puts the second entry behind all others of its length. Four segments 0, 1, 2, 3 of
    // equal length come out as 3, 2, 0, 1.
    const auto rank = [&](int i) { return std::pair(work.segments[i].Length(), i == iSecond ? -1 : i); };
    std::ranges::sort(work.lineClassList, std::greater(), rank);
}

void FLRCheckLineCoverage(FLRLineWork &work)
{
    if (work.wPassKind != PassKind::COVERAGE)
        return;
    const auto [iFirst, iLast] = work.positions;
    int nCovered = 0;
    // Starts inverted, so that a band without any verdict fails the test of its first third.
    FLRRange reach = {iLast + 1, iFirst - 1};
    for (const FLRLineSegment &segment : work.segments) {
        if (segment.wFlags & ANY_VERDICT) {
            nCovered += segment.Length();
            reach = {std::min(reach.iStart, segment.iStart), std::max(reach.iEnd, segment.iEnd)};
        }
    }
    // For positions 0 to 299 the verdicts must cover 150 positions, begin at 99 or before and end
    // at 199 or later.
    if (nCovered >= work.positions.Length() / 2 && reach.iStart <= (iLast + 2 * iFirst) / 3 &&
        reach.iEnd >= (iFirst + 2 * iLast) / 3)
        return;
    for (FLRLineSegment &segment : work.segments)
        segment.wFlags &= ~TO_REMOVE;
}

void FLRMarkLineSegments(const FLRPage &page, FLRObject &object, FLRLineWork &work)
{
    CutIntoSegments(page, work);
    FLRBuildSegmentLists(work);
    FLRSortSegmentsByLength(work);
    FLRJudgeSegments(page, work);
    FLRCheckLineCoverage(work);
    for (const FLRLineSegment &segment : work.segments) {
        // TO_REMOVE wins where a segment has several verdicts.
        const std::uint8_t byMark = segment.wFlags & TO_REMOVE ? REMOVED_LINE : KEPT_LINE;
        if (segment.wFlags & ANY_VERDICT)
            object.iNumOfMarkedPixels += MarkSegment(page.map, work, segment, object.byLabel, byMark);
    }
}

void FLRMarkListedCandidateLines(const FLRPage &page, FLRObject &object, FLRLineWork &work,
                                 std::span<const FLRRange> bands, Axis axis)
{
    for (const FLRRange band : bands) {
        // Pixels marked for one band have lost the object's label, so the scan of a later band no
        // longer takes them for ink.
        FLRScanCandidateLine(page.map, object, work, band, axis);
        if (!FLRThicknessRanges(work, page.params))
            continue;
        FLRClassifyCrossRuns(work);
        FLRMarkLineSegments(page, object, work);
    }
}

void FLRMarkCandidateLines(const FLRPage &page, FLRObject &object, FLRLineWork &work, Axis axis)
{
    // The bands must have been found for this axis before, as FLRAnalyseCandidateLine does with
    // FLRFindLines.
    FLRMarkListedCandidateLines(page, object, work, object.Across(axis).bands, axis);
}
} // namespace lines
