// The labelling is not RegionLabel's, because of its rule for the edge: of a region that touches it only the pixels
// under its first label are dropped, and only if these touch it themselves. What has joined them later stays a mark.
#include "marks/forms/correction/Marks.h"

#include <numeric>

namespace omr
{
namespace
{
// One entry for each label. A root is its own parent, and a parent is never larger than its child.
// Until the labels are merged, an entry covers only the pixels that were given this very label;
// its bounds are inclusive.
struct OMRDarkRegion {
    int nParent, nPixels;
    int nMinX, nMinY, nMaxX, nMaxY;

    void Add(const OMRDarkRegion &other)
    {
        nPixels += other.nPixels;
        nMinX = std::min(nMinX, other.nMinX);
        nMinY = std::min(nMinY, other.nMinY);
        nMaxX = std::max(nMaxX, other.nMaxX);
        nMaxY = std::max(nMaxY, other.nMaxY);
    }
};

using Labels = List<OMRDarkRegion>; // label 0 is none

int RootOf(Labels &labels, int nLabel)
{
    // Each label passed is linked to its grandparent, which shortens later searches: in the chain
    // 7, 5, 2, label 7 then points straight to 2.
    while (labels[nLabel].nParent != nLabel)
        nLabel = labels[nLabel].nParent = labels[labels[nLabel].nParent].nParent;
    return nLabel;
}

// Gives the smallest of the labels, 0 for none.
int Join(Labels &labels, std::initializer_list<int> neighbours)
{
    int nSmallest = 0;
    for (const int nLabel : neighbours) {
        if (nLabel == 0 || nLabel == nSmallest)
            continue;
        if (nSmallest != 0) {
            const int nRoot = RootOf(labels, nLabel), nOtherRoot = RootOf(labels, nSmallest);
            labels[std::max(nRoot, nOtherRoot)].nParent = std::min(nRoot, nOtherRoot);
        }
        nSmallest = nSmallest == 0 ? nLabel : std::min(nSmallest, nLabel);
    }
    return nSmallest;
}

bool LabelPixels(const ConstPage &cores, Labels &labels)
{
    const int nWidth = cores.nWidth;
    // The extra places are never written and stay 0, so the neighbours x - 1 and x + 1 can be read
    // at both ends of a row.
    const Buffer<int> rows = MakeRows<int>(2, nWidth + 2, ZERO_FILLED); // with a place before and after each
    if (!rows || !labels.Add({}))
        return false;
    int *pnAbove = &rows[1], *pnHere = pnAbove + nWidth + 2;
    for (int y = 0; y < cores.nHeight; ++y, std::swap(pnAbove, pnHere)) {
        const std::uint8_t *pRow = cores.Row(y);
        // The row still holds the labels from two rows further up, and below only dark pixels are
        // written.
        std::fill_n(pnHere, nWidth, 0);
        // Skips bright pixels in one go. Past the last pixel the length is 0, so nothing is found
        // and the row ends.
        for (int x = 0; const void *pDark = std::memchr(pRow + x, 0, nWidth - x); ++x) {
            x = int(static_cast<const std::uint8_t *>(pDark) - pRow);
            // The parent is the index that the entry gets if it is added, which makes a new label
            // its own root.
            const OMRDarkRegion pixel = {labels.Count(), 1, x, y, x, y};
            // These four neighbours have been labelled already, so regions also connect
            // diagonally.
            const int nLabel = Join(labels, {pnHere[x - 1], pnAbove[x - 1], pnAbove[x], pnAbove[x + 1]});
            pnHere[x] = nLabel ? nLabel : pixel.nParent;
            if (nLabel)
                labels[nLabel].Add(pixel);
            else if (!labels.Add(pixel))
                return false;
        }
    }
    return true;
}

// Half the mean of the middle third, by size.
std::optional<int> UsualLeastPixels(const List<OMRMarkBox> &marks)
{
    // With fewer than three marks the limit is 0 and none is dropped. Sizes 900, 800, 400, 390,
    // 300, 20, 10 have thirds of 2: (400 + 390) / 2 = 395, halved to 197, so the last two marks
    // go.
    const int nThird = marks.Count() / 3;
    if (nThird < 1)
        return 0;
    const Buffer<int> sizes = MakeBuffer<int>(marks.Count());
    if (!sizes)
        return std::nullopt;
    std::ranges::transform(marks, sizes.get(), &OMRMarkBox::nPixels);
    std::sort(sizes.get(), sizes.get() + marks.Count(), std::greater());
    return int(std::accumulate(&sizes[nThird], &sizes[2 * nThird], std::int64_t(0)) / nThird) >> 1;
}

// The order in which these exchanges leave marks of one size decides between marks that are equally near a corner.
void PutLargestFirst(List<OMRMarkBox> &marks)
{
    for (OMRMarkBox *pPlace = marks.begin(); pPlace != marks.end(); ++pPlace)
        for (OMRMarkBox &later : std::span(pPlace + 1, marks.end()))
            if (later.nPixels > pPlace->nPixels)
                std::swap(later, *pPlace);
}

OMRMarkBox Moved(const OMRMarkBox &mark, int dx, int dy)
{
    return {mark.nLeft + dx,    mark.nTop + dy,     mark.nRight + dx, mark.nBottom + dy,
            mark.nCenterX + dx, mark.nCenterY + dy, mark.nPixels};
}

// Where its two neighbours' lines cross or, with one neighbour, across from that at the edge of the page.
OMRMarkBox MadeUpMark(const List<OMRMarkBox> &marks, const CornerMarks &corners, int nCorner, int nWidth, int nHeight)
{
    // Flipping one bit of the corner's number gives its neighbour in the same column or the same
    // row. At least one of the two must have been found, since the column's mark is used unchecked
    // when the row has none.
    const int nInColumn = corners.anMarks[nCorner ^ AT_BOTTOM], nInRow = corners.anMarks[nCorner ^ AT_RIGHT];
    if (nInRow == NO_MARK) {
        const OMRMarkBox &mark = marks[nInColumn];
        // On a page 3300 high, a top mark over rows 100 to 139 moves down by 3299 - 139 = 3160, to
        // rows 3260 to 3299.
        return Moved(mark, 0, nCorner & AT_BOTTOM ? nHeight - 1 - mark.nBottom : -mark.nTop);
    }
    const OMRMarkBox &row = marks[nInRow];
    if (nInColumn == NO_MARK)
        return Moved(row, nCorner & AT_RIGHT ? nWidth - 1 - row.nRight : -row.nLeft, 0);
    const OMRMarkBox &column = marks[nInColumn];
    // The column's mark gives the horizontal extent, the row's mark the vertical one. The sizes
    // are added in 64 bits so that the sum can't overflow.
    return {column.nLeft,
            row.nTop,
            column.nRight,
            row.nBottom,
            column.nCenterX,
            row.nCenterY,
            int((std::int64_t(column.nPixels) + row.nPixels) >> 1)};
}
} // namespace

bool OMRLabelDarkRegions(const ConstPage &cores, int nShift, int nMargin, List<OMRMarkBox> &marks)
{
    const LogScope scope(LOG_API, LOG_HERE, TIMED_STEP);
    Labels labels;
    if (!LabelPixels(cores, labels))
        return false;
    // Labels must be visited in rising order. A root is smaller than the labels linked to it, so
    // its edge test runs before their pixels are added to it.
    for (int n = 1; n < labels.Count(); ++n) {
        OMRDarkRegion &region = labels[n];
        const bool bAtEdge = region.nMinX == 0 || region.nMinY == 0 || region.nMaxX == cores.nWidth - 1 ||
                             region.nMaxY == cores.nHeight - 1;
        if (region.nParent != n)
            labels[RootOf(labels, n)].Add(region);
        // A count of 0 stands for no mark. It also keeps merged labels from being listed a second
        // time, and label 0 has it from the start.
        if (region.nParent != n || bAtEdge)
            region.nPixels = 0;
    }
    for (const OMRDarkRegion &region : labels)
        if (region.nPixels > 0 &&
            !marks.Add(BoxBetween((region.nMinX << nShift) - nMargin, (region.nMinY << nShift) - nMargin,
                                  (region.nMaxX << nShift) + nMargin, (region.nMaxY << nShift) + nMargin,
                                  region.nPixels)))
            return false;
    return true;
}

bool OMRFilterMarkSize(List<OMRMarkBox> &marks, int nLeastPixels)
{
    LogScope scope(LOG_API, LOG_HERE, TIMED_STEP);
    const std::optional<int> least = nLeastPixels != 0 ? nLeastPixels : UsualLeastPixels(marks);
    if (!least)
        return false;
    const auto isSmall = [&](const OMRMarkBox &mark) { return mark.nPixels < *least; };
    marks.Shorten(int(std::remove_if(marks.begin(), marks.end(), isSmall) - marks.begin()));
    // Sorting compares each pair of marks, so a longer list is left unsorted; FitForm turns it
    // down anyway.
    if (nLeastPixels == 0 && marks.Count() <= MOST_MARKS)
        PutLargestFirst(marks);
    scope.Out(marks.Count());
    return true;
}

int OMRDetectTemplateMode(List<OMRMarkBox> &marks, const ConstPage &gray, int nShift, int nResolution,
                          CornerMarks &corners)
{
    constexpr double CORNER_INCHES = 1.25;
    // At 300 dpi, 1.25 inches are 375 pixels.
    const std::optional<CornerMarks> found = FindCornerMarks(marks, gray, nShift, int(nResolution * CORNER_INCHES));
    if (!found)
        return marks.IsEmpty() ? ERR_NOTSUPPORT : ERR_ENGINE;
    corners = *found;
    // The indices in corners are not updated, so a made-up mark is derived only from marks that
    // were really found, never from another made-up one.
    for (int n = 0; n < 4; ++n)
        if (corners.anMarks[n] == NO_MARK &&
            !marks.Add(MadeUpMark(marks, corners, n, gray.nWidth << nShift, gray.nHeight << nShift))) {
            QM_LOG(TIMED, "allocate fail.\n");
            return ERR_LOWMEMORY;
        }
    return 0;
}
} // namespace omr
