// With DEBUG_UPLOAD, what the detect-only exports find on a flatbed goes to the log server of the settings, if any.
#pragma once

#include "base/Log.h"
#include "image/Page.h"
#include "platform/Clock.h"

#include <span>

// The lines that the detect-only exports write about a flatbed begin with "[Interface]" and their line number.
constexpr LogForm INTERFACE_TRACE = {LOG_PLAIN, nullptr, LogHead::NONE};

// Three files, named after the time: the places, the record and the scan. A scan without pixels is not sent.
void UploadAngleLog(const platform::CalendarTime &time, std::span<const DocPlace> places, const NIDATA &ni,
                    const ConstPage &scan);
