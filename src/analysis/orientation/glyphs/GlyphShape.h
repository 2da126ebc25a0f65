// The outline of a character, set upright and stretched to fill a square, and how deep its four sides are.
#pragma once

#include "analysis/orientation/Character.h"

#include <array>
#include <cstdint>

namespace orientation
{
constexpr int GLYPH_BOX = 99; // coordinates run from 0 to this

// A closed chain without gaps.
struct GlyphChain {
    static constexpr int CAPACITY = 2 * GLYPH_BOX * GLYPH_BOX;

    int nPoints = 0;
    std::array<std::uint8_t, CAPACITY> x, y;

    // Adds the points from one corner up to the next, without that. False when there is no room for them.
    bool AddLine(SCPoint from, SCPoint to);
};

// How far the outline is from a side of the box, at eleven places from left to right or from top to bottom.
struct GlyphSide : std::array<int, 11> {
    bool IsNotch() const { return m_code == Code::NOTCH; }
    bool IsBump() const { return m_code == Code::BUMP; }
    bool IsFlat() const { return m_code == Code::FLAT; }
    bool IsStraight() const { return m_code == Code::FLAT || m_code == Code::NEARLY_FLAT; }

    int Least(int nFrom, int nTo) const; // both included
    int Most(int nFrom, int nTo) const;
    void Classify(); // once the depths are there

  private:
    enum class Code { NONE, NOTCH, BUMP, FLAT, NEARLY_FLAT } m_code = Code::NONE;
};

struct GlyphShape {
    GlyphChain chain;
    GlyphSide top, bottom, left, right;
    bool bHalfTurned = false;
};

// False for what is more than three times as long as wide, or too winding for a chain.
bool MeasureGlyph(std::span<const SCPoint> outline, const LineTurn &turn, GlyphShape &shape);

// The same character as it reads upside down.
void HalfTurnGlyph(const GlyphShape &shape, GlyphShape &turned);

// An S fits the templates of the 5. This tells them apart: the upper end of an S hooks back, and its spine slants.
bool CurlsLikeAnS(const GlyphShape &shape);
} // namespace orientation
