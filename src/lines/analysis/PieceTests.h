// What surrounds a piece: other ink, and the lines that are marked already.
#pragma once

#include "lines/analysis/Analysis.h"

namespace lines
{
// The most frequent mark beside the pixels of the box that have the label, of equals the one met first. KEPT_INK when
// there is none.
std::uint8_t FLRDominantNeighbourMark(const WTImage &map, const WTBox &box, std::uint8_t byLabel);

// Whether unvisited or kept ink lies within so many pixels, sideways and up or down.
bool FLRTestInkNearby(const WTImage &map, WTPoint centre, int iDistance);

// Adds the pixels of marked lines in the box that have a pixel of these runs beside, above or below them. Each is added
// once, provided that all such pixels with the label are among the runs.
void FLRListTouchingMarks(const WTImage &map, std::span<const WTRun> runs, std::uint8_t byLabel, const WTBox &box,
                          List<WTPoint> &marks);

// Measures the piece, and counts the marks that touch it into the same bins.
void FLRProjectObjectAndMarks(FLRPiece &piece, int iAngle);

// Whether the piece is short, and marks about as thick as the piece touch both its ends.
bool FLRTestProfileEnds(const FLRPiece &piece, const FLRParams &params, Axis axis);

// Whether so many neighbouring bins hold 95 % of the profile.
bool FLRTestProfileWindow(std::span<const int> profile, int nWindow);

// Whether a removed line has pixels at both ends of the box.
bool FLRTestLineOnBothSides(const WTImage &map, const WTBox &box, Axis axis);
} // namespace lines
