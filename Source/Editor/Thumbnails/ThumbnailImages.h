#pragma once

#include "Classes/Core/String.h"
#include "Classes/Files/Flags.h"

#include <memory>

// Thumbnails that need no drawing. Any thread; a failure gives null and prints nothing.

namespace BrelkEngine {

class Pixmap;
class Stream;

namespace Editor {

class FilePath;

/// How the thumbnail thread loads anything: the asset cache holds the main thread's objects.
inline constexpr int THUMBNAIL_LOAD_FLAGS = LOAD_UNMANAGED | LOAD_QUIET;

/// The image as RGBA, shrunk in proportion until neither side exceeds `size`. Never enlarges, and may give the image
/// itself. Takes null.
std::shared_ptr<Pixmap> FitImage(std::shared_ptr<Pixmap> image, int size);

/// The smallest level of a DDS file whose sides are both at least `minimumSize`. A failure leaves the stream as it was.
std::shared_ptr<Pixmap> LoadStreamPixmap(const std::shared_ptr<Stream>& stream, int minimumSize, int flags);

/// A picture in any format that the engine reads, fitted into `size`. Takes null, and gives it for a huge picture.
std::shared_ptr<Pixmap> LoadFittedImage(const std::shared_ptr<Stream>& stream, int size);

/// The picture that an SVG or image file holds, fitted into `size`.
std::shared_ptr<Pixmap> GetImageThumbnail(const FilePath& file, int size);

/// The desktop's icon for a file, fitted into `size`. The file need not exist.
std::shared_ptr<Pixmap> GetShellThumbnail(const WString& path, int size);

} // namespace Editor
} // namespace BrelkEngine
