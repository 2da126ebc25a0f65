// From the block that an engine's Search answers with to the caller's list.
#pragma once

#include "base/Log.h"
#include "base/Outcome.h"

namespace barcode
{
constexpr LogForm PLAIN = {LOG_PLAIN, nullptr, LogHead::NONE};

// *ppList is used again, and stays as it is after a failure. A block that ends before its counts say is like a crash
// of the engine: a success without a list.
Outcome ConvertResults(std::span<const std::uint8_t> block, BarcodeResultList **ppList);
} // namespace barcode
