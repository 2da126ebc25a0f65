// A team of a given size, for as long as one of these lives.
#pragma once

#include "base/Threads.h"

class OnTeam
{
  public:
    explicit OnTeam(int nThreads) { SetTeamSize(nThreads > 0 ? nThreads : m_nBefore); } // 0: the library's own
    ~OnTeam() { SetTeamSize(m_nBefore); }

  private:
    const int m_nBefore = TeamSize();
};
