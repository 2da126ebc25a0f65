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

using Path = char[4096]; // no string, whose memory would stay when the library is unloaded

struct DefaultFile {
    Path szFolder = ""; // the caller's
    Path szPath = "";   // where the file was found before
    Ini copy = nullptr;
};

// Never destroyed: a host's own static object may start the library when the library's objects are gone.
union Undestroyed {
    DefaultFile file;
    constexpr Undestroyed() : file() {}
    ~Undestroyed() {}
};
constinit Undestroyed undestroyed;
constinit DefaultFile &defaultFile = undestroyed.file;

// One that is too long names no file.
void StorePath(Path &szPath, std::string_view path)
{
    szPath[path.size() < sizeof szPath ? path.copy(szPath, path.size()) : 0] = 0;
}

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
    if (*defaultFile.szFolder)
        ini = Open(path = platform::JoinPath(defaultFile.szFolder, SETTINGS_FILE));
    if (!ini && *defaultFile.szPath) {
        ini = Open(path = defaultFile.szPath);
        if (!ini)
            *defaultFile.szPath = 0;
    }
    if (!ini)
        ini = Open(path = platform::JoinPath(platform::LibraryFolder(), SETTINGS_FILE));
    if (!ini)
        ini = Open(path = SETTINGS_FILE);
    std::error_code ignored;
    if (ini && !*defaultFile.szPath) {
        StorePath(defaultFile.szPath, std::filesystem::absolute(path, ignored).native());
        QM_LOG(LOG_DETAIL, "Open %s file succeed! File=%s\n", SETTINGS_FILE, defaultFile.szPath);
    }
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
    } else if (ini) {
        // The file is empty. No allocation has failed, though the log says so.
        QM_LOG(LOG_DETAIL, "Warning!!Allocate buffer failed! Load Ini into memory failed!\n");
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
    std::string_view folder = szFolder ? szFolder : "";
    // A path to the file itself names its folder.
    if (folder.size() > NAME.size() && platform::CompareNoCase(folder.substr(folder.size() - NAME.size()), NAME) == 0)
        folder.remove_suffix(NAME.size());
    const platform::Hold lock(platform::LOCK_SETTINGS);
    StorePath(defaultFile.szFolder, folder);
}

void SetAndroidAssetManager() {}
