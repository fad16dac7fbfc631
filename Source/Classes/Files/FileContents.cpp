#include "Classes/Core/Encoding.h"
#include "Classes/Core/JsonText.h"
#include "Classes/Files/Buffer.h"
#include "Classes/Files/BuiltinFiles.h"
#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileStream.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Package.h"
#include "Classes/Files/Web.h"
#include "Platform/System/Heap.h"

#include <algorithm>
#include <cstdlib>
#include <nlohmann/json.hpp>

namespace BrelkEngine {

namespace {

using Platform::FileAccess;

constexpr uint16_t UTF16_MARK = 0xFEFF;
constexpr std::string_view UTF8_MARK = "\xEF\xBB\xBF";

/// From the disk or the mounted packages.
std::shared_ptr<Stream> ReadAt(const WString& path, int flags) {
    if (const auto found = FindDiskFile(path)) return FileStream::Open(*found, FileAccess::Read, path);
    if (flags & LOAD_SKIP_PACKAGES) return nullptr;
    for (const auto& [package, inside] : LocateInPackages(path))
        if (auto stream = package->ReadFile(inside)) return stream;
    return nullptr;
}

std::string_view AsText(const Buffer& buffer) {
    return {reinterpret_cast<const char*>(buffer.Data()), buffer.GetSize()};
}

} // namespace

std::shared_ptr<Stream> ReadFile(const WString& path, int flags) {
    if (path.empty()) return nullptr;
    if (IsUrl(path)) return FileStream::Open(DiskPath(CacheUrl(path, flags & LOAD_UNMANAGED)), FileAccess::Read, path);

    std::shared_ptr<Stream> stream = ReadAt(path, flags);
    if (!stream)
        if (const auto beside = PathBesideProgram(path)) stream = ReadAt(*beside, flags);
    return stream ? stream : OpenBuiltinFile(path);
}

std::shared_ptr<Stream> WriteFile(const WString& path) {
    return FileStream::Open(DiskPathInFolder(path), FileAccess::Truncate, path);
}

std::shared_ptr<Stream> OpenFile(const WString& path) {
    const auto isPacked = [](const PackageLocation& place) { return place.package->FileType(place.path) == FILE_FILE; };
    const auto file = FindDiskFile(path);
    if (!file && (std::ranges::any_of(LocateInPackages(path), isPacked) || !CreateFile(path))) return nullptr;
    return FileStream::Open(file.value_or(DiskPathInFolder(path)), FileAccess::Update, {});
}

void* LoadFileToMemory(const WString& path, uint64_t& size) {
    const auto stream = ReadFile(path);
    const uint64_t wanted = stream ? stream->GetSize() : 0;
    void* block = wanted > 0 ? std::malloc(wanted) : nullptr;
    if (block && stream->Read(block, wanted) == wanted) {
        size = wanted;
        return block;
    }
    std::free(block);
    return nullptr;
}

void FreeFileMemory(void* block) {
    std::free(block);
}

String LoadString(const WString& path) {
    const auto buffer = LoadBuffer(path);
    return buffer ? std::string(AsText(*buffer)) : std::string();
}

WString LoadWString(const WString& path) {
    const auto buffer = LoadBuffer(path);
    if (!buffer) return {};
    if (buffer->GetSize() >= sizeof UTF16_MARK && buffer->PeekShort(0) == UTF16_MARK)
        return buffer->PeekWString(sizeof UTF16_MARK);
    return buffer->PeekString(AsText(*buffer).starts_with(UTF8_MARK) ? UTF8_MARK.size() : 0);
}

Json LoadJson(const WString& path, int flags) {
    return LoadJson(ReadFile(path, flags));
}

Json LoadJson(const std::shared_ptr<Stream>& stream) {
    constexpr uint64_t LARGE = 1 << 20;
    if (!stream) return nullptr;
    if (stream->GetRemaining() >= LARGE) Platform::PrepareHeap();
    const auto buffer = stream->ReadRemaining();
    std::string storage;
    std::string_view text = Core::DecodeText(buffer->Bytes(), storage);

    const size_t start = text.find_first_not_of(" \t\n\v\f\r");
    if (start == text.npos || (text[start] != '{' && text[start] != '[')) return false;
    return Core::ReadJson(text.substr(start, text.find('\0') - start));
}

bool SaveJson(const Json& value, const WString& path, int flags) {
    return SaveFile(path, Core::WriteJson(value), flags);
}

bool SaveJson(const Json& value, const std::shared_ptr<Stream>& stream) {
    const std::string text = Core::WriteJson(value);
    return stream && stream->Write(text.data(), text.size()) == text.size();
}

} // namespace BrelkEngine
