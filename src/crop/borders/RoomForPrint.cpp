// White paper on a backing as light hides its edges, and the borders are then found at print. They move out to all
// print that cdcReachOfPrint finds. The window of a rear moves there as a whole where that is enough, and so keeps the
// size of its front.
#include "crop/borders/RoomForPrint.h"

#include "crop/borders/PrintOutside.h"

namespace crop
{
namespace
{
// The move that brings the window of a rear as far out as its borders would have to reach.
PerBorder<int> MoveTo(const PerBorder<int> &reach)
{
    const int dx = reach[CDC_RIGHT] - reach[CDC_LEFT], dy = reach[CDC_BOTTOM] - reach[CDC_TOP];
    return {-dy, -dx, dx, dy}; // top, left, right, bottom
}

bool HoldsAllPrint(const PageGeometry &page, PerBorder<SamplePoint> cut, PerBorder<int> move)
{
    for (int &nDistance : move) // print on the far side needs room too
        nDistance -= nDistance < 0 ? CDC_PRINT_ROOM : 0;
    MoveOut(cut, move);
    return cdcReachOfPrint(page.bank.info, page.bank.Backing(), cut, page.search.slant) == PerBorder<int>();
}
} // namespace

void FindPrintOutside(PageGeometry &page, const PerBorder<SamplePoint> &cut)
{
    CDCStateBank &bank = page.bank;
    CDCInfo &info = bank.info;
    const CDCBacking &backing = bank.Backing();
    if (!backing.nDoGetBackground || backing.IsGrayOrDarker() || backing.IsLinePair)
        return;
    const bool bHidden = cdcIsPaperHidden(info, backing, cut);
    if (bHidden || (bank.TakesAfterFront() && bank.front.bPaperHidden))
        info.nOutForPrint = cdcReachOfPrint(info, backing, cut, page.search.slant);
    if (bank.TakesAfterFront() && info.nOutForPrint != PerBorder<int>()) {
        const PerBorder<int> move = MoveTo(info.nOutForPrint);
        info.bMovesToPrint = HoldsAllPrint(page, cut, move);
        if (info.bMovesToPrint)
            info.nOutForPrint = move;
    }
    if (bank.LeavesCutForRear())
        bank.front.bPaperHidden = bHidden;
}

void cdcKeepPrint(CDCStateBank &bank)
{
    CDCInfo &info = bank.info;
    if (bank.front.bInSheet || info.nOutForPrint == PerBorder<int>())
        return;
    MoveOut(info.nBorderPos, info.nOutForPrint);
    if (bank.LeavesCutForRear()) {
        bank.front.nOutForPrint = info.nOutForPrint;
        MoveOut(bank.front.outline.borders, info.nOutForPrint);
    }
    // A rear whose print does not fit into the size of its front gets a size of its own.
    info.DoCropReferFront &= !bank.in.IsRearSide || info.bMovesToPrint;
}
} // namespace crop
