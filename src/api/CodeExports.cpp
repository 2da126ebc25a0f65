// Patch codes and barcodes.
#include "api/ExportFrame.h"
#include "marks/Barcode.h"
#include "marks/PatchCode.h"

namespace
{
constexpr LogForm PATCH_CODE = {LOG_API, "PatchCode"};

Outcome ReadPatchSheet(const ExportFrame &frame, const std::uint8_t *pSrc)
{
    if (!pSrc) {
        QM_LOG(PATCH_CODE, "Error!!Illegal input buffer: pSrc=%p\n", nullptr);
        return NO_BUFFER;
    }
    return frame.Guard("PatchCode:pcrPatchCodeReader",
                       [&] { return pcrPatchCodeReader(frame.Source(), ResolutionOf(frame.ni)); });
}

Outcome DrawPatchSheet(ExportFrame &frame, std::int32_t lType, std::uint8_t **pDes)
{
    if (!pDes) {
        QM_LOG(PATCH_CODE, "Error!!Illegal input buffer: pDes=%p\n", nullptr);
        return NO_BUFFER;
    }
    NIDATA &ni = frame.ni;
    // An OutMode of 0 takes the mode of the scan. As ni is the frame's record, the caller gets the
    // filled-in mode back.
    if (ni.OutImage.OutMode == 0)
        ni.OutImage.OutMode = std::uint16_t(ScanModeOf(ni));
    // Size, format and resolution of the drawn sheet come from InImage. OutMode has no say in the
    // pixels, even when the caller set it.
    const PatchSheet sheet = {lType, int(ni.InImage.Pixel), int(ni.InImage.Line), FormatOfSource(ni), ResolutionOf(ni)};
    const Outcome outcome = frame.Guard("PatchCode:pcrPatchCodeCreator", [&] {
        const DrawnSheet drawn = pcrPatchCodeCreator(sheet, pDes);
        if (sheet.format == Format::BW)
            ni.OutImage.BW.BytesPerLine = std::uint16_t(drawn.nBytesPerLine);
        // Written before the drawing's outcome is looked at, so a failure that the creator returns
        // still leaves the sheet's size in the record.
        WriteResultSize(ni, sheet.nWidth, sheet.nHeight);
        return drawn.outcome;
    });
    // Past this point *pDes is taken to hold a whole sheet, which the dump reads.
    if (outcome != SUCCESS)
        return outcome;
    QM_LOG(PATCH_CODE, "Out: *pDes=%p\n", static_cast<void *>(*pDes));
    return frame.Dump("QMPCR_XXXX_pDes.tif", PackedView(*pDes, sheet.nWidth, sheet.nHeight, sheet.format));
}

bool LiesWithin(std::int32_t lFrom, std::int32_t lSize, std::uint32_t unExtent)
{
    // A size of -1 passes whatever the start is. Otherwise the part must end inside the extent:
    // from 100, a size of 50 fits an extent of 150 and 51 does not. The sum is taken in 64 bits,
    // because 2147483647 + 1 would overflow a 32-bit one.
    return lSize == -1 || (lFrom >= 0 && lSize >= 0 && std::int64_t(lFrom) + lSize <= unExtent);
}
} // namespace

int32_t PatchCode(const uint8_t *pSrc, uint8_t **pDes, NIDATA *pNi, const int32_t *plCreateType, int32_t *pStatus)
{
    const Export call{LOG_HERE, pSrc, pNi, pStatus, {.bRegion = true, .szSourceDump = "QMPCR_XXXX_pSrc.tif"}};
    return ExportFrame::Run(call, [&](ExportFrame &frame) -> Outcome {
        QM_LOG(PATCH_CODE, "In: pSrc=%p, pDes=%p, pNi=%p, plCreateType=%p\n", static_cast<const void *>(pSrc),
               static_cast<void *>(pDes), static_cast<void *>(pNi), static_cast<const void *>(plCreateType));
        // No type, or one that IsPatchType refuses, becomes 0 and means reading a sheet; a known
        // type means drawing one. The pointer is read inside the body, so a fault on it is caught
        // by the frame.
        const std::int32_t lAsked = plCreateType ? *plCreateType : 0, lType = IsPatchType(lAsked) ? lAsked : 0;
        const Outcome outcome = lType ? DrawPatchSheet(frame, lType, pDes) : ReadPatchSheet(frame, pSrc);
        QM_LOG(PATCH_CODE, "Out: CreateType=%d, OutImage.ImageWidth=%d, OutImage.ImageHeight=%d\n", lType,
               frame.ni.OutImage.ImageWidth, frame.ni.OutImage.ImageHeight);
        return outcome;
    });
}

int32_t BarcodeDetection(const uint8_t *pSrc, BarcodeResultList **ppList, NIDATA *pNi, const BarcodeArea *pArea,
                         int32_t *pStatus)
{
    // The frame takes the lock before it reads the record and holds it until the record is written
    // back, so calls of this export run one at a time.
    const Export call{LOG_HERE, pSrc, pNi, pStatus, {.bSourceFirst = true, .lock = platform::LOCK_BARCODE}};
    return ExportFrame::Run(call, [&](ExportFrame &frame) -> Outcome {
        if (!pArea)
            return NO_RECORD;
        NIDATA &ni = frame.ni;
        // The area is copied before the checks, so the values checked are the ones handed to the
        // engine, even if the caller's own change meanwhile.
        const BarcodeArea area = *pArea;
        if (!LiesWithin(area.X, area.Pixel, ni.InImage.Pixel) || !LiesWithin(area.Y, area.Line, ni.InImage.Line))
            return BAD_DATA;
        if (FormatOfSource(ni) == Format::NONE)
            return BAD_BITS;
        // A fault in the barcode engine is reported as success: callers treat the page as one without barcodes.
        const auto recognize = [&] { return RecognizeBarcode({frame.Source(), ResolutionOf(ni), area, &ni}, ppList); };
        return frame.Guard("BarcodeDetection", recognize, SUCCESS);
    });
}
