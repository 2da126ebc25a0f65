// Colour after colour: the clearest peak among the samples that no colour has taken yet picks out some of them. Their
// peaks in L, C1 and C2 are the centre of the next colour, the histograms of pairs of channels tell how far it reaches,
// and it takes the samples inside that box. A colour that is only a shade of an earlier one joins its group
// (Shades.cpp). The search ends at the first colour that is too small, so a later and larger one can go unfound. Two
// colours whose peaks run together in all channels come out as one.
#include "color/detection/ColorDetect.h"

#include "color/detection/Masks.h"
#include "color/detection/Shades.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace bgp
{

namespace
{
constexpr LogForm DETECTION_LINE = {LOG_VALUES, "bgpColorDetect"};

constexpr std::uint8_t MASK_PICKED = 0xFE;
constexpr Triple SMALLEST_COLOR_RANGE = {8, 6, 6};
constexpr Triple LARGEST_RGB_RANGE = {16, 16, 16};

struct Detection {
    const ColorPlanes &planes;
    const DetectionRules &rules;
    PeakRule peakRule;
    PageBuffer work;                   // the map with marks that may not last
    Buffer<PairCounts> pairs;          // of all samples that take part
    Buffer<ChannelCounts> colorCounts; // LCC, for each colour found
    BGPColors colors = {};
    int nRemaining = planes.nBackground;
    int nShades = 0;
    Triple firstPeak = {}, lastPeak = {}; // of the whole page, in each channel of LCC
};

std::int64_t SamplesOf(double dSquareInches, int nDpi)
{
    return std::int64_t(dSquareInches * (double(nDpi) * nDpi) + 0.5);
}

// Few samples, and those left over by several colours, give ragged histograms.
int BlurRadius(const Detection &detection)
{
    return 4 + (detection.nRemaining < SamplesOf(5, detection.planes.nDpi)) + (detection.colors.nCount >= 3);
}

ChannelCounts SmoothLCCCounts(const Detection &detection, const ConstPage &mask, std::uint8_t byMark)
{
    const int nRadius = BlurRadius(detection);
    return BlurChannels(bgpGetImageHistogram(detection.planes.lcc, mask, byMark), {nRadius, nRadius - 1, nRadius - 1});
}

// ---- Picking samples of one colour ----

using ChannelSurveys = std::array<PeakSurvey, 3>;

// Nothing where a channel has no peak that matters.
std::optional<ChannelSurveys> SurveyChannels(const Detection &detection, const ChannelCounts &counts)
{
    ChannelSurveys surveys;
    for (int k = 0; k < detection.planes.nChannels; ++k) {
        surveys[k] = bgpGetCOIInfo(counts[k], detection.peakRule);
        if (!surveys[k].largest)
            return {};
    }
    return surveys;
}

// The channel that tells colours apart best: many peaks, few of them linked, low valleys.
struct ClearestChannel {
    bool bRGB = true;
    int nPeaks = 0, nApart = 0;
    std::int64_t llValleySum = 0;

    void Consider(const PeakSurvey &survey, bool bOfRGB)
    {
        const int nItsApart = survey.nPeaks - survey.nLinks;
        if (survey.nPeaks >= nPeaks && (nItsApart > nApart || survey.largest->llValleySum <= llValleySum))
            *this = {bOfRGB, survey.nPeaks, nItsApart, survey.largest->llValleySum};
    }
};

// A box round the largest peak of each channel. Only the last channel is selected for testing.
BGPTargetColor BoxOfLargestPeaks(const ChannelSurveys &surveys, int nChannels, const Triple &largestRange)
{
    BGPTargetColor box{.nSelectChannel = nChannels - 1};
    for (int k = 0; k < nChannels; ++k) {
        box.nValue[k] = surveys[k].largest->nLevel;
        box.nRangeL[k] = std::min(surveys[k].largest->nBelow, largestRange[k]);
        box.nRangeH[k] = std::min(surveys[k].largest->nAbove, largestRange[k]);
    }
    return box;
}

bool PickInBox(const Detection &detection, const PlaneTriple &planes, const BGPTargetColor &box)
{
    return bgpMarkTargetColor(planes, box, detection.planes.map, detection.work, MASK_PICKED) >=
           detection.rules.llSmallestArea;
}

bool PickByClearestSpace(const Detection &detection, const ChannelSurveys &rgb, const ChannelSurveys &lcc)
{
    const int nChannels = detection.planes.nChannels;
    ClearestChannel clearest;
    for (int k = 0; k < nChannels; ++k) {
        clearest.Consider(rgb[k], true);
        clearest.Consider(lcc[k], false); // wins on a gray page, where the two are the same
    }
    const BGPTargetColor box = clearest.bRGB ? BoxOfLargestPeaks(rgb, nChannels, LARGEST_RGB_RANGE)
                                             : BoxOfLargestPeaks(lcc, nChannels, LARGEST_COLOR_RANGE);
    const char *szSpace = clearest.bRGB ? "RGB" : "LCC";
    const int k = box.nSelectChannel;
    QM_LOG(DETECTION_LINE, "C-2.Get COI Info: IsRGB=%d, MaxCount=%d\n", clearest.bRGB, clearest.nPeaks);
    QM_LOG(DETECTION_LINE, "C-2.Get COI Info: %s - SelectChannel=%d\n", szSpace, k);
    QM_LOG(DETECTION_LINE, "C-2.Get COI Info: %s - Val=%d, RangeL=%d, RangeH=%d\n", szSpace, box.nValue[k],
           box.nRangeL[k], box.nRangeH[k]);
    if (!clearest.bRGB)
        return PickInBox(detection, detection.planes.lcc, box);

    const bool bNoneStandsOut = std::all_of(rgb.begin(), rgb.begin() + nChannels, [&](const PeakSurvey &survey) {
        return survey.largest->llValleySum >= clearest.llValleySum * 60 / 100;
    });
    BGPTargetColor inAllChannels = box;
    inAllChannels.nSelectChannel = BGPTargetColor::ALL_CHANNELS;
    return (bNoneStandsOut && PickInBox(detection, detection.planes.rgb, inAllChannels)) ||
           PickInBox(detection, detection.planes.rgb, box);
}

// Leaves them MASK_PICKED in the work map. False where there are too few.
bool PickSamples(Detection &detection)
{
    QM_LOG(DETECTION_LINE, "Call bgpGetImageHistogram.\n");
    const ColorPlanes &planes = detection.planes;
    const int nRadius = BlurRadius(detection);
    const std::optional<ChannelSurveys> lcc =
        SurveyChannels(detection, SmoothLCCCounts(detection, planes.map, MASK_IN));
    if (!lcc)
        return false;
    for (int k = 0; k < planes.nChannels && detection.colors.nCount == 0; ++k) {
        detection.firstPeak[k] = (*lcc)[k].nFirstLevel;
        detection.lastPeak[k] = (*lcc)[k].nLastLevel;
    }
    if (planes.nChannels == 1)
        return PickByClearestSpace(detection, *lcc, *lcc);
    const ChannelCounts rgbCounts = bgpGetImageHistogram(planes.rgb, planes.map, MASK_IN);
    const std::optional<ChannelSurveys> rgb =
        SurveyChannels(detection, BlurChannels(rgbCounts, {nRadius, nRadius, nRadius}));
    return rgb && PickByClearestSpace(detection, *rgb, *lcc);
}

// ---- The box of the colour ----

// The extent of a colour in one channel of LCC.
struct ChannelSpan {
    int k;
    int nCentre;
    int nBelow = 0, nAbove = 0;

    void PutInto(BGPTargetColor &box) const
    {
        box.nValue[k] = nCentre;
        box.nRangeL[k] = nBelow;
        box.nRangeH[k] = nAbove;
    }
};

ChannelSpan ScaledSpan(const Detection &detection, int k, const LevelPeak &peak, int nLargestRange)
{
    const auto scaled = [&](int nRange) {
        return std::min(nRange, nLargestRange) * detection.rules.nRangePercent / 100;
    };
    return {k, peak.nLevel, scaled(peak.nBelow), scaled(peak.nAbove)};
}

// The outermost colours of the page reach further outwards, where there is no other to be mistaken for them.
ChannelSpan FirstSpan(const Detection &detection, int k, const LevelPeak &peak)
{
    constexpr int LARGEST_RANGE = 20, OUTWARDS = 20;
    ChannelSpan span = ScaledSpan(detection, k, peak, LARGEST_RANGE);
    span.nBelow += peak.nLevel <= detection.firstPeak[k] ? OUTWARDS : 0;
    span.nAbove += peak.nLevel >= detection.lastPeak[k] ? OUTWARDS : 0;
    return span;
}

// The picked samples can be of two colours, and the largest peaks of two channels then need not meet in any. Two of the
// second-largest peaks are kept to try in their place.
class SecondChoices
{
  public:
    // The one whose area comes closest to that of its channel's largest peak stands first. But a third that comes less
    // close than the first replaces it, and not the second: which colours are found depends on that.
    void Offer(int k, const PeakSurvey &survey)
    {
        const ChannelSpan span{k, survey.second->nLevel};
        const std::int64_t llGap = std::abs(100 - survey.second->llArea * 100 / survey.largest->llArea);
        if (m_spans[0] && llGap > m_llFirstGap && !m_spans[1]) {
            m_spans[1] = span;
            return;
        }
        if (m_spans[0] && llGap <= m_llFirstGap)
            m_spans[1] = m_spans[0];
        m_spans[0] = span;
        m_llFirstGap = llGap;
    }

    void Measure(const Detection &detection, const ChannelCounts &counts)
    {
        for (std::optional<ChannelSpan> &span : m_spans) {
            const std::optional<LevelPeak> peak =
                span ? PeakAround(counts[span->k], detection.peakRule, span->nCentre) : std::nullopt;
            span = peak ? std::optional(FirstSpan(detection, span->k, *peak)) : std::nullopt;
            if (!span)
                continue;
            QM_LOG(DETECTION_LINE, "C-5.Get COI Second Info: LCC - ChNo=%d, MaxCount=%d\n", span->k,
                   bgpGetCOIInfo(counts[span->k], detection.peakRule).nPeaks);
            QM_LOG(DETECTION_LINE, "C-5.Get COI Second Info: LCC - Value=%d, RangeL=%d, RangeH=%d\n", span->nCentre,
                   span->nBelow, span->nAbove);
        }
    }

    std::optional<ChannelSpan> TakeFor(int k, int nPartner)
    {
        for (std::optional<ChannelSpan> &span : m_spans)
            if (span && (span->k == k || span->k == nPartner))
                return std::exchange(span, std::nullopt);
        return {};
    }

  private:
    std::array<std::optional<ChannelSpan>, 2> m_spans;
    std::int64_t m_llFirstGap = 0; // percent by which the first falls short of the largest peak of its channel
};

// Measures each channel again among the samples that agree with the centre in another. Returns in how many of C1 and C2
// the colour is linked to a neighbour.
int RefineBox(const Detection &detection, SecondChoices &secondChoices, BGPTargetColor &box)
{
    int nLinked = 0;
    for (int k = 0; k < detection.planes.nChannels; ++k) {
        std::optional<LevelPeak> peak;
        for (int nBand = 1; nBand <= 2 && !peak; ++nBand)
            peak = bgpGetCOIInfo2D(detection.pairs[0], box.nValue, k, nBand, detection.peakRule);
        if (peak) {
            ScaledSpan(detection, k, *peak, LARGEST_COLOR_RANGE[k]).PutInto(box);
            nLinked += k != LCC_L && peak->bLinked;
        } else if (const std::optional<ChannelSpan> other = secondChoices.TakeFor(k, PartnerChannel(k))) {
            other->PutInto(box);
            return RefineBox(detection, secondChoices, box);
        }
    }
    return nLinked;
}

struct ColorBox {
    BGPTargetColor box;
    bool bAmongOthers; // linked to a neighbour in both C1 and C2
};

std::optional<ColorBox> BoxOfPickedSamples(const Detection &detection)
{
    const int nChannels = detection.planes.nChannels;
    const ChannelCounts counts = SmoothLCCCounts(detection, detection.work, MASK_PICKED);
    const std::optional<ChannelSurveys> surveys = SurveyChannels(detection, counts);
    if (!surveys)
        return {};
    BGPTargetColor box{nChannels == 1 ? int(LCC_L) : BGPTargetColor::ALL_CHANNELS, {0, 128, 128}};
    SecondChoices secondChoices;
    for (int k = 0; k < nChannels; ++k) {
        const PeakSurvey &survey = (*surveys)[k];
        FirstSpan(detection, k, *survey.largest).PutInto(box);
        QM_LOG(DETECTION_LINE, "C-5.Get COI Info: LCC - ChNo=%d, MaxCount=%d\n", k, survey.nPeaks);
        QM_LOG(DETECTION_LINE, "C-5.Get COI Info: LCC - Value=%d, RangeL=%d, RangeH=%d\n", box.nValue[k],
               box.nRangeL[k], box.nRangeH[k]);
        if (survey.second)
            secondChoices.Offer(k, survey);
    }
    if (nChannels > 1)
        secondChoices.Measure(detection, counts);
    const int nLinked = RefineBox(detection, secondChoices, box);
    return ColorBox{box, nLinked >= 2};
}

// ---- The list of colours ----

int FeatureTypeOf(const Triple &lcc, bool bAmongOthers)
{
    const int nC1Percent = ChromaPercent(lcc[LCC_C1]), nC2Percent = ChromaPercent(lcc[LCC_C2]);
    const int nRatioPercent = std::abs(C1C2RatioOf(lcc) - 100);
    const bool bNearGray = nC1Percent < 4 && nC2Percent < 4;
    if (bNearGray && nRatioPercent <= 2)
        return BGP_NEUTRAL;
    if (bAmongOthers || bNearGray)
        return BGP_INBETWEEN;
    return nRatioPercent >= 6 || (nC1Percent >= 6 && nC2Percent >= 6) ? BGP_CHROMATIC : BGP_INBETWEEN;
}

BGPColorInfo DescribeColor(const ColorBox &found, int nIndex, int nPercent)
{
    const BGPTargetColor &box = found.box;
    BGPColorInfo color{.lIndex = nIndex,
                       .lColorIndex = nIndex,
                       .lFeatureType = FeatureTypeOf(box.nValue, found.bAmongOthers),
                       .lRegionSizeRatio = nPercent,
                       .lC1C2Ratio = C1C2RatioOf(box.nValue),
                       .LCC = box.nValue};
    for (int k = 0; k < 3; ++k) {
        color.lLCCRangeL[k] = std::max(box.nValue[k] - std::max(box.nRangeL[k], SMALLEST_COLOR_RANGE[k]), 0);
        color.lLCCRangeH[k] =
            std::min(box.nValue[k] + 1 + std::max(box.nRangeH[k], SMALLEST_COLOR_RANGE[k]), LEVEL_COUNT);
    }
    SetRGBFromCentre(color);
    return color;
}

int PercentOfBackground(const Detection &detection, int nSamples)
{
    return int(std::int64_t(nSamples) * 100 / detection.planes.nBackground);
}

void JoinGroupIfShade(Detection &detection, int nSamples)
{
    const NewColor found{detection.colors, detection.colorCounts.get(), nSamples, detection.rules.llSmallestArea};
    const BGPColorInfo *pEarlier = ColorOfWhichItIsAShade(found, detection.planes);
    if (!pEarlier)
        return;
    BGPColorInfo &color = detection.colors[detection.colors.nCount - 1];
    color.lColorIndex = pEarlier->lColorIndex;
    color.R = pEarlier->R;
    color.G = pEarlier->G;
    color.B = pEarlier->B;
    ++detection.nShades;
}

bool AddNextColor(Detection &detection)
{
    const std::optional<ColorBox> found = PickSamples(detection) ? BoxOfPickedSamples(detection) : std::nullopt;
    if (!found)
        return false;
    const ColorPlanes &planes = detection.planes;
    const auto byIndex = std::uint8_t(detection.colors.nCount + 1);
    const int nSamples = bgpMarkTargetColor(planes.lcc, found->box, planes.map, detection.work, byIndex);
    if (nSamples < detection.rules.llSmallestArea)
        return false;
    CopyPixels(detection.work, planes.map);
    detection.nRemaining -= nSamples;
    detection.colors[detection.colors.nCount++] =
        DescribeColor(*found, byIndex, PercentOfBackground(detection, nSamples));
    detection.colorCounts[byIndex - 1] = bgpGetImageHistogram(planes.lcc, planes.map, byIndex);
    JoinGroupIfShade(detection, nSamples);
    return true;
}

bool WantsMoreColors(const Detection &detection)
{
    const int nColors = detection.colors.nCount, nDpi = detection.planes.nDpi;
    if (nColors >= detection.rules.nMaxColors)
        return false;
    if (detection.nShades > 0 && nColors - detection.nShades >= detection.rules.nMaxGroups)
        return false;
    const std::int64_t llLittle = SamplesOf(1.5, nDpi) + (nColors >= 3 ? SamplesOf(2, nDpi) : 0);
    return detection.nRemaining >= llLittle || PercentOfBackground(detection, detection.nRemaining) >= 5;
}

void RemoveSmallGroups(BGPColors &colors, int nSmallestPercent)
{
    if (colors.nCount > 1)
        RemoveColors(colors, [&](const BGPColorInfo &color) {
            return PercentOfGroup(colors, color.lColorIndex) < nSmallestPercent;
        });
}

// Being neutral tells a colour from the others only while it is the only such group.
void KeepNeutralOnlyIfAlone(BGPColors &colors)
{
    const auto leadsNeutralGroup = [](const BGPColorInfo &color) {
        return color.lFeatureType == BGP_NEUTRAL && color.lIndex == color.lColorIndex;
    };
    if (std::ranges::count_if(colors, leadsNeutralGroup) <= 1)
        return;
    for (BGPColorInfo &color : colors)
        if (color.lFeatureType == BGP_NEUTRAL)
            color.lFeatureType = BGP_INBETWEEN;
}
} // namespace

void SetRGBFromCentre(BGPColorInfo &color)
{
    const Triple rgb = LCCToRGB(color.LCC);
    color.R = std::uint8_t(std::clamp(rgb[0], 0, 255));
    color.G = std::uint8_t(std::clamp(rgb[1], 0, 255));
    color.B = std::uint8_t(std::clamp(rgb[2], 0, 255));
}

int PercentOfGroup(const BGPColors &colors, int nGroup)
{
    int nPercent = 0;
    for (const BGPColorInfo &color : colors)
        nPercent += color.lColorIndex == nGroup ? color.lRegionSizeRatio : 0;
    return nPercent;
}

int bgpColorDetect(const ColorPlanes &planes, const DetectionRules &rules, BGPColors &colors)
{
    LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    QM_LOG(LOG_VALUES, "Call bgpGetHistogram_2D.\n");
    Detection detection{
        planes,
        rules,
        {SamplesOf(rules.dPeakHeight, planes.nDpi), SamplesOf(rules.dFootHeight, planes.nDpi), rules.llSmallestArea},
        MakeAnalysisPage(planes.map.nWidth, planes.map.nHeight, Format::GRAY, LOG_HERE),
        bgpGetHistogram_2D(planes),
        MakeBufferRetry<ChannelCounts>(rules.nMaxColors)};
    if (!detection.work || !detection.pairs || !detection.colorCounts)
        return scope.Out(MSG_LOWMEMORY);

    while (AddNextColor(detection) && WantsMoreColors(detection)) {
    }
    colors = detection.colors;
    RemoveSmallGroups(colors, rules.nSmallestGroupPercent);
    KeepNeutralOnlyIfAlone(colors);
    QM_LOG(LOG_INNER, "pnBGPColorCount[0]=%d\n", colors.nCount);
    QM_LOG(LOG_INNER, "pnBGTotalAmount[0]=%d\n", detection.nRemaining);
    return scope.Out(MSG_SUCCESS);
}
} // namespace bgp
