/*
 * Unpacks the model tables at compile time and finds the models of a set that have a given number
 * of holes.
 */
#include "analysis/orientation/signatures/SignatureModels.h"

#include <algorithm>

namespace orientation
{
namespace
{
template <class Samples, std::size_t COUNT> consteval Samples Curve(int nValue, const char (&szSteps)[COUNT])
{
    // The closing zero of the string counts too: 127 steps after the first value make 128 samples.
    // The zero's own step is added after the last sample and reaches none.
    static_assert(COUNT == std::tuple_size_v<Samples>);
    Samples samples{};
    for (std::size_t i = 0; i < COUNT; nValue += szSteps[i++] - CURVE_LEVEL)
        samples[i] = typename Samples::value_type(nValue);
    return samples;
}

#include "analysis/orientation/signatures/SignatureModels.inc"

constexpr std::span<const AOSignatureModel> SETS[MODEL_SETS] = {CHINESE, KANA, KOREAN, LATIN, DIGITS};

// ModelsOf searches by halving, which needs this order.
static_assert(std::ranges::all_of(SETS,
                                  [](auto set) { return std::ranges::is_sorted(set, {}, &AOSignatureModel::nHoles); }));
} // namespace

std::span<const AOSignatureModel> ModelsOf(int nSet, int nHoles)
{
    return {std::ranges::lower_bound(SETS[nSet], nHoles, {}, &AOSignatureModel::nHoles),
            std::ranges::upper_bound(SETS[nSet], nHoles, {}, &AOSignatureModel::nHoles)};
}
} // namespace orientation
