// Reads every position of a zone in the alphabet that its field allows.
#pragma once

#include "mrz/fields/MRDWorkRecord.h"
#include "mrz/network/MRDClassifier.h"

namespace mrz
{
// Where both letters and digits may stand, "0" and "O" are always candidates together.
MRDCharCandidates CandidatesOf(const Ballot &ballot, Group group);

void MRDReadData(const ConstPage &gray, const ZoneLayout &layout, const Classifier &classifier, MRDWorkRecord &work);
} // namespace mrz
