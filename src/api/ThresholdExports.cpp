// Gray and colour pages to black and white.
#include "api/ExportFrame.h"
#include "bilevel/lThreshold.h"

int32_t lThreshold(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *, int32_t *pStatus)
{
    return ExportFrame::Run({LOG_HERE, pSrc, pNi, pStatus, {.bSourceFirst = true}}, [&](ExportFrame &frame) {
        const Outcome outcome = INT_lThreshold(pSrc, pDes, frame.ni);
        // *pDes is read for the log only once INT_lThreshold has succeeded; the outcome goes back
        // unchanged either way.
        if (!outcome.Failed())
            frame.LogResult(*pDes);
        return outcome;
    });
}
