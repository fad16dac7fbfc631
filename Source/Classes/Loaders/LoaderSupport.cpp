#include "Classes/Loaders/LoaderSupport.h"

#include "Classes/Core/Encoding.h"
#include "Classes/Files/AssetLoading.h"
#include "Classes/Files/Buffer.h"
#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Stream.h"
#include "Classes/Models/ModelBase.h"
#include "PluginSDK/MemReader.h"

#include <charconv>
#include <filesystem>

namespace BrelkEngine::Core {

std::shared_ptr<Buffer> ReadFast(Stream& stream) {
    const uint64_t size = stream.GetRemaining();
    const auto bytes = std::make_shared_for_overwrite<uint8_t[]>(size);
    return CreateStaticBuffer(bytes.get(), stream.Read(bytes.get(), size), bytes);
}

bool HasSignature(Stream& stream, std::string_view signature) {
    if (stream.GetRemaining() < signature.size()) return false;
    const uint64_t start = stream.GetPosition();
    std::string found(signature.size(), 0);
    stream.Read(found.data(), found.size());
    stream.Seek(start);
    return found == signature;
}

WString PathBeside(const WString& owner, const WString& name) {
    // A backslash separates folders, but may also be part of a file's name.
    if (name.find(u'\\') != WString::npos)
        if (const WString file = JoinPath(ExtractDir(RealPath(owner)), FromDiskPath(name.ToUtf8()));
            FileType(file, false) == FILE_FILE)
            return file;

    const auto join = [&](const WString& file) {
        return WString(file.substr(0, file.rfind(u'/') + 1) + CleanPath(name));
    };
    const WString beside = join(CleanPath(owner));
    if (CanReadFile(beside)) return beside;
    const WString besideLinked = join(RealPath(owner));
    if (FileType(besideLinked, false) == FILE_FILE) return besideLinked;

    // The name may have been converted when the file was copied.
    const WString converted = IsUnicode(name) ? WString() : PathBeside(owner, ToValidUtf8(name));
    return CanReadFile(converted) ? converted : beside;
}

WString NameBeside(const WString& owner, const WString& path) {
    const auto toPath = [](const WString& text) { return std::filesystem::path(std::string(text.ToUtf8())); };
    if (IsUrl(path)) return path;
    return WString(toPath(AbsolutePath(path)).lexically_proximate(toPath(ExtractDir(AbsolutePath(owner)))).string());
}

std::string EncodeUri(std::string_view name) {
    constexpr std::string_view RESERVED = " %#?:[]@\"<>\\^`{|}";
    constexpr char DIGITS[] = "0123456789ABCDEF";
    const bool isUnicode = IsUnicode(WString(name));
    std::string uri;
    for (const char c : name) {
        const auto code = static_cast<uint8_t>(c);
        if (code >= ' ' && (code < 0x80 || isUnicode) && RESERVED.find(c) == std::string_view::npos)
            uri += c;
        else
            uri += {'%', DIGITS[code >> 4], DIGITS[code & 15]};
    }
    return uri;
}

std::string DecodeUri(std::string_view uri) {
    constexpr int ESCAPE_LENGTH = 3;
    std::string name;
    for (size_t i = 0; i < uri.size(); ++i) {
        uint8_t code = 0;
        const char* end = uri.data() + std::min(i + ESCAPE_LENGTH, uri.size());
        const bool escaped = uri[i] == '%' && i + ESCAPE_LENGTH <= uri.size() &&
                             std::from_chars(uri.data() + i + 1, end, code, 16).ptr == end && code != 0;
        name += escaped ? static_cast<char>(code) : uri[i];
        if (escaped) i += ESCAPE_LENGTH - 1;
    }
    return name;
}

void ReportOmissions(const Omissions& omissions, ModelBase& model, int flags) {
    std::string others;
    for (const auto& [what, line] : omissions) {
        model.missing.insert(what);
        if (flags & LOAD_QUIET) continue;
        if (!line.empty())
            Print(line);
        else
            others += (others.empty() ? "" : ", ") + what;
    }
    if (!others.empty()) Print("Warning: Not loaded from \"" + StripDir(model.GetPath()) + "\": " + others + ".");
}

bool ReadOrReport(const Stream& stream, int flags, const std::function<bool()>& read) {
    try {
        return read();
    } catch (const FormatError& error) {
        const WString source = stream.GetPath().empty() ? WString("stream") : ShownPath(stream.GetPath());
        if (!(flags & LOAD_QUIET)) Print("Error: Cannot read " + source + ": " + error.what());
        return false;
    }
}

} // namespace BrelkEngine::Core
