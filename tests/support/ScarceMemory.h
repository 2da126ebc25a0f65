// Memory that runs out.
#pragma once

#include "Quillmarch.h"

#include <cstdlib>
#include <malloc.h>

// While one of these lives, the library gets so many blocks and no more, new or resized.
class ScarceMemory
{
  public:
    explicit ScarceMemory(int nBlocks)
    {
        nLeft = nBlocks;
        SetAllocFunctions(Allocate, Free, Reallocate, malloc_usable_size);
    }
    ScarceMemory(const ScarceMemory &) = delete;
    ~ScarceMemory() { SetAllocFunctions(nullptr, nullptr, nullptr, nullptr); }

    // Blocks made while memory was scarce that nobody has freed.
    static int Live() { return nLive; }

  private:
    static void *Allocate(std::size_t nSize)
    {
        if (nLeft == 0)
            return nullptr;
        --nLeft;
        ++nLive;
        return std::malloc(nSize);
    }
    static void *Reallocate(void *pBlock, std::size_t nSize)
    {
        if (nLeft == 0)
            return nullptr;
        --nLeft;
        return std::realloc(pBlock, nSize);
    }
    static void Free(void *pBlock)
    {
        --nLive;
        std::free(pBlock);
    }

    static inline int nLeft = 0, nLive = 0;
};
