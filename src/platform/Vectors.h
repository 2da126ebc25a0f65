// Wider vectors for hot loops, on the processors that have them. Every form of a function gives the same bytes. With
// the build option QM_PLAIN_FORMS only the plain ones run, so that the tests reach them on any machine.
#pragma once

// In front of a plain loop: the compiler makes a form for each kind of processor, and the loader picks one. Clang
// cannot do that for templates.
#if defined(QM_PLAIN_FORMS) || !defined(__x86_64__) || defined(__clang__)
#define VECTOR_FORMS
#else
#define VECTOR_FORMS [[gnu::target_clones("arch=x86-64-v4", "avx2", "ssse3", "default")]]
#endif

// [[WRITTEN_FOR("avx2")]] stands in front of a function written by hand for the processors that have this feature.
#ifdef __x86_64__
#define WRITTEN_FOR(szFeature) gnu::target(szFeature)
#else
#define WRITTEN_FOR(szFeature)
#endif

// Whether such a function may be called in place of the plain loop.
#if defined(QM_PLAIN_FORMS) || !defined(__x86_64__)
#define HAS_VECTORS(szFeature) false
#else
#define HAS_VECTORS(szFeature) __builtin_cpu_supports(szFeature)
#endif
