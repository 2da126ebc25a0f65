// Templates of 44, 36 and 30 cells, in lengths four pixels apart, slide along the middle rows of the lines. A place
// scores for every margin column and cell border that falls on a gap and every cell centre that falls on ink, and
// loses for the others. The best place counts that does not lie within longer lines, and whose first cell reads as a
// letter that such a zone begins with. A smudge can hide that letter; the best place of all is then taken where a check
// digit can confirm it later. Pitches from 16 to 23 pixels are known, the standard's being 20.
#include "mrz/lines/MRDTemplates.h"

#include "mrz/fields/MRDForms.h"
#include "platform/Vectors.h"

namespace mrz
{
namespace
{
constexpr int LENGTH_STEP = 4;
constexpr int PITCH_TOLERANCE = 2;
constexpr int LEAST_HALF_PITCH = 8, HALF_PITCHES = 4; // of all templates

struct Family {
    int nCells, nFirstLength, nTemplates;
};

constexpr Family TEMPLATES_44 = {44, 714, 88}, TEMPLATES_36 = {36, 586, 72}, TEMPLATES_30 = {30, 490, 60};

struct Placement {
    MRDLineTemplate line;
    int x = 0, nTotal = 0;
    char chFirst = 0; // as in a layout

    double Fit(int nLines) const
    {
        return (nTotal == 0 ? 0 : nTotal / (double(nLines) * (line.GapPoints() + line.nCells))) - (chFirst == 0);
    }
};

struct TemplateSearch {
    const ConstPage &labels;
    const Strips &strips;
    const Bands &bands;
    const Classifier &classifier;
    int nPitch;
    Buffer<std::int16_t> gaps; // for each column: the lines that have a gap there, less those that have not
    Buffer<std::int16_t> gapScores, centerScores; // for each place of the template in hand
    Buffer<char> letters; // what has been read at a column with a half pitch, else 0: many templates ask the same
};

void CountGaps(const TemplateSearch &search)
{
    for (const Band &band : std::span(search.bands.lines, search.bands.nCount))
        for (int x = 0; x < search.labels.nWidth; ++x)
            search.gaps[x] += search.labels.Row(band.Middle())[x] == GAP ? 1 : -1;
}

VECTOR_FORMS void AddPoint(std::int16_t *pScores, const std::int16_t *pGaps, std::int16_t nSign, int nPlaces)
{
#pragma omp simd
    for (int x = 0; x < nPlaces; ++x)
        pScores[x] += nSign * pGaps[x];
}

void ScorePlaces(const TemplateSearch &search, const MRDLineTemplate &line, int nPlaces)
{
    const auto add = [&](const Buffer<std::int16_t> &scores, int nOffset, std::int16_t nSign) {
        AddPoint(scores.get(), &search.gaps[nOffset], nSign, nPlaces);
    };
    std::fill_n(search.gapScores.get(), nPlaces, 0);
    std::fill_n(search.centerScores.get(), nPlaces, 0);
    for (int i = 0; i < TEMPLATE_MARGIN; ++i) {
        add(search.gapScores, i, +1);
        add(search.gapScores, line.nLength + i, +1);
    }
    for (int i = 0; i <= line.nCells; ++i)
        add(search.gapScores, line.Border(i), +1);
    for (int i = 0; i < line.nCells; ++i)
        add(search.centerScores, line.Center(i), -1);
}

// All lines have ink in the middle of the cell that begins at column x, and it ends between them, unlike a rim.
bool HaveCharacters(const TemplateSearch &search, int x, int nPitch)
{
    const Band *const pLines = search.bands.lines;
    if (x < 0 || x + nPitch > search.labels.nWidth)
        return false;
    const std::span middle(&search.gaps[x + nPitch / 4], nPitch / 2);
    if (std::ranges::find(middle, -search.bands.nCount) == middle.end())
        return false;
    int y = pLines[0].nBottom + 1;
    while (y < pLines[1].nTop && HasInk(search.strips.bw, y, x, x + nPitch - 1))
        ++y;
    return y < pLines[1].nTop;
}

char LetterAt(const TemplateSearch &search, int xCenter, int nHalfPitch)
{
    const Band &band = search.bands.lines[0];
    if (search.labels.Row(band.Middle())[xCenter] == GAP)
        return UNREAD;
    char &chLetter = search.letters[std::size_t(xCenter) * HALF_PITCHES + nHalfPitch - LEAST_HALF_PITCH];
    if (chLetter == 0)
        chLetter = search.classifier.Letter(search.strips.gray,
                                            {xCenter - nHalfPitch, band.nTop, xCenter + nHalfPitch, band.nBottom});
    return chLetter;
}

Placement SearchFamily(const TemplateSearch &search, const Family &family)
{
    Placement best, bestOfAll;
    for (int nTemplate = 0; nTemplate < family.nTemplates; ++nTemplate) {
        const MRDLineTemplate line = {family.nCells, family.nFirstLength + LENGTH_STEP * nTemplate};
        const int nPitch = int(line.Pitch()), nPlaces = search.labels.nWidth - line.Width();
        if (std::abs(nPitch - search.nPitch) > PITCH_TOLERANCE || nPlaces <= 0)
            continue;
        ScorePlaces(search, line, nPlaces);
        for (int x = 0; x < nPlaces; ++x) {
            const int nGaps = search.gapScores[x], nCenters = search.centerScores[x];
            if (nGaps + nCenters <= best.nTotal || nGaps < line.GapPoints() || nCenters < line.nCells ||
                HaveCharacters(search, x + line.Border(0) - nPitch, nPitch) ||
                HaveCharacters(search, x + line.Border(line.nCells), nPitch))
                continue;
            const char chFirst = LetterAt(search, x + line.Center(0), nPitch >> 1);
            if (FormOf(chFirst, search.bands.nCount, family.nCells))
                best = {line, x, nGaps + nCenters, chFirst};
            else if (nGaps + nCenters > bestOfAll.nTotal)
                bestOfAll = {line, x, nGaps + nCenters};
        }
    }
    return best.nTotal == 0 && FormWithComposite(search.bands.nCount, family.nCells) ? bestOfAll : best;
}

// A border that just misses a gap moves onto it.
int OntoGap(const std::uint8_t *pLabels, int x)
{
    return pLabels[x] == GAP ? x : x + (pLabels[x + 1] == GAP) - (pLabels[x - 1] == GAP);
}

ZoneLayout CellsOf(const Placement &placed, const ConstPage &labels, const Bands &bands)
{
    ZoneLayout layout = {bands.nCount, placed.line.nCells, {}, placed.Fit(bands.nCount), placed.chFirst};
    for (int nLine = 0; nLine < layout.nLines; ++nLine) {
        const Band &band = bands.lines[nLine];
        const auto border = [&](int i) { return OntoGap(labels.Row(band.nTop), placed.x + placed.line.Border(i)); };
        for (int i = 0; i < layout.nLength; ++i)
            layout.boxes[nLine][i] = {border(i), band.nTop, border(i + 1), band.nBottom};
    }
    return layout;
}
} // namespace

int MRDEstimatePitch(const ConstPage &labels, const std::array<int, MOST_LINES> &rows)
{
    constexpr int MOST_CENTERS = 1000, BINS = 50;
    double adCenters[MOST_CENTERS];
    int nCenters = 0, nRun = 0;
    bool bInGap = false;
    for (const int y : rows) // a run goes on in the next row
        for (int x = 0; x < labels.nWidth; ++x, ++nRun) {
            if ((labels.Row(y)[x] == GAP) == bInGap)
                continue;
            if (nRun > 0 && nCenters < MOST_CENTERS)
                adCenters[nCenters++] = x - nRun / 2.0;
            bInGap = !bInGap;
            nRun = 0;
        }
    int anBins[BINS] = {};
    for (int i = 2; i < nCenters; ++i)
        if (const double dDistance = adCenters[i] - adCenters[i - 2] + 1; dDistance >= 0)
            ++anBins[std::min(int(dDistance), BINS - 1)];
    return DensestBin(anBins);
}

int MRDTemplateMatch(const ConstPage &labels, const Strips &strips, const Bands &bands, const Classifier &classifier,
                     ZoneLayout &layout)
{
    // For a third line that is not there, this reads row 0.
    const int nPitch =
        MRDEstimatePitch(labels, {bands.lines[0].Middle(), bands.lines[1].Middle(), bands.lines[2].Middle()});
    const auto makeRow = [&] { return MakeBuffer<std::int16_t>(labels.nWidth, ZERO_FILLED); };
    const TemplateSearch search{labels,     strips,    bands,
                                classifier, nPitch,    makeRow(),
                                makeRow(),  makeRow(), MakeRows<char>(labels.nWidth, HALF_PITCHES, ZERO_FILLED)};
    if (!search.gaps || !search.gapScores || !search.centerScores || !search.letters)
        return ERR_LOWMEMORY;
    CountGaps(search);

    Placement best = SearchFamily(search, bands.nCount == 3 ? TEMPLATES_30 : TEMPLATES_44);
    if (bands.nCount == 2)
        if (const Placement shorter = SearchFamily(search, TEMPLATES_36); shorter.Fit(2) >= best.Fit(2))
            best = shorter;
    if (best.nTotal == 0)
        return ERR_NOTSUPPORT;
    layout = CellsOf(best, labels, bands);
    return 0;
}
} // namespace mrz
