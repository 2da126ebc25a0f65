// Forms with printed marks.
#include "api/ExportFrame.h"
#include "marks/Forms.h"

#include <algorithm>

namespace
{
// Two different refusals: a mode below GRAYIMAGE is a bad scan mode, while a higher one without
// any of the four known bits is a bad pixel depth.
Outcome CheckScanMode(const NIDATA &ni)
{
    if (ScanModeOf(ni) < GRAYIMAGE)
        return BAD_SCAN_MODE;
    return ScanModeOf(ni) & (GRAYIMAGE | COLORIMAGE | COLORIMAGE_RGBX | COLORIMAGE_XRGB) ? SUCCESS : BAD_BITS;
}

Outcome CheckLines(const NIDATA &ni)
{
    // The status is a result code; callers rely on it.
    constexpr Outcome LINES_TOO_SHORT = {ERR_NOTSUPPORT, ERR_BADVALUE};
    // Formats of less than 8 bits give 0 here. They are measured as if a pixel took one byte, so a
    // short line is reported before the depth is. With 24 bits and 1000 pixels a line needs 3000
    // bytes, and 2999 give LINES_TOO_SHORT. The product is formed in 64 bits, so a huge width
    // cannot wrap round.
    const int nPixelBytes = LayoutOf(FormatOfSource(ni)).nBits / 8;
    if (ni.InImage.BytesPerLine < std::uint64_t(ni.InImage.Pixel) * std::max(nPixelBytes, 1))
        return LINES_TOO_SHORT;
    return nPixelBytes > 0 ? SUCCESS : BAD_BITS;
}

Outcome CorrectForm(ExportFrame &frame, std::uint8_t *pSrc, std::uint8_t **pDes, const char *szPath)
{
    NIDATA &ni = frame.ni;
    // Set before the checks, so the caller finds the output mode in the record even if the lines
    // are refused.
    ni.OutImage.OutMode = ni.InImage.BitsPerPixel > 8 ? COLORIMAGE : GRAYIMAGE;
    if (const Outcome checked = CheckLines(ni); checked.Failed())
        return checked;
    if (!pDes || !szPath)
        return pDes ? NO_RECORD : NO_BUFFER;
    const ConstPage src = frame.Source();
    // Source() gives a page that is read-only, but the correction takes a writable one. As this
    // export sets no bRegion, the page begins at pSrc itself, and the geometry of src fits it.
    const Page page = {pSrc, src.nWidth, src.nHeight, src.nBytesPerLine, src.format};
    FormSize size = {int(ni.OutImage.ImageWidth), int(ni.OutImage.ImageHeight)};
    // The size goes in as the caller asked for it. What it holds after the call is written to the
    // record, also after a failure.
    const Outcome outcome = OMRCorrectionMain({page, ni.InImage.XRes, szPath}, pDes, size);
    WriteResultSize(ni, size.nWidth, size.nHeight);
    return outcome;
}

Outcome MeasureForm(const ExportFrame &frame, OMRDetectResult *pResult)
{
    // Callers share these layouts byte for byte; a change of packing or of a field stops the build
    // here.
    static_assert(sizeof(OMRDetectResult) == 65 && sizeof(OMRRegionInfo) == 37);
    if (!pResult)
        return NO_RECORD;
    const Outcome checked = CheckLines(frame.ni);
    return checked.Failed() ? checked : OMRAutoDetectionMain(frame.Source(), frame.ni.InImage.XRes, *pResult);
}

// The scan mode is checked before the body runs. The "Out=" line covers that refusal too, but it
// is missing when the frame refuses the call or a fault ends the body.
template <class Body> std::int32_t RunOnForm(const Export &call, Body body)
{
    return ExportFrame::Run(call, [&](ExportFrame &frame) -> Outcome {
        const Outcome checked = CheckScanMode(frame.ni), outcome = checked.Failed() ? checked : body(frame);
        QM_LOG_FROM(LOG_API, call.place, "Out=%d\n", outcome.lResult);
        return outcome;
    });
}
} // namespace

int32_t OMRAutoDetection(const uint8_t *pSrc, uint8_t **, NIDATA *pNi, OMRDetectResult *pResult, void *,
                         int32_t *pStatus)
{
    return RunOnForm({LOG_HERE, pSrc, pNi, pStatus, {.bSourceFirst = true}},
                     [&](ExportFrame &frame) { return MeasureForm(frame, pResult); });
}

int32_t OMRCorrection(uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, const char *szPath, int32_t *pStatus)
{
    return RunOnForm({LOG_HERE, pSrc, pNi, pStatus, {.bSourceFirst = true}},
                     [&](ExportFrame &frame) { return CorrectForm(frame, pSrc, pDes, szPath); });
}
