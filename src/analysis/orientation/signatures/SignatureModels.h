// The characters that are known by their signatures. scripts/make-signature-models draws them from free fonts.
#pragma once

#include "analysis/orientation/signatures/Signature.h"

namespace orientation
{
// In the order in which they are tried.
enum ModelSet { SET_CHINESE, SET_KANA, SET_KOREAN, SET_LATIN, SET_DIGITS, MODEL_SETS };

std::span<const AOSignatureModel> ModelsOf(int nSet, int nHoles);

// In the table a curve is its first value and a character for each step to the next: this one for a step of 0.
constexpr char CURVE_LEVEL = 'O';
constexpr int CURVE_STEEPEST = 44;
} // namespace orientation
