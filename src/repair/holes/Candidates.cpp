// The contours that may be holes. The whole mask is traced, not only the band: the order in which contours are found
// and dropped decides between overlapping candidates later on.
#include "base/MemoryWatch.h"
#include "repair/holes/Steps.h"

namespace holes
{
namespace
{
bool IsElongated(const SCContourRecord &contour)
{
    return contour.boxWidth > 4 * contour.boxHeight || contour.boxHeight > 4 * contour.boxWidth;
}

void DropUnlikely(const PHRInfo &info, std::uint8_t byKind, SCContourContext &contours)
{
    const SCContourList &list = byKind == CONTOUR_OUTER ? contours.outer : contours.inner;
    for (int i = 0; i < list.count;) {
        SCContourRecord &contour = list.records[i];
        const bool bLeavesBand =
            contour.minX < info.Right() && contour.maxX > BAND && contour.minY < info.Bottom() && contour.maxY > BAND;
        if (bLeavesBand || (info.IsSensitive() ? PHRIsDegenerateContour(contour) : PHRIsJaggedContour(contour)))
            SCRemoveContourRecord(byKind, &contour, &contours);
        else
            ++i;
    }
}
} // namespace

// The outline of print turns back often: four steps on it is still within two pixels. A hole's does so on at most 9 %
// of its length.
bool PHRIsJaggedContour(const SCContourRecord &contour)
{
    int nTurns = 0;
    for (int i = 0; i + 4 < contour.count; ++i) {
        const SCPoint &from = contour.points[i], &to = contour.points[i + 4];
        nTurns += AreClose(from.x, to.x, 3) && AreClose(from.y, to.y, 3);
    }
    return IsElongated(contour) || nTurns * 11000 > contour.count * WHOLE;
}

// A short contour that passes most of its pixels twice runs round a stroke.
bool PHRIsDegenerateContour(const SCContourRecord &contour)
{
    if (contour.count < 8 || IsElongated(contour))
        return true;
    if (contour.count >= 50)
        return false;
    const SCPoint *pFirst = contour.points, *pEnd = pFirst + contour.count;
    const auto isPassedTwice = [=](const SCPoint &point) {
        return std::count_if(pFirst, pEnd,
                             [&](const SCPoint &other) { return other.x == point.x && other.y == point.y; }) > 1;
    };
    return 2 * std::count_if(pFirst, pEnd, isPassedTwice) > contour.count;
}

int FindCandidates(const PHRInfo &info, SCContourContext &contours)
{
    const int nWidth = info.gray.nWidth, nHeight = info.gray.nHeight;
    // Room for the worst case, so that the table is never moved. What is not used of it is not touched.
    if (const int nResult = SCContourInit(&contours, int(std::min<std::int64_t>(info.gray.Extent(), INT32_MAX))))
        return nResult;
    const SCRange sides = {info.IsSensitive() ? 5 : 20, 120};
    const SCContourFilter filter = {.count = {info.IsSensitive() ? 20 : 70, 600},
                                    .outerWidth = sides,
                                    .outerHeight = sides,
                                    .innerWidth = sides,
                                    .innerHeight = sides,
                                    .windowY = {0, nHeight},
                                    .windowX = {0, nWidth},
                                    .boxY = {BAND, info.Bottom()},
                                    .boxX = {BAND, info.Right()}};
    const MemoryWatch memory;
    SCSketchContour2(info.edgeMask, &contours, filter);
    if (info.extendedMap)
        SCSketchContour2(info.extendedMap, &contours, filter);
    if (memory.RanOut())
        return ERR_LOWMEMORY;
    DropUnlikely(info, CONTOUR_OUTER, contours);
    DropUnlikely(info, CONTOUR_INNER, contours);
    return 0;
}
} // namespace holes
