#pragma once

#include "Classes/Core/String.h"

#include <optional>
#include <string>
#include <vector>

// Shared by the file functions of this folder.

namespace BrelkEngine {

/// The path as the operating system takes it. Empty, which names nothing, when it holds a zero.
std::string DiskPath(const WString& path);

/// The reverse. On disk a backslash is part of a name, and stays so.
WString FromDiskPath(const std::string& path);

/// The disk path of the file or folder that `path` names, exactly or else in another letter case.
std::optional<std::string> FindOnDisk(const WString& path);
std::optional<std::string> FindDiskFile(const WString& path);
std::optional<std::string> FindDiskFolder(const WString& path);

/// For writing, renaming and deleting: the last name counts as it stands, but its folder may be in another letter case.
std::string DiskPathInFolder(const WString& path);

/// Makes all levels that are missing, also beside folders that differ only in letter case.
bool CreateExactDir(const WString& path);

/// The same place beside the program, for a path below the current folder.
std::optional<WString> PathBesideProgram(const WString& path);

/// With links resolved, as far as the path exists; also a last one that leads to no file.
WString RealPath(const WString& path);

/// The names between separators, without empty ones.
std::vector<WString> SplitPath(const WString& path);

/// `folder` and `name` with one separator between them; `name` alone when `folder` is empty.
WString JoinPath(const WString& folder, const WString& name);

/// The rest of `path` below `folder`, without a leading separator. Both are absolute.
std::optional<WString> PathBelow(const WString& path, const WString& folder);

} // namespace BrelkEngine
