#include "Classes/Rendering/Vulkan/TextureSlots.h"

#include "Classes/Core/GameEngine.h"
#include "Classes/Core/IDSystem.h"
#include "Classes/Core/Report.h"

#include <algorithm>
#include <limits>

namespace BrelkEngine::Render {

namespace {

struct KindInfo {
    const char* setting; ///< null for a fixed limit
    int defaultLimit;
    const char* name;
    int reserved; ///< for the renderer's own images
};

/// By TextureKind.
constexpr KindInfo KINDS[TEXTURE_KIND_COUNT] = {
    {"maxTextures", 512, "2D", 64},
    {"maxCubemaps", 128, "cubemap", 32},
    {"maxShadowmaps", 64, "2D shadow map", 1},
    {"maxIntegerTextures", 32, "integer", 1},
    {"maxUIntegerTextures", 32, "unsigned integer", 1},
    {"maxVolumeTextures", 256, "volume", 2},
    {"maxCubeShadowmaps", 128, "cube shadowmap", 1},
    {nullptr, 32, "2DMS", 32},
};

} // namespace

TextureSlots::TextureSlots() {
    for (Pool& pool : pools) pool.ids = CreateIDSystem();
}

int TextureSlots::GetLimit(TextureKind kind) {
    const KindInfo& info = KINDS[kind];
    if (!info.setting) return info.defaultLimit;
    return std::max(GetEngine()->GetProjectInteger(info.setting, info.defaultLimit), 0);
}

int TextureSlots::GetCount(TextureKind kind) {
    return int(std::min<int64_t>(int64_t(GetLimit(kind)) + KINDS[kind].reserved, std::numeric_limits<int>::max()));
}

int TextureSlots::Allocate(TextureKind kind, bool internal, int count, const std::shared_ptr<RenderTexture>& texture) {
    Pool& pool = pools[kind];
    const int slot = pool.ids->AllocateRange(count);
    const int64_t limit = internal ? GetCount(kind) : GetLimit(kind);
    if (int64_t(slot) + count > limit) {
        pool.ids->Free(slot);
        const KindInfo& info = KINDS[kind];
        String message = "Error: Too many " + String(info.name) + " textures. Those beyond " + String(limit) +
                         " are not shown until others are gone.";
        if (info.setting) message += " The project setting \"" + String(info.setting) + "\" is the limit.";
        Warn(message);
        return -1;
    }
    if (slot >= int(pool.textures.size())) pool.textures.resize(slot + 1);
    pool.textures[slot] = texture;
    return slot;
}

void TextureSlots::Free(TextureKind kind, int slot) {
    pools[kind].ids->Free(slot);
    freed = true;
}

void TextureSlots::ServeWaiting() {
    if (freed.exchange(false)) waiting.RemoveIf([](SlotWaiter& waiter) { return waiter.OnFreeSlot(); });
}

std::shared_ptr<RenderTexture> TextureSlots::Find(TextureKind kind, int slot) const {
    const auto& textures = pools[kind].textures;
    return slot >= 0 && slot < int(textures.size()) ? textures[slot].lock() : nullptr;
}

} // namespace BrelkEngine::Render
