// Threads that help with the work of whoever calls. The caller does the parts itself, and idle threads of the team take
// some off its hands. So it never waits for a thread that the system has not let run, any number of callers share the
// same few threads, and in a forked child, which has no threads but its own, the work is done all the same.
#pragma once

namespace platform
{
int ProcessorCount(); // that this process may use

// Calls pfnPart(pContext, 0) to pfnPart(pContext, nParts - 1), each once, on up to nThreads threads, the caller's
// included. A fault in a part ends the caller's guarded stretch once the others have come back. A call from within a
// part does its work alone.
void ShareParts(int nParts, int nThreads, void (*pfnPart)(const void *, int), const void *pContext);

void EndThreadTeam(); // when the library ends; the next work starts it anew
} // namespace platform
