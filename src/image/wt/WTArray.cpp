/*
 * Grows the toolkit's arrays to an exact size in bytes. The two initialisers set only owner and
 * pool mode, so the first reserve of a new array starts from a null buffer and a capacity of 0.
 */
#include "image/wt/WTArray.h"

#include "image/wt/WTPool.h"

#include <cstring>

void WTArrayInit(WTArray *pArray, std::uint64_t ullOwner)
{
    pArray->ullOwner = ullOwner;
    pArray->iAllocMode = WT_POOLBLOCK;
}

void WTArrayPairInit(WTArrayPair *pPair, std::uint64_t ullOwner)
{
    for (WTArray &array : pPair->aArrays)
        WTArrayInit(&array, ullOwner);
}

int WTArrayReserve(int nPool, WTArray *pArray, std::int64_t llBytes, std::uint16_t unFlags)
{
    if (llBytes <= pArray->iCapacity)
        return WT_SUCCESS;
    if (pArray->iAllocMode != WT_POOLBLOCK && pArray->iAllocMode != WT_PLAINBLOCK)
        return WT_BADVALUE;
    const bool bClear = unFlags & ZERO_FILLED;
    if (llBytes > INT32_MAX)
        return WT_LOWMEMORY;
    const auto unBytes = std::uint32_t(llBytes);
    unFlags &= ~ZERO_FILLED; // the allocators would clear what the array holds already
    void *pBlock = pArray->iAllocMode == WT_POOLBLOCK
                       ? PoolAlloc(nPool, pArray->cpBuf, unBytes, unFlags, pArray->ullOwner)
                       : AllocateMemory(pArray->cpBuf, unBytes, unFlags);
    if (!pBlock)
        return WT_LOWMEMORY;
    pArray->cpBuf = static_cast<std::uint8_t *>(pBlock);
    // Only what lies beyond the old capacity is cleared: growing from 100 to 160 bytes zeroes 60
    // and keeps the first 100.
    if (bClear)
        std::memset(pArray->cpBuf + pArray->iCapacity, 0, unBytes - std::uint32_t(pArray->iCapacity));
    // Set last, since the clearing above still needs the old capacity.
    pArray->iCapacity = std::int32_t(llBytes);
    return WT_SUCCESS;
}
