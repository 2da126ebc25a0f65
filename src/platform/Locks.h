// All locks of the library. They are in one list so that a fork can take them all first: its child has only the thread
// that forked, and a lock that another thread held would never be released.
#pragma once

namespace platform
{
// The order prevents deadlocks: a thread that holds a lock takes only locks further down the list.
enum Lock {
    LOCK_LIFETIME,
    LOCK_FORM_PAPER, // the fan-fold streams
    LOCK_JPEG_CROP,
    LOCK_CROP,         // the crop engine is busy
    LOCK_MULTI_STREAM, // the pages that wait to be fetched
    LOCK_JPEG_IDS,     // the pictures that are decoded strip by strip
    LOCK_MAGNIFICATION,
    LOCK_ORIENTATION, // outside engines take one page at a time
    LOCK_BARCODE,
    LOCK_CHIP_READER,
    LOCK_NETWORKS, // which character networks are loaded
    LOCK_SETTINGS,
    LOCK_PRODUCT_DATA,
    LOCK_ALLOCATORS,
    LOCK_POOL_0,
    LOCK_POOL_1,
    LOCK_POOL_2,
    LOCK_MEMORY_USAGE,
    LOCK_LIVE_BLOCKS,
    LOCK_LOG,
    LOCK_THREAD_TEAM,
    LOCK_TRAPS,
    LOCKS
};

class Hold
{
  public:
    explicit Hold(Lock lock);
    Hold(const Hold &) = delete;
    Hold &operator=(const Hold &) = delete;
    ~Hold();

  private:
    const Lock m_lock;
};
} // namespace platform
