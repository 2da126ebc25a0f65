// For a page whose backing is to be switched: which pixels of the source are backing.
#pragma once

#include "crop/output/Interpolation.h"

namespace crop
{
// Uses the best test that the analysis allows: its region plane, else the stripes of a line-pair backing, else the
// rectangle of the document.
class BackingTest
{
  public:
    BackingTest(const CDCStateBank &bank, const JoinedSource &source);

    // The first run of backing among these output pixels, which lie within the source. If there is none, an empty span
    // at their end.
    Span NextRun(const SourceLine &line, Span pixels) const;

  private:
    bool IsOutsideRegion(CDCPoint pixel) const;
    bool IsOutsideRectangle(CDCPoint pixel) const;
    bool IsAmongStripes(CDCPoint pixel) const;
    bool HasLevelOfStripes(int x, int y) const;

    const CDCStateBank &m_bank;
    const JoinedSource &m_source;
    enum { REGION, STRIPES, RECTANGLE } m_test;
    int m_nSampleRows;
    CDCPoint m_regionStep, m_sampleStep; // samples of a source pixel, in 12 and in 11 bits
    FixedTurn m_turn;
    int m_nPollStep, m_nPolled, m_nRowVote, m_nSideVote;
};

// Before the test is made: adds the rows that follow the page to the samples, the edge map and the region, if the test
// is going to read them. MSG_SUCCESS or MSG_LOWMEMORY.
int ExtendSamples(CDCStateBank &bank, const SourceRows &following);
} // namespace crop
