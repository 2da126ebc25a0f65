// Files and folders. Every path that the library opens goes through here: separators of both kinds come in, and a
// drive letter is dropped, so that settings written for other systems name folders here too.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace platform
{
std::string NativePath(const std::string &path);
std::string JoinPath(const std::string &folder, const std::string &name);
std::string PathFromWide(const wchar_t *szPath); // empty when it holds what is no character

// Of the file that this code was loaded from, in full. First asked while the library is being loaded: a relative name
// would mean another file once the host changes its folder.
std::string LibraryPath();
std::string LibraryFolder(); // the same up to and with its last separator
std::string HostProgramPath();
std::string TemporaryFolder(); // ends in a separator
std::string PrivateFolder();   // in it, made for the user alone; empty where none can be made

bool IsFolder(const std::string &path);
// The names of all that it holds, in the order of their bytes on every file system. None when it cannot be read.
std::vector<std::string> ListFolder(const std::string &folder);
bool CanWriteInFolder(const std::string &folder);
bool CreateFolder(const std::string &folder);    // with the folders above it; also true when it stands already
std::uint64_t FileSize(const std::string &path); // 0 when there is none
bool EmptyFile(const std::string &path);
bool DeleteFile(const std::string &path);
// The first nMost bytes of a file, or all when it has fewer. Nothing when it cannot be read or is no ordinary file: a
// pipe could keep the caller waiting.
std::optional<std::string> ReadFile(const std::string &path, std::size_t nMost);

// Only ordinary files are written, and a limit on their size is a failure like a full disk, not the end of the process.
bool AppendToFile(const std::string &path, std::string_view text); // in one write
// Private to the user, and nothing that somebody else has put in its place.
bool AppendToPrivateFile(const std::string &path, std::string_view text);
bool WriteFile(const std::string &path, std::string_view head, std::string_view rest = {});
bool RenameFile(const std::string &path, const std::string &newPath); // in one step, over one that stands there

bool WriteQuietly(int nFile, std::string_view bytes); // the same for a file that is open; for this layer
} // namespace platform
