/*
 * Builds the sheared picture of an object, lists the gaps around and between its lines, and judges
 * what the widest inner gap holds. The constructor of FLRProjectedImage walks the object's runs
 * twice through ForShearedPixels. FLRListSegmentsAndGaps joins that image with the object's bands
 * into an FLRRow, and FLRCompareGapSections reads such a row through the ink profiles of two
 * sections.
 */
#include "lines/row/Row.h"

#include "lines/row/Ranges.h"

#include <climits>
#include <cstdlib>

namespace lines
{
namespace
{
// Calls body(iAlong, iAcross) with the place of each pixel in the sheared copy.
template <class Body> void ForShearedPixels(const FLRObject &object, const FLRShear &shear, Axis axis, Body body)
{
    for (const WTRun &run : object.runs) {
        for (int x = run.xFirst; x <= run.xLast; ++x) {
            const auto [iAlong, iAcross] = PointOf(x - object.iLeft, run.y - object.iTop, axis);
            const int iSheared = shear.Across(iAlong, iAcross);
            body(shear.Along(iAlong, iSheared), iSheared);
        }
    }
}

void Widen(FLRRange &range, int i)
{
    range = {std::min(range.iStart, i), std::max(range.iEnd, i)};
}

// The ink of each position in these rows.
List<int> SectionProfile(const FLRProjectedImage &image, FLRRange rows)
{
    List<int> profile;
    Refill(profile, image.along.Length());
    for (int i = rows.iStart; i <= rows.iEnd; ++i)
        std::ranges::transform(profile, image.Row(i), profile.begin(), std::plus());
    return profile;
}
} // namespace

FLRProjectedImage::FLRProjectedImage(const FLRObject &object, const FLRShear &shear, Axis axis)
    : along{INT_MAX, 0}, across{INT_MAX, 0}
{
    // This pass only finds the box, which must be final before the second can size and index
    // m_pixels.
    ForShearedPixels(object, shear, axis, [&](int iAlong, int iAcross) {
        Widen(along, iAlong);
        Widen(across, iAcross);
    });
    // The one row more than the box needs stays zero, and Row hands it out for coordinates outside
    // the box.
    Refill(m_pixels, std::int64_t(across.Length() + 1) * along.Length());
    ForShearedPixels(object, shear, axis, [&](int iAlong, int iAcross) {
        m_pixels[(iAcross - across.iStart) * along.Length() + (iAlong - along.iStart)] = 1;
    });
}

std::span<const std::uint8_t> FLRProjectedImage::Row(int iAcross) const
{
    const int iRow = across.Holds(iAcross) ? iAcross - across.iStart : across.Length();
    return {&m_pixels[iRow * along.Length()], std::size_t(along.Length())};
}

std::optional<FLRRow> FLRListSegmentsAndGaps(const FLRObject &object, const FLRShear &shear, Axis axis)
{
    const FLRRangeList &lines = object.Across(axis).bands;
    FLRProjectedImage image(object, shear, axis);
    const FLRRange box = image.across;
    if (axis == HORIZONTAL && (lines[0].iStart > box.iEnd || lines.Last().iEnd < box.iStart))
        return {};
    // The row only views the bands and the shear's shifts, so the object and those arrays must
    // outlive it.
    return FLRRow{axis, shear, std::move(image), lines, FLRListGaps(lines, box)};
}

// A gap without any ink counts as differing too, since the least difference is 0 then.
bool FLRCompareGapSections(const FLRRow &row)
{
    FLRRange widest = {0, -1};
    for (const FLRRange gap : row.gaps)
        if (gap.Length() > widest.Length() && row.lines.front().iEnd < gap.iStart && gap.iEnd < row.lines.back().iStart)
            widest = gap;
    // A single line has no gap with a line on both sides, so nothing was chosen.
    if (widest.Length() == 0)
        return false;
    // For a gap from 10 to 60 the sections are the rows 20 to 30 and 40 to 50.
    const auto fifth = [&](int i) { return ((5 - i) * widest.iStart + i * widest.iEnd) / 5; };
    const List<int> first = SectionProfile(row.image, {fifth(1), fifth(2)});
    const List<int> second = SectionProfile(row.image, {fifth(3), fifth(4)});

    const int nPositions = first.Count();
    if (2 * std::min(std::ranges::count(first, 0), std::ranges::count(second, 0)) < nPositions)
        return true;
    // Half of the highest count in either section: with a peak of 10, positions holding 9 and 3
    // differ, while 9 and 5 do not.
    const int iLeastDifference = std::max(std::ranges::max(first), std::ranges::max(second)) / 2;
    int nDiffering = 0;
    for (int i = 0; i < nPositions; ++i)
        nDiffering += std::abs(first[i] - second[i]) >= iLeastDifference;
    return 4 * nDiffering > nPositions;
}
} // namespace lines
