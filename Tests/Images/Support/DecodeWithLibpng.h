#pragma once

#include "Classes/Files/Buffer.h"

#include <memory>
#include <png.h>

namespace BrelkEngine::Testing {

/// Does the least that a program can do to have a PNG file's pixels, for benchmarks to compare with.
inline bool DecodeWithLibpng(const Buffer& file) {
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    if (!png_image_begin_read_from_memory(&image, file.Data(), file.GetSize())) return false;
    const auto pixels = std::make_unique_for_overwrite<uint8_t[]>(PNG_IMAGE_SIZE(image));
    return png_image_finish_read(&image, nullptr, pixels.get(), 0, nullptr) != 0;
}

} // namespace BrelkEngine::Testing
