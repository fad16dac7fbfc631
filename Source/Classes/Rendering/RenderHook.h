#pragma once

#include <functional>
#include <memory>

struct VkDevice_T;
struct VkInstance_T;
struct VkCommandBuffer_T;

namespace BrelkEngine {

class Object;

/// The points of a frame at which a program can record Vulkan commands of its own.
enum HookId : int {
    HOOKID_RENDER = 1,   ///< after the shadow maps and before the cameras, outside of any rendering
    HOOKID_TRANSFER = 2, ///< after the frame's uploads
};

namespace Render {

/// The handles that a hook records with.
struct VkRenderer {
    VkDevice_T* device;
    VkInstance_T* instance;
    VkCommandBuffer_T* commandbuffer;
};

/// Called on the rendering thread with the hook's object, which is kept alive until the GPU has run the commands. Both
/// the object and what the function holds end on the main thread.
using HookFunction = std::function<void(const VkRenderer& renderer, std::shared_ptr<Object> object)>;

struct RenderHook {
    HookId id;
    HookFunction function;
    std::weak_ptr<Object> object;
    bool needsObject; ///< the hook ends with its object
    bool repeat;      ///< else it runs once
};

} // namespace Render
} // namespace BrelkEngine
