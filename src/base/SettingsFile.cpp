#include "base/SettingsFile.h"

#include "base/Log.h"
#include "base/Settings.h"
#include "platform/Locks.h"
#include "platform/Paths.h"
#include "platform/Text.h"
#include "Quillmarch.h"

#include <filesystem>

namespace
{
constexpr std::size_t MAX_SIZE = 4 << 20; // bytes; no person writes so many settings

using Ini = std::shared_ptr<const IniFile>;

struct DefaultFile {
    std::string folder; // the caller's
    std::string path;   // where the file was found before
    Ini copy;
};
// Made before everything else, so that it goes last: the library's way out resets it.
__attribute__((init_priority(101))) DefaultFile defaultFile;

Ini Open(const std::string &path)
{
    std::optional<std::string> text = platform::ReadFile(path, MAX_SIZE + 1);
    if (!text || text->size() > MAX_SIZE) {
        QM_LOG(LOG_DETAIL, "Open INI file failed! Try next. Path=%s\n", path.c_str());
        return nullptr;
    }
    QM_LOG(LOG_DETAIL, "Open INI file succeed! Path=%s\n", path.c_str());
    return std::make_shared<IniFile>(std::move(*text));
}

Ini FindDefault()
{
    Ini ini;
    std::string path;
    if (!defaultFile.folder.empty())
        ini = Open(path = platform::JoinPath(defaultFile.folder, SETTINGS_FILE));
    if (!ini && !defaultFile.path.empty()) {
        ini = Open(path = defaultFile.path);
        if (!ini)
            defaultFile.path.clear();
    }
    if (!ini)
        ini = Open(path = platform::JoinPath(platform::LibraryFolder(), SETTINGS_FILE));
    if (!ini)
        ini = Open(path = SETTINGS_FILE);
    std::error_code ignored;
    if (ini && defaultFile.path.empty())
        defaultFile.path = std::filesystem::absolute(path, ignored);
    return ini;
}

Ini OpenDefault()
{
    const platform::Hold lock(platform::LOCK_SETTINGS);
    if (defaultFile.copy)
        return defaultFile.copy;
    const Ini ini = FindDefault();
    if (ini && !ini->IsEmpty()) { // an empty one may be about to be written
        defaultFile.copy = ini;
        QM_LOG(LOG_DETAIL, "Load INI file into memory succeed!\n");
    }
    return ini;
}
} // namespace

bool IsDefaultFile(const std::string &name)
{
    return platform::CompareNoCase(name, SETTINGS_FILE) == 0;
}

Ini OpenSettingsFile(const std::string &name)
{
    if (IsDefaultFile(name))
        return OpenDefault();
    const Ini ini = Open(platform::JoinPath(platform::LibraryFolder(), name));
    return ini ? ini : Open(name);
}

void ResetIniCache()
{
    const platform::Hold lock(platform::LOCK_SETTINGS);
    defaultFile.copy.reset();
}

void SetQuillmarchINIPath(const char *szFolder)
{
    const std::string_view NAME = SETTINGS_FILE;
    std::string folder = szFolder ? szFolder : "";
    // A path to the file itself names its folder.
    if (folder.size() > NAME.size() && platform::CompareNoCase(folder.substr(folder.size() - NAME.size()), NAME) == 0)
        folder.resize(folder.size() - NAME.size());
    const platform::Hold lock(platform::LOCK_SETTINGS);
    defaultFile.folder = std::move(folder);
}

void SetAndroidAssetManager() {}
