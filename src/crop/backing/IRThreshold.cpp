// In infrared light the backing is bright, though not evenly. Its levels are the brightest cluster of the sample and
// all darker clusters that follow it with a gap of at most GAP levels. The threshold is the lowest of these levels.
#include "color/ColorDetection.h"
#include "crop/backing/Backing.h"

namespace crop
{
namespace
{

constexpr int SATURATED_FROM = 252;
constexpr int LOWEST = 160, HIGHEST = 208;
constexpr int GAP = 4; // levels that may lie between two clusters of the backing

// Goes through the clusters from the brightest down; of equally bright ones the larger comes first.
void TakeBrightClusters(BGPColors &colors, IRThreshold &result)
{
    for (BGPColorInfo *pNext = colors.begin(); pNext != colors.end(); ++pNext) {
        BGPColorInfo *pBrightest =
            std::ranges::max_element(pNext, colors.end(), {}, [](auto &color) { return color.LCC[LCC_L]; });
        std::rotate(pNext, pBrightest, pBrightest + 1);
        if (pNext->LCC[LCC_L] >= SATURATED_FROM || pNext->lLCCRangeL[LCC_L] < LOWEST)
            continue;
        if (!result.bMeasured || pNext->lLCCRangeH[LCC_L] >= result.nThreshold - GAP)
            result.nThreshold = pNext->lLCCRangeL[LCC_L];
        result.bMeasured = true;
    }
    result.nThreshold = std::min(result.nThreshold, HIGHEST);
}

} // namespace

IRThreshold cdcGetIRThreshold(const ConstPage &sample)
{
    LogScope scope(LOG_VALUES, LOG_HERE, MESSAGES);
    IRThreshold result;
    BGPColors colors;
    const int nMessage = QMBGPColorDetection(
        sample, CDC_SAMPLE_DPI, {.nDetectResolution = CDC_SAMPLE_RESOLUTION, .lRegionSize100In2 = 5}, colors);
    if (nMessage < MSG_SUCCESS) {
        QM_LOG(LOG_API, "Warning!! QMBGPColorDetection failed!! Using the fixed threshold, Msg=%d.\n", nMessage);
        result.nMessage = nMessage;
    } else if (!colors.nCount)
        QM_LOG(LOG_API, "QMBGPColorDetection detected no color. Using the fixed threshold, Msg=%d, nColorCount=%d.\n",
               nMessage, colors.nCount);
    else
        TakeBrightClusters(colors, result);
    QM_LOG(LOG_VALUES, "pnDoGetIRThreshold[0]=%d, pnIRThreshold[0]=%d\n", result.bMeasured, result.nThreshold);
    scope.Out(result.nMessage);
    return result;
}
} // namespace crop
