// Fed sheets and flatbeds as offices scan them, in groups by backing.
#pragma once

#include "support/Beds.h"

#include <span>

struct Range {
    double dLeast, dMost;
};

struct BedGroup {
    const char *szName;
    bool bFlatbed;
    Range backing, paper; // levels; those of white paper on a white backing are counted from that
};

inline constexpr BedGroup GROUPS[] = {
    {"fed, black backing", false, {8, 55}, {130, 245}},
    {"fed, gray backing", false, {85, 150}, {190, 245}},
    {"fed, light gray backing", false, {155, 195}, {220, 250}},
    {"fed, white backing, darker paper", false, {235, 250}, {-45, -15}},
    {"fed, white backing, paper alike", false, {230, 245}, {-6, 6}},
    {"flatbed, black backing", true, {8, 50}, {190, 245}},
    {"flatbed, gray backing", true, {85, 130}, {190, 245}},
};

// The papers that they show, in their own size.
extern const std::span<const PaperOnBed> SHEETS;

// The same seed gives the same bed.
Bed RandomBed(const BedGroup &group, unsigned unSeed);
