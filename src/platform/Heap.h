// The heap behind the library's allocators. What is called for every small buffer is inline.
#pragma once

#include <cstdlib>
#include <malloc.h>

namespace platform
{
// Blocks from this size on are kept for the next page, which needs them in the same sizes: the system would take them
// back and hand them out anew one memory page at a time, which costs more than most pages take to process.
constexpr std::size_t LARGE_BLOCK = 128 << 10;
// The most bytes that each thread with a stripe (ThreadStripe.h) keeps: enough for an A4 page in colour at 600 dpi. The
// public header states it.
constexpr std::size_t MOST_KEPT = 256 << 20;

void *LargeAllocate(std::size_t nSize, bool bZeroFilled);
void LargeFree(void *pBlock);
bool IsKept(const void *pBlock);
bool DropKeptBlocks(); // gives all back to the system; false when there were none

inline void *HeapAllocate(std::size_t nSize, bool bZeroFilled)
{
    return bZeroFilled ? std::calloc(1, nSize) : std::malloc(nSize);
}
// The content stays, the block may move. Blocks of either kind may become the other.
inline void *HeapResize(void *pBlock, std::size_t nSize)
{
    return std::realloc(pBlock, nSize);
}
inline std::size_t HeapBlockSize(void *pBlock) // at least the size asked for
{
    return malloc_usable_size(pBlock);
}
inline void HeapFree(void *pBlock)
{
    std::free(pBlock);
}
} // namespace platform
