// The library's thread team. Every pixel loop over a whole page shares out its rows here: busy threads elsewhere on the
// machine then hold up no page, and a fault on any thread of the team ends the call and not the process.
#pragma once

int TeamSize();
void SetTeamSize(int nThreads); // the results do not depend on it

// At the start of the library: a team of all processors but one, which is left to other processes. Done once, except
// on a machine with a single processor.
void qmOMPSetNumThreads();

// Calls pfnRows(pContext, yFrom, yTo) for bands that together are the rows 0 to nRows - 1. Inside, nothing allocates
// or logs.
void RunRows(int nRows, void (*pfnRows)(const void *, int, int), const void *pContext);

template <class Body> void ForBands(int nRows, Body body)
{
    RunRows(
        nRows, [](const void *pBody, int yFrom, int yTo) { (*static_cast<const Body *>(pBody))(yFrom, yTo); }, &body);
}

template <class Body> void ForRows(int nRows, Body body)
{
    ForBands(nRows, [&](int yFrom, int yTo) {
        for (int y = yFrom; y < yTo; ++y)
            body(y);
    });
}
