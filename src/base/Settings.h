// The library's settings: the file Quillmarch.ini with a section for each scanner model and one, [Quillmarch], for all,
// and a few values that the user or the machine's administrator has set (platform/UserValues.h). Where the file is
// looked for stands in base/SettingsFile.h, how it is written in base/IniFile.h.
#pragma once

#include "platform/UserValues.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// How modules read their tuning values: szModel's section first, then the section that it names as its "ModelSeries",
// then [Quillmarch]. szModel is NIDATA.Model, whose final zero may be missing, or null. Values are read as 32 bits.
std::optional<std::int32_t> ReadScannerSettings(const char *szModel, const char *szKey);

// One value of a settings file; szFile is "Quillmarch.ini" or the name or path of another. Without a section the whole
// file is searched; without a key the call says whether the section is there, and without both whether the file is.
// cType 'i': std::int32_t, decimal. 'x': std::uint32_t, decimal or behind 0x hexadecimal; *pnSize must be 4. 's': text;
// *pnSize is the size of the buffer with room for the final zero, and then the length of the text, cut to fit.
// 0, SS_NOTFOUND, ERR_BADVALUE for bad arguments, ERR_ENGINE when there is no such file.
std::int32_t ReadIniFile(const char *szFile, const char *szSection, const char *szKey, void *pValue,
                         std::int32_t *pnSize, char cType);

// A text of any length, such as a folder, which must not be cut. Nothing when it is missing or empty.
std::optional<std::string> ReadIniText(const std::string &file, std::string_view section, std::string_view key);

void ResetIniCache(); // the next look-up reads Quillmarch.ini again

// A number that the user has set, under a subkey or, with null, under none. 0 when it is there, else *punValue is 0.
std::int32_t ReadRegistryValue(const char *szSubkey, const char *szName, std::uint32_t *punValue);

// Adds the machine's DEBUGLEVEL to DebugLevel; when there is one, SAVEPATH becomes the debug folder. Always 0.
std::int32_t ReadRegistryDebugSettings(const std::string &where = platform::MachineValues());

// Takes the folder as it is, or with null keeps the one that stands, and makes it while debugging is on.
void SetDebugPath(const char *szFolder);
void SetDebugLevelAndPath(std::uint32_t unLevel, const char *szFolder);

// The library's own folder, with a separator at its end. Returns its length; 0 when the buffer is too small for it,
// since cut short it would name another folder. platform::LibraryFolder gives the same as a std::string.
std::int32_t GetCurrentPath(std::int32_t nSize, char *szFolder);
