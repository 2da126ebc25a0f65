// From the fields of a record to the requests of the crop module.
#include "api/crop/CropRequest.h"

#include "analysis/orientation/Orientation.h"
#include "api/OrientationExports.h"
#include "base/Log.h"
#include "base/MemoryWatch.h"
#include "image/Record.h"

#include <algorithm>
#include <charconv>

namespace
{
struct Rotation {
    bool bDeskew;
    int nAngle;
};

// By OutImage.Rotate.
constexpr Rotation ROTATIONS[] = {{false, 0}, {true, 0}, {true, 0}, {true, 90}, {true, 270}, {true, 180}};

// Reads four hexadecimal digits; any other character counts as 0.
std::uint16_t HexadecimalId(const char *pDigits)
{
    unsigned unId = 0;
    for (const char *pDigit = pDigits; pDigit < pDigits + 4; ++pDigit) {
        unsigned unDigit = 0;
        std::from_chars(pDigit, pDigit + 1, unDigit, 16);
        unId = unId * 16 + unDigit;
    }
    return std::uint16_t(unId);
}

template <class Bands> EdgeBands<int> BandsOf(const Bands bands)
{
    return {bands.Top, bands.Left, bands.Right, bands.Bottom};
}

Rgb FillColorOf(const NIDATA &ni)
{
    const NIOUTIMAGE &out = ni.OutImage;
    if (ni.InImage.BitsPerPixel > 8)
        return {out.Color.BackgroundColorR, out.Color.BackgroundColorG, out.Color.BackgroundColorB};
    const std::uint8_t byLevel = !IsBlackAndWhite(ni)           ? out.Gray.BackgroundColor
                                 : out.BW.BackgroundColor > 127 ? 255
                                                                : 0;
    return {byLevel, byLevel, byLevel};
}
} // namespace

std::optional<PageInRun> PlaceInRun(const NIDATA &ni)
{
    const int nPage = std::max<int>(ni.InImage.CurPages, 1);
    switch (ni.InImage.ScanType) {
    case SIMPLEX:
    case SIMPLEXREAR:
        return PageInRun{.nPage = nPage, .bRearSide = ni.InImage.ScanType == SIMPLEXREAR};
    case DUPLEX:
        return PageInRun{.nPage = nPage,
                         .bRearSide = nPage % 2 == 0,
                         .bDuplex = true,
                         .bPaired = !(ni.OutImage.AutoCrop & AUTOCROP_SIDES_APART)};
    default:
        return std::nullopt;
    }
}

EdgeTreatment EdgeTreatmentOf(const NIDATA &ni)
{
    return {.unModes = ni.OutImage.EdgeCleanup,
            .bands = BandsOf(ni.OutImage.Edge),
            .fill = FillColorOf(ni),
            .nBacking = ni.InImage.BackgroundColor,
            .nFactorLevel = ni.OutImage.EdgeAutoModeFactor};
}

CropRequest CropRequestOf(const NIDATA &ni, const PageInRun &place)
{
    const NIOUTIMAGE &out = ni.OutImage;
    const Rotation rotation = ROTATIONS[out.Rotate < std::size(ROTATIONS) ? out.Rotate : 0];
    return {.resolution = ResolutionOf(ni),
            .place = place,
            .szModel = ni.Model,
            .wVID = HexadecimalId(ni.Model + 4),
            .wPID = HexadecimalId(ni.Model),
            .bCrop = (out.AutoCrop & AUTOCROP_CROP) != 0,
            .bDeskew = rotation.bDeskew,
            .bWithinImage = (out.AutoCrop & AUTOCROP_WITHIN_IMAGE) && out.Rotate == ROTATE_NONE,
            .nAngle = rotation.nAngle,
            .widening = BandsOf(out.AdjCrop),
            .unBackingType = ni.InImage.BackgroundType,
            .unBadPixels = out.BadPixelRemoval,
            .edges = EdgeTreatmentOf(ni)};
}

void LogCropFields(const NIOUTIMAGE &out, const char *szExport)
{
    QM_LOG_AS(LOG_API, szExport,
              "In: pNi->OutImage.AutoCrop=0x%02X, pNi->OutImage.Rotate=%d, pNi->OutImage.BadPixelRemoval=0x%02X\n",
              out.AutoCrop, out.Rotate, out.BadPixelRemoval);
    QM_LOG_AS(LOG_API, szExport, "In: pNi->OutImage.Merge2Side=0x%02X\n", out.Merge2Side);
    QM_LOG_AS(LOG_API, szExport, "In: pNi->OutImage.EdgeCleanup=0x%02X, pNi->OutImage.EdgeAutoModeFactor=%d\n",
              out.EdgeCleanup, out.EdgeAutoModeFactor);
    QM_LOG_AS(LOG_API, szExport,
              "In: pNi->OutImage.Edge.Top=%d, pNi->OutImage.Edge.Left=%d, pNi->OutImage.Edge.Right=%d, "
              "pNi->OutImage.Edge.Bottom=%d\n",
              out.Edge.Top, out.Edge.Left, out.Edge.Right, out.Edge.Bottom);
}

Outcome FindAngleOfPrint(const ConstPage &source, const NIDATA &ni, const char *szExport, std::optional<int> &angle)
{
    if (!TurnsByPrint(ni) || !HasOrientationEngine())
        return SUCCESS;
    QM_LOG_AS(LOG_STEP, szExport, "AO: DetectAngle In\n");
    const MemoryWatch memory;
    const DetectedAngle detected = DetectAngle(source, OrientationRequestOf(ni, AngleType::WHOLE_DEGREES));
    QM_LOG_AS(LOG_STEP, szExport, "AO: DetectAngle Out\n");
    if (detected.Found())
        angle = -(detected.lCode / ANGLE_CODES_PER_DEGREE % 360);
    return detected.outcome == FAULTED ? FAULTED : memory.RanOut() ? NO_MEMORY : SUCCESS;
}

bool WantsFixedSize(const NIDATA &ni)
{
    const NIOUTIMAGE &out = ni.OutImage;
    if (!(out.AutoCrop & AUTOCROP_FIXED_SIZE))
        return false;
    if (out.ImageWidth && out.ImageHeight)
        return true;
    QM_LOG(LOG_API, "Warning!!Wrong parameter settings. pNi->OutImage.ImageWidth=%d, pNi->OutImage.ImageHeight=%d\n",
           out.ImageWidth, out.ImageHeight);
    QM_LOG(LOG_API, "Warning!!Disable fix size cropping mode.\n");
    return false;
}

Format CroppedFormatOf(const NIDATA &ni)
{
    const auto isColor = [](Format format) { return LayoutOf(format).nBits > 8; };
    const Format scanned = FormatOfMode(ni.InImage.ScanMode), wanted = FormatOfMode(ni.OutImage.OutMode);
    if (isColor(FormatOfSource(ni)) && isColor(wanted))
        return wanted;
    return isColor(scanned) ? scanned : Format::GRAY;
}

ConstPage CroppedPageOf(const std::uint8_t *pPixels, const NIDATA &ni)
{
    return PackedView(pPixels, int(ni.OutImage.ImageWidth), int(ni.OutImage.ImageHeight), CroppedFormatOf(ni));
}
