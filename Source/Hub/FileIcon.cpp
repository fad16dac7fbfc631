#include "Hub/FileIcon.h"

#include "Classes/Core/Thread.h"
#include "Classes/Files/Buffer.h"
#include "Classes/Files/DiskPath.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Images/Pixmap.h"
#include "Platform/Desktop/FileIcons.h"

#include <cstring>

namespace BrelkEngine::Hub {

namespace {

std::shared_ptr<Pixmap> ProcessFileIconRequest(const WString& path, int size) {
    if (FileType(path, false) == FILE_NONE) return nullptr;
    const auto image = Desktop::LoadFileIcon(DiskPath(AbsolutePath(path)), size);
    if (image.rgba.empty()) return nullptr;
    auto pixmap = CreatePixmap(image.width, image.height, TEXTURE_RGBA);
    std::memcpy(pixmap->pixels->Data(), image.rgba.data(), image.rgba.size());
    return pixmap;
}

} // namespace

std::shared_ptr<Pixmap> GetFileIcon(const WString& path, int size) {
    Desktop::UseDesktopIconTheme();
    return ProcessFileIconRequest(path, size);
}

std::shared_ptr<Thread> RequestFileIcon(const WString& path, int size) {
    Desktop::UseDesktopIconTheme();
    return CreateThread([path, size](std::shared_ptr<Object>) { return ProcessFileIconRequest(path, size); }, nullptr);
}

} // namespace BrelkEngine::Hub
