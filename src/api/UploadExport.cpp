/*
 * Passes an upload on to Fenra_UploadData between two log lines; as the export returns nothing, a
 * fault caught by Guarded is told through ReportException.
 */
#include "base/FenraManager.h"
#include "base/Guard.h"
#include "base/Log.h"
#include "Quillmarch.h"

void Fenra_UploadData_Interface(const void *pBody, int32_t BodyLen, const char *szLog, const char *szFile,
                                const char *szIP, uint16_t unPort)
{
    QM_LOG(LOG_API, "Fenra_UploadData_Interface In\n");
    if (Guarded([&] { Fenra_UploadData(pBody, BodyLen, szLog, szFile, szIP, unPort); }))
        ReportException("Fenra_UploadData_Interface", "Fenra_UploadData_Interface");
    QM_LOG(LOG_API, "Fenra_UploadData_Interface out\n");
}
