// One side of a page that may lie in a carrier sheet: its analysis, and its read-out where it is not merged.
#pragma once

#include "carrier/CarrierSheet.h"
#include "carrier/sides/State.h"

namespace carrier
{
struct CDCSSettings {
    CarrierRequest asked;
    bool nIsDuplex = false;
    int CarrierSheetType = 0;      // the mask of the types that are looked for
    bool bMergeOnlySheets = false; // the sides of a bare sheet stay apart
};

// The size is that of the side, or in a merge of the whole image: there the front has none yet, and CDCS_WAITFORREAR.
// After a failure there is no size. The rows are gray or colour.
CDCContResult QMCarrierSheet_2D(const CDCSSettings &sheet, const CDCContSettings &settings,
                                const CDCContSideSettings &side, const SourceRows &rows, Resolution resolution);

// As QMReadCDCImage_2D, for the side analysed last.
CDCImage QMReadCDCSImage_2D(const SourceRows &page, const SourceRows &following, const Page &output);

// Joins the two sides that are held, which then are gone, and erodes the dark borders of the whole. The output has the
// size of the layout; the padding that is reported is that of the first side.
CDCImage QMReadCDCSMergeImage(const Page &output);

// ---- For the entries

// Completes the request as they all do, and runs the side engine on the page.
CDCContResult AnalyseSide(const ConstPage &page, Resolution resolution, CDCRequest request, const CDCSSettings &sheet,
                          const char *szEntry);

// What a message of the side engine means to the library's caller.
Outcome OutcomeOfSide(int nMessage);

// The merged image into *pDes. The entry tells what the messages of its making mean.
CropReadAnswer HandOutMergedImage(const CropReadRequest &request, std::uint8_t **pDes, Outcome (*pfnOutcomeOf)(int),
                                  const char *szEntry);
} // namespace carrier
