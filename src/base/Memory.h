// The library's memory. AllocateMemory serves what may reach the caller, from the caller's allocator where one is
// installed; AllocateMemoryInternal always uses the library's heap. FreeMemory takes both back to where they came from.
// Most code wants a Buffer (base/Buffer.h) instead.
#pragma once

#include "Quillmarch.h"

#include <cstdint>

constexpr std::uint16_t ZERO_FILLED = 0x40;

// A new block, or pBlock made large enough: it is kept as it is when its size suffices, else its content moves along.
// Null when there is no memory, for size 0, and for a pBlock that is no live block.
void *AllocateMemory(void *pBlock, std::uint32_t unSize, std::uint16_t unFlags);
void *AllocateMemoryInternal(void *pBlock, std::uint32_t unSize, std::uint16_t unFlags);
int FreeMemoryInternal(void *pBlock);

// Gives back the page that a caller had supplied for a result which now comes in another block. A caller's own memory
// stays the caller's, unless it is from the allocator that the caller has installed for such pages.
void ReleaseCallersPage(void *pBlock);

// Wait and try again while memory is short: 51 tries in 2.5 seconds, for large blocks 11 tries in 2 seconds.
void *comAllocateRetry(void *pBlock, std::uint32_t unSize);    // AllocateMemoryInternal
void *comAllocateRetryExt(void *pBlock, std::uint32_t unSize); // AllocateMemory, always a new block

// Tries whether the caller's buffer can be read and written up to its last byte and whether there is memory at all.
// Only from debug level 10 on.
std::int32_t MemoryAllocationTest(void *pBuffer, std::uint32_t unCount, std::uint32_t unSize, std::int32_t *plStatus);

// Tables of row pointers; 1 when made. Each is freed through the address of its pointer.
int AllocateByteRows(std::uint32_t unRows, std::uint32_t unBytesPerRow, std::uint8_t ***pppRows);
int AllocateIntArray(std::uint32_t unCount, std::int32_t **ppArray);
int AllocateByteArray(std::uint32_t unCount, std::uint8_t **ppArray);
int MakeRowPointers(std::uint8_t *pBase, std::uint32_t unBufferLines, std::uint32_t unBytesPerLine,
                    std::uint8_t ***pppRows, std::uint32_t unRows, std::uint32_t unBytesPerRow, int nReserved,
                    std::uint32_t unFirstRow);
int FreeByteRows(std::uint8_t ***pppRows);
int FreeIntArray(std::int32_t **ppArray);
int FreeRowPointers(std::uint8_t ***pppRows);

// Memory use, recorded while DEBUG_ANALYSIS is on. Each block counts 24 bytes more than was asked for.
void MemoryUsage_CurrentList(); // into the log
void MemoryUsage_Clear();
std::uint32_t GetMemoryUsage();
std::uint32_t GetInternalMemoryUsage();
std::uint32_t GetPeakMemoryUsage();
std::uint32_t GetPeakInternalMemoryUsage();
