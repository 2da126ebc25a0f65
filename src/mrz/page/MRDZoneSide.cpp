// The characters of a zone are of one size, stand apart from one another, and line up in rows and in columns. Objects
// of the size of a character are listed by the edge that they are near to; the side with most pairs of like objects
// in one row or one column has the zone, and the most frequent whole degree between the pairs of a row is its skew. A
// page that has more regular print along another edge is turned the wrong way.
#include "mrz/page/MRDZoneSide.h"

#include "base/List.h"
#include "image/maps/Regions.h"
#include "mrz/page/MRDInk.h"

#include <cmath>

namespace mrz
{
namespace
{
constexpr int SMALLEST_CHARACTER = 6, SIZES = 100;
constexpr int LARGEST_SPECK = 24; // pixels
constexpr int NARROWEST_GAP = 3;
constexpr int MOST_OBJECTS = 20000; // of a side that can have a zone; the time grows with their square
constexpr int ANGLES = 180;
constexpr double DEGREES_PER_RADIAN = 57.29577951308232;

struct Extent {
    int nFirst, nLast;

    int Size() const { return nLast - nFirst + 1; }
    int DoubledCenter() const { return nFirst + nLast; }
    bool HoldsCenterOf(const Extent &other) const
    {
        return 2 * nFirst < other.DoubledCenter() && other.DoubledCenter() < 2 * nLast;
    }
};

bool LineUp(const Extent &a, const Extent &b)
{
    return a.HoldsCenterOf(b) || b.HoldsCenterOf(a);
}

// Neither is 1.25 times the other.
bool AreAlike(const Extent &a, const Extent &b)
{
    return 5 * a.Size() > 4 * b.Size() && 4 * a.Size() < 5 * b.Size();
}

// An object as its side sees it.
struct MRDObject {
    Extent along, across;
    bool bCrowded = false;
};

bool IsLevel(int nSide)
{
    return nSide == SIDE_TOP || nSide == SIDE_BOTTOM;
}

struct SideVotes {
    int nScore = 0;
    int anAngles[ANGLES] = {};
    double adAngleSums[ANGLES] = {};
    int anWidths[SIZES] = {}, anHeights[SIZES] = {};
};

// Room for as many objects as the page can hold, of which only those that it has are ever touched.
RegionList MakeRegionList(int nWidth, int nHeight)
{
    const std::uint32_t unRoom = std::uint32_t((nWidth + 1) / 2) * std::uint32_t((nHeight + 1) / 2) + 1;
    return {MakeBuffer<RegionRecord>(unRoom), 0, unRoom, MakeRows<std::uint32_t>(nHeight, nWidth), nWidth, nHeight};
}

void Erase(const RegionList &regions, const RegionRecord &speck, const Page &map)
{
    for (int y = speck.minY; y <= speck.maxY; ++y)
        for (int x = speck.minX; x <= speck.maxX; ++x)
            if (regions.labels[std::size_t(y) * map.nWidth + x] == std::uint32_t(speck.label))
                map.Row(y)[x] = MAP_PAPER;
}

// A character is higher than wide, which tells the two edges that it may belong to.
bool ListBySide(const RegionRecord &region, const ConstPage &map, List<MRDObject> (&sides)[SIDES])
{
    if (region.width == region.height)
        return true;
    const bool bUpright = region.width < region.height;
    const Extent columns = {region.minX, region.maxX}, rows = {region.minY, region.maxY};
    const MRDObject object = bUpright ? MRDObject{columns, rows} : MRDObject{rows, columns};
    const int nCenter = object.across.DoubledCenter() >> 1;
    if (nCenter < EDGE_BAND)
        return sides[bUpright ? SIDE_TOP : SIDE_LEFT].Add(object);
    if (nCenter > (bUpright ? map.nHeight : map.nWidth) - EDGE_BAND)
        return sides[bUpright ? SIDE_BOTTOM : SIDE_RIGHT].Add(object);
    return true;
}

bool SortObjects(const RegionList &regions, const Page &map, List<MRDObject> (&sides)[SIDES])
{
    for (const RegionRecord &region : std::span(&regions.records[1], regions.count)) {
        if (std::min(region.width, region.height) >= SMALLEST_CHARACTER &&
            std::max(region.width, region.height) < SIZES) {
            if (!ListBySide(region, map, sides))
                return false;
        } else if (region.pixels <= LARGEST_SPECK) {
            Erase(regions, region, map);
        }
    }
    return true;
}

// Ordinary print is set closer than a zone.
void DropCrowded(List<MRDObject> &objects)
{
    for (MRDObject *pA = objects.begin(); pA != objects.end(); ++pA)
        for (MRDObject *pB = pA + 1; pB != objects.end(); ++pB) {
            const Extent &a = pA->along, &b = pB->along;
            const int nGap = a.DoubledCenter() >= b.DoubledCenter() ? a.nFirst - b.nLast : b.nFirst - a.nLast;
            if (nGap < NARROWEST_GAP && LineUp(pA->across, pB->across))
                pA->bCrowded = pB->bCrowded = true;
        }
    objects.Shorten(
        int(std::remove_if(objects.begin(), objects.end(), [](const MRDObject &object) { return object.bCrowded; }) -
            objects.begin()));
}

// On the page as it lies, from 0 up to 180.
double AngleBetween(const MRDObject &a, const MRDObject &b, int nSide)
{
    const double dAlong = (a.along.DoubledCenter() - b.along.DoubledCenter()) * 0.5;
    const double dAcross = (a.across.DoubledCenter() - b.across.DoubledCenter()) * 0.5;
    const double dX = IsLevel(nSide) ? dAlong : dAcross, dY = IsLevel(nSide) ? dAcross : dAlong;
    const double dAngle = std::atan(dY / (dX + 0.00001)) * DEGREES_PER_RADIAN;
    return dAngle < 0 ? dAngle + ANGLES : dAngle;
}

SideVotes CountPairs(List<MRDObject> &objects, int nSide)
{
    SideVotes votes;
    if (objects.Count() > MOST_OBJECTS)
        return votes;
    DropCrowded(objects);
    for (const MRDObject *pA = objects.begin(); pA != objects.end(); ++pA) {
        for (const MRDObject *pB = pA + 1; pB != objects.end(); ++pB) {
            const bool bOneLine = LineUp(pA->across, pB->across);
            if (!(bOneLine || LineUp(pA->along, pB->along)) || !AreAlike(pA->along, pB->along) ||
                !AreAlike(pA->across, pB->across))
                continue;
            ++votes.nScore;
            if (bOneLine) {
                const double dAngle = AngleBetween(*pA, *pB, nSide);
                ++votes.anAngles[int(dAngle)];
                votes.adAngleSums[int(dAngle)] += dAngle;
            }
        }
        ++votes.anWidths[pA->along.Size()];
        ++votes.anHeights[pA->across.Size()];
    }
    return votes;
}

double SkewOf(const SideVotes &votes, int nSide)
{
    const auto nBin = std::ranges::max_element(votes.anAngles) - votes.anAngles;
    const double dMean = votes.anAngles[nBin] == 0 ? 0 : votes.adAngleSums[nBin] / votes.anAngles[nBin];
    const double dAngle = IsLevel(nSide) ? dMean : dMean + 90;
    return dAngle > 90 ? dAngle - 180 : dAngle;
}
} // namespace

int FindZoneSide(const Page &map, std::optional<ZoneSide> &found)
{
    RegionList regions = MakeRegionList(map.nWidth, map.nHeight);
    if (!regions.records || !regions.labels || RegionLabel(map, &regions) != 0) {
        QM_LOG_AT(LOG_API, "Error! MRD floodfill Allocate memory fail.\n");
        QM_LOG_AT(LOG_API, "MRD Flood fill create buffer fail.\n");
        return ERR_LOWMEMORY;
    }
    if (regions.count == 0) {
        QM_LOG_AT(LOG_API, "MRD Flood fill detect object fail.\n");
        return 0;
    }
    List<MRDObject> sides[SIDES];
    if (!SortObjects(regions, map, sides))
        return LogNoMemory(LOG_HERE);
    for (int nSide = 0, nBestScore = -1; nSide < SIDES; ++nSide) {
        const SideVotes votes = CountPairs(sides[nSide], nSide);
        if (votes.nScore > nBestScore) {
            nBestScore = votes.nScore;
            found = {Side(nSide), SkewOf(votes, nSide), {DensestBin(votes.anWidths), DensestBin(votes.anHeights)}};
        }
    }
    return 0;
}
} // namespace mrz
