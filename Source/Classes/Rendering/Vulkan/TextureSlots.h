#pragma once

#include "Classes/Core/WeakList.h"

#include <array>
#include <atomic>
#include <memory>
#include <vector>

namespace BrelkEngine {
class IDSystem;
}

namespace BrelkEngine::Render {

class RenderTexture;

/// Textures of one kind share an array of samplers, which shaders index by the texture's slot.
enum TextureKind {
    TEXTURE_KIND_2D,
    TEXTURE_KIND_CUBE,
    TEXTURE_KIND_SHADOW,
    TEXTURE_KIND_INTEGER,
    TEXTURE_KIND_UNSIGNED,
    TEXTURE_KIND_VOLUME,
    TEXTURE_KIND_CUBE_SHADOW,
    TEXTURE_KIND_MULTISAMPLED,
    TEXTURE_KIND_COUNT,
};

/// What goes without a slot until others are gone. Rendering thread only.
class SlotWaiter {
public:
    virtual ~SlotWaiter() = default;

    /// Some slot has come free. False to go on waiting.
    virtual bool OnFreeSlot() = 0;
};

/// Hands out the slots of the bindless texture arrays and remembers who holds each.
class TextureSlots {
public:
    TextureSlots();

    /// How many slots of a kind the program's textures may take, from the project settings.
    static int GetLimit(TextureKind kind);

    /// All slots of a kind: the limit and those that are kept for the renderer's own images.
    static int GetCount(TextureKind kind);

    /// The first of `count` consecutive slots. When the kind has none left, it says so once and returns -1.
    int Allocate(TextureKind kind, bool internal, int count, const std::shared_ptr<RenderTexture>& texture);

    /// Any thread.
    void Free(TextureKind kind, int slot);

    /// Until it is content.
    void Await(std::weak_ptr<SlotWaiter> waiter) { waiting.Add(std::move(waiter)); }

    /// Once for each pass of the rendering thread: tells those who wait when a slot has come free since.
    void ServeWaiting();

    /// The texture whose run of slots starts at `slot`, or null.
    std::shared_ptr<RenderTexture> Find(TextureKind kind, int slot) const;

private:
    struct Pool {
        std::shared_ptr<IDSystem> ids;
        std::vector<std::weak_ptr<RenderTexture>> textures;
    };

    std::array<Pool, TEXTURE_KIND_COUNT> pools;
    WeakSet<SlotWaiter> waiting;
    std::atomic<bool> freed = false;
};

} // namespace BrelkEngine::Render
