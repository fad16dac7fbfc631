#include "Classes/Files/Companions.h"

#include "Classes/Files/Buffer.h"
#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSet.h"
#include "Classes/Files/FileStream.h"
#include "Classes/Files/FileSystem.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <cstring>
#include <filesystem>

namespace BrelkEngine {

namespace fs = std::filesystem;

namespace {

/// The text of a file or of a GLB's document; empty for other binary files.
std::string ReadText(const WString& path) {
    constexpr std::string_view GLB_SIGNATURE = "glTF";
    constexpr size_t GLB_HEADER_SIZE = 20, GLB_TEXT_SIZE_OFFSET = 12, PROBE_SIZE = 4096;

    const auto stream = FileStream::Open(DiskPath(path), Platform::FileAccess::Read, path);
    if (!stream) return {};
    const auto read = [&](uint64_t size) {
        std::string bytes(std::min(size, stream->GetRemaining()), 0);
        bytes.resize(stream->Read(bytes.data(), bytes.size()));
        return bytes;
    };
    std::string start = read(PROBE_SIZE);
    if (start.starts_with(GLB_SIGNATURE) && start.size() > GLB_HEADER_SIZE) {
        uint32_t size;
        std::memcpy(&size, start.data() + GLB_TEXT_SIZE_OFFSET, sizeof size);
        stream->Seek(GLB_HEADER_SIZE);
        return read(size);
    }
    return start.find('\0') == start.npos ? start + read(stream->GetRemaining()) : std::string();
}

/// The value of the hexadecimal digits after an escape sequence's `mark`, which leave the text with it; or nothing.
std::optional<uint16_t> TakeEscape(std::string_view& text, std::string_view mark, size_t digits) {
    if (!text.starts_with(mark) || text.size() < mark.size() + digits) return std::nullopt;
    uint16_t value = 0;
    const char* end = text.data() + mark.size() + digits;
    if (std::from_chars(text.data() + mark.size(), end, value, 16).ptr != end) return std::nullopt;
    text.remove_prefix(mark.size() + digits);
    return value;
}

/// Resolves the escape sequences of URIs and JSON, so that a file's name is found however it is written.
std::string Unescape(std::string_view text) {
    std::string plain;
    while (!text.empty()) {
        const size_t escape = std::min(text.find_first_of("%\\"), text.size());
        plain += text.substr(0, escape);
        text.remove_prefix(escape);

        WString units; // a character may take two
        while (const auto unit = TakeEscape(text, "\\u", 4)) units.push_back(*unit);
        plain += String(units);
        if (const auto byte = TakeEscape(text, "%", 2)) {
            plain += char(*byte);
        } else if (units.empty() && !text.empty()) {
            plain += text[0];
            text.remove_prefix(1);
        }
    }
    return plain;
}

bool IsNameCharacter(char c) {
    return std::isalnum(static_cast<unsigned char>(c)) || c == '_' || c == '-' || c == '.' || c < 0;
}

/// In any letter case. In JSON a name ends its string, and only there are blanks sure to be part of it.
bool Mentions(const std::string& text, const std::string& name, bool isJson) {
    const auto isWhole = [&](char before, char after) {
        if (isJson) return (before == '"' || before == '/' || before == '\\') && after == '"';
        return !IsNameCharacter(before) && !IsNameCharacter(after);
    };
    const char* start = text.c_str();
    for (const char* at = start; (at = strcasestr(at, name.c_str())); ++at)
        if (isWhole(at == start ? 0 : at[-1], at[name.size()])) return true;
    return false;
}

/// By name, in the formats that load what they name; or else a scene with geometry or pictures its side file, and a
/// model the collider of its name.
bool Uses(const WString& document, const WString& file) {
    const WString kind = ExtractExt(document).Lower();
    const bool namesFiles = kind == "gltf" || kind == "glb" || kind == "obj";
    const bool hasItsName = StripExt(document).Lower() == StripExt(file).Lower();
    const bool mayBeScene = hasItsName && ExtractExt(file).Lower() == "bin";
    if (hasItsName && ExtractExt(file).Lower() == "phy" && (namesFiles || kind == "mdl" || kind == "gmf"))
        return FileType(document, false) == FILE_FILE;
    if (!namesFiles && !mayBeScene) return false;
    const std::string text = Unescape(ReadText(document));
    const auto has = [&](std::string_view key) { return text.find(key) != text.npos; };
    return (namesFiles && Mentions(text, String(StripDir(file)), kind != "obj")) ||
           (mayBeScene && (has("\"vertexCount\"") || has("\"pictureSize\"")));
}

/// Of the file itself and not of what it may link to.
WString WithRealFolder(const WString& file) {
    const WString path = AbsolutePath(file);
    return JoinPath(RealPath(ExtractDir(path)), StripDir(path));
}

WString NumberedName(const WString& name, int number) {
    if (number == 1) return name;
    const WString extension = ExtractExt(name);
    return StripExt(name) + "_" + WString(number) + (extension.empty() ? extension : "." + extension);
}

} // namespace

Companions::Companions(const WString& path) : document(RealPath(AbsolutePath(path))), folder(ExtractDir(document)) {
    const WString namedFolder = ExtractDir(AbsolutePath(path));
    const bool isLink = RealPath(namedFolder) != folder;
    if (!isLink) folder = namedFolder;
    for (const WString& name : LoadDir(folder, false)) occupants.try_emplace(name.Lower(), Occupant{name});
    if (!isLink) return;

    // A loader that follows the link looks beside that first.
    for (const WString& name : LoadDir(namedFolder, false))
        occupants.try_emplace(name.Lower(), Occupant{name}).first->second.shadowed = true;
}

WString Companions::GetPath(const WString& name) const {
    return JoinPath(folder, name);
}

const Companions::Occupant* Companions::FindOccupant(const WString& name) const {
    const auto entry = occupants.find(name.Lower());
    return entry == occupants.end() ? nullptr : &entry->second;
}

WString Companions::ChoosePart(const WString& extension) const {
    for (int number = 1;; ++number) {
        const WString name = NumberedName(StripAll(document) + "." + extension, number);
        const Occupant* occupant = FindOccupant(name);
        if (!occupant) return name;
        if (!occupant->pending && !occupant->shadowed && BelongsTo(GetPath(occupant->name), document))
            return occupant->name;
    }
}

bool Companions::Holds(const Occupant& occupant, const Buffer& bytes) const {
    if (occupant.shadowed) return false;
    const WString path = GetPath(occupant.name);
    if (!occupant.pending && FileSize(path, false) != int64_t(bytes.GetSize())) return false;
    const auto present = occupant.pending ? occupant.pending : LoadBuffer(path, LOAD_SKIP_PACKAGES);
    return present && std::ranges::equal(present->Bytes(), bytes.Bytes());
}

WString Companions::AddPicture(FileSet& files, const WString& wanted, const std::shared_ptr<Buffer>& bytes,
                               const std::string& settings, const SettingsReader& readSettings) {
    for (int number = 1;; ++number) {
        const WString name = NumberedName(StripDir(CleanPath(wanted)), number), meta = name + ".meta";
        const Occupant* occupant = FindOccupant(name);
        const bool isTaken = occupant || FindOccupant(meta); // which may outlive its picture
        std::string present;
        if (occupant && occupant->pending)
            present = occupant->settings;
        else if (isTaken && readSettings)
            present = readSettings(GetPath(occupant ? occupant->name : name));
        if ((occupant && !Holds(*occupant, *bytes)) || (isTaken && present != settings)) continue;
        if (occupant) return occupant->name;

        occupants[name.Lower()] = {name, bytes, settings};
        const bool isComplete = files.Add(GetPath(name), bytes->Bytes(), SAVE_IN_FOLDER) &&
                                (settings.empty() || isTaken || files.Add(GetPath(meta), settings, SAVE_IN_FOLDER));
        return isComplete ? name : WString();
    }
}

bool BelongsTo(const WString& file, const WString& document) {
    const WString owner = RealPath(AbsolutePath(document)), path = WithRealFolder(file);
    std::error_code error;
    if (path == owner || !fs::is_regular_file(fs::symlink_status(DiskPath(path), error))) return false;
    return (FileSize(path, false) == 0 || Uses(owner, path)) && FindOtherUser(path, owner).empty();
}

bool IsNamedAsPart(const WString& file, const WString& document, const WString& extension) {
    const WString path = WithRealFolder(file), first = StripExt(RealPath(AbsolutePath(document))) + "." + extension;
    const int number = path.Mid(path.rfind(u'_') + 1).ToInt();
    return path.Lower() == NumberedName(first, std::max(number, 1)).Lower() || path.Lower() == first.Lower();
}

WString FindOtherUser(const WString& file, const WString& document) {
    const WString owner = RealPath(AbsolutePath(document)), path = WithRealFolder(file);
    for (const WString& name : LoadDir(ExtractDir(path), false)) {
        const WString other = JoinPath(ExtractDir(path), name);
        if (other != path && RealPath(other) != owner && !IsTemporarySaveFile(other) && Uses(other, path)) return other;
    }
    return {};
}

} // namespace BrelkEngine
