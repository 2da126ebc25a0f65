// Many steps of an engine go on with a guess when they get no memory: a skew of 0, a fixed threshold. Such a page must
// not pass for a good one, so whoever runs the steps asks here before the result counts.
#pragma once

class MemoryWatch
{
  public:
    MemoryWatch();

    // Whether an allocation on this thread has failed since the watch was made. One that succeeded after waiting does
    // not count.
    bool RanOut() const;

  private:
    const unsigned m_unRefusalsBefore;
};

// For the guard, when a call of the host begins: waiting for memory may be worth while again.
void ForgetVainWait();
