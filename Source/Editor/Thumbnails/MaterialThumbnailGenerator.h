#pragma once

#include "Editor/Thumbnails/MaterialInfo.h"
#include "Editor/Thumbnails/ThumbnailGenerator.h"
#include "Editor/softraster/RasterMesh.h"

#include <optional>

namespace BrelkEngine::Editor {

/// Draws a lit sphere that wears the material.
class MaterialThumbnailGenerator : public ThumbnailGenerator {
public:
    MaterialThumbnailGenerator();

    std::shared_ptr<Pixmap> Render(const FilePath& file, int size) override;

    /// Reads a JSON material, or one that a plug-in converts. Takes null.
    static std::optional<MaterialInfo> ReadInfo(const std::shared_ptr<Stream>& stream);

private:
    /// The half of the sphere that faces the eye.
    std::vector<softraster::RasterVertex> vertices;
    std::vector<uint32_t> indices;
};

} // namespace BrelkEngine::Editor
