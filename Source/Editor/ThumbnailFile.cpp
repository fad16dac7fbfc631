#include "Editor/ThumbnailFile.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Images/Pixmap.h"
#include "Editor/Thumbnails/ThumbnailImages.h"
#include "Editor/Thumbnails/ThumbnailManager.h"

namespace BrelkEngine::Editor {
namespace {

constexpr int THUMBNAIL_SIZE = 256;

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
    const auto reduced = FitImage(image, THUMBNAIL_SIZE);
    return (reduced ? reduced : image)->Save(destination) || Fail("save file", destination);
}

} // namespace BrelkEngine::Editor
