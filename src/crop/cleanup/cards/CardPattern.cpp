/*
 * Turns lines of a mask into votes along the card and scores templates against them. Running sums
 * kept beside the votes give the total of a stretch by one subtraction, however long it is.
 */
#include "crop/cleanup/cards/CardPattern.h"

namespace crop
{
CardProfile CardProfile::Reversed() const
{
    CardProfile reversed = *this;
    std::reverse(reversed.anValues.begin(), reversed.anValues.begin() + nExtent);
    return reversed;
}

EdgeView<const std::uint8_t> ViewOfCard(const ConstPage &mask, SampleAxis longAxis, bool bTurned)
{
    const EdgeView<const std::uint8_t> view = ViewFromSide(mask, longAxis == AXIS_X ? CDC_TOP : CDC_RIGHT);
    return bTurned ? view.Opposite().Reversed() : view;
}

int CardVotes::Score(std::span<const TemplateRun> runs, int nShift) const
{
    // Clamping makes the parts of a template beyond the line add nothing.
    const auto sumBefore = [&](const TemplateRun &run) {
        return anSumBefore[std::clamp(nShift + run.nFirst, 0, nExtent)];
    };
    int nScore = 0;
    for (std::size_t n = 0; n + 1 < runs.size(); ++n)
        nScore += runs[n].nWeight * (sumBefore(runs[n + 1]) - sumBefore(runs[n]));
    return nScore;
}

CardVotes cdcGetDataLine(const EdgeView<const std::uint8_t> &mask, int nDepth, std::uint8_t byMark)
{
    // The arrays are of fixed size, so mask.nLength must not exceed MOST_PAGE_SAMPLES. Each place
    // ends up between -4 and 4.
    CardVotes votes;
    votes.nExtent = mask.nLength;
    for (int i = 0; i < mask.nLength; ++i) {
        for (int k = nDepth; k < nDepth + 4; ++k)
            votes.anValues[i] += k >= 0 && k < mask.nDepth && (*mask.At(i, k) & byMark) ? 1 : -1;
        votes.anSumBefore[i + 1] = votes.anSumBefore[i] + votes.anValues[i];
    }
    return votes;
}
} // namespace crop
