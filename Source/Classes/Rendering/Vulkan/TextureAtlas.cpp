#include "Classes/Rendering/Vulkan/TextureAtlas.h"

#include "Classes/Core/Report.h"
#include "Classes/Images/Pixmap.h"

#include <algorithm>

namespace BrelkEngine::Render {

std::shared_ptr<VirtualTexture> TextureAtlas::AddPixmap(const std::shared_ptr<Pixmap>& pixmap) {
    Assert(pixmap && (!texture || texture->GetFormat() == pixmap->format));
    const auto room = FindRoom(pixmap->size);
    if (!room) {
        Print("Texture atlas ran out of space. Consider increasing the size.");
        return nullptr;
    }
    auto image = std::make_shared<VirtualTexture>(Self<TextureAtlas>(), *room);

    if (!texture) {
        texture = std::make_shared<RenderTexture>();
        texture->Initialize(TEXTURE_2D, pixmap->format, size.x, size.y, 1, 1, false, 1, TEXTURE_DEFAULT,
                            TEXTUREFILTER_LINEAR, 1);
    }
    texture->SetSubPixels(pixmap, 0, 0, pixmap->size.x, pixmap->size.y, room->x, room->y, 0, 0);
    return image;
}

std::optional<iVec4> TextureAtlas::FindRoom(iVec2 needed) {
    const auto reusable = std::ranges::find_if(
        freeRectangles, [&](const iVec4& rectangle) { return rectangle.z >= needed.x && rectangle.w >= needed.y; });
    if (reusable != freeRectangles.end()) {
        const iVec4 rectangle = *reusable;
        freeRectangles.erase(reusable);
        return rectangle;
    }

    const iVec2 corner = cursor.x + needed.x > size.x ? iVec2(0, shelfBottom) : cursor;
    if (needed.x > size.x || corner.y + needed.y > size.y) return std::nullopt;
    cursor = iVec2(corner.x + needed.x, corner.y);
    shelfBottom = std::max(shelfBottom, corner.y + needed.y);
    return iVec4(corner.x, corner.y, needed.x, needed.y);
}

std::shared_ptr<TextureAtlas> CreateTextureAtlas(int width, int height) {
    return std::make_shared<TextureAtlas>(iVec2(width, height));
}

} // namespace BrelkEngine::Render
