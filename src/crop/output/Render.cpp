// The output is made row by row: padding where its line lies outside the source, interpolation inside, and then, over
// the pixels just made, whichever of the corrections and tests the page needs.
#include "crop/output/Render.h"

#include "base/Threads.h"
#include "color/ColorDetection.h"
#include "crop/Grain.h"
#include "crop/output/BackingTest.h"
#include "platform/Vectors.h"

#include <cstring>
#include <optional>

namespace crop
{
namespace
{

// The public entry picks a first padding colour, and RenderWindow then joins the page with the
// rows kept above and below it into one table, on which interpolation and backing test are built.
// Everything a row needs travels in one constant Rendering, so bands of rows can be made
// independently of each other. The mask has to exist before the rows are made, because they write
// into it which pixels are padding. Repainting in the paper's colour comes last, since it measures
// the finished output and finds the padding through that mask.
constexpr int TURNED_TILE = 256; // pixels of a row that runs down the source: their source rows stay in the cache

// Which rows and columns of the source have a pixel that may take the correction of a calibration line.
struct CalibratedArea {
    // Half-open spans in source positions. Both stay empty without a calibration table, and an
    // empty row span makes RenderPixels skip the correction.
    Span columns, rows;
};

// The bank, source and interpolation are held by reference, so they must outlive the rendering.
// RenderWindow keeps them alive until all rows are done.
struct Rendering {
    const CDCStateBank &bank;
    const JoinedSource &source;
    const Interpolation &interpolation;
    const FixedTurn turn;
    const CalibratedArea calibrated;
    const std::optional<BackingTest> backing;
    const Page output, mask;
    const RenderedPadding padding;
};

// Bad columns are not filled where a straight document fills the scan: what passed for one may then be a printed line.
bool FillsBadColumns(const CDCStateBank &bank, int nHeight)
{
    const CDCDocInfo &doc = bank.doc;
    // The limit is half the vertical resolution, rounded up. At 300 it is (300 + 1) / 2 = 150
    // rows: a page of 1000 rows with a document of 851 still counts as filled, with 850 it does
    // not. A document height below 1 is not compared at all.
    const bool bOtherHeight =
        doc.nDocHeight >= 1 && std::abs(doc.nDocHeight - nHeight) >= (bank.in.YResolution + std::int64_t(1)) / 2;
    return bank.info.DoFillBadPixels && (std::abs(doc.dDocAngle) >= 0.5 || bOtherHeight);
}

// Gives the source position of the row's pixel 0 and the step to the next pixel, both in fixed
// point. The output pixel is first placed in the unturned window, then moved by the crop position,
// then turned by the skew.
SourceLine LineOfRow(const Rendering &job, int nRow)
{
    const CDCOut &out = job.bank.out;
    // On a quarter turn OutWidth is the window's height, so nLastColumn then counts window rows.
    // At 90 degrees output row 3 starts at the bottom of window column 3 and runs upwards.
    const int nLastColumn = out.OutWidth - 1, nRowsBelow = out.OutHeight - 1 - nRow;
    // In the window, for 0, 90, 180 and 270 degrees: the row's first pixel, and the step to its next.
    const CDCPoint firsts[] = {{0, nRow}, {nRow, nLastColumn}, {nLastColumn, nRowsBelow}, {nRowsBelow, 0}};
    constexpr CDCPoint STEPS[] = {{1, 0}, {0, -1}, {-1, 0}, {0, 1}};
    // The index needs a rotation of exactly 0, 90, 180 or 270, which NearestRightAngle provides.
    // 270 / 90 picks the last entry.
    const CDCPoint first = firsts[out.nOutRotation / 90], step = STEPS[out.nOutRotation / 90];
    // Widened to 64 bits before the multiplication, so that the fixed-point products do not
    // overflow an int.
    const std::int64_t x = std::int64_t(out.CropPosX_Beg) + first.x, y = std::int64_t(out.CropPosY_Beg) + first.y;
    const auto [nSinX, nSinY, nCos] = job.turn;
    // The step is turned but not moved by the crop position, as it is a difference between two
    // positions.
    return {x * nCos - y * nSinX, x * nSinY + y * nCos, step.x * nCos - step.y * nSinX, step.x * nSinY + step.y * nCos};
}

// ---- Calibration lines

// The span from the first to the last index that passes the test. It begins one earlier, because positions are rounded
// to the nearest index.
template <class Test> Span SpanWhere(Span all, Test test)
{
    // If no index passes, this loop runs to the end and the result is an empty span. If 5 to 8
    // pass, the result is {4, 9}. Indexes between the two ends that fail the test stay in the
    // span, so its user has to test each pixel again.
    while (all.nFirst < all.nEnd && !test(all.nFirst))
        ++all.nFirst;
    while (all.nFirst < all.nEnd && !test(all.nEnd - 1))
        --all.nEnd;
    return all.Length() > 0 ? Span{all.nFirst - 1, all.nEnd} : Span{};
}

int CalibrationOfRow(const CDCCalibrationLine &calibration, int y)
{
    // Rows from nEndRow on count as uncorrected, and the table is not read for them.
    return y < calibration.nEndRow ? calibration.pbyCalLOIRow[y] : 0;
}

CalibratedArea CalibratedAreaOf(const CDCCalibrationLine &calibration, const JoinedSource &source)
{
    if (!calibration.pbyCalLOIRow)
        return {};
    // The columns are tested one past the page's width, because a position near the right edge can
    // round up to that index. ColumnFor maps it to a column of the table.
    return {
        SpanWhere({0, source.page.nWidth + 1}, [&](int x) { return calibration.pbyCalLOICol[source.ColumnFor(x)]; }),
        SpanWhere(source.rows, [&](int y) { return CalibrationOfRow(calibration, y); })};
}

// Darkens the calibration line: each pixel loses its luminance shifted right by its column's shift. The rows at the
// ends of a corrected stretch add to that shift, so the correction fades out.
void DimCalibrationLine(const Rendering &job, const SourceLine &line, Span pixels, std::uint8_t *pRow)
{
    // A row value with the FADING bit adds its remaining bits to the column's shift. A luminance
    // below 256 shifted right by 8 or more is 0, so such pixels can be skipped.
    constexpr int FADING = 0x80, NO_CHANGE = 8;
    const CDCCalibrationLine &calibration = job.bank.in.calibration;
    const PixelLayout layout = LayoutOf(job.output.format);
    // Half a pixel is added once to the start of the line, so that Pixel finds the nearest source
    // pixel for every index.
    const SourceLine rounded = {line.llX + POSITION_ONE / 2, line.llY + POSITION_ONE / 2, line.dx, line.dy};
    for (int i = pixels.nFirst; i < pixels.nEnd; ++i) {
        const auto [x, y] = rounded.Pixel(i);
        // Rounding can lift the row to one behind the last, hence the limit.
        const int nOfRow = CalibrationOfRow(calibration, std::min(y, job.source.rows.nEnd - 1));
        const int nOfColumn = calibration.pbyCalLOICol[job.source.ColumnFor(x)];
        // With a column shift of 2, a luminance of 200 costs 200 >> 2 = 50. In a fading row of
        // value 0x83 the shift becomes 2 + 3 = 5 and the cost 200 >> 5 = 6.
        const int nShift = nOfColumn + (nOfRow & FADING ? nOfRow - FADING : 0);
        if (!nOfRow || !nOfColumn || nShift >= NO_CHANGE)
            continue;
        std::uint8_t *pPixel = pRow + std::ptrdiff_t(i) * layout.nBits / 8;
        // Taken before any byte changes, so that each channel loses the same amount. The limit at
        // 0 below keeps a channel of 30 that should lose 50 from wrapping round to a bright value.
        const int nExcess = OutputLuminance(pPixel, layout) >> nShift;
        for (int nByte = 0; nByte < layout.nBits / 8; ++nByte)
            pPixel[nByte] = std::uint8_t(std::max(pPixel[nByte] - nExcess, 0));
    }
}

// ---- The rows

template <Format FORMAT>
VECTOR_FORMS void MarkOffBacking(const std::uint8_t *pRow, std::uint8_t *pMask, Span pixels, int nLevel, int nStep)
{
    // The layout is a compile-time constant, which leaves the loop below free of format decisions
    // and fit for vector code.
    constexpr PixelLayout LAYOUT = LayoutOf(FORMAT);
#pragma omp simd
    // The difference counts in both directions. With level 20 and step 15, a luminance of 34 is
    // backing, while 35 and also 5 are document.
    for (std::ptrdiff_t x = pixels.nFirst; x < pixels.nEnd; ++x)
        pMask[x] = std::abs(OutputLuminance(pRow + x * (LAYOUT.nBits / 8), LAYOUT) - nLevel) >= nStep ? OUT_DOCUMENT
                                                                                                      : OUT_BACKING;
}

// Only a dark backing can be told from the document by its level.
void MarkDocument(const Rendering &job, int y, Span pixels)
{
    const CDCBacking &backing = job.bank.Backing();
    std::uint8_t *pMask = job.mask.Row(y);
    // On other backings the whole span becomes document, so the mask then tells only padding from
    // the rest.
    if (!backing.IsDark())
        return std::fill(pMask + pixels.nFirst, pMask + pixels.nEnd, OUT_DOCUMENT);
    const auto Mark = [&](auto pfnMark) {
        pfnMark(job.output.Row(y), pMask, pixels, backing.backgroundVal, backing.BackgroundLumDiff);
    };
    // The format is decided once per span. Whatever is not listed is read as gray, one byte a
    // pixel.
    switch (job.output.format) {
    case Format::RGB:
        return Mark(MarkOffBacking<Format::RGB>);
    case Format::BGR:
        return Mark(MarkOffBacking<Format::BGR>);
    case Format::RGBX:
        return Mark(MarkOffBacking<Format::RGBX>);
    case Format::BGRX:
        return Mark(MarkOffBacking<Format::BGRX>);
    case Format::XRGB:
        return Mark(MarkOffBacking<Format::XRGB>);
    default:
        return Mark(MarkOffBacking<Format::GRAY>);
    }
}

// Image and mask are changed together, because RepaintWithDocumentColor later finds the padding
// through the mask alone. An empty span changes nothing.
void Pad(const Rendering &job, int y, Span pixels)
{
    PaintPadding(job.output, y, pixels.nFirst, pixels.nEnd, job.padding);
    if (job.mask)
        std::fill(job.mask.Row(y) + pixels.nFirst, job.mask.Row(y) + pixels.nEnd, OUT_PADDING);
}

void RenderPixels(const Rendering &job, int y, Span pixels)
{
    // The line describes the whole row and pixel indexes count from the row's start, so a row made
    // in tiles takes the same positions as one made in a single go.
    const SourceLine line = LineOfRow(job, y);
    const Span inside = line.Within(pixels, job.source.Columns(), job.source.rows);
    Pad(job, y, {pixels.nFirst, inside.nFirst});
    Pad(job, y, {inside.nEnd, pixels.nEnd});
    job.interpolation.Render(line, inside, job.output.Row(y));
    if (job.calibrated.rows.Length() > 0)
        DimCalibrationLine(job, line, line.Within(inside, job.calibrated.columns, job.calibrated.rows),
                           job.output.Row(y));
    // This must come before the backing is painted over. Afterwards it would judge the padding's
    // colour instead of the scan's, and would overwrite the OUT_PADDING codes that the repainting
    // looks for.
    if (job.mask)
        MarkDocument(job, y, inside);
    // Each turn paints one run of backing and goes on behind it, so the loop ends only if NextRun
    // moves forward. Without a backing test it is not entered.
    for (Span rest = inside; job.backing && rest.Length() > 0;) {
        const Span run = job.backing->NextRun(line, rest);
        Pad(job, y, run);
        rest.nFirst = run.nEnd;
    }
}

void cdcThread_GetOutputImage(const Rendering &job)
{
    const LogScope scope(LOG_VALUES, LOG_HERE);
    // On a quarter turn neighbouring output rows read the same source rows. A width of 600 is made
    // as 0 to 256, 256 to 512 and 512 to 600, each for all rows of the band before the next
    // begins. Otherwise one tile spans the row.
    const int nWidth = job.output.nWidth, nTile = job.bank.out.nOutRotation % 180 ? TURNED_TILE : nWidth;
    ForBands(job.output.nHeight, [&](int yFrom, int yTo) {
        for (int x = 0; x < nWidth; x += std::min(nTile, nWidth - x))
            for (int y = yFrom; y < yTo; ++y)
                RenderPixels(job, y, {x, x + std::min(nTile, nWidth - x)});
    });
}

// ---- Mask and padding

void MakeMask(CDCStateBank &bank)
{
    if (bank.bg.padding.DoPadColor != PAD_WITH_PAPER && !bank.info.doDetectDocCutCorners)
        return;
    bank.out.outMaskROI = Keep(MakePageRetry(bank.out.OutWidth, bank.out.OutHeight));
    // A failure here does not stop the page. Without a mask, Pad and MarkDocument leave out their
    // marks and PadsWithDocument says no, so the padding keeps its first colour.
    if (!bank.out.outMaskROI)
        QM_LOG(LOG_API, "Warning!! - CDCOut.pbyOutMaskROI Memory allocated failed. AllocatedSize=%u\n",
               unsigned(bank.out.OutWidth) * bank.out.OutHeight);
}

// With PAD_WITH_PAPER this is also the set colour, which stays on the page if no paper colour can
// be found later.
Rgb FirstPaddingColor(const CDCStateBank &bank, Format format)
{
    if (bank.bg.padding.DoPadColor == PAD_WITH_BACKING && bank.Backing().nDoGetBackground)
        return RgbOfLevel(bank.Backing().backgroundVal);
    return ColorOnPage(bank.bg.padding.PaddedColor, format);
}

// Whether the padding is repainted here in the paper's colour. If dark borders are to be eroded, that step paints the
// padding instead, unless the backing is switched too.
bool PadsWithDocument(const CDCStateBank &bank)
{
    return bank.bg.padding.DoPadColor == PAD_WITH_PAPER && bank.out.outMaskROI &&
           (bank.info.DoSwitchBackground || !bank.info.ErodesAtReadOut());
}

void RepaintWithDocumentColor(CDCStateBank &bank, const Page &output, RenderedPadding *pPadding)
{
    const ConstPage mask = bank.out.outMaskROI;
    BGPColors colors;
    if (QMBGPColorDetection(output, OutputResolution(bank), {.nMaxColorCount = 1, .mask = mask}, colors) !=
            MSG_SUCCESS ||
        colors.nCount == 0) {
        QM_LOG(LOG_API, "Warning!! - Detect document background failed!\n");
        // The padding is left as it was painted, and pPadding still describes it correctly.
        return;
    }
    bank.bg.nHasDocBGColor = true;
    // The bank keeps the colour as detected, while the padding takes it through ColorOnPage, which
    // makes it a gray level on a gray page. The true that goes with it turns on the grain.
    bank.bg.DocBGColor = {colors[0].R, colors[0].G, colors[0].B};
    *pPadding = {ColorOnPage(bank.bg.DocBGColor, output.format), true};
    ForRows(output.nHeight, [&](int y) {
        const std::uint8_t *pRow = mask.Row(y), *pEnd = pRow + mask.nWidth;
        // Goes from one run of padding to the next. With padding at 0, 1 and 4 in a row of five,
        // it paints 0 to 2, then 4 to 5, and the search over the remaining 0 bytes returns null
        // and ends the loop.
        for (const std::uint8_t *pRun = pRow;
             (pRun = static_cast<const std::uint8_t *>(std::memchr(pRun, OUT_PADDING, pEnd - pRun)));) {
            const std::uint8_t *pBehind =
                std::find_if(pRun, pEnd, [](std::uint8_t byCode) { return byCode != OUT_PADDING; });
            PaintPadding(output, y, int(pRun - pRow), int(pBehind - pRow), *pPadding);
            pRun = pBehind;
        }
    });
}

int RenderWindow(CDCStateBank &bank, const SourceRows &page, const Page &output, const RenderedPadding &padding)
{
    const CDCRun &run = bank.Run();
    const int nAbove = run.topExImage.nHeight, nBelow = run.topImageNext.nHeight;
    const RowTable following = nBelow ? MakeRowTable(run.topImageNext) : RowTable();
    const RowTable all = JoinRows(run.topExImage, page, following);
    // An empty following table is an error only when there are rows below that it should hold.
    if (!all || (nBelow && !following))
        return cdcNoMemory(LOG_HERE, (std::uint64_t(nAbove) + page.nHeight + nBelow) * sizeof(void *));
    // Rows are counted from the page's first, so those kept above it have negative numbers. With
    // 40 above, a page of 3000 and 100 below, the span is {-40, 3100}.
    const JoinedSource source = {all.Rows(nAbove, page.nHeight),
                                 {-nAbove, page.nHeight + nBelow},
                                 FillsBadColumns(bank, page.nHeight) ? bank.in.columns : CDCColumnMap()};
    const Interpolation interpolation(source, output.format);
    if (!interpolation)
        return cdcNoMemory(LOG_HERE, page.nWidth * sizeof(Span));

    std::optional<BackingTest> backing;
    if (bank.info.DoSwitchBackground) {
        // The samples are extended before the test is built from the bank, and a failure ends the
        // page before any pixel is written.
        if (const int nMessage = ExtendSamples(bank, following); nMessage < MSG_SUCCESS)
            return nMessage;
        backing.emplace(bank, source);
    }
    // Needed before the Rendering is put together, as that takes the mask from the bank.
    MakeMask(bank);
    QM_LOG(LOG_VALUES, "Call cdcThread_GetOutputImage%s with %d threads.\n", backing ? "WithBgSwitch" : "", 1);
    // The angle is the one StoreCut left for this side, so the size step has to come first. It is
    // 0 for a window that is not straightened.
    const PixelSlant slant(bank.out.dOutSkewAngle[bank.in.IsRearSide], bank.in.Resolutions());
    cdcThread_GetOutputImage({bank, source, interpolation, FixedTurnOf(slant),
                              CalibratedAreaOf(bank.in.calibration, source), backing, output, bank.out.outMaskROI,
                              padding});
    return MSG_SUCCESS;
}

void LogPadding(const LogPlace &place, const RenderedPadding &padding)
{
    QM_LOG_FROM(LOG_VALUES, place, "Out: Has outImage Pad color pnDoPadDocBGColor[0]=%d\n", padding.bIsDocumentColor);
    QM_LOG_FROM(LOG_VALUES, place, "Out: OutImage Pad color pbyDstImagePadVal-[0]=%d, [1]=%d, [2]=%d\n",
                padding.color.byRed, padding.color.byGreen, padding.color.byBlue);
}

} // namespace

Resolution OutputResolution(const CDCStateBank &bank)
{
    const auto [nX, nY] = bank.in.Resolutions();
    return bank.out.nOutRotation % 180 ? Resolution{nY, nX} : Resolution{nX, nY};
}

// For a gray page all three channels get the same level, which is why PaintPadding can use red
// alone there.
Rgb ColorOnPage(Rgb color, Format format)
{
    return format == Format::GRAY ? RgbOfLevel(cdcGrayOfFill(color.byRed, color.byGreen, color.byBlue)) : color;
}

void PaintPadding(const Page &page, int y, int xFirst, int xEnd, const RenderedPadding &padding)
{
    const PixelLayout layout = LayoutOf(page.format);
    const Rgb color = padding.color;
    const bool bGrain = padding.bIsDocumentColor;
    // The grain is asked for by position on the page and channel, not by place in the run, so it
    // does not depend on how a row is split into runs.
    const auto Level = [=](std::uint8_t byLevel, int x, int nChannel) {
        return bGrain ? WithGrain(byLevel, GrainAt(x, y, nChannel)) : byLevel;
    };
    std::uint8_t *pPixel = page.Region(xFirst, y, 0, 0).pPixels;
    if (!page.IsColor()) {
        for (int x = xFirst; x < xEnd; ++x)
            *pPixel++ = Level(color.byRed, x, 0);
        return;
    }
    for (int x = xFirst; x < xEnd; ++x, pPixel += layout.nBits / 8) {
        pPixel[layout.nRed] = Level(color.byRed, x, 0);
        pPixel[layout.nGreen] = Level(color.byGreen, x, 1);
        pPixel[layout.nBlue] = Level(color.byBlue, x, 2);
        // nPad is negative in layouts without a fourth byte.
        if (layout.nPad >= 0)
            pPixel[layout.nPad] = 0;
    }
}

int cdcGetOutputImage(CDCStateBank &bank, const SourceRows &page, const Page &output, RenderedPadding *pPadding)
{
    const LogPlace place = {__FILE_NAME__, __LINE__,
                            bank.info.DoSwitchBackground ? "cdcGetOutputImageWithBgSwitch" : __func__};
    LogScope scope(LOG_INNER, place, MESSAGES);
    *pPadding = {FirstPaddingColor(bank, output.format)};
    const int nMessage = RenderWindow(bank, page, output, *pPadding);
    // Repainting needs complete rows and a complete mask, so it is left out after a failure.
    if (nMessage == MSG_SUCCESS && PadsWithDocument(bank))
        RepaintWithDocumentColor(bank, output, pPadding);
    LogPadding(place, *pPadding);

    // The next page begins behind the rows that followed this one.
    CDCSideResults &results = bank.Results();
    // Replaces the flag that the size step set: a page without edges that renders well ends with
    // false. The positions below are moved back even after a failure; 2900 with 100 following rows
    // becomes 2800.
    results.nErrorFlag = nMessage < MSG_SUCCESS;
    results.nLastImageBottomLeftPos -= bank.Run().topImageNext.nHeight;
    results.nLastImageBottomPos -= bank.Run().topImageNext.nHeight;
    QM_LOG(LOG_VALUES, "Out: pInfo->nLastImageBottomLeftPos=%d\n", results.nLastImageBottomLeftPos);
    QM_LOG(LOG_VALUES, "Out: pInfo->nLastImageBottomPos=%d\n", results.nLastImageBottomPos);
    return scope.Out(nMessage);
}
} // namespace crop
