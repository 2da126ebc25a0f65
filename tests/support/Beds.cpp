#include "support/Beds.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace
{
void Lay(DrawnPage &scan, const PaperOnBed &paper, double dPixel)
{
    const double dSin = std::sin(paper.dAngle * std::numbers::pi / 180),
                 dCos = std::cos(paper.dAngle * std::numbers::pi / 180);
    const double dReachX = (paper.dWidth * std::abs(dCos) + paper.dHeight * std::abs(dSin)) / 2 + dPixel;
    const double dReachY = (paper.dWidth * std::abs(dSin) + paper.dHeight * std::abs(dCos)) / 2 + dPixel;
    const auto At = [&](double dMillimetres, int nSize) { return std::clamp(int(dMillimetres / dPixel), 0, nSize); };
    for (int y = At(paper.dCentreY - dReachY, scan.Height()); y < At(paper.dCentreY + dReachY, scan.Height()); ++y)
        for (int x = At(paper.dCentreX - dReachX, scan.Width()); x < At(paper.dCentreX + dReachX, scan.Width()); ++x) {
            const double dx = (x + 0.5) * dPixel - paper.dCentreX, dy = (y + 0.5) * dPixel - paper.dCentreY;
            const double u = dx * dCos + dy * dSin, v = dy * dCos - dx * dSin;
            const double dInside = std::min(paper.dWidth / 2 - std::abs(u), paper.dHeight / 2 - std::abs(v));
            const double dCovered = std::min(dInside / dPixel + 0.5, 1.0);
            if (dCovered <= 0)
                continue;
            const bool bInk = paper.bPrinted && dInside > 8 && int(v + paper.dHeight) % 6 == 0;
            const Colour top = bInk ? Colour(60) : paper.colour, under = scan.At(x, y);
            const auto Mix = [&](int nTop, int nUnder) { return int(nUnder + (nTop - nUnder) * dCovered + 0.5); };
            scan.Set(x, y,
                     {Mix(top.byRed, under.byRed), Mix(top.byGreen, under.byGreen), Mix(top.byBlue, under.byBlue)});
        }
}
} // namespace

DrawnPage ScanOfBed(const Bed &bed)
{
    const double dPixel = 25.4 / bed.nDpi;
    DrawnPage scan(int(bed.dWidth / dPixel), int(bed.dHeight / dPixel), bed.format, bed.nBacking, bed.nDpi);
    for (const PaperOnBed &paper : bed.papers)
        Lay(scan, paper, dPixel);
    if (bed.nNoise > 0)
        scan.AddNoise(bed.nNoise);
    scan.ni.InImage.ScanType = 0;
    scan.ni.InImage.BackgroundColor = std::uint8_t(bed.nBacking);
    return scan;
}

std::vector<PaperOnBed> ThreePapers()
{
    return {{52, 55, 70, 85, 4}, {153, 55, 75, 50, -9}, {105, 155, 120, 60, 0.8}};
}

MultiCropRequest RequestFor(const DrawnPage &scan, MultiCropOption option)
{
    return {.scan = scan.View(),
            .resolution = ResolutionOf(scan.ni),
            .option = option,
            .IsAutoCrop = AUTOCROP_SEVERAL_DOCUMENTS | AUTOCROP_CROP,
            .background_in = scan.ni.InImage.BackgroundColor};
}
