/*
 * Tells a bright card on a light backing by its size and its share of bright pixels. The sides are
 * measured between the border points along the slanted axes, so points and slant must be set
 * beforehand. The pixels are counted last, and only where backing and size fit.
 */
#include "crop/borders/CardWithShadow.h"

#include "crop/borders/RegionBorders.h"

namespace crop
{
namespace
{
constexpr double CARD_TOLERANCE = 0.32; // inches
constexpr int BRIGHT_CARD_LEVEL = 91;

bool HasSizeOfCard(const BorderSearch &search)
{
    const CDCInfo &info = search.info;
    const double dWidth = WidthBetween(info.nBorderPos, search.slant) / info.SampleResolution;
    const double dHeight = HeightBetween(info.nBorderPos, search.slant) / info.SampleResolution;
    // The longer and the shorter side are compared, so the card may lie either way round.
    return std::abs(std::max(dWidth, dHeight) - CDC_CARD_LONG) < CARD_TOLERANCE &&
           std::abs(std::min(dWidth, dHeight) - CDC_CARD_SHORT) < CARD_TOLERANCE;
}

// Counted in the region where there is one, else in the box of the four points, which takes in some backing.
bool IsMostlyBright(const BorderSearch &search, double dLeastInBox)
{
    const CDCInfo &info = search.info;
    const PerBorder<SamplePoint> &points = info.nBorderPos;
    const bool bInRegion = info.HasRegion();
    if (bInRegion)
        OutlineRegion(search);
    int nAll = 0, nBright = 0;
    for (int y = 0; y < info.SampleHeight; ++y)
        for (int x = 0; x < info.SampleWidth; ++x)
            if (bInRegion ? info.Region().Row(y)[x] == REGION_INSIDE
                          : y >= points[CDC_TOP].y && y < points[CDC_BOTTOM].y && x >= points[CDC_LEFT].x &&
                                x < points[CDC_RIGHT].x) {
                ++nAll;
                nBright += info.Luminance().Row(y)[x] >= BRIGHT_CARD_LEVEL;
            }
    // Without this, an empty region or box would lead to a division of 0 by 0.
    if (nAll == 0) {
        QM_LOG(LOG_API, "Detect card ROI ratio failed!\n");
        return false;
    }
    const double dCardROIRatio = double(nBright) / nAll;
    QM_LOG(LOG_API, "Detect card ROI ratio. dCardROIRatio = %f\n", dCardROIRatio);
    // dLeastInBox has no say in a region: 120 bright pixels of 200 give 0.6 and pass there,
    // whatever it is.
    return dCardROIRatio >= (bInRegion ? 0.55 : dLeastInBox);
}
} // namespace

double WidthBetween(const PerBorder<SamplePoint> &points, const Slant &slant)
{
    // Projects the step between the points onto the slanted row, so they may lie at different
    // heights. With dSin 0.6 and dCos 0.8, 80 across and 60 down give 36 + 64 = 100.
    return (points[CDC_RIGHT].y - points[CDC_LEFT].y) * slant.dSin +
           (points[CDC_RIGHT].x - points[CDC_LEFT].x) * slant.dCos;
}

double HeightBetween(const PerBorder<SamplePoint> &points, const Slant &slant)
{
    return (points[CDC_BOTTOM].y - points[CDC_TOP].y) * slant.dCos -
           (points[CDC_BOTTOM].x - points[CDC_TOP].x) * slant.dSin;
}

bool IsCardWithShadow(const CDCBacking &backing, const BorderSearch &search, double dLeastInBox)
{
    if (!backing.IsLight() || !HasSizeOfCard(search))
        return false;
    const bool nDoDetctCardBorder = IsMostlyBright(search, dLeastInBox);
    QM_LOG(LOG_API, "Cut dark borders for card size document. nDoDetctCardBorder=%d\n", nDoDetctCardBorder);
    return nDoDetctCardBorder;
}
} // namespace crop
