// No input ends the host's process: the work of an export runs guarded, and a fault in it becomes a result code.
#pragma once

#include "platform/FaultTrap.h"

#include <cstdint>

// Runs the body. After a fault the crash report is written and the buffers that the body had made are freed; what it
// has stored in the variables it refers to stays. The body must not assign to a Buffer that lives outside it: a fault
// would free the block, and leave the Buffer dangling.
platform::Fault RunGuarded(void (*pfnBody)(const void *), const void *pContext);

template <class Body> platform::Fault Guarded(Body body)
{
    return RunGuarded([](const void *pBody) { (*static_cast<const Body *>(pBody))(); }, &body);
}

// The guarded call that the thread is in; 0 outside. Buffers made in it are registered under this number, so that a
// fault can free them.
std::uint64_t CurrentCall();

// Registers the function with which a higher allocator (the WT pools) frees the blocks of the calls that a fault has
// ended.
using FreeBlocksFunction = void (*)(std::uint64_t unFirstCall, std::uint64_t unLastCall);
void FreeAfterFaults(FreeBlocksFunction pfnFree);

// Writes "Exception thrown by: " into the debug log, followed by szWhere, and into the crash log, followed by
// szInCrashLog or else the export's name.
void ReportException(const char *szExport, const char *szWhere, const char *szInCrashLog = nullptr);

// Probes a buffer by reading one byte of every memory page, or by also writing it back. A buffer that is shorter than
// its record says then faults here, on the calling thread, before the work has begun.
void ReadEveryPage(const void *pBuffer, std::uint64_t unSize);
void WriteEveryPage(void *pBuffer, std::uint64_t unSize);
