#include "platform/UserValues.h"

#include "platform/Paths.h"
#include "platform/Text.h"

#include <cstdlib>
#include <sstream>

namespace platform
{
namespace
{
constexpr char FILE_NAME[] = "quillmarch.conf";
constexpr std::size_t MAX_SIZE = 1 << 20; // bytes that are looked at

std::string EnvironmentFolder(const char *szVariable)
{
    const char *szFolder = std::getenv(szVariable);
    return szFolder && *szFolder == '/' ? szFolder : "";
}
} // namespace

std::string MachineValues()
{
    return JoinPath("/etc", FILE_NAME);
}

std::string UserValues()
{
    const std::string settings = EnvironmentFolder("XDG_CONFIG_HOME");
    const std::string home = EnvironmentFolder("HOME");
    if (!settings.empty())
        return JoinPath(settings, FILE_NAME);
    return home.empty() ? "" : JoinPath(JoinPath(home, ".config"), FILE_NAME);
}

std::optional<std::string> ReadValue(const std::string &where, const std::string &subkey, const std::string &name)
{
    std::istringstream lines(ReadFile(where, MAX_SIZE).value_or(""));
    bool bInSubkey = subkey.empty();
    for (std::string line; std::getline(lines, line);) {
        if (line.ends_with('\r'))
            line.pop_back();
        if (line.starts_with('[') && line.ends_with(']'))
            bInSubkey = !subkey.empty() && CompareNoCase(line, "[" + subkey + "]") == 0;
        else if (const std::size_t nEqual = line.find('=');
                 bInSubkey && nEqual != line.npos && CompareNoCase(line.substr(0, nEqual), name) == 0)
            return line.substr(nEqual + 1);
    }
    return std::nullopt;
}
} // namespace platform
