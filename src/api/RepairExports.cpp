// Repairing a page: punched holes, the shadow of a book's binding, colour fringes.
#include "api/ExportFrame.h"
#include "base/Settings.h"
#include "repair/BookScan.h"
#include "repair/ColorRegistration.h"
#include "repair/PunchHoles.h"

namespace
{
// As a background level, 255 sends BackingOf to the scanner settings. It does not ask for white
// itself, though white is what comes out where a setting is missing.
constexpr int BACKING_FROM_SETTINGS = 255;
// Stands in for a HoleSensitiveLevel of 0. The scale of PunchHoleRemoval reaches the same value at
// level 17.
constexpr int USUAL_SENSITIVE_LEVEL = 80;
// BookScanCorrection keeps these bits of the scan mode and drops the others, because RunModule
// uses the mode as the format of the source.
constexpr int BOOK_MODE_BITS = BWIMAGE | GRAYIMAGE | COLORIMAGE;

// An unknown scan mode passes here; the module refuses it.
bool BitsFitMode(const NIDATA &ni, int nMode)
{
    const int nBits = LayoutOf(FormatOfMode(nMode)).nBits;
    // A mode of 8 bits or more must agree with the record: a 24-bit mode with 8 recorded bits is
    // refused. Below 8 bits nothing is compared.
    return nBits < 8 || nBits == ni.InImage.BitsPerPixel;
}

// The checks that holes and books share, and the dump of the source between them.
Outcome CheckRequest(const ExportFrame &frame, const Export &call, std::uint8_t **pDes, int nMode, const char *szDump)
{
    const NIINIMAGE &in = frame.ni.InImage;
    if (!call.pSrc || !pDes) {
        QM_LOG_FROM(LOG_API, call.place, "Out: Error!!Illegal input buffer: pSrc=%p, pDes=%p\n",
                    static_cast<const void *>(call.pSrc), static_cast<void *>(pDes));
        return NO_BUFFER;
    }
    if (ScanModeOf(frame.ni) < GRAYIMAGE) {
        QM_LOG_FROM(LOG_API, call.place, "Out: Error!!Bad value: pNi->InImage.ScanMode=0x%d\n", in.ScanMode);
        return BAD_SCAN_MODE;
    }
    // The dump comes before the test of the bit depth, so a page refused for its depth has already
    // been dumped. A dump that fails ends the call.
    if (const Outcome dumped = frame.DumpSource(szDump, call.pSrc, WithoutOffset(frame.ni)); dumped.Failed())
        return dumped;
    if ((in.BitsPerPixel != 8 && in.BitsPerPixel != 24) || !BitsFitMode(frame.ni, nMode)) {
        QM_LOG_FROM(LOG_API, call.place, "Out: Error!!Bad value: pNi->InImage.BitsPerPixel=0x%d\n", in.BitsPerPixel);
        return BAD_BITS;
    }
    return SUCCESS;
}

struct Names {
    const char *szModule; // for the log of a fault
    const char *szSourceDump;
    const char *szResultDump = nullptr; // null: no page comes back
};

// module(source) gives 0 or an ERR_ code. The format of the source is the scan mode, whatever number that is.
template <class Module>
Outcome RunModule(ExportFrame &frame, const Export &call, std::uint8_t **pDes, int nMode, const Names &names,
                  Module module)
{
    // The source view is built after the checks have passed, so the module gets a page with a
    // buffer, a known depth and a depth that fits the mode.
    if (const Outcome checked = CheckRequest(frame, call, pDes, nMode, names.szSourceDump); checked.Failed())
        return checked;
    ConstPage src = frame.Source();
    src.format = Format(nMode);
    const Outcome outcome = frame.Guard(names.szModule, [&] { return module(src); });
    // A detection has no result dump and leaves here even on success, so OutImage keeps the size
    // it had. After a failure the size is not written either.
    if (outcome.Failed() || !names.szResultDump) {
        QM_LOG_FROM(LOG_API, call.place, "Out: Msg=%d, Status=%d, OutImage.ImageWidth=%d, OutImage.ImageHeight=%d\n",
                    outcome.lResult, outcome.lStatus, frame.ni.OutImage.ImageWidth, frame.ni.OutImage.ImageHeight);
        return outcome;
    }
    // The repaired page has the size of its source. *pDes is read from here on and not earlier,
    // since the module may have set it.
    WriteResultSize(frame.ni, src.nWidth, src.nHeight);
    frame.LogResult(*pDes);
    // A dump that fails becomes the outcome of the export, although the page itself is finished.
    return frame.Dump(names.szResultDump, PackedView(*pDes, src.nWidth, src.nHeight, src.format));
}

Outcome OfModule(int nResult)
{
    // The number from the module stays the result; SS_MODULEFAILED beside it tells the caller that
    // the module refused, not the checks before it.
    return {nResult, nResult == 0 ? 0 : SS_MODULEFAILED};
}

void LogArguments(const Export &call, std::uint8_t **pDes)
{
    QM_LOG_FROM(LOG_API, call.place, "In: pSrc=%p, pDes=%p, pNi=%p, pStatus=%p\n", static_cast<const void *>(call.pSrc),
                static_cast<void *>(pDes), static_cast<void *>(call.pNi), static_cast<void *>(call.pStatus));
}

// The colour behind the sheet, which shows through the holes. A level from 0 to 254 is a gray: 40
// gives {40, 40, 40}. At 255 each channel comes from its own setting, or is 255 if there is none.
Rgb BackingOf(const NIDATA &ni)
{
    const std::uint8_t byLevel = ni.InImage.BackgroundColor;
    if (byLevel != BACKING_FROM_SETTINGS)
        return {byLevel, byLevel, byLevel};
    const auto setting = [&](const char *szKey) {
        return std::uint8_t(ReadScannerSettings(ni.Model, szKey).value_or(255));
    };
    return {setting("PHRBackgroundColorR"), setting("PHRBackgroundColorG"), setting("PHRBackgroundColorB")};
}

// request(page, record) gives an Outcome.
template <class Request> int RunHoleExport(const Export &call, std::uint8_t **pDes, const Names &names, Request request)
{
    return ExportFrame::Run(call, [&](ExportFrame &frame) {
        const NIDATA &ni = frame.ni;
        LogArguments(call, pDes);
        QM_LOG_FROM(LOG_API, call.place, "In: BackgroundColor=%d\n", ni.InImage.BackgroundColor);
        return RunModule(frame, call, pDes, ScanModeOf(ni), names, [&](const ConstPage &src) {
            // The backing is looked up inside the module call, so the settings are not read for a
            // request that the checks refuse.
            return request(PunchedPage{src, ni.InImage.XRes, BackingOf(ni)}, ni);
        });
    });
}

// Takes colour pages alone and does its own checks instead of those of CheckRequest: first the
// mode, then the depth, then the stride. The size is written only after a success.
Outcome RegisterColors(ExportFrame &frame, const Export &call, std::uint8_t **pDes)
{
    const NIINIMAGE &in = frame.ni.InImage;
    if (in.ScanMode < COLORIMAGE) {
        QM_LOG_FROM(LOG_API, call.place, "out - SS_COLORONLY\n");
        return {ERR_BADVALUE, SS_COLORONLY};
    }
    const Format format = FormatOfSource(frame.ni);
    if (LayoutOf(format).nBits < 24 || !BitsFitMode(frame.ni, in.ScanMode))
        return BAD_BITS;
    // A row must hold all its pixels: 1000 pixels of 24 bits need at least 3000 bytes.
    if (in.BytesPerLine < BytesOfPixels(in.Pixel, format)) {
        QM_LOG_FROM(LOG_API, call.place, "out - SS_ILLEGALDATA\n");
        return BAD_DATA;
    }
    const ConstPage src = frame.Source();
    const Outcome outcome = DoColorRegistration(src, ResolutionOf(frame.ni), pDes);
    if (!outcome.Failed())
        WriteResultSize(frame.ni, src.nWidth, src.nHeight);
    return outcome;
}
} // namespace

// Nothing is written through pUnused, yet it must not be null, because the shared checks refuse a
// request without an output pointer.
int32_t PunchHoleDetection(const uint8_t *pSrc, uint8_t **pUnused, NIDATA *pNi, void *, int32_t *pStatus,
                           PHRHoleList *pHoleList)
{
    return RunHoleExport({LOG_HERE, pSrc, pNi, pStatus, {.bNeedsStatus = true}}, pUnused,
                         {"PunchHoleDetection:PHRMainHoleDetection", "PunchHole_in.tif"},
                         [&](const PunchedPage &punched, const NIDATA &) {
                             // The hole list is tested inside the module call, so a bad page is
                             // reported before a missing list.
                             return pHoleList ? OfModule(PHRMainHoleDetection(punched, pHoleList)) : NO_RECORD;
                         });
}

int32_t PunchHoleRepair(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *, int32_t *pStatus,
                        PHRHoleList *pHoleList)
{
    return RunHoleExport({LOG_HERE, pSrc, pNi, pStatus, {.bNeedsStatus = true}}, pDes,
                         {"PunchHoleRepair:PHRMainHoleRepair", "PunchHoleRepair_in.tif", "PunchHoleRepair_out.tif"},
                         [&](const PunchedPage &punched, const NIDATA &) {
                             // The holes come from the caller's list, such as PunchHoleDetection
                             // fills; nothing is searched for here.
                             return pHoleList ? OfModule(PHRMainHoleRepair(punched, pHoleList, pDes)) : NO_RECORD;
                         });
}

int32_t PunchHoleRemoval(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *, int32_t *pStatus)
{
    const Export call{LOG_HERE, pSrc, pNi, pStatus, {.bNeedsStatus = true}};
    return RunHoleExport(call, pDes, {"PunchHoleRemoval:PHRMain", "PunchHole_in.tif", "PunchHole_out.tif"},
                         [&](const PunchedPage &punched, const NIDATA &ni) {
                             const int nAsked = ni.OutImage.HoleSensitiveLevel;
                             QM_LOG_FROM(LOG_ENGINE, call.place, "In: pNi->OutImage.HoleSensitiveLevel=%d\n", nAsked);
                             // Level 0 stands for the usual 80. From 1 on, each level adds 5,
                             // starting at 0: level 1 gives 0, level 2 gives 5 and level 21 gives
                             // 100.
                             return OfModule(
                                 PHRMain(punched, nAsked == 0 ? USUAL_SENSITIVE_LEVEL : (nAsked - 1) * 5, pDes));
                         });
}

int32_t BookScanCorrection(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *, int32_t *pStatus)
{
    constexpr Names NAMES = {"BookScanCorrection:BSCMain", "QMBookScanCorrection_pSrc.tif",
                             "QMBookScanCorrection_pDes.tif"};
    const Export call{LOG_HERE, pSrc, pNi, pStatus, {.bNeedsStatus = true}};
    return ExportFrame::Run(call, [&](ExportFrame &frame) {
        const NIINIMAGE &in = frame.ni.InImage;
        LogArguments(call, pDes);
        // This line is logged before RunModule checks the request, so pDes may still be null here
        // and is tested before it is read.
        QM_LOG_FROM(LOG_API, call.place, "In: *pDes=%p, ImageWidth=%d, ImageHeight=%d, ColorMode=%d, BitsPerPixel=%d\n",
                    static_cast<void *>(pDes ? *pDes : nullptr), in.Pixel, in.Line, in.ScanMode, in.BitsPerPixel);
        return RunModule(frame, call, pDes, in.ScanMode & BOOK_MODE_BITS, NAMES,
                         [&](const ConstPage &src) { return OfModule(BSCMain(src, src.format, in.XRes, pDes)); });
    });
}

int32_t ColorRegistration(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, void *, int32_t *pStatus)
{
    // A missing pDes is refused like a missing source, before the record is looked at.
    const Export call{LOG_HERE, pDes ? pSrc : nullptr, pNi, pStatus, {.bSourceFirst = true, .noRecord = BAD_DATA}};
    return ExportFrame::Run(call, [&](ExportFrame &frame) { return RegisterColors(frame, call, pDes); });
}
