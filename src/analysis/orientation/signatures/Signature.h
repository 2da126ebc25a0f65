// The signature of a character: how far its outline is from its centre, all the way round. It is the same however the
// character is turned, but for where it begins; so a model that fits also tells which point of the outline is on top.
#pragma once

#include "analysis/orientation/Character.h"
#include "image/wt/WTGeometry.h"

#include <array>
#include <cstdint>
#include <optional>

namespace orientation
{
constexpr int SIGNATURE_SAMPLES = 128, SIGNATURE_FEATURES = 16, PROFILE_SAMPLES = 64;
constexpr int FEWEST_SIGNATURE_POINTS = 32;

using Signature = std::array<std::uint8_t, SIGNATURE_SAMPLES>;          // the largest is 128
using SignatureFeatures = std::array<std::int16_t, SIGNATURE_FEATURES>; // its lowest frequencies; the first is 10,000
using WindingProfile = std::array<std::int8_t, PROFILE_SAMPLES>;        // 127 is twice round the centre

// Signature and profile begin at the model's start: a point straight above its centre, or straight below.
struct AOSignatureModel {
    int nHoles;
    bool bStartsAbove;
    int nAcceptance;                 // of the features' distance from a multiple of these, squared
    int nFeatureLimit;               // of the sum of their differences
    int nProfileLimit;               // of the sum of the profiles' squared differences
    int nLowestRatio, nHighestRatio; // of width to height, in 1/10,000
    SignatureFeatures features;
    Signature signature;
    WindingProfile profile;
};

struct CentredContour {
    std::span<const WTPoint> points;
    WTDoublePoint centre;

    int Count() const { return int(points.size()); }
    int Wrapped(int nPoint) const { return (nPoint + Count()) % Count(); }
    WTDoublePoint Offset(int nPoint) const { return {points[nPoint].x - centre.x, points[nPoint].y - centre.y}; }
};

// Allocates nothing.
class DescribedContour
{
  public:
    explicit DescribedContour(std::span<const SCPoint> outline); // of two or more different points

    CentredContour Contour() const { return {{m_points.data(), m_nPoints}, m_centre}; }
    std::span<const double> Distances() const { return {m_distances.data(), m_nPoints}; }

    Signature signature;
    SignatureFeatures features;

  private:
    std::size_t m_nPoints;
    std::array<WTPoint, MAX_CONTOUR_POINTS> m_points;
    std::array<double, MAX_CONTOUR_POINTS> m_distances;
    WTDoublePoint m_centre;
};

// In radians, clockwise from straight up, 0 to 2 pi. Nothing for the centre itself.
std::optional<double> BearingOf(WTDoublePoint offset);
} // namespace orientation
