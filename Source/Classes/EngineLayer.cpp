// Plugs the engine into the layers below it. Runs before main, so it only stores pointers and callbacks.

#include "Classes/Materials/Texture.h"

#include "Classes/Images/Pixmap.h"
#include "Classes/Loaders/WAVSoundLoader.h"

namespace BrelkEngine {

namespace {

std::shared_ptr<Texture> MakeTexture(const std::shared_ptr<Pixmap>& pixmap, TextureFlags flags, TextureFilter filter) {
    return CreateTexture(TEXTURE_2D, pixmap->size.x, pixmap->size.y, pixmap->format, {pixmap}, 1, flags, filter);
}

[[maybe_unused]] const bool installed = [] {
    SetTextureFactory(MakeTexture);
    Core::RegisterLoader(Core::LoaderKind::Sound, std::make_shared<Core::WAVSoundLoader>());
    return true;
}();

} // namespace

} // namespace BrelkEngine
