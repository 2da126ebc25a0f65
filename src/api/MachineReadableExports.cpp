// The machine-readable zones of passports, visas and identity cards.
#include "api/ExportFrame.h"
#include "mrz/MachineReadable.h"

namespace
{
constexpr LogForm DETECTION = {LOG_API, "MachineReadableDetection"};

// Compares the whole scan mode. A JPEG stream or a page with four bytes a pixel is not read, and no zone is found in
// it.
bool HasPlainPixels(const NIDATA &ni)
{
    return ni.InImage.ScanMode == GRAYIMAGE || ni.InImage.ScanMode == COLORIMAGE;
}

Outcome CheckPage(const NIDATA &ni)
{
    if (ScanModeOf(ni) < GRAYIMAGE) {
        QM_LOG(DETECTION, "Out: Error!!Bad value: pNi->InImage.ScanMode=0x%d\n", ni.InImage.ScanMode);
        return BAD_SCAN_MODE;
    }
    const Format format = FormatOfSource(ni);
    if ((format != Format::GRAY && format != Format::RGB) ||
        (HasPlainPixels(ni) && format != FormatOfMode(ni.InImage.ScanMode))) {
        QM_LOG(DETECTION, "Out: Error!!Bad value: pNi->InImage.BitsPerPixel=0x%d\n", ni.InImage.BitsPerPixel);
        return BAD_BITS;
    }
    return SUCCESS;
}

Outcome ReadZone(const ExportFrame &frame, const mrz::MRDNetworkTable *pNetworks, MRDResultRecord &record)
{
    MRDDataInitialize(record);
    const ConstPage page = HasPlainPixels(frame.ni) ? frame.Source() : ConstPage{};
    if (const int nResult = MRDDetectMain({page, frame.ni.InImage.XRes, pNetworks}, record)) {
        QM_LOG(DETECTION, "MRD failed error is %d\n", nResult);
        return {nResult, SS_MODULEFAILED};
    }
    const Outcome outcome = record.byReadChip == 1 ? MRDNFCMain(record) : SUCCESS;
    if (outcome.lStatus == 0)
        QM_LOG(DETECTION, "MRD Success\n");
    return outcome;
}
} // namespace

int32_t MachineReadableDetection(const uint8_t *pSrc, MRDResultRecord *pDes, NIDATA *pNi, void *, int32_t *pStatus)
{
    const auto pNetworks = LoadedNetworks();
    const Export call{LOG_HERE, pSrc, pNi, pStatus, {.bRegion = true, .bNeedsStatus = true}};
    const void *const pSource = pSrc, *const pRecord = pDes;
    QM_LOG(LOG_API, "In: pSrc=%p, pDes=%p, pNi=%p, pStatus=%p\n", pSource, pRecord, static_cast<void *>(pNi),
           static_cast<void *>(pStatus));
    return ExportFrame::Run(call, [&](ExportFrame &frame) -> Outcome {
        QM_LOG(DETECTION, "In: BackgroundColor=%d\n", frame.ni.InImage.BackgroundColor);
        if (!pSrc || !pDes) {
            QM_LOG(DETECTION, "Out: Error!!Illegal input buffer: pSrc=%p, pDes=%p\n", pSource, pRecord);
            return NO_BUFFER;
        }
        if (const Outcome checked = CheckPage(frame.ni); checked.Failed())
            return checked;
        return frame.Guard("MachineReadableDetection:MRDMain", [&] { return ReadZone(frame, pNetworks.get(), *pDes); });
    });
}

int32_t MachineReadableDetectionFreeMemory(MRDResultRecord *pDes)
{
    int nResult = 0;
    return Guarded([&] { nResult = MRDFreeMemory(pDes); }) ? ERR_EXCEPTION : nResult;
}
