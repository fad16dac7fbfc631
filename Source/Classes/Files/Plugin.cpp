#include "Classes/Files/Plugin.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/BinaryReader.h"
#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/LiveList.h"
#include "Platform/System/SharedLibrary.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine {

namespace {

bool NamesExtension(const Json& declaration, const WString& extension) {
    if (declaration.is_array())
        return std::ranges::any_of(declaration, [&](const Json& item) { return NamesExtension(item, extension); });
    if (declaration.is_object()) return NamesExtension(declaration.value("extension", Json()), extension);
    if (!declaration.is_string()) return false;
    const auto names = WString(declaration.get<std::string>()).Split(",");
    return std::ranges::any_of(names, [&](const WString& name) { return name.Trim().Lower() == extension; });
}

/// A declaration without "formats" takes every format.
bool TakesFormat(const Json& declaration, int format) {
    const Json formats = declaration.is_object() ? declaration.value("formats", Json()) : Json();
    return !formats.is_array() || std::find(formats.begin(), formats.end(), Json(format)) != formats.end();
}

PluginTexture ReadTextureRecord(MemReader in) {
    PluginTexture texture;
    PluginTextureHeader& header = texture.header;
    in.Seek(offsetof(PluginTextureHeader, headerSize));
    const auto headerSize = in.Read<uint32_t>();
    in.Seek(0);
    in.Read(&header, std::min<uint64_t>(headerSize, sizeof header));
    in.Seek(headerSize);

    if (!std::ranges::equal(header.magic, PluginTextureHeader().magic)) throw FormatError("not a texture record");
    const bool hasSizes = header.version == PluginTextureHeader::VERSION;
    if (!hasSizes && header.version != PluginTextureHeader::VERSION_WITHOUT_SIZES) throw FormatError("unknown version");
    if (std::min({header.width, header.height, header.mipmaps, header.faces}) < 1) throw FormatError("empty texture");

    texture.images.resize(in.CheckCount(static_cast<uint64_t>(header.mipmaps) * header.faces, sizeof(void*)));
    for (PluginTexture::Image& image : texture.images) {
        if (hasSizes) image.size = in.Read<uint32_t>();
        image.pixels = in.Read<const void*>();
        if (!image.pixels) throw FormatError("missing pixels");
    }
    return texture;
}

} // namespace

PluginCall::PluginCall(Plugin& owner) : plugin(owner.Self<Plugin>()), lock(owner.mutex, std::defer_lock) {
    if (!owner.threadSafe) lock.lock();
    if (owner.entry.createContext) context = owner.entry.createContext();
}

PluginCall::~PluginCall() {
    if (plugin->entry.freeContext) plugin->entry.freeContext(context);
}

Plugin::Plugin() : info(std::make_unique<Json>(Json::object())) {}
Plugin::~Plugin() = default;

bool Plugin::Reload(int) {
    if (library) return true;
    auto opened = Platform::SharedLibrary::Open(FindDiskFile(path).value_or(""));
    if (!opened) return false;

    decltype(&PluginExports::GetPluginInfo) getInfo;
    opened->Bind(getInfo, "GetPluginInfo");
    const char* text = getInfo ? getInfo() : nullptr;
    Json description = Json::parse(text ? text : "", nullptr, false);
    if (!description.is_object()) return false;

    library = std::move(opened);
    *info = std::move(description);
    threadSafe = info->value("threadSafe", Json()) == true;
    library->Bind(entry.createContext, "CreateContext");
    library->Bind(entry.freeContext, "FreeContext");
    library->Bind(entry.loadTexture, "LoadTexture");
    library->Bind(entry.measureTexture, "MeasureTexture");
    library->Bind(entry.saveTexture, "SaveTexture");
    library->Bind(entry.canConvertPixmap, "CanConvertPixmap");
    library->Bind(entry.convertPixmap, "ConvertPixmap");
    library->Bind(entry.loadMaterial, "LoadMaterial");
    library->Bind(entry.loadModel, "LoadModel");
    library->Bind(entry.saveModel, "SaveModel");
    library->Bind(entry.openPackage, "OpenPackage");
    library->Bind(entry.closePackage, "ClosePackage");
    library->Bind(entry.getPackageEntry, "GetPackageEntry");
    library->Bind(entry.readPackageEntry, "ReadPackageEntry");
    library->Bind(entry.writePackageEntry, "WritePackageEntry");
    return true;
}

WString Plugin::GetDescription() const {
    const Json description = info->value("description", Json());
    return description.is_string() ? description.get<std::string>() : std::string();
}

bool Plugin::ListsExtension(const char* list, const WString& extension) const {
    return NamesExtension(info->value(list, Json()), extension);
}

std::optional<PluginTexture> Plugin::LoadTexture(const Buffer& file, const WString& filePath) {
    if (!entry.loadTexture) return std::nullopt;
    auto call = std::make_unique<PluginCall>(*this);
    uint64_t size = 0;
    const void* record =
        entry.loadTexture(call->GetContext(), file.Data(), file.GetSize(), String(filePath).c_str(), &size);
    if (!record) return std::nullopt;
    try {
        PluginTexture texture = ReadTextureRecord(MemReader(record, size));
        texture.call = std::move(call);
        return texture;
    } catch (const FormatError&) {
        return std::nullopt;
    }
}

uint64_t Plugin::CountTexturePixels(const Buffer& file, const WString& filePath) {
    int32_t width = 0, height = 0;
    if (!entry.measureTexture) return 0;
    const PluginCall call(*this);
    const bool measured =
        entry.measureTexture(file.Data(), file.GetSize(), String(filePath).c_str(), &width, &height) != 0;
    return measured && width > 0 && height > 0 ? uint64_t(width) * height : 0;
}

bool Plugin::SaveTexture(Stream& stream, int type, int width, int height, int format,
                         const std::vector<std::span<const uint8_t>>& images, int layers, int flags) {
    if (!entry.saveTexture || layers < 1 || images.empty() || images.size() % layers != 0) return false;
    const WString extension = ExtractExt(stream.GetPath()).Lower();
    const Json declarations = info->value("saveTextureExtensions", Json::array());
    const auto declared = std::find_if(declarations.begin(), declarations.end(), [&](const Json& declaration) {
        return NamesExtension(declaration, extension) && TakesFormat(declaration, format);
    });
    if (declared == declarations.end()) return false;

    const size_t levels = images.size() / layers;
    const bool topLevelOnly = declared->is_object() && declared->value("mipmaps", Json()) == false;
    std::vector<const void*> pixels;
    std::vector<uint64_t> sizes;
    for (size_t i = 0; i < images.size(); i += topLevelOnly ? levels : 1) {
        pixels.push_back(images[i].data());
        sizes.push_back(images[i].size());
    }
    const auto mipmaps = static_cast<int32_t>(pixels.size() / layers);
    const PluginTextureSource source{type, width, height, format, layers, mipmaps, pixels.data(), sizes.data()};

    const PluginCall call(*this);
    uint64_t size = 0;
    const void* file = entry.saveTexture(call.GetContext(), String(extension).c_str(), &source, &size, flags);
    return file && size > 0 && stream.Write(file, size) == size;
}

bool Plugin::CanConvertPixmap(int width, int height, int sourceFormat, int targetFormat) {
    if (!entry.canConvertPixmap || !entry.convertPixmap) return false;
    const PluginCall call(*this);
    return entry.canConvertPixmap(width, height, sourceFormat, targetFormat);
}

bool Plugin::ConvertPixmap(int width, int height, int sourceFormat, std::span<const uint8_t> source, int targetFormat,
                           std::span<uint8_t> target) {
    if (!CanConvertPixmap(width, height, sourceFormat, targetFormat)) return false;
    const PluginCall call(*this);
    return entry.convertPixmap(call.GetContext(), width, height, sourceFormat, source.data(), source.size(),
                               targetFormat, target.data(), target.size());
}

std::shared_ptr<Buffer> Plugin::Convert(decltype(&PluginExports::LoadModel) function, const Buffer& file,
                                        const WString& filePath) {
    if (!function) return nullptr;
    const PluginCall call(*this);
    uint64_t size = 0;
    const void* result = function(call.GetContext(), file.Data(), file.GetSize(), String(filePath).c_str(), &size);
    return result && size > 0 ? CreateBuffer(result, size) : nullptr;
}

std::shared_ptr<Buffer> Plugin::LoadMaterial(const Buffer& file, const WString& filePath) {
    return Convert(entry.loadMaterial, file, filePath);
}

std::shared_ptr<Buffer> Plugin::LoadModel(const Buffer& file, const WString& filePath) {
    return Convert(entry.loadModel, file, filePath);
}

std::shared_ptr<Buffer> Plugin::SaveModel(const String& json, std::span<const uint8_t> binary, const WString& filePath,
                                          int flags) {
    if (!entry.saveModel) return nullptr;
    const PluginCall call(*this);
    uint64_t size = 0;
    const void* result = entry.saveModel(call.GetContext(), json.c_str(), json.size() + 1, binary.data(), binary.size(),
                                         String(filePath).c_str(), &size, flags);
    return result && size > 0 ? CreateBuffer(result, size) : nullptr;
}

std::shared_ptr<Plugin> LoadPlugin(const WString& path, int flags) {
    if (IsUrl(path)) return nullptr;
    const WString extension = Platform::SharedLibrary::EXTENSION;
    const WString file = FindProgramData(ExtractExt(path).Lower() == extension ? path : path + "." + extension);

    // Cached whatever the flags say: a library is loaded once, so two objects would be two locks on one state.
    if (const auto cached = FindCachedAsset(file)) return cached->As<Plugin>();
    auto plugin = std::make_shared<Plugin>();
    plugin->SetPath(file);
    if (!plugin->Reload(flags)) {
        if (!(flags & LOAD_QUIET)) Print("Error: Failed to load plug-in \"" + file + "\"");
        return nullptr;
    }
    plugin->AddToCache();
    LiveList<Plugin>::Add(plugin);
    return plugin;
}

std::vector<std::shared_ptr<Plugin>> GetPlugins() {
    return LiveList<Plugin>::Snapshot();
}

uint64_t CountPixels(const Buffer& file, const WString& path) {
    for (const auto& plugin : GetPlugins())
        if (const uint64_t count = plugin->CountTexturePixels(file, path)) return count;
    return 0;
}

} // namespace BrelkEngine
