#pragma once

#include "Classes/Core/Object.h"

namespace BrelkEngine::Core {
class ThreadManager;
}

namespace BrelkEngine::Render {

/// Base of the objects that belong to the rendering thread, which makes Post() reach them there.
class Mirror : public Object {
public:
    static Core::ThreadManager* GetThreadManager();
};

} // namespace BrelkEngine::Render
