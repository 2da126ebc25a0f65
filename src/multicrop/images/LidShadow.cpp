// The lid of a flatbed may throw a faint shadow along the borders of a gray backing. Its outline would reach round all
// papers, and one that touches it would begin at the border. So it is painted over with the level of the backing: on
// each line from a border inward, all that is a little darker than the backing and ends soon. A single dark column at
// the border goes the same way.
#include "multicrop/images/Images.h"
#include "multicrop/Logs.h"

#include <cstring>

namespace multicrop
{
namespace
{
constexpr double WIDEST_MM = 15, PAPER_SHADOW_MM = 3;
constexpr int ENDLESS = -1;

int ScaledPixels(const AnalysisImages &images, Side side, double dMillimetres)
{
    return Pixels(DpiAcross(images.resolution, side), dMillimetres / images.ScaleRatio.Across(side));
}

// How many pixels from the border inward are in the shadow; none where nothing there would be marked.
int DepthOfShadow(const SideView &scaled, int nAlong, int nWidest, const Backing &backing)
{
    const int nBrightest = (backing.nPeak + backing.band.nLower) / 2;
    bool bShows = false;
    for (int nDepth = 0; nDepth < nWidest; ++nDepth) {
        const int nLevel = scaled(scaled.Line(nDepth), nAlong);
        if (nLevel > nBrightest)
            return bShows ? nDepth : 0;
        // Ink takes more than half the light, and tells of a gray paper. The border itself may be black.
        if (nLevel < backing.nPeak / 2 && nDepth > 0)
            return ENDLESS;
        bShows |= nLevel < backing.band.nLower;
    }
    return ENDLESS;
}

// Right beside a paper its own shadow runs on where that of the lid ends. Such a line is as deep as those near it.
int DepthNear(std::span<const int> depths, int nAlong, int nReach)
{
    const int nFrom = std::max(nAlong - nReach, 0), nEnd = std::min(nAlong + nReach + 1, int(depths.size()));
    return std::max(std::ranges::max(depths.subspan(nFrom, nEnd - nFrom)), 0);
}

void Fill(const Page &image, const Box &box, int nLevel)
{
    const Box seen = ClippedTo(box, BorderOf(image));
    for (int y = seen.top; y <= seen.bottom; ++y)
        std::memset(image.Row(y) + seen.left, nLevel, Width(seen) + 1);
}

void PaintLine(const AnalysisImages &images, Side side, int nAlong, int nDepth)
{
    const SideView scaled(images.scale_image, side);
    Box line, inGray;
    line[side] = scaled.Line(0);
    line[Opposite(side)] = scaled.Line(nDepth - 1);
    line[StartOf(side)] = line[EndOf(side)] = nAlong;
    for (const Side s : SIDES) {
        const double dRatio = images.ScaleRatio.Across(s);
        inGray[s] = IsStart(s) ? Whole(line[s] * dRatio) : Whole((line[s] + 1) * dRatio) - 1;
    }
    Fill(images.scale_image, line, images.backing->nPeak);
    Fill(images.ownGray, inGray, images.backing->nPeak);
}
} // namespace

bool PaintOverLidShadow(AnalysisImages &images, bool &bPainted)
{
    bPainted = false;
    // The corner between two shadows is painted from the second, since the first has gone by then.
    for (const Side side : {LEFT, RIGHT, TOP, BOTTOM}) {
        const SideView scaled(images.scale_image, side);
        const Buffer<int> depths = MakeBuffer<int>(scaled.nLength);
        if (!depths)
            return false;
        const std::span<int> all(depths.get(), scaled.nLength);
        const int nWidest = std::min(ScaledPixels(images, side, WIDEST_MM), scaled.nDepth);
        for (int n = 0; n < scaled.nLength; ++n)
            all[n] = DepthOfShadow(scaled, n, nWidest, *images.backing);
        if (std::ranges::max(all) <= 0)
            continue;

        if (!images.ownGray) {
            images.ownGray = CopyOfPage(images.gray_image);
            if (!images.ownGray)
                return LogNoMemory(LOG_HERE, "gray_image");
            images.gray_image = images.ownGray;
        }
        const int nReach = ScaledPixels(images, StartOf(side), PAPER_SHADOW_MM);
        for (int n = 0; n < scaled.nLength; ++n)
            if (const int nDepth = all[n] == ENDLESS ? DepthNear(all, n, nReach) : all[n]; nDepth > 0)
                PaintLine(images, side, n, nDepth);
        bPainted = true;
    }
    return true;
}
} // namespace multicrop
