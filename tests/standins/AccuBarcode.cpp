// Stands in for "AccuBarcode.dll". It notes its starts (I) and ends (T) in the environment, which outlasts its
// unloading; the first start fails when the note begins with "busy".
#include "../../include/Quillmarch.h"

#include <cstdlib>
#include <cstring>
#include <string>

namespace
{
std::string Note(char cEvent)
{
    const char *szSoFar = std::getenv("ACCU_BARCODE");
    const std::string note = std::string(szSoFar ? szSoFar : "") + cEvent;
    setenv("ACCU_BARCODE", note.c_str(), 1);
    return note;
}
} // namespace

extern "C" {
QMInitializeBarcode InitializeBarcode;
QMSearchBarcode SearchBarcode;
QMTerminateBarcode TerminateBarcode;
}

int32_t InitializeBarcode()
{
    return Note('I') == "busyI";
}

void TerminateBarcode()
{
    Note('T');
}

// The list has the size of the page as bitmap and record tell it. Type and parameter come back as status and result.
int32_t SearchBarcode(void *pBitmap, BarcodeResultList **ppList, NIDATA *pNi, const BarcodeArea *pArea,
                      int32_t *pStatus)
{
    static BarcodeResultList list;
    int32_t lWidth;
    std::memcpy(&lWidth, static_cast<const char *>(pBitmap) + 4, sizeof lWidth);
    list = {1, {{0, 0, lWidth, int32_t(pNi->InImage.Line), 0, nullptr}}};
    *ppList = &list;
    *pStatus = pArea->Type;
    return pArea->Param;
}
