#pragma once

#include "Classes/Core/String.h"
#include "Classes/Images/TextureFormat.h"

#include <atomic>
#include <memory>
#include <vector>

namespace BrelkEngine {

class Buffer;
class Pixmap;
class Thread;
struct PluginTexture;
struct PluginTextureHeader;

namespace Core {

/// The format of a texture that is made from such a record.
TextureFormat GetTextureFormat(const PluginTextureHeader& header);

/// Takes a copy of one image out of the plug-in's memory, in the texture's format. Null when the record is wrong
/// about it.
std::shared_ptr<Pixmap> TakeImage(const PluginTexture& record, int level, int layer);

/// Has plug-ins decode several image files at once, on other threads. The textures that the main thread loads from them
/// during the decoder's life take the results.
class ImageDecoder {
public:
    struct File {
        std::shared_ptr<Buffer> bytes;
        WString path; ///< Empty for one that lies inside another file.
    };

    explicit ImageDecoder(std::vector<File> files);
    ImageDecoder(const ImageDecoder&) = delete;
    ~ImageDecoder();

    /// Waits for the image and all its mipmaps. Null when no decoder has that file, or not in a plain form. Valid for
    /// as long as the decoder lives.
    static const PluginTexture* Find(const Buffer& bytes, const WString& path);

private:
    struct Job;

    void Work();

    std::vector<std::unique_ptr<Job>> jobs;
    std::atomic<size_t> next = 0; ///< The first job that nobody has begun.
    std::vector<std::shared_ptr<Thread>> threads;
    ImageDecoder* const outer;
};

} // namespace Core
} // namespace BrelkEngine
