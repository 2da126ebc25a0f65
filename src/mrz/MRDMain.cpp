// The page is scaled to 200 dpi; the zone is found along one of its edges and cut into character boxes; the first
// letter and the length of the lines tell the form; each box is read, and each field tested. The scan must be cropped
// to the document, or have the zone within an inch of its own edge. Skew up to 4 degrees does no harm; at 10
// degrees, or with lines that bend by a millimetre, zones get lost.
#include "mrz/MachineReadable.h"

#include "base/MemoryWatch.h"
#include "mrz/fields/MRDChecks.h"
#include "mrz/fields/MRDRead.h"
#include "mrz/fields/MRDResult.h"
#include "mrz/lines/MRDBlock.h"
#include "mrz/page/MRDPreprocess.h"
#include "mrz/page/MRDScale.h"

using namespace mrz;

namespace
{
// Below 3.75 by 2.5 inches.
bool HasSizeOfCard(const ConstPage &scaled)
{
    return std::max(scaled.nWidth, scaled.nHeight) < 750 && std::min(scaled.nWidth, scaled.nHeight) < 500;
}

// 0 also where the layout stays without lines.
int FindLines(const ConstPage &scaled, const Classifier &classifier, Zone &zone)
{
    const bool bCard = HasSizeOfCard(scaled);
    Strips cut;
    CharSize size;
    if (const int nResult = MRDPreprocessImage(scaled, bCard, cut, size); !cut)
        return nResult;
    QM_LOG_AT(LOG_API, "MRD method Find goal seat.\n");
    const int nResult = MRDBlockImagePreprocess(cut, size, bCard ? 3 : 2, classifier, zone);
    if (nResult != 0)
        QM_LOG_AT(LOG_API, "MRD Block image fail is %d.\n", nResult);
    return nResult;
}

// The steps log their own failures. All of them end as a zone that was not found.
Zone FindZone(const ZoneRequest &request, const Classifier &classifier)
{
    QM_LOG_AT(LOG_API, "MRD method Scale Image.\n");
    PageBuffer scaled;
    MRDScaleImage(request.page, request.nDpi, scaled);
    QM_LOG_AT(LOG_API, "MRD method Preprocess Image.\n");
    QM_LOG_AT(LOG_API, "MRD preprocess image start.\n");
    Zone zone;
    if (FindLines(scaled, classifier, zone) != 0)
        QM_LOG_AT(LOG_API, "MRD preprocess image fail.\n");
    QM_LOG_AT(LOG_API, "MRD preprocess image end.\n");
    return zone;
}

bool ProvesItself(const Zone &zone, const Form &form, const Classifier &classifier)
{
    MRDWorkRecord work{form};
    MRDReadData(zone.strips.gray, zone.layout, classifier, work);
    return MRDAllDigitsAgree(work);
}

// Only the first letter tells a passport from the longer visa, and a smudge can turn one into the other. Where it is
// doubtful, a passport or a card must prove itself by its check digits. One in a hundred visas whose second line is
// full agrees with them by chance; the cell that the lines were found by still shows the "V" of most.
const Form *MRDFormDetect(const Zone &zone, const Classifier &classifier)
{
    QM_LOG_AT(LOG_API, "MRD method Form Detection.\n");
    const ZoneLayout &layout = zone.layout;
    const Candidate first = classifier.MRDRecognizeChar(zone.strips.gray, layout.boxes[0][0], MRD_MODE_ALPHA).best;
    const Form *pForm = FormOf(first.chChar, layout.nLines, layout.nLength);
    const Form *const pProvable = FormWithComposite(layout.nLines, layout.nLength);
    const int nVotesNeeded = first.chChar == 'P' ? VOTERS : VOTERS / 2 + 1; // a smudged "V" can have four as a "P"
    if (pProvable && (!pForm || first.nVotes < nVotesNeeded))
        pForm = layout.chFirst != 'V' && ProvesItself(zone, *pProvable, classifier) ? pProvable : nullptr;
    QM_LOG_AT(LOG_API, "MRD Form detect is %d.\n", pForm ? int(pForm->unCode) : ERR_NOTSUPPORT);
    return pForm;
}

int ReadFields(const Zone &zone, const Form &form, const Classifier &classifier, MRDResultRecord &record)
{
    QM_LOG_AT(LOG_API, "MRD method Info detection start.\n");
    const MemoryWatch memory;
    MRDWorkRecord work{form};
    MRDReadData(zone.strips.gray, zone.layout, classifier, work);
    if (MRDCheckFields(work))
        MRDSearchFields(work); // with too many candidates the confirmed fields are still worth having
    if (memory.RanOut())
        return ERR_LOWMEMORY;

    QM_LOG_AT(LOG_API, "MRD method Info tranform.\n");
    if (const int nResult = MRDInfoTransform(work, record)) {
        QM_LOG_AT(LOG_API, "MRD %c-type transform data fail log is %d.\n", form.names.chType, nResult);
        return nResult;
    }
    QM_LOG_AT(LOG_API, "MRD method Info detection end.\n");
    QM_LOG_AT(LOG_API, "Machine Readable Detection end.\n");
    return 0;
}
} // namespace

void MRDDataInitialize(MRDResultRecord &record)
{
    const std::uint8_t byReadChip = record.byReadChip;
    record = {};
    record.byReadChip = byReadChip;
    QM_LOG_AT(LOG_API, "MRD data Initialize.\n");
}

int MRDDetectMain(const ZoneRequest &request, MRDResultRecord &record)
{
    QM_LOG_AT(LOG_API, "Machine Readable Detection start.\n");
    if (!request.pNetworks) {
        QM_LOG_AT(LOG_API, "Database load in failed.\n");
        return ERR_ENGINE;
    }
    const Classifier classifier(*request.pNetworks);
    if (!classifier)
        return LogNoMemory(LOG_HERE);
    const Zone zone = FindZone(request, classifier);
    if (zone.layout.nLines == 0) {
        QM_LOG_AT(LOG_API, "MRD First Line fail.\n");
        return ERR_NOTSUPPORT;
    }
    const Form *pForm = MRDFormDetect(zone, classifier);
    if (!pForm) {
        QM_LOG_AT(LOG_API, "MRD Form detect fail log is %d.\n", ERR_NOTSUPPORT);
        return ERR_NOTSUPPORT;
    }
    QM_LOG_AT(LOG_API, "MRD method Form Detection is %u.\n", pForm->unCode);
    return ReadFields(zone, *pForm, classifier, record);
}
