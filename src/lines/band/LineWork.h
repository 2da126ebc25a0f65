// One candidate line on its way from a band of bins to marked pixels. At every position along the line the black run
// across it is measured. Where the line runs alone this cross run is as thick as the line, where a stroke meets it, it
// is thicker. Positions of like thickness make a segment, segments are judged, and those of a line are marked.
#pragma once

#include "lines/object/Object.h"

#include <array>

namespace lines
{
constexpr int LONGEST_CROSS_RUN = 79; // longer ones count as this
using CrossRunHistogram = std::array<int, LONGEST_CROSS_RUN + 1>;

// How thick a cross run is, compared with the one or two thicknesses of its line.
enum class RunClass : std::uint8_t { EMPTY, MAIN, SECOND, THINNER, BETWEEN, THICKER };

// How the segments of a band are judged.
enum class PassKind {
    GROWTH,   // lines grow from their clean segments
    COVERAGE, // the same, and a line must reach over most of the object
    STROKES,  // strokes between lines that are marked already
};

// FLRLineSegment::wFlags
constexpr std::uint16_t STRAIGHT = 1;          // both edges
constexpr std::uint16_t UNIFORM = 2;           // in thickness
constexpr std::uint16_t TAKEN_UP = 8;          // it has been judged, or has joined a line
constexpr std::uint16_t ENDS_MARKED = 16;      // marked lines touch both of its ends
constexpr std::uint16_t TO_REMOVE = 128;       // the verdicts: a line,
constexpr std::uint16_t TOO_SHORT = 256;       // one that is shorter than requested,
constexpr std::uint16_t OTHER_DIRECTION = 512; // one of a direction that stays
constexpr std::uint16_t ANY_VERDICT = TO_REMOVE | TOO_SHORT | OTHER_DIRECTION;

// Where a verdict spreads to along the line.
enum class LinkMark : std::uint8_t { PASSED, JOINED, END };

constexpr int NO_ANGLE = 16777216;

// Consecutive positions of one class. Those thinner or thicker than the line are not measured, and keep the zeros.
struct FLRLineSegment : FLRRange {
    RunClass byClass = RunClass::EMPTY;
    LinkMark iLinkMark = LinkMark::PASSED;
    std::uint16_t wFlags = 0;
    int iLowerEdgeAngle = 0, iUpperEdgeAngle = 0;
    int iLowerEdgeQuality = 0, iUpperEdgeQuality = 0;
    int iThickQuarterMean = 0, iThinQuarterMean = 0, iMeanThickness = 0;
};

constexpr FLRRange NO_RANGE = {-1, -1};

struct FLRLineWork {
    PassKind wPassKind = PassKind::GROWTH; // set by the analysis

    // The band in hand
    Axis axis = HORIZONTAL;
    int iLineAngle = 0;
    FLRRange positions = {};
    FLRRangeList crossRuns; // one for each position, from -1 to -2 where there is no ink
    CrossRunHistogram wCrossRunHist = {};
    FLRRange rangeA = NO_RANGE, rangeB = NO_RANGE; // the line's main thickness, and a second one
    List<RunClass> classes;
    List<FLRLineSegment> segments; // in the order of their positions
    List<int> lineClassList;       // those that are no thicker than the line, the longest first

    // The greatest thickness in the two ranges since the analysis has called ForgetThickness.
    int iSavedA = 0, iSavedB = 0;

    void ForgetThickness() { iSavedA = iSavedB = -1; }
    FLRRange CrossRunAt(int iPosition) const { return crossRuns[iPosition - positions.iStart]; }
    std::span<const FLRRange> CrossRunsOf(FLRRange segment) const
    {
        return {&crossRuns[segment.iStart - positions.iStart], std::size_t(segment.Length())};
    }
};

// ---- The steps, in their order ----

// Takes the band in hand: its cross runs and their histogram.
void FLRScanCandidateLine(const WTImage &map, const FLRObject &object, FLRLineWork &work, FLRRange band, Axis axis);

// False at 38 dpi and below, where a line has no thickness to tell it by.
bool FLRThicknessRanges(FLRLineWork &work, const FLRParams &params);

void FLRClassifyCrossRuns(FLRLineWork &work);

// Adds the segment with its measures.
void FLRAddSegment(const FLRPage &page, FLRLineWork &work, FLRRange positions, RunClass runClass);

void FLRBuildSegmentLists(FLRLineWork &work);
void FLRSortSegmentsByLength(FLRLineWork &work);
void FLRJudgeSegments(const FLRPage &page, FLRLineWork &work);

// In the coverage pass nothing is removed unless the judged segments make half of the band and reach into its first
// and last third.
void FLRCheckLineCoverage(FLRLineWork &work);

// From the classes on: segments, verdicts and marks.
void FLRMarkLineSegments(const FLRPage &page, FLRObject &object, FLRLineWork &work);

// All steps, for each of the bands, or for each of the object's own.
void FLRMarkListedCandidateLines(const FLRPage &page, FLRObject &object, FLRLineWork &work,
                                 std::span<const FLRRange> bands, Axis axis);
void FLRMarkCandidateLines(const FLRPage &page, FLRObject &object, FLRLineWork &work, Axis axis);

// ---- The measures of a segment, from its cross runs ----

void FLRFitSegmentEdges(std::span<const FLRRange> crossRuns, FLRLineSegment &segment);
void FLRMeasureSegmentThickness(std::span<const FLRRange> crossRuns, FLRLineSegment &segment);
bool FLRTestSegmentStraight(std::span<const FLRRange> crossRuns, const FLRParams &params);
bool FLRTestThicknessUniform(std::span<const FLRRange> crossRuns, int iLineAngle);
bool FLRTestSegmentEndsMarked(const WTImage &map, const FLRLineWork &work, FLRRange segment);
} // namespace lines
