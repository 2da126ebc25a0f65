/*
 * Draws random scans of paper on a scanner, each kept together with the Bed that says where the
 * paper lies. RandomScans seeds one Dice and hands it down: scenes with a carrier sheet go to
 * InCarrierSheet, the others to OnBed, which has RandomBed make up the Bed before ScanOfBed draws
 * it. As the random choices here share that one generator, their order is part of the result: an
 * added or swapped draw changes what follows for the same seed.
 */
#include "quality/RandomBeds.h"

#include "carrier/DrawnSheets.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <random>

namespace
{
constexpr int SCAN_DPI = 150, IN_SHEET_DPI = 100; // carrier sheets take long to draw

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
// These pick from ALL by position, so moving or inserting an entry there changes them. FED leaves
// out only the card, SMALL runs from the book to the card, and BOOK_PAGES from the title to the
// book.
constexpr std::span FED(ALL, 9), SMALL(ALL + 6, 4), IN_CARRIER_SHEET(ALL + 2, 7), BOOK_PAGES(ALL + 2, 5);

class Dice
{
  public:
    explicit Dice(unsigned unSeed) : m_random(unSeed) {}

    // Both ends can come up, in 10001 steps. Callers that cast to int therefore end just below the
    // next whole number: {1, 3.99} gives 1, 2 or 3.
    double In(Range range) { return range.dLeast + (range.dMost - range.dLeast) * (m_random() % 10001) / 10000; }
    bool OneIn(int n) { return m_random() % unsigned(n) == 0; }
    PaperOnBed OneOf(std::span<const PaperOnBed> sheets) { return sheets[m_random() % sheets.size()]; }

  private:
    std::mt19937 m_random;
};

// Half of what the turned paper takes up.
PixelPoint Reach(const PaperOnBed &paper)
{
    // The box round the paper is the same for either direction of turning, hence the absolute
    // angle. 210 x 297 mm at 4 degrees gives about 115.1 and 155.5.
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
    // Needs the angle from above. The gaps left and right may be negative, which cuts off up to 2
    // mm of the box, while above and below at least 8 mm of backing stay.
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
    // A paper that finds no room is dropped and uses up a try. On an empty bed the first one fits
    // at once; one laid against the border before counts towards the four.
    for (int nTry = 0; nTry < 12 && bed.papers.size() < 4; ++nTry) {
        PaperOnBed paper = dice.OneOf(SMALL);
        paper.colour = colour;
        paper.dAngle = dice.OneIn(4) ? dice.In({-0.3, 0.3}) : dice.In({-12, 12});
        const PixelPoint reach = Reach(paper);
        paper.dCentreX = dice.In({reach.x + 3, bed.dWidth - reach.x - 3});
        paper.dCentreY = dice.In({reach.y + 3, bed.dHeight - reach.y - 3});
        if (std::ranges::all_of(bed.papers, [&](const PaperOnBed &other) {
                const PixelPoint room = Reach(other);
                // A gap along one axis is enough, measured between the upright boxes round the
                // turned papers.
                return std::abs(paper.dCentreX - other.dCentreX) > reach.x + room.x + 13 ||
                       std::abs(paper.dCentreY - other.dCentreY) > reach.y + room.y + 13;
            }))
            bed.papers.push_back(paper);
    }
}

// At the left border of the scan, and half of them at the top too.
void LayAgainstBorder(Bed &bed, PaperOnBed paper, Dice &dice)
{
    paper.dAngle = dice.In({-0.2, 0.2});
    // Up to 1 mm of the left edge lies outside the scan.
    paper.dCentreX = paper.dWidth / 2 - dice.In({0, 1});
    paper.dCentreY = paper.dHeight / 2 + (dice.OneIn(2) ? 0 : dice.In({0, 297 - paper.dHeight}));
    bed.papers = {paper};
}

std::vector<Streak> RandomStreaks(double dWidth, Dice &dice)
{
    std::vector<Streak> streaks(std::size_t(dice.In({1, 3.99})));
    // Braces evaluate their values from left to right, which keeps the draws in a fixed order; the
    // arguments of a function call would not.
    for (Streak &streak : streaks)
        streak = {dice.In({0, dWidth - 3}), int(dice.In({1, 8.99})), int(dice.In({60, 180})), dice.In({0.15, 0.9}),
                  dice.OneIn(2)};
    return streaks;
}

Bed RandomBed(const BedGroup &group, Dice &dice)
{
    Bed bed{.nDpi = SCAN_DPI, .nBacking = int(dice.In(group.backing)), .nNoise = int(dice.In({1, 5}))};
    // On a white backing the group's paper range is an offset: backing 240 and a draw of -30 give
    // paper of 210. The group's lower limit decides, not the level drawn.
    const int nPaper = int(dice.In(group.paper)) + (group.backing.dLeast > 200 ? bed.nBacking : 0);
    Colour colour = nPaper;
    if (dice.OneIn(5)) {
        bed.format = Format::RGB;
        colour.byBlue = std::uint8_t(nPaper - 20);
    }
    if (group.scene == Scene::LID_SHADOW) {
        bed.dLidShadow = dice.In({3, 14});
        bed.dLidShade = dice.In({0.1, 0.45});
    }
    // Has to come before LayPapers, as LayAgainstBorder replaces the list of papers, and LayPapers
    // then fits others round what is there.
    if (group.scene == Scene::LID_SHADOW || group.scene == Scene::BOOK) {
        const bool bBook = group.scene == Scene::BOOK;
        PaperOnBed paper = dice.OneOf(bBook ? BOOK_PAGES : SHEETS);
        paper.colour = colour;
        paper.dBinding = bBook ? dice.In({5, 25}) : 0;
        LayAgainstBorder(bed, paper, dice);
    }
    if (group.IsFlatbed())
        LayPapers(bed, colour, dice);
    else {
        PaperOnBed sheet = dice.OneOf(FED);
        sheet.colour = colour;
        LaySheet(bed, sheet, dice);
    }
    bed.dShadow = bed.nBacking > 60 ? dice.In({0.5, 2.5}) : 0;
    if (group.scene == Scene::LID_SHADOW || group.scene == Scene::BOOK)
        bed.dShadow /= 2; // else it is most of the backing that is kept
    bed.dFallOff = dice.In({0, 0.06});
    if (dice.OneIn(10))
        bed.streaks = {{std::floor(dice.In({0, bed.dWidth - 1}))}};
    // The paper moves by the room and the bed grows by twice that, so both sides gain alike.
    // Streaks come after the widening so that they can fall anywhere on the wider glass, and they
    // replace a single one from above.
    if (group.bDirty) { // on a glass that is wider than the sheet
        const double dRoom = dice.In({2, 40});
        bed.papers[0].dCentreX += dRoom;
        bed.dWidth += 2 * dRoom;
        bed.streaks = RandomStreaks(bed.dWidth, dice);
    }
    return bed;
}

// In the corners of the paper.
void AddMarks(RandomScan &side)
{
    // Millimetres to whole pixels, rounded down: 2 mm are 11 pixels at 150 dpi and 7 at 100.
    const int nSize = int(MARK_SIZE * side.bed.nDpi / 25.4);
    const PaperOnBed &paper = side.bed.papers[0];
    for (const double dRight : {MARK_INSET, paper.dWidth - MARK_INSET})
        for (const double dDown : {MARK_INSET, paper.dHeight - MARK_INSET}) {
            // Only the middle of a mark follows the turned paper; the square itself stays upright.
            const PixelPoint middle = PlaceOnScan(side.bed, paper, dRight, dDown);
            side.scan.Fill(int(middle.x) - nSize / 2, int(middle.y) - nSize / 2, nSize, nSize, {230, 0, 230});
        }
}

std::vector<RandomScan> OnBed(const BedGroup &group, Dice &dice)
{
    Bed bed = RandomBed(group, dice);
    if (group.scene != Scene::REAR && group.scene != Scene::LATER)
        return {{bed, ScanOfBed(bed)}};
    bed.format = Format::RGB;
    PaperOnBed &sheet = bed.papers[0];
    sheet.dFolded = sheet.dTorn = 0; // the rear would show them on the other side
    sheet.bPunched = false;
    if (group.scene == Scene::LATER) {
        // With the sheet straight, half its height below the centre is exactly its lower edge: a
        // centre at 158.5 and a height of 297 end the scan at 307.
        sheet.dAngle = 0;
        bed.dHeight = sheet.dCentreY + sheet.dHeight / 2;
        return std::vector<RandomScan>(2, {bed, ScanOfBed(bed)});
    }
    // The front is stored before the lines below change the same bed through the reference.
    std::vector<RandomScan> sides = {{bed, ScanOfBed(bed)}};
    // Seen from behind, left and right change places: on a bed 230 wide a centre at 110 goes to
    // 120, and a skew of 2 degrees becomes -2.
    sheet.dCentreX = bed.dWidth - sheet.dCentreX;
    sheet.dAngle = -sheet.dAngle;
    bed.streaks = RandomStreaks(bed.dWidth, dice);
    sides.push_back({bed, ScanOfBed(bed)});
    return sides;
}

// A folded page has its fold at the right edge of the carrier sheet, seen from the front.
std::vector<RandomScan> InCarrierSheet(const BedGroup &group, Dice &dice)
{
    constexpr double SHEET_WIDTH = 216.6, INCH = 25.4, PIXEL = INCH / IN_SHEET_DPI;
    const bool bFolded = group.scene == Scene::FOLDED;
    PaperOnBed paper = dice.OneOf(bFolded ? BOOK_PAGES : IN_CARRIER_SHEET);
    paper.colour = int(dice.In(group.paper));
    const double dRoom = SHEET_WIDTH - paper.dWidth;
    // A folded page ends at most 3 mm from the right edge. Others keep 2 mm on both sides: 210 mm
    // wide paper has 6.6 mm of room and starts between 2 and 4.6.
    const double dLeft = bFolded ? dRoom - dice.In({0, 3}) : dice.In({2, dRoom - 2});
    const CarrierSheet sheet = {.dDocumentLeft = dLeft / INCH, .dDocumentTop = dice.In({0, 2}) / INCH};
    SheetFeed feed = {.dAngle = dice.In({-1.5, 1.5}), .backing = int(dice.In(group.backing))};
    std::vector<RandomScan> sides;
    for (int nSide = 0; nSide < (bFolded ? 2 : 1); ++nSide) {
        feed.bRear = nSide > 0;
        // Flat sets the angle and centre itself, so what the first round leaves in paper does no
        // harm to the second.
        auto [scan, left, right, document] =
            ScanInSheet(Flat(paper, IN_SHEET_DPI, bFolded ? Format::RGB : Format::GRAY), sheet, feed);
        Bed bed = {scan.Width() * PIXEL, scan.Height() * PIXEL, IN_SHEET_DPI};
        paper.dAngle = feed.bRear ? -feed.dAngle : feed.dAngle;
        // The centre is found backwards: with the paper laid at 0, the distance from its corner to
        // where the document came out is the shift it needs. A corner at x = -290 and a document
        // at 45 give 335 pixels, or 85.09 mm.
        paper.dCentreX = paper.dCentreY = 0;
        const PixelPoint corner = PlaceOnScan(bed, paper, 0, 0);
        paper.dCentreX = (document.x - corner.x) * PIXEL;
        paper.dCentreY = (document.y - corner.y) * PIXEL;
        bed.papers = {paper};
        // Drawn straight into the scan, so the bed returned with it does not list them.
        if (group.bDirty)
            for (const Streak &streak : RandomStreaks(bed.dWidth, dice))
                AddStreak(scan, streak);
        sides.push_back({bed, std::move(scan)});
    }
    return sides;
}
} // namespace

const std::span<const PaperOnBed> SHEETS = ALL;

DrawnPage Flat(PaperOnBed paper, int nDpi, Format format)
{
    // Centre and angle are overwritten, so a paper that already lies on some bed can be passed;
    // its quarter turns are kept.
    paper.dCentreX = paper.dWidth / 2;
    paper.dCentreY = paper.dHeight / 2;
    paper.dAngle = 0;
    return ScanOfBed({paper.dWidth, paper.dHeight, nDpi, format, 255, 0, {paper}});
}

std::vector<RandomScan> RandomScans(const BedGroup &group, unsigned unSeed)
{
    Dice dice(unSeed);
    const bool bInSheet = group.scene == Scene::CARRIER_SHEET || group.scene == Scene::FOLDED;
    std::vector<RandomScan> sides = bInSheet ? InCarrierSheet(group, dice) : OnBed(group, dice);
    // The marks need colour, and each path that returns two sides draws them in RGB.
    if (sides.size() > 1)
        std::ranges::for_each(sides, AddMarks);
    return sides;
}
