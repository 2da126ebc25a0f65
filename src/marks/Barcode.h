// Barcodes, read by an engine of another maker where one is installed. The public header says what it must export.
#pragma once

#include "base/Outcome.h"
#include "image/Page.h"

// With the first InitializeLib, which an engine that is not ready holds up for five seconds, and the last TerminateLib.
void StartBarcodeEngine();
void EndBarcodeEngine();

struct BarcodeRequest {
    ConstPage page;
    Resolution resolution;
    BarcodeArea area;
    NIDATA *pRecordForEngine; // only handed on
};

// Under LOCK_BARCODE. Without an engine, or when it finds nothing, the call succeeds and *ppList stays as it is.
Outcome RecognizeBarcode(const BarcodeRequest &request, BarcodeResultList **ppList);
