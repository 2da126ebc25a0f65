// What a dropout was asked for and how it ended, in the log and in the name of its entry.
#pragma once

#include "base/Log.h"
#include "base/Outcome.h"

namespace dropout
{
void LogSource(const LogPlace &entry, const NIDATA &ni);
Outcome LogOutcome(const LogPlace &entry, Outcome outcome); // gives it back
} // namespace dropout
