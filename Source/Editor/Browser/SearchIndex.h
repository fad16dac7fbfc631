#pragma once

#include "Classes/Core/Object.h"

#include <map>
#include <set>

namespace BrelkEngine {

class Package;

namespace Editor {

/// Maps file names to where such files lie in a project, so that a pattern is answered without walking the disk.
/// Not locked: one thread at a time.
class SearchIndex : public Object {
public:
    /// Paths by lower-case file name. Those inside a package start with "/" at the top of that package.
    using Entries = std::map<WString, std::vector<WString>>;

    /// Files with these extensions, in lower case, are opened as packages.
    explicit SearchIndex(std::set<WString> packageExtensions) : packageExtensions(std::move(packageExtensions)) {}

    /// Everything below a folder, which lies in `package` when one is given. Otherwise also writes its index file.
    Entries Build(const WString& path, const std::shared_ptr<Package>& package = nullptr) const;

    /// Replaces the entries with those of the current folder.
    void BuildCurrent();

    /// Merges the current folder's index file into the entries. False, changing nothing, when it is missing or damaged.
    bool Load();

    /// The paths of the names that fit a pattern with "*", in any letter case, in the order of the names.
    std::vector<WString> Find(const WString& pattern) const;

    /// Where the index of a folder is kept.
    static WString GetIndexFile(const WString& folder);

private:
    void Collect(const WString& folder, const std::shared_ptr<Package>& package, Entries& found) const;

    std::set<WString> packageExtensions;
    Entries entries;
};

} // namespace Editor
} // namespace BrelkEngine
