#pragma once

#include "Classes/Rendering/Vulkan/RenderTexture.h"

#include <optional>

namespace BrelkEngine::Render {

class VirtualTexture;

/// Packs many small images, shelf by shelf, into one texture. Rendering thread only.
class TextureAtlas : public Object {
public:
    explicit TextureAtlas(iVec2 size) : size(size) {}

    /// The first image decides the format of all. Null, with a message, when there is no room.
    std::shared_ptr<VirtualTexture> AddPixmap(const std::shared_ptr<Pixmap>& pixmap);

    /// Null before the first image.
    const std::shared_ptr<RenderTexture>& GetTexture() const { return texture; }

private:
    friend class VirtualTexture;

    std::optional<iVec4> FindRoom(iVec2 needed);

    const iVec2 size;
    std::vector<iVec4> freeRectangles;
    iVec2 cursor;
    int shelfBottom = 0;
    std::shared_ptr<RenderTexture> texture;
};

/// An image in an atlas. It has no slot of its own, and gives its room back when it ends.
class VirtualTexture : public RenderTexture {
public:
    VirtualTexture(std::shared_ptr<TextureAtlas> atlas, const iVec4& rectangle)
        : atlas(std::move(atlas)), rectangle(rectangle) {}
    ~VirtualTexture() override { atlas->freeRectangles.push_back(rectangle); }

    const std::shared_ptr<TextureAtlas>& GetAtlas() const { return atlas; }

    /// x, y, width and height in the atlas. A reused rectangle may be larger than the image.
    const iVec4& GetRectangle() const { return rectangle; }

private:
    const std::shared_ptr<TextureAtlas> atlas;
    const iVec4 rectangle;
};

std::shared_ptr<TextureAtlas> CreateTextureAtlas(int width, int height);

} // namespace BrelkEngine::Render
