// Turns a processor fault or an exception inside a stretch of code into an answer to its caller.
#pragma once

#include <cstdint>

namespace platform
{
// What ended a stretch early. The codes are those that readers of the crash reports know.
constexpr std::uint32_t FAULT_NONE = 0;
constexpr std::uint32_t FAULT_ACCESS = 0xC0000005;        // memory that is not there or not to be written
constexpr std::uint32_t FAULT_PAGE = 0xC0000006;          // a mapped file that lost its end, a broken page
constexpr std::uint32_t FAULT_ARITHMETIC = 0xC0000094;    // division by zero
constexpr std::uint32_t FAULT_OUT_OF_MEMORY = 0xC0000017; // std::bad_alloc
constexpr std::uint32_t FAULT_EXCEPTION = 0xE06D7363;     // any other C++ exception

struct Fault {
    std::uint32_t unCode = FAULT_NONE;
    const void *pCode = nullptr; // the instruction, where one is known
    const void *pData = nullptr; // the address that was asked for
    int nAccess = -1;            // 0 read, 1 write, -1 not known

    explicit operator bool() const { return unCode != FAULT_NONE; }
};

// Runs pfnBody and says what ended it early, if anything did. After a fault no destructor of the body has run:
// what must survive belongs into the context.
Fault RunTrapped(void (*pfnBody)(const void *), const void *pContext);

template <class Body> Fault RunTrapped(Body body)
{
    return RunTrapped([](const void *pBody) { (*static_cast<const Body *>(pBody))(); }, &body);
}

// Ends the innermost stretch of the calling thread with a fault that happened on another one. Without such a stretch
// the process ends, as it would have.
[[noreturn]] void PassOnFault(const Fault &fault);

// Defers the cancellation of the thread while it lives: a thread that is cancelled half-way would leave a page, a lock
// or a file behind.
class NoCancel
{
  public:
    NoCancel();
    NoCancel(const NoCancel &) = delete;
    NoCancel &operator=(const NoCancel &) = delete;
    ~NoCancel();

  private:
    int m_nStateBefore = 0;
};

// Put round all that the library does for one call of the host. The library's signal handlers replace the host's only
// while some thread has such an object. RunTrapped makes one itself if the thread has none.
class TrappedCall
{
  public:
    TrappedCall();
    ~TrappedCall();

  private:
    const NoCancel m_noCancel;
    const bool m_bOutermost;
    unsigned m_unBlocked = 0; // a bit for each kind of fault that the thread had blocked
};

// For a thread of our own that only ever works on the calls of others, whose traps are in place.
void ShareTrapsOfCallers();
} // namespace platform
