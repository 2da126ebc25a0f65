// What the module keeps from the front of a sheet to its rear, and from an analysis to its read-out. Only the holder of
// platform::LOCK_CROP touches it.
#pragma once

#include "carrier/merge/MergedImage.h"
#include "carrier/recognition/Recognition.h"

namespace carrier
{
// What the front has shown of its carrier sheet.
struct SheetInHand {
    SheetPattern pattern;
    int nRearShiftX = 0;     // by so much the rear sees its ends further to the right than a mirror would
    double dSkewInSheet = 0; // degrees by which the document lies askew in it
};

struct CDCSState {
    std::optional<int> frontSheet; // the number of the sheet, while its front waits for the rear
    SheetInHand sheet;
    PerSide<CSSideImage> holders;
    CSMergeInfo merge;
    CSMergeLayout layout;
    bool nIsPassThrough = false;             // the side analysed last comes out as it went in
    int lM2SDstWidth = 0, lM2SDstHeight = 0; // what its analysis has reported

    // In the order of the merged image.
    CSSideImage &First() { return holders[merge.IsCSInvert]; }
    CSSideImage &Second() { return holders[!merge.IsCSInvert]; }
};

CDCSState &TheState();

// While it lives the engine works in the bank of the carrier sheets.
class InSheetBank
{
  public:
    InSheetBank() { QMCDCSetCSMode(true); }
    InSheetBank(const InSheetBank &) = delete;
    ~InSheetBank() { QMCDCSetCSMode(false); }
};

// Forgets all, with the engine's bank, and selects the normal one.
void QMResetCDCS();

void cdcsResetImageHolder(CSSideImage &holder);

// A copy of the rows. MSG_SUCCESS, or CDC_NOOUTPUT or MSG_LOWMEMORY and an empty holder.
int cdcsSetCSImage_2D(CSSideImage &holder, const SourceRows &rows);

// Notes the backing that the engine has found on that side.
void cdcsGetCSParameters(const CDCStateBank &bank, bool nIsRearSide, CSMergeInfo &merge);
} // namespace carrier
