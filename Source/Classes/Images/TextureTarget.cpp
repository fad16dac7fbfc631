#include "Classes/Images/TextureTarget.h"

namespace BrelkEngine {
namespace {

TextureFactory textureFactory = nullptr;

} // namespace

void SetTextureFactory(TextureFactory factory) {
    textureFactory = factory;
}

std::shared_ptr<Texture> CreateTextureFromPixmap(const std::shared_ptr<Pixmap>& pixmap, TextureFlags flags,
                                                 TextureFilter filter, bool keepPixmap) {
    return textureFactory ? textureFactory(pixmap, flags, filter, keepPixmap) : nullptr;
}

} // namespace BrelkEngine
