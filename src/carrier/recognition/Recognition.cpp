// Which recogniser is asked when.
#include "carrier/recognition/TopEdge.h"

namespace carrier
{
namespace
{
constexpr LogForm SIDE_ENGINE = {LOG_INNER, "QMCarrierSheet_2D"};
constexpr int DARKEST_BACKING_FOR_BAR = 30; // up to this level the backing itself would pass for the bar

int TypeOneOrTwo(int nCarrierSheetType)
{
    return nCarrierSheetType == 0 || AsksFor(nCarrierSheetType, SHEET_TYPE_1) ? SHEET_TYPE_1 : SHEET_TYPE_2;
}
} // namespace

SheetSample SampleOfSide(const CDCStateBank &bank, bool nIsDuplex)
{
    const CDCInfo &info = bank.info;
    const CDCBacking &backing = bank.Backing();
    return {.luminance = info.Luminance(),
            .edges = info.Edges(),
            .top = info.nBorderPos[CDC_TOP],
            .nLeftX = info.nBorderPos[CDC_LEFT].x,
            .nRightX = info.nBorderPos[CDC_RIGHT].x,
            .dSkewAngle = bank.Results().dSkewAngle,
            .bFailed = bank.Results().nErrorFlag || !info.pSmpImageLum || !info.pEdgeOrigin,
            .backingLevel = backing.nDoGetBackground ? std::optional(backing.backgroundVal) : std::nullopt,
            .bRearOfDuplex = nIsDuplex && bank.in.IsRearSide};
}

Recognition RecognizeSheet(const SheetSample &given, int nCarrierSheetType, DocumentSize size,
                           const SheetPattern &known)
{
    SheetSample sample = given;
    Recognition answer = Unchanged(sample, known);
    const auto isTurnOf = [&](int nType, const char *szStep) {
        const int nCode = answer.pattern.IsCarrierSheet;
        if (answer.nMessage != MSG_SUCCESS || (nCode != SHEET_NONE && nCode != nType))
            return false;
        sample.top.y = answer.nTopY;
        QM_LOG(SIDE_ENGINE, "%s\n", szStep);
        return true;
    };
    if (isTurnOf(SHEET_TYPE_6, "cdcsCSRecognition_T6"))
        answer = cdcsCSRecognition_T6(sample, nCarrierSheetType, size, answer.pattern);
    if (isTurnOf(SHEET_TYPE_5, "cdcsCSRecognition_T5"))
        answer = cdcsCSRecognition_T5(sample, nCarrierSheetType, answer.pattern);
    const bool bBarIsHidden =
        AsksForBar(nCarrierSheetType) && sample.backingLevel.value_or(0) <= DARKEST_BACKING_FOR_BAR;
    if (!bBarIsHidden && isTurnOf(SHEET_NONE, "cdcsCSRecognition_T3T4"))
        answer = cdcsCSRecognition_T3T4(sample, nCarrierSheetType, answer.pattern);
    if (isTurnOf(answer.pattern.IsCarrierSheet == SHEET_TYPE_2 ? SHEET_TYPE_2 : SHEET_TYPE_1, "cdcsCSRecognition_T1T2"))
        answer = cdcsCSRecognition_T1T2(sample, TypeOneOrTwo(nCarrierSheetType), answer.pattern);
    return answer;
}
} // namespace carrier
