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
// The first "P" or "V", whatever stands before it: the edge of the page often does.
FirstLetter FindFirstLetter(const ConstPage &gray, const List<Segment> &segments, const Classifier &classifier)
{
    for (const Segment &segment : segments) {
        const DocKind kind = MRDDetectDocKind(classifier.Letter(gray, segment));
        if (kind == DocKind::PASSPORT || kind == DocKind::VISA)
            return {kind, int(segment.CenterX())};
    }
    return {};
}

int PrepareTwoLines(Strips &strips, StripWork &work, const Page &labels, const Bands &bands,
                    const Classifier &classifier, FirstLetter &first)
{
    List<Segment> lines[2];
    if (!StraightenAlongSegments(strips, work, bands, lines))
        return ERR_LOWMEMORY;
    CutMergedCharacters(lines, labels);
    first = FindFirstLetter(strips.gray, lines[0], classifier);
    return MRDAlignTwoLines(labels, strips, work.spare, bands);
}

int LayOut(Strips &strips, CharSize size, int nLines, const Classifier &classifier, ZoneLayout &layout)
{
    StripWork work(strips.Width());
    const PageBuffer labels = MakePage(strips.Width(), STRIP_ROWS);
    if (!work || !labels)
        return LogNoMemory(LOG_HERE);
    Bands bands;
    const Profile profile = SmearedProfile(strips.bw, work.spare.bw, size.nWidth);
    if (const int nResult = FindBands(profile, strips.Width(), size.nHeight, nLines, bands); bands.nCount == 0)
        return nResult;
    LabelGaps(strips.bw, bands, labels);
    FirstLetter first;
    if (nLines == 2 && PrepareTwoLines(strips, work, labels, bands, classifier, first) != 0)
        return LogNoMemory(LOG_HERE);

    QM_LOG_AT(LOG_API, "MRD method Template start.\n");
    if (const int nResult = MRDTemplateMatch(labels, strips.gray, bands, first, classifier, layout))
        return nResult;
    QM_LOG_AT(LOG_API, "MRD method Template end.\n");
    RefineBoxes(strips, work, size, layout);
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
