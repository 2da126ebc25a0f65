// A zone as the classifier might have left it.
#pragma once

#include "mrz/fields/MRDChecks.h"
#include "mrz/fields/MRDResult.h"
#include "support/Zones.h"

// A position with several candidates has them in brackets, the best first: "P<G[BD]R".
inline std::vector<mrz::MRDCharCandidates> CandidatesIn(std::string_view text)
{
    std::vector<mrz::MRDCharCandidates> positions;
    while (!text.empty()) {
        const bool bSeveral = text[0] == '[';
        const std::string_view chars = bSeveral ? text.substr(1, text.find(']') - 1) : text.substr(0, 1);
        positions.push_back({chars[0], !bSeveral && chars != "?", int(chars.size())});
        std::ranges::copy(chars, positions.back().achCandidates);
        text.remove_prefix(bSeveral ? chars.size() + 2 : 1);
    }
    return positions;
}

inline mrz::MRDWorkRecord WorkRecordOf(const std::vector<std::string> &lines)
{
    mrz::MRDWorkRecord work{*mrz::FormOf(lines[0][0], int(lines.size()), int(CandidatesIn(lines[1]).size()))};
    for (std::size_t i = 0; i < lines.size(); ++i) {
        std::ranges::fill(work.positions[i], CandidatesIn("<")[0]);
        std::ranges::copy(CandidatesIn(lines[i]), work.positions[i]);
    }
    return work;
}

// The result of the checks and the transform.
struct CheckedZone : ZoneResult {
    int nSearched, nTransformed;

    explicit CheckedZone(const std::vector<std::string> &lines)
    {
        mrz::MRDWorkRecord work = WorkRecordOf(lines);
        nSearched = mrz::MRDCheckFields(work) ? mrz::MRDSearchFields(work) : ERR_FAILURE;
        nTransformed = mrz::MRDInfoTransform(work, *this);
    }
};
