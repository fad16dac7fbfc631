#include "Classes/Materials/PostEffect.h"

#include "Classes/Files/AssetJson.h"
#include "Classes/Files/AssetLoading.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Materials/Shader.h"
#include "Classes/Materials/ShaderModule.h"
#include "Classes/Rendering/RenderPostEffect.h"
#include "Classes/Rendering/RenderingThreadManager.h"

#include <climits>
#include <nlohmann/json.hpp>
#include <utility>

namespace BrelkEngine {

using namespace Render;

namespace {

constexpr int MAX_MIP_LEVELS = 14;

constexpr std::pair<std::string_view, PostEffectSampler> SAMPLER_NAMES[] = {
    {"PREVPASS", SAMPLER_PREVPASS},
    {"NORMAL", SAMPLER_NORMAL},
    {"DEPTH", SAMPLER_DEPTH},
    {"METALLICROUGHNESS", SAMPLER_METALLICROUGHNESS},
    {"ALBEDO", SAMPLER_ALBEDO},
    {"TRANSPARENCY", SAMPLER_TRANSPARENCY},
    {"TRANSPARENCY_NORMAL", SAMPLER_TRANSPARENCY_NORMAL},
    {"ZPOSITION", SAMPLER_ZPOSITION},
};

int ReadCount(const Json& value, int fallback, int most) {
    return value.is_number_unsigned() ? int(std::min<uint64_t>(value.get<uint64_t>(), most)) : fallback;
}

bool Fail(const std::string& message) {
    Print("Error: " + message);
    return false;
}

/// Fills one render-side effect from the "postEffect" object of a file.
class EffectReader {
public:
    explicit EffectReader(int flags) : flags(flags) {}

    bool Read(const Json& json) {
        const Json& subpasses = Member(json, "subpasses");
        if (!subpasses.is_array()) return false;
        if (const Json& textures = Member(json, "textures"); textures.is_array())
            for (const Json& entry : textures)
                if (entry.is_object() && !ReadTexture(entry)) return false;
        effect->deferIndirectLighting = Member(json, "deferIndirectLighting") == true;
        return std::all_of(subpasses.begin(), subpasses.end(), [&](const Json& entry) { return ReadSubpass(entry); });
    }

    std::shared_ptr<RenderPostEffect> effect = std::make_shared<RenderPostEffect>();
    std::vector<std::shared_ptr<Shader>> shaders;

private:
    bool ReadTexture(const Json& json) {
        PostEffectTexture& texture = effect->textures.emplace_back();
        if (const Json& size = Member(json, "size"); size.is_array() && size.size() >= 2) {
            for (int axis = 0; axis < 2; ++axis) {
                if (!size[axis].is_number() && !size[axis].is_boolean()) return Fail("Texture size is not a number");
                texture.size[axis] = size[axis].get<float>();
            }
        }
        texture.miplevels = std::max(ReadCount(Member(json, "miplevels"), 1, MAX_MIP_LEVELS), 1);
        texture.format = ReadCount(Member(json, "format"), texture.format, INT_MAX);
        return true;
    }

    bool ReadSubpass(const Json& json) {
        if (!Member(json, "shader").is_object()) return false;
        PostEffectSubpass& subpass = effect->subpasses.emplace_back();
        subpass.mipLevel = ReadCount(Member(json, "mipLevel"), 0, INT_MAX);
        const Json& modules = Member(json["shader"], "float32");
        return ReadShader(Member(modules, "fragment"), subpass.shader) &&
               ReadShader(Member(modules, "fragmentMS"), subpass.multisampleShader) &&
               ReadAttachments(Member(json, "colorAttachments"), subpass) &&
               ReadSamplers(Member(json, "samplers"), subpass);
    }

    bool ReadShader(const Json& path, std::shared_ptr<RenderShader>& result) {
        if (!path.is_string()) return true;
        const auto shader = LoadFullScreenShader(path.get<std::string>(), flags);
        if (!shader) return false;
        shaders.push_back(shader);
        result = shader->GetRenderShader();
        return true;
    }

    bool IsTextureIndex(const Json& value) const {
        return value.is_number() && value.get<double>() >= 0 && value.get<double>() < double(effect->textures.size());
    }

    bool ReadAttachments(const Json& json, PostEffectSubpass& subpass) const {
        for (size_t i = 0; json.is_array() && i < std::min(json.size(), subpass.colorAttachments.size()); ++i) {
            if (!IsTextureIndex(json[i])) return Fail("Color attachment index out of range (" + json[i].dump() + ")");
            subpass.colorAttachments[i] = json[i].get<int>();
            if (subpass.mipLevel >= effect->textures[subpass.colorAttachments[i]].miplevels)
                return Fail("Mip level out of range (" + std::to_string(subpass.mipLevel) + ")");
        }
        return true;
    }

    bool ReadSamplers(const Json& json, PostEffectSubpass& subpass) const {
        for (size_t i = 0; json.is_array() && i < std::min(json.size(), subpass.samplers.size()); ++i) {
            if (json[i].is_string()) {
                const auto name = json[i].get<std::string>();
                const auto found = std::ranges::find_if(SAMPLER_NAMES, [&](auto entry) { return entry.first == name; });
                if (found == std::end(SAMPLER_NAMES)) return Fail("Unknown sampler \"" + name + "\"");
                subpass.samplers[i] = found->second;
            } else if (IsTextureIndex(json[i])) {
                subpass.samplers[i] = json[i].get<int>();
            } else {
                return Fail("Sampler index out of range (" + json[i].dump() + ")");
            }
        }
        return true;
    }

    int flags;
};

} // namespace

PostEffect::PostEffect() : renderEffect(std::make_shared<RenderPostEffect>()) {}

PostEffect::~PostEffect() {
    GetRenderingThreadManager()->Release(std::move(renderEffect));
}

void PostEffect::Unload() {
    GetRenderingThreadManager()->Release(std::exchange(renderEffect, std::make_shared<RenderPostEffect>()));
    shaders.clear();
}

bool PostEffect::Load(const std::shared_ptr<Stream>& stream, int flags) {
    EffectReader reader(flags);
    if (!stream || !reader.Read(Member(LoadAssetJson(stream, flags), "postEffect"))) return false;
    Unload();
    renderEffect = std::move(reader.effect);
    shaders = std::move(reader.shaders);
    return true;
}

std::shared_ptr<Asset> PostEffect::Copy() {
    RuntimeError("Assert failed.");
}

std::shared_ptr<PostEffect> LoadPostEffect(const WString& path, int flags) {
    return LoadCachedAsset<PostEffect>(path, flags, [&](PostEffect& effect) {
        Print("Loading posteffect " + ShownPath(path));
        if (effect.Reload(flags)) return true;
        Warn("Error: Failed to load posteffect " + ShownPath(path) + ".");
        return false;
    });
}

} // namespace BrelkEngine
