// Regions are put together from runs, the unbroken rows of foreground pixels. A run takes over the label of a run that
// it touches in the row above, and joins the labels of all others that it touches there.
#include "image/maps/Regions.h"

#include <algorithm>
#include <cstring>

namespace
{
// Calls run(xFrom, xTo) for each run of the row, xTo excluded.
template <class Run> void ForRuns(const std::uint8_t *pRow, int nWidth, Run run)
{
    const std::uint8_t *const pEnd = pRow + nWidth;
    const auto foreground = [=](const std::uint8_t *p) {
        return static_cast<const std::uint8_t *>(std::memchr(p, 0, std::size_t(pEnd - p)));
    };
    for (const std::uint8_t *p = foreground(pRow); p; p = foreground(p)) {
        const std::uint8_t *pTo = std::find_if(p, pEnd, [](std::uint8_t by) { return by != 0; });
        run(int(p - pRow), int(pTo - pRow));
        p = pTo;
    }
}

// Labels that belong together. Each points to an earlier one or to itself.
struct LabelForest {
    Buffer<std::uint32_t> parents;
    std::uint32_t unLast = 0;

    std::uint32_t New()
    {
        ++unLast;
        return parents[unLast] = unLast;
    }
    std::uint32_t Root(std::uint32_t unLabel) const
    {
        while (parents[unLabel] != unLabel)
            unLabel = parents[unLabel] = parents[parents[unLabel]];
        return unLabel;
    }
    std::uint32_t Join(std::uint32_t unA, std::uint32_t unB) const
    {
        const std::uint32_t unRootA = Root(unA), unRootB = Root(unB);
        return parents[std::max(unRootA, unRootB)] = std::min(unRootA, unRootB);
    }
    // Puts the number of its region in the place of each label's parent, and gives the number of regions.
    std::uint32_t Number() const
    {
        std::uint32_t unRegions = 0;
        for (std::uint32_t i = 1; i <= unLast; ++i)
            parents[i] = parents[i] == i ? ++unRegions : parents[parents[i]];
        return unRegions;
    }
};

void AddRun(RegionRecord &record, int xFrom, int xTo, int y)
{
    if (record.pixels == 0) {
        record.firstX = xFrom;
        record.firstY = y;
    }
    record.minX = std::min(record.minX, xFrom);
    record.minY = std::min(record.minY, y);
    record.maxX = std::max(record.maxX, xTo - 1);
    record.maxY = y;
    record.pixels += xTo - xFrom;
}
} // namespace

int RegionListInit(RegionList *pList, int nWidth, int nHeight)
{
    *pList = {};
    const std::int64_t llCapacity = (std::int64_t(nWidth) + 1) / 2 * nHeight + 1;
    pList->records = MakeRows<RegionRecord>(1, llCapacity, ZERO_FILLED);
    pList->labels = MakeRows<std::uint32_t>(nHeight, nWidth, ZERO_FILLED);
    if (!pList->records || !pList->labels) {
        *pList = {};
        return ERR_LOWMEMORY;
    }
    pList->capacity = std::uint32_t(llCapacity);
    pList->width = nWidth;
    pList->height = nHeight;
    return 0;
}

int RegionLabel(const ConstPage &map, RegionList *pList)
{
    const int nWidth = map.nWidth, nHeight = map.nHeight;
    const std::int64_t llPixels = std::int64_t(nWidth) * nHeight;
    if (!pList->labels || llPixels < 1 || std::int64_t(pList->width) * pList->height < llPixels) {
        if (const int nResult = RegionListInit(pList, nWidth, nHeight))
            return nResult;
    }
    // New labels lie at least two columns apart, in a row and in the one below together.
    LabelForest forest{MakeRows<std::uint32_t>((std::int64_t(nWidth) + 1) / 2, (std::int64_t(nHeight) + 1) / 2 + 1)};
    if (!forest.parents)
        return ERR_LOWMEMORY;
    pList->width = nWidth;
    pList->height = nHeight;
    const auto labelRow = [&](int y) { return pList->labels.get() + std::size_t(y) * nWidth; };

    for (int y = 0; y < nHeight; ++y) {
        std::uint32_t *pLabels = labelRow(y);
        std::fill_n(pLabels, nWidth, 0);
        ForRuns(map.Row(y), nWidth, [&](int xFrom, int xTo) {
            std::uint32_t unLabel = 0;
            if (y > 0) {
                const std::uint32_t *pUp = labelRow(y - 1);
                for (int x = std::max(xFrom - 1, 0); x < std::min(xTo + 1, nWidth); ++x)
                    if (pUp[x] != 0 && pUp[x] != unLabel)
                        unLabel = unLabel == 0 ? pUp[x] : forest.Join(unLabel, pUp[x]);
            }
            std::fill(pLabels + xFrom, pLabels + xTo, unLabel == 0 ? forest.New() : unLabel);
        });
    }

    pList->count = forest.Number();
    std::fill_n(pList->records.get() + 1, pList->count, RegionRecord{0, nWidth, nHeight, 0, 0, 0, 0, 0, -1, -1});
    for (int y = 0; y < nHeight; ++y)
        ForRuns(map.Row(y), nWidth, [&](int xFrom, int xTo) {
            const std::uint32_t unRegion = forest.parents[labelRow(y)[xFrom]];
            std::fill(labelRow(y) + xFrom, labelRow(y) + xTo, unRegion);
            AddRun(pList->records[unRegion], xFrom, xTo, y);
        });
    for (std::uint32_t i = 1; i <= pList->count; ++i) {
        RegionRecord &record = pList->records[i];
        record.label = std::int32_t(i);
        record.width = record.maxX - record.minX + 1;
        record.height = record.maxY - record.minY + 1;
    }
    return 0;
}

void RegionListFree(RegionList *pList)
{
    *pList = {};
}
