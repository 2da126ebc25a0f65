// The backing, and the paper's four edges on it: the outermost rows and columns with enough edge pixels. They are
// found to about 0.01 inch, on the inner side. Print counts like an edge, so where the paper does not stand out from
// the backing, or its end is not in sight, the outermost print is taken.
#include "carrier/formpaper/Engine.h"

namespace formpaper
{
namespace
{
constexpr double NARROWEST_PAPER = 1.6; // inches

// For edges that cross the direction of the first resolution. A window must hold 0.48 inch of edge for each pixel of
// its radius.
PeakSearch PeaksOf(int nResolution, int nResolutionAlongEdge)
{
    const int nOuter = SomeDots(0.02, nResolution);
    return {nResolution > 300 ? 2 : 1, nOuter, Rounded(0.48 * nResolutionAlongEdge * nOuter)};
}

std::optional<Span> EndsIn(const PageSearch &search, ConstProfile rows)
{
    return cfpGetPosition(rows, PeaksOf(search.image.resolution.nY, search.image.resolution.nX));
}

double ShareOfPaper(const ConstPage &lum, Backing backing)
{
    std::int64_t llPaper = 0;
    for (int y = 0; y < lum.nHeight; ++y)
        for (int x = 0; x < lum.nWidth; ++x)
            llPaper += backing.IsPaper(lum.Row(y)[x]);
    return double(llPaper) / (std::int64_t(lum.nWidth) * lum.nHeight);
}

// Print has edges too, but paper on both its sides. A stream that began on blank paper has paper and backing exchanged.
bool IsSideOfPaper(const PageSearch &search, const ConstPage &lum, int x)
{
    const int nClear = search.Across(0.03), nReach = search.Across(0.5);
    const Span left = {std::max(x - nReach, 0), x - nClear}, right = {x + nClear, std::min(x + nReach, lum.nWidth)};
    if (left.Length() <= 0 || right.Length() <= 0) // at the rim of the scan, where nothing can be lost
        return true;
    const auto shareIn = [&](Span columns) {
        return ShareOfPaper(lum.Region(columns.nBegin, 0, columns.Length(), lum.nHeight), search.backing);
    };
    return std::abs(shareIn(left) - shareIn(right)) > 0.5;
}

bool CountNewRows(const PageSearch &search, const ConstPage &lum, SeenRows &seen)
{
    // The last rows of an earlier count had no neighbours below them.
    const int nKnown = seen.backing == search.backing ? std::min(seen.profile.Count(), lum.nHeight) : 0;
    const int yFrom = std::max(nKnown - search.NeighbourDown(), 0);
    if (!seen.profile.Resize(lum.nHeight))
        return LackOfMemory(LOG_HERE, lum.nHeight * sizeof(int));
    seen.backing = search.backing;
    cfpRowHistogram(lum, search.backing, search.NeighbourDown(), yFrom, seen.profile);
    return true;
}
} // namespace

void MeasureBacking(PageSearch &search)
{
    CFPImage &image = search.image;
    const int nWidth = image.rows.Width(), nDistance = search.NeighbourDown();
    const int nMargin = nWidth > 2 * search.Across(0.6) ? search.Across(0.6) : 0;
    const Span rows = {0, std::min(search.Down(0.5) + nDistance, image.rows.Height())};
    image.backing = cfpDetectBackground(image.rows.Rows(rows).Part({nMargin, nWidth - nMargin}, rows),
                                        search.backing.nLumDiff, nDistance, std::max(search.Across(0.06), 8));
    if (!image.backing)
        return;
    search.backing = *image.backing;
    QM_LOG(ENGINE_STEP,
           "In: Background detection success: nDoSetBackground=1, nBackgroundLum=%d, nBackgroundLumDiff=%d\n",
           search.backing.nLum, search.backing.nLumDiff);
}

bool CutOffTop(PageSearch &search)
{
    CFPImage &image = search.image;
    const int nAbove = image.rows.HeightTop();
    if (!CountNewRows(search, image.rows.Rows({-nAbove, search.RowsToSearch()}).lum, image.seen))
        return false;
    int nCropTop = 0;
    if (const std::optional<Span> ends = EndsIn(search, image.seen.profile)) {
        nCropTop = ends->nBegin - nAbove;
        image.nHaveCropTop = true;
        if (search.info.nIsFinished)
            image.nCropEOP = ends->nEnd - nAbove;
        cfpImageShift(image, search.info, nCropTop);
        search.nDoGetCropEOP = image.nCropEOP.has_value();
        search.nCropEOP = image.nCropEOP.value_or(image.rows.Height());
    }
    QM_LOG(ENGINE_STEP, "In: nHaveCropTop=%d, nCropTop=%d, nDoGetCropEOP=%d, nCropEop=%d\n", image.nHaveCropTop,
           nCropTop, search.nDoGetCropEOP, search.nCropEOP);
    return true;
}

bool FindSides(PageSearch &search)
{
    const StreamRows &stream = search.image.rows;
    const Resolution resolution = search.image.resolution;
    const double dInner = double(search.info.nPaperLength) / resolution.nY - 0.6; // 0.3 inch clear of both folds
    const int yFirst = dInner < 1 ? 0 : search.Down(0.3);
    Span rows = {yFirst, yFirst + search.Down(std::max(dInner, 1.0))};
    if (rows.nEnd > stream.Height())
        rows = {0, stream.Height()};
    const ConstPage lum = stream.Rows(rows).lum;
    const ProfileBuffer columns(stream.Width());
    if (!columns || !cfpColumnHistogram(lum, search.backing, search.NeighbourAcross(), columns.entries))
        return false;

    PeakSearch peaks = PeaksOf(resolution.nX, resolution.nY);
    peaks.nLeastSpan = search.Across(NARROWEST_PAPER);
    if (stream.Width() < peaks.nLeastSpan)
        QM_LOG(ENGINE_WARNING, "Warning!!Too small document. Disable cropping left/right sides.\n");
    const std::optional<Span> sides = cfpGetPosition(columns.entries, peaks);
    search.bHasSides = sides.has_value();
    if (!sides)
        QM_LOG(ENGINE_WARNING, "Warning!!Cropping left and Right failed! Disable hole detection.\n");
    if (sides && IsSideOfPaper(search, lum, sides->nBegin))
        search.paper.nBegin = sides->nBegin;
    if (sides && IsSideOfPaper(search, lum, sides->nEnd))
        search.paper.nEnd = sides->nEnd;
    QM_LOG(ENGINE_STEP, "In: nDoGetPos=%d, nCropLeft=%d, nCropRight=%d\n", search.bHasSides, search.paper.nBegin,
           search.paper.nEnd);
    return true;
}

bool FindPaperEnd(PageSearch &search)
{
    const StreamRows &stream = search.image.rows;
    const ProfileBuffer rows(stream.Height());
    if (!rows)
        return false;
    cfpRowHistogram(stream.Rows({0, stream.Height()}).lum, search.backing, search.NeighbourDown(), 0, rows.entries);
    if (const std::optional<Span> ends = EndsIn(search, rows.entries)) {
        search.nDoGetCropEOP = true;
        search.image.nCropEOP = search.nCropEOP = ends->nEnd;
    }
    QM_LOG(ENGINE_STEP, "In: nDoGetCropEOP=%d, nCropEOP=%d\n", search.nDoGetCropEOP, search.nCropEOP);
    return true;
}
} // namespace formpaper
