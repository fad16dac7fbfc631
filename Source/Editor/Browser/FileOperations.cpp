#include "Editor/Browser/FileOperations.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/AssetLoading.h"
#include "Classes/Files/Buffer.h"
#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Package.h"
#include "Classes/Files/Stream.h"

#include <algorithm>
#include <filesystem>
#include <set>

namespace BrelkEngine::Editor {
namespace {

namespace fs = std::filesystem;

FileOutcome Fail(const WString& message) {
    Print("Error: " + message);
    return FileOutcome::Failed;
}

WString Quoted(const WString& text) {
    return "\"" + text + "\"";
}

/// Relative to the project; the project folder itself, and one outside it, by its name.
WString ShownFolder(const WString& folder) {
    const WString relative = RelativePath(folder);
    return Quoted(relative.empty() || IsAbsolutePath(relative) ? StripDir(folder) : relative);
}

bool ConfirmOverwriteFile(const WString& path, const WString& title) {
    return ConfirmLoss("Do you want to overwrite the file " + ShownPath(path) + "?", title);
}

bool ConfirmOverwriteFolder(const WString& path, const WString& title) {
    return ConfirmLoss("Do you want to overwrite files in the folder " + ShownPath(path) + "?", title);
}

/// Also true for a link that leads nowhere.
bool Exists(const fs::path& path) {
    std::error_code error;
    return fs::exists(fs::symlink_status(path, error));
}

bool IsSameFile(const fs::path& a, const fs::path& b) {
    std::error_code error;
    return a == b || fs::equivalent(a, b, error);
}

/// Merging such folders would overwrite what has yet to be read, or never end.
bool AreNested(const WString& a, const WString& b) {
    const WString first = RealPath(a), second = RealPath(b);
    return IsInsideDir(first, second) || IsInsideDir(second, first);
}

/// Moves a file, link or folder. Nothing is removed before it has arrived, and links are not followed.
bool MoveEntry(const fs::path& from, const fs::path& to) {
    std::error_code error;
    const fs::file_status status = fs::symlink_status(from, error);
    if (IsSameFile(from, to)) return false;
    if (!fs::is_directory(status) || !Exists(to)) {
        fs::rename(from, to, error);
        if (error != std::errc::cross_device_link) return !error;
    }
    if (fs::is_regular_file(status))
        return CopyFile(from.string(), to.string(), SAVE_IN_FOLDER) && fs::remove(from, error);
    if (fs::is_symlink(status)) {
        fs::copy_symlink(from, to, error);
        return !error && fs::remove(from, error);
    }
    if (!fs::is_directory(status) || !CreateExactDir(to.string())) return false;

    bool moved = true;
    for (const WString& name : LoadDir(from.string(), false))
        moved &= MoveEntry(from / String(name).c_str(), to / String(name).c_str());
    return moved && fs::remove(from, error);
}

FileOutcome Extract(const FilePath& file, const WString& destination) {
    const auto stream = file.Open();
    if (!stream) return Fail("Failed to read file " + Quoted(file.path));
    const auto write = [bytes = stream->ReadRemaining()](const std::shared_ptr<Stream>& out) {
        return out->Write(bytes->Data(), bytes->GetSize()) == bytes->GetSize();
    };
    return SaveFile(destination, write, SAVE_IN_FOLDER) ? FileOutcome::Done
                                                        : Fail("Failed to save file " + Quoted(destination));
}

void Walk(const WString& folder, const std::shared_ptr<Package>& package, bool mounted, std::set<WString>& seen,
          const std::function<void(const WString&)>& visit) {
    if (!package && !seen.insert(RealPath(folder)).second) return;
    std::vector<WString> names = package ? package->LoadDir(folder) : LoadDir(folder, mounted);
    names.erase(std::unique(names.begin(), names.end()), names.end()); // on disk and in a package too
    for (const WString& name : names) {
        const WString path = JoinPath(folder, name);
        const int type = package ? package->FileType(path) : FileType(path, mounted);
        if (type == FILE_FOLDER) Walk(path, package, mounted, seen, visit);
        if (type == FILE_FILE) visit(path);
    }
}

} // namespace

FileOutcome MoveFileTo(const FilePath& file, const WString& folder) {
    const WString destination = JoinPath(folder, StripDir(file.path));
    const fs::path from = DiskPath(file.path), to = DiskPath(destination);

    // A search also finds the entries of mounted packages, under the paths at which they appear on disk.
    const bool extracting = file.package || (!Exists(from) && FileType(file.path) == FILE_FILE);
    if (!extracting && IsSameFile(from, to)) return FileOutcome::Failed;
    if (file.package && IsSameFile(DiskPath(file.package->GetPath()), to))
        return Fail("Failed to save file " + Quoted(destination));

    const WString question = WString("Do you want to ") + (extracting ? "extract" : "move") + " the file " +
                             ShownPath(file.path) + " to " + ShownFolder(folder) + "?";
    const bool confirmed = Exists(to) ? ConfirmOverwriteFile(destination, extracting ? "Extract File" : "Move File")
                                      : Confirm(question, "Move File");
    if (!confirmed) return FileOutcome::Declined;
    if (extracting) return Extract(file, destination);
    if (!Exists(from)) return Fail("Failed to read file " + Quoted(file.path));
    return MoveEntry(from, to) ? FileOutcome::Done
                               : Fail("Failed to move file " + Quoted(file.path) + " to " + ShownFolder(folder) + ".");
}

FileOutcome MoveFolderTo(const WString& source, const WString& folder) {
    const WString destination = JoinPath(folder, StripDir(source));
    const fs::path from = DiskPath(source), to = DiskPath(destination);
    const WString route = ShownPath(source) + " to " + ShownFolder(folder);
    if (IsSameFile(from, to)) return FileOutcome::Failed;
    if (AreNested(source, destination)) return Fail("Failed to move folder " + route + ".");

    if (!Confirm("Do you want to move the folder " + route + "?", "Move Folder")) return FileOutcome::Declined;
    if (Exists(to) && !ConfirmOverwriteFolder(destination, "Move Folder")) return FileOutcome::Declined;
    return MoveEntry(from, to) ? FileOutcome::Done : Fail("Failed to move folder " + route + ".");
}

FileOutcome CopyInto(const WString& source, const WString& folder) {
    const WString destination = JoinPath(folder, StripDir(CleanPath(source)));
    const fs::path to = DiskPath(destination);
    const WString route = Quoted(source) + " to " + ShownPath(destination) + ".";
    const int type = IsUrl(source) ? FILE_NONE : FileType(source, false);
    if (type == FILE_NONE || IsSameFile(DiskPath(source), to)) return FileOutcome::Failed;

    if (type == FILE_FILE) {
        if (Exists(to) && !ConfirmOverwriteFile(destination, "Copy File")) return FileOutcome::Declined;
        return CopyFile(source, destination, SAVE_IN_FOLDER) ? FileOutcome::Done : Fail("Failed to copy file " + route);
    }
    if (AreNested(source, destination)) return Fail("Failed to copy folder " + route);
    if (Exists(to) && !ConfirmOverwriteFolder(destination, "Copy Folder")) return FileOutcome::Declined;
    return CreateExactDir(destination) && CopyDir(source, destination) ? FileOutcome::Done
                                                                       : Fail("Failed to copy folder " + route);
}

bool FolderTreeExists(const WString& source, const WString& destination, bool recursive) {
    if (FileType(destination) != FILE_FOLDER) return false;
    return !recursive || std::ranges::all_of(LoadDir(source), [&](const WString& name) {
        const WString below = JoinPath(source, name);
        return FileType(below) != FILE_FOLDER || FolderTreeExists(below, JoinPath(destination, name), true);
    });
}

void WalkFiles(const WString& folder, const std::shared_ptr<Package>& package, bool mounted,
               const std::function<void(const WString& path)>& visit) {
    std::set<WString> seen;
    Walk(folder, package, mounted, seen, visit);
}

} // namespace BrelkEngine::Editor
