// A block is thresholded into a plane, and the contours of its ink are traced: outlines and holes. An outline that the
// block holds whole is a character, and those of 1 to 15 mm give the direction of the lines. Contours of more than 999
// points are passed over, and a block keeps 1,000 outlines at most.
#include "analysis/orientation/blocks/BlockReader.h"

#include "analysis/orientation/blocks/BlockInk.h"
#include "analysis/orientation/blocks/TextDirection.h"
#include "platform/Vectors.h"

#include <algorithm>

namespace orientation
{
namespace
{
constexpr int MAX_CONTOURS = 1000; // outlines, and as many holes
constexpr int MIN_CONTOUR_POINTS = 6;
constexpr int MAX_HOLES = 20;
constexpr int MAX_CANDIDATE_MM = 15;
constexpr double INCHES_PER_MM = 0.03937007874015748;

// Each contour point uses up one side of a pixel, and the empty frame of the plane leaves room for the points that
// close the contours. So the table of points never has to grow.
constexpr int MAX_POINTS = 2 * PLANE_SIDE * PLANE_SIDE;

constexpr std::uint8_t START_ABOVE = 1, START_BELOW = 5;
constexpr std::int32_t NEIGHBOURS[8] = {-PLANE_SIDE - 1, -PLANE_SIDE, -PLANE_SIDE + 1, 1,
                                        PLANE_SIDE + 1,  PLANE_SIDE,  PLANE_SIDE - 1,  -1};

// 1 for ink with paper above or below that no contour has passed so far.
VECTOR_FORMS void MarkStarts(const std::uint8_t *pRow, const std::uint8_t *pVisited, std::uint8_t *pStarts)
{
#pragma omp simd
    for (int x = 0; x < PLANE_SIDE; ++x)
        pStarts[x] = (pRow[x] != 0) & (pVisited[x] == 0) & ((pRow[x - PLANE_SIDE] == 0) | (pRow[x + PLANE_SIDE] == 0));
}

OrientationArea InPlane(const OrientationArea &area, const AOPBlock &block, int nScale)
{
    return {(area.nLeft - block.nLeft) / nScale, (area.nTop - block.nTop) / nScale,
            (area.nRight - block.nLeft) / nScale, (area.nBottom - block.nTop) / nScale};
}

bool Admits(const AOPSearchArea &area, const OrientationArea &box)
{
    const OrientationArea &in = area.within, &out = area.excluded;
    return box.nLeft >= in.nLeft && box.nRight <= in.nRight && box.nTop >= in.nTop && box.nBottom <= in.nBottom &&
           (box.nLeft > out.nRight || box.nRight < out.nLeft || box.nTop > out.nBottom || box.nBottom < out.nTop);
}

// False for an outline that touches the frame of the block. A block on a seam keeps only outlines that cross the seam:
// the blocks of the plain grid have seen the others whole.
bool BelongsToBlock(const SCContourRecord &outline, const AOPBlock &block)
{
    constexpr int FIRST = 1, LAST = PLANE_SIDE - 2, SEAM = PLANE_SIDE / 2;
    if (outline.minX == FIRST || outline.maxX == LAST || outline.minY == FIRST || outline.maxY == LAST)
        return false;
    const int nReach = block.bOnVerticalSeam && block.bOnHorizontalSeam ? 0 : 2;
    const auto crosses = [=](int nFrom, int nTo) { return nFrom <= SEAM + nReach && nTo >= SEAM - nReach; };
    return (!block.bOnVerticalSeam || crosses(outline.minX, outline.maxX)) &&
           (!block.bOnHorizontalSeam || crosses(outline.minY, outline.maxY));
}

int CountHoles(const SCContourRecord &outline, const SCContourList &holes)
{
    // They are listed by the row of their first points.
    const std::span all(holes.records.get(), std::size_t(holes.count));
    const auto firstRow = [](const SCContourRecord &hole) { return hole.points[0].y; };
    int nHoles = 0;
    for (auto hole = std::ranges::lower_bound(all, outline.minY, {}, firstRow);
         hole != all.end() && firstRow(*hole) <= outline.maxY; ++hole)
        nHoles += hole->minX >= outline.minX && hole->maxX <= outline.maxX && hole->minY >= outline.minY &&
                  hole->maxY <= outline.maxY;
    return nHoles;
}
} // namespace

bool BlockReader::Prepare()
{
    m_plane = MakePage(PLANE_SIDE, PLANE_SIDE);
    m_visited = MakePage(PLANE_SIDE, PLANE_SIDE);
    m_characters = MakeBuffer<AOCharacter>(MAX_CONTOURS);
    m_candidates = MakeBuffer<AOCharacter>(MAX_CONTOURS);
    return m_plane && m_visited && m_characters && m_candidates && SCContourInit(&m_contours, MAX_POINTS) == 0 &&
           std::min(m_contours.outer.capacity, m_contours.inner.capacity) >= MAX_CONTOURS;
}

void BlockReader::Trace(int x, int y, bool bFromAbove, const AOPSearchArea &area)
{
    const int nPoints = 1 + SCTraceContour(x, y, m_plane.pPixels, PLANE_SIDE, m_visited.pPixels, NEIGHBOURS,
                                           bFromAbove ? START_ABOVE : START_BELOW, &m_contours);
    if (nPoints < MIN_CONTOUR_POINTS || nPoints > MAX_CONTOUR_POINTS)
        return;
    SCPoint *pPoints = m_contours.points.get() + m_contours.used;
    OrientationArea box;
    SCContourBoundingBox(pPoints, nPoints, &box.nLeft, &box.nRight, &box.nTop, &box.nBottom);
    const bool bOuter = bFromAbove && y == box.nTop;
    if (Admits(area, box) && (bOuter ? m_contours.outer : m_contours.inner).count < MAX_CONTOURS)
        SCAddContourRecord(pPoints, nPoints, box.nLeft, box.nRight, box.nTop, box.nBottom,
                           bOuter ? CONTOUR_OUTER : CONTOUR_INNER, &m_contours);
}

void BlockReader::AOPTraceContours(const AOPSearchArea &area)
{
    m_contours.used = m_contours.outer.count = m_contours.inner.count = 0;
    std::fill_n(m_visited.pPixels, m_visited.Extent(), 0);
    std::uint8_t abyStarts[PLANE_SIDE];
    for (int y = 1; y < PLANE_SIDE - 1; ++y) {
        if (std::min(m_contours.outer.count, m_contours.inner.count) == MAX_CONTOURS)
            return;
        const std::uint8_t *pAbove = m_plane.Row(y - 1), *pVisited = m_visited.Row(y);
        MarkStarts(m_plane.Row(y), pVisited, abyStarts);
        for (int x = 0; const void *pStart = std::memchr(abyStarts + x, 1, PLANE_SIDE - x); ++x) {
            x = int(static_cast<const std::uint8_t *>(pStart) - abyStarts);
            if (!pVisited[x] && (pAbove[x] == 0 || m_contours.inner.count < MAX_CONTOURS))
                Trace(x, y, pAbove[x] == 0, area);
        }
    }
}

void BlockReader::ChooseCharacters(const AOPBlock &block, int nDpi)
{
    // The limits are in pixels of the page, but the outlines are measured in those of the reduced plane. From 600 dpi
    // on, print must therefore be larger to be a candidate.
    const int nSmallest = int(nDpi * INCHES_PER_MM), nLargest = int(nDpi * MAX_CANDIDATE_MM * INCHES_PER_MM);
    m_nCharacters = m_nCandidates = 0;
    for (const SCContourRecord &outline : std::span(m_contours.outer.records.get(), m_contours.outer.count)) {
        if (!BelongsToBlock(outline, block))
            continue;
        const AOCharacter character{&outline, CountHoles(outline, m_contours.inner)};
        if (character.nHoles > MAX_HOLES)
            continue;
        m_characters[m_nCharacters++] = character;
        if (std::min(outline.boxWidth, outline.boxHeight) >= nSmallest &&
            std::max(outline.boxWidth, outline.boxHeight) <= nLargest)
            m_candidates[m_nCandidates++] = character;
    }
}

bool BlockReader::Read(const PageToRead &source, const AOPBlock &block, const InkBand &band)
{
    const int nScale = ScaleOfResolution(source.nDpi);
    if (!AOPBinarize(source.page, nScale, block, band, m_plane.pPixels))
        return false;
    AOPTraceContours({InPlane(source.area.within, block, nScale), InPlane(source.area.excluded, block, nScale)});
    ChooseCharacters(block, source.nDpi);
    m_nDirection = AOPTextDirection(Candidates());
    return true;
}
} // namespace orientation
