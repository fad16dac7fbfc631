#include "Editor/ThumbnailFile.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Images/Pixmap.h"
#include "Editor/Program.h"

namespace BrelkEngine::Editor {
namespace {

constexpr int THUMBNAIL_SIZE = 256;

/// The image itself when it is small enough, or of a format that cannot be reduced.
std::shared_ptr<Pixmap> Reduce(const std::shared_ptr<Pixmap>& image) {
    const int longest = std::max(image->size.x, image->size.y);
    if (longest <= THUMBNAIL_SIZE) return image;
    const auto plain = image->Convert(TEXTURE_RGBA);
    const auto reduced = plain ? plain->Resize(std::max(1, image->size.x * THUMBNAIL_SIZE / longest),
                                               std::max(1, image->size.y * THUMBNAIL_SIZE / longest))
                               : nullptr;
    return reduced ? reduced : image;
}

bool Fail(const char* action, const WString& path) {
    Print(WString("Error: Failed to ") + action + " \"" + path + "\".");
    return false;
}

} // namespace

WString GetThumbnailFilePath(const WString& source) {
    return GetThumbnailCacheFolder() + "/Batch" + AbsolutePath(source) + ".dds";
}

bool GenerateThumbnailFile(const WString& path) {
    const auto image = IsUrl(path) ? nullptr : LoadPixmap(path, LOAD_QUIET);
    if (!image) return Fail("load file", path);

    const WString destination = GetThumbnailFilePath(path), folder = ExtractDir(destination);
    if (!CreateDir(folder, true)) return Fail("create folder", folder);
    return Reduce(image)->Save(destination) || Fail("save file", destination);
}

} // namespace BrelkEngine::Editor
