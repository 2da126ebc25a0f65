// The page that is being judged, and the traces that this leaves in the debug folder.
#pragma once

#include "analysis/blank/BlankPage.h"
#include "base/Log.h"

#include <cstdint>

namespace blank
{
using enum BlankVerdict;

// The lines of a method, of its tests and of their helpers are indented ever further.
inline constexpr char METHOD_INDENT[] = "   ", TEST_INDENT[] = "      ", HELPER_INDENT[] = "        ";

constexpr LogForm Indented(std::uint32_t unLevel, const char *szIndent)
{
    return {unLevel, nullptr, LogHead::PLACE, szIndent};
}

constexpr std::uint32_t LOG_SUMMARY = DEBUG_MARKED;                   // passes at any level
constexpr std::uint32_t LOG_METHOD = 2, LOG_TEST = 3, LOG_HELPER = 4; // entry and exit
constexpr LogForm SUMMARY = {LOG_SUMMARY, nullptr, LogHead::NONE};
constexpr LogForm METHOD_ARGUMENTS = Indented(5, METHOD_INDENT), METHOD_VALUES = Indented(8, METHOD_INDENT);
constexpr LogForm TEST_ARGUMENTS = Indented(6, TEST_INDENT), TEST_VALUES = Indented(9, TEST_INDENT);
constexpr LogForm HELPER_ARGUMENTS = Indented(7, HELPER_INDENT), HELPER_VALUES = Indented(10, HELPER_INDENT);
inline constexpr LogForm METHOD_TIME = Indented(LOG_SUMMARY, METHOD_INDENT);
inline constexpr LogForm TEST_TIME = Indented(LOG_SUMMARY, TEST_INDENT);
inline constexpr LogForm HELPER_TIME = Indented(LOG_SUMMARY, HELPER_INDENT);

// Only a way out through LogVerdict or OutAs writes a last line. A method writes its first lines itself.
inline constexpr LogWording METHOD_STEP = {.szIn = "", .szOut = "", .szLeadOut = "   <=", .pTimeLine = &METHOD_TIME};
inline constexpr LogWording TEST_STEP = {
    .szIn = "in\n", .szOut = "", .szLeadIn = "      ->", .szLeadOut = "      <-", .pTimeLine = &TEST_TIME};
inline constexpr LogWording HELPER_STEP = {
    .szIn = "in\n", .szOut = "", .szLeadIn = "        -->", .szLeadOut = "        <--", .pTimeLine = &HELPER_TIME};

// Gives the verdict back, to be returned. szHow follows the word "out"; the failures have texts of their own.
BlankVerdict LogVerdict(LogScope &scope, BlankVerdict verdict, const char *szHow = "");

constexpr BlankVerdict BlankIf(bool bBlank)
{
    return bBlank ? BLANK : NOT_BLANK;
}

// The byte at offset 128, by which a page is recognised in the log; 0 for a page that has none.
int SampleByte(const ConstPage &page);

struct Job {
    ConstPage page;
    int nDpi;
    double dUser;               // BlankThreshold; in the earlier method 0.5 - BlankThreshold / 200
    std::uint32_t unRefSize;    // bytes; 0 for none
    std::uint32_t unPageNumber; // in the names of the debug images
    LogScope &scope;            // of the method

    void Dump(const char *szStep, const ConstPage &image) const;
    // A blank page is thrown away by the host, so the debug images keep it.
    void KeepBlankPage(const char *szLoggedAs) const;
};
} // namespace blank
