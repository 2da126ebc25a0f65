// A template is a course that the outline of a character has to run: through a gate at each of twenty points, in their
// order, and never far from the way between two of them.
#pragma once

#include "analysis/orientation/glyphs/GlyphOutlines.h"
#include "analysis/orientation/glyphs/GlyphShape.h"

#include <algorithm>

namespace orientation
{
// All four sides belong to it.
struct GlyphZone {
    int nLeft, nRight, nTop, nBottom;

    constexpr bool Holds(int x, int y) const { return x >= nLeft && x <= nRight && y >= nTop && y <= nBottom; }
    bool operator==(const GlyphZone &) const = default;
};

struct AOGlyphTemplate {
    static constexpr int GATE_REACH = 9, CORRIDOR_REACH = 20;

    struct Leg {
        GlyphZone gate;
        GlyphZone corridor; // that leads to it
    };

    int nWeight = 0;
    SCPoint start = {};
    std::array<Leg, OUTLINE_POINTS + 1> legs = {}; // the last one closes the course

    constexpr explicit AOGlyphTemplate(const GlyphOutline &outline)
        : nWeight(outline.nWeight), start{outline.x[0], outline.y[0]}
    {
        SCPoint from = start;
        for (int i = 0; i <= OUTLINE_POINTS; ++i) {
            const SCPoint to{outline.x[i % OUTLINE_POINTS], outline.y[i % OUTLINE_POINTS]};
            legs[i] = {Around(to, to, GATE_REACH), Around(from, to, i == 0 ? GLYPH_BOX : CORRIDOR_REACH)};
            from = to;
        }
    }

  private:
    static constexpr GlyphZone Around(SCPoint from, SCPoint to, int nReach)
    {
        return {std::min(from.x, to.x) - nReach, std::max(from.x, to.x) + nReach, std::min(from.y, to.y) - nReach,
                std::max(from.y, to.y) + nReach};
    }
};

// A name that is not in the table does not compile.
consteval AOGlyphTemplate GlyphTemplate(std::string_view name)
{
    return AOGlyphTemplate(*std::ranges::find(GLYPH_OUTLINES, name, &GlyphOutline::name));
}

bool AOContourInTemplateBand(const GlyphChain &chain, const AOGlyphTemplate &course);
} // namespace orientation
