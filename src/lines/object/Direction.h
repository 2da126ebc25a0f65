// The direction of an object, from samples of its outline.
#pragma once

#include "lines/object/Object.h"

namespace lines
{
enum class Side { BOTTOM, TOP, RIGHT, LEFT };

constexpr int EDGE_SAMPLES = 16;

// Of one window, or of up to three that agree.
struct EdgeSamples {
    WTPoint aPoints[3 * EDGE_SAMPLES];
    int nCount = 0;
};

// The first pixel with the label on each of 16 lines across the box, seen from the side. The far edge of the box is not
// looked at.
EdgeSamples FLRSampleObjectEdge(const WTImage &map, const WTBox &box, std::uint8_t byLabel, Side side);

struct EdgeFit {
    double dAngle = 0; // in degrees, above -90 and up to 90
    int nQuality = 0;  // 100 for points on one line
};

// The best of four fits that each leave out a quarter of the points. nMode as for WTFitLine. Nothing for fewer than two
// points.
std::optional<EdgeFit> FLRFitEdgeAngle(std::span<const WTPoint> points, int nMode);

// In degrees.
struct AngleEstimates {
    double adAngles[MAX_ANGLES];
    int nCount = 0;

    void Add(double dAngle) { adAngles[nCount++] = dAngle; }
};

// A stretch of a side, an inch long.
struct EdgeWindow {
    EdgeSamples samples;
    double dAngle = 0;
};

// Adds an estimate for each of one to three windows: their common fit for those that agree, else their own.
void FLRReconcileEdgeAngles(std::span<const EdgeWindow> windows, int nMode, AngleEstimates &estimates);

AngleEstimates FLRFitObjectLine(const FLRPage &page, const FLRObject &object);

// The different directions into object.iAngle, not yet folded: the most frequent first, then the one that is closest
// to the others or to their perpendiculars. Without an estimate the direction is 0.
void FLRRankAngles(const AngleEstimates &estimates, FLRObject &object);

// Whether the two edges that run in this direction are straight and no further apart than those of a line.
bool FLRTestStraightEdges(const FLRPage &page, const FLRObject &object, Axis axis);
} // namespace lines
