// Stretches of columns of a line, and which of them stand over one another in two lines.
#pragma once

#include "base/List.h"
#include "mrz/MRDRecords.h"

namespace mrz
{
struct Run : MRDCharBox {
    int nPartnerFirst = -1, nPartnerLast = -1; // among the runs of the other line

    bool HasOnlyPartner(int nPartner) const { return nPartnerFirst == nPartner && nPartnerLast == nPartner; }
};

// Both lines are in order from left to right. Only runs that share a column are asked about.
template <class AnyRun, class IsPartner> void FindPartners(List<AnyRun> (&lines)[2], IsPartner isPartner)
{
    for (int nLine = 0; nLine < 2; ++nLine) {
        const List<AnyRun> &others = lines[1 - nLine];
        int nFirst = 0;
        for (AnyRun &run : lines[nLine]) {
            while (nFirst < others.Count() && others[nFirst].nRight < run.nLeft)
                ++nFirst;
            for (int i = nFirst; i < others.Count() && others[i].nLeft <= run.nRight; ++i) {
                if (!isPartner(run, others[i]))
                    continue;
                if (run.nPartnerFirst < 0)
                    run.nPartnerFirst = i;
                run.nPartnerLast = i;
            }
        }
    }
}

// The run of the lower line that has run i of the upper for its only partner and is its only one; else null.
template <class AnyRun> AnyRun *MutualPartner(List<AnyRun> (&lines)[2], int i)
{
    const int k = lines[0][i].nPartnerFirst;
    return k >= 0 && lines[0][i].HasOnlyPartner(k) && lines[1][k].HasOnlyPartner(i) ? &lines[1][k] : nullptr;
}
} // namespace mrz
