// Takes a decoded page through the crop engine. In a continuous scan the engine keeps the lines that followed a page as
// the beginning of the side's next page. Callers of the JPEG crop hand that page in whole, so the lines that the engine
// will put above it are skipped here.
#include "api/crop/CarrierRequest.h"
#include "api/crop/CropExports.h"
#include "api/crop/CropRequest.h"
#include "api/jpeg/Driver.h"

namespace jpegcrop
{
namespace
{
int LinesToSkip(const NIDATA &ni, const ConstPage &raster)
{
    const std::optional<PageInRun> place = PlaceInRun(ni);
    if (!place)
        return 0;
    const int nCarried =
        (MayShowCarrierSheet(ni) ? m2sCarriedLinesAbove : CarriedLinesAbove)(raster, CropRequestOf(ni, *place));
    if (nCarried < raster.nHeight)
        return nCarried;
    ResetCrop(); // nothing of the page would be left
    return 0;
}

// Copies or decodes up to nLines of the following lines, with the stride of the page. Lines of another width or depth
// are ignored.
Outcome FetchFollowing(const FollowingLines &following, const ConstPage &page, int nLines, PageBuffer &rows)
{
    JpegImageInfo offered = {{following.rows.nWidth, following.rows.nHeight, following.rows.format, {}}};
    if (nLines < 1 || (following.bJpeg ? following.stream.empty() : !following.rows))
        return SUCCESS;
    if (following.bJpeg)
        if (const Outcome read = jpgGetJFIFImageInfo(following.stream, offered); read.Failed())
            return read;
    nLines = std::min(nLines, offered.nHeight);
    if (nLines < 1 || offered.nWidth != page.nWidth || LayoutOf(offered.format).nBits < 8 ||
        (offered.format == Format::GRAY) != (page.format == Format::GRAY) ||
        (following.bJpeg && offered.format != page.format))
        return SUCCESS;
    if (!(rows.block = MakeRows<std::uint8_t>(nLines, page.nBytesPerLine)))
        return NO_MEMORY;
    static_cast<Page &>(rows) = {rows.block.get(), page.nWidth, nLines, page.nBytesPerLine, page.format};
    if (following.bJpeg)
        return DecodeInto(following.stream, rows);
    const ConstPage given = following.rows.Region(0, 0, page.nWidth, nLines);
    ReadEveryPage(given.pPixels, given.Extent());
    CopyColors(given, rows);
    return SUCCESS;
}

Outcome CropInRun(const OutputCall &call, const ConstPage &raster, std::uint8_t **pResult, NIDATA &record)
{
    const int nSkipped = LinesToSkip(record, raster);
    record.InImage.Line -= std::uint32_t(nSkipped);
    const CropCall page = {call.frame, raster.Row(nSkipped), pResult, record};
    SheetFound sheet;
    if (const Outcome analysed = INT_DeskewCropCont(page, {}, call.pDocInfo, sheet); analysed.Failed())
        return analysed;
    PageBuffer rows;
    const Outcome fetched = FetchFollowing(call.following, raster, sheet.lRequestLines, rows);
    if (fetched.Failed())
        return fetched;
    return WithDamage(INT_GetDeskewCropContImage(page, rows.pPixels, rows.nHeight), fetched == JPEG_DAMAGED);
}
} // namespace

Outcome CropRaster(const OutputCall &call, const ConstPage &raster, Format format, std::uint8_t **pResult)
{
    NIDATA record = call.ni;
    record.InImage.ScanMode = std::uint8_t(ScanModeOf(record));
    record.InImage.BytesPerLine = std::uint32_t(raster.nBytesPerLine);
    record.OutImage.OutMode = std::uint16_t(format);
    const bool bInRun = call.lIsContScan && record.InImage.ScanType != FLATBED;

    const LogPlace place = {__FILE_NAME__, __LINE__, bInRun ? "DeskewCropCont" : "DeskewCrop"};
    const Outcome outcome = RunOnCropEngine(call.frame, place, [&] {
        return bInRun ? CropInRun(call, raster, pResult, record)
                      : INT_DeskewCrop({call.frame, raster.pPixels, pResult, record}, call.pDocInfo).outcome;
    });
    if (outcome.Failed())
        return outcome;
    call.bEngineHasPage = true;
    call.ni.InImage.BackgroundColor = record.InImage.BackgroundColor;
    WriteResultSize(call.ni, int(record.OutImage.ImageWidth), int(record.OutImage.ImageHeight));
    return outcome;
}

bool FrontIsWaiting(const NIDATA &ni)
{
    if (!IsRearSide(ni) || !AsksForMerge(ni))
        return false;
    const platform::Hold busy(platform::LOCK_CROP);
    return IsMergedPage(ni);
}

void DropCarriedLines(bool bRearSide)
{
    const platform::Hold busy(platform::LOCK_CROP);
    if (CarriedLines(bRearSide) > 0)
        ResetCrop();
}
} // namespace jpegcrop
