// A cell shrinks to the ink that it holds, unless that is a filler or a mere rest of a character. The strips are
// straightened along the boxes, and each box then takes the rows of its own ink where that looks like a whole
// character, else those of its line. The networks are trained on boxes made here, so a change asks for new networks.
#include "mrz/lines/MRDRefine.h"

#include "mrz/lines/MRDBands.h"

#include <algorithm>

namespace mrz
{
namespace
{
constexpr int SMALLEST_INK = 6;

void ShrinkToInk(const ConstPage &bw, MRDCharBox &box)
{
    MRDCharBox ink = {box.nRight, box.nBottom, box.nLeft, box.nTop};
    for (int y = box.nTop; y <= box.nBottom; ++y)
        for (int x = box.nLeft; x <= box.nRight; ++x)
            if (bw.Row(y)[x] != 0)
                ink = {std::min(ink.nLeft, x), std::min(ink.nTop, y), std::max(ink.nRight, x), y};
    const bool bFiller = ink.Width() * 1.1 >= ink.Height() && ink.Height() < 0.8 * box.Height();
    if (!bFiller && ink.Width() >= SMALLEST_INK && ink.Height() >= SMALLEST_INK)
        box = ink;
}

double MeanRow(std::span<const MRDCharBox> line)
{
    double dSum = 0;
    for (const MRDCharBox &box : line)
        dSum += box.CenterY();
    return dSum / double(line.size());
}

// The first row with ink in the box's columns on the way from yOuter to yMiddle, else yOuter.
int OutermostInk(const ConstPage &smeared, const MRDCharBox &box, int yOuter, int yMiddle)
{
    const int nStep = yOuter < yMiddle ? 1 : -1;
    for (int y = yOuter; y != yMiddle + nStep; y += nStep)
        if (HasInk(smeared, y, box.nLeft, box.nRight))
            return y;
    return yOuter;
}

// Gives the mean height of the ink.
int SettleRows(const ConstPage &smeared, const Band &band, int yMiddle, std::span<MRDCharBox> line)
{
    int nSum = 0;
    for (MRDCharBox &box : line) {
        box.nTop = OutermostInk(smeared, box, band.nTop, yMiddle);
        box.nBottom = OutermostInk(smeared, box, band.nBottom, yMiddle);
        nSum += box.Height();
    }
    const int nMeanHeight = nSum / int(line.size());
    const int yUpperQuarter = (3 * band.nTop + band.nBottom) / 4, yLowerQuarter = (band.nTop + 3 * band.nBottom) / 4;
    for (MRDCharBox &box : line) {
        const bool bWhole = box.Width() <= box.Height() && box.Height() <= nMeanHeight * 1.4 &&
                            box.nTop <= yUpperQuarter && box.nBottom >= yLowerQuarter;
        if (!bWhole) {
            box.nTop = band.nTop;
            box.nBottom = band.nBottom;
        }
    }
    return nMeanHeight;
}

// The characters of two lines stand in the same columns, so a box that is too wide takes the centre of the one that
// stands above or below it.
void CenterWideBoxes(ZoneLayout &layout, const int *pnMeanHeights, int nStripWidth)
{
    bool abWide[2][LONGEST_LINE];
    for (int nLine = 0; nLine < 2; ++nLine)
        for (int i = 0; i < layout.nLength; ++i)
            abWide[nLine][i] = layout.boxes[nLine][i].Width() > pnMeanHeights[nLine];
    for (int nLine = 0; nLine < 2; ++nLine)
        for (int i = 0; i < layout.nLength; ++i)
            for (int k = 0; abWide[nLine][i] && k < layout.nLength; ++k) {
                MRDCharBox &box = layout.boxes[nLine][i];
                const MRDCharBox &other = layout.boxes[1 - nLine][k];
                if (abWide[1 - nLine][k] || !(other.HoldsColumn(box.CenterX()) || box.HoldsColumn(other.CenterX())))
                    continue;
                const int nHalf = box.Width() >> 1;
                box.nLeft = std::max(int(other.CenterX() - nHalf), 0);
                box.nRight = std::min(int(other.CenterX() + nHalf), nStripWidth - 1);
                break;
            }
}
} // namespace

void RefineBoxes(Strips &strips, StripWork &work, CharSize size, ZoneLayout &layout)
{
    double adRows[MOST_LINES] = {};
    for (int i = 0; i < layout.nLines; ++i) {
        for (MRDCharBox &box : layout.Line(i))
            ShrinkToInk(strips.bw, box);
        adRows[i] = MeanRow(layout.Line(i));
        CurveThroughBoxes(layout.Line(i), work.Curve(i));
    }
    Straighten(strips, work, {adRows, std::size_t(layout.nLines)});

    const Page smeared = work.spare.bw;
    const Profile profile = SmearedProfile(strips.bw, smeared, size.nWidth);
    int anMeanHeights[MOST_LINES] = {};
    for (int i = 0; i < layout.nLines; ++i) {
        const int yMiddle = int(adRows[i]);
        anMeanHeights[i] = SettleRows(smeared, BandAround(profile, yMiddle, size.nHeight), yMiddle, layout.Line(i));
    }
    if (layout.nLines == 2)
        CenterWideBoxes(layout, anMeanHeights, strips.Width());
}
} // namespace mrz
