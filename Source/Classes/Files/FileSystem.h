#pragma once

#include "Classes/Core/Json.h"
#include "Classes/Core/String.h"
#include "Classes/Files/Flags.h"
#include "Classes/Files/Path.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <string_view>
#include <vector>

namespace BrelkEngine {

class Stream;

enum FileKind { FILE_NONE = 0, FILE_FILE = 1, FILE_FOLDER = 2 };

/// A FileKind: what lies at that path on disk or, with `searchPackages`, in a mounted package. A URL is downloaded into
/// the web cache. To find out whether something can be loaded, use CanReadFile().
int FileType(const WString& path, bool searchPackages = true);

/// Whether ReadFile() finds the file, which may lie beside the program. Built-in files do not count.
bool CanReadFile(const WString& path);

/// In bytes; 0 when there is no such file, -1 when it cannot be examined.
int64_t FileSize(const WString& path, bool searchPackages = true);

/// Seconds since 1970; 0 when there is no such file. A package entry has the time of its package.
int64_t FileTime(const WString& path, bool searchPackages = true);
bool SetFileTime(const WString& path, int64_t time);

/// As FileTime(), in nanoseconds, which tell two saves within one second apart.
int64_t ExactFileTime(const WString& path, bool searchPackages = true);

/// Permission and type bits, or -1.
int GetFileMode(const WString& path);
bool SetFileMode(const WString& path, int mode);

/// Hidden means a name that starts with a dot, or one listed in the folder's ".hidden" file, as file managers have it.
/// HideFile() and UnhideFile() edit that list and never rename, so a dot file cannot be unhidden.
bool FileHidden(const WString& path);
bool HideFile(const WString& path);
bool UnhideFile(const WString& path);

/// True when the folder exists on disk afterwards. One that differs only in letter case will do.
bool CreateDir(const WString& path, bool recursive = false);

/// Removes links without following them.
bool DeleteDir(const WString& path, bool recursive = false);

/// The destination must already be a folder. The source may lie in a package.
bool CopyDir(const WString& source, const WString& destination, bool recursive = true);

/// The names in a folder, sorted without regard to letter case. `searchPackages` is as for FileType().
std::vector<WString> LoadDir(const WString& path, bool searchPackages = true);

/// Creates the file, or empties it.
bool CreateFile(const WString& path);
bool DeleteFile(const WString& path);

/// Copies anything that ReadFile() opens. Raises RuntimeError when both paths name one file.
bool CopyFile(const WString& source, const WString& destination, int flags = SAVE_DEFAULT);

/// Files or folders, within one volume. Replaces a file of the new name.
bool RenameFile(const WString& oldPath, const WString& newPath);
bool MoveFile(const WString& oldPath, const WString& newPath);

/// The full path of a file of that name, in any letter case, anywhere below the current folder or else the program's;
/// or empty. Both are indexed once and not watched. It may well be another file than the one that was meant, so use
/// what it finds, but never save its path.
WString FindFile(const WString& name);
void ClearFileIndex();
bool RebuildFileIndex();

/// Opens for reading, or gives null. Looks in the web cache (for a URL), on disk (exactly, then in any letter case), in
/// the mounted packages, beside the program (for a path below the current folder) and among the built-in files.
std::shared_ptr<Stream> ReadFile(const WString& path, int flags = LOAD_DEFAULT);

/// Creates or empties the file at once. Documents and settings are written with SaveFile() instead.
std::shared_ptr<Stream> WriteFile(const WString& path);

/// Opens for reading and writing, keeping the contents. Creates a missing file.
std::shared_ptr<Stream> OpenFile(const WString& path);

/// A flag for saving and copying to a file that the user did not name: a link that leaves its folder is replaced, and
/// not followed.
constexpr int SAVE_IN_FOLDER = 0x10000;

/// The atomic save: writes a temporary file and renames it, so any failure leaves the old file whole.
/// Gives false on failure and prints nothing. An existing file keeps its permissions, and a link its target.
bool SaveFile(const WString& path, const void* data, uint64_t size);
bool SaveFile(const WString& path, std::string_view bytes, int flags = SAVE_DEFAULT);

/// As above; `write` gets a stream that carries `path`, and abandons the save by returning false or throwing.
bool SaveFile(const WString& path, const std::function<bool(const std::shared_ptr<Stream>&)>& write,
              int flags = SAVE_DEFAULT);

/// Why the last atomic save of this thread failed, such as "No space left on device", and forgets it. Empty when it did
/// not fail, or when what was to be saved could not be encoded.
WString TakeSaveError();

/// True for the temporary name of a save in progress.
bool IsTemporarySaveFile(const WString& path);

/// The whole file in a new block, which FreeFileMemory() releases, and its size. Null for a missing or empty file.
void* LoadFileToMemory(const WString& path, uint64_t& size);
void FreeFileMemory(void* block);

/// Every byte of the file; empty when it cannot be opened.
String LoadString(const WString& path);

/// The text up to the first zero: UTF-16 after the mark FF FE, else UTF-8.
WString LoadWString(const WString& path);

/// Null when the file is missing or does not parse, false when it does not start with "{" or "[". Prints nothing.
Json LoadJson(const WString& path, int flags = LOAD_DEFAULT);
Json LoadJson(const std::shared_ptr<Stream>& stream);

/// UTF-8, indented with tabs. Throws the JSON library's error for a string that is not valid UTF-8.
bool SaveJson(const Json& value, const WString& path, int flags = SAVE_DEFAULT);
bool SaveJson(const Json& value, const std::shared_ptr<Stream>& stream);

} // namespace BrelkEngine
