// A raster on its way through the crop engine. In a continuous scan the engine keeps the lines that followed a page as
// the beginning of the side's next. Callers of the JPEG crop hand that page in whole, so those lines are skipped here:
// as many as the engine really holds, and none where it is about to begin another run and forget them.
#include "api/crop/CropExports.h"
#include "api/crop/CropRequest.h"
#include "api/jpeg/Driver.h"
#include "base/Lifetime.h"
#include "base/Settings.h"

namespace jpegcrop
{
namespace
{
// What the pages of a run have in common.
struct RunKey {
    int nWidth = 0, nXRes = 0, nYRes = 0;
    Format format = Format::NONE;
    bool bBareSheet = false;

    bool operator==(const RunKey &) const = default;
};

// Of the pages that came through here. Under platform::LOCK_CROP.
constinit struct {
    int nPage = 0;
    RunKey sides[2];
} lastPages;

bool ContinuesRun(const NIDATA &ni, const PageInRun &place, const ConstPage &raster)
{
    if (place.nPage <= lastPages.nPage)
        lastPages = {};
    lastPages.nPage = place.nPage;
    const RunKey key = {raster.nWidth, ni.InImage.XRes, ni.InImage.YRes, raster.format,
                        (ni.OutImage.AutoCrop & AUTOCROP_NO_CARRIER_SHEET) != 0};
    return std::exchange(lastPages.sides[place.bRearSide], key) == key && place.Sheet() > 1 && nQMInitializeCount > 0;
}

int LinesToSkip(const NIDATA &ni, const ConstPage &raster)
{
    const std::optional<PageInRun> place = PlaceInRun(ni);
    const int nCarried = place && ContinuesRun(ni, *place, raster) ? CarriedLines(place->bRearSide) : 0;
    if (nCarried == 0 || ReadScannerSettings(ni.Model, "CDCResetSettings").value_or(0) != 0)
        return 0;
    if (nCarried < raster.nHeight)
        return nCarried;
    ResetCrop(); // nothing of the page would be left
    return 0;
}

// Up to so many of the following lines, as far apart as those of the page. None where they are of another kind.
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
    std::int32_t lRequestLines = 0;
    if (const Outcome analysed = INT_DeskewCropCont(page, {}, call.pDocInfo, lRequestLines); analysed.Failed())
        return analysed;
    PageBuffer rows;
    const Outcome fetched = FetchFollowing(call.following, raster, lRequestLines, rows);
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

    const platform::Hold busy(platform::LOCK_CROP);
    const Outcome outcome = call.frame.Guard(bInRun ? "DeskewCropCont" : "DeskewCrop", [&] {
        return bInRun ? CropInRun(call, raster, pResult, record)
                      : INT_DeskewCrop({call.frame, raster.pPixels, pResult, record}, call.pDocInfo).outcome;
    });
    if (outcome.Failed()) {
        ResetCrop();
        return outcome;
    }
    call.bEngineHasPage = true;
    call.ni.InImage.BackgroundColor = record.InImage.BackgroundColor;
    WriteResultSize(call.ni, int(record.OutImage.ImageWidth), int(record.OutImage.ImageHeight));
    return outcome;
}

void DropCarriedLines(bool bRearSide)
{
    const platform::Hold busy(platform::LOCK_CROP);
    if (CarriedLines(bRearSide) > 0)
        ResetCrop();
}
} // namespace jpegcrop
