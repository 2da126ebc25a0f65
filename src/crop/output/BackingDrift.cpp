// Follows the drift of the backing's level during a run. The backing is measured once, above the first sheet. For each
// later sheet a small strip in the gap above it is averaged, and the stored levels move 60 % of the way to that mean.
// Nothing is done in page mode, on a line-pair backing, or where the gap is too small.
#include "crop/output/Render.h"

#include "crop/output/Interpolation.h"
#include "crop/samples/Pixels.h"

namespace crop
{
namespace
{

// Inches.
constexpr double LEAST_GAP = 0.35, LEAST_ROOM_ABOVE = 0.7;
constexpr double STRIP_HALF_WIDTH = 0.8, STRIP_HEIGHT = 0.15, STRIP_CLEARANCE = 0.25;

bool ShowsGap(const CDCStateBank &bank)
{
    const CDCIn &in = bank.in;
    return !bank.Backing().IsLinePair && !in.nIsNewDoc && !in.IsPageMode && in.SzEOPGap > LEAST_GAP &&
           double(bank.info.nCutPos[CDC_TOP].y) / in.YResolution + in.SzEOPGap > LEAST_ROOM_ABOVE;
}

// A strip of backing above the point on the top border. Negative rows are kept rows.
struct Strip {
    Span columns, rows;
};

Strip StripAboveDocument(const CDCStateBank &bank, const SourceRows &page)
{
    const CDCInfo &info = bank.info;
    const CDCPoint top = info.nCutPos[CDC_TOP];
    const double dInchX = double(info.fScaleX) * info.SampleResolution,
                 dInchY = double(info.fScaleY) * info.SampleResolution;
    const int nHalf = std::min(rd(STRIP_HALF_WIDTH * dInchX), top.x), xFirst = top.x - nHalf;
    const int yEnd = top.y - rd((info.dBottomGap + STRIP_CLEARANCE) * dInchY);
    return {{xFirst, xFirst + 2 * std::min(nHalf, (page.nWidth - xFirst) / 2)},
            {std::max(yEnd - rd(STRIP_HEIGHT * dInchY), -bank.Run().topExImage.nHeight), std::min(yEnd, page.nHeight)}};
}

// The mean level of the strip's pixels that look like the backing, except in the middle half inch of the scan. Negative
// for none.
int MeanOfBacking(const CDCStateBank &bank, const SourceRows &page, const Strip &strip)
{
    const CDCBacking &backing = bank.Backing();
    const ConstPage kept = bank.Run().topExImage;
    const std::uint8_t *pbySound = bank.in.columns.pbyPOI;
    const int nMiddle = rd(double(bank.info.fScaleX * 0.5f) * bank.info.SampleResolution);
    const int xMiddleFirst = page.nWidth / 2 - nMiddle / 2;
    const PixelReader reader(page.format);
    std::int64_t llSum = 0, llCount = 0;
    for (int y = strip.rows.nFirst; y < strip.rows.nEnd; ++y)
        for (int x = strip.columns.nFirst; x < strip.columns.nEnd; ++x) {
            if ((x >= xMiddleFirst && x < xMiddleFirst + nMiddle) || (pbySound && !pbySound[x]))
                continue;
            const int nLevel = reader.Luminance(y < 0 ? kept.Row(kept.nHeight + y) : page.Row(y), x);
            if (std::abs(nLevel - backing.backgroundVal) < backing.BackgroundLumDiff + 6) {
                llSum += nLevel;
                ++llCount;
            }
        }
    return llCount ? int(llSum / llCount) : -1;
}

} // namespace

int cdcBgCompensation(CDCStateBank &bank, const SourceRows &page)
{
    LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    if (!ShowsGap(bank))
        return scope.Out(MSG_SUCCESS);
    const Strip strip = StripAboveDocument(bank, page);
    if (strip.columns.Length() < 1 || strip.rows.Length() < 1) {
        QM_LOG(LOG_API, "Warning!! No background.\n");
        return scope.Out(CDC_NOBACKGROUND);
    }
    CDCBacking &backing = bank.Backing();
    if (const int nMean = MeanOfBacking(bank, page, strip); nMean >= 0)
        for (int *pnLevel : {&backing.backgroundVal, &backing.backgroundValL, &backing.backgroundValR})
            *pnLevel = rd(*pnLevel * 0.4 + nMean * 0.6);
    QM_LOG(LOG_VALUES, "Out: pBg->backgroundVal=%d\n", backing.backgroundVal);
    QM_LOG(LOG_VALUES, "Out: pBg->backgroundValL=%d\n", backing.backgroundValL);
    QM_LOG(LOG_VALUES, "Out: pBg->backgroundValR=%d\n", backing.backgroundValR);
    return scope.Out(MSG_SUCCESS);
}
} // namespace crop
