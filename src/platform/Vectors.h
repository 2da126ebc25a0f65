// Wider vectors for hot loops, on the processors that have them. Every form of a function gives the same bytes. With
// the build option QM_PLAIN_FORMS only the plain ones run, so that the tests reach them on any machine.
#pragma once

// In front of a plain loop: the compiler makes a form for each kind of processor, and the loader picks one.
#ifdef QM_PLAIN_FORMS
#define VECTOR_FORMS
#else
#define VECTOR_FORMS [[gnu::target_clones("arch=x86-64-v4", "avx2", "ssse3", "default")]]
#endif

// Whether a function written by hand for [[gnu::target(szFeature)]] may be called in place of the plain loop.
#ifdef QM_PLAIN_FORMS
#define HAS_VECTORS(szFeature) false
#else
#define HAS_VECTORS(szFeature) __builtin_cpu_supports(szFeature)
#endif
