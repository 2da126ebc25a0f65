// A card or another document of known size on a page that also shows the clear margin of its pouch. For a given size
// the strong edges are counted in each row and column, and the sides are the outermost lines near the page's edges that
// are marked along 70 % of the document. They must lie within 10 % of the expected distance. The page must be straight
// already.
#include "crop/cleanup/cards/Finders.h"

#include "crop/cleanup/EdgeView.h"
#include "crop/edges/Edges.h"
#include "image/DebugImage.h"

namespace crop
{
namespace
{
// The outermost lines within the tolerance that have so many edge points, if they are about the right distance apart.
std::optional<SampleSpan> FindSides(const int *pnEdges, int nExtent, const FixedSize &size, SampleAxis axis)
{
    // The floor of 100 takes over when the crossing side is shorter than about 143 samples, so
    // that a few stray marks cannot pass for a side of a small document.
    const int nLeast = std::max(rd(size.anSize[1 - axis] * 0.7), 100); // a side is as long as the other axis
    // No line beyond the tolerance is looked at, and the cap at the extent keeps both scans inside
    // the array. With a tolerance of 0 both counts equal nWindow at once and nothing is found.
    const int nWindow = std::min(size.anTolerance[axis], nExtent);
    int nFromNear = 0, nFromFar = 0;
    while (nFromNear < nWindow && pnEdges[nFromNear] < nLeast)
        ++nFromNear;
    while (nFromFar < nWindow && pnEdges[nExtent - 1 - nFromFar] < nLeast)
        ++nFromFar;
    // The counts are lines skipped, so both marked lines belong to the span. With an extent of
    // 320, 8 skipped at the near end and 10 at the far end, it is 302 samples long, from 8 to 309.
    // For an expected 300 that passes, because 270 to 329 are accepted.
    const int nSize = nExtent - nFromNear - nFromFar;
    if (nFromNear == nWindow || nFromFar == nWindow || nSize < rd(size.anSize[axis] * 0.9) ||
        nSize >= rd(size.anSize[axis] * 1.1))
        return {};
    return SampleSpan{nFromNear, nSize};
}
} // namespace

// Only CDCLFS_GivenSize can end without a result, as the other types get the fixed size below.
// cdcTaiwanIDCard relies on that.
std::optional<FixedSize> cdcGetLFSDocSize(const CardSearch &search, bool bLandscape)
{
    const auto samples = [](double dInches) { return rd(dInches * CDC_SAMPLE_RESOLUTION); };
    // Under 0.04 inch the tolerance counts as none: FixedSizeFitsPage then drops its upper limit,
    // and FindSides has no line to look at.
    const auto tolerance = [&](double dInches) { return dInches < 0.04 ? 0 : samples(dInches); };
    FixedSize size{{samples(3.14), samples(1.89)}, {samples(0.32), samples(0.32)}};
    if (search.nType == CDCLFS_GivenSize) {
        if (search.dLong < 1 || search.dShort < 1) {
            cdcWrongParameters(LOG_HERE);
            return {};
        }
        size = {{samples(search.dLong), samples(search.dShort)},
                {tolerance(search.dBorderLong), tolerance(search.dBorderShort)}};
    }
    // The arrays start with the long side in AXIS_X. They must be reversed together, or each
    // tolerance would end up with the wrong side.
    if (!bLandscape) {
        std::ranges::reverse(size.anSize);
        std::ranges::reverse(size.anTolerance);
    }
    return size;
}

bool FixedSizeFitsPage(const FixedSize &size, const SampleSize &page, int nSpare)
{
    // With a size of 300, a tolerance of 32 and a spare of 4, extents from 296 to 371 pass.
    const auto fits = [&](SampleAxis axis, int nExtent) {
        const int nSize = size.anSize[axis], nTolerance = size.anTolerance[axis];
        return nExtent >= nSize - 4 && (nTolerance <= 0 || nExtent < nSize + 2 * (nTolerance + nSpare));
    };
    return fits(AXIS_X, page.nWidth) && fits(AXIS_Y, page.nHeight);
}

FinderEdges FindPageEdges(const ConstPage &page, const Sampling &sampling, const SampleSize &size, int nLumDiff,
                          int nChrDiff)
{
    const PageBuffer luminance = MakePage(size.nWidth, size.nHeight);
    const PageBuffer chroma = MakePage(size.nWidth, size.nHeight, Format::GRAY, ZERO_FILLED);
    PageBuffer map = MakePage(size.nWidth, size.nHeight, Format::GRAY, ZERO_FILLED);
    // On failure the result carries only the message and an empty map, so callers must test
    // nMessage before they read the map.
    if (!luminance || !chroma || !map)
        return {cdcNoMemory(LOG_HERE, std::uint64_t(size.nWidth) * size.nHeight)};
    if (const int nMessage = cdcResize(page, sampling, luminance, chroma); nMessage != MSG_SUCCESS)
        return {nMessage};
    SaveDebugImage(5, luminance, CDC_SAMPLE_DPI, "QMCDC_LFS_ScaledImageLum.tif");
    SaveDebugImage(5, chroma, CDC_SAMPLE_DPI, "QMCDC_LFS_ScaledImageChr.tif");

    cdcGetDocEdges(luminance, map, {.nLumDiff = nLumDiff, .nLumVDiff = nLumDiff});
    if (page.IsColor())
        cdcGetDocEdgesChrominance(chroma, map, nChrDiff);
    SaveDebugImage(5, map, CDC_SAMPLE_DPI, "QMCDC_LFS_edge.tif");
    // A local named inside braces is not moved by itself, hence the explicit move.
    return {MSG_SUCCESS, std::move(map)};
}

// Each mark stands for a stretch of nReach cells to both sides, and nCountedTo is the end of what
// is already counted, so overlapping stretches count once. With a reach of 2, marks at 5 and 7
// give cells 3 to 7 and then only 8 and 9, 7 in all. pnCounts needs room for every line of the
// axis.
void CountMarksOfLines(const ConstPage &map, SampleAxis axis, std::uint8_t byMark, int nReach, int *pnCounts)
{
    const EdgeView<const std::uint8_t> view = ViewFromSide(map, axis == AXIS_X ? CDC_TOP : CDC_LEFT);
    for (int i = 0; i < view.nLength; ++i) {
        int nCount = 0, nCountedTo = 0;
        for (int k = 0; k < view.nDepth; ++k) {
            if (!(*view.At(i, k) & byMark))
                continue;
            const int nFrom = std::max(k - nReach, nCountedTo);
            nCountedTo = std::min(k + nReach + 1, view.nDepth);
            nCount += nCountedTo - nFrom;
        }
        pnCounts[i] = nCount;
    }
}

FoundCard NoCard(const ConstPage &page, int nMessage)
{
    // NarrowToCard does not look at bFound, so the size of the whole page is what it works with
    // when there is no card.
    return {.nMessage = nMessage, .nWidth = page.nWidth, .nHeight = page.nHeight};
}

FoundCard CardInPixels(const SampleRectangle &rectangle, SampleScale scale)
{
    // Start and size are rounded separately, so their sum can pass the true end. At 1.5 pixels per
    // sample, a start of 1 gives 2 and a size of 3 gives 5, which ends at 7 although 4 samples are
    // 6 pixels.
    const auto pixels = [](int nSamples, float fScale) { return tr(float(nSamples) * fScale + 0.5f); };
    return {.nMessage = MSG_SUCCESS,
            .bFound = true,
            .x = pixels(rectangle[AXIS_X].nFirst, scale.fX),
            .y = pixels(rectangle[AXIS_Y].nFirst, scale.fY),
            .nWidth = pixels(rectangle[AXIS_X].nSize, scale.fX),
            .nHeight = pixels(rectangle[AXIS_Y].nSize, scale.fY)};
}

FoundCard cdcBoundaryRemoveFixedSize(const ConstPage &page, Resolution resolution, const CardSearch &search)
{
    const LogScope scope(LOG_INNER, LOG_HERE);
    const std::optional<FixedSize> size = cdcGetLFSDocSize(search, IsLandscape(page, resolution));
    if (!size)
        return NoCard(page, MSG_NOTSUPPORT);
    const Sampling sampling{.scale = SampleScaleOf(resolution),
                            .nCbStep = search.backing.nLFSBgWBCbStep,
                            .nCrStep = search.backing.nLFSBgWBCrStep};
    const SampleSize samples = cdcGetResizeInfo(page.nWidth, page.nHeight, sampling.scale);
    if (!FixedSizeFitsPage(*size, samples, 4))
        return NoCard(page, CDC_NOTFITTING);
    const FinderEdges edges = FindPageEdges(page, sampling, samples, 56, 12);
    if (edges.nMessage != MSG_SUCCESS)
        return NoCard(page, edges.nMessage);

    SampleRectangle rectangle;
    // Both axes must show their sides. If one does not, the search still ends with success, only
    // without a card, unlike the errors above.
    for (const SampleAxis axis : {AXIS_X, AXIS_Y}) {
        const int nExtent = axis == AXIS_X ? samples.nWidth : samples.nHeight;
        const Buffer<int> counts = MakeBufferRetry<int>(std::uint64_t(nExtent));
        if (!counts)
            return NoCard(page, cdcNoMemory(LOG_HERE, nExtent * sizeof(int)));
        CountMarksOfLines(edges.map, axis, CELL_STRONG_EDGE, 0, counts.get());
        const std::optional<SampleSpan> sides = FindSides(counts.get(), nExtent, *size, axis);
        if (!sides)
            return NoCard(page, MSG_SUCCESS);
        rectangle[axis] = *sides;
    }
    FoundCard card = CardInPixels(rectangle, sampling.scale);
    // Takes back what the separate rounding in CardInPixels may have added beyond the page.
    card.nWidth = std::min(card.nWidth, page.nWidth - card.x);
    card.nHeight = std::min(card.nHeight, page.nHeight - card.y);
    return card;
}

FoundCard QMLaminatorFixedSize(const ConstPage &page, Resolution resolution, const CardSearch &search)
{
    LogScope scope(LOG_ENGINE, LOG_HERE, MESSAGES);
    // Each branch only fills this variable, so that errors and finds alike pass through the log
    // lines at the end.
    FoundCard card;
    if (page.IsEmpty()) {
        card = NoCard(page, cdcWrongParameters(LOG_HERE));
    } else if (std::min(resolution.nX, resolution.nY) < LOWEST_CLEANUP_DPI) {
        QM_LOG(LOG_API, "Error!! Not support.\n");
        card = NoCard(page, MSG_NOTSUPPORT);
    } else if (search.nType == CDCLFS_GivenSize) {
        card = cdcBoundaryRemoveFixedSize(page, resolution, search);
    } else {
        card = cdcTaiwanIDCard(page, resolution, search);
    }
    QM_LOG(LOG_INNER, "Out: DoGetDoc=%d\n", card.bFound);
    QM_LOG(LOG_INNER, "Out: DocType=%d\n", card.nDocType);
    QM_LOG(LOG_INNER, "Out: X=%d\n", card.x);
    QM_LOG(LOG_INNER, "Out: Y=%d\n", card.y);
    QM_LOG(LOG_INNER, "Out: SizeX=%d\n", card.nWidth);
    QM_LOG(LOG_INNER, "Out: SizeY=%d\n", card.nHeight);
    scope.Out(card.nMessage);
    return card;
}
} // namespace crop
