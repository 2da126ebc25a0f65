/*
 * Splits two text bands into runs of inked columns, which then serve to part characters that touch
 * and to straighten the lines. FindSegments must run first, as the other two functions work on the
 * lists it fills, with an estimate for each run of the row its line follows there.
 * CutMergedCharacters changes the kinds of the segments and writes into the labels, while
 * StraightenAlongSegments uses only positions and ink rows and replaces the strips.
 */
#include "mrz/lines/MRDSegments.h"

namespace mrz
{
namespace
{
// The band's centre, moved by what the ink leaves free at the top and at the bottom. A small mark says nothing about
// the line, and neither does an end of the ink that lies beyond the middle quarter of the band.
double InkRow(const ConstPage &bw, const MRDCharBox &box)
{
    // Both searches end only at ink, so the box must hold some. FindSegmentsOf passes runs in
    // which each column has ink.
    int yFirst = box.nTop, yLast = box.nBottom;
    while (!HasInk(bw, yFirst, box.nLeft, box.nRight))
        ++yFirst;
    while (!HasInk(bw, yLast, box.nLeft, box.nRight))
        --yLast;
    const double dCenter = box.CenterY();
    if (yLast - yFirst + 1 < box.Height() * 0.5)
        return dCenter;
    // With rows 10 to 30 and centre 20, the top counts if the ink begins by row 17.5. Ink from 14
    // to 30 then shifts by -4 and gives 24; free rows at the bottom move the result up.
    const int nTopShift = yFirst <= box.nTop * 0.25 + dCenter * 0.75 ? box.nTop - yFirst : 0;
    const int nBottomShift = yLast >= box.nBottom * 0.25 + dCenter * 0.75 ? box.nBottom - yLast : 0;
    return dCenter - (nTopShift + nBottomShift);
}

void CutAtGapsOfOtherLine(const Segment &wide, const List<Segment> &others, const Page &labels)
{
    for (int k = wide.nPartnerFirst; k < wide.nPartnerLast; ++k) {
        // Cuts fall only between two neighbours that are both still NARROW; one that is already
        // PAIRED gives no cut on either side.
        if (others[k].kind != Segment::NARROW || others[k + 1].kind != Segment::NARROW)
            continue;
        const int x = int((others[k].CenterX() + others[k + 1].CenterX()) / 2);
        for (int y = wide.nTop; y <= wide.nBottom; ++y)
            labels.Row(y)[x] = GAP;
    }
}

bool FindSegmentsOf(const Band &band, const ConstPage &bw, List<Segment> &segments)
{
    for (int x = 0, xFirst = 0; x < bw.nWidth; ++x) {
        if (HasInkInColumn(bw, x, band))
            continue;
        // Ink in columns 3 to 7 is added at x = 8. In a gap of several columns x equals xFirst,
        // and nothing is added.
        if (x > xFirst) {
            const MRDCharBox box = {xFirst, band.nTop, x - 1, band.nBottom};
            if (!segments.Add({{box}, box.Width() < box.Height() ? Segment::NARROW : Segment::WIDE, InkRow(bw, box)}))
                return false;
        }
        xFirst = x + 1;
    }
    return true;
}

void CurveThroughSegments(const List<Segment> &segments, const Band &band, std::span<double> curve)
{
    std::ranges::fill(curve, 0);
    for (int i = 1; i < segments.Count(); ++i) {
        const Segment &a = segments[i - 1], &b = segments[i];
        const double dSlope = (b.dInkRow - a.dInkRow) / (b.CenterX() - a.CenterX());
        DrawSlope(curve, int(a.CenterX()), int(b.CenterX()), a.CenterX(), a.dInkRow, dSlope);
    }
    if (segments.Count() >= 2) { // both ends lead back to the centre of the band
        const Segment &first = segments[0], &last = segments.Last();
        // The line meets the band's centre at column 0: with centre 40 and a first segment at
        // column 6, row 43, the slope is 0.5, and (0 - 6) * 0.5 + 43 = 40.
        const double dFirstSlope = (band.Center() - first.dInkRow) * (-1 / first.CenterX());
        DrawSlope(curve, 0, int(first.CenterX()), first.CenterX(), first.dInkRow, dFirstSlope);
        const int xEnd = int(curve.size()) - 1;
        for (int x = int(last.CenterX()); x <= xEnd; ++x)
            curve[x] = (x - last.CenterX()) * (band.Center() - last.dInkRow) / (xEnd - last.CenterX()) + last.dInkRow;
    }
    // This must follow the slopes, which it overwrites: under a segment the curve is level, so its
    // columns move together and the character is not sheared.
    for (const Segment &segment : segments)
        std::ranges::fill(curve.subspan(segment.nLeft, segment.Width() - 1), segment.dInkRow);
}
} // namespace

bool FindSegments(const ConstPage &bw, const Bands &bands, List<Segment> (&lines)[2])
{
    return FindSegmentsOf(bands.lines[0], bw, lines[0]) && FindSegmentsOf(bands.lines[1], bw, lines[1]);
}

void CutMergedCharacters(List<Segment> (&lines)[2], const Page &labels)
{
    FindPartners(lines,
                 [](const Segment &segment, const Segment &other) { return segment.HoldsColumn(other.CenterX()); });
    // All pairs are marked before the first cut, because the cutting below goes by the kinds of
    // both lines.
    for (int i = 0; i < lines[0].Count(); ++i)
        if (Segment *pLower = MutualPartner(lines, i))
            lines[0][i].kind = pLower->kind = Segment::PAIRED;
    for (int nLine = 0; nLine < 2; ++nLine)
        for (const Segment &segment : lines[nLine])
            if (segment.kind == Segment::WIDE)
                CutAtGapsOfOtherLine(segment, lines[1 - nLine], labels);
}

void StraightenAlongSegments(const List<Segment> (&lines)[2], const Bands &bands, Strips &strips, StripWork &work)
{
    for (int i = 0; i < 2; ++i)
        CurveThroughSegments(lines[i], bands.lines[i], work.Curve(i));
    const double adRows[] = {bands.lines[0].Center(), bands.lines[1].Center()};
    Straighten(strips, work, adRows);
}
} // namespace mrz
