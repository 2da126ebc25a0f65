// What the engine believes of the scanner's backing, from what the caller names and what the scan shows, and what
// follows for the search for the document. Which levels count as black, dark or light stands in CDCBacking.
#pragma once

#include "crop/engine/Models.h"
#include "crop/engine/State.h"

namespace crop
{
// ---- What the caller names

struct CDCNamedBacking {
    bool nEnableBGColor = false; // without it the rest does not count
    int nBGColor = 0;
    bool nUserDefinedBGColor = false; // it is trusted more than a measurement far from it
    bool nNonuniformBlackBG = false;
};

// The type has BACKING_ bits.
CDCNamedBacking NamedBackingOf(int nLevel, unsigned unBackingType);

// ---- What is believed, on the first page of a run

// Whether a band of this level cannot be the backing that the caller has named, so that it must be paper.
bool ContradictsCaller(int nLevel, const CDCDefaultBacking &named);

// Where no backing was measured: takes the named level if that is to be believed. bDarkRows: the first rows are dark.
void BelieveCaller(const CDCDefaultBacking &named, bool bDarkRows, CDCBacking &backing);

// ---- What follows, on every page

// Whether both ends of the backing are close enough to its middle to go by its level up to the rim of the scan.
bool HasEvenEnds(const CDCBacking &backing);
// Whether an end is so far from the middle that its level cannot be used at all.
bool HasOddEnd(const CDCBacking &backing);

// Chooses whether the search goes by the backing's level and colour, beside edges, and what else the backing forbids.
void ApplyBackingRules(const CDCBacking &backing, CDCTunedOptions &options);
} // namespace crop
