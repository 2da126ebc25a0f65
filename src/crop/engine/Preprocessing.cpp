// From a page to the material on which its skew and its borders are searched: maps that replace spoilt columns by sound
// ones, samples at 100 dots per inch, their edges, and a first guess at where the document lies.
#include "base/EngineLog.h"
#include "base/Threads.h"
#include "crop/edges/Edges.h"
#include "crop/engine/Steps.h"
#include "crop/samples/ColumnFaults.h"
#include "crop/samples/Samples.h"
#include "crop/samples/Streaks.h"

#include <cmath>
#include <cstring>

namespace crop
{
namespace
{
constexpr LogForm PREPROCESSING = {LOG_VALUES, "cdcPreprocessing"};

// What lives for one call.
struct Preprocessing {
    CDCStateBank &bank;
    const CDCPage &page;
    // These references are initialised from bank, so bank has to stay declared before them.
    CDCIn &in = bank.in;
    CDCInfo &info = bank.info;
    const CDCBacking &backing = bank.Backing();
    // Owns the memory that sampledColumns points into, so both have to live equally long.
    Buffer<std::uint8_t> columnBlock = {};
    CDCColumnMap sampledColumns = {}; // those of the record, and a calibration line too
    PageBuffer chroma = {};           // where the backing's colour is of use
    PageBuffer infrared = {};         // made from the two others, on a non-uniform black backing
    // Stays 0 outside page mode.
    int nFirstRow = 0;                // of the scanned area, in the samples

    // The rows that are filled with samples. In page mode they reach past SampleHeight to the rows
    // below the area. The room of SmpHeightExtra rows that follows them is not counted.
    int SampledRows() const { return info.SampleHeight + info.SmpHeightMemDiff; }
};

// The rows from nFirst up to but not including nEnd. An empty page gives an empty page, so callers
// may pass the chrominance or infrared samples without asking whether they were made.
Page RowsOf(const Page &page, int nFirst, int nEnd)
{
    return page ? page.Region(0, nFirst, page.nWidth, nEnd - nFirst) : Page();
}

void SaveSample(const Preprocessing &work, const Page &sample, const char *szName)
{
    if (sample)
        cdcSaveSamples(RowsOf(sample, 0, work.SampledRows()), szName);
}

// ---- Columns

// How many of the kept rows are sampled: 60 % after a straight page, and all of them after one at 45 degrees. The
// steeper the page before lay, the further this one may reach up beside it.
int KeptRowsInUse(int nKeptRows, double dLastAngle)
{
    // With 100 kept rows and a last skew of 10 degrees, the tangent is 0.176 and the share 0.67,
    // so 67 rows are used. Beyond 45 degrees the share would exceed 1, and the minimum holds it at
    // the rows there are.
    return std::min(nKeptRows, rd(nKeptRows * (0.6 + 0.4 * std::abs(std::tan(dLastAngle * CDC_RADIANS)))));
}

// All columns sound. The map lies in the block that is returned.
Buffer<std::uint8_t> MakeColumnMap(int nWidth, int nMargin, CDCColumnMap &columns)
{
    // Each column, with those of the margins, takes 3 bytes: 2 for the position of its replacement
    // and 1 for its mark. The 16-bit positions come first in the block, which keeps them aligned.
    const int nEntries = nWidth + 2 * nMargin;
    Buffer<std::uint8_t> block = MakeBufferRetry<std::uint8_t>(3 * std::uint64_t(nEntries));
    if (!block)
        return block;
    // Both pointers are moved on by the margin, so that indexes from -nMargin to nWidth + nMargin
    // - 1 are valid in both tables.
    columns = {block.get() + 2 * nEntries + nMargin, reinterpret_cast<std::uint16_t *>(block.get()) + nMargin, nWidth,
               nMargin};
    // Columns of the margins do not exist in the page, so they are marked 0 and lead to the
    // nearest real column. With a width of 1000, column -3 leads to 0 and column 1005 to 999. The
    // positions have 16 bits, which limits the width that a map can serve.
    for (int x = -nMargin; x < nWidth + nMargin; ++x) {
        columns.pbyPOI[x] = x >= 0 && x < nWidth ? 255 : 0;
        columns.pPOIPos[x] = std::uint16_t(std::clamp(x, 0, nWidth - 1));
    }
    return block;
}

// Makes the table for the calibration line and two column maps that start out alike. One map is
// kept in the bank, the other lives in work and may be given more marks.
int MakeColumnTables(Preprocessing &work)
{
    CDCIn &in = work.in;
    const SourceRows &rows = work.page.rows;
    // The margin is one inch of columns, but at least 8.
    const int nMargin = std::max(8, in.XResolution), nKeptRows = work.bank.Run().topExImage.nHeight;
    // What follows a page is less high than the page is wide.
    const std::uint64_t unRows =
        std::uint64_t(nKeptRows) + rows.nHeight + RowsAsHighAs(rows.nWidth, work.page.resolution);
    // One block serves two tables: first a byte for each row, then a byte for each column with a
    // margin on either side. It starts zeroed, so nothing is marked yet.
    const std::uint64_t unBytes = unRows + rows.nWidth + 2 * nMargin;
    in.pCalLLOI = Keep(MakeBufferRetry<std::uint8_t>(unBytes, ZERO_FILLED));
    if (!in.pCalLLOI)
        return cdcNoMemory(LOG_HERE, unBytes);
    // The row table is entered after the kept rows, so row 0 is the first of this page and the
    // kept rows have negative indexes. The column table is entered after its left margin. The last
    // value counts the rows from row 0 on, without the kept ones.
    in.calibration = {in.pCalLLOI.get() + nKeptRows, in.pCalLLOI.get() + unRows + nMargin, int(unRows) - nKeptRows};
    // The second map is tried only when the first was made. A failure of either therefore leaves
    // columnBlock empty, and the one test at the end covers both.
    in.pPOI = Keep(MakeColumnMap(rows.nWidth, nMargin, in.columns));
    if (in.pPOI)
        work.columnBlock = MakeColumnMap(rows.nWidth, nMargin, work.sampledColumns);
    return work.columnBlock ? MSG_SUCCESS : cdcNoMemory(LOG_HERE, 3 * std::uint64_t(rows.nWidth + 2 * nMargin));
}

// Lets the stored line pairs follow this page. A failure is only logged, and Preprocess goes on
// with its next step.
void FollowLinePairs(const Preprocessing &work)
{
    const CDCBacking &backing = work.backing;
    QM_LOG(PREPROCESSING, "cdcCompensateLinePairBackground\n");
    // The allowed difference is 4 above BackgroundLumVDiff, but at least 11: a value of 5 gives
    // 11, and 10 gives 14.
    const int nMessage = cdcCompensateLinePairsBg(backing.pBgLine.get(), backing.pBgComLine, work.page.ScannedRows(),
                                                  work.page.resolution, std::max(backing.BackgroundLumVDiff + 4, 11));
    if (nMessage < MSG_SUCCESS || nMessage == CDC_NOBACKGROUND)
        QM_LOG_AS(LOG_API, "cdcPreprocessing", "Do calibration failed!! But still continue following.\n");
}

void FindCalibrationLine(const Preprocessing &work)
{
    const CDCBacking &backing = work.backing;
    // The search needs a measured backing with a level below 64, on which horizontal edges are
    // looked for as well.
    if (!backing.nDoGetBackground || backing.backgroundVal >= 64 || !backing.nDoDetectHorizontal)
        return;
    // An empty calibration record is passed when the line is not to be filled later. The search
    // itself runs either way, because the samples need its columns.
    const CalibrationSearch search{work.page.resolution, backing.backgroundVal, backing.BackgroundLumDiff,
                                   work.in.UsedTopRows(),
                                   work.info.DoFillCalibrationLine ? work.in.calibration : CDCCalibrationLine()};
    // The marks go into the map for the samples and not into the one kept in the bank. It has to
    // run before FindBadColumns, which leaves columns alone that are marked here.
    cdcDetectBGCalibrationLine(work.page.rows, search, work.sampledColumns);
}

// Marks the bad columns in both column maps, and returns the number of groups of them.
int FindBadColumns(const Preprocessing &work)
{
    if (work.info.DisableDetectBadPixels)
        return 0;
    const CDCBacking &backing = work.backing;
    const CDCSideSettings &side = cdcEngine().side[work.in.IsRearSide];
    // The threshold starts from the vertical difference, at most 12, gets 1 to 3 more on a
    // measured backing, and is never below 4. A difference of 20 on a measured backing of level
    // 200 that is not dim gives 12 + 3 = 15. A difference of 2 without a measured backing gives 4.
    int nDiffThr = std::min(backing.BackgroundLumVDiff, 12);
    if (backing.nDoGetBackground)
        nDiffThr += backing.IsDim() ? 1 : backing.backgroundVal <= 160 ? 2 : 3;
    // A backing with even ends needs no side range. Otherwise the inches become columns of the
    // page: 0.06 inch at 200 dots per inch is 12 columns.
    const int nSideRange = backing.nDoDetectSideDiff ? 0 : rd(work.in.XResolution * work.page.options.DetectSideRange);
    const BadPixelSearch search{work.page.resolution,        std::max(nDiffThr, 4),        work.in.IsPageMode,
                                side.nBadPixelsAdaptiveMode, side.byBadPixelsSetRegionThr, nSideRange};
    const CDCColumnMap &found = work.in.columns, &sampled = work.sampledColumns;
    QM_LOG(PREPROCESSING, "cdcGetBadPixels_8u\n");
    const int nGroups = cdcGetBadPixels_8u(work.page.ScannedRows(), search, found);
    // Carries the finds over to the map for the samples. A column already marked there keeps its
    // replacement, since the one from this search was chosen without knowing of the calibration
    // line.
    for (int x = 0; x < found.nPOIWidth; ++x)
        if (!found.pbyPOI[x] && sampled.pbyPOI[x]) {
            sampled.pbyPOI[x] = 0;
            sampled.pPOIPos[x] = found.pPOIPos[x];
        }
    return nGroups;
}

// ---- Samples

int SetSampleSize(Preprocessing &work)
{
    const CDCPage &page = work.page;
    CDCInfo &info = work.info;
    // The kept rows in use lie above the page in the samples, so they count towards the height
    // wherever a size is worked out.
    const int nAbove = work.in.nTopExLinesUsed;
    const SampleScale scale = SampleScaleOf(page.resolution);
    const SampleSize size =
        cdcGetResizeInfo(page.rows.nWidth, page.area.nBottom + nAbove, scale, page.rows.nHeight + nAbove, nAbove);
    // Only messages below MSG_SUCCESS are failures here; others pass, and MSG_SUCCESS is returned
    // in their place.
    if (size.nMessage < MSG_SUCCESS)
        return size.nMessage;
    info.fScaleX = scale.fX;
    info.fScaleY = scale.fY;
    info.SampleResolution = CDC_SAMPLE_RESOLUTION;
    info.SampleWidth = size.nWidth;
    info.SampleHeight = size.nHeight;
    // Spare rows below the samples, half as many as the samples are wide. MakeSampleRoom adds them
    // to the luminance, edge and region planes, but not to the chrominance and infrared samples.
    info.SmpHeightExtra = size.nWidth / 2;
    info.nScaleOriginPos = size.nTopLines;
    info.nHasJunction = !work.in.nIsNewDoc;
    // The sample row at which this page begins under the kept rows. With 60 kept rows in use and
    // fScaleY at 2, it is row 30.
    info.nJunctionRow = tr(float(nAbove) / scale.fY + 0.5f);
    // Only in page mode are rows outside the area sampled. The first row is rounded up, so that no
    // sample of the area reaches above its top: a top of 5 at a scale of 2 gives row 3.
    if (work.in.IsPageMode) {
        info.SmpHeightMemDiff = std::max(size.nHeightEx - size.nHeight, 0);
        work.nFirstRow = tr(float(page.area.nTop) / scale.fY + 0.999999f);
    }
    return MSG_SUCCESS;
}

// Makes and clears the planes whose size SetSampleSize has worked out, then sets the pointers into
// them.
int MakeSampleRoom(Preprocessing &work)
{
    CDCInfo &info = work.info;
    const int nWidth = info.SampleWidth, nRows = work.SampledRows() + info.SmpHeightExtra;
    // An edge plane has a frame of CDC_EDGE_FRAME on all four sides, so that neighbours of a
    // border pixel can be read without a test.
    const std::uint64_t unPlane = (std::uint64_t(nRows) + 2 * CDC_EDGE_FRAME) * (nWidth + 2 * CDC_EDGE_FRAME);
    // Two planes share one buffer, and their sizes are held and handed to the threads as int. A
    // larger count would overflow there, so it is refused as if there were no memory.
    if (2 * unPlane > INT32_MAX)
        return cdcNoMemory(LOG_HERE, 2 * unPlane);
    info.nEdgeStride = nWidth + 2 * CDC_EDGE_FRAME;
    // The way from the start of a plane to its first real pixel: the rows of the frame, and then
    // its columns. With a frame of 4 and 850 samples across, the stride is 858 and the offset 4 *
    // 858 + 4 = 3436.
    info.nEdgeOriginOffset = (info.nEdgeStride + 1) * CDC_EDGE_FRAME;
    info.nEdgePlaneSize = int(unPlane);

    bool bEnough = true; // after the first failure nothing more is tried: each try waits for memory
    // The buffers are cleared because later steps do not write every entry: the frames, the spare
    // rows and the rows above the scanned area have to read as empty.
    const auto make = [&]<class T>(LastingBuffer<T> &buffer, std::uint64_t unCount) {
        bEnough = bEnough && (buffer = Keep(MakeBufferRetry<T>(unCount)));
        if (bEnough) // megabytes to clear, so the threads share the work
            ForBands(int(unCount),
                     [&](int nFrom, int nTo) { std::fill(buffer.get() + nFrom, buffer.get() + nTo, T()); });
    };
    const auto makeSample = [&](PageBuffer &sample) {
        bEnough = bEnough && (sample = MakePageRetry(nWidth, work.SampledRows()));
    };
    make(info.pSmpImageLum, std::uint64_t(nRows) * nWidth);
    // Holds two planes, one after the other: the edges of the luminance and those of the infrared
    // samples.
    make(info.pEdge, 2 * unPlane);
    if (info.nDoGetROI || work.in.IsPageMode)
        make(info.pROI, unPlane);
    if (work.backing.IsLinePair) {
        make(info.pnSmpLineBg, nWidth);
        make(info.pnSmpLineComBg, nWidth);
    }
    // A gray page has no colour to compare with the backing, so its chrominance is left out. Later
    // steps take an empty page as the sign to skip it.
    if (work.bank.bg.nDoUseBackgroundChr && work.page.rows.IsColor())
        makeSample(work.chroma);
    if (info.defaultBacking.nDefaultIsNonuniformBlackBG)
        makeSample(work.infrared);
    if (!bEnough)
        return cdcNoMemory(LOG_HERE, unPlane);

    // Both origins point to the first pixel inside the frame. The infrared plane starts one plane
    // size after the other, so the same offset fits both.
    info.pEdgeOrigin = info.pEdge.get() + info.nEdgeOriginOffset;
    info.pIREdgeOrigin = info.pEdgeOrigin + info.nEdgePlaneSize;
    // The region starts as the whole scanned area. Rows above nFirstRow and below SampleHeight
    // keep the 0 they were cleared to.
    if (info.pROI) {
        info.pROIOrigin = info.pROI.get() + info.nEdgeOriginOffset;
        for (int y = work.nFirstRow; y < info.SampleHeight; ++y)
            std::memset(info.Region().Row(y), 0xFF, std::size_t(nWidth));
    }
    return MSG_SUCCESS;
}

// Fills the planes that MakeSampleRoom has made. The columns go through sampledColumns, so spoilt
// ones are replaced before they can be mixed into a sample.
int TakeSamples(const Preprocessing &work)
{
    const CDCInfo &info = work.info;
    const CDCBacking &backing = work.backing;
    const SourceRows &rows = work.page.rows;
    const Sampling sampling{{info.fScaleX, info.fScaleY},
                            work.sampledColumns.pPOIPos,
                            backing.IsLinePair,
                            backing.backgroundWBCbStep,
                            backing.backgroundWBCrStep};
    // The lines of the backing are reduced through the same column map as the page, so that each
    // entry matches the sample column below it.
    if (backing.IsLinePair) {
        cdcResizeLine(backing.pBgLine.get(), rows.nWidth, sampling, info.pnSmpLineBg.get(), info.SampleWidth);
        cdcResizeLine(backing.pBgComLine, rows.nWidth, sampling, info.pnSmpLineComBg.get(), info.SampleWidth);
    }
    QM_LOG(PREPROCESSING, "cdcResizeFromTwoInputs_2D\n");
    const int nBottom = work.page.area.nBottom, nHeight = info.SampleHeight, nEnd = work.SampledRows();
    // Without chrominance, RowsOf gives empty pages here and below, and only the luminance is
    // sampled.
    const Page luminance = info.Luminance(), chroma = RowsOf(work.chroma, 0, nHeight);
    // The kept rows and the page down to the bottom of the area fill the first SampleHeight rows.
    // What lies below the area is sampled by a second call, so that it starts exactly at row
    // SampleHeight and does not share a sample with the area.
    int nMessage = cdcResizeFromTwoInputs(work.in.UsedTopRows(), rows.Rows(0, nBottom), sampling, luminance, chroma);
    if (nMessage >= MSG_SUCCESS && nEnd > nHeight)
        nMessage = cdcResizeFromTwoInputs({}, rows.Rows(nBottom, rows.nHeight - nBottom), sampling,
                                          RowsOf(luminance, nHeight, nEnd), RowsOf(work.chroma, nHeight, nEnd));
    // Streaks are painted over only where bad pixels are not going to be filled. Line pairs are
    // left alone, since their stripes belong to the backing. The infrared samples are made after
    // this step and so from the painted ones.
    if (nMessage >= MSG_SUCCESS && !info.DoFillBadPixels && !backing.IsLinePair)
        nMessage = PaintOverStreaks(RowsOf(luminance, work.nFirstRow, nHeight), RowsOf(chroma, work.nFirstRow, nHeight),
                                    backing);
    if (nMessage < MSG_SUCCESS)
        return nMessage;
    if (work.infrared) {
        QM_LOG(PREPROCESSING, "cdcConvertImageIntoIRImage for nonuniform black BG\n");
        cdcConvertImageIntoIRImage(RowsOf(luminance, 0, nEnd), chroma, work.infrared, backing.BackgroundChrDiff);
    }
    SaveSample(work, luminance, "QMCDC_ScaledImage_Org.tif");
    SaveSample(work, luminance, "QMCDC_ScaledImage_Lum.tif");
    SaveSample(work, work.chroma, "QMCDC_ScaledImage_Chr.tif");
    SaveSample(work, work.infrared, "QMCDC_ScaledImage_IR.tif");
    return MSG_SUCCESS;
}

// ---- Edges

// A sheet shows no edge where the scan begins or ends within it, and would be cut at its first or last print. So in
// these rows what differs from the backing is marked also where the level is not used elsewhere.
void MarkSheetAtEnds(const Preprocessing &work, const Page &luminance, const Page &map)
{
    constexpr int END_ROWS = 3, LEAST_SHEET = int(CDC_LEAST_SIDE * CDC_SAMPLE_RESOLUTION);
    const CDCBacking &backing = work.backing;
    // Runs only on an even backing that is gray or darker and where horizontal edges are wanted.
    // If the level is in use already, cdcMarkLuminanceEdges has compared these rows with it.
    const bool bEven = backing.nDoDetectHorizontal && backing.nDoDetectSideDiff;
    if (work.bank.bg.nDoUseBackgroundLum || work.page.side.nDisableUseBackground || !bEven || !backing.IsGrayOrDarker())
        return;
    const EdgeSearch search{.nLumDiff = backing.BackgroundLumDiff,
                            .nLumVDiff = backing.BackgroundLumVDiff,
                            .bBackingKnown = true,
                            .bUseBackingLevel = true,
                            .nBacking = backing.backgroundVal};
    // The middle one of three rows decides for all of them. With a backing of 30 and a difference
    // of 12, levels from 43 up count as sheet and 42 does not.
    const auto markFrom = [&](int y) {
        const std::uint8_t *pRow = luminance.Row(y + END_ROWS / 2);
        const auto isOffBacking = [&](int nLevel) { return std::abs(nLevel - search.nBacking) > search.nLumDiff; };
        if (std::count_if(pRow, pRow + luminance.nWidth, isOffBacking) >= LEAST_SHEET) // streaks of dirt are narrower
            cdcGetDocEdges(RowsOf(luminance, y, y + END_ROWS), RowsOf(map, y, y + END_ROWS), search);
    };
    if (work.in.IsPageMode) // else the first rows are those of the page before
        markFrom(0);
    markFrom(luminance.nHeight - END_ROWS);
}

// Luminance and chrominance mark the same map, while the infrared samples have a plane of their
// own until MapEdges merges them. All searches are confined to the scanned area.
int DetectEdges(const Preprocessing &work)
{
    const CDCInfo &info = work.info;
    const CDCBacking &backing = work.backing;
    const auto scanned = [&](const Page &plane) { return RowsOf(plane, work.nFirstRow, info.SampleHeight); };
    const Page luminance = scanned(info.Luminance()), map = scanned(info.Edges());
    // The same inches as in FindBadColumns, but in samples: 0.06 inch is 6 of them.
    const int nSideRange =
        backing.nDoDetectSideDiff ? 0 : rd(work.page.options.DetectSideRange * CDC_SAMPLE_RESOLUTION);
    if (const int nMessage = cdcMarkLuminanceEdges(work.bank, luminance, map, nSideRange, backing.IsLinePair);
        nMessage != MSG_SUCCESS)
        return nMessage;
    MarkSheetAtEnds(work, luminance, map);
    if (work.chroma) {
        QM_LOG(PREPROCESSING, "cdcGetDocEdgesChrominance\n");
        cdcGetDocEdgesChrominance(scanned(work.chroma), map, backing.BackgroundChrDiff);
    }
    if (!work.infrared)
        return MSG_SUCCESS;
    QM_LOG(PREPROCESSING, "cdcGetDocIREdges\n");
    return cdcGetDocIREdges(scanned(work.infrared), scanned(info.IREdges()), InfraredThreshold(backing));
}

// The end of the sheet before may show at the top of this page.
void RemoveLastSheet(const Preprocessing &work)
{
    const CDCIn &in = work.in;
    const CDCInfo &info = work.info;
    // A new document has no sheet before it. Outside page mode the last sheet can only show in
    // kept rows, so without them there is nothing to remove.
    if (in.nIsNewDoc || (!in.IsPageMode && in.nTopExLinesUsed == 0))
        return;
    const CDCSideResults &last = work.bank.Results();
    // Moves positions of the page before to the rows of these samples. In page mode 60 rows, or
    // 0.6 inch, are taken off. With the junction at row 30 the shift is -30, and at a scale of 2
    // source row 100 becomes 50 - 30 = 20.
    const int nShift = info.nJunctionRow - (in.IsPageMode ? rd(CDC_SAMPLE_RESOLUTION * 0.6) : 0);
    const auto sampleRow = [&](int y) { return tr(float(y) * (1 / info.fScaleY) + 0.5f) + nShift; };
    // A skew below 1 degree is cleared along a level line, though it lets the edge of an A3 sheet drop by 0.2 inch.
    // More than that would take the top edge of a sheet that follows closely.
    const double dMargin = !in.IsPageMode ? 0.2 : std::abs(last.dSkewAngle) < 1 ? 0 : 0.15;
    const auto removeFrom = [&](const Page &map) {
        cdcRemoveLastEdgeBottom(map, last.dSkewAngle, sampleRow(last.nLastImageBottomLeftPos),
                                sampleRow(last.nLastImageBottomPos), dMargin);
    };
    QM_LOG(PREPROCESSING, "cdcRemoveLastEdgeBottom\n");
    // Both planes are cleared along the same line, and before they are merged. Otherwise the
    // infrared edges would bring the last sheet back into the map.
    removeFrom(info.Edges());
    if (work.infrared)
        removeFrom(info.IREdges());
}

int GuessPosition(CDCInfo &info)
{
    QM_LOG(PREPROCESSING, "cdcFindInitPositions\n");
    // Starts as the whole sample, which is what remains if the search sets nothing.
    DocPosition found{0, 0, info.SampleWidth, info.SampleHeight};
    const int nMessage = cdcFindInitPositions(info.Edges(), &found);
    // Height and width are judged apart. A find below the least side, or one whose ends are
    // reversed, is replaced by nearly the whole sample in that direction only, while the other
    // direction keeps what was found.
    const bool bLow = float(found.nBottom - found.nTop) / CDC_SAMPLE_RESOLUTION < CDC_LEAST_SIDE;
    const bool bNarrow = float(found.nRight - found.nLeft) / CDC_SAMPLE_RESOLUTION < CDC_LEAST_SIDE;
    info.nDocPos_Top = bLow ? 1 : found.nTop;
    info.nDocPos_Bottom = bLow ? info.SampleHeight - 1 : found.nBottom;
    info.nDocPos_Left = bNarrow ? 1 : found.nLeft;
    info.nDocPos_Right = bNarrow ? info.SampleWidth - 1 : found.nRight;
    return nMessage;
}

// The order matters: detect, remove the sheet before, then merge the infrared edges into the
// common map, on which GuessPosition and later steps rely.
int MapEdges(const Preprocessing &work)
{
    CDCInfo &info = work.info;
    if (const int nMessage = DetectEdges(work); nMessage != MSG_SUCCESS)
        return nMessage;
    RemoveLastSheet(work);
    if (work.infrared) {
        QM_LOG(PREPROCESSING, "cdcMergeIREdges\n");
        cdcMergeIREdges(RowsOf(info.IREdges(), 0, work.SampledRows()), RowsOf(info.Edges(), 0, work.SampledRows()));
        SaveSample(work, info.IREdges(), "QMCDC_Edge_IR.tif");
    }
    SaveSample(work, info.Edges(), "QMCDC_Edge.tif");
    return MSG_SUCCESS;
}

void LogSamples(const CDCInfo &info)
{
    QM_LOG_VALUES(
        LOG_VALUES, "cdcPreprocessing", "Out", LOGGED_FIELD(info, SampleWidth), LOGGED_FIELD(info, SampleHeight),
        LOGGED_FIELD(info, SmpHeightMemDiff), LOGGED_FIELD(info, SmpHeightExtra), LOGGED_FIELD(info, nScaleOriginPos),
        LOGGED_FIELD(info, SampleResolution), {"EdgeOriginX", CDC_EDGE_FRAME}, {"EdgeOriginY", CDC_EDGE_FRAME},
        {"Info->nDocPos_Top", info.nDocPos_Top}, {"Info->nDocPos_Left", info.nDocPos_Left},
        {"Info->nDocPos_Right", info.nDocPos_Right}, {"Info->nDocPos_Bottom", info.nDocPos_Bottom});
}

int Preprocess(Preprocessing &work, int *pnBadPixels)
{
    // Has to come first, as the sizes and the samples go by this number. The angle is still that
    // of the page before.
    work.in.nTopExLinesUsed = KeptRowsInUse(work.bank.Run().topExImage.nHeight, work.bank.Results().dSkewAngle);
    if (const int nMessage = MakeColumnTables(work); nMessage != MSG_SUCCESS)
        return nMessage;
    // With line pairs no columns are searched, and *pnBadPixels keeps the value the caller gave
    // it.
    if (work.backing.IsLinePair) { // its stripes would pass for faults
        FollowLinePairs(work);
    } else {
        FindCalibrationLine(work);
        *pnBadPixels = FindBadColumns(work);
    }
    // Each step uses what the one before has set: sizes, then room, then samples, then edges. The
    // first message other than MSG_SUCCESS ends the chain and is returned.
    int nMessage = SetSampleSize(work);
    if (nMessage == MSG_SUCCESS)
        nMessage = MakeSampleRoom(work);
    if (nMessage == MSG_SUCCESS)
        nMessage = TakeSamples(work);
    if (nMessage == MSG_SUCCESS)
        nMessage = MapEdges(work);
    return nMessage == MSG_SUCCESS ? GuessPosition(work.info) : nMessage;
}
} // namespace

// The least side is compared in inches, so it depends on the resolution of each direction; one
// short side is enough to refuse. The largest side is compared in pixels.
int cdcCheckPageSize(const SourceRows &scanned, Resolution resolution)
{
    if (float(scanned.nWidth) / float(resolution.nX) < CDC_LEAST_SIDE ||
        float(scanned.nHeight) / float(resolution.nY) < CDC_LEAST_SIDE)
        return CDC_TOOSMALL;
    return std::max(scanned.nWidth, scanned.nHeight) > CDC_LARGEST_SIDE ? MSG_NOTSUPPORT : MSG_SUCCESS;
}

int InfraredThreshold(const CDCBacking &backing)
{
    // The threshold is the distance from the backing up to white less the usual difference, but at
    // least that difference. A backing of 20 with a difference of 12 gives 223; a backing of 240
    // would give 3 and so gets 12.
    const int nDiff = backing.BackgroundLumDiff, nBelowBacking = 255 - backing.backgroundVal - nDiff;
    const int nThreshold = nBelowBacking < nDiff ? nDiff : nBelowBacking;
    QM_LOG_AS(LOG_INNER, "cdcPreprocessing", "Non-IR image Edge threshold: nDoHasIRImage=%d, nIREdgeThreshold=%d.\n", 0,
              nThreshold);
    return nThreshold;
}

// Works on whatever planes it is handed; samples and map have to cover the same rows. The settings
// come from the bank, so the backing and its use must be set before.
int cdcMarkLuminanceEdges(const CDCStateBank &bank, const ConstPage &samples, const Page &map, int nSideRange,
                          bool bLinePairs)
{
    const CDCBacking &backing = bank.Backing();
    const EdgeSearch search{.nLumDiff = backing.BackgroundLumDiff,
                            .nLumVDiff = backing.BackgroundLumVDiff,
                            .bDetectHorizontal = backing.nDoDetectHorizontal,
                            .nSideRange = nSideRange,
                            .bBackingKnown = backing.nDoGetBackground,
                            .bUseBackingLevel = bank.bg.nDoUseBackgroundLum,
                            .nBacking = backing.backgroundVal,
                            .pnLineBg = bLinePairs ? bank.info.pnSmpLineBg.get() : nullptr,
                            .pnLineComBg = bLinePairs ? bank.info.pnSmpLineComBg.get() : nullptr};
    // The full search is needed as soon as the level of the backing or horizontal edges are asked
    // for. The lighter one serves when neither is.
    if (search.bUseBackingLevel || search.bDetectHorizontal) {
        QM_LOG(PREPROCESSING, "cdcGetDocEdges\n");
        cdcGetDocEdges(samples, map, search);
    } else {
        QM_LOG(PREPROCESSING, "cdcGetDocEdgesV\n");
        cdcGetDocEdgesV(samples, map, search);
    }
    // Comes last because it works on the finished map. Its message becomes the result, so
    // DetectEdges stops if it fails.
    return bank.bg.doGetBackgroundRegionEdge ? cdcGetDocBGRegionEdgesOnly(map) : MSG_SUCCESS;
}

int cdcPreprocessing(CDCStateBank &bank, const CDCPage &page, int *pnBadPixels)
{
    LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    if (cdcCheckPageSize(page.ScannedRows(), page.resolution) == CDC_TOOSMALL) {
        QM_LOG(LOG_API, "Warning!! Too small document.\n");
        return scope.Out(CDC_TOOSMALL);
    }
    // The buffers of work are released on return, and what is to last has been put into the bank.
    // Callers therefore find the map of the record there, but not the one used for the samples.
    Preprocessing work{bank, page};
    const int nMessage = Preprocess(work, pnBadPixels);
    // Logged after a failure too, with the values that were reached by then.
    LogSamples(bank.info);
    return scope.Out(nMessage);
}
} // namespace crop
