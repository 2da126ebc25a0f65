// How a piece of work ends: for the caller of the library, and inside the engines.
#pragma once

#include "Quillmarch.h"

#include <cstdint>
#include <span>

// What the caller gets: 0 or an ERR_ code, and the status, which tells why or what was found.
struct Outcome {
    std::int32_t lResult = 0;
    std::int32_t lStatus = 0;

    constexpr bool Failed() const { return lResult < 0; }
    bool operator==(const Outcome &) const = default;
};

constexpr Outcome SUCCESS = {};
constexpr Outcome NO_MEMORY = {ERR_LOWMEMORY, SS_LOWMEMORY};
constexpr Outcome NO_BUFFER = {ERR_ILLEGALINPUTBUFFER, SS_ILLEGALINPUTBUFFER};
constexpr Outcome NO_RECORD = {ERR_BADVALUE, SS_BADRECORD};
constexpr Outcome FAULTED = {ERR_EXCEPTION, SS_MODULEFAILED};
constexpr Outcome BAD_DATA = {ERR_BADVALUE, SS_ILLEGALDATA};
constexpr Outcome BAD_SCAN_MODE = {ERR_BADVALUE, SS_BADSCANMODE};
constexpr Outcome BAD_BITS = {ERR_BADVALUE, SS_BITSUNSUPPORTED};
constexpr Outcome BAD_WITHOUT_COLOR = {ERR_BADVALUE, SS_COLORONLY};
constexpr Outcome BAD_KIND_OF_PAGE = {ERR_BADVALUE, SS_NOTFOUND};
constexpr Outcome UNSUPPORTED_DATA = {ERR_NOTSUPPORT, SS_ILLEGALDATA};
constexpr Outcome UNSUPPORTED_SCAN_MODE = {ERR_NOTSUPPORT, SS_BADSCANMODE};
constexpr Outcome UNSUPPORTED_BITS = {ERR_NOTSUPPORT, SS_BITSUNSUPPORTED};
constexpr Outcome UNSUPPORTED_FUNCTION = {ERR_NOTSUPPORT, SS_FUNCTIONUNSPPORTED};
constexpr Outcome MODULE_FAILED = {ERR_FAILURE, SS_MODULEFAILED};
constexpr Outcome ENGINE_FAILED = {ERR_ENGINE, SS_MODULEFAILED};
constexpr Outcome NOTHING_FOUND = {0, SS_NOTHINGFOUND};

// The messages that the engines have in common, and write into the log. Each has further ones of its own.
constexpr int MSG_SUCCESS = 1;
constexpr int MSG_NOTHINGFOUND = 2;
constexpr int MSG_BADPARAMETER = -2;
constexpr int MSG_FAILURE = -3;
constexpr int MSG_NOTSUPPORT = -4;
constexpr int MSG_LOWMEMORY = -9;
constexpr int MSG_NULLPOINTER = -10;

struct MessageOutcome {
    int nMessage;
    Outcome outcome;
};

// What a message means to the caller, by the table of the entry that got it.
constexpr Outcome OutcomeOf(int nMessage, std::span<const MessageOutcome> table, Outcome otherwise)
{
    for (const MessageOutcome &row : table)
        if (row.nMessage == nMessage)
            return row.outcome;
    return otherwise;
}
