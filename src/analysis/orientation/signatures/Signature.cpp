/*
 * Turns an outline into its centre, the distance of each point from it, 128 samples of these
 * distances and 16 magnitudes of their spectrum. The constructor runs these steps in that order,
 * as each needs what an earlier one has left. SequenceIn lends the toolkit arrays of fixed size
 * for them. BearingOf stands apart and gives the direction of an offset.
 */
#include "analysis/orientation/signatures/Signature.h"

#include "image/wt/WTFourier.h"
#include "image/wt/WTSignature.h"

#include <algorithm>
#include <cmath>

namespace orientation
{
namespace
{
constexpr int FOURIER_ORDER = 7;
static_assert(1 << FOURIER_ORDER == SIGNATURE_SAMPLES);

// Wraps memory of ours as a WTSequence. It is large enough, so the toolkit never allocates.
WTSequence SequenceIn(std::span<double> room)
{
    return {{reinterpret_cast<std::uint8_t *>(room.data()), std::int32_t(room.size_bytes()), std::int32_t(room.size()),
             0, WT_PLAINBLOCK}};
}

SignatureFeatures FeaturesOf(const WTArray &samples)
{
    double adSpectrum[2 * SIGNATURE_SAMPLES], adWork[2 * SIGNATURE_SAMPLES];
    double adCosines[SIGNATURE_SAMPLES], adSines[SIGNATURE_SAMPLES], adMagnitudes[SIGNATURE_FEATURES] = {};
    WTSequence spectrum = SequenceIn(adSpectrum), work = SequenceIn(adWork), magnitudes = SequenceIn(adMagnitudes);
    WTSequence cosines = SequenceIn(adCosines), sines = SequenceIn(adSines);
    WTFourierTransform(0, &samples, &spectrum, FOURIER_ORDER, WT_FORWARD, WT_REALVALUES, &cosines, &sines, &work);
    // The spectrum holds two doubles for each frequency, so the first 32 make the 16 magnitudes
    // and the higher frequencies are left out.
    spectrum.iDataNumber = 2 * SIGNATURE_FEATURES;
    WTNormaliseTo10000(&spectrum, &magnitudes);
    SignatureFeatures features;
    std::ranges::transform(adMagnitudes, features.begin(), [](double d) { return std::int16_t(d); });
    return features;
}
} // namespace

DescribedContour::DescribedContour(std::span<const SCPoint> outline) : m_nPoints(outline.size())
{
    std::ranges::transform(outline, m_points.begin(), [](SCPoint point) { return WTPoint{point.x, point.y}; });
    WTPointMeanRecord mean;
    WTSequence distances = SequenceIn(m_distances);
    WTCentroidDistances(m_points.data(), int(m_nPoints), &mean, &distances);
    m_centre = {mean.dX, mean.dY};

    double adSamples[SIGNATURE_SAMPLES];
    WTSequence samples = SequenceIn(adSamples);
    samples.dMaximum = 128.0;
    samples.ullState = WT_TORESAMPLE;
    WTResampleSequence(&samples, &distances);
    std::ranges::transform(adSamples, signature.begin(), [](double d) { return std::uint8_t(d); });
    // Works on the doubles, so the fractions cut off in the signature still count here.
    features = FeaturesOf(samples);
}

std::optional<double> BearingOf(WTDoublePoint offset)
{
    const double dDistance = std::sqrt(offset.x * offset.x + offset.y * offset.y);
    if (dDistance == 0.0)
        return std::nullopt;
    // Rounding could push the quotient just past 1, where acos has no value. As acos covers only
    // half a turn, the sign of x picks the side: (-1, 0) gives pi / 2 and becomes 3 pi / 2.
    const double dAngle = std::acos(std::clamp(-offset.y / dDistance, -1.0, 1.0));
    return offset.x < 0 ? 2 * std::numbers::pi - dAngle : dAngle;
}
} // namespace orientation
