#include "Classes/Files/Companions.h"

#include "Classes/Files/Buffer.h"
#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSet.h"
#include "Classes/Files/FileStream.h"
#include "Classes/Files/FileSystem.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <filesystem>

namespace BrelkEngine {

namespace fs = std::filesystem;

namespace {

/// The text of a file, or that of a GLB, whose header tells its length; empty for other binary files.
std::string ReadText(const WString& path) {
    constexpr std::string_view GLB_SIGNATURE = "glTF";
    constexpr size_t GLB_HEADER_SIZE = 20, GLB_TEXT_SIZE_OFFSET = 12, PROBE_SIZE = 4096;

    const auto stream = FileStream::Open(DiskPath(path), Platform::FileAccess::Read, path);
    if (!stream) return {};
    std::string text(std::min<uint64_t>(stream->GetSize(), PROBE_SIZE), 0);
    text.resize(stream->Read(text.data(), text.size()));

    uint64_t size = stream->GetSize();
    if (text.starts_with(GLB_SIGNATURE) && text.size() >= GLB_HEADER_SIZE) {
        uint32_t textSize;
        std::memcpy(&textSize, text.data() + GLB_TEXT_SIZE_OFFSET, sizeof textSize);
        size = std::min<uint64_t>(size, GLB_HEADER_SIZE + textSize);
    } else if (text.find('\0') != text.npos) {
        return {};
    }
    const size_t probed = std::min<uint64_t>(text.size(), size);
    text.resize(size);
    text.resize(probed + stream->Read(text.data() + probed, size - probed));
    return text;
}

/// Reads the digits of an escape sequence; no value when they are none.
std::optional<uint16_t> ReadHex(std::string_view digits, size_t count) {
    uint16_t value = 0;
    const char* end = digits.data() + std::min(count, digits.size());
    const auto result = std::from_chars(digits.data(), end, value, 16);
    return digits.size() >= count && result.ptr == end ? std::optional(value) : std::nullopt;
}

/// Lower case, with the escape sequences of URIs and JSON resolved, so that a file's name is found however it is
/// written.
std::string Normalize(std::string_view text) {
    std::string plain;
    plain.reserve(text.size());
    while (!text.empty()) {
        const auto byte = text[0] == '%' ? ReadHex(text.substr(1), 2) : std::nullopt;
        WString units;
        while (text.starts_with("\\u")) {
            const auto unit = ReadHex(text.substr(2), 4);
            if (!unit) break;
            units.push_back(*unit);
            text.remove_prefix(6);
        }
        if (!units.empty()) {
            plain += String(units);
        } else if (byte) {
            plain += char(std::tolower(*byte));
            text.remove_prefix(3);
        } else {
            plain += char(std::tolower(static_cast<unsigned char>(text[0])));
            text.remove_prefix(1);
        }
    }
    return plain;
}

bool IsNameCharacter(char c) {
    return std::isalnum(static_cast<unsigned char>(c)) || c == '_' || c == '-' || c == '.' || c < 0;
}

bool Mentions(const std::string& text, const std::string& name) {
    for (size_t at = text.find(name); at != text.npos; at = text.find(name, at + 1)) {
        const size_t end = at + name.size();
        if ((at == 0 || !IsNameCharacter(text[at - 1])) && (end == text.size() || !IsNameCharacter(text[end])))
            return true;
    }
    return false;
}

/// By name or, in a scene with geometry, as its side file.
bool Uses(const WString& document, const WString& file) {
    const std::string text = Normalize(ReadText(document));
    const bool hasSideFile = StripExt(document).Lower() == StripExt(file).Lower() && ExtractExt(file).Lower() == "bin";
    return Mentions(text, Normalize(String(StripDir(file)))) ||
           (hasSideFile && text.find("\"vertexcount\"") != text.npos);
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
    for (const WString& name : LoadDir(folder, false)) occupants.try_emplace(name.Lower(), Occupant{name});

    // A loader that follows the link looks there first.
    const WString linkFolder = ExtractDir(AbsolutePath(path));
    if (RealPath(linkFolder) == folder) return;
    for (const WString& name : LoadDir(linkFolder, false))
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

WString Companions::AddPicture(FileSet& files, const WString& wanted, const std::shared_ptr<Buffer>& bytes) {
    for (int number = 1;; ++number) {
        const WString name = NumberedName(wanted, number);
        const Occupant* occupant = FindOccupant(name);
        if (occupant && Holds(*occupant, *bytes)) return occupant->name;
        if (occupant) continue;
        occupants[name.Lower()] = {name, bytes};
        return files.Add(GetPath(name), bytes->Bytes(), SAVE_IN_FOLDER) ? name : WString();
    }
}

bool BelongsTo(const WString& file, const WString& document) {
    const WString owner = RealPath(AbsolutePath(document)), path = WithRealFolder(file);
    std::error_code error;
    if (path == owner || !fs::is_regular_file(fs::symlink_status(DiskPath(path), error))) return false;
    return (FileSize(path, false) == 0 || Uses(owner, path)) && FindOtherUser(path, owner).empty();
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
