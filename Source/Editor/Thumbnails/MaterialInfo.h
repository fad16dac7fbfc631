#pragma once

#include "Classes/Core/Json.h"
#include "Classes/Math/Vector.h"

#include <memory>

namespace BrelkEngine {

class Pixmap;
class Stream;

namespace Editor {

/// What a preview shows of a material.
struct MaterialInfo {
    /// A texture as a preview wants it: RGBA and no larger than is of use. Null when it does not load; takes null.
    static std::shared_ptr<Pixmap> ReadTexture(const std::shared_ptr<Stream>& stream);
    static std::shared_ptr<Pixmap> ReadTexture(const WString& path);

    /// Takes the document of the material file at `path`. False when it has no "material" object.
    bool Load(const Json& document, const WString& path);

    /// From ReadTexture(); null when absent.
    std::shared_ptr<Pixmap> diffuse, normalMap, emissionMap;
    Vec3 color{1, 1, 1}, emission; ///< linear

    /// In a GMF2 container, which of its textures is the diffuse one; else -1.
    int diffuseIndex = -1;
};

} // namespace Editor
} // namespace BrelkEngine
