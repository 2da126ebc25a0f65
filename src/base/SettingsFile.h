// Finds the settings files. Quillmarch.ini is looked for in the folder of SetQuillmarchINIPath, where it was last
// found, in the library's folder and in the current one; it is read once and kept until ResetIniCache. Others are
// looked for in the library's folder and under the name as it is, and read each time.
#pragma once

#include "base/IniFile.h"

#include <memory>
#include <string>

constexpr char SETTINGS_FILE[] = "Quillmarch.ini";

bool IsDefaultFile(const std::string &name);
std::shared_ptr<const IniFile> OpenSettingsFile(const std::string &name); // null when there is none
