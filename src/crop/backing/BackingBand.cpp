// The band of pure backing above a sheet. Each column is followed down until a block of rows differs from the next; the
// band is as deep as the shallowest column. A column that is much shallower than its neighbours is taken for dirt and
// does not count. There is no band where the sheet begins in the first rows, or where more than 30 % of the columns are
// dirt.
//
// White paper on a light backing differs too little for a single column. If it stayed in the band, its edge would pass
// for roughness of the backing, and would then be missed on every page of the run. So on a light backing the band also
// ends where the means of several neighbouring stretches of columns step together, after what both ends of the rows
// share, which is a change of the light. This sees three levels and half an inch of edge, but no edge that is as wide
// as the scan.
#include "base/Threads.h"
#include "crop/backing/Backing.h"
#include "crop/samples/Pixels.h"
#include "platform/Vectors.h"

#include <cstddef>
#include <cstdlib>
#include <span>

namespace crop
{
namespace
{

constexpr int CHROMA_STEP = 18;
constexpr int BLUE_WEIGHT = 144, RED_WEIGHT = 183; // of the difference from the luminance, in 256ths
constexpr int DARK_BELOW = 64, LIGHT_ABOVE = 160;
constexpr int FAINT_STEP = 3;     // levels, between the means of a stretch of columns
constexpr int EDGE_STRETCHES = 5; // neighbours that step together at the edge of a sheet

constexpr int SMALL_BLOCK = 2, LARGE_BLOCK = 4; // rows

struct BandSizes {
    int nLeastRows;    // a shallower band is filled up to so many
    int nOutlierRows;  // a column so much shallower than its neighbours is dirt
    int nUselessBelow; // rows
    int nBackOff;      // the band ends so many rows above the change
    int nBlockRows;
    int nNeighbours;     // on each side of a column
    int nStretch;        // columns
    int nFaintBlockRows; // compared in a stretch

    explicit BandSizes(Resolution resolution)
        : nLeastRows(std::max(rd(0.04 * resolution.nY), 1)), nOutlierRows(rd(0.1 * resolution.nY)),
          nUselessBelow(std::max(rd(0.02 * resolution.nY), 6)), nBackOff(resolution.nY < 300 ? 3 : 6),
          nBlockRows(resolution.nY < 300 ? SMALL_BLOCK : LARGE_BLOCK), nNeighbours(resolution.nX < 300 ? 2 : 4),
          nStretch(rd(0.1 * resolution.nX)), nFaintBlockRows(std::max(rd(0.02 * resolution.nY), 2))
    {
    }
};

// Rows of the same length. Gray has luminance only.
struct Planes {
    const std::uint8_t *pLuminance, *pBlue, *pRed;
    std::ptrdiff_t nBytesPerLine;
};

// Luminance, blue and red of the first rows, one plane below the other.
PageBuffer SplitColors(const ConstPage &src, int nRows)
{
    PageBuffer planes = MakePageRetry(src.nWidth, 3 * nRows);
    ForRows(planes ? nRows : 0, [&](int y) {
        const PixelReader pixels(src.format);
        const std::uint8_t *pRow = src.Row(y);
        std::uint8_t *pLuminance = planes.Row(y), *pBlue = planes.Row(nRows + y), *pRed = planes.Row(2 * nRows + y);
        for (int x = 0, nWidth = src.nWidth; x < nWidth; ++x) {
            pLuminance[x] = std::uint8_t(pixels.Level(pRow, x));
            pBlue[x] = std::uint8_t(pixels.Blue(pRow, x));
            pRed[x] = std::uint8_t(pixels.Red(pRow, x));
        }
    });
    return planes;
}

// One step down the columns xFirst to xEnd. A column whose depth is still nOpen gets the depth nDepth if the block of
// rows from y on differs from the block below it.
struct DepthTest {
    int y, xFirst, xEnd, nLumStep, nOpen, nDepth;
};

// The mean of ROWS pixels of one column, which lie nStep bytes apart.
template <int ROWS> int BlockLuminance(const std::uint8_t *pFirst, std::ptrdiff_t nStep)
{
    int nSum = 0;
    for (int i = 0; i < ROWS; ++i)
        nSum += pFirst[i * nStep];
    return RoundedMean(nSum, ROWS);
}

template <int ROWS> int BlockChroma(const std::uint8_t *pFirst, std::ptrdiff_t nStep, int nLuminance, int nWeight)
{
    int nSum = 0;
    for (int i = 0; i < ROWS; ++i)
        nSum += ((pFirst[i * nStep] - nLuminance) * nWeight >> 8) + 128;
    return RoundedMean(nSum, ROWS);
}

template <int ROWS>
int ChromaStep(const std::uint8_t *pUpper, std::ptrdiff_t nStep, int nAbove, int nBelow, int nWeight)
{
    return std::abs(BlockChroma<ROWS>(pUpper, nStep, nAbove, nWeight) -
                    BlockChroma<ROWS>(pUpper + ROWS * nStep, nStep, nBelow, nWeight));
}

template <int ROWS, bool COLOR> void CloseColumns(Planes planes, DepthTest test, int *pnDepths)
{
    const std::ptrdiff_t nStep = planes.nBytesPerLine;
#pragma omp simd
    for (int x = test.xFirst; x < test.xEnd; ++x) {
        const std::ptrdiff_t nUpper = test.y * nStep + x;
        const int nAbove = BlockLuminance<ROWS>(planes.pLuminance + nUpper, nStep);
        const int nBelow = BlockLuminance<ROWS>(planes.pLuminance + nUpper + ROWS * nStep, nStep);
        bool bChanges = std::abs(nAbove - nBelow) > test.nLumStep;
        if constexpr (COLOR)
            bChanges |= (ChromaStep<ROWS>(planes.pBlue + nUpper, nStep, nAbove, nBelow, BLUE_WEIGHT) > CHROMA_STEP) |
                        (ChromaStep<ROWS>(planes.pRed + nUpper, nStep, nAbove, nBelow, RED_WEIGHT) > CHROMA_STEP);
        pnDepths[x] = bChanges & (pnDepths[x] == test.nOpen) ? test.nDepth : pnDepths[x];
    }
}

VECTOR_FORMS [[gnu::flatten]] void CloseColumnsAt(Planes planes, int nBlockRows, DepthTest test, int *pnDepths)
{
    if (nBlockRows == SMALL_BLOCK)
        planes.pBlue ? CloseColumns<SMALL_BLOCK, true>(planes, test, pnDepths)
                     : CloseColumns<SMALL_BLOCK, false>(planes, test, pnDepths);
    else
        planes.pBlue ? CloseColumns<LARGE_BLOCK, true>(planes, test, pnDepths)
                     : CloseColumns<LARGE_BLOCK, false>(planes, test, pnDepths);
}

// The rows of backing in each column, nMostRows at most. Empty without memory.
Buffer<int> FindDepths(const ConstPage &src, const BandSizes &sizes, int nMostRows, int nLumDiff)
{
    const int nRows = std::min(sizes.nBackOff + nMostRows + 2 * sizes.nBlockRows, src.nHeight);
    Buffer<int> depths = MakeBufferRetry<int>(src.nWidth);
    const PageBuffer colors = src.IsColor() ? SplitColors(src, nRows) : PageBuffer();
    if (!depths || (src.IsColor() && !colors))
        return {};

    const Planes planes = colors ? Planes{colors.Row(0), colors.Row(nRows), colors.Row(2 * nRows), colors.nBytesPerLine}
                                 : Planes{src.pPixels, nullptr, nullptr, src.nBytesPerLine};
    std::fill_n(depths.get(), src.nWidth, nMostRows);
    constexpr int STRIP = 256; // columns, which the team shares out
    ForRows((src.nWidth - 1) / STRIP + 1, [&](int nStrip) {
        const int xFirst = nStrip * STRIP, xEnd = xFirst + std::min(STRIP, src.nWidth - xFirst);
        for (int y = 0; y < nRows - 2 * sizes.nBlockRows; ++y)
            CloseColumnsAt(planes, sizes.nBlockRows,
                           {y, xFirst, xEnd, nLumDiff + 12, nMostRows, std::max(y - sizes.nBackOff, 0)}, depths.get());
    });
    return depths;
}

struct Depths {
    const int *pnOfColumn;
    int nWidth;
    BandSizes sizes;

    bool IsDirt(int x) const
    {
        if (pnOfColumn[x] >= sizes.nLeastRows)
            return false;
        const int xFirst = std::max(x - sizes.nNeighbours, 0), xLast = std::min(x + sizes.nNeighbours, nWidth - 1);
        int nSum = -pnOfColumn[x];
        for (int xOther = xFirst; xOther <= xLast; ++xOther)
            nSum += pnOfColumn[xOther];
        return xLast > xFirst && nSum / (xLast - xFirst) - pnOfColumn[x] > sizes.nOutlierRows;
    }

    int CountDirt() const
    {
        int nCount = 0;
        for (int x = 0; x < nWidth; ++x)
            nCount += IsDirt(x);
        return nCount;
    }

    // The smallest depth, without dirt and without the shallow columns at the left end; 0 when no column is deep
    // enough.
    int Smallest() const
    {
        int x = 0;
        while (x < nWidth && pnOfColumn[x] < sizes.nLeastRows)
            ++x;
        int nSmallest = x < nWidth ? pnOfColumn[x] : 0;
        for (; x < nWidth; ++x)
            if (!IsDirt(x))
                nSmallest = std::min(nSmallest, pnOfColumn[x]);
        return nSmallest;
    }
};

std::int64_t SumOfLevels(const ConstPage &rows)
{
    const PixelReader pixels(rows.format);
    std::int64_t llSum = 0;
    for (int y = 0; y < rows.nHeight; ++y)
        for (int x = 0; x < rows.nWidth; ++x)
            llSum += pixels.Level(rows.Row(y), x);
    return llSum;
}

int MeanLevel(const ConstPage &rows)
{
    return RoundedMean(SumOfLevels(rows), std::int64_t(rows.nHeight) * rows.nWidth);
}

// ---- The faint edge of white paper on a light backing

// Asks both ends: between them white paper may lie on a dark backing.
bool IsLight(const ConstPage &src, int nStretch, int nDepth)
{
    const int nColumns = std::min(nStretch, src.nWidth);
    return nDepth > 0 && MeanLevel(src.Region(0, 0, nColumns, nDepth)) > LIGHT_ABOVE &&
           MeanLevel(src.Region(src.nWidth - nColumns, 0, nColumns, nDepth)) > LIGHT_ABOVE;
}

// For each row: the sum of the block of rows below the one that begins there, less the sum of that one. sums has room
// for the rows of the last two blocks too.
void FindSteps(const ConstPage &stretch, int nBlockRows, std::span<std::int64_t> sums, std::span<std::int64_t> steps)
{
    for (int y = 0; y < std::ssize(sums); ++y)
        sums[y] = SumOfLevels(stretch.Region(0, y, stretch.nWidth, 1));
    std::int64_t llStep = 0;
    for (int y = 0; y < nBlockRows; ++y)
        llStep += sums[y + nBlockRows] - sums[y];
    for (int y = 0; y < std::ssize(steps); ++y) {
        steps[y] = llStep;
        if (y + 1 < std::ssize(steps))
            llStep += sums[y] - 2 * sums[y + nBlockRows] + sums[y + 2 * nBlockRows];
    }
}

// What both ends of the rows share is a change of the light.
std::int64_t StepOfLight(std::int64_t llLeft, std::int64_t llRight)
{
    if ((llLeft < 0) != (llRight < 0))
        return 0;
    return std::abs(llLeft) < std::abs(llRight) ? llLeft : llRight;
}

// Where a stretch of columns first steps, and which way.
struct FaintStep {
    int y = 0, nSign = 0; // 0 where it does not
};

FaintStep FirstStep(std::span<const std::int64_t> steps, std::span<const std::int64_t> light, std::int64_t llLeast)
{
    for (int y = 0; y < std::ssize(steps); ++y)
        if (const std::int64_t llStep = steps[y] - light[y]; std::abs(llStep) >= llLeast)
            return {y, llStep < 0 ? -1 : 1};
    return {};
}

// The rows above the sheet, nDepth at most, or MSG_LOWMEMORY.
int DepthAboveFaintEdge(const ConstPage &src, const BandSizes &sizes, int nDepth)
{
    const int nBlockRows = sizes.nFaintBlockRows, nStretch = sizes.nStretch;
    const int nSteps = std::min(nDepth - nBlockRows, src.nHeight - 2 * nBlockRows) + 1;
    if (nSteps < 1 || src.nWidth < nStretch)
        return nDepth;
    const int nRows = nSteps - 1 + 2 * nBlockRows;
    const std::size_t nSums = 2 * std::size_t(nSteps) + nRows;
    const Buffer<std::int64_t> room = MakeBufferRetry<std::int64_t>(nSums);
    if (!room)
        return cdcNoMemory(LOG_HERE, sizeof(std::int64_t) * nSums);
    const std::span<std::int64_t> light(room.get(), nSteps), steps(light.data() + nSteps, nSteps),
        sums(steps.data() + nSteps, nRows);
    const auto findSteps = [&](int x, std::span<std::int64_t> found) {
        FindSteps(src.Region(x, 0, nStretch, src.nHeight), nBlockRows, sums, found);
    };
    findSteps(0, light);
    findSteps(src.nWidth - nStretch, steps);
    std::ranges::transform(light, steps, light.begin(), StepOfLight);

    int nAboveEdge = nDepth, nTogether = 0, nHighest = 0;
    FaintStep last;
    for (int x = 0; x + nStretch <= src.nWidth; x += nStretch) {
        findSteps(x, steps);
        const FaintStep step = FirstStep(steps, light, std::int64_t(FAINT_STEP) * nBlockRows * nStretch);
        const bool bGoesOn = step.nSign && step.nSign == last.nSign && std::abs(step.y - last.y) <= nBlockRows;
        nTogether = bGoesOn ? nTogether + 1 : step.nSign != 0;
        nHighest = bGoesOn ? std::min(nHighest, step.y) : step.y;
        if (nTogether >= EDGE_STRETCHES)
            nAboveEdge = std::min(nAboveEdge, nHighest + nBlockRows - 1);
        last = step;
    }
    return nAboveEdge;
}

// Rows beyond the depth mirror those above it; dirt takes the pixels to its left.
void CopyBand(const ConstPage &src, int nDepth, const Depths &depths, const Page &band)
{
    for (int y = 0; y < band.nHeight; ++y)
        std::copy_n(src.Row(y < nDepth ? y : std::max(2 * nDepth - 1 - y, 0)), src.RowBytes(), band.Row(y));

    int xClean = 0;
    while (depths.IsDirt(xClean))
        ++xClean;
    const int nBytes = band.PixelBytes();
    for (int x = 0; x < band.nWidth; ++x)
        if (!depths.IsDirt(x))
            xClean = x;
        else
            for (int y = 0; y < band.nHeight; ++y)
                std::copy_n(band.Row(y) + xClean * nBytes, nBytes, band.Row(y) + x * nBytes);
}

BackingBand FindBand(const ConstPage &src, const Page &dst, const BandSizes &sizes, int nMostRows, int nLumDiff)
{
    if (nMostRows < sizes.nLeastRows || src.IsEmpty())
        return {};
    const Buffer<int> ofColumns = FindDepths(src, sizes, nMostRows, nLumDiff);
    if (!ofColumns)
        return {cdcNoMemory(LOG_HERE, sizeof(int) * src.nWidth)};

    const Depths depths = {ofColumns.get(), src.nWidth, sizes};
    int nDepth = depths.Smallest();
    if (IsLight(src, sizes.nStretch, nDepth))
        nDepth = DepthAboveFaintEdge(src, sizes, nDepth);
    if (nDepth < 0)
        return {nDepth};
    if (nDepth < sizes.nUselessBelow || depths.CountDirt() > rd(0.3 * src.nWidth))
        return {.bBlackDocument = nDepth > 0 && MeanLevel(src.Region(0, 0, src.nWidth, nDepth)) < DARK_BELOW};

    const int nHeight = std::max(nDepth, sizes.nLeastRows);
    CopyBand(src, nDepth, depths, dst.Region(0, 0, src.nWidth, nHeight));
    return {MSG_SUCCESS, nHeight};
}

} // namespace

BackingBand cdcGetBackground(const ConstPage &src, const Page &dst, Resolution resolution, int nBgMemHeight,
                             int nLumDiff)
{
    LogScope scope(LOG_INNER, LOG_HERE, MESSAGES);
    const BandSizes sizes(resolution);
    if (nBgMemHeight < sizes.nLeastRows) {
        QM_LOG(LOG_API, "Warning!! - Set nBgMemHeight with MinBackgroundLines. Original nBgMemHeight=%d\n",
               nBgMemHeight);
        nBgMemHeight = sizes.nLeastRows;
    }
    if (const int nRoom = src.nHeight - sizes.nBackOff; nBgMemHeight > nRoom) {
        QM_LOG(LOG_API,
               "Warning!! - nBgMemHeight > nHeight - BackgroundRemoveLines, limit the nBgMemHeight value. "
               "Original=%d, new=%d\n",
               nBgMemHeight, nRoom);
        nBgMemHeight = nRoom;
    }

    const BackingBand band = FindBand(src, dst, sizes, nBgMemHeight, nLumDiff);
    if (band.nMessage == CDC_NOBACKGROUND)
        cdcNoBackground(LOG_HERE);
    QM_LOG(LOG_INNER, "Out: pnBgHeight[0] = %d\n", band.nHeight);
    QM_LOG(LOG_INNER, "Out: pnIsBlackDoc[0] = %d\n", band.bBlackDocument);
    scope.Out(band.nMessage);
    return band;
}
} // namespace crop
