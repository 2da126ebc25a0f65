// Both sides of a sheet in one call: the side engine runs on the front and on the rear, and the merged image is read.
#include "carrier/merge/TwoSides.h"

#include "base/Lifetime.h"
#include "base/Version.h"
#include "carrier/sides/SideEngine.h"

namespace carrier
{
namespace
{
constexpr char ENTRY[] = "m2sMergeTwoSides_2D"; // in the log

constinit std::optional<CropSettings> keptSettings; // under platform::LOCK_CROP

// Gives whether the sheet begins a run. From the second run on, the request alone says what is done about bad pixels.
bool TakeSettings(const CropRequest &request)
{
    const bool bFirstOfProcess = !keptSettings;
    const bool bFirst = bFirstOfProcess || request.place.Sheet() == 1 || nQMInitializeCount <= 0;
    if (bFirstOfProcess) {
        keptSettings = ReadMergeSettings(request);
        m2sSetCarrierSheetType(true, keptSettings->unCarrierSheetType);
    } else if (bFirst && IsVersionAtLeast() > 0) {
        keptSettings->bFillBadPixels = request.unBadPixels & BADPIXELS_FILL;
        for (CropSideSettings &side : keptSettings->side)
            side.bBadPixelsAdaptive = request.unBadPixels & BADPIXELS_ADAPTIVE;
    }
    if ((request.unBackingType | keptSettings->byBackgroundType) & BACKING_NONUNIFORM)
        keptSettings->bUseBackgroundLum = false; // for good: it is the scanner that is so
    return bFirst || keptSettings->bEveryPageIsFirst;
}

Outcome AnalyseBothSides(const TwoSides &sides, CropRequest request, const CarrierRequest &carrier, bool bFirst)
{
    CDCSSettings sheet = {carrier, true, cdcEngine().CarrierSheetType};
    sheet.asked.nIsNotTopAlignedDoc |= keptSettings->bNotTopAlignedDoc;
    const MemoryWatch memory;
    for (const CDCSide side : {CDC_FRONT, CDC_REAR}) {
        request.place.bRearSide = side;
        const CDCRequest asked = EngineRequestOf(request, *keptSettings, bFirst);
        TuneEngine(request, *keptSettings, asked.settings);
        const CDCContResult found =
            AnalyseSide(side ? sides.rear : sides.front, request.resolution, asked, sheet, ENTRY);
        QM_LOG_AS(LOG_STEP, ENTRY, "Out: *plBadPixelsCount%c=%d\n", "AB"[side], found.nBadPixels);
        if (memory.RanOut() || found.nMessage < MSG_SUCCESS)
            return memory.RanOut() ? NO_MEMORY : OutcomeOfSide(found.nMessage);
    }
    return SUCCESS;
}

CropReadAnswer m2sMergeTwoSides_2D(const TwoSides &sides, const CropRequest &request, const CarrierRequest &carrier,
                                   const CropReadRequest &output, std::uint8_t **pDes)
{
    const bool bFirst = TakeSettings(request);
    cdcLogPage(sides.front, request.resolution, ENTRY);
    Outcome outcome = sides.rear ? cdcCheckPage(sides.front, request.resolution) : NO_RECORD;
    if (!outcome.Failed() && !IsOutputFormatKnown(output))
        outcome = BAD_DATA;
    if (outcome.Failed()) {
        cdcWrongParameters(LOG_HERE);
        return {outcome};
    }
    outcome = AnalyseBothSides(sides, request, carrier, bFirst);
    if (outcome.Failed() || (outcome = cdcCheckReadRequest(output, pDes, ENTRY)).Failed())
        return {outcome};
    return HandOutMergedImage(output, pDes, OutcomeOfSide, ENTRY);
}
} // namespace

void ForgetMergeSettings()
{
    keptSettings.reset();
}
} // namespace carrier

using namespace carrier;

CropReadAnswer m2sMergeTwoSides(const TwoSides &sides, CropRequest request, const CarrierRequest &carrier,
                                CropReadRequest output, std::uint8_t **pDes)
{
    LogScope scope(LOG_STEP, LOG_HERE, MESSAGES);
    // Sides that are not both cut out and straight would show backing in the middle of the image.
    const bool bCutOut = request.bCrop && request.bDeskew;
    request.modes = {.bWholePage = true, .bSwitchBackground = !bCutOut};
    request.place.bPaired &= bCutOut;
    // The result may be meant to take the place of either side.
    output.page = Overlap(sides.rear, PackedView(*pDes, 1, 1)) ? sides.rear : sides.front;
    output.resolution = request.resolution;

    const CropReadAnswer answer = m2sMergeTwoSides_2D(sides, request, carrier, output, pDes);
    for (CDCSideSettings &side : cdcEngine().side)
        side.nSideOrderFlag = !answer.outcome.Failed() && !keptSettings->bEveryPageIsFirst;
    cdcClearOneShotModes();
    cdcLogReadAnswer(answer, ENTRY);
    scope.Out(answer.outcome.lResult);
    return answer;
}
