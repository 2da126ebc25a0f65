// Several pages from one scan, and how the caller fetches them.
#include "api/ExportFrame.h"
#include "enhance/MultiStream.h"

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

int32_t GetMultipleImage(const uint8_t *, uint8_t **pDes, NIDATA *pNi, float *, int32_t *pStatus)
{
    const Export call{LOG_HERE, nullptr, pNi, pStatus, {.lock = platform::LOCK_MULTI_STREAM}};
    return ExportFrame::Run(call, [&](ExportFrame &frame) -> Outcome {
        QM_LOG_FROM(LOG_API, call.place, "GetMultipleImage in \n");
        if (!pDes)
            return NO_BUFFER;
        if (MultiStreamCount() > 0)
            return HandOutStream(pDes, frame.ni);
        *pDes = nullptr;
        QM_LOG_FROM(LOG_API, call.place, "Fail\n");
        return {ERR_ENGINE, SS_NOTFOUND};
    });
}
