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

// The page of an open book, with its binding at the top border of the scan. From there it grows lighter, through the
// levels of any backing.
std::vector<PaperOnBed> BookPage(double dWidth = 70)
{
    std::vector<PaperOnBed> steps = {{60, 25, dWidth, 50}};
    for (int i = 30; i > 0; --i)
        steps.push_back({60, i / 4.0, dWidth, i / 2.0, 0, 55 + 5 * i, false});
    return steps;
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
        {"a dark letterhead at the border of the scan", {{60, 25, 70, 50}, {60, 5, 70, 10, 0, 75, false}}},
        {"a book with its binding at the border of the scan", BookPage()},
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

// A strip of the backing that is lighter or darker than the rest.
PaperOnBed Strip(double dLeft, double dTop, double dWidth, double dHeight, Colour colour)
{
    return {dLeft + dWidth / 2, dTop + dHeight / 2, dWidth, dHeight, 0, colour, false};
}

TEST(MultiCropFit, FindsPapersOnABackingThatIsBrightOrInShadow)
{
    std::vector<PaperOnBed> papers = ThreePapers();
    papers[0].dCentreX = 41; // 3 mm from the border
    std::vector<PaperOnBed> shadowsOfPapers = {Strip(0, 0, 210, 90, 27)};
    for (const PaperOnBed &p : papers)
        shadowsOfPapers.push_back({p.dCentreX, p.dCentreY, p.dWidth + 6, p.dHeight + 6, p.dAngle, 19, false});
    const struct {
        const char *szName;
        int nBacking;
        std::vector<PaperOnBed> under; // the papers
    } CASES[] = {
        {"uneven black with shadows beside the papers", 24, shadowsOfPapers},
        {"bright black", 45, {}},
        {"the brightest black, uneven", 60, {Strip(0, 0, 210, 90, 64)}},
        {"dark column at the border", 110, {Strip(0, 0, 0.25, 200, 40)}},
        {"shadow of the lid at two borders, and under a paper",
         110,
         {Strip(0, 0, 12, 200, 88), Strip(0, 0, 210, 9, 88)}},
        {"the same beside a black border",
         110,
         {Strip(0, 0, 12, 200, 88), Strip(0, 0, 210, 9, 88), Strip(0, 0, 0.8, 200, 6), Strip(0, 0, 210, 0.8, 6)}},
    };
    for (const auto &c : CASES)
        for (const int nDpi : {100, 200})
            for (const MultiCropOption &option : {MCD_STRAIGHTEN, MCD_DETECT_ONLY}) {
                SCOPED_TRACE(testing::Message() << c.szName << ", " << nDpi << " dpi, option " << option.nNumber);
                Bed bed = {.nDpi = nDpi, .nBacking = c.nBacking, .nNoise = 2, .papers = c.under};
                bed.papers.insert(bed.papers.end(), papers.begin(), papers.end());
                const DrawnPage scan = ScanOfBed(bed);
                const Documents documents = FindDocuments(RequestFor(scan, option)).documents;
                ASSERT_EQ(documents.Count(), 3);
                for (int i = 0; i < 3; ++i)
                    EXPECT_LT(FarthestCorner(documents[i].range, papers[i], nDpi), 2) << "paper " << i;
            }
}

// A4 in the corner of a glass as wide as Letter, where the backing shows only in a strip of 6 mm.
TEST(MultiCropFit, TellsAStripOfBackingFromThePaperThatFillsItsSide)
{
    const PaperOnBed paper = {.dCentreX = 105, .dCentreY = 148.5, .dWidth = 210, .dHeight = 297, .szPage = "title.png"};
    for (const int nBacking : {75, 95})
        for (const int nShadow : {0, 20}) {
            const Bed bed = {
                216, 297, 100, Format::GRAY, nBacking, 2, {Strip(210, 0, 6, 297, nBacking - nShadow), paper}};
            double dFarthest = 1000;
            for (const Document &document : FindDocuments(RequestFor(ScanOfBed(bed))).documents)
                dFarthest = FarthestCorner(document.range, paper, bed.nDpi);
            EXPECT_LT(dFarthest, 2) << "on " << nBacking << ", darker by " << nShadow;
        }
}

// Its dark strip is no backing beside a paper.
TEST(MultiCropFit, KeepsTheBindingOfABookThatFillsItsSide)
{
    const Bed bed = {120, 120, 100, Format::GRAY, 110, 2, BookPage(120)};
    double dFarthest = 1000;
    for (const Document &document : FindDocuments(RequestFor(ScanOfBed(bed))).documents)
        dFarthest = FarthestCorner(document.range, bed.papers[0], bed.nDpi);
    EXPECT_LT(dFarthest, 3);
}

// The shadow of the lid is darker beside the paper than where none lies, and the paper's left edge covers a little of a
// pixel.
TEST(MultiCropFit, LeavesNoUnevenShadowBesideAPaper)
{
    const PaperOnBed paper = {
        .dCentreX = 113.09, .dCentreY = 148.5, .dWidth = 210, .dHeight = 297, .szPage = "title.png"};
    const Bed bed = {225, 340, 75, Format::GRAY, 110, 2, {Strip(0, 0, 4, 297, 65), Strip(0, 297, 6, 43, 90), paper}};
    double dFarthest = 1000;
    for (const Document &document : FindDocuments(RequestFor(ScanOfBed(bed))).documents)
        dFarthest = FarthestCorner(document.range, paper, bed.nDpi);
    EXPECT_LT(dFarthest, 2);
}
} // namespace
