#include "Editor/Thumbnails/ThumbnailGenerator.h"

#include "Classes/Files/Buffer.h"
#include "Classes/Images/Pixmap.h"
#include "Editor/softraster/Image.h"

#include <cstring>

namespace BrelkEngine::Editor {

softraster::Image ThumbnailGenerator::ToImage(const std::shared_ptr<Pixmap>& pixmap) {
    if (!pixmap) return {};
    softraster::Image image(pixmap->size.x, pixmap->size.y, sizeof(softraster::Color));
    std::memcpy(image.Buffer(), pixmap->Data(), size_t(image.Width()) * image.Height() * image.BytesPerPixel());
    return image;
}

std::shared_ptr<Pixmap> ThumbnailGenerator::ToPixmap(const softraster::Image& image) {
    const auto pixels = CreateBuffer(image.Buffer(), size_t(image.Width()) * image.Height() * image.BytesPerPixel());
    return CreatePixmap(image.Width(), image.Height(), TEXTURE_RGBA, pixels)->Convert(TEXTURE_BGRA);
}

} // namespace BrelkEngine::Editor
