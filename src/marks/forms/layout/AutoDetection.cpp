// Measures a form. The cores of its filled areas are found at half scale; those that are nearly full rectangles are
// kept, and their edges are then looked for on the page itself. The page must be straight: a mark that is turned by
// more than a few degrees no longer fills its box, and marks that were in line no longer are.
#include "image/maps/Regions.h"
#include "marks/Forms.h"
#include "marks/forms/layout/Corners.h"
#include "marks/forms/layout/TemplateDetection.h"
#include "marks/forms/Reduction.h"

using namespace omr;

namespace
{
constexpr double FULL = 0.9; // of its box
constexpr int DARK_BELOW = 64;

struct Layout {
    List<OMRMarkBox> boxes;
    List<OMRRegionInfo> regions; // the same with weight and kind
    List<OMRMarkInfo> marks, labels;
    List<OMRPoint> points;
    List<OMRRegionInfo> outlines;
};

Outcome NoMemory(const LogPlace &place)
{
    return {LogNoMemory(place), SS_LOWMEMORY};
}

// How many regions reach over each column, or each row.
struct Coverage {
    Buffer<int> counts;

    void Add(int nFrom, int nTo) const
    {
        std::for_each(&counts[nFrom], &counts[nTo] + 1, [](int &n) { ++n; });
    }
    bool IsShared(int nFrom, int nTo) const { return *std::max_element(&counts[nFrom], &counts[nTo] + 1) > 1; }
};

// A ragged edge is forgiven where the inside is dark.
bool IsFilled(const RegionRecord &region, const ConstPage &cores, int nInset)
{
    if (region.pixels > FULL * region.width * region.height)
        return true;
    const int nWidth = region.width - 2 * nInset, nHeight = region.height - 2 * nInset;
    if (std::min(nWidth, nHeight) < std::max(nInset, 1))
        return false;
    const ConstPage inside = cores.Region(region.minX + nInset, region.minY + nInset, nWidth, nHeight);
    std::int64_t llDark = 0;
    for (int y = 0; y < nHeight; ++y)
        llDark += std::count(inside.Row(y), inside.Row(y) + nWidth, 0);
    return double(llDark) / (double(nWidth) * nHeight) > FULL;
}

// The first line from nFrom towards nTo that is dark, or nFrom.
template <class IsDark> int FirstDark(int nFrom, int nTo, int nStep, IsDark isDark)
{
    for (int n = nFrom; n * nStep <= nTo * nStep; n += nStep)
        if (isDark(n))
            return n;
    return nFrom;
}

// Each edge moves in to the first line of which more than half is dark. Below 100 dpi the margin is negative, and the
// box round a speck has no lines at all.
OMRMarkBox BoxOnPage(const RegionRecord &region, const ConstPage &page, int nMargin)
{
    const int x0 = std::max(2 * region.minX - nMargin, 0), x1 = std::min(2 * region.maxX + nMargin, page.nWidth - 1);
    const int y0 = std::max(2 * region.minY - nMargin, 0), y1 = std::min(2 * region.maxY + nMargin, page.nHeight - 1);
    const auto isHalfDark = [&](int nLeft, int nTop, int nRight, int nBottom) {
        int nBalance = 0;
        for (int y = nTop; y <= nBottom; ++y)
            for (int x = nLeft; x <= nRight; ++x)
                nBalance += page.Row(y)[x * page.PixelBytes()] < DARK_BELOW ? 1 : -1;
        return nBalance > 0;
    };
    const auto isDarkRow = [&](int y) { return isHalfDark(x0, y, x1, y); };
    const auto isDarkColumn = [&](int x) { return isHalfDark(x, y0, x, y1); };
    return BoxBetween(FirstDark(x0, x1, 1, isDarkColumn), FirstDark(y0, y1, 1, isDarkRow),
                      FirstDark(x1, x0, -1, isDarkColumn), FirstDark(y1, y0, -1, isDarkRow), region.pixels);
}

// False when there is no memory.
bool KeepFilledAreas(std::span<const RegionRecord> regions, const ConstPage &cores, const ConstPage &page,
                     int nResolution, bool bAllMarks, Layout &layout)
{
    const Coverage columns{MakeBuffer<int>(cores.nWidth, ZERO_FILLED)},
        rows{MakeBuffer<int>(cores.nHeight, ZERO_FILLED)};
    if (!columns.counts || !rows.counts)
        return false;
    for (const RegionRecord &region : regions) {
        columns.Add(region.minX, region.maxX);
        rows.Add(region.minY, region.maxY);
    }
    for (const RegionRecord &region : regions) {
        const bool bInLine = columns.IsShared(region.minX, region.maxX) || rows.IsShared(region.minY, region.maxY);
        if (!(bInLine || bAllMarks) || !IsFilled(region, cores, nResolution / 100))
            continue;
        const OMRMarkBox box = BoxOnPage(region, page, MarginAt(nResolution));
        const int nWeight = int(std::int64_t(region.pixels) * 53 >> 6);
        if (!layout.boxes.Add(box) ||
            !layout.regions.Add(RegionInfoOf(box, nWeight, bAllMarks ? OMRKIND_MARK : OMRKIND_LABEL)))
            return false;
    }
    return true;
}

// Neighbours in the list are neighbours on the page, so the search begins with the next.
bool SharesLines(const List<OMRMarkBox> &boxes, int nBox, int OMRMarkBox::*pFrom, int OMRMarkBox::*pTo)
{
    const OMRMarkBox &box = boxes[nBox];
    const auto overlaps = [&](const OMRMarkBox &other) { return box.*pFrom < other.*pTo && box.*pTo > other.*pFrom; };
    return std::any_of(&box + 1, boxes.end(), overlaps) || std::any_of(boxes.begin(), &box, overlaps);
}

// Also tells marks from labels.
std::optional<CornerMarks> OMRCopyTemplateImage(Layout &layout, const ConstPage &gray, int nResolution)
{
    const std::optional<CornerMarks> corners = FindCornerMarks(layout.boxes, gray, 1, nResolution);
    for (int n = 0; corners && n < layout.boxes.Count(); ++n) {
        const bool bMark = corners->nCode == OMRCORNERS_ALL
                               ? SharesLines(layout.boxes, n, &OMRMarkBox::nLeft, &OMRMarkBox::nRight) &&
                                     SharesLines(layout.boxes, n, &OMRMarkBox::nTop, &OMRMarkBox::nBottom)
                               : std::ranges::count(corners->anMarks, n) > 0;
        layout.regions[n].kind = bMark ? OMRKIND_MARK : OMRKIND_LABEL;
    }
    return corners;
}

bool OMRComparePoints(const OMRPoint &first, const OMRPoint &second)
{
    return first.y != second.y ? first.y < second.y : first.x < second.x;
}

// False when there is no memory.
bool SortByKind(Layout &layout)
{
    for (const OMRRegionInfo &r : layout.regions) {
        const OMRMarkInfo info = {r.left, r.top, r.right, r.bottom, r.centerX, r.centerY, r.width, r.height};
        if (r.kind == OMRKIND_MARK ? !layout.marks.Add(info) || !layout.points.Add({r.centerX, r.centerY})
                                   : !layout.labels.Add(info))
            return false;
    }
    std::ranges::sort(layout.points, OMRComparePoints);
    return true;
}

template <class T> Buffer<T> BlockOf(const List<T> &list)
{
    Buffer<T> block = list.IsEmpty() ? nullptr : MakeBuffer<T>(list.Count());
    if (block)
        std::ranges::copy(list, block.get());
    return block;
}

// All lists or none.
Outcome HandOver(const Layout &layout, OMRDetectResult &result)
{
    Buffer<OMRRegionInfo> regions = BlockOf(layout.regions), outlines = BlockOf(layout.outlines);
    Buffer<OMRMarkInfo> marks = BlockOf(layout.marks), labels = BlockOf(layout.labels);
    Buffer<OMRPoint> points = BlockOf(layout.points);
    if (!regions || !marks || !points || (!labels && !layout.labels.IsEmpty()) ||
        (!outlines && !layout.outlines.IsEmpty()))
        return NoMemory(LOG_HERE);
    result.pRegionInfo = regions.release();
    result.pMarkInfo = marks.release();
    result.pLabelInfo = labels.release();
    result.pPointInfo = points.release();
    if (outlines) {
        result.pTemplateInfo = outlines.release();
        result.lTemplateCount = layout.outlines.Count();
    }
    return SUCCESS;
}

Outcome NoFilledArea(OMRDetectResult &result)
{
    result.lRegionCount = 0;
    QM_LOG_AT(LOG_API, "No Info.\n");
    return {ERR_NOTSUPPORT};
}

// The counts are written as they become known, and stay after a failure.
Outcome Describe(Layout &layout, const ConstPage &gray, int nResolution, OMRDetectResult &result)
{
    if (layout.regions.IsEmpty())
        return NoFilledArea(result);
    result.lRegionCount = layout.regions.Count();
    std::optional<CornerMarks> corners;
    if (result.byDetectMode == OMRMODE_LAYOUT) {
        corners = OMRCopyTemplateImage(layout, gray, nResolution);
        result.lCornerCode = corners ? corners->nCode : 0;
        if (!corners)
            return {ERR_ENGINE};
    }
    if (!SortByKind(layout))
        return NoMemory(LOG_HERE);
    result.lPointCount = result.lMarkCount = layout.marks.Count();
    result.lLabelCount = layout.labels.Count();
    QM_LOG_AT(LOG_API, "Point Info Size %d, Mark Info Size %d, Label Info Size %d\n", layout.points.Count(),
              layout.marks.Count(), layout.labels.Count());
    if (layout.marks.IsEmpty())
        return NoMemory(LOG_HERE); // the answer that callers know
    if (const int nResult = corners ? OMRTemplateDetection(corners->between, layout.outlines) : 0) {
        QM_LOG(TIMED, "detect template failed code is %d.\n", nResult);
        return {nResult};
    }
    return HandOver(layout, result);
}

Outcome Measure(const ConstPage &given, int nResolution, OMRDetectResult &result)
{
    if (given.nWidth < 2 || given.nHeight < 2)
        return NoFilledArea(result);
    const PackedPage page = PackedWithoutPad(given);
    const Reduction half = page ? OMRResizeImage(page, 1) : Reduction();
    const PageBuffer cores =
        half.gray ? ThresholdDilate(half.gray, WindowAt(nResolution), half.byThreshold) : PageBuffer();
    RegionList regions;
    if (!cores || RegionListInit(&regions, cores.nWidth, cores.nHeight) != 0)
        return NoMemory(LOG_HERE);
    if (const int nResult = RegionLabel(cores, &regions)) {
        QM_LOG_AT(LOG_API, "FloodFill fail.\n");
        return {nResult};
    }
    Layout layout;
    if (!KeepFilledAreas({&regions.records[1], regions.count}, cores, page, nResolution,
                         result.byDetectMode == OMRMODE_ALL_MARKS, layout))
        return NoMemory(LOG_HERE);
    return Describe(layout, half.gray, nResolution, result);
}
} // namespace

Outcome OMRAutoDetectionMain(const ConstPage &page, int nResolution, OMRDetectResult &result)
{
    QM_LOG(TIMED, "In \n");
    QM_LOG(TIMED, "pixel:%d, line:%d, bytesperline:%d, resolution:%d\n", page.nWidth, page.nHeight, page.nBytesPerLine,
           nResolution);
    WriteEveryPage(&result, sizeof result); // a fault while the lists are handed over would lose them
    const Outcome outcome = Measure(page, nResolution, result);
    if (outcome.Failed()) {
        for (void *pList :
             std::initializer_list<void *>{result.pRegionInfo, result.pPointInfo, result.pLabelInfo, result.pMarkInfo})
            FreeMemory(pList);
        result.pRegionInfo = nullptr;
        result.pPointInfo = nullptr;
        result.pLabelInfo = result.pMarkInfo = nullptr;
    }
    return outcome;
}
