#include "platform/Paths.h"

#include "platform/FaultTrap.h"

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <climits>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <dirent.h>
#include <dlfcn.h>
#include <fcntl.h>
#include <filesystem>
#include <memory>
#include <sys/stat.h>
#include <unistd.h>

namespace platform
{
namespace
{
std::string ReadLink(const char *szLink)
{
    char szTarget[PATH_MAX];
    const ssize_t nLength = readlink(szLink, szTarget, sizeof szTarget);
    return nLength > 0 ? std::string(szTarget, std::size_t(nLength)) : std::string();
}

// Nothing waits for a reader: a pipe cannot be opened like this, or is found out at once.
constexpr int WRITING = O_WRONLY | O_CREAT | O_CLOEXEC | O_NONBLOCK | O_NOCTTY;

class OpenedFile
{
  public:
    OpenedFile(const std::string &path, int nFlags, mode_t mode = 0666)
        : nFile(open(NativePath(path).c_str(), nFlags, mode))
    {
    }
    OpenedFile(const OpenedFile &) = delete;
    ~OpenedFile()
    {
        if (nFile >= 0)
            close(nFile);
    }
    bool IsOrdinary() { return fstat(nFile, &info) == 0 && S_ISREG(info.st_mode); }

    const NoCancel noCancel;
    const int nFile;
    struct stat info = {};
};
} // namespace

// The system answers a write beyond the size limit, or into a pipe without a reader, with a signal that ends the
// process. It is blocked meanwhile, and taken away unless it was waiting for the host before.
bool WriteQuietly(int nFile, std::string_view bytes)
{
    sigset_t signals, before, waiting;
    sigemptyset(&signals);
    sigaddset(&signals, SIGXFSZ);
    sigaddset(&signals, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &signals, &before);
    sigpending(&waiting);
    int nError = 0;
    while (!bytes.empty() && nError == 0) {
        const ssize_t nWritten = write(nFile, bytes.data(), bytes.size());
        if (nWritten > 0)
            bytes.remove_prefix(std::size_t(nWritten));
        else if (nWritten == 0 || errno != EINTR)
            nError = nWritten == 0 ? EIO : errno;
    }
    const int nSignal = nError == EFBIG ? SIGXFSZ : nError == EPIPE ? SIGPIPE : 0;
    if (nSignal != 0 && !sigismember(&waiting, nSignal)) {
        const timespec now = {};
        sigemptyset(&signals);
        sigaddset(&signals, nSignal);
        sigtimedwait(&signals, nullptr, &now);
    }
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
    return nError == 0;
}

std::string NativePath(const std::string &path)
{
    const bool bDrive = path.size() >= 2 && path[1] == ':' && std::isalpha(static_cast<unsigned char>(path[0]));
    std::string native = bDrive ? path.substr(2) : path;
    std::replace(native.begin(), native.end(), '\\', '/');
    return native;
}

std::string JoinPath(const std::string &folder, const std::string &name)
{
    std::string path = NativePath(folder);
    if (!path.empty() && path.back() != '/')
        path += '/';
    return path + NativePath(name);
}

std::string PathFromWide(const wchar_t *szPath)
{
    // A path made of wchar_t would go through the host's locale, which may know ASCII only.
    const std::wstring_view wide = szPath;
    try {
        return std::filesystem::path(std::u32string(wide.begin(), wide.end())).string();
    } catch (const std::filesystem::filesystem_error &) {
        return {};
    }
}

std::string LibraryPath()
{
    static char szPath[PATH_MAX]; // no string: a host may call when the library's objects have been destroyed
    static const bool bFound = [] {
        Dl_info info;
        return dladdr(reinterpret_cast<void *>(&LibraryPath), &info) && info.dli_fname &&
               realpath(info.dli_fname, szPath);
    }();
    return bFound ? szPath : HostProgramPath(); // linked into a program, whose name need not be a path
}

std::string LibraryFolder()
{
    const std::string path = LibraryPath();
    return path.substr(0, path.rfind('/') + 1);
}

std::string HostProgramPath()
{
    return ReadLink("/proc/self/exe");
}

std::string TemporaryFolder()
{
    const char *szFolder = std::getenv("TMPDIR");
    return JoinPath(szFolder && *szFolder ? szFolder : "/tmp", "");
}

std::string PrivateFolder()
{
    std::string path = TemporaryFolder() + "quillmarch-" + std::to_string(geteuid());
    mkdir(path.c_str(), 0700);
    struct stat info;
    if (lstat(path.c_str(), &info) != 0 || !S_ISDIR(info.st_mode) || info.st_uid != geteuid() || (info.st_mode & 022)) {
        path += "-XXXXXX"; // somebody else has taken the name, or may write there
        if (!mkdtemp(path.data()))
            return {};
    }
    return path + '/';
}

bool IsFolder(const std::string &path)
{
    struct stat info;
    return stat(NativePath(path).c_str(), &info) == 0 && S_ISDIR(info.st_mode);
}

std::vector<std::string> ListFolder(const std::string &folder)
{
    const NoCancel noCancel;
    // Not std::filesystem::directory_iterator, which ends the process when it has no memory for a name.
    const auto closeFolder = [](DIR *pFolder) { closedir(pFolder); };
    const std::unique_ptr<DIR, decltype(closeFolder)> opened(opendir(NativePath(folder).c_str()));
    if (!opened)
        return {};
    std::vector<std::string> names;
    for (errno = 0; const dirent *pEntry = readdir(opened.get()); errno = 0)
        if (const std::string_view name = pEntry->d_name; name != "." && name != "..")
            names.emplace_back(name);
    if (errno != 0)
        return {};
    std::ranges::sort(names);
    return names;
}

bool CanWriteInFolder(const std::string &folder)
{
    return faccessat(AT_FDCWD, NativePath(folder).c_str(), W_OK | X_OK, AT_EACCESS) == 0;
}

bool CreateFolder(const std::string &folder)
{
    const std::string path = JoinPath(folder, "");
    for (std::size_t nEnd = path.find('/', 1); nEnd != std::string::npos; nEnd = path.find('/', nEnd + 1))
        mkdir(path.substr(0, nEnd).c_str(), 0777);
    return IsFolder(path);
}

std::uint64_t FileSize(const std::string &path)
{
    struct stat info;
    return stat(NativePath(path).c_str(), &info) == 0 ? std::uint64_t(info.st_size) : 0;
}

bool EmptyFile(const std::string &path)
{
    return truncate(NativePath(path).c_str(), 0) == 0;
}

bool DeleteFile(const std::string &path)
{
    return unlink(NativePath(path).c_str()) == 0;
}

std::optional<std::string> ReadFile(const std::string &path, std::size_t nMost)
{
    OpenedFile opened(path, O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOCTTY);
    if (!opened.IsOrdinary())
        return std::nullopt;
    std::string content(std::min(nMost, std::size_t(opened.info.st_size)), '\0');
    std::size_t nRead = 0;
    while (nRead < content.size()) {
        const ssize_t nPart = read(opened.nFile, content.data() + nRead, content.size() - nRead);
        if (nPart <= 0)
            break;
        nRead += std::size_t(nPart);
    }
    content.resize(nRead);
    return content;
}

bool AppendToFile(const std::string &path, std::string_view text)
{
    OpenedFile opened(path, WRITING | O_APPEND);
    return opened.IsOrdinary() && WriteQuietly(opened.nFile, text);
}

bool AppendToPrivateFile(const std::string &path, std::string_view text)
{
    OpenedFile opened(path, WRITING | O_APPEND | O_NOFOLLOW, 0600);
    return opened.IsOrdinary() && opened.info.st_uid == geteuid() && opened.info.st_nlink == 1 &&
           WriteQuietly(opened.nFile, text);
}

bool WriteFile(const std::string &path, std::string_view head, std::string_view rest)
{
    OpenedFile opened(path, WRITING | O_TRUNC);
    return opened.IsOrdinary() && WriteQuietly(opened.nFile, head) && WriteQuietly(opened.nFile, rest);
}

bool RenameFile(const std::string &path, const std::string &newPath)
{
    return std::rename(NativePath(path).c_str(), NativePath(newPath).c_str()) == 0;
}
} // namespace platform
