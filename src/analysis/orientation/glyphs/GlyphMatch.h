// Recognises Latin letters and digits by their outlines, and lets them vote.
#pragma once

#include "analysis/orientation/AngleVotes.h"
#include "analysis/orientation/Character.h"

namespace orientation
{
// The two angles by which print whose lines run in this direction may be turned.
std::array<int, 2> AnglesAlong(int nDirection);

// Votes for these two until one is above the limit. Tells whether anything was recognised.
bool AOMatchGlyphContours(std::span<const AOCharacter> candidates, int nDirection, int nVoteLimit, AOAngleVotes &votes);
} // namespace orientation
