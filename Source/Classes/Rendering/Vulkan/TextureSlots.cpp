#include "Classes/Rendering/Vulkan/TextureSlots.h"

#include "Classes/Core/GameEngine.h"
#include "Classes/Core/IDSystem.h"
#include "Classes/Core/Report.h"

#include <algorithm>

namespace BrelkEngine::Render {

namespace {

struct KindInfo {
    const char* setting; ///< null for a fixed limit
    int defaultLimit;
    const char* name;
    const char* storageName;
};

/// By TextureKind.
constexpr KindInfo KINDS[TEXTURE_KIND_COUNT] = {
    {"maxTextures", 512, "2D", "2D"},
    {"maxCubemaps", 128, "cubemap", "storage cubemap"},
    {"maxShadowmaps", 64, "2D shadow map", "2D shadow map"},
    {"maxIntegerTextures", 32, "integer", "integer"},
    {"maxUIntegerTextures", 32, "unsigned integer", "unsigned integer"},
    {"maxVolumeTextures", 256, "volume", "storage volume"},
    {"maxCubeShadowmaps", 128, "cube shadowmap", "cube shadowmap"},
    {nullptr, 32, "2DMS", "2DMS"},
};

/// Every array must hold its default textures.
constexpr int MIN_LIMIT = 2;

} // namespace

TextureSlots::TextureSlots() {
    for (Pool& pool : pools) pool.ids = CreateIDSystem();
}

int TextureSlots::GetLimit(TextureKind kind) {
    const KindInfo& info = KINDS[kind];
    if (!info.setting) return info.defaultLimit;
    return std::max(GetEngine()->GetProjectInteger(info.setting, info.defaultLimit), MIN_LIMIT);
}

int TextureSlots::Allocate(TextureKind kind, bool storage, int count, const std::shared_ptr<RenderTexture>& texture) {
    Pool& pool = pools[kind];
    const int slot = pool.ids->AllocateRange(count);
    if (slot + count > GetLimit(kind)) {
        pool.ids->Free(slot);
        RuntimeError(std::string("Too many ") + (storage ? KINDS[kind].storageName : KINDS[kind].name) + " textures.");
    }
    if (slot >= int(pool.textures.size())) pool.textures.resize(slot + 1);
    pool.textures[slot] = texture;
    return slot;
}

void TextureSlots::Free(TextureKind kind, int slot) {
    pools[kind].ids->Free(slot);
}

std::shared_ptr<RenderTexture> TextureSlots::Find(TextureKind kind, int slot) const {
    const auto& textures = pools[kind].textures;
    return slot >= 0 && slot < int(textures.size()) ? textures[slot].lock() : nullptr;
}

} // namespace BrelkEngine::Render
