// What a record asks of the crop module.
#pragma once

#include "crop/Crop.h"
#include "image/Record.h"

#include <optional>

// By InImage.ScanType and CurPages; nothing for a scan type that is not sheet-fed.
std::optional<PageInRun> PlaceInRun(const NIDATA &ni);

// The request points into the record, which must outlive it. If OutImage.Rotate asks for a turn by the print, the angle
// is left 0.
CropRequest CropRequestOf(const NIDATA &ni, const PageInRun &place);

EdgeTreatment EdgeTreatmentOf(const NIDATA &ni);

constexpr bool IsBlackAndWhite(const NIDATA &ni)
{
    return ni.InImage.BitsPerPixel == 1 || ScanModeOf(ni) == BWIMAGE;
}

constexpr bool TurnsByPrint(const NIDATA &ni)
{
    return ni.OutImage.Rotate == ROTATE_DESKEW_BY_PRINT || ni.OutImage.Rotate == ROTATE_BY_PRINT;
}

// If the record asks for a turn by the print and the print's direction is found, sets the angle that turns it upright.
// Otherwise the angle stays as it is.
Outcome FindAngleOfPrint(const ConstPage &source, const NIDATA &ni, const char *szExport, std::optional<int> &angle);

void LogCropFields(const NIOUTIMAGE &out, const char *szExport);

bool WantsFixedSize(const NIDATA &ni);

// The format of the result. Gray stays gray and colour stays colour; OutImage.OutMode only chooses among the layouts of
// colour. Otherwise the scan mode decides, and if that contradicts InImage.BitsPerPixel the read-out refuses the page.
Format CroppedFormatOf(const NIDATA &ni);
// The result of a crop, by the size that it has left in the record.
ConstPage CroppedPageOf(const std::uint8_t *pPixels, const NIDATA &ni);
