// Names that people write in files and that match whatever their case. Only ASCII letters have one here: under some
// locales of a host, "I" and "i" would be different letters.
#pragma once

#include <algorithm>
#include <string_view>

namespace platform
{
// Below 0, 0 or above 0, as the one comes before the other.
inline int CompareNoCase(std::string_view first, std::string_view second)
{
    const auto lower = [](char c) { return int(c >= 'A' && c <= 'Z' ? c + ('a' - 'A') : c); };
    const std::size_t nCommon = std::min(first.size(), second.size());
    for (std::size_t i = 0; i < nCommon; ++i)
        if (const int nDifference = lower(first[i]) - lower(second[i]))
            return nDifference;
    return int(first.size() > second.size()) - int(first.size() < second.size());
}
} // namespace platform
