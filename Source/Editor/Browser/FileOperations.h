#pragma once

#include "Editor/Browser/FilePath.h"

#include <functional>

// What the asset browser does to files. Each operation asks before it changes anything and prints its failures.

namespace BrelkEngine::Editor {

enum class FileOutcome {
    Done,
    Declined, ///< by the user
    Failed,   ///< or there was nothing to do
};

/// Moves a file into a folder on disk, or extracts it there when it lies in a package.
FileOutcome MoveFileTo(const FilePath& file, const WString& folder);

/// Moves a folder into another, merging it with one of the same name. What cannot be moved stays where it was.
FileOutcome MoveFolderTo(const WString& source, const WString& folder);

/// Copies a file or folder on disk into a folder. Asks only before overwriting.
FileOutcome CopyInto(const WString& source, const WString& folder);

/// Whether `destination` is a folder and, with `recursive`, has every folder that `source` has below it.
bool FolderTreeExists(const WString& source, const WString& destination, bool recursive);

/// Visits every file below a folder, which lies in `package` when one is given, in the order of their names. With
/// `mounted`, a folder on disk also has the entries of the packages mounted in it. A folder that links lead to more
/// than once is visited once.
void WalkFiles(const WString& folder, const std::shared_ptr<Package>& package, bool mounted,
               const std::function<void(const WString& path)>& visit);

} // namespace BrelkEngine::Editor
