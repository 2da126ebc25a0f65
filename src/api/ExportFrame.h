// What all image exports do alike: entry and exit in the log, a probe of the caller's memory, checks with their codes,
// dumps of the images while debugging, and the work itself under a guard that turns a fault into a result.
//
//     ExportFrame frame("DetectDogEar", pStatus);
//     frame.Run("DetectDogEar:cdcDetectDogEar", [&] { // all of it: the record is the caller's memory too
//         if (!frame.Probe(pSrc, pNi) || !frame.HasRecord(pNi))
//             return;
//         frame.LogRecord(*pNi);
//         if (frame.DumpSource("QMDDE_XXXX_pSrc.tif", pSrc, *pNi))
//             frame.lResult = ...;
//         frame.LogResult(*pNi, *pDes);
//     });
//     return frame.Out();
#pragma once

#include "base/Guard.h"
#include "Quillmarch.h"

#include <cstdint>

// The image record has no alignment: its fields are copied, never pointed at. These are what the exports need of it.
std::uint64_t StrideOfRegion(const NIDATA &ni); // bytes from one line of the region to the next
// Of lines that lie unBytesPerLine apart, the last one ending after unLastLine bytes. A record full of nonsense gives
// a size that no buffer has, never a small one.
std::uint64_t BytesOfLines(std::uint64_t unLines, std::uint32_t unBytesPerLine, std::uint64_t unLastLine);
std::uint64_t BytesUpToRegionEnd(const NIDATA &ni); // from the start of the source buffer
const std::uint8_t *StartOfRegion(const std::uint8_t *pSrc, const NIDATA &ni);
std::int32_t ChannelSequenceOf(const NIDATA &ni); // of the input's scan mode

class ExportFrame
{
  public:
    ExportFrame(const char *szExport, std::int32_t *pStatus);
    ExportFrame(const ExportFrame &) = delete;
    ExportFrame &operator=(const ExportFrame &) = delete;

    // What the call has reached so far. Modules write the status here: the caller's pointer may be null.
    std::int32_t lResult = 0;
    std::int32_t lStatus = 0;

    bool Failed() const { return lResult < 0; }

    // The codes of a refusal; always false, so that a check can return it.
    bool Refuse(std::int32_t lRefusal, std::int32_t lReason);

    bool Probe(const void *pSrc, const NIDATA *pNi); // from debug level 10 on
    bool HasRecord(const NIDATA *pNi);
    void LogRecord(const NIDATA &ni) const;
    void LogResult(const NIDATA &ni, const void *pResult) const;

    // "XXXX" in the name becomes the page number. Bytes a line of a result follow from its width.
    bool DumpSource(const char *szName, const std::uint8_t *pSrc, const NIDATA &ni);
    bool DumpResult(const char *szName, const std::uint8_t *pResult, std::uint8_t byMode, const NIDATA &ni);

    // False after a fault, which is reported under szWhere and leaves earlier error codes as they are.
    template <class Body>
    bool Run(const char *szWhere, Body body, std::int32_t lFaultResult = ERR_EXCEPTION,
             std::int32_t lFaultStatus = SS_MODULEFAILED)
    {
        const platform::Fault fault = Guarded(body);
        return !fault || Fail(fault, szWhere, lFaultResult, lFaultStatus);
    }

    std::int32_t Out() const; // hands over the status and gives the result

  private:
    bool Fail(const platform::Fault &fault, const char *szWhere, std::int32_t lFaultResult, std::int32_t lFaultStatus);
    template <class Save> bool Dump(const char *szName, const NIDATA &ni, Save save);

    const char *m_szExport;
    std::int32_t *m_pStatus;
};
