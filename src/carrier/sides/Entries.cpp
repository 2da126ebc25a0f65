// The analysis and the two read-outs as the library's caller sees them: checks, result and status.
#include "carrier/sides/SideEngine.h"

namespace carrier
{
namespace
{
constexpr char ANALYSIS[] = "m2sCarrierSheet_2D"; // in the log

constexpr MessageOutcome SIDE_OUTCOMES[] = {
    {CDC_TOOSMALL, NOTHING_FOUND},           {CDC_NOEDGE, NOTHING_FOUND}, {MSG_FAILURE, FAULTED},
    {MSG_NOTSUPPORT, UNSUPPORTED_SCAN_MODE}, {MSG_LOWMEMORY, NO_MEMORY},  {MSG_NULLPOINTER, NO_RECORD},
};

void LogSheetSettings(const CDCSSettings &sheet, const char *szEntry)
{
    const CarrierRequest &asked = sheet.asked;
    const MergeOptions merge = asked.merge.value_or(MergeOptions());
    QM_LOG_VALUES(LOG_STEP, szEntry, "In", LOGGED_FIELD(sheet, nIsDuplex), LOGGED_FIELD(sheet, CarrierSheetType),
                  LOGGED_FIELD(asked, nCheckCarrierSheet), LOGGED_FIELD(asked, nIsA5Sheet),
                  LOGGED_FIELD(asked, nIsNotTopAlignedDoc), {"nIsMergeMode", asked.merge.has_value()},
                  LOGGED_FIELD(merge, nIsVerticalMerge), LOGGED_FIELD(merge, nDisableSideRecognize),
                  LOGGED_FIELD(merge, nDoSideInvert), LOGGED_FIELD(merge, nFrontRotateAngle),
                  LOGGED_FIELD(merge, nRearRotateAngle), LOGGED_FIELD(merge, nFrontVerticalNoFlip),
                  LOGGED_FIELD(merge, nGetRotateAngle));
}

CDCAnswer m2sCarrierSheet_2D(const ConstPage &page, const CropRequest &request, const CarrierRequest &carrier,
                             const CDCRequest &asked)
{
    LogScope scope(LOG_STEP, LOG_HERE, MESSAGES);
    cdcLogPage(page, request.resolution, ANALYSIS);
    CDCSSettings sheet = {carrier, request.place.bDuplex, cdcEngine().CarrierSheetType, true};
    sheet.asked.nIsNotTopAlignedDoc |= SettingsOfRun().bNotTopAlignedDoc;
    CDCAnswer answer = {cdcCheckPage(page, request.resolution)};
    if (answer.outcome.Failed()) {
        cdcWrongParameters(LOG_HERE);
    } else {
        answer.found = AnalyseSide(page, request.resolution, asked, sheet, ANALYSIS);
        answer.outcome = OutcomeOfSide(answer.found.nMessage);
    }
    cdcClearOneShotModes();
    TheState().lM2SDstWidth = answer.found.nOutWidth;
    TheState().lM2SDstHeight = answer.found.nOutHeight;
    cdcLogAnswer(answer, ANALYSIS);
    scope.Out(answer.outcome.lResult);
    return answer;
}

// ---- The read-outs

Outcome OutcomeOfReadOut(int nMessage)
{
    return nMessage == CDC_NOOUTPUT ? ENGINE_FAILED : OutcomeOfCrop(nMessage);
}

Outcome CheckReadOut(const CropReadRequest &request, std::uint8_t **pDes, const LogPlace &entry)
{
    if (TheState().lM2SDstWidth < 1 || TheState().lM2SDstHeight < 1) {
        NoOutputImage(entry);
        return MODULE_FAILED;
    }
    Outcome checked = cdcCheckReadRequest(request, pDes, entry.szFunction);
    if (!checked.Failed() && !IsOutputFormatKnown(request))
        checked = UNSUPPORTED_SCAN_MODE;
    if (checked.Failed())
        cdcWrongParameters(entry);
    return checked;
}

CropReadAnswer m2sCSReadImage_2D(const CropReadRequest &request, std::uint8_t **pDes)
{
    const CDCStateBank &bank = cdcEngine().carrierSheetBank;
    if (!request.page || request.page.nHeight < 1 || request.page.nBytesPerLine < 1) {
        cdcWrongParameters(LOG_HERE);
        return {NO_RECORD};
    }
    if (const Outcome checked = CheckReadOut(request, pDes, LOG_HERE); checked.Failed())
        return {checked};
    if (request.IsRearSide != bank.in.IsRearSide)
        return {OutcomeOfReadOut(WrongCallingSequence(LOG_HERE))};
    const RowsToRead rows = MakeRowsToRead(request, "Wrong parameters");
    if (!rows.bMade)
        return {NO_MEMORY};
    CallersImage result(request, pDes);
    if (const Outcome made = result.MakeCanvas(TheState().lM2SDstWidth, TheState().lM2SDstHeight,
                                               !TheState().nIsPassThrough && MayShrink(bank));
        made.Failed())
        return {made};
    QM_LOG(LOG_ENGINE, "QMReadCDCSImage_2D\n");
    const MemoryWatch memory;
    const CDCImage image = QMReadCDCSImage_2D(rows.page, rows.following, result.Canvas());
    const Outcome outcome = memory.RanOut() ? NO_MEMORY : OutcomeOfReadOut(image.nMessage);
    return outcome.Failed() ? CropReadAnswer{outcome} : result.HandOver(image);
}

template <class Read> CropReadAnswer LoggedReadOut(const CropReadRequest &request, const LogPlace &entry, Read read)
{
    LogScope scope(LOG_STEP, entry, MESSAGES);
    cdcLogReadRequest(request, entry.szFunction);
    const CropReadAnswer answer = read();
    if (answer.outcome.Failed()) {
        QM_LOG_FROM(LOG_STEP, entry, "Reset CDCS function.\n");
        QMResetCDCS();
    }
    cdcClearOneShotModes();
    cdcLogReadAnswer(answer, entry.szFunction);
    scope.Out(answer.outcome.lResult);
    return answer;
}
} // namespace

CDCContResult AnalyseSide(const ConstPage &page, Resolution resolution, CDCRequest request, const CDCSSettings &sheet,
                          const char *szEntry)
{
    LogSheetSettings(sheet, szEntry);
    cdcCompleteRequest(request, szEntry);
    cdcAdjustEdgeFill(request.settings, {}, szEntry); // the shadows do not count here
    const RowTable rows = MakeRowTable(page);
    if (!rows)
        return {.nMessage = cdcNoMemory(LOG_HERE, page.nHeight * sizeof(void *)), .origin = {}};
    QM_LOG_AS(LOG_ENGINE, szEntry, "QMCarrierSheet_2D\n");
    return QMCarrierSheet_2D(sheet, request.settings, request.side, rows, resolution);
}

Outcome OutcomeOfSide(int nMessage)
{
    return OutcomeOf(nMessage, SIDE_OUTCOMES, nMessage < MSG_SUCCESS ? BAD_DATA : SUCCESS);
}

CropReadAnswer HandOutMergedImage(const CropReadRequest &request, std::uint8_t **pDes, Outcome (*pfnOutcomeOf)(int),
                                  const char *szEntry)
{
    const CSMergeLayout &layout = TheState().layout;
    CallersImage result(request, pDes);
    if (const Outcome made = result.MakeCanvas(layout.nWidth, layout.nHeight, false); made.Failed())
        return {made};
    QM_LOG_AS(LOG_ENGINE, szEntry, "QMReadCDCSMergeImage\n");
    const MemoryWatch memory;
    const CDCImage image = QMReadCDCSMergeImage(result.Canvas());
    const Outcome outcome = memory.RanOut() ? NO_MEMORY : pfnOutcomeOf(image.nMessage);
    if (outcome.Failed())
        return {outcome};
    CropReadAnswer answer = result.HandOver(image);
    answer.outcome = outcome;
    return answer;
}
} // namespace carrier

using namespace carrier;

CropAnswer m2sCarrierSheet(const ConstPage &page, const CropRequest &request, const CarrierRequest &carrier)
{
    return AnalyseInRun(request, cdcEngine().carrierSheetBank,
                        [&](const CDCRequest &asked) { return m2sCarrierSheet_2D(page, request, carrier, asked); });
}

int m2sCarriedLinesAbove(const ConstPage &page, const CropRequest &request)
{
    // A page that is passed through comes out from its own first row on.
    return request.bCrop || request.bDeskew ? CarriedLinesInBank(page, request, cdcEngine().carrierSheetBank) : 0;
}

CropReadAnswer m2sCSReadImage(const CropReadRequest &request, std::uint8_t **pDes)
{
    return LoggedReadOut(request, LOG_HERE, [&] { return m2sCSReadImage_2D(request, pDes); });
}

CropReadAnswer m2sCSReadMergedImage(const CropReadRequest &request, std::uint8_t **pDes)
{
    const LogPlace entry = LOG_HERE;
    return LoggedReadOut(request, entry, [&] {
        const Outcome checked = CheckReadOut(request, pDes, entry);
        return checked.Failed() ? CropReadAnswer{checked}
                                : HandOutMergedImage(request, pDes, OutcomeOfReadOut, entry.szFunction);
    });
}
