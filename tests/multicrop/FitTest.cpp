// Where the fit puts papers whose place is known. The checksums of ExactDocumentsTest notice any change; these rows say
// what has got worse.
#include "multicrop/Analysis.h"
#include "support/Beds.h"

#include <cmath>
#include <gtest/gtest.h>

using namespace multicrop;

namespace
{
// In millimetres, between a corner of the paper and that of the document.
double FarthestCorner(const StraightBox &range, const PaperOnBed &paper, int nDpi)
{
    const double dTrue = paper.dAngle * std::numbers::pi / 180;
    const Box &box = range.InOwnFrame();
    double dFarthest = 0;
    for (const bool bRight : {false, true})
        for (const bool bBottom : {false, true}) {
            const auto Place = [](double x, double y, double dAngle) {
                return ExactPoint{x * std::cos(dAngle) - y * std::sin(dAngle),
                                  x * std::sin(dAngle) + y * std::cos(dAngle)};
            };
            const ExactPoint corner = Place((bRight - 0.5) * paper.dWidth, (bBottom - 0.5) * paper.dHeight, dTrue);
            const ExactPoint found = Place(bRight ? box.right : box.left, bBottom ? box.bottom : box.top, range.theta);
            dFarthest = std::max(dFarthest, std::hypot(found.x * 25.4 / nDpi - paper.dCentreX - corner.x,
                                                       found.y * 25.4 / nDpi - paper.dCentreY - corner.y));
        }
    return dFarthest;
}

TEST(MultiCropFit, PutsTheCornersWhereThePaperHasThem)
{
    const Colour BLACK = 5, BACKING = 1; // of the bed
    const struct {
        const char *szName;
        std::vector<PaperOnBed> papers; // the first is the one; one of BACKING takes a part of it away
    } CASES[] = {
        {"straight", {{60, 60, 70, 50}}},
        {"slightly askew", {{60, 60, 70, 50, 1.5}}},
        {"askew", {{60, 60, 70, 50, -12}}},
        {"almost on its corner", {{60, 60, 70, 50, 40}}},
        {"a receipt", {{60, 60, 30, 100, 7}}},
        {"a corner torn off", {{60, 60, 70, 50, 4}, {95, 36, 20, 20, 45, BACKING, false}}},
        {"a notch in an edge", {{60, 60, 70, 50, 4}, {60, 85, 12, 8, 4, BACKING, false}}},
        {"a fibre at an edge", {{60, 60, 70, 50, -4}, {45, 34, 8, 0.6, 50}}},
        {"a black photo at an edge", {{60, 60, 70, 50, 4}, {75, 70, 20, 25, 4, BLACK, false}}},
        {"a card in the corner of its box", {{50, 60, 35, 88, 35}, {84, 95, 36, 36}}},
        {"near the border of the scan", {{38, 28, 70, 50}}},
    };
    for (const auto &c : CASES)
        for (const int nBacking : {18, 110})
            for (const int nDpi : {100, 200}) {
                Bed bed = {120, 120, nDpi, Format::GRAY, nBacking, 2, c.papers};
                for (PaperOnBed &paper : bed.papers)
                    if (paper.colour == BACKING)
                        paper.colour = Colour(nBacking);
                double dNearest = 1000;
                for (const Document &document : FindDocuments(RequestFor(ScanOfBed(bed))).documents)
                    dNearest = std::min(dNearest, FarthestCorner(document.range, c.papers[0], nDpi));
                EXPECT_LT(dNearest, 1) << c.szName << ", " << nDpi << " dpi on " << nBacking;
            }
}
} // namespace
