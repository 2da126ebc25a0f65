#include "carrier/document/Film.h"

#include <array>
#include <cstring>

namespace carrier
{
namespace
{
constexpr int CLEAR_OF_BORDER = 6, STRIP = 4; // a strip that is measured lies so far from a border, and is so wide

struct Rows {
    int nFirst = 0, nEnd = 0;

    explicit operator bool() const { return nEnd > nFirst; }
};

Rows RowsWithin(const ConstPage &page, int nFirst, int nCount)
{
    return {std::max(nFirst, 0), std::min(nFirst + nCount, page.nHeight)};
}

constexpr int BAND_GAP = 20, BAND_WIDTH = 10; // one on each side of the middle, where a roller may leave its track

int LevelBesideMiddle(const ConstPage &luminance, Rows rows)
{
    const int xMiddle = luminance.nWidth / 2;
    int nSum = 0;
    for (int y = rows.nFirst; y < rows.nEnd; ++y)
        for (int i = 0; i < BAND_WIDTH; ++i)
            nSum += luminance.Row(y)[xMiddle - BAND_GAP - 1 - i] + luminance.Row(y)[xMiddle + BAND_GAP + i];
    return rd(double(nSum) / ((rows.nEnd - rows.nFirst) * 2 * BAND_WIDTH));
}

// Over the strip beside a point, within the region where there is one.
std::optional<int> LevelBeside(const CDCInfo &info, SamplePoint point, int nDirection)
{
    constexpr int ROWS = 5;
    const ConstPage luminance = info.Luminance(), region = info.Region();
    const Rows rows = RowsWithin(luminance, point.y, ROWS);
    int nSum = 0, nCount = 0;
    for (int y = rows.nFirst; y < rows.nEnd; ++y)
        for (int i = 0; i < STRIP; ++i) {
            const int x = point.x + nDirection * (CLEAR_OF_BORDER + i);
            if (x >= 0 && x < luminance.nWidth && (!region || region.Row(y)[x])) {
                nSum += luminance.Row(y)[x];
                ++nCount;
            }
        }
    return nCount ? std::optional(nSum / nCount) : std::nullopt;
}

// The level that the lightest samples of the sheet reach, as many as the smallest document has.
int LevelOfPaper(const ConstPage &luminance, const SheetEdges &sheet)
{
    constexpr int ROW_STEP = 8; // to count them all would take a fifth of the time of a crop
    const int yFirst = std::max(sheet.points[CDC_TOP].y, 0);
    const int yEnd = std::min(sheet.points[CDC_BOTTOM].y, luminance.nHeight);
    const int xFirst = std::max(sheet.left.x, 0), xEnd = std::min(sheet.right.x, luminance.nWidth);
    std::array<int, 256> counts = {};
    for (int y = yFirst; y < yEnd; y += ROW_STEP)
        for (int x = xFirst; x < xEnd; ++x)
            ++counts[luminance.Row(y)[x]];
    constexpr int ENOUGH = LEAST_WIDTH * LEAST_HEIGHT / ROW_STEP;
    int nLevel = 255;
    for (int nCount = counts[nLevel]; nLevel > 0 && nCount < ENOUGH; nCount += counts[nLevel])
        --nLevel;
    return nLevel;
}

// ---- The marks

constexpr int END_DEPTH = 4;                    // cleared inside the top and the bottom border
constexpr int SIDE_DEPTH = 8, SIDE_SPARED = 20; // cleared inside the sheet's own edge, spared outside a document's

void ClearColumns(const Page &edges, int y, int xFirst, int xEnd)
{
    xFirst = std::max(xFirst, 0);
    xEnd = std::min(xEnd, edges.nWidth);
    if (xEnd > xFirst)
        std::memset(edges.Row(y) + xFirst, 0, std::size_t(xEnd - xFirst));
}

// The line through the point, and all beyond it. At the bottom, the row above its lowest end goes too.
void ClearEnd(const Page &edges, CDCBorder end, SamplePoint point, const LineShift &shift)
{
    const auto rowAt = [&](int x) { return point.y + shift(x - point.x); };
    const int yHighest = std::min(rowAt(0), rowAt(edges.nWidth - 1));
    const int yLowest = std::max(rowAt(0), rowAt(edges.nWidth - 1));
    for (int y = 0; y < edges.nHeight; ++y)
        if (end == CDC_TOP ? y <= yHighest : y >= yLowest - 1)
            ClearColumns(edges, y, 0, edges.nWidth);
        else if (y >= yHighest && y <= yLowest)
            for (int x = 0; x < edges.nWidth; ++x)
                if (end == CDC_TOP ? y <= rowAt(x) : y >= rowAt(x))
                    edges.Row(y)[x] = 0;
}

void UnmarkFilm(const std::uint8_t *pLuminance, std::uint8_t *pEdges, int xFirst, int xEnd, int nLevel, int nThreshold)
{
#pragma omp simd
    for (int x = xFirst; x < xEnd; ++x)
        pEdges[x] &= std::uint8_t(std::abs(nLevel - pLuminance[x]) < nThreshold ? ~CELL_ANY_REGION : ~0);
}

// The column that is cleared last, in the row of the side's point.
int InnermostColumn(const SheetEdges &sheet, CDCBorder side, const LineShift &shift)
{
    const SamplePoint point = sheet.points[side], corner = side == CDC_LEFT ? sheet.left : sheet.right;
    const int xOfSheet = corner.x - shift(point.y - corner.y);
    const int nInwards = sheet.bOnSheet[side] ? SIDE_DEPTH : -SIDE_SPARED;
    return side == CDC_LEFT ? std::max(point.x, xOfSheet) + nInwards : std::min(point.x, xOfSheet) - nInwards;
}
} // namespace

std::optional<Film> MeasureFilm(const CDCStateBank &bank, const Slant &slant, bool bAtEndOfSheet, bool nIsBlackSheet)
{
    constexpr int LAST_ROWS = 2, LIGHTEST_FILM = 192, FAR_FROM_BACKING = 64;
    const CDCBacking &backing = bank.Backing();
    const ConstPage luminance = bank.info.Luminance();
    if (backing.IsLinePair || luminance.nWidth < 2 * (BAND_GAP + BAND_WIDTH))
        return {};
    const SamplePoint bottom = bank.info.nBorderPos[CDC_BOTTOM];
    const int yMiddle = rd((luminance.nWidth / 2 - bottom.x) * slant.dSlope) + bottom.y;
    Rows below = RowsWithin(luminance, yMiddle + CLEAR_OF_BORDER, STRIP);
    const Rows first = bAtEndOfSheet ? RowsWithin(luminance, yMiddle - CLEAR_OF_BORDER - STRIP, STRIP) : below;
    if (!first)
        return {};
    if (!below && luminance.nHeight - yMiddle >= LAST_ROWS)
        below = RowsWithin(luminance, luminance.nHeight - LAST_ROWS, LAST_ROWS);

    int nLevel = LevelBesideMiddle(luminance, first);
    const bool bKnown = backing.nDoGetBackground;
    const bool bPaper =
        (bKnown && nLevel >= backing.BackgroundLumDiff + backing.backgroundVal) || nLevel > LIGHTEST_FILM;
    if (bAtEndOfSheet && below && bPaper) // the document fills the sheet to its end
        nLevel = LevelBesideMiddle(luminance, below);
    return Film{nLevel, !bKnown || std::abs(backing.backgroundVal - nLevel) < FAR_FROM_BACKING || nIsBlackSheet};
}

FilmBeside cdcsCheckCSBackground(const CDCInfo &info, CDCBorder side, const Film &film, int nThreshold)
{
    const LogScope scope(LOG_VALUES, LOG_HERE);
    const auto isFilm = [&](int nDirection) {
        const std::optional<int> level = LevelBeside(info, info.nBorderPos[side], nDirection);
        return !film.nEnable || !level || std::abs(film.nSheetLum - *level) < nThreshold;
    };
    const int nInwards = side == CDC_LEFT ? 1 : -1;
    return {isFilm(nInwards), isFilm(-nInwards)};
}

FilmRange MeasureFilmRange(const CDCStateBank &bank, const SheetEdges &sheet, const Film &film, int nThreshold)
{
    const CDCBacking &backing = bank.Backing();
    if (!film.nEnable && (!backing.nDoGetBackground || backing.IsLinePair))
        return {};
    // Film shines unevenly, and a document may have been measured in its place. The backing shows through it.
    const int nBacking = backing.nDoGetBackground ? backing.backgroundVal : film.nSheetLum;
    const int nFilm = film.nEnable ? film.nSheetLum : nBacking;
    const int nDarkest = std::min(nFilm, nBacking), nLightest = std::max(nFilm, nBacking);
    const int nToPaper = LevelOfPaper(bank.info.Luminance(), sheet) - nLightest;
    const bool bHidesPaper = nToPaper < backing.BackgroundLumDiff;
    const int nLighter = bHidesPaper ? nThreshold : std::min(nThreshold, nToPaper / 2);
    return {nDarkest - nThreshold, nLightest + nLighter, bHidesPaper, nLightest + nToPaper / 2};
}

bool ShowsDocument(const ConstPage &luminance, const SheetEdges &sheet, const FilmRange &film, SamplePoint point,
                   int nBelow)
{
    const LineShift shift(-std::tan(sheet.dAngle * CDC_RADIANS));
    const int xFirst = std::max(sheet.left.x, 0), xEnd = std::min(sheet.right.x, luminance.nWidth);
    int nOffFilm = 0;
    for (int x = xFirst; x < xEnd; ++x)
        if (const int y = point.y + nBelow + shift(x - point.x); y >= 0 && y < luminance.nHeight)
            nOffFilm += luminance.Row(y)[x] < film.nDarkest || luminance.Row(y)[x] > film.nLightest;
    return nOffFilm >= LEAST_WIDTH;
}

void cdcsCSRemoveEdge(const ConstPage &luminance, const Page &edges, const SheetEdges &sheet, const Film &film,
                      int nThreshold)
{
    const LogScope scope(LOG_VALUES, LOG_HERE);
    const LineShift shift(-std::tan(sheet.dAngle * CDC_RADIANS));
    const SamplePoint top = sheet.points[CDC_TOP], bottom = sheet.points[CDC_BOTTOM];
    ClearEnd(edges, CDC_TOP, {top.x, top.y + END_DEPTH}, shift);
    if (sheet.bOnSheet[CDC_BOTTOM])
        ClearEnd(edges, CDC_BOTTOM, {bottom.x, bottom.y - END_DEPTH}, shift);

    const int xLeft = InnermostColumn(sheet, CDC_LEFT, shift), xRight = InnermostColumn(sheet, CDC_RIGHT, shift);
    for (int y = 0; y < edges.nHeight; ++y) {
        ClearColumns(edges, y, 0, xLeft - shift(y - sheet.points[CDC_LEFT].y) + 1);
        ClearColumns(edges, y, xRight - shift(y - sheet.points[CDC_RIGHT].y), edges.nWidth);
        if (film.nEnable)
            UnmarkFilm(luminance.Row(y), edges.Row(y), 0, edges.nWidth, film.nSheetLum, nThreshold);
    }
}

void ClearStreaks(const ConstPage &luminance, const Page &edges, const SheetEdges &sheet, const FilmRange &film)
{
    constexpr int BESIDE = 8, MARKED = 3; // to the film beside a streak, and to the last of its marks
    constexpr int LEAST_CONTRAST = 6;     // columns of an uneven sensor differ by less
    constexpr int LEAST_ROWS = 4;
    const LineShift shift(-std::tan(sheet.dAngle * CDC_RADIANS));
    const auto isFilm = [&](int nLevel) { return nLevel >= film.nDarkest && nLevel <= film.nLightest; };
    const auto isBetweenFilm = [&](int x, int y) {
        return isFilm(luminance.Row(y)[x - BESIDE]) && isFilm(luminance.Row(y)[x + BESIDE]);
    };
    // A streak is lighter than the film on both sides in most rows, or darker in most. Grain is now this, now that.
    const auto isStreakDownTo = [&](int x, int yEnd) {
        int nFilm = 0, nLighter = 0, nDarker = 0;
        for (int y = 0; y < std::min(yEnd, luminance.nHeight); ++y)
            if (isBetweenFilm(x, y)) {
                const std::uint8_t *pRow = luminance.Row(y);
                const auto [nDarkest, nLightest] = std::minmax(pRow[x - BESIDE], pRow[x + BESIDE]);
                ++nFilm;
                nLighter += pRow[x] >= nLightest + LEAST_CONTRAST;
                nDarker += pRow[x] <= nDarkest - LEAST_CONTRAST;
            }
        return nFilm >= LEAST_ROWS && 4 * std::max(nLighter, nDarker) >= 3 * nFilm;
    };
    for (int x = BESIDE; x < luminance.nWidth - BESIDE; ++x) {
        const int yOfSheet = sheet.left.y + shift(x - sheet.left.x);
        if (!isStreakDownTo(x, yOfSheet) || !isStreakDownTo(x, luminance.nHeight))
            continue;
        for (int y = 0; y < luminance.nHeight; ++y)
            if (isBetweenFilm(x, y))
                ClearColumns(edges, y, x - MARKED, x + MARKED + 1);
    }
}
} // namespace carrier
