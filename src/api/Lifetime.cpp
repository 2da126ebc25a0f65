// The library's life in a host process: loaded, started, ended, unloaded; and the settings made around it.
#include "base/Lifetime.h"
#include "api/Modules.h"
#include "base/CrashLog.h"
#include "base/LiveBlocks.h"
#include "base/Log.h"
#include "base/Memory.h"
#include "base/ProductData.h"
#include "base/Settings.h"
#include "base/SettingsFile.h"
#include "base/Threads.h"
#include "base/Version.h"
#include "platform/FaultTrap.h"
#include "platform/Heap.h"
#include "platform/Locks.h"
#include "platform/Paths.h"
#include "platform/Process.h"
#include "platform/ThreadTeam.h"

#include <array>
#include <atomic>
#include <cstdlib>
#include <new>
#include <optional>
#include <string>

namespace
{
constexpr std::uint32_t PROCESS_DETACH = 0, PROCESS_ATTACH = 1;

constexpr char SETTINGS_SECTION[] = "Quillmarch";

std::atomic<bool> bDebugSettingsGiven{false}; // by SetDebugMode or an earlier start

std::uint32_t NormaliseDebugLevel(std::uint32_t unLevel)
{
    const std::uint32_t unLow = unLevel & 0xF;
    if (unLow == 1 || unLow == 2)
        return (unLevel & ~0xFu) | 3;
    return unLow >= 5 ? unLevel | DEBUG_ANALYSIS : unLevel;
}

std::array<char, 65> VersionText()
{
    std::array<char, 65> text = {};
    GetVersionString(text.size(), text.data());
    return text;
}

bool EndsInSeparator(const std::string &folder)
{
    return !folder.empty() && (folder.back() == '/' || folder.back() == '\\');
}

void LogPrograms()
{
    QM_LOG(LOG_BARE_TEXT, "***** App of calling Quillmarch.dll:    %s\n", platform::HostProgramPath().c_str());
    QM_LOG(LOG_BARE_TEXT, "***** Full file name of Quillmarch.dll:    %s\n", platform::LibraryPath().c_str());
}

void LogVersion()
{
    QM_LOG(LOG_BARE_TEXT, "***** Quillmarch version: %s, OpenMP=%d\n", VersionText().data(), 1);
}

void LogWrongOrder()
{
    QM_LOG(LOG_API, "Warning!!Calling in the wrong order, nQMInitializeCount=%d\n", nQMInitializeCount.load());
}

void LogMemoryUsage()
{
    if (DebugLevel & DEBUG_ANALYSIS) {
        QM_LOG(LOG_API, "Out: Current memory usage: Internal=%u, Total=%u\n", GetInternalMemoryUsage(),
               GetMemoryUsage());
        QM_LOG(LOG_API, "Out: Maximum memory usage: Internal=%u, Total=%u\n", GetPeakInternalMemoryUsage(),
               GetPeakMemoryUsage());
    }
    MemoryUsage_CurrentList();
    MemoryUsage_Clear();
}

void ReadDebugSettingsOfSystem()
{
    DebugLevel = 0;
    StoreDebugPath(DEFAULT_DEBUG_PATH);
    bDebugSettingsGiven = true;
    QM_LOG(LOG_API, "In...Set debug info.\n");
    ReadRegistryDebugSettings();
    std::uint32_t unLevel = 0;
    if (ReadRegistryValue(nullptr, "DEBUGLEVEL", &unLevel) == 0)
        DebugLevel |= unLevel;
    DebugLevel = NormaliseDebugLevel(DebugLevel);
    if (const std::string folder = DebugPath(); folder == "\\" || folder == "/")
        StoreDebugPath(DEFAULT_DEBUG_PATH);
}

bool ReadSwitch(const char *szKey)
{
    std::int32_t lValue = 0, lSize = 0;
    return ReadIniFile(SETTINGS_FILE, SETTINGS_SECTION, szKey, &lValue, &lSize, 'i') == 0 && lValue == 1;
}

// The settings file wins over the system's settings and over SetDebugMode. Returns whether it had any.
bool ReadDebugSettingsOfFile()
{
    std::uint32_t unLevel = 0;
    std::int32_t lSize = sizeof unLevel;
    const bool bLevel = ReadIniFile(SETTINGS_FILE, SETTINGS_SECTION, "DEBUGLEVEL", &unLevel, &lSize, 'x') == 0;
    if (bLevel) {
        unLevel = NormaliseDebugLevel(unLevel);
        if (unLevel != 0 && ReadSwitch("DEBUGIMAGE"))
            unLevel |= DEBUG_IMAGES;
        if (unLevel != 0 && ReadSwitch("DEBUGANALYSIS"))
            unLevel |= DEBUG_ANALYSIS;
        DebugLevel = unLevel;
    }
    const std::optional<std::string> folder = ReadIniText(SETTINGS_FILE, SETTINGS_SECTION, "DEBUGPATH");
    if (folder)
        StoreDebugPath(EndsInSeparator(*folder) ? *folder : *folder + "/");
    return bLevel || folder;
}

void Start()
{
    qmOMPSetNumThreads();
    if (!bDebugSettingsGiven)
        ReadDebugSettingsOfSystem();
    const bool bFromFile = ReadDebugSettingsOfFile();
    if (DebugLevel != 0) {
        OpenDebugFolder();
        LogPrograms();
    }
    LogVersion();
    if (bFromFile)
        QM_LOG_AS(LOG_API, "InitializeLibEx2",
                  "Read Debug settings from INI file. HasReadFromINI=%d, nDebugLevel=0x%08X, DebugPath=%s\n", 1,
                  DebugLevel.load(), DebugFile("").c_str());
    StartModules();
    IdentifyProductSetting(nullptr, nullptr, nullptr);
    QM_LOG_AS(LOG_API, "InitializeLibEx2", "Reset the algorithms and load libraries state. nQMInitializeCount = %d\n",
              nQMInitializeCount.load());
    QM_LOG_AS(LOG_STEP, "InitializeLibEx2", "Reset the algorithms (BGP, CDC, M2S, JPG, PCR, CFP) state.\n");
    ResetModules();
}

void End()
{
    EndModules();
    QM_LOG_AS(LOG_API, "TerminateLib",
              "Reset the algorithms (BGP, CDC, M2S, JPG, PCR, CFP) state. nQMInitializeCount = %d\n",
              nQMInitializeCount.load());
    QM_LOG_AS(LOG_API, "TerminateLib", "Quillmarch version: %s, OpenMP=%d\n", VersionText().data(), 1);
    ResetModules();
    ResetIniCache();
    LogMemoryUsage();
    platform::EndThreadTeam(); // it would keep a process alive whose own threads have all ended
    platform::DropKeptBlocks();
}

// A folder may be given as the path of a file in it: a last component with a "." in it is that file's name.
std::string FolderOf(const std::string &path)
{
    const std::size_t nName = path.find_last_of("/\\") + 1; // 0 when there is no separator
    const std::string name = path.substr(nName);
    const bool bFile = nName > 0 && name.find('.') != std::string::npos && name != "." && name != "..";
    const std::string folder = bFile ? path.substr(0, nName) : path;
    return folder.empty() || EndsInSeparator(folder) ? folder : folder + "/";
}
} // namespace

int32_t InitializeLibEx2(const char *, void *, int32_t, int32_t, uint32_t *punResult)
{
    if (punResult)
        *punResult = 0;
    QM_LOG(LOG_API, "In\n");
    const platform::NoCancel noCancel;
    const platform::Hold lock(platform::LOCK_LIFETIME); // who asks meanwhile waits until the library is started
    if (nQMInitializeCount == 0) {
        try {
            nQMInitializeCount = 1;
            Start();
        } catch (const std::bad_alloc &) {
            nQMInitializeCount = 0;
            return ERR_LOWMEMORY;
        }
    } else {
        ++nQMInitializeCount;
    }
    QM_LOG(LOG_API, "Check the algorithms state. nQMInitializeCount = %d\n", nQMInitializeCount.load());
    QM_LOG(LOG_API, "Out: Success, QMInitializeCount = %d, DebugLevel = 0x%X\n", nQMInitializeCount.load(),
           DebugLevel.load());
    return 0;
}

int32_t InitializeLib(const char *szReserved)
{
    return InitializeLibEx2(szReserved, nullptr, 0, 0, nullptr);
}

int32_t InitializeLibEx(const char *szReserved, uint32_t *punResult)
{
    return InitializeLibEx2(szReserved, nullptr, 0, 0, punResult);
}

int32_t TerminateLib(void)
{
    QM_LOG(LOG_API, "In: TerminateLib\n");
    const platform::NoCancel noCancel;
    const platform::Hold lock(platform::LOCK_LIFETIME);
    if (nQMInitializeCount > 0) {
        if (--nQMInitializeCount == 0)
            End();
    } else {
        LogWrongOrder();
        End();
    }
    QM_LOG(LOG_API, "Out: TerminateLib, nQMInitializeCount = %d\n", nQMInitializeCount.load());
    if (nQMInitializeCount == 0)
        QM_LOG(LOG_BARE_TEXT, "\n\n\n");
    return 0;
}

int32_t SetDebugMode(uint32_t unDebugLevel, const char *szFolder)
try {
    const bool bWasOff = DebugLevel == 0;
    QM_LOG(LOG_API, "In\n");
    DebugLevel = NormaliseDebugLevel(unDebugLevel);
    if (szFolder)
        StoreDebugPath(FolderOf(szFolder));
    if (const std::string own = platform::LibraryFolder(); DebugPath().empty())
        StoreDebugPath(platform::CanWriteInFolder(own) ? own : DEFAULT_DEBUG_PATH);
    if (DebugLevel != 0)
        OpenDebugFolder();
    bDebugSettingsGiven = true;
    if (bWasOff) {
        QM_LOG(LOG_BARE_TEXT, "***** Current Path : %s\n", platform::LibraryFolder().c_str());
        LogPrograms();
        LogVersion();
    }
    QM_LOG(LOG_API, "Out\n");
    return 0;
} catch (const std::bad_alloc &) {
    return ERR_LOWMEMORY;
}

int32_t GetQuillmarchVersion(int32_t nSize, char *szVersion)
{
    return szVersion && nSize >= 1 ? GetVersionString(nSize, szVersion) : ERR_BADVALUE;
}

int32_t IdentifyProductSetting(const char *szID, const char *szDataFile, int32_t *pStatus)
try {
    QM_LOG(LOG_API, "In: ID=0x%s, DataFile=%s\n", szID ? szID : "", szDataFile ? szDataFile : "");
    const std::int32_t lResult = GetProductData(szDataFile, szID, 0, nullptr);
    if (pStatus)
        *pStatus = lResult == ERR_BADVALUE ? SS_NOTFOUND : lResult == ERR_ENGINE ? SS_MODULEFAILED : 0;
    QM_LOG(LOG_API, "Out: Success\n");
    return 0;
} catch (const std::bad_alloc &) {
    if (pStatus)
        *pStatus = SS_LOWMEMORY;
    return 0;
}

// Called when the library is loaded into a process and before it leaves it.
std::int32_t DllMain(const void *pModule, std::uint32_t unReason, void *)
{
    QM_LOG(LOG_API, "In: hModule=%p, ulReasonCalled=%u\n", pModule, unReason);
    if (!pModule)
        return 0;
    if (unReason == PROCESS_ATTACH) {
        platform::LibraryPath(); // both are settled now: later the host may have changed its folder,
        CrashLogPath();          // or a fault may have left little to work with
        ResetModules();
    } else if (unReason == PROCESS_DETACH) {
        platform::EndThreadTeam();
        EndModulesAtUnload();
        if (nQMInitializeCount > 0)
            LogWrongOrder();
        QM_LOG(LOG_API, "Reset the algorithms (BGP, CDC, M2S, JPG, PCR, CFP) state. nQMInitializeCount = %d\n",
               nQMInitializeCount.load());
        nQMInitializeCount = 0;
        ResetModules();
        ResetIniCache();
        LogMemoryUsage();
        platform::DropKeptBlocks();
        DropEmptyCrowd();
    }
    QM_LOG(LOG_API, "Out: %d\n", 1);
    if (unReason == PROCESS_DETACH)
        QM_LOG(LOG_BARE_TEXT, "\n\n\n\n\n\n");
    return 1;
}

namespace
{
// The exit handler is registered after DllMain has made its static objects. So it runs before they are destroyed, both
// when the library is unloaded and when the process ends.
__attribute__((constructor)) void Attach()
{
    DllMain(platform::LibraryBase(), PROCESS_ATTACH, nullptr);
    std::atexit([] { DllMain(platform::LibraryBase(), PROCESS_DETACH, nullptr); });
}
} // namespace
