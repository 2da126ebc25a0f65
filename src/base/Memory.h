// The library's memory. AllocateMemory serves what may reach the caller, from the caller's allocator where one is
// installed; AllocateMemoryInternal always uses the library's heap. FreeMemory takes both back to where they came from.
// Most code wants a Buffer (base/Buffer.h) instead.
#pragma once

#include "Quillmarch.h"

#include <cstdint>
#include <optional>

constexpr std::uint16_t ZERO_FILLED = 0x40;

// A new block, or pBlock made large enough: it is kept as it is when its size suffices, else its content moves along.
// Null when there is no memory and for size 0. A pBlock that is no live block goes to the allocator that the host has
// installed, as it does with FreeMemory; without one it is refused.
void *AllocateMemory(void *pBlock, std::uint32_t unSize, std::uint16_t unFlags);
void *AllocateMemoryInternal(void *pBlock, std::uint32_t unSize, std::uint16_t unFlags);
int FreeMemoryInternal(void *pBlock);

// Of a block that AllocateMemory can resize: one of ours, or with bHostsToo any while a host's allocator is installed.
std::optional<std::size_t> SizeOfBlock(const void *pBlock, bool bHostsToo);

// Wait and try again while memory is short: 51 tries in 2.5 seconds, for large blocks 11 tries in 2 seconds. A call
// that has once waited in vain tries only once from then on. Size 0 is refused at once.
void *comAllocateRetry(void *pBlock, std::uint32_t unSize); // AllocateMemoryInternal
void *comAllocateRetryExt(std::uint32_t unSize);            // AllocateMemory, always a new block

// Tries whether the caller's buffer can be read up to its last byte and whether there is memory at all.
// Only from debug level 10 on.
std::int32_t MemoryAllocationTest(const void *pBuffer, std::uint32_t unCount, std::uint32_t unSize,
                                  std::int32_t *plStatus);

// Zero-filled tables: 0 or ERR_LOWMEMORY. Each is freed through the address of its pointer.
int AllocateByteRows(std::uint32_t unRows, std::uint32_t unBytesPerRow, std::uint8_t ***pppRows);
int AllocateIntArray(std::uint32_t unCount, std::int32_t **ppArray);
int AllocateByteArray(std::uint32_t unCount, std::uint8_t **ppArray);
// Also ERR_BADVALUE, for rows that the buffer does not hold.
int MakeRowPointers(std::uint8_t *pBase, std::uint32_t unBufferLines, std::uint32_t unBytesPerLine,
                    std::uint8_t ***pppRows, std::uint32_t unRows, std::uint32_t unBytesPerRow,
                    std::uint32_t unFirstRow);
void FreeByteRows(std::uint8_t ***pppRows);
void FreeIntArray(std::int32_t **ppArray);
void FreeRowPointers(std::uint8_t ***pppRows);

// Memory use, recorded while DEBUG_ANALYSIS is on. Each block counts 24 bytes more than was asked for.
void MemoryUsage_CurrentList(); // into the log
void MemoryUsage_Clear();
std::uint32_t GetMemoryUsage();
std::uint32_t GetInternalMemoryUsage();
std::uint32_t GetPeakMemoryUsage();
std::uint32_t GetPeakInternalMemoryUsage();
