// Switches the debug log on for a test, in a folder of its own.
#pragma once

#include "base/Log.h"
#include "support/Files.h"

#include <string>

class DebugLog
{
  public:
    explicit DebugLog(std::uint32_t unLevel) : m_unLevelBefore(DebugLevel), m_pathBefore(DebugPath())
    {
        StoreDebugPath(m_folder.Path());
        DebugLevel = unLevel;
    }
    DebugLog(const DebugLog &) = delete;
    ~DebugLog()
    {
        DebugLevel = m_unLevelBefore;
        StoreDebugPath(m_pathBefore);
    }
    std::string Text(const std::string &name = "DebugLog.Log") const { return ReadFile(m_folder.File(name)); }
    const std::string &Folder() const { return m_folder.Path(); }

  private:
    TestFolder m_folder;
    std::uint32_t m_unLevelBefore;
    std::string m_pathBefore;
};
