// A buffer that frees itself.
#pragma once

#include "base/Guard.h"
#include "base/LiveBlocks.h"
#include "base/Memory.h"

#include <cstdint>
#include <cstring>
#include <memory>
#include <utility>

struct FreeBlock {
    void operator()(void *pBlock) const { FreeMemoryInternal(pBlock); } // to wherever the block came from
};

// For what outlives the call that makes it, such as a table of a module: table = Keep(std::move(buffer)).
template <class T> using LastingBuffer = std::unique_ptr<T[], FreeBlock>;

// Owns a block of the library's allocator for the time of a call: a fault, after which no destructor runs, frees it
// too.
template <class T> class Buffer
{
  public:
    Buffer() = default;
    explicit Buffer(T *pBlock) : m_pBlock(pBlock)
    {
        if (const std::uint64_t unCall = CurrentCall())
            HangLiveBlock(m_pBlock, unCall);
    }
    Buffer(std::nullptr_t) {}
    Buffer(Buffer &&other) noexcept : m_pBlock(std::exchange(other.m_pBlock, nullptr)) {}
    Buffer &operator=(Buffer &&other) noexcept
    {
        std::swap(m_pBlock, other.m_pBlock);
        return *this;
    }
    ~Buffer() { FreeBlock()(release()); }

    T *get() const { return m_pBlock; }
    T &operator[](std::size_t i) const { return m_pBlock[i]; }
    explicit operator bool() const { return m_pBlock != nullptr; }

    // Gives up the block. Whoever receives it frees it with FreeMemory.
    T *release()
    {
        if (m_pBlock)
            HangLiveBlock(m_pBlock, 0); // also when the call that made it is over
        return std::exchange(m_pBlock, nullptr);
    }
    void reset() { *this = Buffer(); }

  private:
    T *m_pBlock = nullptr;
};

template <class T> LastingBuffer<T> Keep(Buffer<T> &&buffer)
{
    return LastingBuffer<T>(buffer.release());
}

// nCount elements, with whatever the memory held before. Empty when there is no memory or the size leaves 32 bits.
template <class T> Buffer<T> MakeBuffer(std::uint64_t unCount, std::uint16_t unFlags = 0)
{
    static_assert(std::is_trivially_copyable_v<T>);
    if (unCount > UINT32_MAX / sizeof(T))
        return {};
    return Buffer<T>(static_cast<T *>(AllocateMemory(nullptr, std::uint32_t(unCount * sizeof(T)), unFlags)));
}

// The same from the library's own heap, waiting some seconds for memory while it is short: the engines' work memory.
template <class T> Buffer<T> MakeBufferRetry(std::uint64_t unCount, std::uint16_t unFlags = 0)
{
    static_assert(std::is_trivially_copyable_v<T>);
    if (unCount > UINT32_MAX / sizeof(T))
        return {};
    void *pBlock = comAllocateRetry(nullptr, std::uint32_t(unCount * sizeof(T)));
    if (pBlock && (unFlags & ZERO_FILLED))
        std::memset(pBlock, 0, unCount * sizeof(T));
    return Buffer<T>(static_cast<T *>(pBlock));
}

// Rows one after the other. Negative counts are sizes gone wrong and give an empty buffer, as above.
template <class T> Buffer<T> MakeRows(std::int64_t llRows, std::int64_t llPerRow, std::uint16_t unFlags = 0)
{
    if (llRows < 0 || llPerRow < 0 || llRows > UINT32_MAX || llPerRow > UINT32_MAX)
        return {};
    return MakeBuffer<T>(std::uint64_t(llRows) * std::uint64_t(llPerRow), unFlags);
}
