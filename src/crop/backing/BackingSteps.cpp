// The edge detectors run over a sample of pure backing with a rising threshold, until they find next to nothing or
// hardly less than before. That threshold, plus a safety margin, is the step that counts as an edge for the rest of the
// run. A backing that is still noisy at the highest threshold gives none.
#include "crop/backing/BackingSteps.h"

#include "crop/edges/Edges.h"

#include <optional>

namespace crop
{
namespace
{

constexpr int FIRST_STEP = 8, LAST_STEP = 32;
constexpr int FIRST_CHROMA_STEP = 6, LAST_CHROMA_STEP = 21;
constexpr int LEAST_GAIN = 5;   // marks that a higher threshold must take away to be worth it
constexpr int CENTRE_HALF = 22; // columns beside the middle, where a calibration line may run

void Clear(const Page &map)
{
    std::fill_n(map.pPixels, map.Extent(), 0);
}

int CountMarks(const ConstPage &map, int xFrom, int xTo)
{
    int nMarks = 0;
    for (int y = 0; y < map.nHeight; ++y)
        nMarks +=
            int(std::count_if(map.Row(y) + xFrom, map.Row(y) + xTo, [](int nCell) { return nCell & CELL_ANY_MARK; }));
    return nMarks;
}

int ShareOf(int nWidth, double dShare, int nHeight, int nAtLeast)
{
    return std::max(rd(nWidth * dShare * nHeight), nAtLeast);
}

int CountEdges(const ConstPage &sample, const Page &map, const BackingEdgeSearch &search)
{
    Clear(map);
    QM_LOG_AS(LOG_COM, "cdcGetBackgroundValue", "cdcGetEdges\n");
    cdcGetEdges(sample, map, search);
    const int xMiddle = map.nWidth / 2;
    return CountMarks(map, 0, std::max(xMiddle - CENTRE_HALF, 0)) +
           CountMarks(map, std::min(xMiddle + CENTRE_HALF, map.nWidth), map.nWidth);
}

// A dark backing is noisier than a few rows of it show.
int SafetyOn(const CDCBacking &backing)
{
    return backing.IsDark() ? 6 : backing.IsDim() ? 5 : backing.IsAtMost(160) ? 3 : 1;
}

// Switches nDoDetectHorizontal off for a dark backing with upright streaks.
std::optional<int> FindQuietStep(const ConstPage &sample, const Page &map, bool bCheckEnds, CDCBacking &backing)
{
    const int nWidth = sample.nWidth, nHeight = sample.nHeight, nInnerRows = std::max(nHeight - 4, 1);
    const int nFew = ShareOf(nWidth, 0.0016, nHeight, 20), nVeryFew = ShareOf(nWidth, 0.0005, nHeight, 4);
    const int nSomeStreaks = ShareOf(nWidth - 8, 0.05, nInnerRows, 20),
              nManyStreaks = ShareOf(nWidth - 8, 0.08, nInnerRows, 20);
    struct Counts {
        int nBothWays, nVertical;
    };
    std::optional<Counts> before;
    bool &bHorizontal = backing.nDoDetectHorizontal;

    for (int nStep = FIRST_STEP; nStep <= LAST_STEP;) {
        const auto count = [&](bool bBothWays) {
            return CountEdges(sample, map,
                              {nStep, bBothWays, bCheckEnds, backing.backgroundValL, backing.backgroundValR});
        };
        const Counts now = {bHorizontal ? count(true) : 0, count(false)};
        const int nStreaks = now.nBothWays - now.nVertical;
        if (backing.IsDim() && nStreaks > (now.nVertical <= nVeryFew ? nSomeStreaks : nManyStreaks))
            bHorizontal = false;
        else if (nStep == FIRST_STEP && now.nVertical == 0 && now.nBothWays <= nSomeStreaks) {
            --nStep; // so smooth that less may do
            continue;
        }

        const int Counts::*pnTested = bHorizontal ? &Counts::nBothWays : &Counts::nVertical;
        if (now.*pnTested <= nFew || (before && (*before).*pnTested - now.*pnTested < LEAST_GAIN)) {
            if (!bHorizontal)
                return nStep + 3 <= 30 ? nStep + 3 : std::optional<int>();
            if (nStep + SafetyOn(backing) <= LAST_STEP)
                return nStep + SafetyOn(backing);
        }
        before = now;
        nStep += 2;
    }
    return {};
}

} // namespace

int FindLuminanceSteps(const ConstPage &sample, bool bCheckEnds, CDCBacking &backing)
{
    const PageBuffer map = MakePageRetry(sample.nWidth, sample.nHeight);
    if (!map)
        return cdcNoMemory(LOG_HERE, sample.Extent());
    const std::optional<int> step = FindQuietStep(sample, map, bCheckEnds, backing);
    if (!step) {
        QM_LOG(LOG_API, "Warning!! Detect Lum background difference failed!\n");
        return CDC_NOBACKGROUND;
    }
    backing.BackgroundLumDiff = backing.nDoDetectSide ? *step : std::min(*step + 2, LAST_STEP);
    backing.BackgroundLumVDiff = *step + 3;
    return MSG_SUCCESS;
}

int FindChromaStep(const ConstPage &chroma, const ConstPage &luminance, CDCBacking &backing)
{
    const PageBuffer map = MakePageRetry(chroma.nWidth, chroma.nHeight);
    if (!map)
        return cdcNoMemory(LOG_HERE, chroma.Extent());
    const int nFew = ShareOf(luminance.nWidth, 0.0028, luminance.nHeight, 40);
    for (int nStep = FIRST_CHROMA_STEP, nBefore = 0; nStep <= LAST_CHROMA_STEP; ++nStep) {
        Clear(map);
        QM_LOG_AS(LOG_COM, "cdcGetBackgroundValue", "cdcGetEdgesChrominance\n");
        cdcGetEdgesChrominance(chroma, map, nStep);
        const int nMarks = CountMarks(map, 0, map.nWidth);
        if (nStep > FIRST_CHROMA_STEP && nMarks <= nFew && nBefore - nMarks < LEAST_GAIN) {
            backing.BackgroundChrDiff = nStep + (backing.IsDark() ? 11 : backing.IsDim() ? 7 : 3);
            return MSG_SUCCESS;
        }
        nBefore = nMarks;
    }
    QM_LOG(LOG_API, "Warning!! Detect Chr background difference failed!\n");
    return CDC_NOBACKGROUND;
}
} // namespace crop
