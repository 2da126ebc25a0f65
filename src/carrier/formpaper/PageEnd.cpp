// Where a page ends. The sprocket holes, or else the paper length, give a window; in it the perforation or a blank gap
// is sought. Without such a cut the page ends between its holes, with the paper, or after the paper length, so that the
// next fold is found again. All rows that have come in make one page only where the caller has named neither holes nor
// a cut, or no paper has shown. Lengths are inches.
#include "carrier/formpaper/Engine.h"

namespace formpaper
{
namespace
{
// These steps fill in one PageSearch in a fixed order: FindWindow sets the rows in which the page
// should end, FindCut looks for a cut inside them, and EndOfPage weighs all findings. The paper's
// columns must be known before FindWindow, and its end, if it is sought at all, before FindCut. A
// step that finds nothing still gives true and leaves its result unset, so that EndOfPage falls
// back on the next best finding. Positions are rows from the top of the page in hand.
constexpr double WINDOW_REACH = 0.24;
constexpr double THICKEST_PERFORATION = 0.07; // as it shows in the profile, where a line of print has 0.09 and more
constexpr double HOLE_BAND = 0.6;             // from the paper's edge
constexpr double SMALLEST_HOLE = 0.08, LARGEST_HOLE = 0.32, PITCH_TOLERANCE = 0.12;
constexpr double LENGTH_TOLERANCE = 0.15; // of the paper length
constexpr int LIGHT_BACKING = 96;

// The margin reaches 0.6 inches to both sides of the paper's edge, clipped to the image, and is
// read from outside inwards. With paper in columns 100 to 1800 of 1900 at 200 dpi, the left scan
// starts at column 0 and the right one at 1899, each 220 pixels wide.
HoleScan ScanOfMargin(const PageSearch &search, int nDirection)
{
    const int nBand = search.Across(HOLE_BAND);
    const int xEdge = nDirection > 0 ? search.paper.nBegin : search.paper.nEnd;
    const int xFrom = std::max(xEdge - nBand, 0), xTo = std::min(xEdge + nBand, search.image.rows.Width());
    const bool bLight = search.backing.nLum >= LIGHT_BACKING; // a hole casts a deeper shadow on it
    return {.xStart = nDirection > 0 ? xFrom : xTo - 1,
            .nWidth = xTo - xFrom,
            .nDirection = nDirection,
            .holes = {search.Across(0.04), nBand},
            .runs = {search.Across(SMALLEST_HOLE), search.Across(LARGEST_HOLE)},
            .nGap = search.Across(0.006),
            .nSmoothing = search.Down(0.006),
            .nLeastBacking = search.Across(0.2),
            .backing = search.backing,
            .nOffset = bLight ? -18 : -8,
            .nTolerance = search.backing.nLumDiff + (bLight ? 8 : 0),
            .nChannelTolerance = bLight ? 32 : 20};
}

bool FindWindowByHoles(PageSearch &search)
{
    const int nLength = search.info.nPaperLength, nTolerance = search.Down(PITCH_TOLERANCE);
    // For 22 holes on 11 inches at 200 dpi the pitch is 100 rows and the tolerance 24, which
    // leaves 52 for the longest hole. With 49 holes the pitch is 45 and nothing is left, so the
    // window by paper length stays in force.
    const int nPitch = Rounded(double(nLength) / search.info.nHolesNum), nRoom = nPitch - 2 * nTolerance;
    const HoleRow expected = {search.info.nHolesNum,
                              {search.Down(SMALLEST_HOLE), std::min(nRoom, search.Down(LARGEST_HOLE))},
                              nPitch,
                              nTolerance};
    if (expected.lengths.Length() <= 0) {
        QM_LOG(ENGINE_WARNING,
               "Warning!!The value of hole number or paper length is unreasonable, disable hole detection!!\n");
        return true;
    }
    const Area area = search.image.rows.Rows({0, search.RowsToSearch()});
    const ProfileBuffer marks(area.lum.nHeight);
    const auto missOf = [=](const HoleGap &gap) { return std::abs(gap.nPosition - nLength); };
    std::optional<HoleGap> best;
    for (const int nDirection : {1, -1}) {
        if (!marks || !cfpHolesHistogram(area, ScanOfMargin(search, nDirection), marks.entries))
            return false;
        const std::optional<HoleGap> gap = cfpSeekHolePos(marks.entries, expected);
        // The gap must lie within 15 percent of the paper length, 330 rows for 2200. The margin
        // that comes closer wins, and on a tie the right one, which is scanned second.
        if (gap && double(missOf(*gap)) / nLength < LENGTH_TOLERANCE && (!best || missOf(*gap) <= missOf(*best)))
            best = gap;
    }
    if (best) {
        // With nRoom at 52 and holes of 32 rows the reach is 20, so a gap at row 2190 gives the
        // window 2170 to 2210.
        const int nReach = std::max(nRoom - best->nHoleSize, 0);
        search.window = {std::max(best->nPosition - nReach, nTolerance),
                         std::min(best->nPosition + nReach, search.image.rows.Height() - nTolerance)};
        search.nGetHole = true;
    }
    QM_LOG(ENGINE_STEP, "In: nGetHole=%d, nHolePosBeg=%d, nHolePosEnd=%d\n", search.nGetHole, search.window.nBegin,
           search.window.nEnd);
    return true;
}

// Whether another page follows.
bool PaperGoesOn(const PageSearch &search)
{
    // At 200 dpi, with a window that ends at row 2248, the paper must reach beyond row 2328; a
    // shorter rest is not worth a page of its own.
    return search.window.nEnd + search.Down(NEAR_END) < search.nCropEOP;
}

// The order of the cases is their rank: a cut seen in the picture, the middle between the holes,
// the paper's end, the paper length, and last all rows.
int EndByWhatWasFound(const PageSearch &search)
{
    const int nMiddle = (search.window.nBegin + search.window.nEnd) >> 1;
    if (search.cut) {
        QM_LOG(ENGINE_DECISION, "[Page Ended] Page: Output the total length by using nEOP. nEOP=%d, nGetEOP=1\n",
               *search.cut);
        return *search.cut;
    }
    if (search.nGetHole && nMiddle <= search.nCropEOP) {
        QM_LOG(ENGINE_DECISION,
               "[Page Ended] Page: Output the total length by using ((nHolePosBeg + nHolePosEnd) >> 1). nEOP=%d, "
               "nGetHole=1, nHolePosBeg=%d, nHolePosEnd=%d\n",
               nMiddle, search.window.nBegin, search.window.nEnd);
        return nMiddle;
    }
    if (search.nDoGetCropEOP && search.nCropEOP <= search.info.nPaperLength) {
        QM_LOG(ENGINE_DECISION,
               "[Page Ended] Page: Output the total length by using nCropEOP. nEOP=%d, nDoGetCropEOP=1\n",
               search.nCropEOP);
        return search.nCropEOP;
    }
    const bool bSeeksFolds = search.info.nCutMode != CFPCutMode::NONE || search.info.nHolesNum > 0;
    // Without a found top edge row 0 need not be the top of the paper, so the paper length would
    // not lead to a fold.
    if (bSeeksFolds && search.image.nHaveCropTop && PaperGoesOn(search)) {
        QM_LOG(ENGINE_DECISION, "[Page Ended] Page: Output the total length by using pInfo->nPaperLength. nEOP=%d\n",
               search.info.nPaperLength);
        return search.info.nPaperLength;
    }
    QM_LOG(ENGINE_DECISION, "[Page Ended] Page: Output the total length by using pImage->nHeight. nEOP=%d\n",
           search.image.rows.Height());
    return search.image.rows.Height();
}
} // namespace

bool FindWindow(PageSearch &search)
{
    const int nLength = search.info.nPaperLength, nReach = search.Down(WINDOW_REACH);
    // For 11 inches at 200 dpi this is 2152 to 2248. Holes can replace it only if the sides were
    // found, as their margins are placed by them.
    search.window = {nLength - nReach, std::min(nLength + nReach, search.image.rows.Height())};
    return search.info.nHolesNum == 0 || !search.bHasSides || FindWindowByHoles(search);
}

bool FindCut(PageSearch &search)
{
    const Span window = search.window;
    if (search.info.nCutMode == CFPCutMode::NONE || !PaperGoesOn(search) || window.Length() <= 0)
        return true;
    const Span band = {search.paper.nBegin + search.Across(0.5), search.paper.nEnd - search.Across(0.5)}; // no holes
    if (band.Length() < search.Across(1)) {
        QM_LOG(ENGINE_WARNING, "Warning!!The width is too small, disable cutting!!\n");
        return true;
    }
    const ProfileBuffer edges(window.Length());
    if (!edges)
        return false;
    cfpEdgeHistogram(search.image.rows.Rows({0, window.nEnd}).Part(band, window), search.backing, search.Across(0.1),
                     search.NeighbourAcross(), edges.entries);
    const int nRadius = SomeDots(0.02, search.image.resolution.nY);
    std::optional<int> found;
    if (search.info.nCutMode == CFPCutMode::PERFORATION)
        found = cfpGetEdgePosition_CutLine(edges.entries, nRadius, Rounded(0.6 * search.paper.Length()),
                                           search.Down(THICKEST_PERFORATION));
    if (!found) // a perforation that does not show lies between the print all the same
        found = cfpGetEdgePosition_Blank(edges.entries, nRadius, search.Across(0.08));
    // The profile's first entry is the window's first row: entry 30 in a window from 2152 means
    // row 2182. The log line below shows the entry, not the row.
    if (found)
        search.cut = window.nBegin + *found;
    QM_LOG(ENGINE_STEP, "In: nGetEOP=%d, nEOP=%d\n", found.has_value(), found.value_or(0));
    return true;
}

int EndOfPage(const PageSearch &search)
{
    const int nEOP = EndByWhatWasFound(search);
    if (!search.info.nIsFinished)
        return nEOP;
    // A known paper end replaces nEOP if it lies less than 0.4 inches below it, or above it. With
    // nEOP at 2200 and 200 dpi, paper that ends at 2260 is given out whole, while an end at 2280
    // leaves a further page.
    if (!search.nDoGetCropEOP || nEOP + search.Down(NEAR_END) <= search.nCropEOP) {
        QM_LOG(ENGINE_DECISION, "[Finished] Final Page: Output the total length. pInfo->nIsFinished=1, nEOP=%d\n",
               nEOP);
        return nEOP;
    }
    QM_LOG(ENGINE_DECISION,
           "[Finished] Final Page: Output the total length by using nCropEOP. pInfo->nIsFinished=1, nEOP=%d, "
           "nCropEOP=%d\n",
           search.nCropEOP, search.nCropEOP);
    return search.nCropEOP;
}
} // namespace formpaper
