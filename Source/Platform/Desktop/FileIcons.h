#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace BrelkEngine::Desktop {

struct IconImage {
    int width, height;
    std::vector<uint8_t> rgba; ///< Top row first, not premultiplied.
};

/// The icon theme's picture for an existing file or folder, scaled to fit `size`. Needs no display. Main thread only.
std::optional<IconImage> LoadFileIcon(const std::string& path, int size);

} // namespace BrelkEngine::Desktop
