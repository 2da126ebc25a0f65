/*
 * Copies QM_VERSION and the system's name into the caller's buffers, and compares the version with
 * a fixed one.
 */
#include "base/Version.h"

#include "platform/System.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstring>
#include <string>

std::int32_t GetVersionString(std::int32_t nSize, char *szVersion)
{
    if (!szVersion || nSize < 1)
        return 0;
    std::memset(szVersion, 0, std::size_t(nSize));
    const std::size_t nLength = std::min(std::strlen(QM_VERSION), std::size_t(nSize));
    std::memcpy(szVersion, QM_VERSION, nLength);
    return std::int32_t(nLength);
}

std::int32_t IsVersionAtLeast()
{
    constexpr std::array REFERENCE = {1, 2, 66, 0};
    std::array<int, 4> version = {};
    std::sscanf(QM_VERSION, "%d.%d.%d.%d", &version[0], &version[1], &version[2], &version[3]);
    return version >= REFERENCE;
}

char *GetOSVersionText(char *szText)
{
    const std::string name = platform::SystemName();
    if (!szText || name.empty())
        return nullptr;
    // At most 255 characters are copied, which leaves the last place for the zero.
    szText[name.copy(szText, OS_TEXT_SIZE - 1)] = '\0';
    return szText;
}
