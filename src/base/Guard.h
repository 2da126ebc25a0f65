// No input ends the host's process: the work of an export runs guarded, and a fault in it becomes a result code.
#pragma once

#include "platform/FaultTrap.h"

#include <cstdint>

// Runs the body. After a fault the crash report is written and the buffers that the body had made are freed; what it
// has stored in the variables it refers to stays. A Buffer of the caller is not for the body to fill.
platform::Fault RunGuarded(void (*pfnBody)(const void *), const void *pContext);

template <class Body> platform::Fault Guarded(Body body)
{
    return RunGuarded([](const void *pBody) { (*static_cast<const Body *>(pBody))(); }, &body);
}

// The guarded call that the thread is in; 0 outside. Buffers made in it hang on it.
std::uint64_t CurrentCall();

// For an allocator above this one whose blocks hang on calls too: after a fault it frees those of these calls.
using FreeBlocksFunction = void (*)(std::uint64_t unFirstCall, std::uint64_t unLastCall);
void FreeAfterFaults(FreeBlocksFunction pfnFree);

// "Exception thrown by: " into the debug log, with szWhere, and into the crash log, with the export's name or the
// one given for it.
void ReportException(const char *szExport, const char *szWhere, const char *szInCrashLog = nullptr);

// A buffer that is shorter than its record says shows here, on the calling thread, before any lock or thread team
// exists. One byte of every memory page is read, or also written back.
void ReadEveryPage(const void *pBuffer, std::uint64_t unSize);
void WriteEveryPage(void *pBuffer, std::uint64_t unSize);
