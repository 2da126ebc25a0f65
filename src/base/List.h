// A list that grows. Unlike a std::vector it is freed after a fault, and tells when there is no memory.
#pragma once

#include "base/Buffer.h"

#include <algorithm>
#include <span>

// The elements are plain data, and move in memory when the list grows. Like a Buffer, a list must not be filled under
// another guard than the one it was made under, nor by a thread of the team.
template <class T, class Block = Buffer<T>> class List
{
  public:
    List() = default;
    List(List &&other) noexcept { *this = std::move(other); }
    List &operator=(List &&other) noexcept
    {
        std::swap(m_block, other.m_block);
        std::swap(m_nCount, other.m_nCount);
        std::swap(m_nRoom, other.m_nRoom);
        return *this;
    }

    int Count() const { return m_nCount; }
    bool IsEmpty() const { return m_nCount == 0; }
    T &operator[](int i) { return begin()[i]; }
    const T &operator[](int i) const { return begin()[i]; }
    T &Last() { return end()[-1]; }
    const T &Last() const { return end()[-1]; }
    T *begin() { return m_block.get(); }
    T *end() { return begin() + m_nCount; }
    const T *begin() const { return m_block.get(); }
    const T *end() const { return begin() + m_nCount; }

    // Each of these is false when there is no memory, and the list is then as it was.
    [[nodiscard]] bool Reserve(std::int64_t llCount) { return llCount <= m_nRoom || Grow(llCount); }
    [[nodiscard]] bool Add(T element)
    {
        if (!Reserve(std::int64_t(m_nCount) + 1))
            return false;
        begin()[m_nCount++] = element;
        return true;
    }
    [[nodiscard]] bool Append(std::span<const T> elements) // not the list's own
    {
        if (!Reserve(m_nCount + std::ssize(elements)))
            return false;
        std::ranges::copy(elements, end());
        m_nCount += int(elements.size());
        return true;
    }
    [[nodiscard]] bool Insert(int i, T element)
    {
        if (!Add(element))
            return false;
        std::rotate(begin() + i, end() - 1, end());
        return true;
    }
    [[nodiscard]] bool Resize(std::int64_t llCount, T added = {})
    {
        if (llCount < 0 || !Reserve(llCount))
            return false;
        if (llCount > m_nCount)
            std::fill(end(), begin() + llCount, added);
        m_nCount = int(llCount);
        return true;
    }

    // The memory stays with the list.
    void Remove(int i)
    {
        std::copy(begin() + i + 1, end(), begin() + i);
        --m_nCount;
    }
    void Shorten(int nCount) { m_nCount = std::clamp(nCount, 0, m_nCount); }
    void Clear() { m_nCount = 0; }

  private:
    bool Grow(std::int64_t llCount)
    {
        constexpr std::int64_t FIRST_ROOM = 16, MOST = std::min<std::int64_t>(INT32_MAX, UINT32_MAX / sizeof(T));
        if (llCount > MOST)
            return false;
        const std::int64_t llRoom = std::clamp(std::max(FIRST_ROOM, std::int64_t(2) * m_nRoom), llCount, MOST);
        Buffer<T> larger = MakeBuffer<T>(llRoom);
        if (!larger)
            return false;
        std::copy(begin(), end(), larger.get());
        m_block = Block(larger.release());
        m_nRoom = int(llRoom);
        return true;
    }

    Block m_block;
    int m_nCount = 0, m_nRoom = 0;
};

// For a list that outlives the call which fills it.
template <class T> using LastingList = List<T, LastingBuffer<T>>;
