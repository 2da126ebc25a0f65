// What comes out of an analysed page: the window that is cut from it, and the read-out, which renders that window,
// cleans it up and ends the page.
#pragma once

#include "crop/Crop.h"
#include "crop/engine/Records.h"

namespace crop
{
// ---- With the analysis

// The nearest of 0, 90, 180 and 270 degrees.
int NearestRightAngle(int nAngle);

// From the border points and the skew of the side in hand: bank.doc, and in bank.out the rotation, the window, OutWidth
// and OutHeight. MSG_SUCCESS, or CDC_NOEDGE where the whole source, of this size, is the output.
int cdcGetOutputImageSize(CDCStateBank &bank, int nRotateAngle, int nWidth, int nHeight);

// A front that leaves its cut for a rear stores its output size in `front`, and the rear takes it.
void ShareOutputSize(CDCStateBank &bank, CDCFrontSize &front);

// cdcGetOutputImageSize and ShareOutputSize for a page in a carrier sheet. nDoCropWithinImage counts for this call in
// place of the page's own.
int cdcGetCSOutputImageSize(CDCStateBank &bank, int nRotateAngle, int nWidth, int nHeight, bool nDoCropWithinImage);

// ---- The read-out inside the engine; the one for the library's caller is cdcReadImage

struct RenderedPadding {
    Rgb color;                     // on a gray page its level, three times
    bool bIsDocumentColor = false; // measured on the paper, and painted with grain
};

struct CDCImage {
    int nMessage = MSG_SUCCESS;
    int nWidth = 0, nHeight = 0; // at the top left of the output: a card is smaller than the window
    RenderedPadding padding = {};
    int nDetectedDocType = 0;
    bool nHaveCutCorners = false;
};

// Keeps the following rows for the side's next page, renders into the output, which has OutWidth x OutHeight pixels and
// lies apart from the source, and forgets the page. With IsNoOutput there need be no output.
CDCImage QMReadCDCImage_2D(CDCStateBank &bank, const SourceRows &page, const SourceRows &following, const Page &output);

// Forgets the page and the rows kept for the next, and passes the source on as it is, in the layout of the output.
int cdcResetCDCPage_2D(CDCStateBank &bank, const SourceRows &page, const Page &output);

// ---- From the engine's image to the caller's

// The colour as it is or, for a gray page, its gray level in all three channels.
Rgb ColorOnPage(Rgb color, Format format);

// Centred across and at the top, padded or cut. The two pages do not overlap.
void LayIntoFixedSize(const ConstPage &page, const Page &output, const RenderedPadding &padding);

// Moves the rows of the top left nWidth x nHeight pixels together, in place, so that they make a packed page.
Page CloseUpRows(const Page &page, int nWidth, int nHeight);
} // namespace crop
