// What a record and the crop settings ask of the engine.
#pragma once

#include "api/crop/CropSettings.h"

struct PageInRun {
    bool bRearSide = false;
    bool bDuplex = false;
    bool bFirst = false; // of its side
};

// By InImage.ScanType and CurPages; nothing for a scan type that is not sheet-fed.
std::optional<PageInRun> PlaceInRun(const NIDATA &ni);

// For OutImage.Rotate that goes by the print, the angle is left 0.
CDCRequest CropRequestOf(const NIDATA &ni, const CropSettings &settings, const PageInRun &place);

// The corrections to the steps that are measured on the backing: larger where that is not uniform.
CDCBackingSteps BackingStepsOf(const NIDATA &ni, const CropSettings &settings);

constexpr bool TurnsByPrint(const NIDATA &ni)
{
    return ni.OutImage.Rotate == ROTATE_DESKEW_BY_PRINT || ni.OutImage.Rotate == ROTATE_BY_PRINT;
}

bool WantsFixedSize(const NIDATA &ni);

// What really comes out: gray stays gray, and colour stays colour, whatever OutImage.OutMode says. Where that
// has no say, the scan mode has; if it contradicts InImage.BitsPerPixel, the read-out refuses the page.
Format CroppedFormatOf(const NIDATA &ni);
// The result of a crop, by the size that it has left in the record.
ConstPage CroppedPageOf(const std::uint8_t *pPixels, const NIDATA &ni);
