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
};

} // namespace BrelkEngine::Culling
