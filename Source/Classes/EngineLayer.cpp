// Plugs the engine into the layers below it. Runs before main, so it mostly stores pointers and callbacks.

#include "Classes/Materials/Texture.h"

#include "Classes/Files/Path.h"
#include "Classes/Images/Pixmap.h"
#include "Classes/Loaders/GLTFModelLoader.h"
#include "Classes/Loaders/GMFModelLoader.h"
#include "Classes/Loaders/MATMaterialLoader.h"
#include "Classes/Loaders/MDLModelLoader.h"
#include "Classes/Loaders/OBJModelLoader.h"
#include "Classes/Loaders/PluginModelLoader.h"
#include "Classes/Loaders/TEXTextureLoader.h"
#include "Classes/Loaders/WAVSoundLoader.h"
#include "Classes/Rendering/Vulkan/DriverEnvironment.h"
#include "Classes/Terrain/PatchMesh.h"

namespace BrelkEngine {

namespace {

std::shared_ptr<Texture> MakeTexture(const std::shared_ptr<Pixmap>& pixmap, TextureFlags flags, TextureFilter filter,
                                     bool keepPixmap) {
    auto texture =
        CreateTexture(TEXTURE_2D, pixmap->size.x, pixmap->size.y, pixmap->format, {pixmap}, 1, flags, filter);
    if (texture && !keepPixmap) texture->SetPixmaps({});
    return texture;
}

bool ReadLegacyPixmap(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Pixmap>& pixmap, int flags) {
    Core::TEXTextureLoader loader;
    loader.level = pixmap->miplevel;
    loader.face = pixmap->face;
    return loader.Load(stream, pixmap, flags);
}

[[maybe_unused]] const bool installed = [] {
    Render::OfferSoftwareDriver((AppDir() + "/Drivers/Software.json").ToUtf8());
    Render::SilenceDeviceSelection();
    SetTextureFactory(MakeTexture);
    SetLegacyPixmapReader(ReadLegacyPixmap);
    AddPatchFiles();
    Core::RegisterLoader(Core::LoaderKind::Model, std::make_shared<Core::GMFModelLoader>());
    Core::RegisterLoader(Core::LoaderKind::Model, std::make_shared<Core::MDLModelLoader>());
    Core::RegisterLoader(Core::LoaderKind::Model, std::make_shared<Core::GLTFModelLoader>());
    Core::RegisterLoader(Core::LoaderKind::Model, std::make_shared<Core::OBJModelLoader>());
    Core::RegisterLoader(Core::LoaderKind::Model, std::make_shared<Core::PluginModelLoader>());
    Core::RegisterLoader(Core::LoaderKind::Material, std::make_shared<Core::MATMaterialLoader>());
    Core::RegisterLoader(Core::LoaderKind::Texture, std::make_shared<Core::TEXTextureLoader>());
    Core::RegisterLoader(Core::LoaderKind::Sound, std::make_shared<Core::WAVSoundLoader>());
    return true;
}();

} // namespace

} // namespace BrelkEngine
