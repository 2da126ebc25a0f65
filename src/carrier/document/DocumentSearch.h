// The search for the document in a carrier sheet, as its steps share it. Lengths are samples.
#pragma once

#include "carrier/document/Film.h"

namespace carrier
{
constexpr LogForm CROP_VALUES = {LOG_VALUES, "cdcsCSCropDeskew"};
constexpr int INCH = CDC_SAMPLE_RESOLUTION;
constexpr CDCBorder SIDES[] = {CDC_LEFT, CDC_RIGHT};
constexpr std::uint8_t CELL_OFF_FILM = 0x01; // a mark of this search alone
constexpr std::uint8_t END_MARKS = CELL_ANY_EDGE | CELL_OFF_FILM;

// All that one call works on.
struct DocumentSearch {
    CDCStateBank &bank;
    const SheetCrop &sheet;
    CDCInfo &info = bank.info;
    const CDCBacking &backing = bank.Backing();
    BorderSearch borders = {info, Slant(bank.Results().dSkewAngle), bank.in.SzEOPGap};
    const Slant &slant = borders.slant;

    PerBorder<SamplePoint> &points = info.nBorderPos; // the borders as far as they are known
    PerBorder<SamplePoint> outline = points;          // what stands where no document is found
    const double dOutlineGap = info.dBottomGap;

    // From ReadOutline
    PerBorder<SamplePoint> outermost = {}; // the points then. At top and bottom no document reaches further
    PerBorder<bool> bOnSheet = {};         // there the point lies on the sheet, and the document is searched for within
    bool bReachesSeam = false;             // the document does, or ends just above it
    double dExtraLength = 0;               // inches of the sheet below the bottom border
    Film film = {};
    FilmRange filmRange = {};

    // From the searches
    PerBorder<bool> bSearched = {}; // the point is what a search has found, and may have a shadow

    // Only the small sheet is ever black, and there the pattern tells the skew of a document that touches it.
    bool HasOwnSkew() const
    {
        return sheet.nIsBlackSheet && (!AsksFor(sheet.IsCarrierSheet, SHEET_TYPE_6) || sheet.nIsNotTopAlignedDoc);
    }
    int FilmThreshold() const { return backing.BackgroundLumDiff + 20; }
    // Those that count at the sides. Where backing and film are both black, what differs from them is the document.
    std::uint8_t SideMarks() const
    {
        const bool bBlack = film.nEnable && film.nSheetLum < 30 && backing.IsAtMost(LIGHTEST_BLACK_BACKING);
        return CELL_STRONG_EDGE | CELL_COLORFUL | CELL_OFF_FILM | (bBlack ? CELL_OFF_BACKING : 0);
    }
};

inline int Inwards(CDCBorder border)
{
    return border == CDC_TOP || border == CDC_LEFT ? 1 : -1;
}

inline int Distance(SamplePoint from, SamplePoint to)
{
    const std::int64_t dx = to.x - from.x, dy = to.y - from.y;
    return tr(std::sqrt(double(float(dx * dx + dy * dy))));
}

// Moves the points to where the document may begin and end, and tells which of them lie on the sheet. MSG_SUCCESS or
// CDC_TOOSMALL.
int ReadOutline(DocumentSearch &work);

SheetEdges EdgesOfSheet(const DocumentSearch &work);

// Whether a document lies on the line across the sheet that runs nBelow rows below the border's point.
bool ShowsDocument(const DocumentSearch &work, CDCBorder end, int nBelow);

// ---- What the searches miss, since it leaves no marks in the edge map

// The fold of a page whose halves are merged, where the border that was found on this side is to be moved to it.
std::optional<SamplePoint> FoldBeside(const DocumentSearch &work, CDCBorder side);

// How many rows the document goes on beyond the end that was found.
int RowsBeyond(const DocumentSearch &work, CDCBorder end);

// How many lines the paper reaches out of the border.
int PaperBeyond(const DocumentSearch &work, CDCBorder border);

// ---- The end

// Allows for shadows, and moves the borders in for safety. MSG_SUCCESS or MSG_LOWMEMORY.
int FinishBorders(DocumentSearch &work);

// For the debug folder.
void SaveEdges(const CDCInfo &info, const Page &plane, const char *szName);
} // namespace carrier
