#include "platform/Locks.h"

#include <mutex>
#include <new>
#include <pthread.h>

namespace platform
{
namespace
{
// Never destroyed: threads may still be at work while the process ends. Recursive, since a crop that fails resets its
// engine, which takes the lock that the crop holds already, and since an outside engine may fork while the library that
// starts it holds one.
std::recursive_mutex aLocks[LOCKS];

void LockAll()
{
    for (std::recursive_mutex &lock : aLocks)
        lock.lock();
}

void UnlockAll()
{
    for (std::recursive_mutex &lock : aLocks)
        lock.unlock();
}

// After a fork the child's thread has another id than the one that locked them and cannot unlock them, so they are made
// anew.
void MakeAnew()
{
    for (std::recursive_mutex &lock : aLocks)
        new (&lock) std::recursive_mutex;
}

const bool bForksWatched = pthread_atfork(LockAll, UnlockAll, MakeAnew) == 0;
} // namespace

Hold::Hold(Lock lock) : m_lock(lock)
{
    aLocks[lock].lock();
}

Hold::~Hold()
{
    aLocks[m_lock].unlock();
}
} // namespace platform
