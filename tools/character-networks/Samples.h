// What the networks learn from: characters as the reader gets to see them.
#pragma once

#include "mrz/network/MRDClassifier.h"
#include "Typeface.h"

// By character; mrz::UNREAD has the boxes that hold none.
using Samples = std::map<char, std::vector<mrz::Grid>>;

// The same seeds, from unFirstSeed on, give the same samples on any number of threads.
Samples DrawSamples(const std::vector<Typeface> &typefaces, std::uint32_t unFirstSeed, int nZones);
