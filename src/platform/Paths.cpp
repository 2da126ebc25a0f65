#include "platform/Paths.h"

#include <algorithm>
#include <cctype>
#include <climits>
#include <cstdlib>
#include <dlfcn.h>
#include <fcntl.h>
#include <filesystem>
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

constexpr int APPENDING = O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC;

bool WriteAndClose(int nFile, const std::string &text)
{
    const ssize_t nWritten = write(nFile, text.data(), text.size());
    close(nFile);
    return nWritten == ssize_t(text.size());
}
} // namespace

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
    static const std::string PATH = [] {
        Dl_info info;
        char szFull[PATH_MAX];
        if (dladdr(reinterpret_cast<void *>(&LibraryPath), &info) && info.dli_fname && realpath(info.dli_fname, szFull))
            return std::string(szFull);
        return HostProgramPath(); // linked into a program, whose name need not be a path
    }();
    return PATH;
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

bool CreateFolder(const std::string &folder)
{
    const std::string path = JoinPath(folder, "");
    for (std::size_t nEnd = path.find('/', 1); nEnd != std::string::npos; nEnd = path.find('/', nEnd + 1))
        mkdir(path.substr(0, nEnd).c_str(), 0777);
    struct stat info;
    return stat(path.c_str(), &info) == 0 && S_ISDIR(info.st_mode);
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

std::optional<std::string> ReadFile(const std::string &path, std::size_t nMost)
{
    struct OpenedFile {
        const int nFile;
        ~OpenedFile() { close(nFile); }
    };
    const OpenedFile opened{open(NativePath(path).c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK)};
    struct stat info;
    if (fstat(opened.nFile, &info) != 0 || !S_ISREG(info.st_mode))
        return std::nullopt;
    std::string content(std::min(nMost, std::size_t(info.st_size)), '\0');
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

bool AppendToFile(const std::string &path, const std::string &text)
{
    const int nFile = open(NativePath(path).c_str(), APPENDING, 0666);
    return nFile >= 0 && WriteAndClose(nFile, text);
}

bool AppendToPrivateFile(const std::string &path, const std::string &text)
{
    const int nFile = open(NativePath(path).c_str(), APPENDING | O_NOFOLLOW | O_NONBLOCK, 0600);
    struct stat info;
    if (nFile < 0)
        return false;
    if (fstat(nFile, &info) != 0 || !S_ISREG(info.st_mode) || info.st_uid != geteuid() || info.st_nlink != 1) {
        close(nFile);
        return false;
    }
    return WriteAndClose(nFile, text);
}

std::FILE *OpenFile(const std::string &path, const char *szMode)
{
    return std::fopen(NativePath(path).c_str(), (std::string(szMode) + "e").c_str());
}
} // namespace platform
