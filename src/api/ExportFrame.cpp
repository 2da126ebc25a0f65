/*
 * Runs the body of an export between a fixed entry and exit. Enter checks the pointers, copies the
 * caller's record and probes the source; the body then works on that copy. RunGuardedBody turns a
 * fault into an outcome and writes the record back if it has changed, and RunBody delivers the
 * status and returns the result. The helpers below serve the body with the source page, logging
 * and debug images. The rules of each export decide which checks, lock, dump and error values
 * apply.
 */
#include "api/ExportFrame.h"

#include "base/Memory.h"
#include "image/DebugImage.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

std::int32_t ExportFrame::RunBody(BodyFunction pfnBody, const void *pBody)
{
    const platform::TrappedCall call;
    QM_LOG_FROM(LOG_API, m_call.place, "In\n");
    const Outcome outcome = RunGuardedBody(pfnBody, pBody);
    // The status is optional, and a fault while storing it is dropped: the result is returned all
    // the same.
    if (m_call.pStatus)
        platform::RunTrapped([&] { *m_call.pStatus = outcome.lStatus; }); // the caller's pointer may be anything
    QM_LOG_FROM(LOG_API, m_call.place, "Out: Msg=%d, Status=%d\n", outcome.lResult, outcome.lStatus);
    return outcome.lResult;
}

Outcome ExportFrame::RunGuardedBody(BodyFunction pfnBody, const void *pBody)
{
    const ExportRules &rules = m_call.rules;
    const char *szExport = m_call.place.szFunction;
    // Declared at the level of the function so that the lock is held over Enter, the body, the
    // write-back and the two callbacks.
    std::optional<platform::Hold> lock;
    if (rules.lock)
        lock.emplace(*rules.lock);

    // Lives outside the guarded call, which returns the fault and not the outcome. After a fault,
    // whatever was stored here is replaced.
    Outcome outcome;
    const platform::Fault happened = Guarded([&] {
        outcome = Enter();
        if (!outcome.Failed())
            outcome = pfnBody(pBody, *this);
    });
    if (happened) {
        outcome = Report(happened, szExport, rules.fault);
        if (rules.pfnAfterFault)
            Guarded(rules.pfnAfterFault);
    }
    // This step is also reached after a failure or a fault, so changes that the body made before
    // it stopped still get back to the caller.
    if (std::memcmp(&ni, &m_given, sizeof ni) != 0) { // an unchanged record may be read-only or shared
        const auto writeBack = [&] {
            *m_call.pNi = ni;
            return outcome;
        };
        // If the write-back itself faults, an earlier failure is kept, while a success turns into
        // the fault of the rules.
        outcome = Guard(szExport, writeBack, outcome.Failed() ? outcome : rules.fault);
    }
    if (outcome.Failed() && rules.pfnAfterFailure)
        Guarded(rules.pfnAfterFailure);
    return outcome;
}

Outcome ExportFrame::Enter()
{
    const ExportRules &rules = m_call.rules;
    if (rules.bSourceFirst && !m_call.pSrc) {
        QM_LOG_FROM(LOG_API, m_call.place, "Error!!Illegal input buffer: pSrc=%p\n", nullptr);
        return NO_BUFFER;
    }
    if (!m_call.pNi || (rules.bNeedsStatus && !m_call.pStatus)) {
        QM_LOG_FROM(LOG_API, m_call.place, "Error!!Bad value: pNi=%p, pStatus=%p\n", static_cast<void *>(m_call.pNi),
                    static_cast<void *>(m_call.pStatus));
        return rules.noRecord;
    }
    // Read into a local first: if the read faults, ni and m_given are both untouched, and no
    // half-read record can be taken for a change and written back.
    const NIDATA given = *m_call.pNi; // may fault half-way
    ni = m_given = given;

    // Without bRegion the offset is left out of the size that is probed and out of the dump.
    // Source makes the same distinction, so the two have to change together.
    const NIDATA source = rules.bRegion ? ni : WithoutOffset(ni);
    Outcome probed;
    // Capped and not just cast: 4294967296 bytes would become 0 in 32 bits, and the probe would
    // test nothing of a huge page.
    const auto unSize = std::uint32_t(std::min<std::uint64_t>(BytesUpToRegionEnd(source), UINT32_MAX));
    probed.lResult = MemoryAllocationTest(m_call.pSrc, 1, unSize, &probed.lStatus);
    if (probed.Failed())
        return probed;
    if (IsLogging())
        LogRecord();
    return rules.szSourceDump ? DumpSource(rules.szSourceDump, m_call.pSrc, source) : SUCCESS;
}

ConstPage ExportFrame::Source() const
{
    return m_call.rules.bRegion ? SourceRegion(m_call.pSrc, ni) : SourcePage(m_call.pSrc, ni);
}

void ExportFrame::LogRecord() const
{
    const NIINIMAGE &in = ni.InImage;
    const NIOUTIMAGE &out = ni.OutImage;
    QM_LOG_FROM(LOG_API, m_call.place, "In: pNi->Model=%.*s\n", int(sizeof ni.Model),
                ni.Model); // its zero may be missing
    QM_LOG_FROM(LOG_API, m_call.place, "In: pNi->InImage.ScanType=%d, pNi->InImage.ScanMode=0x%02X\n", in.ScanType,
                in.ScanMode);
    QM_LOG_FROM(LOG_API, m_call.place,
                "In: pNi->InImage.CurPages=%d, pNi->InImage.BackgroundColor=%d, pNi->InImage.BackgroundType=0x%02X\n",
                in.CurPages, in.BackgroundColor, in.BackgroundType);
    QM_LOG_FROM(LOG_API, m_call.place,
                "In: pNi->InImage.x=%d, pNi->InImage.y=%d, pNi->InImage.Pixel=%d, pNi->InImage.Line=%d\n", in.x, in.y,
                in.Pixel, in.Line);
    QM_LOG_FROM(LOG_API, m_call.place,
                "In: pNi->InImage.BitsPerPixel=%d, pNi->InImage.BytesPerLine=%d, pNi->InImage.XRes=%d, "
                "pNi->InImage.YRes=%d\n",
                in.BitsPerPixel, in.BytesPerLine, in.XRes, in.YRes);
    QM_LOG_FROM(LOG_API, m_call.place, "In: pNi->OutImage.OutMode=0x%04X\n", out.OutMode);
    // The depth of the source picks the background that is logged, not OutMode. Depths other than
    // 1 and 8 all fall to the colour line.
    if (in.BitsPerPixel == 1)
        QM_LOG_FROM(LOG_API, m_call.place, "In: pNi->OutImage.BW.BackgroundColor=%d\n", out.BW.BackgroundColor);
    else if (in.BitsPerPixel == 8)
        QM_LOG_FROM(LOG_API, m_call.place, "In: pNi->OutImage.Gray.BackgroundColor=%d\n", out.Gray.BackgroundColor);
    else
        QM_LOG_FROM(LOG_API, m_call.place,
                    "In: pNi->OutImage.Color.BackgroundColorR=%d, pNi->OutImage.Color.BackgroundColorG=%d, "
                    "pNi->OutImage.Color.BackgroundColorB=%d\n",
                    out.Color.BackgroundColorR, out.Color.BackgroundColorG, out.Color.BackgroundColorB);
}

void ExportFrame::LogResult(const void *pResult) const
{
    QM_LOG_FROM(LOG_API, m_call.place, "Out: OutImage.ImageWidth=%d, OutImage.ImageHeight=%d\n", ni.OutImage.ImageWidth,
                ni.OutImage.ImageHeight);
    QM_LOG_FROM(LOG_API, m_call.place, "Out: *pDes=%p\n", pResult);
}

Outcome ExportFrame::Dump(const char *szName, const ConstPage &page) const
{
    // With image dumps off the page is not looked at, so a dump cannot fail the call then.
    if (!(DebugLevel & DEBUG_IMAGES))
        return SUCCESS;
    char szFile[128], szWhere[128];
    std::snprintf(szFile, sizeof szFile, "%s", szName);
    std::snprintf(szWhere, sizeof szWhere, "%s:QMSAVEMDBG_IMG", m_call.place.szFunction);
    // The last four digits of the page number replace the mark, filled from the right: page 12
    // gives 0012 and page 12345 gives 2345. The name is copied first because it may be a literal,
    // which must not be written to.
    if (char *pDigits = std::strstr(szFile, "XXXX"))
        for (int i = 3, nPage = ni.InImage.CurPages; i >= 0; --i, nPage /= 10)
            pDigits[i] = char('0' + nPage % 10);
    const auto save = [&] {
        SaveDebugImage(0, page, ResolutionOf(ni), szFile);
        return SUCCESS;
    };
    // A fault while saving gives NO_BUFFER. Enter returns this outcome, so with dumps on, a source
    // that cannot be saved stops the export before its body runs.
    return Guard(szWhere, save, NO_BUFFER);
}

Outcome ExportFrame::DumpSource(const char *szName, const std::uint8_t *pSrc, const NIDATA &record) const
{
    return Dump(szName, LinesAsGiven(pSrc, record));
}

Outcome ExportFrame::Report(const platform::Fault &happened, const char *szWhere, Outcome fault) const
{
    ReportException(m_call.place.szFunction, szWhere, m_call.rules.szInCrashLog);
    // Running out of memory is reported as such, whatever fault value was asked for.
    return happened.unCode == platform::FAULT_OUT_OF_MEMORY ? NO_MEMORY : fault;
}
