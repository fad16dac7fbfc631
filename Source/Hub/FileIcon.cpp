#include "Hub/FileIcon.h"

#include "Classes/Files/Buffer.h"
#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Images/Pixmap.h"
#include "Platform/Desktop/FileIcons.h"

#include <cstring>

namespace BrelkEngine::Hub {

std::shared_ptr<Pixmap> GetFileIcon(const WString& path, int size) {
    if (FileType(path, false) == FILE_NONE) return nullptr;
    Desktop::UseDesktopIconTheme();
    const auto image = Desktop::LoadFileIcon(DiskPath(AbsolutePath(path)), size);
    if (image.rgba.empty()) return nullptr;
    auto pixmap = CreatePixmap(image.width, image.height, TEXTURE_RGBA);
    std::memcpy(pixmap->pixels->Data(), image.rgba.data(), image.rgba.size());
    return pixmap;
}

} // namespace BrelkEngine::Hub
