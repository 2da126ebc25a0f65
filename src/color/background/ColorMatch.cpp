// The colour that the map shows at the pixel's place is the first candidate, and others must be clearly nearer to take
// its place. The pixel belongs to the last candidate if it lies in that colour's box, widened by a tolerance.
#include "color/background/ColorMatch.h"

#include "color/detection/ColorDetect.h"

#include <algorithm>
#include <cstdlib>

namespace bgp
{
namespace
{
// In LCC. Paper is darker and less even near its edges.
constexpr Triple NO_TOLERANCE = {0, 0, 0}, INNER_TOLERANCE = {16, 4, 4}, EDGE_TOLERANCE = {24, 4, 4};
// Without a mark, a gray level must be less than 64 away from a colour to get it as a candidate.
// For colour pixels the limit starts at 64 + 4 + 4 = 72, since their distance also sums both
// chroma channels.
constexpr int GRAY_REACH = 64;
constexpr int COLOR_REACH = GRAY_REACH + EDGE_TOLERANCE[LCC_C1] + EDGE_TOLERANCE[LCC_C2];

// Multiplies by 52429 / 65536, just over 0.8, and rounds down: 64 gives 51, 72 gives 57, and 5
// gives exactly 4. The product fits an int up to n = 40959.
constexpr int FourFifths(int n)
{
    return n * 52429 >> 16;
}

// Both ends count as inside: a range from 100 to 120 with a tolerance of 4 takes the levels 96 to
// 124.
bool InBox(const BGPColorInfo &color, int k, int nLevel, int nTolerance)
{
    return nLevel >= color.lLCCRangeL[k] - nTolerance && nLevel <= color.lLCCRangeH[k] + nTolerance;
}

// The ratio alone cannot tell gray from colour: C1 and C2 of 148 each give 100, just as 128 each
// do. That is why the smaller chroma is tested as well.
int FeatureTypeOfPixel(const Triple &lcc, int nRatio)
{
    const int nC1Percent = ChromaPercent(lcc[LCC_C1]), nC2Percent = ChromaPercent(lcc[LCC_C2]);
    const int nMore = std::max(nC1Percent, nC2Percent), nRatioPercent = std::abs(100 - nRatio);
    if ((nMore >= 4 && nRatioPercent >= 4) || std::min(nC1Percent, nC2Percent) >= 6)
        return BGP_CHROMATIC;
    return nMore <= 2 && nRatioPercent <= 2 ? BGP_NEUTRAL : BGP_INBETWEEN;
}

// The search for one colour pixel.
class Candidate
{
  public:
    // The colour of the mark starts as the candidate, with its limits cut to four fifths, so
    // others have less room to replace it: 57 instead of 72 in distance. The tolerance is kept by
    // reference and must outlive the object.
    Candidate(const Triple &lcc, const BGPColorInfo *pOfMark, const Triple &tolerance, int nHueTolerance)
        : m_lcc(lcc), m_nRatio(C1C2RatioOf(lcc)), m_nType(FeatureTypeOfPixel(lcc, m_nRatio)), m_bMarked(pOfMark),
          m_placeTolerance(tolerance), m_nHueTolerance(nHueTolerance), m_pColor(pOfMark), m_pTolerance(&tolerance),
          m_nDistance(pOfMark ? FourFifths(COLOR_REACH) : COLOR_REACH),
          m_nHueDistance(pOfMark ? FourFifths(nHueTolerance + 4) : nHueTolerance + 4)
    {
    }

    void Consider(const BGPColorInfo &color)
    {
        const int nDistance = std::abs(m_lcc[LCC_L] - color.LCC[LCC_L]) + std::abs(m_lcc[LCC_C1] - color.LCC[LCC_C1]) +
                              std::abs(m_lcc[LCC_C2] - color.LCC[LCC_C2]);
        const int nHueDistance = std::abs(m_nRatio - color.lC1C2Ratio);
        const bool bOfOneKind = color.lFeatureType == m_nType && m_nType != BGP_INBETWEEN;
        // Once a colour of the pixel's own kind has matched, makeshift ones are no longer tried,
        // however near they are.
        const Triple *pTolerance = bOfOneKind   ? AsOfOneKind(color, nDistance, nHueDistance)
                                   : m_bMatched ? nullptr
                                                : AsMakeshift(color, nDistance, nHueDistance);
        if (!pTolerance)
            return;
        m_pColor = &color;
        m_pTolerance = pTolerance;
        m_bMatched |= bOfOneKind;
        // A colour may win by its slack although it is farther away, so the minimum is kept, not
        // its own distance. With 10 on record and a slack of 16, a colour at 20 is taken, yet the
        // next must still be below 26, not 36.
        m_nDistance = std::min(m_nDistance, nDistance);
        m_nHueDistance = std::min(m_nHueDistance, nHueDistance);
    }

    // Only the last candidate is tested. If it fails in hue or in one channel, the pixel belongs
    // to no colour, and earlier candidates are not tried again.
    const BGPColorInfo *IfItHoldsThePixel() const
    {
        if (!m_pColor || std::abs(m_nRatio - m_pColor->lC1C2Ratio) > m_nHueTolerance)
            return nullptr;
        for (int k = 0; k < 3; ++k)
            if (!InBox(*m_pColor, k, m_lcc[k], (*m_pTolerance)[k]))
                return nullptr;
        return m_pColor;
    }

  private:
    // These two return the tolerance with which the colour becomes the candidate, or null if it does not. The first is
    // for a colour of the pixel's own kind, neutral or chromatic. The second is the fallback until such a colour has
    // matched.
    const Triple *AsOfOneKind(const BGPColorInfo &color, int nDistance, int nHueDistance) const
    {
        // For neutral pixels the lightness decides, and hue is left to the final test. The slack
        // is 16, or 24 near an edge, but the tolerance returned is the wide one in both places.
        if (m_nType == BGP_NEUTRAL) {
            const int nSlack = m_placeTolerance[LCC_L];
            return nDistance < m_nDistance + nSlack && InBox(color, LCC_L, m_lcc[LCC_L], nSlack) ? &EDGE_TOLERANCE
                                                                                                 : nullptr;
        }
        // Chroma must lie in the box without widening. Lightness is not looked at until the final
        // test.
        const bool bSameHue = nHueDistance <= m_nHueTolerance && InBox(color, LCC_C1, m_lcc[LCC_C1], 0) &&
                              InBox(color, LCC_C2, m_lcc[LCC_C2], 0);
        return bSameHue && nDistance < m_nDistance + INNER_TOLERANCE[LCC_C1] ? &m_placeTolerance : nullptr;
    }

    const Triple *AsMakeshift(const BGPColorInfo &color, int nDistance, int nHueDistance) const
    {
        // Equal types can only mean in between here, as Consider sends two neutral or two
        // chromatic ones to AsOfOneKind.
        const bool bBothInBetween = color.lFeatureType == m_nType;
        const bool bOpposite = color.lFeatureType != BGP_INBETWEEN && m_nType != BGP_INBETWEEN;
        if (bBothInBetween && nDistance < m_nDistance && nHueDistance <= m_nHueTolerance)
            return &m_placeTolerance;
        // A pixel with a mark does not go from neutral to chromatic or back; one without a mark
        // may still do so if it is chromatic.
        if (nDistance >= m_nDistance + INNER_TOLERANCE[LCC_L] || (m_bMarked && bOpposite))
            return nullptr;
        const bool bOneNeutral = !bOpposite && (color.lFeatureType == BGP_NEUTRAL || m_nType == BGP_NEUTRAL);
        if (bOneNeutral && nHueDistance <= 2)
            return &NO_TOLERANCE;
        if ((m_nType == BGP_CHROMATIC || bBothInBetween) && nHueDistance <= m_nHueDistance)
            return bBothInBetween ? &m_placeTolerance : &NO_TOLERANCE;
        return nullptr;
    }

    const Triple m_lcc;
    // The ratio must be declared before the type, which is computed from it during construction.
    const int m_nRatio, m_nType;
    const bool m_bMarked;
    const Triple &m_placeTolerance;
    const int m_nHueTolerance;

    const BGPColorInfo *m_pColor;
    const Triple *m_pTolerance;
    int m_nDistance, m_nHueDistance; // the smallest so far
    bool m_bMatched = false;         // by a colour of the pixel's own kind
};
} // namespace

// A higher sensitivity narrows the hue tolerance: 0 gives 6 + 17 / 3 = 11, 17 gives 6, and 20
// gives 5.
ColorMatcher::ColorMatcher(const TargetColors &targets)
    : m_colors(targets.colors), m_nHueTolerance(6 + (17 - targets.nSnapSensitivity) / 3)
{
    // Marks are lIndex values, not positions in the list, hence a table of their own.
    for (const BGPColorInfo &color : m_colors)
        m_ofMark[color.lIndex] = &color;
}

// The nearest colour wins if it is less than 51 levels away; the mark decides only when none is.
// Of two equally near, the earlier in the list stays.
const BGPColorInfo *ColorMatcher::MatchGray(int nLevel, std::uint8_t byMark, bool bNearEdge) const
{
    const BGPColorInfo *pNearest = m_ofMark[byMark];
    int nDistance = pNearest ? FourFifths(GRAY_REACH) : GRAY_REACH;
    for (const BGPColorInfo &color : m_colors)
        if (std::abs(nLevel - color.LCC[LCC_L]) < nDistance) {
            pNearest = &color;
            nDistance = std::abs(nLevel - color.LCC[LCC_L]);
        }
    const Triple &tolerance = bNearEdge ? EDGE_TOLERANCE : INNER_TOLERANCE;
    return pNearest && InBox(*pNearest, LCC_L, nLevel, tolerance[LCC_L]) ? pNearest : nullptr;
}

// The order of the list matters, because a later colour can replace an earlier one within the
// slack.
const BGPColorInfo *ColorMatcher::MatchColor(const std::uint8_t *pRGB, std::uint8_t byMark, bool bNearEdge) const
{
    Candidate candidate(RGBToLCC(pRGB[0], pRGB[1], pRGB[2]), m_ofMark[byMark],
                        bNearEdge ? EDGE_TOLERANCE : INNER_TOLERANCE, m_nHueTolerance);
    for (const BGPColorInfo &color : m_colors)
        candidate.Consider(color);
    return candidate.IfItHoldsThePixel();
}
} // namespace bgp
