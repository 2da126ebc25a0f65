// Work buffers that an algorithm need not free one by one. A block is remembered under its pool, the thread that took
// it and an owner (image/wt/WTOwners.h); PoolFreeOwner, called on every way out, gives back all that the owner has.
//
// A thread resizes and frees only its own blocks. Which pool an algorithm uses is a convention: 0 orientation and
// contour signatures, 1 form lines and the toolkit itself, 2 page resolution.
#pragma once

#include "base/Memory.h"
#include "image/wt/WTOwners.h"

#include <cstdint>

constexpr int POOLS = 3;

// A new block, or pBlock made large enough, its content kept. ZERO_FILLED clears a new block, and of a resized one only
// the bytes that were added. Null when there is no memory; pBlock then stays as it was.
void *PoolAlloc(int nPool, void *pBlock, std::uint32_t unSize, std::uint16_t unFlags, std::uint64_t ullOwner);

// The same for lists that grow again and again: takes half as much again, and always from pool 1.
void *PoolAllocGrow(int nPool, void *pBlock, std::uint32_t unSize, std::uint16_t unFlags, std::uint64_t ullOwner);

// These answer 0. What the pool does not hold is left alone.
int PoolFreeBlock(int nPool, void *pBlock);
int PoolFreeOwner(int nPool, std::uint64_t ullOwner);

// Frees the owner's blocks and gives nStatus back, to be returned.
int PoolFreeOwnerReturn(int nPool, int nStatus, std::uint64_t ullOwner);

// Empties all pools, but for the owners of a guarded call: that may still be running on another thread when the library
// ends, and frees them itself.
void PoolFreeAll();

// Copies nCount bytes into *ppTarget, a block of pool 1 owned by the form-lines driver that is made or resized for
// them.
int WTCopyToPoolBuffer(const void *pSource, std::int32_t nCount, void **ppTarget);
