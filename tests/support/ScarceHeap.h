// The library's own heap, which ScarceMemory does not reach, fails once. The linker leads the program's malloc, calloc,
// realloc and nanosleep through here (tests/CMakeLists.txt).
#pragma once

// While one of these lives, this thread gets so many blocks and is refused the next, however often it asks and without
// the waiting. Later ones it gets again, so that a step which goes on without its block comes to an end.
class ScarceHeap
{
  public:
    explicit ScarceHeap(int nBlocks);
    ScarceHeap(const ScarceHeap &) = delete;
    ~ScarceHeap();

    bool HasRefused() const;

    static int LiveBlocks(); // all that the library has made and not got back
};
