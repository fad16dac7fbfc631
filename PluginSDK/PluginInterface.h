#pragma once

#include <cstdint>

// The C interface between the engine and a plug-in library; Docs/Plugins.md explains it.
// Texts and paths are UTF-8, formats are Vulkan format numbers, and no exception may leave a function.

namespace BrelkEngine {

enum PluginTextureTarget : int32_t { PLUGIN_TEXTURE_2D = 2, PLUGIN_TEXTURE_3D = 3, PLUGIN_TEXTURE_CUBE = 4 };

/// Starts the record that LoadTexture returns. For each level, and within it each face, there follow a 32-bit byte
/// count (absent in version 200) and the 64-bit address of the pixels, without padding.
struct PluginTextureHeader {
    static constexpr int32_t VERSION = 201;
    static constexpr int32_t VERSION_WITHOUT_SIZES = 200;

    char magic[4] = {'G', 'T', 'F', '2'};
    int32_t version = VERSION;
    int32_t headerSize = 68;
    int32_t width = 0;
    int32_t height = 0;
    int32_t depth = 1;
    int32_t format = 0;
    int32_t mipmaps = 1;
    int32_t faces = 1;
    int32_t target = PLUGIN_TEXTURE_2D;
    int32_t reserved[3] = {};
    int32_t frames = 1;
    int32_t filter = 1;     ///< A VkFilter.
    int32_t genmipmaps = 0; ///< 1 asks for the levels below those supplied.
    int32_t padding = 0;
};
static_assert(sizeof(PluginTextureHeader) == 68);

/// What SaveTexture is to encode.
struct PluginTextureSource {
    int32_t type; ///< The engine's TextureType.
    int32_t width;
    int32_t height;
    int32_t format;
    int32_t layers;
    int32_t mipmaps;
    const void* const* images; ///< Every level of layer 0, then of layer 1, and so on.
    const uint64_t* sizes;     ///< In bytes, for each image.
};

} // namespace BrelkEngine

/// A plug-in defines GetPluginInfo and whichever others it needs, as `extern "C"` functions of these names.
/// Memory that a function returns belongs to the context and stays valid until FreeContext. Null or 0 declines.
namespace PluginExports {
#pragma GCC visibility push(default)
extern "C" {

/// A JSON object, valid for as long as the library is loaded.
const char* GetPluginInfo();

/// Called around every job.
void* CreateContext();
void FreeContext(void* context);

/// Turn a file's bytes into a texture record, a JSON material and a GMF2 container.
const void* LoadTexture(void* context, const void* data, uint64_t size, const char* path, uint64_t* resultSize);
const void* LoadMaterial(void* context, const void* data, uint64_t size, const char* path, uint64_t* resultSize);
const void* LoadModel(void* context, const void* data, uint64_t size, const char* path, uint64_t* resultSize);

/// Gives the size in pixels that the texture of a file would have, without decoding it.
int32_t MeasureTexture(const void* data, uint64_t size, const char* path, int32_t* width, int32_t* height);

/// Gives the encoded file. `extension` is in lower case, without the dot.
const void* SaveTexture(void* context, const char* extension, const BrelkEngine::PluginTextureSource* source,
                        uint64_t* resultSize, int32_t flags);

/// Gives the encoded file, or null after writing `path` itself. `jsonSize` counts the terminating zero.
const void* SaveModel(void* context, const char* json, uint64_t jsonSize, const void* binary, uint64_t binarySize,
                      const char* path, uint64_t* resultSize, int32_t flags);

int32_t CanConvertPixmap(int32_t width, int32_t height, int32_t sourceFormat, int32_t targetFormat);
int32_t ConvertPixmap(void* context, int32_t width, int32_t height, int32_t sourceFormat, const void* source,
                      uint64_t sourceSize, int32_t targetFormat, void* target, uint64_t targetSize);

/// Gives a handle that outlives the context, until ClosePackage.
void* OpenPackage(const char* path);
void ClosePackage(void* package);

/// The path of file number `index` inside the package, valid until the next call; null past the last.
const char* GetPackageEntry(void* package, uint64_t index, uint64_t* size);

/// Fills `data` with the whole file.
int32_t ReadPackageEntry(void* package, uint64_t index, void* data, uint64_t size);

/// Adds or replaces a file. Entries may be numbered anew afterwards.
int32_t WritePackageEntry(void* package, const char* name, const void* data, uint64_t size, int32_t compress);
}
#pragma GCC visibility pop
} // namespace PluginExports
