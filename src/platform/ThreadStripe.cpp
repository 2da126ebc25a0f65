#include "platform/ThreadStripe.h"

#include <atomic>
#include <cstdint>
#include <pthread.h>

namespace platform
{
thread_local int tnThreadStripe __attribute__((tls_model("initial-exec"))) = 0;

namespace
{
constexpr int NO_STRIPE = -1;

std::atomic<unsigned> unTaken{0}; // a bit for each stripe

void GiveBack(void *pStripe)
{
    tnThreadStripe = NO_STRIPE; // for code that still runs while the thread ends
    unTaken &= ~(1u << (std::uintptr_t(pStripe) - 1));
}

// A key and no thread_local object with a destructor: that would keep the library loaded while the thread lives.
struct ExitKey {
    pthread_key_t key;
    std::atomic<bool> bMade = pthread_key_create(&key, GiveBack) == 0;
    ~ExitKey()
    {
        if (bMade.exchange(false)) // the library may still be called, and the key be another's
            pthread_key_delete(key);
    }
};
ExitKey exitKey;
} // namespace

int TakeThreadStripe()
{
    tnThreadStripe = NO_STRIPE;
    if (!exitKey.bMade)
        return NO_STRIPE;
    for (int i = 0; i < THREAD_STRIPES; ++i) {
        if (unTaken.fetch_or(1u << i) & (1u << i))
            continue;
        if (pthread_setspecific(exitKey.key, reinterpret_cast<void *>(std::uintptr_t(i) + 1)) != 0) {
            unTaken &= ~(1u << i);
            break;
        }
        tnThreadStripe = i + 1;
        return i;
    }
    return NO_STRIPE;
}
} // namespace platform
