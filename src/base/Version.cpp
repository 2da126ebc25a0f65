#include "base/Version.h"

#include "platform/System.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <cstring>
#include <string>

namespace
{
constexpr char VERSION_SOURCE[] = "Quillmarch Version:1, 4, 4, 0";
constexpr std::size_t MAX_VERSION_LENGTH = 64;

std::string DottedVersion()
{
    std::string version;
    const char *szNumbers = std::strchr(VERSION_SOURCE, ':');
    for (const char *sz = szNumbers ? szNumbers + 1 : VERSION_SOURCE; *sz; ++sz)
        if (*sz != ' ')
            version += *sz == ',' ? '.' : *sz;
    return version.substr(0, MAX_VERSION_LENGTH);
}
} // namespace

std::int32_t GetVersionString(std::int32_t nSize, char *szVersion)
{
    if (!szVersion || nSize < 1)
        return 0;
    std::memset(szVersion, 0, std::size_t(nSize));
    const std::string version = DottedVersion();
    const std::size_t nLength = std::min(version.size(), std::size_t(nSize));
    std::memcpy(szVersion, version.data(), nLength);
    return std::int32_t(nLength);
}

std::int32_t IsVersionAtLeast()
{
    constexpr std::array<unsigned, 4> REFERENCE = {1, 2, 66, 0};
    const std::string version = DottedVersion();
    std::size_t nNumbers = 0;
    for (std::size_t i = 0; i < version.size() && nNumbers < REFERENCE.size();) {
        if (!std::isdigit(static_cast<unsigned char>(version[i]))) {
            ++i;
            continue;
        }
        unsigned unNumber = 0;
        for (; i < version.size() && std::isdigit(static_cast<unsigned char>(version[i])); ++i)
            unNumber = unNumber * 10 + unsigned(version[i] - '0');
        if (unNumber != REFERENCE[nNumbers])
            return unNumber > REFERENCE[nNumbers];
        ++nNumbers;
    }
    return nNumbers > 0 ? 1 : -1;
}

char *GetOSVersionText(char *szText)
{
    const std::string name = platform::SystemName();
    if (!szText || name.empty())
        return nullptr;
    szText[name.copy(szText, OS_TEXT_SIZE - 1)] = '\0';
    return szText;
}
