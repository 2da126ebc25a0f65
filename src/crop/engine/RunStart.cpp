// The first page of a run: finds rows that show nothing but the scanner's backing, has them measured, and settles the
// steps by which a document is told from that backing for the rest of the run.
#include "crop/backing/Belief.h"
#include "crop/engine/Steps.h"

#include <cstring>

namespace crop
{
namespace
{
// In rows these depend on the vertical resolution: at 300 dpi a full-width search asks for 90 rows
// and a window for 12.
constexpr double BACKING_DEPTH = 0.3, WINDOW_DEPTH = 0.04; // inches looked at, in full width and in a window
// Unlike the depths above, this is a count of rows at any resolution. At 300 dpi a tall page thus
// gives 90 + 64 = 154 rows to search.
constexpr int LOOK_AHEAD = 64; // further rows, in which the edge that ends the backing may show

// What the attempts of one search share. Both buffers have the same size. TakeRows refills
// firstRows for each end of the page, so it holds only the rows taken last, and a band that was
// found lies in bandRoom.
struct BackingSearch {
    SourceRows scanned;
    Resolution resolution;
    const CDCDefaultBacking &defaults;
    PageBuffer firstRows = {}; // from the top down, or from the bottom up
    PageBuffer bandRoom = {};
    BackingBand band = {};
    // Columns of the last attempt. The band fills this width of bandRoom from column 0, wherever
    // on the page it was seen.
    int nBandWidth = 0;
};

// Puts the outermost row first from either end, so the search can always work inwards from the
// edge. Of 1000 scanned rows, taking from the bottom makes row 999 the first and row 998 the
// second. firstRows must not be taller than the scanned area and must share its width and format.
void TakeRows(BackingSearch &search, bool bFromBottom)
{
    const SourceRows &scanned = search.scanned;
    for (int y = 0; y < search.firstRows.nHeight; ++y)
        std::memcpy(search.firstRows.Row(y), scanned.Row(bFromBottom ? scanned.nHeight - 1 - y : y),
                    std::size_t(scanned.RowBytes()));
}

// Looks for a band of backing in these columns. True if the search is over, because a band was found or a step failed.
bool TryColumns(BackingSearch &search, const char *szWhere, int x, int nWidth, double dDepth)
{
    QM_LOG_AS(LOG_INNER, DRIVER, "cdcGetBackground : %s\n", szWhere);
    const int nRows = search.firstRows.nHeight;
    search.nBandWidth = nWidth;
    // The depth is cut to the rows at hand, as a short page may have fewer than 0.3 inches.
    search.band = cdcGetBackground(
        search.firstRows.Region(x, 0, nWidth, nRows), search.bandRoom.Region(0, 0, nWidth, nRows), search.resolution,
        std::min(rd(dDepth * search.resolution.nY), nRows), cdcDefaultBackgroundLumDiff(search.defaults));
    // A failure ends the search as a find does, so the caller has to look at band.nMessage to tell
    // them apart.
    return search.band.nMessage != CDC_NOBACKGROUND;
}

// Looks above the sheet, then below it. If the sheet reaches both ends, looks to the left and to the right of the
// middle of the first rows, where a skewed sheet may have only a corner.
void FindBand(BackingSearch &search, bool bBottomOnly)
{
    const int nWidth = search.scanned.nWidth;
    if (!bBottomOnly) {
        TakeRows(search, false);
        if (TryColumns(search, "Full line - Top", 0, nWidth, BACKING_DEPTH))
            return;
    }
    // This overwrites the rows from the top.
    TakeRows(search, true);
    if (TryColumns(search, "Full line - Bottom", 0, nWidth, BACKING_DEPTH))
        return;
    // The windows look at the top again, whose rows must be fetched anew after the attempt at the
    // bottom. With bBottomOnly they stay at the bottom, although the log texts speak of the top.
    TakeRows(search, bBottomOnly);
    // Leaves half an inch free in the middle and puts a window of at most one inch on either side.
    // With 2550 columns at 300 dpi, nGap is 150, nBeside 1200 and nWindow 300, so the windows
    // cover columns 900 to 1199 and 1350 to 1649.
    const int nGap = (search.resolution.nX + 1) / 2, nBeside = (nWidth - nGap) / 2;
    const int nWindow = std::min(nBeside, search.resolution.nX);
    if (!TryColumns(search, "Partial line - Top-left", nBeside - nWindow, nWindow, WINDOW_DEPTH))
        TryColumns(search, "Partial line - Top-right", nBeside + nGap, nWindow, WINDOW_DEPTH);
}

// bBlackDocument is taken over only from a search that found no band. After a measurement it stays
// false.
struct Measurement {
    int nMessage; // CDC_NOBACKGROUND where nothing was stored
    bool bBlackDocument = false;
};

// Chooses the rows that stand for the backing and has cdcFindBackgroundColor measure them. A
// backing with line pairs is taken whole from the top, while any other must first yield a band to
// FindBand.
Measurement MeasureBacking(CDCStateBank &bank, CDCPage &page)
{
    BackingSearch search{page.ScannedRows(), page.resolution, page.settings.options.defaultBacking};
    const SourceRows &scanned = search.scanned;
    const int nBackingRows = std::min(rd(BACKING_DEPTH * page.resolution.nY), scanned.nHeight);
    // Tested on the source rows themselves, because the size of the buffers depends on the answer.
    const bool IsLinePair = cdcIsLinePairsBGImage(scanned.Rows(0, nBackingRows), page.resolution);
    // Line pairs need no further rows, since no end of the backing is searched for.
    const int nRows = IsLinePair ? nBackingRows : std::min(nBackingRows + LOOK_AHEAD, scanned.nHeight);
    search.firstRows = MakePageRetry(scanned.nWidth, nRows, scanned.format);
    if (search.firstRows)
        search.bandRoom = MakePageRetry(scanned.nWidth, nRows, scanned.format);
    // bandRoom is only requested once firstRows exists, so this one test covers both allocations.
    if (!search.bandRoom)
        return {cdcNoMemory(LOG_HERE, 2 * std::uint64_t(nRows) * scanned.RowBytes())};

    ConstPage backing = search.firstRows;
    if (IsLinePair) {
        TakeRows(search, false);
    } else {
        FindBand(search, page.settings.DoDetectBGOnBottomOnly);
        if (search.band.nMessage != MSG_SUCCESS)
            return {search.band.nMessage, search.band.bBlackDocument};
        // Replaces the view of all first rows by the band alone, in the width of the attempt that
        // found it.
        backing = search.bandRoom.Region(0, 0, search.nBandWidth, search.band.nHeight);
    }
    const BackingRequest request{.IsRearSide = page.side.nIsRearSide,
                                 .firstRows = search.firstRows,
                                 .backing = backing,
                                 .IsLinePair = IsLinePair,
                                 .resolution = page.resolution,
                                 .bUseChroma = page.options.DoUseBackgroundChr,
                                 .defaults = search.defaults,
                                 .padding = page.settings.padding};
    // A copy, because the call may change it. The page's option takes over the result only where
    // the side does not disable the use of the backing.
    bool bUseLuminance = page.options.DoUseBackgroundLum;
    const int nMessage = cdcFindBackgroundColor(bank, request, &bUseLuminance);
    if (!page.side.nDisableUseBackground)
        page.options.DoUseBackgroundLum = bUseLuminance;
    return {nMessage};
}

// Adds a caller's step, which may be negative, and keeps the sum from falling below nLeast. With
// nDiff 12, nStep -6 and nLeast 8 the sum of 6 becomes 8.
void AddStep(int &nDiff, int nStep, int nLeast, const char *szName, bool IsRearSide)
{
    nDiff += nStep;
    if (nDiff > nLeast)
        return;
    nDiff = nLeast;
    QM_LOG_AS(LOG_API, DRIVER,
              "Warning!!%s is too small. Set with the default minimum vlaue. IsRearSide=%d, BackgroundLumDiff=%d\n",
              szName, IsRearSide, nDiff);
}

// Needs the measured level, since a backing of at most 64 takes the black steps. One whose level
// is unknown does not count as dark and takes the ordinary ones. Chroma has a single step for
// both.
void AddCallersSteps(CDCBacking &backing, bool IsRearSide)
{
    const CDCBackingSteps &steps = cdcEngine().side[IsRearSide].nBgDiffSteps;
    const bool bDark = backing.IsDark();
    AddStep(backing.BackgroundLumDiff, bDark ? steps.nBlackLumDiffStep : steps.nLumDiffStep, 8, "BackgroundLumDiff",
            IsRearSide);
    AddStep(backing.BackgroundLumVDiff, bDark ? steps.nBlackLumVDiffStep : steps.nLumVDiffStep, 10,
            "BackgroundLumVDiff", IsRearSide);
    AddStep(backing.BackgroundChrDiff, steps.nChrDiffStep, 6, "BackgroundChrDiff", IsRearSide);
}

void LogBacking(const CDCBacking &backing, const CDCPage &page)
{
    QM_LOG_AS(LOG_ENGINE, DRIVER, "Background information: IsRearSide=%d, nDoGetBackground=%d\n", page.side.nIsRearSide,
              backing.nDoGetBackground);
    QM_LOG_AS(LOG_ENGINE, DRIVER, "nDoUseBackgroundLum=%d, nDoUseBackgroundChr=%d\n", page.options.DoUseBackgroundLum,
              page.options.DoUseBackgroundChr);
    QM_LOG_AS(LOG_ENGINE, DRIVER, "nDoGetBackground=%d, backgroundValL=%d, backgroundValR=%d\n",
              backing.nDoGetBackground, backing.backgroundValL, backing.backgroundValR);
    QM_LOG_AS(LOG_ENGINE, DRIVER, "backgroundLumDiff=%d, backgroundLumVDiff=%d, backgroundChrDiff=%d\n",
              backing.BackgroundLumDiff, backing.BackgroundLumVDiff, backing.BackgroundChrDiff);
    QM_LOG_AS(LOG_ENGINE, DRIVER, "backgroundWBCbStep=%d, backgroundWBCrStep=%d\n", backing.backgroundWBCbStep,
              backing.backgroundWBCrStep);
    QM_LOG_AS(LOG_ENGINE, DRIVER, "nDoDetectHorizontal=%d, nDoDetectSide=%d, nDoDetectSideDiff=%d\n",
              backing.nDoDetectHorizontal, backing.nDoDetectSide, backing.nDoDetectSideDiff);
}
} // namespace

// Resets the side, sets defaults, measures, and only then applies corrections, each of which works
// on the values left by the one before. Finding no backing does not by itself make the page fail.
int cdcStartRun(CDCStateBank &bank, CDCPage &page)
{
    const bool IsRearSide = page.side.nIsRearSide;
    cdcCheckModelBg(page.tuning, page.options);
    // Has to come before anything is stored below, as it forgets the side's run.
    cdcResetInfo(bank, IsRearSide);
    const CDCDefaultBacking &defaults = page.settings.options.defaultBacking;
    // A reference into the bank, so the corrections below see what the measurement has stored
    // there.
    CDCBacking &backing = bank.bg.side[IsRearSide];
    // These steps stand where nothing gets measured.
    backing.BackgroundLumDiff = backing.BackgroundLumVDiff = defaults.nDefaultBGLumDiff;
    // The finder's values are not kept per side, so a new run of either side clears them for both.
    cdcEngine().finder = {};
    CDCRun &run = bank.in.side[IsRearSide];
    run.nWidth = page.rows.nWidth;
    run.format = page.rows.format;
    run.resolution = page.resolution;
    // A page too small for the search still begins a run and succeeds, but with the default steps
    // and without the caller's corrections.
    run.bBackingSought = cdcCheckPageSize(page.ScannedRows(), page.resolution) == MSG_SUCCESS;
    if (!run.bBackingSought)
        return MSG_SUCCESS;

    const Measurement measured = MeasureBacking(bank, page);
    // Only messages below MSG_SUCCESS stop the page. With others the corrections go on, and
    // bBlackDocument can reach BelieveCaller.
    if (measured.nMessage < MSG_SUCCESS)
        return measured.nMessage;
    AddCallersSteps(backing, IsRearSide);
    // Must follow the measurement, because cdcSetBackgroundInfo works this flag out anew when it
    // stores a backing.
    if (page.options.DetectSideRange > CDC_USUAL_SIDE_RANGE) {
        backing.nDoDetectSideDiff = false;
        QM_LOG_AS(LOG_API, DRIVER,
                  "Warning!!dDetectSideRange is bigger than default value. Set not to detect SideDiff. IsRearSide=%d\n",
                  IsRearSide);
    }
    cdcCheckModelBgAdjust(page.tuning, cdcDefaultBackgroundLumDiff(defaults), backing);
    BelieveCaller(cdcDefaultBackgroundColor(defaults), measured.bBlackDocument, backing);
    LogBacking(backing, page);
    return MSG_SUCCESS;
}
} // namespace crop
