// Scans of the six types of carrier sheet, with a document inside. Lengths are inches.
// Like real ones they have limits. A light backing that is over an inch wider than the sheet counts as too many marks,
// so keep margin and skew small or the backing dark. Types 3 and 4 need a backing above 30.
#pragma once

#include "support/Pages.h"

struct CarrierSheet {
    int nType = 1;           // 1 to 6
    bool bInverted = false;  // it lies the other way round, so that its front shows the pattern mirrored
    bool bLightBand = false; // dark marks on a light band, which only type 6 may have
    double dLength = 0;      // below the pattern; 0 is that of the type, 12.59 or 4.07
    double dDocumentLeft = 0.5, dDocumentTop = 0; // from the sheet's left edge, seen from the front, and its pattern
};

struct SheetFeed {
    bool bRear = false; // the scan of the other side: all is mirrored, the skew too, but the document's own print
    double dAngle = 0;  // clockwise, seen from the front
    Colour backing = 130;
    double dMargin = 0.3; // of backing all round
    int nNoise = 3;
};

struct ScanPoint {
    double x, y; // pixels
};

struct SheetScan {
    DrawnPage scan;
    ScanPoint left, right; // the ends of the sheet's top edge
    ScanPoint document;    // its top left corner
};

int MaskOfSheet(int nType); // the CarrierSheetType that asks for it, which is also its code
double PatternHeightOfSheet(int nType);

// In the document's format and resolution. The document is the side of it that the scanner sees.
SheetScan ScanInSheet(const DrawnPage &document, const CarrierSheet &sheet = {}, const SheetFeed &feed = {});
