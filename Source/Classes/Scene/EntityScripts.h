#pragma once

#include "Classes/Core/String.h"
#include "Classes/Scene/Connection.h"

#include <memory>
#include <set>
#include <string>
#include <vector>

namespace BrelkEngine {

class ActorBase;

/// What a game attaches to an entity, and finds it by.
struct EntityScripts {
    std::vector<WString> paths;
    std::weak_ptr<ActorBase> actor;
    std::vector<Connection> connections;
    std::set<WString> tags;
    std::string uuid; ///< Empty until somebody asks for it.
    float floatValue = 0;
};

} // namespace BrelkEngine
