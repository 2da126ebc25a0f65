// Cards are stiff, and their three lines go to the templates as they are. Two lines come from a passport's page, which
// bends: they are first straightened and set upright by their own ink.
//
// These steps rewrite the strips. Straightening moves pixels up and down, so columns stay true, and the alignment moves
// them sideways, so rows do. The bands outlast both: their centres do not move. Segments are dropped after the first,
// gaps are labelled anew after the second, and a layout is kept together with the strips that it was made for.
#include "mrz/lines/MRDBlock.h"

#include "mrz/lines/MRDAlign.h"
#include "mrz/lines/MRDRefine.h"
#include "mrz/lines/MRDSegments.h"
#include "mrz/lines/MRDTemplates.h"

namespace mrz
{
namespace
{
int SetTwoLinesStraight(Strips &strips, StripWork &work, const Page &labels, const Bands &bands)
{
    List<Segment> lines[2];
    if (!FindSegments(strips.bw, bands, lines))
        return ERR_LOWMEMORY;
    CutMergedCharacters(lines, labels);
    StraightenAlongSegments(lines, bands, strips, work);
    return MRDAlignTwoLines(labels, strips, work.spare, bands);
}

// Takes a zone without a layout.
int LayOutIn(const Bands &bands, Zone &zone, StripWork &work, const Page &labels, CharSize size,
             const Classifier &classifier)
{
    LabelGaps(zone.strips.bw, bands, labels);
    if (bands.nCount == 2 && SetTwoLinesStraight(zone.strips, work, labels, bands) != 0)
        return LogNoMemory(LOG_HERE);

    QM_LOG_AT(LOG_API, "MRD method Template start.\n");
    if (const int nResult = MRDTemplateMatch(labels, zone.strips, bands, classifier, zone.layout))
        return nResult;
    QM_LOG_AT(LOG_API, "MRD method Template end.\n");
    RefineBoxes(zone.strips, work, size, zone.layout);
    return 0;
}

// A line printed just above the zone can look more like its first line than that itself, so the rows count in which the
// characters stand as they should.
int LayOut(const Strips &cut, CharSize size, int nLines, const Classifier &classifier, Zone &best)
{
    constexpr double GOOD_FIT = 0.8; // the poorest zones have 0.7, and print with one line of a zone up to 0.76
    const int nWidth = cut.Width();
    StripWork work(nWidth);
    Zone tried = {MakeStrips(nWidth), {}};
    best = {MakeStrips(nWidth), {}};
    const PageBuffer labels = MakePage(nWidth, STRIP_ROWS);
    if (!work || !tried.strips || !best.strips || !labels)
        return LogNoMemory(LOG_HERE);
    const Profile profile = SmearedProfile(cut.bw, work.spare.bw, size.nWidth);
    BandChoices found;
    int nResult = FindBands(profile, nWidth, size.nHeight, nLines, found);
    for (const Bands &bands : found) {
        CopyPixels(cut.gray, tried.strips.gray);
        CopyPixels(cut.bw, tried.strips.bw);
        tried.layout = {};
        nResult = LayOutIn(bands, tried, work, labels, size, classifier);
        if (nResult == ERR_LOWMEMORY)
            return nResult;
        if (tried.layout.dFit > best.layout.dFit)
            std::swap(tried, best);
        if (best.layout.dFit >= GOOD_FIT)
            break;
    }
    return best.layout.nLines == 0 ? nResult : 0;
}
} // namespace

int MRDBlockImagePreprocess(const Strips &cut, CharSize size, int nLines, const Classifier &classifier, Zone &zone)
{
    QM_LOG_AT(LOG_API, "MRD Block image preprocess start.\n");
    const int nResult = LayOut(cut, size, nLines, classifier, zone);
    QM_LOG_AT(LOG_API, "MRD Block image preprocess action is %d.\n", nResult);
    QM_LOG_AT(LOG_API, "MRD Block image preprocess end.\n");
    return nResult;
}
} // namespace mrz
