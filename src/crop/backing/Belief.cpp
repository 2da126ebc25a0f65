// A run's first page usually shows a band of backing above, below or beside the sheet, whose level is then measured. A
// sheet that fills its scan shows none, and the white margin of its paper passes for one. Only the caller knows better,
// so the BACKING_ bits that he sets with the level decide whom the engine believes:
//
//   named by the caller                        on the scan                 believed
//   -----------------------------------------  --------------------------  -------------------------------------
//   nothing, or a level alone                  a band                      the level of the band
//   a level, USERDEFINED                       a band of about that level  the level of the band
//   a level, USERDEFINED                       a band of another level     that it is paper: as if there were none
//   below 24                                   no band, but dark rows      the named level
//   below 24, USERDEFINED or NONUNIFORMBLACK   no band                     the named level
//   from 240, USERDEFINED, no NONUNIFORMBLACK  no band                     the named level
//   anything else                              no band                     nothing: edges alone show the document
//
// So a sheet that fills its scan stays whole only for callers who name a level below 24 with USERDEFINED: whatever is
// brighter is then document. Levels from 64 to 239 count as not named, and so do the bits beside them. With NONUNIFORM
// the backing is measured as usual, but the search goes by edges alone (CDCTuning::nDisableUseBackground).
#include "crop/backing/Belief.h"

#include <cstdlib>

namespace crop
{
namespace
{
constexpr int BLACK_BELOW = 24, DARK_BELOW = 64, WHITE_FROM = 240; // named levels
constexpr int ANOTHER_LEVEL = 32;                                  // so far from the named one

// By how much the end that differs more differs from the middle.
int LargerEndDifference(const CDCBacking &backing)
{
    return std::max(std::abs(backing.backgroundValL - backing.backgroundVal),
                    std::abs(backing.backgroundValR - backing.backgroundVal));
}
} // namespace

CDCNamedBacking NamedBackingOf(int nLevel, unsigned unBackingType)
{
    const bool bCounts = nLevel < DARK_BELOW || nLevel >= WHITE_FROM;
    return {bCounts, bCounts ? nLevel : 0, (unBackingType & BACKING_USERDEFINED) != 0,
            (unBackingType & BACKING_NONUNIFORMBLACK) != 0};
}

bool ContradictsCaller(int nLevel, const CDCDefaultBacking &named)
{
    return named.nDefaultSetUserDefinedBGColor && std::abs(nLevel - named.DefaultBackgroundColor) >= ANOTHER_LEVEL;
}

void BelieveCaller(const CDCDefaultBacking &named, bool bDarkRows, CDCBacking &backing)
{
    const int nLevel = named.DefaultBackgroundColor;
    const bool bUserDefined = named.nDefaultSetUserDefinedBGColor, bNonuniformBlack = named.nDefaultIsNonuniformBlackBG;
    const bool bBlack = nLevel < BLACK_BELOW && (bDarkRows || bUserDefined || bNonuniformBlack);
    const bool bWhite = nLevel >= WHITE_FROM && bUserDefined && !bNonuniformBlack;
    if (backing.nDoGetBackground || !named.nDefaultDoEnableBGColor || !(bBlack || bWhite))
        return;
    backing.nDoGetBackground = true;
    backing.backgroundVal = backing.backgroundValL = backing.backgroundValR = nLevel;
}

bool HasEvenEnds(const CDCBacking &backing)
{
    return backing.nDoDetectSide && LargerEndDifference(backing) <= std::max(rd(0.6 * backing.BackgroundLumDiff), 28);
}

bool HasOddEnd(const CDCBacking &backing)
{
    return backing.nDoGetBackground && !backing.IsLinePair &&
           LargerEndDifference(backing) >= backing.BackgroundLumDiff + 12;
}

// The level of a backing tells the document where it is far from that of paper: always with a black one, and up to a
// dim one if it is even. Its colour does where it was measured and is quiet.
void ApplyBackingRules(const CDCBacking &backing, CDCTunedOptions &options)
{
    const bool bEvenEnds = backing.nDoDetectSide && backing.nDoDetectSideDiff;
    if (backing.nDoDetectHorizontal && (bEvenEnds ? backing.IsDim() : backing.IsBlack()))
        options.DoUseBackgroundLum = true;
    if (!backing.nDoDetectHorizontal || !backing.nDoGetBackground || backing.BackgroundChrDiff > 48 ||
        backing.IsLinePair)
        options.DoUseBackgroundChr = false;
    if (backing.IsLinePair) {
        options.DisableDetectBadPixels = true;
        options.DoFillBadPixels = false;
        options.DoUseBackgroundLum |= backing.IsDark();
    }
    if (backing.IsLight() && !bEvenEnds)
        options.DoDetectCornerBottom |= !backing.nDoDetectHorizontal;
}
} // namespace crop
