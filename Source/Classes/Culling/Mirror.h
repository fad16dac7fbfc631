#pragma once

#include <cstdint>

namespace BrelkEngine::Core {
class ThreadManager;
}

namespace BrelkEngine::Culling {

/// Base of the objects that belong to the culling thread, which makes Post() reach them there. None of them owns an
/// object of the rendering thread, so they may be destroyed on any thread.
struct Mirror {
    static Core::ThreadManager* GetThreadManager();

    /// Counts the changes to meshes, materials and nodes that may alter a shadow although nothing moved. The main
    /// thread does not know which lights they concern, so each light looks for itself when the count has grown.
    static inline uint64_t casterEdits = 0;
};

} // namespace BrelkEngine::Culling
