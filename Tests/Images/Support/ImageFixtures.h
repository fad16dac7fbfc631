#pragma once

#include "Classes/Files/BufferStream.h"
#include "Classes/Files/Plugin.h"
#include "Classes/Images/Pixmap.h"

#include <vector>

namespace BrelkEngine::Testing {

using PixmapPtr = std::shared_ptr<Pixmap>;
using ByteList = std::vector<uint8_t>;

/// A photograph of 800 x 608 pixels from the package of foreign test models.
constexpr auto PHOTOGRAPH = "/usr/share/assimp/models/3DS/IMAGE2.jpg";

/// PNG, JPEG and the rest load for as long as the result is held.
std::shared_ptr<Plugin> LoadImagePlugin();

template <class Value>
ByteList BytesOf(std::initializer_list<Value> values) {
    const auto* first = reinterpret_cast<const uint8_t*>(values.begin());
    return {first, first + values.size() * sizeof(Value)};
}

ByteList BytesOf(const PixmapPtr& pixmap);
PixmapPtr MakePixmap(int width, int height, TextureFormat format, const ByteList& bytes);

/// Arbitrary bytes, the same for the same arguments.
PixmapPtr MakeNoise(int width, int height, TextureFormat format, unsigned seed = 1);

/// A memory stream over a copy of the bytes, named `path`.
std::shared_ptr<BufferStream> MakeStream(std::string_view bytes, const WString& path = {});

/// Compare images as RGBA. A missing image or a different size counts as the worst result.
int LargestDifference(const PixmapPtr& a, const PixmapPtr& b);
double ColorPsnr(const PixmapPtr& a, const PixmapPtr& b);

/// Runs ImageMagick's `convert`, which must succeed, and returns what it printed.
std::string RunImageMagick(const std::vector<String>& arguments);

/// A file's first image as decoders other than ours see it, in RGBA.
PixmapPtr DecodeWithImageMagick(const String& path);
PixmapPtr DecodeWithPillow(const String& path);

} // namespace BrelkEngine::Testing
