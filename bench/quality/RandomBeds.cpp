#include "quality/RandomBeds.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <random>

namespace
{
const PaperOnBed ALL[] = {
    {.dWidth = 215.9, .dHeight = 279.4, .szPage = "letter.png"},
    {.dWidth = 215.9, .dHeight = 279.4, .szPage = "letter.png", .nQuarterTurns = 2},
    {.dWidth = 210, .dHeight = 297, .szPage = "title.png"},
    {.dWidth = 210, .dHeight = 297, .szPage = "flyer.png"},
    {.dWidth = 148, .dHeight = 210, .szPage = "form.png", .nQuarterTurns = 1},
    {.dWidth = 210, .dHeight = 148, .szPage = "form.png"},
    {.dWidth = 148, .dHeight = 210, .szPage = "book.png"},
    {.dWidth = 80, .dHeight = 130, .szPage = "receipt.png"},
    {.dWidth = 150, .dHeight = 100, .szPage = "photo.jpg"},
    {.dWidth = 85.6, .dHeight = 54, .szPage = "card.jpg", .dRounded = 3.2},
};
constexpr std::span FED(ALL, 9), SMALL(ALL + 6, 4);

class Dice
{
  public:
    explicit Dice(unsigned unSeed) : m_random(unSeed) {}

    double In(Range range) { return range.dLeast + (range.dMost - range.dLeast) * (m_random() % 10001) / 10000; }
    bool OneIn(int n) { return m_random() % unsigned(n) == 0; }
    PaperOnBed OneOf(std::span<const PaperOnBed> sheets) { return sheets[m_random() % sheets.size()]; }

  private:
    std::mt19937 m_random;
};

// Half of what the turned paper takes up.
PixelPoint Reach(const PaperOnBed &paper)
{
    const double dTurn = std::abs(paper.dAngle) * std::numbers::pi / 180, dSin = std::sin(dTurn),
                 dCos = std::cos(dTurn);
    return {(paper.dWidth * dCos + paper.dHeight * dSin) / 2, (paper.dWidth * dSin + paper.dHeight * dCos) / 2};
}

// The scan may be a little too narrow for it.
void LaySheet(Bed &bed, PaperOnBed sheet, Dice &dice)
{
    sheet.dAngle = dice.OneIn(4) ? dice.In({-0.3, 0.3}) : dice.In({-4, 4});
    sheet.bPunched = sheet.dHeight > 140 && dice.OneIn(6);
    sheet.dFolded = dice.OneIn(10) ? dice.In({5, 15}) : 0;
    sheet.dTorn = dice.OneIn(10) ? dice.In({4, 12}) : 0;
    const PixelPoint reach = Reach(sheet);
    sheet.dCentreX = reach.x + dice.In({-2, 12});
    sheet.dCentreY = reach.y + dice.In({8, 14});
    bed.dWidth = sheet.dCentreX + reach.x + dice.In({-2, 12});
    bed.dHeight = sheet.dCentreY + reach.y + dice.In({8, 14});
    bed.papers = {sheet};
}

// Up to four papers, 13 mm apart and 3 mm from the border.
void LayPapers(Bed &bed, Colour colour, Dice &dice)
{
    bed.dWidth = 216;
    bed.dHeight = 297;
    for (int nTry = 0; nTry < 12 && bed.papers.size() < 4; ++nTry) {
        PaperOnBed paper = dice.OneOf(SMALL);
        paper.colour = colour;
        paper.dAngle = dice.OneIn(4) ? dice.In({-0.3, 0.3}) : dice.In({-12, 12});
        const PixelPoint reach = Reach(paper);
        paper.dCentreX = dice.In({reach.x + 3, bed.dWidth - reach.x - 3});
        paper.dCentreY = dice.In({reach.y + 3, bed.dHeight - reach.y - 3});
        if (std::ranges::all_of(bed.papers, [&](const PaperOnBed &other) {
                const PixelPoint room = Reach(other);
                return std::abs(paper.dCentreX - other.dCentreX) > reach.x + room.x + 13 ||
                       std::abs(paper.dCentreY - other.dCentreY) > reach.y + room.y + 13;
            }))
            bed.papers.push_back(paper);
    }
}

} // namespace

const std::span<const PaperOnBed> SHEETS = ALL;

Bed RandomBed(const BedGroup &group, unsigned unSeed)
{
    Dice dice(unSeed);
    Bed bed{.nDpi = 150, .nBacking = int(dice.In(group.backing)), .nNoise = int(dice.In({1, 5}))};
    const int nPaper = int(dice.In(group.paper)) + (group.backing.dLeast > 200 ? bed.nBacking : 0);
    Colour colour = nPaper;
    if (dice.OneIn(5)) {
        bed.format = Format::RGB;
        colour.byBlue = std::uint8_t(nPaper - 20);
    }
    if (group.bFlatbed)
        LayPapers(bed, colour, dice);
    else {
        PaperOnBed sheet = dice.OneOf(FED);
        sheet.colour = colour;
        LaySheet(bed, sheet, dice);
    }
    bed.dShadow = bed.nBacking > 60 ? dice.In({0.5, 2.5}) : 0;
    bed.dFallOff = dice.In({0, 0.06});
    if (dice.OneIn(10))
        bed.streaks = {int(dice.In({0, bed.dWidth - 1}))};
    return bed;
}
