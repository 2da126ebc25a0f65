#include "lines/barcode/Barcodes.h"

#include "image/wt/WTShear.h"

#include <cmath>
#include <numeric>

namespace lines
{
namespace
{
constexpr int MOST_LINES = 2500; // every pair is compared

// No further apart than the first is long. So two barcodes in a row are two groups, and lines that stand between them
// do not pass for bars.
bool AreNear(const WTBox &a, const WTBox &b)
{
    const int iReach = std::max(a.iRight - a.iLeft, a.iBottom - a.iTop);
    return b.iLeft - a.iRight <= iReach && a.iLeft - b.iRight <= iReach && b.iTop - a.iBottom <= iReach &&
           a.iTop - b.iBottom <= iReach;
}
} // namespace

bool FLRLinesMatch(const FLRLineEntry &a, const FLRLineEntry &b)
{
    constexpr double LEAST_SHARE = 0.8;
    constexpr int FRAY = 3; // pixels by which a scan may move each end
    const Axis axis = WTIsSteep(a.iAngle) ? VERTICAL : HORIZONTAL;
    const auto [iShorter, iLonger] = std::minmax({RangeOf(a, axis).Length(), RangeOf(b, axis).Length()});
    // How far their middles are apart along the lines. On the axis those of a skewed code always are.
    const double dx = (b.iLeft + b.iRight - a.iLeft - a.iRight) / 2.0;
    const double dy = (b.iTop + b.iBottom - a.iTop - a.iBottom) / 2.0;
    const double dAngle = a.iAngle * WT_RADIANS, dApart = std::abs(dx * std::cos(dAngle) + dy * std::sin(dAngle));
    // By how much the longer one is longer at both ends. Below 0 the shorter one sticks out at one.
    const double dLonger = (iLonger - iShorter) / 2.0 - dApart;
    return dLonger <= FRAY && iShorter + std::min(dLonger, 0.0) >= LEAST_SHARE * iLonger;
}

FLRBlockListChain FLRBarcodeLinesMatching(std::span<const FLRLineEntry> entries)
{
    constexpr LogForm MATCHING = {LOG_PLAIN, nullptr, LogHead::PLACE, "\n"};
    QM_LOG(MATCHING, "FLRBarcodeLinesMatching-->IN \n ");
    FLRBlockListChain chain;
    if (entries.size() > MOST_LINES)
        return chain;

    int aiGroups[MOST_LINES]; // a group is named after one of its lines
    const std::span groupOf(aiGroups, entries.size());
    const int nLines = int(entries.size());
    std::iota(groupOf.begin(), groupOf.end(), 0);
    for (int i = 0; i < nLines; ++i)
        for (int j = i + 1; j < nLines; ++j)
            if (groupOf[i] != groupOf[j] && AreNear(entries[i], entries[j]) && FLRLinesMatch(entries[i], entries[j]))
                std::ranges::replace(groupOf, int(groupOf[j]), int(groupOf[i]));

    for (int iGroup = 0; iGroup < nLines; ++iGroup) {
        if (std::ranges::count(groupOf, iGroup) < 2)
            continue;
        const int iFirst = chain.entries.Count();
        for (int i = 0; i < nLines; ++i)
            if (groupOf[i] == iGroup)
                Need(chain.entries.Add(entries[i]));
        Need(chain.groups.Add({iFirst, chain.entries.Count() - 1}));
    }
    QM_LOG(MATCHING, "FLRBarcodeLinesMatching-->OUT \n ");
    return chain;
}
} // namespace lines
