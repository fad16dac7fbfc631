#pragma once

#include "Classes/Math/Vector.h"

#include <memory>
#include <string>

struct NSVGimage;

namespace BrelkEngine {

class Pixmap;

/// The shapes of an SVG file.
class SvgDrawing {
public:
    /// Null when the text is no SVG.
    static std::unique_ptr<SvgDrawing> Parse(std::string text);

    /// In pixels, at scale 1.
    Vec2 GetSize() const;

    /// Draws into an RGBA pixmap from its top left corner. A drawing that would take too long gets plain lines in place
    /// of its dashed ones. False when that is still too much.
    bool Paint(float scale, Pixmap& target) const;

private:
    struct Deleter {
        void operator()(NSVGimage* image) const;
    };

    std::unique_ptr<NSVGimage, Deleter> image;
};

} // namespace BrelkEngine
