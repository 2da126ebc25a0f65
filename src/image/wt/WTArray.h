// The toolkit's growable array: points, profiles, distances, spectra. It only ever grows, and lives as long as its
// owner's blocks.
#pragma once

#include "image/wt/WTCodes.h"

#include <cstdint>

constexpr std::uint32_t WT_POOLBLOCK = 1;  // storage from a pool, gone with PoolFreeOwner of the owner
constexpr std::uint32_t WT_PLAINBLOCK = 2; // storage from AllocateMemory, for the user to give to FreeMemory

struct WTArray {
    std::uint8_t *cpBuf = nullptr;
    std::int32_t iCapacity = 0;   // in bytes
    std::int32_t iDataNumber = 0; // elements in use
    std::uint64_t ullOwner = 0;
    std::uint32_t iAllocMode = 0;

    template <class T> T *Data() const { return reinterpret_cast<T *>(cpBuf); }
};

// Two arrays behind a head of the user's.
struct WTArrayPair {
    std::uint8_t abyHead[16] = {};
    WTArray aArrays[2];
};

void WTArrayInit(WTArray *pArray, std::uint64_t ullOwner);
void WTArrayPairInit(WTArrayPair *pPair, std::uint64_t ullOwner);

// Makes room for llBytes, no more. The content stays; with ZERO_FILLED the added bytes are 0. 0, WT_LOWMEMORY, or
// WT_BADVALUE for a mode that is neither of the two; then the array is as it was.
int WTArrayReserve(int nPool, WTArray *pArray, std::int64_t llBytes, std::uint16_t unFlags);
