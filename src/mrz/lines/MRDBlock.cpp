// Cards are stiff, and their three lines go to the templates as they are. Two lines come from a passport's page, which
// bends: they are first straightened and set upright by their own ink.
#include "mrz/lines/MRDBlock.h"

#include "mrz/lines/MRDAlign.h"
#include "mrz/lines/MRDRefine.h"
#include "mrz/lines/MRDSegments.h"
#include "mrz/lines/MRDTemplates.h"

namespace mrz
{
namespace
{
int PrepareTwoLines(Strips &strips, StripWork &work, const Page &labels, const Bands &bands)
{
    List<Segment> lines[2];
    if (!StraightenAlongSegments(strips, work, bands, lines))
        return ERR_LOWMEMORY;
    CutMergedCharacters(lines, labels);
    return MRDAlignTwoLines(labels, strips, work.spare, bands);
}

int LayOutIn(const Bands &bands, Strips &strips, StripWork &work, const Page &labels, CharSize size,
             const Classifier &classifier, ZoneLayout &layout)
{
    LabelGaps(strips.bw, bands, labels);
    if (bands.nCount == 2 && PrepareTwoLines(strips, work, labels, bands) != 0)
        return LogNoMemory(LOG_HERE);

    QM_LOG_AT(LOG_API, "MRD method Template start.\n");
    if (const int nResult = MRDTemplateMatch(labels, strips, bands, classifier, layout))
        return nResult;
    QM_LOG_AT(LOG_API, "MRD method Template end.\n");
    RefineBoxes(strips, work, size, layout);
    return 0;
}

// A line printed just above the zone can look more like its first line than that itself, so the rows count in which the
// characters stand as they should.
int LayOut(Strips &strips, CharSize size, int nLines, const Classifier &classifier, ZoneLayout &layout)
{
    constexpr double GOOD_FIT = 0.8; // the poorest zones have 0.7, and print with one line of a zone up to 0.76
    const int nWidth = strips.Width();
    StripWork work(nWidth);
    Strips tried = MakeStrips(nWidth), best = MakeStrips(nWidth);
    const PageBuffer labels = MakePage(nWidth, STRIP_ROWS);
    if (!work || !tried || !best || !labels)
        return LogNoMemory(LOG_HERE);
    const Profile profile = SmearedProfile(strips.bw, work.spare.bw, size.nWidth);
    Bands bands;
    int nResult = FindBands(profile, nWidth, size.nHeight, nLines, bands);
    for (int i = 1; bands.nCount > 0 && layout.dFit < GOOD_FIT; ++i) {
        CopyPixels(strips.gray, tried.gray);
        CopyPixels(strips.bw, tried.bw);
        ZoneLayout found;
        nResult = LayOutIn(bands, tried, work, labels, size, classifier, found);
        if (nResult == ERR_LOWMEMORY)
            return nResult;
        if (found.dFit > layout.dFit) {
            layout = found;
            std::swap(tried, best);
        }
        FindBands(profile, nWidth, size.nHeight, nLines, bands, i);
    }
    if (layout.nLines == 0)
        return nResult;
    std::swap(strips, best);
    return 0;
}
} // namespace

int MRDBlockImagePreprocess(Strips &strips, CharSize size, int nLines, const Classifier &classifier, ZoneLayout &layout)
{
    QM_LOG_AT(LOG_API, "MRD Block image preprocess start.\n");
    const int nResult = LayOut(strips, size, nLines, classifier, layout);
    QM_LOG_AT(LOG_API, "MRD Block image preprocess action is %d.\n", nResult);
    QM_LOG_AT(LOG_API, "MRD Block image preprocess end.\n");
    return nResult;
}
} // namespace mrz
