#include "Classes/Materials/ImageDecoder.h"

#include "Classes/Core/Report.h"
#include "Classes/Core/Thread.h"
#include "Classes/Files/Buffer.h"
#include "Classes/Files/Plugin.h"
#include "Classes/Images/Pixmap.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace BrelkEngine::Core {
namespace {

/// All results are in memory at once. A larger set is decoded one by one, as are small images.
constexpr uint64_t MOST_PIXELS = 1 << 26, FEWEST_PIXELS = 1 << 16;

thread_local ImageDecoder* current = nullptr;

/// Whether it is one picture from which the mipmaps are still to be made.
bool IsPlain(const PluginTexture& record) {
    const PluginTextureHeader& header = record.header;
    const auto format = TextureFormat(header.format);
    const auto stated = record.images[0].size;
    return header.target == PLUGIN_TEXTURE_2D && header.faces == 1 && header.mipmaps == 1 && header.genmipmaps &&
           std::has_single_bit<unsigned>(header.width) && std::has_single_bit<unsigned>(header.height) &&
           GetBytesPerBlock(format) != 0 && !IsCompressedFormat(format) &&
           stated.value_or(0) == TextureMemorySize(header.width, header.height, 1, format);
}

} // namespace

TextureFormat GetTextureFormat(const PluginTextureHeader& header) {
    return WidenFormat(TextureFormat(header.format));
}

std::shared_ptr<Pixmap> TakeImage(const PluginTexture& record, int level, int layer) {
    const auto format = TextureFormat(record.header.format);
    const int width = MipmapExtent(record.header.width, level), height = MipmapExtent(record.header.height, level);
    const uint64_t expected = TextureMemorySize(width, height, 1, format);
    const auto& image = record.GetImage(level, layer);
    if (image.size && *image.size != expected) {
        Print("Error: Texture reader expected mipmap to be a size of " + String(expected) +
              " but was given a size of " + String(*image.size));
        return nullptr;
    }
    if (!image.pixels) return nullptr;
    if (WidenFormat(format) == format) return CreatePixmap(width, height, format, CreateBuffer(image.pixels, expected));
    const auto pixmap = CreatePixmap(width, height, format, CreateStaticBuffer(image.pixels, expected));
    return pixmap ? pixmap->Convert(WidenFormat(format)) : nullptr;
}

struct ImageDecoder::Job {
    explicit Job(File source) : file(std::move(source)) {}

    /// What fails is decoded again by the main thread, which reports why.
    void Run() {
        try {
            Decode();
        } catch (const std::exception&) {
            result.images.clear();
        }
        isDone = true;
        isDone.notify_all();
    }

    void Decode() {
        for (const auto& plugin : GetPlugins()) {
            const auto record = plugin->LoadTexture(*file.bytes, file.path);
            if (!record) continue;
            if (IsPlain(*record)) BuildLevels(*record);
            return;
        }
    }

    void BuildLevels(const PluginTexture& record) {
        levels.push_back(TakeImage(record, 0, 0));
        while (levels.back() && levels.back()->size != iVec2(1)) {
            const iVec2 size = Max(levels.back()->size / 2, iVec2(1));
            levels.push_back(levels.back()->Resize(size.x, size.y));
        }
        if (!levels.back()) return;

        result.header = record.header;
        result.header.format = levels[0]->format;
        result.header.mipmaps = static_cast<int>(levels.size());
        result.header.genmipmaps = false;
        for (const auto& level : levels)
            result.images.push_back({level->Data(), static_cast<uint32_t>(level->pixels->GetSize())});
    }

    const File file;
    std::vector<std::shared_ptr<Pixmap>> levels;
    PluginTexture result; ///< Of the levels. Without images when there is none.
    std::atomic<bool> isDone = false;
};

ImageDecoder::ImageDecoder(std::vector<File> files) : outer(current) {
    uint64_t pixels = 0;
    std::erase_if(files, [&](const File& file) {
        const uint64_t count = file.bytes ? CountPixels(*file.bytes, file.path) : 0;
        if (count < FEWEST_PIXELS || count > MOST_PIXELS - pixels) return true;
        pixels += count;
        return false;
    });
    if (files.size() < 2) return;
    for (File& file : files) jobs.push_back(std::make_unique<Job>(std::move(file)));
    while (threads.size() < std::min<size_t>(jobs.size(), CountCores()))
        threads.push_back(CreateThread([this] { Work(); }));
    current = this;
}

ImageDecoder::~ImageDecoder() {
    current = outer;
    next = jobs.size();
    threads.clear(); // which waits for them
}

void ImageDecoder::Work() {
    for (size_t job = next++; job < jobs.size(); job = next++) jobs[job]->Run();
}

const PluginTexture* ImageDecoder::Find(const Buffer& bytes, const WString& path) {
    if (!current) return nullptr;
    const auto job = std::ranges::find_if(current->jobs, [&](const auto& candidate) {
        return candidate->file.path == path && std::ranges::equal(candidate->file.bytes->Bytes(), bytes.Bytes());
    });
    if (job == current->jobs.end()) return nullptr;
    (*job)->isDone.wait(false);
    return (*job)->result.images.empty() ? nullptr : &(*job)->result;
}

} // namespace BrelkEngine::Core
