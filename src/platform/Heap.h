// The heap behind the library's allocators. Inline: it is called for every buffer.
#pragma once

#include <cstdlib>
#include <malloc.h>

namespace platform
{
inline void *HeapAllocate(std::size_t nSize, bool bZeroFilled)
{
    return bZeroFilled ? std::calloc(1, nSize) : std::malloc(nSize);
}
// The content stays, the block may move.
inline void *HeapResize(void *pBlock, std::size_t nSize)
{
    return std::realloc(pBlock, nSize);
}
inline std::size_t HeapBlockSize(void *pBlock)
{
    return malloc_usable_size(pBlock);
} // at least the size asked for
inline void HeapFree(void *pBlock)
{
    std::free(pBlock);
}
} // namespace platform
