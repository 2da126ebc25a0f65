// Who owns a block of the WT pools. An operation that takes blocks of its own adds its line here, named after itself:
// a number that no other operation has.
#pragma once

#include <cstdint>

enum PoolOwner : std::uint64_t {
    // Not owners but choices: the first two of PoolFreeOwner, the third of PoolAlloc.
    OWNER_ALL = 0,       // every owner of every thread
    OWNER_THREAD = 1,    // every owner of the calling thread
    OWNER_UNTRACKED = 2, // a plain block of AllocateMemory

    // The toolkit
    OWNER_WTDumpProfileChartW,
    OWNER_WTExtractObjectBuffers,
    OWNER_WTFourierTransformBuffers,

    // Form lines
    OWNER_FLRmain,

    // Orientation
    OWNER_AOContourRotatedExtent,
};
