// The fit of one document. Its first half lays lines through the outline and takes the skew from them; the second
// collects edge points on the gray image and tries the angles near that skew. MCDDetectEdgePartition.cpp has the order.
#pragma once

#include "multicrop/documents/Documents.h"

namespace multicrop
{
// What else lies on the scan. The numbers show in the log.
enum class Company { SEVERAL, ONE_ASKED, ONE_FOUND };

// A fit that fails gives a range that is turned over.
Document MCDDetectEdgePartition(const Scene &scene, Company company, int serial_num, const Blob &blob);

// The ends of the outermost row or column of the outline on each side, clockwise.
enum EdgePoint {
    TOP_LEFT,
    TOP_RIGHT,
    RIGHT_UPPER,
    RIGHT_LOWER,
    BOTTOM_RIGHT,
    BOTTOM_LEFT,
    LEFT_LOWER,
    LEFT_UPPER,
    EDGE_POINTS
};

constexpr Side SideOf(EdgePoint point)
{
    return Side(point / 2);
}

// Whether it is the end with the smaller coordinate along its side.
constexpr bool IsFirstEnd(EdgePoint point)
{
    return point == TOP_LEFT || point == RIGHT_UPPER || point == BOTTOM_LEFT || point == LEFT_UPPER;
}

constexpr EdgePoint EndOfSide(Side side, bool bFirst)
{
    return EdgePoint(2 * side + (IsFirstEnd(EdgePoint(2 * side)) != bFirst));
}

struct FittedLine : Line {
    double error = 0; // the sum of the samples' distances from it
};

using FittedLines = std::array<FittedLine, 4>; // by Side

// In radians, counter-clockwise.
struct Skew {
    double dAngle = 0;
    std::array<bool, 4> flag_theta_is_right = {}; // the sides that gave it
    bool bUpright = false;                        // the sides are not trusted, or level: the box is taken as it is
    bool AngleMaybeWrong = false;
};

// All that the fit of one document works on.
struct Fit {
    const MultiCropRequest &request;
    const AnalysisImages &images;
    const ConstPage gray, labels;
    const Company company;
    const int serial_num;
    const Blob &blob;

    // The document straight, in the frame that is turned by theta; at first by the side lines.
    Box range = {};
    double theta = 0;
    Document document = {}; // all but its range

    std::array<Point, EDGE_POINTS> points = {}; // in the label image at first, then in the gray image
    FittedLines fitted = {};                    // in the label image
    Skew skew = {};
    double dTurnedTopMargin = 0; // in the frame of the range; only for a document that is turned

    // Of a length across the side.
    int PixelsAcross(Side side, double dMillimetres) const
    {
        return Whole(DpiAcross(images.resolution, side) * (dMillimetres / 25.4));
    }

    // Whether a pixel of the gray image is no backing, or far brighter than its neighbour.
    bool IsForeground(int nLevel, int nNeighbour) const
    {
        constexpr int BRIGHTEST_BLACK = 50, GRAY_SPREAD = 20, RISE = 36;
        const int nGray = images.backing->background_level;
        const Band band = IsBlackBacking(request) ? Band{0, std::max(BRIGHTEST_BLACK, nGray)}
                                                  : Band{nGray - GRAY_SPREAD, nGray + GRAY_SPREAD};
        return band.Lacks(nLevel) || nLevel - nNeighbour > RISE;
    }
};

constexpr int EDGE_RUN = 6; // so many foreground positions in a row are the edge of a document

// The first half

constexpr int MAX_SIDE_SAMPLES = 30;

// A line through the samples of a side. An end of the side that lies a little off it moves to the nearest sample.
FittedLine MCDLeastSquare(std::span<const Point> samples, Point &start, Point &end);

struct Run {
    double dValue = 0;
    int nLength = 1;
};

// Sorts the values. Of the longest runs of equal ones the first; the value is 0 when all differ.
Run LongestRun(std::span<double> values);

// The smallest where all three differ by less than the tolerance. Else the smallest is an outlier, and of the other two
// the smaller is taken if they agree, the larger if not.
int MCDMedian3(int a, int b, int c, int nTolerance);

bool FitSidesToOutline(Fit &fit); // false when a side has no edge points
void MoveEdgePointsToGray(Fit &fit);
Skew ChooseSkew(const FittedLines &lines);
void LaySideLines(Fit &fit); // and the corners of a document that is turned
void FindBoxAndRange(Fit &fit);

// The angle of a steep line becomes its turn from the vertical.
double WithinEighthTurn(double dAngle);

void LogEdgePoints(const Fit &fit, const char *szHeading);
void LogFour(const char *szName, const std::array<double, 4> &values);

// The second half

constexpr int MAX_EDGE_SAMPLES = 450;

struct EdgeSamples {
    Band backing; // a black one from 0 on
    Box window = {};
    std::array<Point, MAX_EDGE_SAMPLES> points = {};
    int nCount = 0;

    std::span<const Point> Points() const { return {points.data(), std::size_t(nCount)}; }
};

Band BandForEdges(const Fit &fit);
EdgeSamples SampleEdges(const Fit &fit, Band backing);

// The edge samples, turned by an angle.
struct TurnedSamples {
    std::array<Point, MAX_EDGE_SAMPLES> points = {}; // 0 beyond the count
    Box bounds = {};
};

// The outermost sample of a side.
struct Extreme {
    int nAcross = 0; // turned
    int nIndex = 0;
};

struct BestAngle {
    double dAngle = 0; // that turns the document straight
    Box range = {};
    TurnedSamples turned = {};
    FourSides<Extreme> extremes = {};
};

BestAngle SearchAngle(const Fit &fit, const EdgeSamples &samples);

// Corrects the range for what the search cannot see.
void CorrectRange(const Fit &fit, const EdgeSamples &samples, BestAngle &best);
// The margins of the scan as the tests at its border take them, which are others for a document that lies almost
// straight within it.
FourSides<double> MarginsAtBorder(const Fit &fit, double dBestAngle);

// The two ways round the second half. The first has a range only for a document of nearly the size of a card.
std::optional<Box> RangeOfCard(const Fit &fit);
void MeasureOnWhitePlate(Fit &fit);
} // namespace multicrop
