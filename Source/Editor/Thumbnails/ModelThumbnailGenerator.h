#pragma once

#include "Editor/Thumbnails/ThumbnailGenerator.h"

namespace BrelkEngine::Editor {

/// Draws a model's meshes, framed by their bounds: from above at an angle, or from the front when the image is small.
class ModelThumbnailGenerator : public ThumbnailGenerator {
public:
    std::shared_ptr<Pixmap> Render(const FilePath& file, int size) override;
};

} // namespace BrelkEngine::Editor
