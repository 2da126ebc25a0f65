// Fed sheets and flatbeds as offices scan them, in groups by what is hard about them.
#pragma once

#include "support/Beds.h"

#include <span>

struct Range {
    double dLeast, dMost;
};

enum class Scene {
    FED,
    REAR,  // of a fed sheet, after its front
    LATER, // the second of a run, whose scan ends with the sheet, as it may with a fixed page length
    CARRIER_SHEET,
    FOLDED, // a page in a carrier sheet, one half on each side
    PAPERS, // from here on on a flatbed
    LID_SHADOW,
    BOOK, // with its binding at the border
};

struct BedGroup {
    const char *szName;
    Scene scene;
    Range backing, paper; // levels; those of white paper on a white backing are counted from that
    bool bDirty = false;  // one to three specks on the glass

    bool IsFlatbed() const { return scene >= Scene::PAPERS; }
};

inline constexpr BedGroup GROUPS[] = {
    {"fed, black backing", Scene::FED, {8, 55}, {130, 245}},
    {"fed, gray backing", Scene::FED, {85, 150}, {190, 245}},
    {"fed, light gray backing", Scene::FED, {155, 195}, {220, 250}},
    {"fed, white backing, darker paper", Scene::FED, {235, 250}, {-45, -15}},
    {"fed, white backing, paper alike", Scene::FED, {230, 245}, {-6, 6}},
    {"flatbed, black backing", Scene::PAPERS, {8, 50}, {190, 245}},
    {"flatbed, gray backing", Scene::PAPERS, {85, 130}, {190, 245}},
    {"dirty glass, black backing", Scene::FED, {8, 55}, {130, 245}, true},
    {"dirty glass, gray backing", Scene::FED, {85, 150}, {190, 245}, true},
    {"dirty glass, white backing", Scene::FED, {235, 250}, {-45, -15}, true},
    {"dirty glass, rear, black backing", Scene::REAR, {8, 55}, {130, 245}, true},
    {"dirty glass, rear, gray backing", Scene::REAR, {85, 150}, {190, 245}, true},
    {"carrier sheet, black backing", Scene::CARRIER_SHEET, {8, 55}, {190, 245}},
    {"carrier sheet, gray backing", Scene::CARRIER_SHEET, {85, 150}, {190, 245}},
    {"carrier sheet, light gray backing", Scene::CARRIER_SHEET, {155, 205}, {225, 250}},
    {"carrier sheet, dirty glass", Scene::CARRIER_SHEET, {8, 150}, {190, 245}, true},
    {"folded page in a carrier sheet", Scene::FOLDED, {8, 150}, {190, 245}},
    {"flatbed, shadow of the lid", Scene::LID_SHADOW, {85, 130}, {190, 245}},
    {"flatbed, book against the border", Scene::BOOK, {85, 130}, {190, 245}},
    {"scan ends with later sheet, black", Scene::LATER, {8, 55}, {130, 245}},
    {"scan ends with later sheet, gray", Scene::LATER, {85, 150}, {190, 245}},
    {"scan ends with later sheet, white", Scene::LATER, {235, 250}, {-45, -15}},
};

// The papers that they show, in their own size.
extern const std::span<const PaperOnBed> SHEETS;

// The paper alone, straight and without noise.
DrawnPage Flat(PaperOnBed paper, int nDpi, Format format = Format::GRAY);

struct RandomScan {
    Bed bed; // the truth
    DrawnPage scan;
};

// The same seed gives the same scans. Where a group has rears or later sheets, there are two in colour, with a magenta
// mark in each corner of the paper. Lengths are millimetres, from the paper's edges to the middle of the marks.
constexpr double MARK_INSET = 9, MARK_SIZE = 2;
std::vector<RandomScan> RandomScans(const BedGroup &group, unsigned unSeed);
