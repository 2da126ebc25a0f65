// What the outline of a carrier sheet tells of the document within: which of its borders lie on the sheet, and which
// already on the document. That touches the pattern, unless the caller says that it need not; the rows below the
// pattern then tell whether it does. A side near the edge of the sheet is that edge, unless there is paper just inside
// it. The pocket has a known length, so a bottom above its end is that of the document or of the scan.
#include "carrier/document/DocumentSearch.h"

namespace carrier
{
namespace
{
constexpr int CLEAR_OF_BORDER = 6; // rows

SamplePoint DownTheSheet(SamplePoint point, int nLength, const Slant &slant)
{
    return {point.x - rd(nLength * slant.dSin), point.y + rd(nLength * slant.dCos)};
}

// ---- The pocket

// In the column of the bottom point: the row that lies so far below the top border.
int RowAtLength(const DocumentSearch &work, int nLength)
{
    const SamplePoint top = work.points[CDC_TOP];
    const Slant &slant = work.slant;
    return rd(nLength * slant.dCos) + top.y +
           rd((rd(nLength * slant.dSin) - top.x + work.points[CDC_BOTTOM].x) * slant.dSlope);
}

// A sheet that does not show on a black backing has the outline of its document.
bool EndsWithDocument(const DocumentSearch &work)
{
    const FilmRange film = {0, work.backing.backgroundVal + work.FilmThreshold()};
    return ShowsDocument(work.info.Luminance(), EdgesOfSheet(work), film, work.points[CDC_BOTTOM], -CLEAR_OF_BORDER);
}

// From the pattern to the seam that closes the sheet. One that ends early, near the end of the scan, is the short kind.
int LengthOfPocket(const DocumentSearch &work)
{
    constexpr int LONG = 1259, SHORT = 620, SMALL = 407, SEAM = 20, FAR_FROM_END = 4 * INCH;
    constexpr int OTHER_TYPES = SHEET_TYPE_1 | SHEET_TYPE_2 | SHEET_TYPE_4;
    const int nNominal = (work.sheet.IsCarrierSheet & (SHEET_TYPE_6 | OTHER_TYPES)) == SHEET_TYPE_6 ? SMALL : LONG;
    const int yShort = RowAtLength(work, SHORT), yFound = work.points[CDC_BOTTOM].y;
    const int nTolerance = rd(SEAM / std::abs(work.slant.dCos));
    const bool bMayBeShort = work.sheet.nIsA5Sheet && !(work.sheet.nIsDarkBacking && EndsWithDocument(work));
    const bool bEndsEarly = yFound < yShort + (bMayBeShort ? nTolerance : -nTolerance);
    const bool bShort =
        RowAtLength(work, nNominal) > yShort && bEndsEarly && work.info.SampleHeight - yShort < FAR_FROM_END;
    return (bShort ? SHORT : nNominal) - SEAM;
}

// Whether the bottom border lies on the sheet.
bool CutAtEndOfPocket(DocumentSearch &work, int nPocket)
{
    constexpr int NEAR_END_OF_SCAN = 10;
    int &yBottom = work.points[CDC_BOTTOM].y;
    const int yEnd = RowAtLength(work, nPocket);
    const bool bEndsBefore = yBottom < yEnd;
    if (bEndsBefore) {
        work.dExtraLength = double(yEnd - yBottom) / INCH;
    } else {
        work.info.dBottomGap += double(yBottom - yEnd) / INCH;
        yBottom = yEnd;
    }
    const CDCBacking &backing = work.backing;
    const bool bFilmMayShow = backing.IsLinePair || (backing.nDoGetBackground && backing.backgroundVal >= 64 &&
                                                     yBottom >= work.info.SampleHeight - NEAR_END_OF_SCAN);
    return !bEndsBefore || (work.bank.bg.nDoUseBackgroundLum && bFilmMayShow);
}

// ---- The sides

// A point beside the pattern or beyond the pocket says nothing of the document: false, and another takes its place.
// One just below the pattern moves down.
bool KeepSideBesidePocket(DocumentSearch &work, CDCBorder side, int nPocket, int nPattern)
{
    const Slant &slant = work.slant;
    SamplePoint &point = work.points[side];
    const SamplePoint top = work.points[CDC_TOP], end = DownTheSheet(top, nPocket, slant);
    const int yTop = top.y - rd((top.x - point.x) * slant.dSlope), yEnd = rd((point.x - end.x) * slant.dSlope) + end.y;
    if (point.y < yTop || point.y >= yEnd) {
        point = work.info.nCSPosAfterTop[side];
        return false;
    }
    if (point.y < yTop + nPattern / 2) {
        const SamplePoint moved = DownTheSheet(point, rd((point.y - yTop) * slant.dCos) + nPattern / 2, slant);
        work.info.nCSPosBeforeTop[side].x += moved.x - point.x;
        point = moved;
    }
    return true;
}

// The end of the sheet's top edge, as the side in hand sees it.
SamplePoint CornerOfSheet(const DocumentSearch &work, CDCBorder side)
{
    const SheetCrop &sheet = work.sheet;
    if (!sheet.nIsDuplex || !work.bank.in.IsRearSide)
        return side == CDC_LEFT ? sheet.left : sheet.right;
    const SamplePoint front = side == CDC_LEFT ? sheet.right : sheet.left;
    return {work.info.SampleWidth - front.x + sheet.nCSMirrorOffset, front.y};
}

bool IsNearEdgeOfSheet(const DocumentSearch &work, CDCBorder side)
{
    constexpr int NEAR_EDGE = 30;
    if (work.sheet.nIsDarkBacking && work.sheet.nDoBlackBGPassCrop)
        return false;
    const Slant &slant = work.slant;
    const SamplePoint point = work.points[side], corner = CornerOfSheet(work, side);
    const int dx = rd(NEAR_EDGE * slant.dCos), dy = rd(NEAR_EDGE * slant.dSin);
    if (side == CDC_LEFT)
        return point.x < corner.x + dx - rd((point.y - dy - corner.y) * slant.dSlope);
    return point.x >= corner.x - dx - rd((point.y + dy - corner.y) * slant.dSlope);
}

void JudgeSides(DocumentSearch &work, const PerBorder<bool> &bReplaced)
{
    const std::optional<Film> film =
        MeasureFilm(work.bank, work.slant, work.bOnSheet[CDC_BOTTOM], work.sheet.nIsBlackSheet);
    const auto hasFilmInside = [&](CDCBorder side) {
        return !film || cdcsCheckCSBackground(work.info, side, *film, work.FilmThreshold()).bInside;
    };
    for (const CDCBorder side : SIDES)
        work.bOnSheet[side] = bReplaced[side] || (IsNearEdgeOfSheet(work, side) && hasFilmInside(side));
    if (!film)
        return;
    work.film = *film;
    QM_LOG_VALUES(LOG_VALUES, CROP_VALUES.szFunction, "Out", {"nDoCropLeft", work.bOnSheet[CDC_LEFT]},
                  {"nDoCropRight", work.bOnSheet[CDC_RIGHT]});
}

// ---- The ends

// An edge of the document that lies against the pattern or the seam is cleared together with those, and a search would
// take the outermost print for it. Where the document need not touch the pattern, an end that it reaches is its border:
// the skew is then measured anew, and needs the edges there. Otherwise the seam is judged after the search.
void JudgeEnds(DocumentSearch &work)
{
    const bool bAnywhere = work.sheet.nIsNotTopAlignedDoc;
    work.bOnSheet[CDC_TOP] = work.HasOwnSkew() || bAnywhere;
    if (work.HasOwnSkew())
        return;
    work.filmRange = MeasureFilmRange(work.bank, EdgesOfSheet(work), work.film, work.FilmThreshold());
    work.bReachesSeam = work.bOnSheet[CDC_BOTTOM] && ShowsDocument(work, CDC_BOTTOM, -CLEAR_OF_BORDER);
    if (bAnywhere) {
        work.bOnSheet[CDC_TOP] = !ShowsDocument(work, CDC_TOP, CLEAR_OF_BORDER);
        work.bOnSheet[CDC_BOTTOM] &= !work.bReachesSeam;
    }
}
} // namespace

SheetEdges EdgesOfSheet(const DocumentSearch &work)
{
    return {work.points, work.bOnSheet, CornerOfSheet(work, CDC_LEFT), CornerOfSheet(work, CDC_RIGHT),
            work.slant.dAngle};
}

bool ShowsDocument(const DocumentSearch &work, CDCBorder end, int nBelow)
{
    return ShowsDocument(work.info.Luminance(), EdgesOfSheet(work), work.filmRange, work.points[end], nBelow);
}

int ReadOutline(DocumentSearch &work)
{
    const int nPattern = rd(work.sheet.CSPtnHeight * INCH);
    SamplePoint &top = work.points[CDC_TOP];
    top = DownTheSheet(top, nPattern, work.slant);
    if (Distance(top, work.points[CDC_BOTTOM]) < LEAST_HEIGHT) {
        QM_LOG_AS(LOG_API, CROP_VALUES.szFunction, "Warning!! Too small document.\n");
        return CDC_TOOSMALL;
    }
    work.outline[CDC_TOP] = top;

    const int nPocket = LengthOfPocket(work);
    PerBorder<bool> bReplaced = {};
    for (const CDCBorder side : SIDES)
        bReplaced[side] = !KeepSideBesidePocket(work, side, nPocket, nPattern);
    work.bOnSheet[CDC_BOTTOM] = CutAtEndOfPocket(work, nPocket);
    JudgeSides(work, bReplaced);
    JudgeEnds(work);
    work.outermost = work.points;
    return MSG_SUCCESS;
}
} // namespace carrier
