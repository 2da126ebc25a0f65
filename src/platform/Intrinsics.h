// Intel's vector functions under their own names. Other processors have them through SIMDe, with the same results.
#pragma once

#ifdef __x86_64__
#include <immintrin.h>
#else
#define SIMDE_ENABLE_NATIVE_ALIASES
#include <simde/x86/avx512.h>
using __v8si [[gnu::vector_size(32)]] = int;
using __v16hi [[gnu::vector_size(32)]] = short;
using __v16hu [[gnu::vector_size(32)]] = unsigned short;
#endif

// g++ has this built in: the bytes of one vector, or of two, in the order that the last argument gives.
#ifdef __clang__
template <class Vector> inline Vector __builtin_shuffle(Vector first, Vector second, Vector order)
{
    constexpr int LANES = sizeof(Vector) / sizeof(first[0]);
    Vector shuffled;
    for (int i = 0; i < LANES; ++i)
        shuffled[i] = order[i] & LANES ? second[order[i] % LANES] : first[order[i] % LANES];
    return shuffled;
}

template <class Vector> inline Vector __builtin_shuffle(Vector from, Vector order)
{
    return __builtin_shuffle(from, from, order);
}
#endif
