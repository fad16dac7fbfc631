#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace BrelkEngine::Desktop {

struct FileIcon {
    int width = 0, height = 0;

    /// Packed rows from the top down; empty when there is no icon.
    std::vector<uint8_t> rgba;
};

/// Has LoadFileIcon() use the theme that the user chose, in place of the standard one. Main thread only.
void UseDesktopIconTheme();

/// The theme's icon, `size` pixels wide, for the file at an absolute path, or else for the type that the name suggests.
/// Any thread; needs no display.
FileIcon LoadFileIcon(const std::string& path, int size);

} // namespace BrelkEngine::Desktop
