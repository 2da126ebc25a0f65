// Finds the model that a contour is, and from it the angle by which the contour is turned.
#pragma once

#include "analysis/orientation/signatures/Signature.h"

namespace orientation
{
// What is known of the block in which a contour stands.
struct LineDirection {
    int nDirection = NO_DIRECTION;
    bool bMayBeColumns = true; // the script is also written from top to bottom
};

// In whole degrees, clockwise; with a direction, one of the four angles that it allows.
std::optional<int> AngleByModels(const DescribedContour &described, std::span<const AOSignatureModel> models,
                                 LineDirection lines);

// Its steps. The features choose up to three models; each is then fitted whatever its features are.

int FeatureDifference(const SignatureFeatures &first, const SignatureFeatures &second);
std::optional<int> AngleByModel(const DescribedContour &described, const AOSignatureModel &model, LineDirection lines);
} // namespace orientation
