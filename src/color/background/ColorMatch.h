// To which colour of the background a pixel belongs.
#pragma once

#include "color/background/TargetColors.h"

namespace bgp
{
class ColorMatcher
{
  public:
    explicit ColorMatcher(const TargetColors &targets);

    // The pixel is a gray level or R, G, B; byMark is what the map holds at its place. Null where it belongs to none.
    const BGPColorInfo *MatchGray(int nLevel, std::uint8_t byMark, bool bNearEdge) const;
    const BGPColorInfo *MatchColor(const std::uint8_t *pRGB, std::uint8_t byMark, bool bNearEdge) const;

  private:
    const BGPColors &m_colors;
    int m_nHueTolerance; // in lC1C2Ratio
    std::array<const BGPColorInfo *, 256> m_ofMark = {};
};
} // namespace bgp
