// A scanner's errors of scale are measured, and taken out of its pages.
#include "api/ExportFrame.h"
#include "enhance/Magnification.h"

#include <cstdio>

namespace
{
constexpr ExportRules RulesOf(const char *szModule)
{
    return {.bNeedsStatus = true, .lock = platform::LOCK_MAGNIFICATION, .szInCrashLog = szModule};
}

Outcome BadDepth(const LogPlace &place, const NIDATA &ni)
{
    QM_LOG_FROM(LOG_API, place, "Out: Error!!Bad value: pNi->InImage.BitsPerPixel=0x%d\n", ni.InImage.BitsPerPixel);
    return UNSUPPORTED_BITS;
}

// module() answers 0 or an ERR_ code. The log knows it by the name of the export with "IM" in front.
template <class Module> Outcome RunModule(const ExportFrame &frame, const LogPlace &place, Module module)
{
    char szWhere[80];
    std::snprintf(szWhere, sizeof szWhere, "%s:IM%s", place.szFunction, place.szFunction);
    const Outcome outcome = frame.Guard(szWhere, [&] {
        const std::int32_t lResult = module();
        return lResult == 0 ? SUCCESS : Outcome{lResult, SS_MODULEFAILED};
    });
    if (outcome.Failed())
        QM_LOG_FROM(LOG_API, place, "IM%s failed error is %d\n", place.szFunction, outcome.lResult);
    else
        QM_LOG_FROM(LOG_API, place, "IM%s Success\n", place.szFunction);
    return outcome;
}

std::int32_t CorrectPage(ExportFrame &frame, std::uint8_t **pDes, MagnificationParameters parameters)
{
    if (frame.ni.InImage.ScanMode != std::uint8_t(FormatOfSource(frame.ni))) {
        QM_LOG_AT(LOG_API, "Scan Mode error!\n");
        return ERR_NOTSUPPORT;
    }
    const ConstPage src = frame.Source();
    WriteResultSize(frame.ni, src.nWidth, src.nHeight);
    PageBuffer result = IM_ImageMagnification(src, parameters);
    if (!result)
        return ERR_LOWMEMORY;
    *pDes = result.pPixels; // the old value is not freed: it may be garbage, or a page still in use
    result.block.release();
    WriteResultSize(frame.ni, result.nWidth, result.nHeight);
    return 0;
}
} // namespace

int32_t ImageMagnification(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, const MagnificationParameters *pParameters,
                           void *, int32_t *pStatus)
{
    const Export call{LOG_HERE, pSrc, pNi, pStatus, RulesOf("IMImageMagnification")};
    return ExportFrame::Run(call, [&](ExportFrame &frame) -> Outcome {
        if (!pSrc || !pDes) {
            QM_LOG_FROM(LOG_API, call.place, "Out: Error!!Illegal input buffer: pSrc=%p, pDes=%p\n",
                        static_cast<const void *>(pSrc), static_cast<void *>(pDes));
            return NO_BUFFER;
        }
        if (frame.ni.InImage.BitsPerPixel != 8 && frame.ni.InImage.BitsPerPixel != 24)
            return BadDepth(call.place, frame.ni);
        return RunModule(frame, call.place,
                         [&] { return pParameters ? CorrectPage(frame, pDes, *pParameters) : ERR_EXCEPTION; });
    });
}

int32_t ImageMagnificationProofread(const uint8_t *pSrc, NIDATA *pNi, const ProofreadParameters *pParameters, void *,
                                    int32_t *pStatus)
{
    const Export call{LOG_HERE, pSrc, pNi, pStatus, RulesOf("IMImageMagnificationProofread")};
    return ExportFrame::Run(call, [&](ExportFrame &frame) -> Outcome {
        if (!pSrc) {
            QM_LOG_FROM(LOG_API, call.place, "Out: Error!!Illegal input buffer: pSrc=%p\n", nullptr);
            return NO_BUFFER;
        }
        if (frame.ni.InImage.BitsPerPixel != 8)
            return BadDepth(call.place, frame.ni);
        return RunModule(frame, call.place, [&] {
            return pParameters ? Proofread_Main(frame.Source(), pParameters->Resolution, pParameters->ChartType, ".")
                               : ERR_EXCEPTION;
        });
    });
}
