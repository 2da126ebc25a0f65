// What the two document-type detectors do alike: check, default resolution and log.
#include "analysis/kind/DocumentType.h"

#include "analysis/kind/TypeSteps.h"
#include "base/EngineLog.h"
#include "base/Settings.h"
#include "image/PageLog.h"

using namespace pagekind;

namespace
{
// Each axis is resolved by itself, so a page with 300 by 0 dpi goes on as 300 by 200. Zero and
// negative values alike become 200, and the colour method relies on this, since it divides the
// page size by both numbers.
int KnownOrDefault(int nDpi, const LogPlace &entry)
{
    if (nDpi >= 1)
        return nDpi;
    QM_LOG_FROM(LOG_API, entry, "Warning!! Wrong resolution, use the default value 200.\n");
    return 200;
}

// The method takes the resolution and gives the verdict.
template <class Method>
TypeVerdict Detect(const ConstPage &page, Resolution resolution, const LogPlace &entry, Method method)
{
    LogEntryPage(LOG_ENGINE, page, resolution, entry);
    TypeVerdict verdict{QMDTType_None, UNSUPPORTED_SCAN_MODE};
    // The method runs only from 8 bits per pixel up. Below that the verdict keeps the values set
    // above, no type and UNSUPPORTED_SCAN_MODE, and the lines after still log it.
    if (page.Bits() >= 8)
        verdict = method(Resolution{KnownOrDefault(resolution.nX, entry), KnownOrDefault(resolution.nY, entry)});
    else
        QM_LOG_FROM(LOG_API, entry, "Error!! Wrong parameters.\n");
    QM_LOG_FROM(LOG_ENGINE, entry, "Out: plDocType[0]=%d\n", verdict.type);
    QM_LOG_FROM(LOG_ENGINE, entry, "Out: plStatus[0]=%d\n", verdict.outcome.lStatus);
    QM_LOG_FROM(LOG_STEP, entry, "MSGOut: %d\n", verdict.outcome.lResult);
    return verdict;
}
} // namespace

TypeVerdict dtDTDocumentType(const ConstPage &page, Resolution resolution)
{
    const LogPlace entry = LOG_HERE;
    return Detect(page, resolution, entry, [&](Resolution known) { return TypeByColors(page, known, entry); });
}

TypeVerdict dtDTDocumentType_Brontavel(const ConstPage &page, Resolution resolution, int nPhotoThreshold)
{
    const LogPlace entry = LOG_HERE;
    return Detect(page, resolution, entry, [&](Resolution known) {
        QM_LOG_FROM(LOG_ENGINE, entry, "In: lPhotoThreshold=%d\n", nPhotoThreshold);
        // Only the type is set, so the outcome stays SUCCESS even where the page is too small for
        // its margin to be measured.
        return TypeVerdict{TypeByMargin(page, known, nPhotoThreshold, entry)};
    });
}

int ReadPhotoThreshold(const char *szModel)
{
    constexpr int BUILT_IN = 68;
    // A missing setting becomes 68 without a warning, while one out of range, such as 300, is
    // logged first.
    const int nSet = ReadScannerSettings(szModel, "DTBRONTAVELPhotoThreshold").value_or(BUILT_IN);
    if (nSet >= 0 && nSet <= 255)
        return nSet;
    QM_LOG_AS(LOG_API, "DocumentType",
              "Warning!!Wrong INI value: DTBRONTAVELPhotoThreshold=%d, use the default value.\n", nSet);
    return BUILT_IN;
}
