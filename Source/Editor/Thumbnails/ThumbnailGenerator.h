#pragma once

#include "Classes/Core/Object.h"

#include <atomic>

namespace BrelkEngine {

class Pixmap;

namespace softraster {
class Image;
}

namespace Editor {

class FilePath;

/// Draws a preview of one kind of asset on the processor. It makes no engine objects, so any thread may use it.
class ThumbnailGenerator : public Object {
public:
    /// A square BGRA image with a clear background. Null when the file has nothing to draw, or after Cancel().
    virtual std::shared_ptr<Pixmap> Render(const FilePath& file, int size) = 0;

    /// For good; a drawing in progress gives up.
    void Cancel() { cancelled = true; }

protected:
    /// Takes RGBA or null.
    static softraster::Image ToImage(const std::shared_ptr<Pixmap>& pixmap);
    static std::shared_ptr<Pixmap> ToPixmap(const softraster::Image& image);

    std::atomic<bool> cancelled = false;
};

} // namespace Editor
} // namespace BrelkEngine
