#include "Editor/Browser/SearchIndex.h"

#include "Classes/Files/BinaryReader.h"
#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Package.h"
#include "Editor/Browser/FileOperations.h"

namespace BrelkEngine::Editor {
namespace {

// The file: the magic and the number of names; for each name the offset and length of its list, then the name with a
// closing zero; then the lists, each path after its length. Little-endian, in UTF-16.
constexpr std::array<char, 4> MAGIC = {'S', 'R', 'C', 'H'};
constexpr size_t HEADER_NUMBERS_SIZE = 2 * sizeof(uint64_t);

bool WriteEntries(Stream& out, const SearchIndex::Entries& entries) {
    const auto write = [&](auto value) { out.Write(&value, sizeof value); };
    uint64_t offset = sizeof MAGIC + sizeof(uint64_t);
    for (const auto& [name, paths] : entries) offset += HEADER_NUMBERS_SIZE + (name.size() + 1) * sizeof(char16_t);

    write(MAGIC);
    write(uint64_t(entries.size()));
    for (const auto& [name, paths] : entries) {
        write(offset);
        write(uint64_t(paths.size()));
        out.WriteWString(name);
        for (const WString& path : paths) offset += sizeof(uint32_t) + path.size() * sizeof(char16_t);
    }
    for (const auto& [name, paths] : entries) {
        for (const WString& path : paths) {
            write(uint32_t(path.size()));
            out.WriteWString(path, false);
        }
    }
    return true;
}

SearchIndex::Entries ReadEntries(const Buffer& file) {
    MemReader in(file.Bytes()), lists(file.Bytes());
    if (in.Read<std::array<char, 4>>() != MAGIC) throw FormatError("not a search index");

    SearchIndex::Entries entries;
    for (auto count = in.Read<uint64_t>(); count > 0; --count) {
        const auto offset = in.Read<uint64_t>();
        if (offset < lists.GetPosition()) throw FormatError("the lists overlap");
        lists.Seek(offset);
        std::vector<WString> paths(lists.CheckCount(in.Read<uint64_t>(), sizeof(uint32_t)));
        for (WString& path : paths) {
            const auto units = lists.Array<char16_t>(lists.Read<uint32_t>());
            path.assign(units.begin(), units.end());
        }
        WString name;
        while (const auto unit = in.Read<char16_t>()) name += unit;
        entries[name] = std::move(paths);
    }
    return entries;
}

} // namespace

WString SearchIndex::GetIndexFile(const WString& folder) {
    return GetPath(PATH_PROGRAMDATA) + "/Brelk Engine/Search Index" + AbsolutePath(folder) + "/searchindex.dat";
}

void SearchIndex::Collect(const WString& folder, const std::shared_ptr<Package>& package, Entries& found) const {
    WalkFiles(folder, package, false, [&](const WString& path) {
        found[StripDir(path).Lower()].push_back(package ? "/" + path : path);
        if (package || !packageExtensions.contains(ExtractExt(path).Lower())) return;
        if (const auto inner = LoadPackage(path, LOAD_QUIET)) Collect({}, inner, found);
    });
}

SearchIndex::Entries SearchIndex::Build(const WString& path, const std::shared_ptr<Package>& package) const {
    Entries found;
    Collect(path, package, found);
    if (const WString file = GetIndexFile(path); !package && CreateDir(ExtractDir(file), true))
        SaveFile(file, [&](const std::shared_ptr<Stream>& out) { return WriteEntries(*out, found); });
    return found;
}

void SearchIndex::BuildCurrent() {
    entries = Build(CurrentDir());
}

bool SearchIndex::Load() {
    const auto file = LoadBuffer(GetIndexFile(CurrentDir()), LOAD_QUIET);
    if (!file) return false;
    try {
        Entries loaded = ReadEntries(*file);
        loaded.merge(entries);
        entries = std::move(loaded);
        return true;
    } catch (const FormatError&) {
        return false;
    }
}

std::vector<WString> SearchIndex::Find(const WString& pattern) const {
    const WString wanted = pattern.Lower();
    std::vector<WString> found;
    for (const auto& [name, paths] : entries)
        if (name.Match(wanted)) found.insert(found.end(), paths.begin(), paths.end());
    return found;
}

} // namespace BrelkEngine::Editor
