// Blocks on a weak edge, which look for a threshold of their own. They are single pixels of the thumbnail.
#pragma once

#include <cstdint>

namespace bilevel
{
class EdgePixels
{
  public:
    // Thumbnail and edge map have nThumbWidth columns; pImage is the gray plane of nStride columns, in blocks of k by
    // k.
    EdgePixels(const std::uint8_t *pThumbnail, const std::uint8_t *pEdgeMap, const std::uint8_t *pImage,
               int nThumbWidth, int nStride, int k, int nEdgeParam);

    // Whether the threshold of a weak edge is for the three by three blocks round it, not only for the cross.
    bool IsForSquare() const { return m_family == Family::LOW; }

    // One above the threshold of the block, which lies on a weak edge; 0 when the edge is but noise.
    int FindLimit(int y, int x) const;

  private:
    enum class Family { LOW, MID, HIGH }; // by the edge parameter
    enum Side { LEFT, INNER, RIGHT, SIDES };

    // A mask of the 7 x 7 neighbours that are looked at. Each row is the low seven bytes of a word.
    struct Window {
        std::uint64_t aullRows[7];
    };
    static Window MakeWindow(Family family, Side side);
    bool IsBackedUp(const std::uint8_t *pEdge, const Window &window) const;

    const std::uint8_t *const m_pThumbnail, *const m_pEdgeMap, *const m_pImage;
    const int m_nThumbWidth, m_nStride, m_k;
    const Family m_family;
    const Window m_aWindows[SIDES];
};
} // namespace bilevel
