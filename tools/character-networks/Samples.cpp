// Whole zones are scanned and go through the reader's own threshold, straightening and box refinement, so that the
// samples have the boxes and the resampling that it will meet. Only the cells come from the printer, since the reader
// needs the networks to find them.
#include "Samples.h"

#include "base/Threads.h"
#include "mrz/lines/MRDRefine.h"
#include "mrz/lines/MRDSegments.h"
#include "mrz/page/MRDInk.h"
#include "Scanner.h"

#include <cmath>

using namespace mrz;

namespace
{
constexpr int LINE_LENGTH = 30, MARGIN = 40;

using Found = std::vector<std::pair<char, Grid>>;

// Letters, digits or both, and often fillers up to the end: they make a line lower, and so cut into its characters.
std::string AnyLine(Dice &dice)
{
    const std::string_view alphabet = ALPHABETS[dice.Chance(0.1)   ? MRD_MODE_DIGIT
                                                : dice.Chance(0.3) ? MRD_MODE_ALPHA
                                                                   : MRD_MODE_ALNUM];
    std::string line(LINE_LENGTH, FILLER);
    for (int i = dice.Chance(0.5) ? LINE_LENGTH : 6 + dice.Below(LINE_LENGTH - 6); i-- > 0;)
        if (!dice.Chance(0.08))
            line[i] = alphabet[1 + dice.Below(alphabet.size() - 1)];
    return line;
}

Printed AnyZone(Dice &dice)
{
    const bool bCard = dice.Chance(0.35);
    Printed zone = {.lines = {AnyLine(dice), AnyLine(dice)},
                    .dLeft = dice.Around(MARGIN, 1),
                    .dPitch = dice.Around(20, 1.2),
                    .dHeight = dice.Around(1, 0.08),
                    .dFirstBaseline = dice.Between(70, 90),
                    .dLineDistance = bCard ? dice.Between(30, 35) : dice.Between(32, 50)};
    if (bCard)
        zone.lines.push_back(AnyLine(dice));
    return zone;
}

void FindInk(const Strips &strips, const Page &scratch)
{
    if (MRDBWPreprocess(strips.gray, strips.bw) != 0)
        throw std::bad_alloc();
    OpenInk(strips.bw, scratch);
    for (std::uint8_t &byPixel : std::span(strips.bw.pPixels, strips.bw.Extent()))
        byPixel = byPixel == MAP_INK ? INK : 0;
}

ZoneLayout CellsOf(const Printed &zone, const Bands &bands, Dice &dice)
{
    ZoneLayout layout = {bands.nCount, LINE_LENGTH, {}};
    const double dAside = dice.Around(0, 1.5), dDrift = dice.Around(0, 0.06);
    const auto border = [&](int i) {
        return int(std::lround(zone.dLeft + i * zone.dPitch + dAside + (i - LINE_LENGTH / 2) * dDrift));
    };
    for (int nLine = 0; nLine < layout.nLines; ++nLine)
        for (int i = 0; i < LINE_LENGTH; ++i)
            layout.boxes[nLine][i] = {border(i), bands.lines[nLine].nTop, border(i + 1), bands.lines[nLine].nBottom};
    return layout;
}

bool AreOnTheirLines(const Bands &bands, const Printed &zone)
{
    for (int i = 0; i < bands.nCount; ++i)
        if (std::abs(zone.dFirstBaseline + i * zone.dLineDistance - 10 - bands.lines[i].Center()) > 6)
            return false;
    return bands.nCount > 0;
}

// The first letter of a zone is read in its cell, and with the rows of its band.
MRDCharBox VariedBox(MRDCharBox box, const MRDCharBox &cell, Dice &dice)
{
    if (dice.Chance(0.1))
        box = cell;
    else if (dice.Chance(0.1))
        box = {box.nLeft, cell.nTop, box.nRight, cell.nBottom};
    for (int *pnSide : {&box.nLeft, &box.nTop, &box.nRight, &box.nBottom})
        if (dice.Chance(0.15))
            *pnSide += dice.Chance(0.5) ? 1 : -1;
    return box;
}

// Between two characters, on bare paper, or round the upper or lower half of one.
MRDCharBox BoxWithoutCharacter(MRDCharBox box, Dice &dice)
{
    const int nKind = dice.Below(4), nHalfWidth = box.Width() / 2, nHalfHeight = box.Height() / 2;
    if (nKind == 0)
        return {box.nLeft, 10, box.nRight, 10 + 2 * nHalfHeight};
    if (nKind == 1) {
        const int nShift = dice.Chance(0.5) ? nHalfHeight + 2 : -nHalfHeight - 2;
        return {box.nLeft, box.nTop + nShift, box.nRight, box.nBottom + nShift};
    }
    const int nNarrower = dice.Below(4);
    return {box.nLeft + nHalfWidth + nNarrower, box.nTop, box.nRight + nHalfWidth - nNarrower, box.nBottom};
}

// Nothing for a zone whose lines the reader does not find.
Found SamplesOfZone(const std::vector<Typeface> &typefaces, Dice dice)
{
    const Printed zone = AnyZone(dice);
    const int nWidth = int(LINE_LENGTH * zone.dPitch) + 2 * MARGIN;
    Strips strips = MakeStrips(nWidth);
    StripWork work(nWidth);
    if (!strips || !work)
        throw std::bad_alloc();
    ScanZone(zone, typefaces[dice.Below(typefaces.size())], dice, strips.gray);
    FindInk(strips, work.spare.bw);

    const CharSize size = {14 + dice.Below(3), int(21 * zone.dHeight) + dice.Below(3) - 1};
    BandChoices choices;
    FindBands(SmearedProfile(strips.bw, work.spare.bw, size.nWidth), nWidth, size.nHeight, int(zone.lines.size()),
              choices);
    const Bands &bands = choices.Best();
    if (!AreOnTheirLines(bands, zone))
        return {};
    if (bands.nCount == 2) {
        List<Segment> segments[2];
        if (!FindSegments(strips.bw, bands, segments))
            throw std::bad_alloc();
        StraightenAlongSegments(segments, bands, strips, work);
    }
    const ZoneLayout cells = CellsOf(zone, bands, dice);
    ZoneLayout layout = cells;
    RefineBoxes(strips, work, size, layout);

    Found found;
    for (int nLine = 0; nLine < layout.nLines; ++nLine)
        for (int i = 0; i < LINE_LENGTH; ++i) {
            const MRDCharBox &box = layout.boxes[nLine][i], &cell = cells.boxes[nLine][i];
            const char chChar = zone.lines[nLine][i];
            if (chChar != FILLER || dice.Chance(0.3))
                found.emplace_back(chChar, MRDCharToInput(strips.gray, VariedBox(box, cell, dice)));
            if (dice.Chance(0.05))
                found.emplace_back(UNREAD, MRDCharToInput(strips.gray, BoxWithoutCharacter(cell, dice)));
        }
    return found;
}
} // namespace

Samples DrawSamples(const std::vector<Typeface> &typefaces, std::uint32_t unFirstSeed, int nZones)
{
    std::vector<Found> zones(nZones);
    ForRows(nZones, [&](int i) { zones[i] = SamplesOfZone(typefaces, Dice(unFirstSeed + i)); });
    Samples samples;
    for (Found &zone : zones)
        for (const auto &[chChar, grid] : std::exchange(zone, {}))
            samples[chChar].push_back(grid);
    return samples;
}
