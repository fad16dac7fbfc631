#include "Classes/Materials/ShaderModule.h"

#include "Classes/Files/AssetLoading.h"
#include "Classes/Files/Buffer.h"
#include "Classes/Files/Stream.h"
#include "Classes/Rendering/RenderingThreadManager.h"
#include "Classes/Rendering/Vulkan/RenderShaderModule.h"

namespace BrelkEngine {

using Render::GetRenderingThreadManager;
using Render::RenderShaderModule;

ShaderModule::ShaderModule() : renderModule(std::make_shared<RenderShaderModule>()) {}

ShaderModule::~ShaderModule() {
    GetRenderingThreadManager()->Release(std::move(renderModule));
}

void ShaderModule::Unload() {
    GetRenderingThreadManager()->Post(&RenderShaderModule::SetData, renderModule, nullptr, 0);
}

bool ShaderModule::Reload(int flags) {
    if (!(flags & LOAD_QUIET)) Print("Loading shader module " + ShownPath(path));
    return Asset::Reload(flags);
}

bool ShaderModule::Load(const std::shared_ptr<Stream>& stream, int) {
    static constexpr const char* ENDINGS[Render::SHADER_STAGE_COUNT] = {"vert.spv", "tesc.spv", "tese.spv",
                                                                        "geom.spv", "frag.spv", "comp.spv"};
    const auto ending = std::ranges::find_if(ENDINGS, [&](const char* text) { return path.Lower().EndsWith(text); });
    if (!stream || ending == std::end(ENDINGS)) return false;

    const auto code = stream->ReadRemaining();
    const auto& thread = GetRenderingThreadManager();
    thread->Post(&RenderShaderModule::SetData, renderModule, CreateBuffer(code->Data(), code->GetSize()),
                 static_cast<int>(ending - ENDINGS));
    thread->Post(&RenderShaderModule::SetPath, renderModule, path.ToUtf8());
    return true;
}

std::shared_ptr<Asset> ShaderModule::Copy() {
    RuntimeError("Assert failed.");
}

uint64_t ShaderModule::GetHandle() const {
    const uint64_t handle = renderModule->GetVulkanHandle();
    if (handle == 0) GetRenderingThreadManager()->Post(&RenderShaderModule::GetHandle, renderModule);
    return handle;
}

std::shared_ptr<ShaderModule> LoadShaderModule(const WString& path, int flags) {
    return LoadCachedAsset<ShaderModule>(path, flags, [flags](ShaderModule& module) {
        if (module.Reload(flags)) return true;
        if (!(flags & LOAD_QUIET)) Print("Error: Failed to load shader module " + ShownPath(module.GetPath()));
        return false;
    });
}

} // namespace BrelkEngine
