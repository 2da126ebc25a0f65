// Tells from the samples of one side whether the object that the crop engine has found is a carrier sheet: a clear
// sleeve with a pattern printed along its top. Nothing here has state or changes the engine's records. Positions are
// samples, at CDC_SAMPLE_RESOLUTION.
#pragma once

#include "crop/Inside.h"

#include <optional>

namespace carrier
{
using namespace crop; // a carrier sheet is cropped by the same engine

// The codes of the sheet types, which are also the bits that the mask CarrierSheetType must have for them.
constexpr int SHEET_NONE = 0, SHEET_TYPE_1 = 0x01, SHEET_TYPE_2 = 0x02, SHEET_TYPE_3 = 0x05, SHEET_TYPE_4 = 0x08,
              SHEET_TYPE_5 = 0x11, SHEET_TYPE_6 = 0x20;

constexpr bool AsksFor(int nCarrierSheetType, int nType)
{
    return (nCarrierSheetType & nType) == nType;
}

constexpr bool AsksForBar(int nCarrierSheetType)
{
    return AsksFor(nCarrierSheetType, SHEET_TYPE_3) || AsksFor(nCarrierSheetType, SHEET_TYPE_4);
}

constexpr double USUAL_PATTERN_HEIGHT = 0.835; // inches, of all but types 3 and 4

// One side as the engine's analysis has left it.
struct SheetSample {
    ConstPage luminance, edges; // of one size
    SamplePoint top;            // on the top border
    int nLeftX = 0, nRightX = 0;
    double dSkewAngle = 0;           // no more than 45 degrees either way
    bool bFailed = false;            // the analysis has, and nothing is looked for
    std::optional<int> backingLevel; // where the backing was measured
    bool bRearOfDuplex = false;
};

// Of the side in hand.
SheetSample SampleOfSide(const CDCStateBank &bank, bool nIsDuplex);

struct SheetPattern {
    int IsCarrierSheet = SHEET_NONE; // its type; a mask that asks for 3 and 4 gives both codes in one
    bool IsCSInvert = false;         // the sheet lies the other way round
    bool CheckIsBlackSheet = false;  // dark marks on a light band; means something with SHEET_TYPE_6 only
    SamplePoint left, right;         // the ends of the sheet's top edge
    double CSPtnHeight = 0;          // inches from there to the line below the pattern
};

struct Recognition {
    int nMessage = MSG_SUCCESS; // or MSG_LOWMEMORY, and the rest does not count
    SheetPattern pattern;
    int nTopY = 0; // for the top border point, which moves to the true top edge of a sheet
};

struct DocumentSize {
    double dWidth = 0, dHeight = 0; // inches
};

// Tries the types that the mask asks for, in their order; type 1 or 2 is always among them. Known is the pattern that
// is stored for the sheet: none on a front, the front's on a rear. Where it has a type, only that one is tried.
Recognition RecognizeSheet(const SheetSample &sample, int nCarrierSheetType, DocumentSize size,
                           const SheetPattern &known);

// Its steps. One that has nothing to look for gives the known pattern back; one that looks in vain gives none.
// nTypeSelect is 0 or odd for type 1, and even for type 2.
Recognition cdcsCSRecognition_T1T2(const SheetSample &sample, int nTypeSelect, const SheetPattern &known);
Recognition cdcsCSRecognition_T3T4(const SheetSample &sample, int nCarrierSheetType, const SheetPattern &known);
Recognition cdcsCSRecognition_T5(const SheetSample &sample, int nCarrierSheetType, const SheetPattern &known);
Recognition cdcsCSRecognition_T6(const SheetSample &sample, int nCarrierSheetType, DocumentSize size,
                                 const SheetPattern &known);
} // namespace carrier
