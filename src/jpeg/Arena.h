// All the memory of one picture that is being coded, libjpeg-turbo's included. It is freed in one go: by the
// destructor, or like every Buffer after a fault.
#pragma once

#include <cstdint>
#include <new>
#include <type_traits>
#include <utility>

namespace jpeg
{
class Arena
{
  public:
    constexpr Arena() = default;
    Arena(Arena &&other) noexcept : m_pLast(std::exchange(other.m_pLast, nullptr)) {}
    Arena &operator=(Arena &&other) noexcept
    {
        std::swap(m_pLast, other.m_pLast);
        return *this;
    }
    ~Arena();

    // With whatever the memory held before. Null when there is none, after waiting for it.
    void *TakeBytes(std::uint64_t unSize);
    template <class T> T *Take(std::uint64_t unCount) { return static_cast<T *>(TakeBytes(unCount * sizeof(T))); }
    template <class T> T *Make()
    {
        static_assert(std::is_trivially_destructible_v<T>);
        void *pPlace = TakeBytes(sizeof(T));
        return pPlace ? new (pPlace) T() : nullptr;
    }

    // Which call's fault frees the blocks: CurrentCall(), or 0 while they wait for a later one.
    void HangOn(std::uint64_t unCall);

  private:
    struct alignas(16) Block {
        Block *pPrevious;
    };

    Block *m_pLast = nullptr;
};
} // namespace jpeg
