/*
 * Looks up settings in INI files and in the values the platform keeps for a user, and sets the
 * level and folder of the debug log. ReadIniFile checks the name and opens the file, Read checks
 * the arguments and the section, and ReadKey converts the value by its type letter.
 * ReadScannerSettings instead tries several sections in turn. DebugLevel and the stored debug path
 * are the state that outlives a call here.
 */
#include "base/Settings.h"

#include "base/Log.h"
#include "base/SettingsFile.h"
#include "platform/Paths.h"
#include "Quillmarch.h"

#include <cstring>

namespace
{
constexpr std::size_t MAX_NAME = 259; // of a settings file
constexpr std::uint32_t LOG_MODULE_FILE = 0x8000000B, LOG_MATCH = 0x8000000F;

using Section = std::optional<std::string_view>;

// An empty name passes, as ReadIniFile puts SETTINGS_FILE in its place.
bool IsFileName(const char *szFile)
{
    if (!szFile)
        QM_LOG(LOG_API, "Error!! Wrong input filename. fileName=%s.\n", "(null)");
    else if (std::strlen(szFile) > MAX_NAME)
        QM_LOG(LOG_API, "Error!! Wrong input filename, filename is too long. fileName=%s.\n", szFile);
    else
        return true;
    return false;
}

void LogRequest(const std::string &file, const char *szSection, const char *szKey, char cType)
{
    QM_LOG(LOG_DETAIL, "In: nInputFileIsDefault=%d, pInputFileName=%s\n", IsDefaultFile(file), file.c_str());
    // Null names are skipped, since %s needs a string.
    if (szSection)
        QM_LOG(LOG_DETAIL, "In: sectionName=%s\n", szSection);
    if (szKey)
        QM_LOG(LOG_DETAIL, "In: keyName=%s, cType=%c\n", szKey, cType);
}

// A key needs room for its value; without one, only whole files and sections can be asked for.
bool AreSound(const char *szSection, const char *szKey, const void *pValue, const std::int32_t *pnSize, char cType)
{
    // A key may be looked for without a section if a type is given. With a section, a zero type
    // gets through, and ReadKey deals with it.
    if (szKey)
        return pValue && pnSize && (szSection || cType);
    return szSection || (!pValue && !pnSize && !cType);
}

template <class T> bool Store(const std::optional<T> &value, void *pValue)
{
    // Without a value pValue keeps what it held.
    if (value)
        std::memcpy(pValue, &*value, sizeof(T));
    return value.has_value();
}

bool StoreText(const std::optional<std::string_view> &text, char *szText, std::int32_t *pnSize)
{
    // There must be room for one character and the zero. On entry *pnSize is the room, on return
    // the length without the zero: with 8, a text of 11 characters is cut to 7 and still counts as
    // found. The caller has to set it again before the next call.
    if (!text || *pnSize < 2)
        return false;
    *pnSize = std::int32_t(text->copy(szText, std::size_t(*pnSize) - 1));
    szText[*pnSize] = 0;
    return true;
}

std::int32_t ReadKey(const IniFile &ini, Section section, const char *szKey, void *pValue, std::int32_t *pnSize,
                     char cType)
{
    bool bFound;
    // Writes four bytes without looking at *pnSize, then reports 4, so the caller must provide
    // that room.
    if (cType == 'i') {
        bFound = Store(ini.Find(section, szKey, IniNumber), pValue);
        if (bFound)
            *pnSize = 4;
    } else if (cType == 'x' && *pnSize == 4) {
        // Here *pnSize must already be 4. Another size ends in the HasKey branch, with
        // ERR_BADVALUE if the key exists and SS_NOTFOUND if not.
        bFound = Store(ini.Find(section, szKey, IniUnsigned), pValue);
    } else if (cType == 's') {
        bFound = StoreText(ini.Find(section, szKey, IniText), static_cast<char *>(pValue), pnSize);
    } else if (ini.HasKey(section, szKey)) {
        QM_LOG(LOG_API, "Using the wrong parameter.\n");
        return ERR_BADVALUE;
    } else {
        bFound = false;
    }
    return bFound ? 0 : SS_NOTFOUND;
}

std::int32_t Read(const IniFile &ini, const char *szSection, const char *szKey, void *pValue, std::int32_t *pnSize,
                  char cType)
{
    if (!AreSound(szSection, szKey, pValue, pnSize, cType)) {
        QM_LOG(LOG_API, "Wrong input argv, Out=%d.\n", ERR_BADVALUE);
        return ERR_BADVALUE;
    }
    if (szSection && !ini.HasSection(szSection))
        return SS_NOTFOUND;
    if (szSection)
        QM_LOG(LOG_MATCH, "[Section, pStrTag]=%s, nLength=%d\n", szSection, int(std::strlen(szSection)));
    // Only the file or the section was asked for, and it has been found by now.
    if (!szKey)
        return 0;
    // A null section becomes an empty optional, because a string_view cannot be made from a null
    // pointer.
    const std::int32_t lOut = ReadKey(ini, szSection ? Section(szSection) : std::nullopt, szKey, pValue, pnSize, cType);
    if (lOut == 0)
        QM_LOG(LOG_MATCH, "[Key, pStrTag]=%s, nLength=%d\n", szKey, int(std::strlen(szKey)));
    return lOut;
}

std::optional<std::int32_t> FindScannerSetting(const IniFile &ini, std::string_view model, const char *szKey)
{
    std::optional<std::int32_t> value;
    if (!model.empty()) {
        // The model's own section comes first, then the one its ModelSeries entry names. That
        // section is not asked for a series in turn.
        value = ini.Find(model, szKey, IniNumber);
        if (!value)
            if (const auto series = ini.Find(model, "ModelSeries", IniText))
                value = ini.Find(*series, szKey, IniNumber);
    }
    // Tests whether there is a value, not the number, so a 0 set for the model wins over the
    // general section.
    return value ? value : ini.Find("Quillmarch", szKey, IniNumber);
}

// The model text of a record may lack its final zero.
std::string ModelText(const char *szModel)
{
    return szModel ? std::string(szModel, strnlen(szModel, sizeof(NIDATA::Model))) : std::string();
}
} // namespace

std::int32_t ReadIniFile(const char *szFile, const char *szSection, const char *szKey, void *pValue,
                         std::int32_t *pnSize, char cType)
{
    // Must come first, as the lines below read *szFile.
    if (!IsFileName(szFile))
        return ERR_BADVALUE;
    if (!*szFile)
        QM_LOG(LOG_API, "Warning!! No INI filename! Use default name. Original fileName=%s.\n", szFile);
    if (!szSection && !szKey)
        QM_LOG(LOG_DETAIL, "Check INI existed.\n");
    const std::string file = *szFile ? szFile : SETTINGS_FILE;
    LogRequest(file, szSection, szKey, cType);
    const std::shared_ptr<const IniFile> ini = OpenSettingsFile(file);
    if (!ini)
        QM_LOG(LOG_DETAIL, "Open INI file failed and can't get current path! Out=%d.\n", ERR_ENGINE);
    // ERR_ENGINE tells that the file could not be opened, SS_NOTFOUND that it was but lacks the
    // section or key.
    const std::int32_t lOut = ini ? Read(*ini, szSection, szKey, pValue, pnSize, cType) : ERR_ENGINE;
    QM_LOG(LOG_DETAIL, "Out: lOut=%d, nDoGetSection=%d, nDoGetKey=%d\n", lOut, szSection != nullptr, szKey != nullptr);
    return lOut;
}

std::optional<std::string> ReadIniText(const std::string &file, std::string_view section, std::string_view key)
{
    const std::shared_ptr<const IniFile> ini = OpenSettingsFile(file);
    const std::optional<std::string_view> text = ini ? ini->Find(section, key, IniText) : std::nullopt;
    // Copied into a string, because a view must not outlast the text it points to, and ini is let
    // go on return.
    return text ? std::optional<std::string>(*text) : std::nullopt;
}

std::optional<std::int32_t> ReadScannerSettings(const char *szModel, const char *szKey)
{
    const std::string model = ModelText(szModel);
    QM_LOG(LOG_DETAIL, "In: strFileName=%s, strPIDVID=%s, strKeyName=%s, cType=%c\n", SETTINGS_FILE, model.c_str(),
           szKey, 'i');
    const std::shared_ptr<const IniFile> ini = OpenSettingsFile(SETTINGS_FILE);
    const std::optional<std::int32_t> value = ini ? FindScannerSetting(*ini, model, szKey) : std::nullopt;
    if (!value) {
        // The two causes differ only in the log. The caller gets an empty optional for both.
        const std::int32_t lOut = ini ? SS_NOTFOUND : ERR_ENGINE;
        QM_LOG(LOG_DETAIL, "Out: lOut=%d, strPIDVID=%s, strKeyName=%s, cType=%c, nDoGetKey=%d\n", lOut, model.c_str(),
               szKey, 'i', 0);
        return std::nullopt;
    }
    QM_LOG(LOG_ENGINE, "Out: lOut=%d, strPIDVID=%s, strKeyName=%s, cType=%c, nDoGetKey=%d, nKeyValue=%d\n", 0,
           model.c_str(), szKey, 'i', 1, *value);
    return value;
}

std::int32_t ReadRegistryValue(const char *szSubkey, const char *szName, std::uint32_t *punValue)
{
    // ModelText limits the subkey to the size of NIDATA::Model. *punValue is written in either
    // case, with 0 on failure, so only the result tells a missing value from a stored 0.
    const std::optional<std::string> text = platform::ReadValue(platform::UserValues(), ModelText(szSubkey), szName);
    const std::optional<std::uint32_t> value = text ? IniUnsigned(*text) : std::nullopt;
    *punValue = value.value_or(0);
    return value ? 0 : SS_NOTFOUND;
}

std::int32_t ReadRegistryDebugSettings(const std::string &where)
{
    // A level that yields no number counts as 0, and then neither the level nor the path is
    // changed.
    const std::uint32_t unLevel = IniUnsigned(platform::ReadValue(where, "", "DEBUGLEVEL").value_or("")).value_or(0);
    if (unLevel == 0)
        return 0;
    // Adds to the bits already set, so 1 and 4 give 5, while SetDebugLevelAndPath replaces the
    // level.
    DebugLevel |= unLevel;
    const std::string folder = platform::ReadValue(where, "", "SAVEPATH").value_or("");
    // Stored with a final separator, so /tmp/scan becomes /tmp/scan/. SetDebugPath stores its
    // folder as given.
    if (!folder.empty())
        StoreDebugPath(folder.ends_with('/') || folder.ends_with('\\') ? folder : folder + "/");
    return 0;
}

void SetDebugPath(const char *szFolder)
{
    // Null keeps the present path, whose folder is still created below if logging is on.
    if (szFolder)
        StoreDebugPath(szFolder);
    if (IsLogging() && !DebugPath().empty())
        platform::CreateFolder(DebugFile(""));
}

void SetDebugLevelAndPath(std::uint32_t unLevel, const char *szFolder)
{
    // Set before the path, so that SetDebugPath asks IsLogging with the new level in place.
    DebugLevel = unLevel;
    SetDebugPath(szFolder);
}

std::int32_t GetCurrentPath(std::int32_t nSize, char *szFolder)
{
    QM_LOG(LOG_DETAIL, "In: dwSize=%d, strPath=%p\n", nSize, static_cast<void *>(szFolder));
    if (!szFolder || nSize < 1)
        return 0;
    QM_LOG(LOG_MODULE_FILE, "Got module filename: %s\n", platform::LibraryPath().c_str());
    const std::string folder = platform::LibraryFolder();
    // A folder that does not fit together with its zero is dropped, not cut: ten characters need
    // nSize 11, and with 10 the text is empty and the result 0.
    const std::size_t nLength = folder.size() < std::size_t(nSize) ? folder.size() : 0;
    szFolder[folder.copy(szFolder, nLength)] = 0;
    QM_LOG(LOG_DETAIL, "Out: %d, strPath=%s\n", int(nLength), szFolder);
    return std::int32_t(nLength);
}
