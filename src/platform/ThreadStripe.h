// A small number that no other running thread has, so that tables shared by all threads can keep a column for each.
#pragma once

namespace platform
{
constexpr int THREAD_STRIPES = 8;

// 0 not asked yet, else one above the stripe, or negative for none.
extern thread_local int tnThreadStripe __attribute__((tls_model("initial-exec")));
int TakeThreadStripe();

// 0 to THREAD_STRIPES - 1, or negative for threads that came when all were taken.
inline int ThreadStripe()
{
    const int nStripe = tnThreadStripe;
    return nStripe != 0 ? nStripe - 1 : TakeThreadStripe();
}
} // namespace platform
