#include "Classes/Files/Buffer.h"
#include "Classes/Files/Package.h"
#include "Classes/Files/Plugin.h"
#include "Classes/Files/Stream.h"
#include "Classes/Scripting/Binding.h"

namespace BrelkEngine::Lua {
namespace {

bool AddFile(Package& package, const WString& name, Buffer& contents, bool compress) {
    return package.AddFile(name, contents.Self<Buffer>(), compress);
}

} // namespace

void BindAssets() {
    Class<Asset>("Asset")
        .Property("path", &Asset::GetPath)
        .Method("Save", &Asset::Save, SAVE_DEFAULT)
        .Debug([](Asset& asset, const Table& table) { table.Set("path", asset.GetPath()); });

    Class<Package, Asset>("PackageClass")
        .Method("FileType", &Package::FileType)
        .Method("FileSize", &Package::FileSize)
        .Method("LoadDir", &Package::LoadDir, "")
        .Method("ReadFile", &Package::ReadFile)
        .Method("AddFile", &AddFile, true)
        .Method("SetPassword", &Package::SetPassword);
    Function("LoadPackage", &LoadPackage, LOAD_DEFAULT);

    Class<Plugin, Asset>("PluginClass")
        .Method("GetInfo", &Plugin::GetInfo)
        .Method("GetDescription", &Plugin::GetDescription);
    Function("LoadPlugin", &LoadPlugin, LOAD_DEFAULT);

    Constants({BRELK_CONSTANT(LOAD_DEFAULT), BRELK_CONSTANT(LOAD_UNMANAGED), BRELK_CONSTANT(LOAD_QUIET),
               BRELK_CONSTANT(LOAD_SKIP_SCRIPTS), BRELK_CONSTANT(LOAD_SKIP_START_CALL),
               BRELK_CONSTANT(LOAD_SKIP_TEXTURES), BRELK_CONSTANT(LOAD_DUMP_INFO), BRELK_CONSTANT(LOAD_NO_OVERRIDE)});
    Constants({BRELK_CONSTANT(SAVE_DEFAULT), BRELK_CONSTANT(SAVE_QUIET), BRELK_CONSTANT(SAVE_BUILD_MIPMAPS),
               BRELK_CONSTANT(SAVE_ASCII), BRELK_CONSTANT(SAVE_SKIP_MESHES)});
}

} // namespace BrelkEngine::Lua
