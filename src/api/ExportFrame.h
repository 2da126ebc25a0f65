// What all image exports do alike, in one call: entry and exit in the log, the record copied in and out, the source
// dumped while debugging, and the work itself under a guard that turns a fault into a result. Whether the caller's
// buffer is as long as the record says shows when the body asks for Source().
//
//     int32_t DetectDogEar(const uint8_t *pSrc, uint8_t **, NIDATA *pNi, void *, int32_t *pStatus)
//     {
//         const Export call{LOG_HERE, pSrc, pNi, pStatus, {.bRegion = true, .szSourceDump = "QMDDE_XXXX_pSrc.tif"}};
//         return ExportFrame::Run(call, [&](ExportFrame &frame) -> Outcome {
//             if (!pSrc)
//                 return NO_BUFFER;
//             return cdcDetectDogEar(frame.Source(), ResolutionOf(frame.ni), ...);
//         });
//     }
//
// After a fault no destructor of the body runs. A Buffer is freed all the same; a std::vector is not, and a lock that
// the body took stays shut, unless a guard of its own stands between the lock and the fault (Guard below).
#pragma once

#include "base/Guard.h"
#include "base/Log.h"
#include "base/Outcome.h"
#include "image/Record.h"
#include "platform/Locks.h"
#include "Quillmarch.h"

#include <optional>

// Where an export differs from the others.
struct ExportRules {
    bool bRegion = false;               // InImage.x and y count; else the page begins at pSrc
    bool bSourceFirst = false;          // a null source is refused, NO_BUFFER, before the record is looked at
    bool bNeedsStatus = false;          // a null pStatus is refused like a null record
    const char *szSourceDump = nullptr; // "XXXX" in the name of a dump becomes the page number
    Outcome noRecord = NO_RECORD;
    Outcome fault = FAULTED;
    std::optional<platform::Lock> lock = {}; // a module's, held round the guarded body
    void (*pfnAfterFault)() = nullptr;       // resets the module after a fault, still under its lock
    void (*pfnAfterFailure)() = nullptr;     // the same after any failure, also one of the frame itself
    const char *szInCrashLog = nullptr;      // where the crash log knows the export by another name
};

struct Export {
    LogPlace place;           // LOG_HERE in the export: its name for the log and the crash log
    const std::uint8_t *pSrc; // null also where the export has none
    NIDATA *pNi;
    std::int32_t *pStatus;
    ExportRules rules = {};
};

class ExportFrame
{
  public:
    // The body takes the frame and gives an Outcome. It does not run without a record.
    template <class Body> static std::int32_t Run(const Export &call, Body body)
    {
        return ExportFrame(call).RunBody(
            [](const void *pBody, ExportFrame &frame) -> Outcome { return (*static_cast<const Body *>(pBody))(frame); },
            &body);
    }

    // A copy of the caller's record, whose sizes stay what they are whatever the caller's other threads do. What the
    // body changes here reaches the caller, also after a fault.
    NIDATA ni = {};

    // The export's source, by SourceRegion or SourcePage. Call it only after the checks: it reads a byte of each memory
    // page of the caller's, so that a short buffer faults here and not in the middle of the work.
    ConstPage Source() const;

    // Runs a step under a guard of its own, so that a fault in it gets its own name in the log and its own codes.
    // Without a fault the result is the step's.
    template <class Body> Outcome Guard(const char *szWhere, Body body, Outcome fault = FAULTED) const
    {
        Outcome outcome;
        const platform::Fault happened = Guarded([&] { outcome = body(); });
        return happened ? Report(happened, szWhere, fault) : outcome;
    }

    // Written while debugging. NO_BUFFER when the page is not what the record says.
    Outcome DumpSource(const char *szName, const std::uint8_t *pSrc, const NIDATA &record) const;
    Outcome Dump(const char *szName, const ConstPage &page) const;

    void LogResult(const void *pResult) const; // where it is, and the size that stands in the record

  private:
    using BodyFunction = Outcome (*)(const void *pBody, ExportFrame &frame);

    explicit ExportFrame(const Export &call) : m_call(call) {}
    std::int32_t RunBody(BodyFunction pfnBody, const void *pBody);
    Outcome RunGuardedBody(BodyFunction pfnBody, const void *pBody);
    Outcome Enter();
    void LogRecord() const;
    Outcome Report(const platform::Fault &happened, const char *szWhere, Outcome fault) const;

    const Export &m_call;
    NIDATA m_given = {}; // the record as it came
};
