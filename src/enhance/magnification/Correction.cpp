// The page is cut into blocks of the sizes that the scanner gave the chart's, laid out from the middle, and each inner
// block is brought to the standard size: lines at even distances are dropped, or put in as the mean of their
// neighbours. Nothing else is resampled, so print stays as sharp as it was. The correction is in whole pixels per
// block, and the first and last block of each axis stay as they are. One row and one column of the chart stand for all,
// so an error that changes along both axes at once is not corrected.
#include "base/Log.h"
#include "base/Threads.h"
#include "enhance/Magnification.h"
#include "enhance/magnification/Calibration.h"
#include "enhance/magnification/CalibrationFiles.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <span>

using namespace magnification;

namespace
{
// ---- Blocks along one axis ----

struct Block {
    int nSource, nSourceSize; // first line, and lines
    int nResult, nResultSize;

    int Surplus() const { return nSourceSize - nResultSize; }
};

// Where a line of the result comes from.
struct Line {
    int nSource; // beyond the page where a block has run out of lines
    int nCopied; // lines from here on that follow one another in the source; 0: the mean of nSource and the one before
};

// Which lines are dropped or put in depends a little on what the block does along the other axis.
enum Other { OTHER_GROWS, OTHER_STAYS, OTHER_SHRINKS, OTHERS };

Other OtherOf(const Block &block)
{
    return block.Surplus() < 0 ? OTHER_GROWS : block.Surplus() == 0 ? OTHER_STAYS : OTHER_SHRINKS;
}

struct Axis {
    Buffer<Block> blocks;
    int nBlocks = 0, nResultSize = 0;
    Buffer<Line> lines[OTHERS];

    std::span<Block> Blocks() const { return {blocks.get(), std::size_t(nBlocks)}; }
};

// Calls start(nLine) for the first line of every block but the one at 0: from the middle to the front, then to the end.
template <class Start> void ForBlockStarts(const AxisScale &scale, int nSize, Start start)
{
    const bool bMiddleBlock = scale.nBlocks % 2 != 0;
    const int nMiddle = scale.nBlocks / 2, nMiddleSize = bMiddleBlock ? scale.SizeOf(nMiddle) : 0;
    if (nSize < nMiddleSize)
        return;
    int nLine = (nSize - nMiddleSize) / 2;
    if (bMiddleBlock)
        start(nLine);
    for (int i = nMiddle - 1; (nLine -= scale.SizeOf(i)) >= 1; --i)
        start(nLine);
    nLine = bMiddleBlock ? (nSize + nMiddleSize) / 2 : nSize / 2 + 1;
    start(nLine);
    for (int i = nMiddle + bMiddleBlock; (nLine += scale.SizeOf(i)) < nSize - 1; ++i)
        start(nLine);
}

bool LayOutBlocks(Axis &axis, const AxisScale &scale, int nSize)
{
    axis.nBlocks = 1;
    ForBlockStarts(scale, nSize, [&](int) { ++axis.nBlocks; });
    axis.blocks = MakeBuffer<Block>(std::uint64_t(axis.nBlocks), ZERO_FILLED);
    if (!axis.blocks)
        return false;
    ForBlockStarts(scale, nSize, [&, i = 0](int nLine) mutable { axis.blocks[++i].nSource = nLine; });
    std::ranges::sort(axis.Blocks(), {}, &Block::nSource);

    for (int i = 0; i < axis.nBlocks; ++i) {
        Block &block = axis.blocks[i];
        const bool bLast = i == axis.nBlocks - 1;
        block.nSourceSize = (bLast ? nSize : axis.blocks[i + 1].nSource) - block.nSource;
        block.nResult = axis.nResultSize;
        block.nResultSize = i == 0 || bLast ? block.nSourceSize : scale.nStandard;
        axis.nResultSize += block.nResultSize;
    }
    return true;
}

// ---- Lines of a block ----

// From one changed line to the next.
int SpacingOf(const Block &block)
{
    const int nParts = std::abs(block.Surplus()) + 1;
    return std::max((block.nResultSize + nParts - 1) / nParts - 1, 1);
}

void PlanGrowing(std::span<Line> lines, const Block &block, Other other)
{
    const int nSpacing = SpacingOf(block);
    int nSource = block.nSource, nMissing = -block.Surplus();
    for (int i = 0; i < block.nResultSize; ++i) {
        const bool bPutIn =
            i > 0 && i % nSpacing == 0 && nMissing > 0 && (other != OTHER_STAYS || lines[i - 1].nCopied != 0);
        lines[i] = {nSource, !bPutIn};
        nSource += !bPutIn;
        nMissing -= bPutIn;
    }
}

void PlanShrinking(std::span<Line> lines, const Block &block, Other other, bool bRows)
{
    const int nSpacing = SpacingOf(block);
    int nTaken = 0, nSurplus = block.Surplus();
    const auto isDropped = [&] {
        const bool bDue = bRows && other == OTHER_STAYS ? (nTaken + 1) % (nSpacing + 1) == 0 : nTaken % nSpacing == 0;
        return nTaken > 0 && nSurplus > 0 && bDue;
    };
    for (Line &line : lines) {
        for (bool bMayDrop = true; bMayDrop && isDropped(); bMayDrop = bRows && other == OTHER_GROWS) {
            ++nTaken;
            --nSurplus;
        }
        line = {block.nSource + nTaken++, 1};
    }
}

void JoinCopiedLines(std::span<Line> lines, int nSourceSize)
{
    for (int i = int(lines.size()) - 2; i >= 0; --i) {
        const Line &next = lines[i + 1];
        if (lines[i].nCopied != 0 && next.nSource == lines[i].nSource + 1 && next.nSource < nSourceSize)
            lines[i].nCopied += next.nCopied;
    }
}

bool PlanAxis(Axis &axis, const AxisScale &scale, int nSize, bool bRows)
{
    if (!LayOutBlocks(axis, scale, nSize))
        return false;
    for (const Other other : {OTHER_GROWS, OTHER_STAYS, OTHER_SHRINKS}) {
        if (!(axis.lines[other] = MakeBuffer<Line>(std::uint64_t(axis.nResultSize))))
            return false;
        for (const Block &block : axis.Blocks()) {
            const std::span lines(axis.lines[other].get() + block.nResult, std::size_t(block.nResultSize));
            if (block.Surplus() < 0)
                PlanGrowing(lines, block, other);
            else
                PlanShrinking(lines, block, other, bRows);
            JoinCopiedLines(lines, nSize);
        }
    }
    return true;
}

// ---- Pixels ----

void MixRows(std::uint8_t *pDst, const std::uint8_t *pUpper, const std::uint8_t *pLower, int nBytes)
{
#pragma omp simd
    for (int i = 0; i < nBytes; ++i)
        pDst[i] = std::uint8_t((pUpper[i] + pLower[i]) >> 1);
}

// One row of one block. What the source has no pixels for is black.
void FillBlockRow(std::uint8_t *pDst, const ConstPage &src, const Line &row, std::span<const Line> columns)
{
    const int nPixelBytes = src.PixelBytes(), nColumns = int(columns.size());
    int x = 0;
    while (x < nColumns && columns[x].nSource < src.nWidth && row.nSource < src.nHeight) {
        const Line &column = columns[x];
        const std::uint8_t *pLower = src.Row(row.nSource) + column.nSource * nPixelBytes;
        const std::uint8_t *pUpper = row.nCopied ? pLower : pLower - src.nBytesPerLine;
        std::uint8_t *pTo = pDst + x * nPixelBytes;
        if (column.nCopied == 0)
            for (int i = 0; i < nPixelBytes; ++i)
                pTo[i] = std::uint8_t((pUpper[i - nPixelBytes] + pUpper[i] + pLower[i - nPixelBytes] + pLower[i]) >> 2);
        else if (row.nCopied == 0)
            MixRows(pTo, pUpper, pLower, column.nCopied * nPixelBytes);
        else
            std::memcpy(pTo, pLower, std::size_t(column.nCopied) * nPixelBytes);
        x += std::max(column.nCopied, 1);
    }
    std::fill(pDst + x * nPixelBytes, pDst + nColumns * nPixelBytes, 0);
}

PageBuffer FillBlocks(const ConstPage &src, const Axis &across, const Axis &down)
{
    PageBuffer result = MakePage(across.nResultSize, down.nResultSize, src.format);
    if (!result)
        return {};
    QM_LOG_AT(LOG_API, "revision start\n");
    ForRows(result.nHeight, [&](int y) {
        const Block &band = std::ranges::upper_bound(down.Blocks(), y, {}, &Block::nResult)[-1];
        for (const Block &block : across.Blocks())
            FillBlockRow(result.Row(y) + block.nResult * src.PixelBytes(), src, down.lines[OtherOf(block)][y],
                         {across.lines[OtherOf(band)].get() + block.nResult, std::size_t(block.nResultSize)});
    });
    QM_LOG_AT(LOG_API, "revision end\n");
    return result;
}

PageBuffer IM_ReviseImage(const ConstPage &src, int nResolution, const IMCalibration &calibration)
{
    QM_LOG_AT(LOG_API, "Revision Image Start\n");
    QM_LOG_AT(LOG_API, "resolution is %d, center x %d, center y %d\n", nResolution, calibration.across.nBlocks / 2,
              calibration.down.nBlocks / 2);
    Axis across, down;
    if (!PlanAxis(across, calibration.across, src.nWidth, false) ||
        !PlanAxis(down, calibration.down, src.nHeight, true))
        return {};
    QM_LOG_AT(LOG_API, "count x %d, count y %d\n", across.nBlocks, down.nBlocks);
    QM_LOG_AT(LOG_API, "count size %lld\n", 1LL * across.nBlocks * down.nBlocks);
    QM_LOG_AT(LOG_API, "width/height (%d/%d) --> (%d/%d)\n", src.nWidth, src.nHeight, across.nResultSize,
              down.nResultSize);
    PageBuffer result = FillBlocks(src, across, down);
    if (result)
        QM_LOG_AT(LOG_API, "Revision Image End\n");
    return result;
}

// ---- Which pages are corrected ----

// The sizes are the largest that feeder and flatbed take, in inches.
bool FitsUnit(const ConstPage &page, bool bFeeder, int nResolution)
{
    if (nResolution < 1 || nResolution > 32000)
        return false;
    const double dMaxWidth = !bFeeder ? 8.53 : nResolution <= 150 ? 12.1 : 12.05, dMaxHeight = bFeeder ? 18.0 : 12.05;
    const double dInchesPerPixel = 1.0 / nResolution;
    return page.nWidth * dInchesPerPixel <= dMaxWidth && page.nHeight * dInchesPerPixel <= dMaxHeight;
}

const IMCalibration *CalibrationFor(const ConstPage &page, int nUnit, int nResolution)
{
    if (nUnit != MAGNIFICATION_FEEDER && nUnit != MAGNIFICATION_FLATBED) {
        QM_LOG_AT(LOG_API, "AlgorithmID %d\n", nUnit);
        QM_LOG_AT(LOG_API, "Mode: no support\n");
        return nullptr;
    }
    const bool bFeeder = nUnit == MAGNIFICATION_FEEDER;
    const UnitNames &names = bFeeder ? FEEDER_NAMES : FLATBED_NAMES;
    QM_LOG_AT(LOG_API, "Mode : %s\n", names.szUnit);
    if (!FitsUnit(page, bFeeder, nResolution)) {
        QM_LOG_AT(LOG_API, "Check %s paper size : Error\n", names.szUnit);
        return nullptr;
    }
    if (std::ranges::count(CALIBRATED_RESOLUTIONS, nResolution) == 0)
        QM_LOG_AT(LOG_API, "No Support This Dpi!\n");
    const IMCalibration *pFound = FindCalibration(nUnit, nResolution);
    if (pFound)
        QM_LOG_AT(LOG_API,
                  "XCount = %d, YCount = %d, StdBlockChartWidth = %d, StdBlockChartHeight = %d, TotalCount = %d\n",
                  pFound->across.nBlocks, pFound->down.nBlocks, pFound->across.nStandard, pFound->down.nStandard,
                  pFound->nTotalCount);
    QM_LOG_AT(LOG_API, "Check %s.ini : %s\n", names.szFiles, pFound ? "OK" : "Error");
    return pFound;
}

PageBuffer PassUnchanged(const ConstPage &src)
{
    QM_LOG_AT(LOG_API, "IM_ImageMagnification end\n");
    QM_LOG_AT(LOG_API, "Pass!!\n");
    QM_LOG_AT(LOG_API, "return : 0\n");
    PageBuffer copy = CopyOfPage(src);
    if (!copy)
        QM_LOG_AT(LOG_API, "image magnification pDes memory error\n");
    return copy;
}

void LogRequest(const ConstPage &src, const MagnificationParameters &parameters)
{
    QM_LOG_AT(LOG_API, "image magnification start\n");
    QM_LOG_AT(LOG_API, "IM_ImageMagnification\n");
    QM_LOG_AT(LOG_API, "InputWidth = %d\n", src.nWidth);
    QM_LOG_AT(LOG_API, "InputHeight = %d\n", src.nHeight);
    QM_LOG_AT(LOG_API, "Resolution = %d\n", parameters.Resolution);
    QM_LOG_AT(LOG_API, "QMDepth = %d\n", src.PixelBytes());
    QM_LOG_AT(LOG_API, "AlgorithmID = %d\n", parameters.Algorithm);
    QM_LOG_AT(LOG_API, "ImgSide = %d\n", parameters.ImageSide);
}
} // namespace

PageBuffer IM_ImageMagnification(const ConstPage &src, const MagnificationParameters &parameters)
{
    LogRequest(src, parameters);
    const IMCalibration *pCalibration = CalibrationFor(src, parameters.Algorithm, parameters.Resolution);
    if (!pCalibration || src.IsEmpty())
        return PassUnchanged(src);
    PageBuffer result = IM_ReviseImage(src, parameters.Resolution, *pCalibration);
    if (!result) {
        QM_LOG_AT(LOG_API, "image magnification allocate error\n");
        QM_LOG_AT(LOG_API, "IMRevisionImageAccordingToCenter failed\n");
        QM_LOG_AT(LOG_API, "image revision failed\n");
        return {};
    }
    QM_LOG_AT(LOG_API, "IM_ImageMagnification Completeness\n");
    QM_LOG_AT(LOG_API, "return : 0\n");
    return result;
}
