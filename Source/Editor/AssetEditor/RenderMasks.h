#pragma once

namespace BrelkEngine::Editor {

/// Which of the preview's three cameras draws an entity or mesh.
enum PreviewRenderMask {
    MASK_SCENE = 1,
    MASK_OUTLINE = 2,
    MASK_OVERLAY = 4,
};

} // namespace BrelkEngine::Editor
