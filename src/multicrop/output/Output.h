// Pages from the documents of a scan. Up to the last step the scan and all pages are gray or RGB.
#pragma once

#include "multicrop/Analysis.h"

namespace multicrop
{
// A page of the answer while it is made.
struct Output {
    const MultiCropRequest &request;
    const ConstPage &scan;
    int nIndex;
    PageBuffer &page;

    Rgb Fill() const { return scan.IsColor() ? request.fill : Rgb{request.back_gray_out}; }
    bool Make(int nWidth, int nHeight) const; // in place of what the page held; false when there is no memory
    void Dump(const char *szStem) const;      // named by the stem and the index
    void LogSize(const char *szKind = "") const;
};

// Whether the whole scan is to be straightened, and there is nothing to straighten.
bool LeavesScanAsItIs(MultiCropCut cut, const Documents &documents);

// Cuts and turns as the option says, into the documents of the answer.
Outcome MakePages(const MultiCropRequest &request, const ConstPage &scan, const Documents &documents,
                  MultiCropAnswer &answer);

// Cuts off the dark lines at the edges of a straightened page that has the size of an identity card.
void TrimCard(const Output &output);

// Gives the pages the fixed size and the format that are asked for. Where a box is given, only that goes onto the page
// of fixed size. False when there is no memory.
bool FinishPages(const MultiCropRequest &request, const ConstPage &scan, const Box *pBox, MultiCropAnswer &answer);
} // namespace multicrop
