#pragma once

#include "Classes/Files/Asset.h"
#include "PluginSDK/PluginInterface.h"

#include <mutex>
#include <optional>
#include <span>
#include <vector>

namespace BrelkEngine {

class Buffer;
class Plugin;

namespace Platform {
class SharedLibrary;
}

/// A plug-in's context for one job. Holds the plug-in's lock unless it is thread-safe; its answers die with this.
class PluginCall {
public:
    explicit PluginCall(Plugin& plugin);
    PluginCall(const PluginCall&) = delete;
    PluginCall& operator=(const PluginCall&) = delete;
    ~PluginCall();

    void* GetContext() const { return context; }

private:
    std::shared_ptr<Plugin> plugin;
    std::unique_lock<std::recursive_mutex> lock;
    void* context = nullptr;
};

/// A texture that a plug-in decoded. The pixels are in the plug-in's memory: copy them, then let go of this.
struct PluginTexture {
    struct Image {
        const void* pixels = nullptr;
        std::optional<uint32_t> size; ///< In bytes; records of version 200 do not state it.
    };

    const Image& GetImage(int level, int face) const { return images.at(level * header.faces + face); }

    PluginTextureHeader header; ///< Width, height, mipmaps and faces are at least 1.
    std::vector<Image> images;
    std::unique_ptr<PluginCall> call;
};

/// A loaded plug-in library. Every operation declines when the plug-in lacks its entry point. Any thread may use it.
class Plugin : public Asset {
public:
    /// Each is null when the library does not export it.
    struct EntryPoints {
        decltype(&PluginExports::CreateContext) createContext;
        decltype(&PluginExports::FreeContext) freeContext;
        decltype(&PluginExports::LoadTexture) loadTexture;
        decltype(&PluginExports::MeasureTexture) measureTexture;
        decltype(&PluginExports::SaveTexture) saveTexture;
        decltype(&PluginExports::CanConvertPixmap) canConvertPixmap;
        decltype(&PluginExports::ConvertPixmap) convertPixmap;
        decltype(&PluginExports::LoadMaterial) loadMaterial;
        decltype(&PluginExports::LoadModel) loadModel;
        decltype(&PluginExports::SaveModel) saveModel;
        decltype(&PluginExports::OpenPackage) openPackage;
        decltype(&PluginExports::ClosePackage) closePackage;
        decltype(&PluginExports::GetPackageEntry) getPackageEntry;
        decltype(&PluginExports::ReadPackageEntry) readPackageEntry;
        decltype(&PluginExports::WritePackageEntry) writePackageEntry;
    };

    Plugin();
    ~Plugin() override;

    /// Loads the library. Once loaded it is never replaced.
    bool Reload(int flags = LOAD_DEFAULT) override;

    /// The JSON object with which it describes itself.
    const Json& GetInfo() const { return *info; }
    WString GetDescription() const;
    bool IsThreadSafe() const { return threadSafe; }
    const EntryPoints& GetEntryPoints() const { return entry; }

    /// Whether a list of the description, such as "saveModelExtensions", names the lower-case extension.
    bool ListsExtension(const char* list, const WString& extension) const;

    /// Decodes a file's bytes; nothing when the plug-in declines or its record is malformed.
    std::optional<PluginTexture> LoadTexture(const Buffer& file, const WString& path);

    /// The number of pixels that LoadTexture() would decode; 0 when the plug-in cannot tell.
    uint64_t CountTexturePixels(const Buffer& file, const WString& path);

    /// Encodes by the extension of the stream's path. `images` holds every level of layer 0, then of layer 1, and so
    /// on.
    bool SaveTexture(Stream& stream, int type, int width, int height, int format,
                     const std::vector<std::span<const uint8_t>>& images, int layers, int flags);

    /// Formats are Vulkan format numbers.
    bool CanConvertPixmap(int width, int height, int sourceFormat, int targetFormat);
    bool ConvertPixmap(int width, int height, int sourceFormat, std::span<const uint8_t> source, int targetFormat,
                       std::span<uint8_t> target);

    /// Convert a file's bytes to a JSON material and to a GMF2 container; null when the plug-in declines.
    std::shared_ptr<Buffer> LoadMaterial(const Buffer& file, const WString& path);
    std::shared_ptr<Buffer> LoadModel(const Buffer& file, const WString& path);

    /// The encoded file; null when the plug-in failed or wrote `path` itself.
    std::shared_ptr<Buffer> SaveModel(const String& json, std::span<const uint8_t> binary, const WString& path,
                                      int flags);

private:
    friend class PluginCall;

    std::shared_ptr<Buffer> Convert(decltype(&PluginExports::LoadModel) function, const Buffer& file,
                                    const WString& path);

    std::unique_ptr<Platform::SharedLibrary> library;
    std::unique_ptr<Json> info;
    EntryPoints entry{};
    bool threadSafe = false;

    /// Of all plug-ins that are not thread-safe. The others may be asked to convert what one of them has decoded, while
    /// that one is still locked.
    static inline std::recursive_mutex mutex;
};

/// Appends ".so" when missing and looks as FindProgramData() does. Null, without a message, on failure.
/// The plug-in serves for as long as it is referenced.
std::shared_ptr<Plugin> LoadPlugin(const WString& path, int flags = LOAD_DEFAULT);

/// In the order of loading.
std::vector<std::shared_ptr<Plugin>> GetPlugins();

/// The number of pixels in an image file, from the first plug-in that can tell; 0 when none can. Decodes nothing.
uint64_t CountPixels(const Buffer& file, const WString& path);

/// For a picture that nothing reads: says once that this takes a plug-in, if none is loaded.
void WarnWithoutPlugins(const WString& picture);

} // namespace BrelkEngine
