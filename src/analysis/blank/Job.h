// The page that is being judged, and the traces that this leaves in the debug folder.
#pragma once

#include "analysis/blank/BlankPage.h"
#include "base/Log.h"

#include <cstdint>

// "[file:line] " and a text, indented as the StepLog is.
#define BLANK_LOG(step, unLevel, szFormat, ...)                                                                        \
    do {                                                                                                               \
        if (IsLogging())                                                                                               \
            WriteDebugLog(unLevel, "", (step).Indent(), "[%s:%d] " szFormat, __FILE_NAME__,                            \
                          __LINE__ __VA_OPT__(, ) __VA_ARGS__);                                                        \
    } while (false)

// A text that stands alone on its line.
#define BLANK_NOTE(unLevel, ...)                                                                                       \
    do {                                                                                                               \
        if (IsLogging())                                                                                               \
            WriteDebugLog(unLevel, "", "", __VA_ARGS__);                                                               \
    } while (false)

namespace blank
{
using enum BlankVerdict;

constexpr std::uint32_t LOG_SUMMARY = DEBUG_MARKED;                   // passes at any level
constexpr std::uint32_t LOG_METHOD = 2, LOG_TEST = 3, LOG_HELPER = 4; // entry and exit
constexpr std::uint32_t LOG_METHOD_ARGUMENTS = 5, LOG_TEST_ARGUMENTS = 6, LOG_HELPER_ARGUMENTS = 7;
constexpr std::uint32_t LOG_METHOD_VALUES = 8, LOG_TEST_VALUES = 9, LOG_HELPER_VALUES = 10;

constexpr BlankVerdict BlankIf(bool bBlank)
{
    return bBlank ? BLANK : NOT_BLANK;
}

// The byte at offset 128, by which a page is recognised in the log; 0 for a page that has none.
int SampleByte(const ConstPage &page);

// Entry, exit and time of a step, indented by how far down it is called.
class StepLog
{
  public:
    enum Depth { METHOD, TEST, HELPER };

    StepLog(Depth depth, const LogPlace &place);

    const char *Name() const { return m_place.szFunction; }
    const char *Indent() const;
    long Milliseconds() const;

    void In() const;
    void Out(const char *szHow = "") const; // szHow follows the word "out"
    // Gives the verdict back, to be returned. The failures have texts of their own.
    BlankVerdict Out(BlankVerdict verdict, const char *szHow = "") const;

  private:
    Depth m_depth;
    LogPlace m_place;
    std::uint32_t m_unStart = 0;
};

struct Job {
    ConstPage page;
    int nDpi;
    double dUser;               // the caller's sensitivity, on the scale of the method
    std::uint32_t unRefSize;    // bytes; 0 for none
    std::uint32_t unPageNumber; // in the names of the debug images
    StepLog log;

    void Dump(const char *szStep, const ConstPage &image) const;
    // A blank page is thrown away by the host, so it is kept here whenever any debugging is on.
    void KeepBlankPage(const char *szLoggedAs) const;
};
} // namespace blank
