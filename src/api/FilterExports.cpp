// Pages made softer, sharper, or free of specks.
#include "api/ExportFrame.h"
#include "enhance/Despeckle.h"
#include "enhance/Filter.h"

#include <algorithm>

namespace
{
// A filter number other than the three known ones counts as nothing to do: the result is SUCCESS,
// and *pDes stays as it came.
Outcome FilterPage(ExportFrame &frame, std::uint8_t **pDes)
{
    const NIDATA &ni = frame.ni;
    const int nFilter = ni.OutImage.Filter;
    if (nFilter != FILTER_BLUR && nFilter != FILTER_SHARPEN && nFilter != FILTER_UNSHARPMASK)
        return SUCCESS;
    const auto pfnFilter = nFilter == FILTER_BLUR ? fBlur : nFilter == FILTER_SHARPEN ? fSharpen : fUnsharpMask;
    // A strength above MAX_FILTER_STRENGTH is lowered to it, not refused.
    const FilterRequest request{LayoutOf(FormatOfMode(ni.InImage.ScanMode)).nSequence, ResolutionOf(ni),
                                std::min<int>(ni.OutImage.Mask, MAX_FILTER_STRENGTH)};
    ConstPage page = frame.Source();
    if (const Outcome filtered = pfnFilter(page, pDes, request); filtered.Failed())
        return filtered;
    // *pDes is read only after the filter has succeeded. Just the pointer is exchanged here; size,
    // line length and format for the dump are those that page already holds.
    page.pPixels = *pDes;
    frame.LogResult(page.pPixels);
    return frame.Dump("QMF_XXXX_pDes.tif", page);
}

void KeepSize(NIDATA &ni)
{
    WriteResultSize(ni, int(ni.InImage.Pixel), int(ni.InImage.Line));
}

Outcome DespecklePage(const std::uint8_t *pSrc, std::uint8_t **pDes, NIDATA &ni)
{
    // The whole field is compared, not ScanModeOf, so a flag bit higher than GRAYIMAGE is refused
    // as well.
    if (ni.InImage.ScanMode >= GRAYIMAGE)
        return UNSUPPORTED_BITS;
    if (!pDes)
        return NO_BUFFER;
    // Written before the work, so the record holds the line length and the size even when
    // DespeckleBW fails.
    ni.OutImage.BW.BytesPerLine = std::uint16_t(BytesOfPixels(ni.InImage.Pixel, Format::BW));
    KeepSize(ni);

    NIDATA bw = ni; // the scan mode alone says what the page is
    // Set in a copy, since frame.ni goes back to the caller, whose BitsPerPixel has to stay as it
    // came.
    bw.InImage.BitsPerPixel = 1;
    const NIOUTIMAGE &out = ni.OutImage;
    return DespeckleBW(SourcePage(pSrc, bw), pDes, {out.DespeckleSize, out.DespeckleLimit, out.DespeckleMode == 0});
}
} // namespace

int32_t DoFilter(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *, int32_t *pStatus)
{
    const Export call{LOG_HERE, pSrc, pNi, pStatus, {.bRegion = true, .szSourceDump = "QMF_XXXX_pSrc.tif"}};
    return ExportFrame::Run(call, [&](ExportFrame &frame) -> Outcome {
        NIDATA &ni = frame.ni;
        QM_LOG_FROM(LOG_API, call.place, "In: pNi->OutImage.Filter=%d, pNi->OutImage.Mask=%d\n", ni.OutImage.Filter,
                    ni.OutImage.Mask);
        // Both pointers are checked before FilterPage, which reads the source through the frame
        // and dereferences pDes.
        if (!pSrc || !pDes) {
            QM_LOG_FROM(LOG_API, call.place, "Error!!Illegal input buffer: pSrc=%p, pDes=%p\n",
                        static_cast<const void *>(pSrc), static_cast<void *>(pDes));
            return NO_BUFFER;
        }
        if (ScanModeOf(ni) < GRAYIMAGE) {
            QM_LOG_FROM(LOG_API, call.place, "Error!!Bad value: pNi->InImage.ScanMode=%d\n", ni.InImage.ScanMode);
            return BAD_SCAN_MODE;
        }
        // The low seven bits give way to the scan mode and the higher ones stay: 0x0183 is cut to
        // 0x0180 before the scan mode is put in.
        ni.OutImage.OutMode = std::uint16_t((ni.OutImage.OutMode & ~0x7F) | ScanModeOf(ni));
        KeepSize(ni);
        return FilterPage(frame, pDes);
    });
}

int32_t DoDespeckle(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *, int32_t *pStatus)
{
    // Logged outside the frame, so that the in and out lines also appear for a call that the frame
    // refuses.
    QM_LOG(LOG_API, "DoDespeckle in\n");
    const std::int32_t lResult =
        ExportFrame::Run({LOG_HERE, pSrc, pNi, pStatus, {.bSourceFirst = true}},
                         [&](ExportFrame &frame) { return DespecklePage(pSrc, pDes, frame.ni); });
    QM_LOG(LOG_API, "DoDespeckle out\n");
    return lResult;
}
