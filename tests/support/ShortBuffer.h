// A buffer that ends where the memory does: what reads or writes behind it faults.
#pragma once

#include <cstddef>
#include <cstdint>
#include <stdexcept>
#include <sys/mman.h>

class ShortBuffer
{
  public:
    static constexpr std::size_t SIZE = 4096;

    // bReadOnlyEnd: as many bytes again can be read but not written.
    explicit ShortBuffer(bool bReadOnlyEnd = false)
        : m_pPages(static_cast<std::uint8_t *>(
              mmap(nullptr, 3 * SIZE, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0)))
    {
        if (m_pPages == MAP_FAILED)
            throw std::runtime_error("no memory for the test");
        mprotect(m_pPages + SIZE, SIZE, bReadOnlyEnd ? PROT_READ : PROT_NONE);
        mprotect(m_pPages + 2 * SIZE, SIZE, PROT_NONE);
    }
    ShortBuffer(const ShortBuffer &) = delete;
    ~ShortBuffer() { munmap(m_pPages, 3 * SIZE); }

    std::uint8_t *get() const { return m_pPages; }

  private:
    std::uint8_t *m_pPages;
};
