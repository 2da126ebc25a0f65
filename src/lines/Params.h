// The thresholds of one call and the caller's wishes, in pixels of the page. Angles are in thousandths of a degree.
#pragma once

#include "lines/FormLines.h"
#include "lines/Map.h"

namespace lines
{
struct FLRParams {
    explicit FLRParams(std::uint16_t wDpi) : iDpi(wDpi) {}

    const int iDpi;

    // Objects
    const int iMinObjectWidth = Truncated(140); // an object below both is not looked at
    const int iMinObjectHeight = Truncated(140);
    const int iThinLineThickness = Nearest(10);                     // a thinner object is a line with nothing on it
    const int iMaxLineThickness = (3 * iThinLineThickness + 1) / 2; // a thinner one is a single line
    const int iThicknessTolerance = Truncated(15); // by which a direction may make an object thicker than its box
    const int iMinCandidateLength = Truncated(40);
    const int iMinLineLength = Truncated(80);
    const int iMinSampledSide = int(4 * iDpi * INCH_PER_MM); // a side must be longer to give a direction
    const int iMaxShortLineLength = Truncated(500);          // a line below both may be the bar of a barcode
    const int iMaxShortLineThickness = Truncated(36);

    // Profiles, and several lines in one object
    const int iFourMillimetres = Rounded(4);
    const int iEightMillimetres = Rounded(8);
    const int iTenMillimetres = Rounded(10);
    const int iMinGapLength = Truncated(20);     // between the lines of a row of fields
    const int iThreeMillimetres = Truncated(30); // lines closer than this are a pattern
    const int iStrokeShortfall = Truncated(10);  // by which a stroke from line to line may be shorter than the gap

    // Segments of a line
    const int iMaxCrossRun = std::min((20 * iDpi + 253) / 254, 79); // 2 mm: no line is thicker
    const int iMinStraightLength = int(2 * iDpi * INCH_PER_MM);
    const int iOneMillimetre = Nearest(10);   // thicknesses that differ by less are alike
    const int iGapLength = Nearest(32);       // a line goes on behind a crossing stroke that is narrower
    static constexpr int iMaxGap = 0;         // positions without ink that a line goes on behind
    static constexpr int iLengthRatio80 = 80; // a line is longer than so many tenths of its thickness
    static constexpr int iFactor20 = 20;      // a segment joins a line up to so many tenths of its thickness
    static constexpr int iLimit3200 = 3200;   // angle between the edges from which a short segment is skipped
    static constexpr int iLimit3600 = 3600;   // angle below which the edges are parallel
    static constexpr int iPercent86 = 86;     // fit of the edges of a line
    static constexpr int iPercent90 = 90;     // the same for a stroke between lines

    // Pieces
    const int iSpeckSize = 1 + int(iDpi * INCH_PER_MM);
    const int iThinPieceWindow = 1 + int(iDpi * 0.06299212598425197); // 1.6 mm
    const int iTwoMillimetres = Nearest(20);
    static constexpr int iCount2 = 2;       // millimetres within which other ink keeps a speck
    static constexpr int iLimit3000 = 3000; // steps that the pieces of one page may take

    int Rounded(int nMillimetres) const { return int(iDpi * nMillimetres * INCH_PER_MM + 0.5); }

  private:
    static constexpr double INCH_PER_MM = 0.03937007874015748;

    int Truncated(int nTenthsOfMm) const { return iDpi * nTenthsOfMm / 254; }
    int Nearest(int nTenthsOfMm) const { return (iDpi * nTenthsOfMm + 127) / 254; }
};

struct FLRRequest {
    static constexpr int NO_LENGTH = -1;

    explicit FLRRequest(const FormLinesRequest &request);

    std::uint8_t byRemoveMode;
    int iLinePixelLength;

    bool Removes(Axis axis) const
    {
        return byRemoveMode & (axis == HORIZONTAL ? REMOVE_HORIZONTAL_LINES : REMOVE_VERTICAL_LINES);
    }
    std::uint8_t LabelOfLine(Axis axis) const { return Removes(axis) ? REMOVED_LINE : KEPT_LINE; }
    int ProjectedLength(int iAngle) const; // NO_LENGTH stays
};

// What every step of the analysis is given. The pixels of the map are theirs to change.
struct FLRPage {
    WTImage map;
    FLRParams params;
    FLRRequest request;

    // The caller's length or else the usual one, projected.
    int RequiredLength(int iAngle) const;
};

// How far a line of this length and angle reaches along the nearer axis.
int FLRProjectLength(int iLength, int iAngle);
} // namespace lines
