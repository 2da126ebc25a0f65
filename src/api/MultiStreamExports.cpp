// Several pages from one scan, and how the caller fetches them.
#include "api/MultiStreamExports.h"

#include "enhance/MultiStream.h"
#include "image/Destination.h"
#include "multicrop/MultiCrop.h"

#include <cstdio>

namespace
{
constexpr LogForm FETCH = {LOG_API, "INT_GetMultipleImage"};

Outcome FetchDocument(const ExportFrame &frame, std::uint8_t **pDes, NIDATA &ni, float *pAngle)
{
    if (WaitingDocumentCount() == 0) {
        *pDes = nullptr; // not freed: the caller may still hold that page
        QM_LOG(FETCH, "Fail\n");
        return {ERR_ENGINE, SS_NOTFOUND};
    }
    CutDocument document = TakeWaitingDocument();
    const int nLeft = WaitingDocumentCount();
    if (pAngle)
        *pAngle = document.fAngle;
    HandOutDocument(frame, std::move(document.page), nLeft + 2, pDes, ni); // the dumps count down to 2
    QM_LOG(FETCH, "GetMultipleImage out(Success)\n");
    return {0, nLeft};
}
} // namespace

void HandOutDocument(const ExportFrame &frame, PageBuffer document, int nNumber, std::uint8_t **pDes, NIDATA &ni)
{
    ReplaceDestination(pDes, std::move(document.block));
    WriteResultSize(ni, document.nWidth, document.nHeight);
    char szDump[40];
    std::snprintf(szDump, sizeof szDump, "DeskewCrop_FB_out%d.tif", nNumber);
    frame.Dump(szDump, document);
}

Outcome INT_GetMultipleImage(const ExportFrame &frame, std::uint8_t **pDes, NIDATA &ni, float *pAngle)
{
    QM_LOG(FETCH, "GetMultipleImage in \n");
    if (!pDes)
        return NO_BUFFER;
    const platform::Hold lock(platform::LOCK_MULTI_STREAM);
    return frame.Guard("GetMultipleImage", [&] {
        return MultiStreamCount() > 0 ? HandOutStream(pDes, ni) : FetchDocument(frame, pDes, ni, pAngle);
    });
}

int32_t MultiStream(const uint8_t *pSrc, uint8_t **, NIDATA *pNi, void *, int32_t *pStatus)
{
    const Export call{LOG_HERE, pSrc, pNi, pStatus, {.bSourceFirst = true, .lock = platform::LOCK_MULTI_STREAM}};
    const std::int32_t lResult = ExportFrame::Run(call, [&](ExportFrame &frame) -> Outcome {
        if (ScanModeOf(frame.ni) < GRAYIMAGE)
            return BAD_KIND_OF_PAGE;
        if (frame.ni.InImage.BitsPerPixel != 8 && frame.ni.InImage.BitsPerPixel != 24)
            return BAD_BITS;
        return MultiStreamProcess(frame.Source(), frame.ni);
    });
    QM_LOG(LOG_API, "Out=%d\n", lResult);
    return lResult;
}

int32_t GetMultipleImage(const uint8_t *, uint8_t **pDes, NIDATA *pNi, float *pAngle, int32_t *pStatus)
{
    return ExportFrame::Run({LOG_HERE, nullptr, pNi, pStatus},
                            [&](ExportFrame &frame) { return INT_GetMultipleImage(frame, pDes, frame.ni, pAngle); });
}
