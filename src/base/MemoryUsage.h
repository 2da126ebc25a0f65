// The list of live blocks that the allocators keep while DEBUG_ANALYSIS is on.
#pragma once

#include <cstdint>

void MemoryUsage_Add(const void *pOld, const void *pNew, std::uint32_t unSize, bool bInternal);
void MemoryUsage_Remove(const void *pBlock);
