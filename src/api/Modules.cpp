#include "api/Modules.h"

#include "analysis/orientation/Orientation.h"
#include "api/crop/CropExports.h"
#include "api/FormPaperExports.h"
#include "api/jpeg/JpegCropExports.h"
#include "base/DeviceGroup.h"
#include "enhance/Magnification.h"
#include "enhance/MultiStream.h"
#include "image/wt/WTPool.h"
#include "jpeg/Jpeg.h"
#include "marks/Barcode.h"
#include "marks/PatchCode.h"
#include "mrz/MachineReadable.h"
#include "multicrop/MultiCrop.h"
#include "platform/Paths.h"

namespace
{
// Modules are started, reset and ended in this order; a null function is skipped. An end function clears what it has
// released, so that it can run twice.
constexpr struct {
    const char *szModule;
    void (*pfnStart)();
    void (*pfnReset)();
    void (*pfnEnd)();
    bool bEndsAtUnload;
} MODULES[] = {
    {"device group", ReadDeviceGroup, nullptr, ClearDeviceGroup, true},
    {"orientation", StartOrientation, nullptr, EndOrientation, true},
    {"barcodes", StartBarcodeEngine, nullptr, EndBarcodeEngine, false},
    {"patch codes", pcrSetPrintInfo, nullptr, nullptr, false},
    {"WT pools", nullptr, nullptr, PoolFreeAll, true},
    {"machine-readable zones", [] { MRTDReaderInitialize(); }, nullptr, MRTDReaderTerminal, false},
    {"character networks", nullptr, nullptr, ReleaseNetworks, true},
    {"magnification", [] { IM_Initialize(platform::LibraryFolder()); }, nullptr, IM_Terminate, true},
    {"multi-stream", nullptr, nullptr, ReleaseStreams, true},
    {"multi-crop", nullptr, nullptr, ReleaseWaitingDocuments, true},
    {"crop", nullptr, ResetCrop, nullptr, true},
    {"form paper", nullptr, ResetFormPaper, nullptr, true},
    {"edge clean-up", nullptr, ResetEdgeCleanup, nullptr, true},
    {"JPEG crop", nullptr, ResetJpegCrop, nullptr, true},
    {"JPEG codec", StartJpeg, ResetJpeg, nullptr, true},
};
} // namespace

void StartModules()
{
    for (const auto &module : MODULES)
        if (module.pfnStart)
            module.pfnStart();
}

void ResetModules()
{
    for (const auto &module : MODULES)
        if (module.pfnReset)
            module.pfnReset();
}

void EndModules()
{
    for (const auto &module : MODULES)
        if (module.pfnEnd)
            module.pfnEnd();
}

void EndModulesAtUnload()
{
    for (const auto &module : MODULES)
        if (module.pfnEnd && module.bEndsAtUnload)
            module.pfnEnd();
}
