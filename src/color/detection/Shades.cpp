// The histograms of two colours are added. Shades of one colour then show few peaks, and those linked; where that is
// not clear enough, the two must also run into each other on the page.
#include "color/detection/Shades.h"

#include "base/Threads.h"
#include "color/detection/ColorDetect.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>

namespace bgp
{
namespace
{
// How the peaks of L lie in the joint histogram: LINKED needs a linked largest peak and L ranges
// that are not far apart; several peaks without that are APART.
enum class Lightness { APART, ONE_PEAK, LINKED };

// Of the sum of two colours' histograms.
struct JointPeaks {
    int nExtra = 0; // peaks beyond one a channel
    int nLinks = 0;
    int nChromaLinks = 0; // those in C1 and C2
    int nChromaGaps = 0;  // deep valleys in C1 and C2
    Lightness lightness = Lightness::ONE_PEAK;
};

bool BoxesAreFarApartInL(const BGPColorInfo &color, const BGPColorInfo &earlier)
{
    // Measures between the facing edges of the two ranges. A new colour reaching up to 120 below
    // an earlier one that starts at 150 has a gap of 30; overlapping ranges give a negative gap,
    // which is never far.
    const int nGap = earlier.LCC[LCC_L] > color.LCC[LCC_L] ? earlier.lLCCRangeL[LCC_L] - color.lLCCRangeH[LCC_L]
                                                           : color.lLCCRangeL[LCC_L] - earlier.lLCCRangeH[LCC_L];
    return nGap > LARGEST_COLOR_RANGE[LCC_L];
}

// Nothing where a channel has no peak that matters.
std::optional<JointPeaks> SurveyJointly(const NewColor &found, int nEarlier, int nChannels)
{
    constexpr Triple BLUR_RADII = {3, 2, 2};
    const int nNew = found.colors.nCount - 1;
    // The first two limits follow the size of the new colour, not of the sum, so a small new
    // colour beside a large one can still show its peak: 10,000 samples give 500 and 200.
    const PeakRule rule = {std::int64_t(0.05f * float(found.nSamples)), std::int64_t(0.02f * float(found.nSamples)),
                           found.llSmallestArea};
    JointPeaks joint;
    for (int k = 0; k < nChannels; ++k) {
        LevelHistogram counts;
        std::ranges::transform(found.pCounts[nNew][k], found.pCounts[nEarlier][k], counts.begin(), std::plus());
        const PeakSurvey survey = bgpGetCOIInfo(bgpGaussianBlur(counts, BLUR_RADII[k], rule.llFootHeight), rule);
        if (!survey.largest)
            return {};
        joint.nExtra += survey.nPeaks - 1;
        joint.nLinks += survey.nLinks;
        if (k != LCC_L) {
            joint.nChromaLinks += survey.nLinks;
            // Three peaks have two valleys between them; with one link, one deep valley remains.
            joint.nChromaGaps += survey.nPeaks - survey.nLinks - 1;
        } else if (survey.largest->bLinked && !BoxesAreFarApartInL(found.colors[nNew], found.colors[nEarlier])) {
            joint.lightness = Lightness::LINKED;
        } else if (survey.nPeaks > 1) {
            joint.lightness = Lightness::APART;
        }
    }
    return joint;
}

// The earlier level must pass both limits. With a new level of 200 and a box from 140 to 215, the
// widened box would admit 120, but the distance of 48 stops at 152.
bool AreNeighbouringGrays(const BGPColorInfo &color, const BGPColorInfo &earlier)
{
    constexpr int BEYOND_BOX = 20, FURTHEST = 48;
    const int nLevel = earlier.LCC[LCC_L];
    return color.lFeatureType == BGP_NEUTRAL && earlier.lFeatureType == BGP_NEUTRAL &&
           nLevel >= color.lLCCRangeL[LCC_L] - BEYOND_BOX && nLevel <= color.lLCCRangeH[LCC_L] + BEYOND_BOX &&
           std::abs(nLevel - color.LCC[LCC_L]) <= FURTHEST;
}

// The earlier colour that is most like the new one so far. A low score is a close likeness.
struct Likeness {
    const BGPColorInfo *pEarlier = nullptr;
    // The two scores start as limits: a first candidate may have up to 4 by its peaks, or 5 by its
    // hue.
    int nScoreByPeaks = 4;
    int nScoreByHue = 6;
    bool bSureByHue = false;

    bool IsSure() const { return nScoreByPeaks <= 1 || bSureByHue; }
    void Consider(const BGPColorInfo &color, const BGPColorInfo &earlier, const JointPeaks &joint);
};

void Likeness::Consider(const BGPColorInfo &color, const BGPColorInfo &earlier, const JointPeaks &joint)
{
    constexpr int NEARLY_WHITE = 228;
    // A deep valley in C1 or C2 counts twice, as a gap and as an extra peak. One such valley alone
    // gives 2, with no link to subtract, and is refused below; if its peaks are linked the score
    // is 1 and the hue decides.
    const int nScore = joint.nChromaGaps + joint.nExtra;
    const bool bSameHue = std::abs(earlier.lC1C2Ratio - color.lC1C2Ratio) <= 4;
    const auto takeByHue = [&](bool bSure) {
        pEarlier = &earlier;
        nScoreByHue = nScore;
        bSureByHue |= bSure;
    };
    if (nScore - joint.nLinks > 1) {
        // Neighbouring grays are taken in spite of the score. The scores stay unchanged, so this
        // match does not by itself spare the colour the border test.
        if (joint.lightness == Lightness::LINKED && joint.nExtra <= 2 && AreNeighbouringGrays(color, earlier))
            pEarlier = &earlier;
    } else if (nScore > nScoreByPeaks) {
        if (nScore < nScoreByHue && joint.nChromaGaps == 0 && bSameHue)
            takeByHue(true);
    } else if (joint.nChromaLinks > 0) {
        const bool bTwoWhites = joint.lightness != Lightness::ONE_PEAK && joint.nChromaGaps == 0 &&
                                std::min(color.LCC[LCC_L], earlier.LCC[LCC_L]) >= NEARLY_WHITE;
        if ((bSameHue && color.lFeatureType == earlier.lFeatureType) || bTwoWhites)
            takeByHue(joint.lightness == Lightness::LINKED);
    } else if (joint.lightness != Lightness::APART) {
        // An equal score gets here too, so of two equally good colours the later one wins.
        pEarlier = &earlier;
        nScoreByPeaks = nScore;
    }
}

// True when the colour has a long border for its area, and shares a large part of it with the other colour.
bool RunsInto(const ColorBorder &border, int nSamples)
{
    // With 1000 samples, a border of 100 and 40 of it shared, both tests pass (0.4 and 0.1). A
    // compact patch fails the second however much it shares. The length is tested first to avoid
    // dividing by zero.
    return border.nLength > 0 && float(border.nShared) / float(border.nLength) >= 0.35f &&
           float(border.nLength) / float(nSamples) >= 0.08f;
}
} // namespace

ColorBorder bgpColorMergeAreaRatio(const ConstPage &map, std::uint8_t byColor, std::uint8_t byOther)
{
    const LogScope scope(LOG_COM, LOG_HERE, MESSAGES);
    std::atomic<int> nLength = 0, nShared = 0;
    ForRows(map.nHeight, [&](int y) {
        // At the edge of the map a sample is its own neighbour, so the edge does not count as
        // border.
        const std::uint8_t *pAbove = map.Row(std::max(y - 1, 0)), *pRow = map.Row(y);
        const std::uint8_t *pBelow = map.Row(std::min(y + 1, map.nHeight - 1));
        ColorBorder inRow;
        for (int x = 0; x < map.nWidth; ++x) {
            if (pRow[x] != byColor)
                continue;
            const std::uint8_t beside[] = {pAbove[x], pBelow[x], pRow[std::max(x - 1, 0)],
                                           pRow[std::min(x + 1, map.nWidth - 1)]};
            // A sample counts once, however many of its four neighbours differ.
            inRow.nLength +=
                std::ranges::any_of(beside, [=](std::uint8_t by) { return by != byColor && by != MASK_OUT; });
            inRow.nShared += std::ranges::count(beside, byOther) > 0;
        }
        // Rows may run in parallel; each adds its own counts once, so the totals do not depend on
        // their order.
        nLength += inRow.nLength;
        nShared += inRow.nShared;
    });
    return {nLength, nShared};
}

const BGPColorInfo *ColorOfWhichItIsAShade(const NewColor &found, const ColorPlanes &planes)
{
    const BGPColorInfo &color = found.colors[found.colors.nCount - 1];
    Likeness likeness;
    for (int i = 0; i < found.colors.nCount - 1; ++i)
        if (const std::optional<JointPeaks> joint = SurveyJointly(found, i, planes.nChannels))
            likeness.Consider(color, found.colors[i], *joint);
    // Only a doubtful likeness needs the walk over the whole map.
    if (!likeness.pEarlier || likeness.IsSure())
        return likeness.pEarlier;
    // The map must already hold the lIndex of both colours, the new one included.
    const ColorBorder border =
        bgpColorMergeAreaRatio(planes.map, std::uint8_t(color.lIndex), std::uint8_t(likeness.pEarlier->lIndex));
    return RunsInto(border, found.nSamples) ? likeness.pEarlier : nullptr;
}
} // namespace bgp
