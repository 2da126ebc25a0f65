// A contour is matched in three steps. The low frequencies of its signature, which do not change when it is turned,
// choose up to three models. Correlating the signatures finds the point of the contour at which a model starts, and the
// bearing of that point from the centre is the angle. Proportions and winding then confirm the model (ShapeTests.h).
// Where the direction of the lines is known, a character that leans more than 12 degrees against it is refused.
#include "analysis/orientation/signatures/SignatureMatch.h"

#include "analysis/orientation/signatures/ShapeTests.h"
#include "platform/Vectors.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace orientation
{
namespace
{
constexpr int AXIS_TOLERANCE = 12; // degrees by which a character may lean against its line

// No feature is above the first, so the sum stays below 2^31.
int Product(const SignatureFeatures &first, const SignatureFeatures &second)
{
    int nSum = 0;
#pragma omp simd reduction(+ : nSum)
    for (int i = 0; i < SIGNATURE_FEATURES; ++i)
        nSum += first[i] * second[i];
    return nSum;
}

// Whether the model whose features are nearest to a multiple of these is near enough.
bool IsNearestModelAccepted(std::span<const AOSignatureModel> models, const SignatureFeatures &features)
{
    const double dOwnNorm = Product(features, features);
    double dNearest = HUGE_VAL;
    bool bAccepted = false;
    for (const AOSignatureModel &model : models) {
        const double dProduct = Product(model.features, features);
        const double dDistance = Product(model.features, model.features) - dProduct * dProduct / dOwnNorm;
        if (dDistance < dNearest) {
            dNearest = dDistance;
            bAccepted = dDistance < model.nAcceptance;
        }
    }
    return bAccepted;
}

struct RankedModel {
    const AOSignatureModel *pModel = nullptr;
    int nDifference = INT32_MAX;
};

std::array<RankedModel, 3> AOTopThreeModels(std::span<const AOSignatureModel> models, const SignatureFeatures &features)
{
    std::array<RankedModel, 3> best;
    for (const AOSignatureModel &model : models) {
        const RankedModel next{&model, FeatureDifference(model.features, features)};
        if (next.nDifference >= best.back().nDifference)
            continue;
        best.back() = next;
        for (int i = 2; i > 0 && best[i].nDifference < best[i - 1].nDifference; --i)
            std::swap(best[i], best[i - 1]);
    }
    return best;
}

// The sample of the contour's signature at which the model's begins.
VECTOR_FORMS int AOBestSignatureShift(const Signature &model, const Signature &contour)
{
    std::int16_t anModel[SIGNATURE_SAMPLES], anTwiceRound[2 * SIGNATURE_SAMPLES];
    std::ranges::copy(model, anModel);
    std::ranges::copy(contour, std::ranges::copy(contour, anTwiceRound).out);
    int nBestShift = 0, nBestSum = 0;
    for (int nShift = 0; nShift < SIGNATURE_SAMPLES; ++nShift) {
        const int nSum = std::inner_product(anModel, anModel + SIGNATURE_SAMPLES, anTwiceRound + nShift, 0);
        if (nSum > nBestSum) {
            nBestSum = nSum;
            nBestShift = nShift;
        }
    }
    return nBestShift;
}

// On a long contour one sample stands for several points. Of these it finds the one round which the distances are most
// like the model's.
int AORefineStartIndex(std::span<const double> distances, const Signature &model, int nStart)
{
    constexpr int REACH = 8; // samples to either side
    const int nCount = int(distances.size()), nStep = nCount / SIGNATURE_SAMPLES;
    const double dScale = 128 / std::ranges::max(distances);
    int nBest = nStart, nLeastCost = INT32_MAX;
    for (int nTrial = nStart - nStep + nCount; nTrial < nStart + nStep + nCount; ++nTrial) {
        int nCost = 0;
        for (int i = -REACH; i < REACH; ++i)
            nCost += std::abs(int(distances[(nTrial + i * nStep) % nCount] * dScale) -
                              model[(i + SIGNATURE_SAMPLES) % SIGNATURE_SAMPLES]);
        if (nCost < nLeastCost) {
            nLeastCost = nCost;
            nBest = nTrial % nCount;
        }
    }
    return nBest;
}

// The degrees by which the character is turned if this point is the model's start.
std::optional<double> TurnOfStart(const CentredContour &contour, int nStart, const AOSignatureModel &model)
{
    const auto [dx, dy] = contour.Offset(nStart);
    const std::optional<double> bearing = model.bStartsAbove ? BearingOf({dx, dy}) : BearingOf({-dx, -dy});
    return bearing ? std::optional(*bearing * DEGREES_PER_RADIAN) : std::nullopt;
}

bool StandsOnLine(double dTurn, LineDirection lines)
{
    const int nPeriod = lines.bMayBeColumns ? 90 : 180, nLean = int(dTurn + lines.nDirection) % nPeriod;
    return std::min(nLean, nPeriod - nLean) <= AXIS_TOLERANCE;
}

int PageAngle(double dTurn, int nDirection)
{
    if (nDirection == NO_DIRECTION)
        return int(dTurn + 0.5) % 360;
    const int nQuarters = (int(dTurn + nDirection) + 45) / 90;
    return (90 * nQuarters - nDirection + 360) % 360;
}
} // namespace

int FeatureDifference(const SignatureFeatures &first, const SignatureFeatures &second)
{
    int nSum = 0;
#pragma omp simd reduction(+ : nSum)
    for (int i = 0; i < SIGNATURE_FEATURES; ++i)
        nSum += std::abs(first[i] - second[i]);
    return nSum;
}

std::optional<int> AngleByModel(const DescribedContour &described, const AOSignatureModel &model, LineDirection lines)
{
    const CentredContour contour = described.Contour();
    const int nRough = AOBestSignatureShift(model.signature, described.signature) * contour.Count() / SIGNATURE_SAMPLES;
    const int nRefined = AORefineStartIndex(described.Distances(), model.signature, nRough);
    for (const int nOff : {0, -1, 1}) {
        const int nStart = contour.Wrapped(nRefined + nOff);
        const std::optional<double> turn = TurnOfStart(contour, nStart, model);
        if (!turn)
            break;
        if (lines.nDirection != NO_DIRECTION && !StandsOnLine(*turn, lines))
            continue;
        if (AOContourRotatedExtent(contour, nStart, model) && AOContourProfileMatch(contour, nStart, model))
            return PageAngle(*turn, lines.nDirection);
        break;
    }
    return std::nullopt;
}

std::optional<int> AngleByModels(const DescribedContour &described, std::span<const AOSignatureModel> models,
                                 LineDirection lines)
{
    if (!IsNearestModelAccepted(models, described.features))
        return std::nullopt;
    for (const auto &[pModel, nDifference] : AOTopThreeModels(models, described.features))
        if (pModel && nDifference < pModel->nFeatureLimit)
            if (const std::optional<int> angle = AngleByModel(described, *pModel, lines))
                return angle;
    return std::nullopt;
}
} // namespace orientation
