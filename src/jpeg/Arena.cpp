/*
 * Puts a 16-byte header before each allocation that links it to the previous one, so a walk from
 * the newest block can free them all or hang them on another call.
 */
#include "jpeg/Arena.h"

#include "base/Buffer.h"

namespace jpeg
{
Arena::~Arena()
{
    // The link is read before its block is freed.
    while (m_pLast)
        FreeMemoryInternal(std::exchange(m_pLast, m_pLast->pPrevious));
}

void *Arena::TakeBytes(std::uint64_t unSize)
{
    Buffer<std::uint8_t> bytes = MakeBufferRetry<std::uint8_t>(sizeof(Block) + unSize);
    if (!bytes)
        return nullptr;
    m_pLast = new (bytes.release()) Block{m_pLast};
    HangLiveBlock(m_pLast, CurrentCall());
    return m_pLast + 1;
}

void Arena::HangOn(std::uint64_t unCall)
{
    for (Block *pBlock = m_pLast; pBlock; pBlock = pBlock->pPrevious)
        HangLiveBlock(pBlock, unCall);
}
} // namespace jpeg
