#pragma once

#include "Classes/Core/Object.h"

#include <memory>
#include <string>
#include <utility>

namespace BrelkEngine {

class Entity;

/// Wires a named output of an entity to Lua.
class Connection : public Object {
public:
    Connection() = default;
    explicit Connection(std::shared_ptr<Entity> target) : target(std::move(target)) {}

    /// Calls `input` as a method of the target, or as a global function when there is none. An input that is not a
    /// plain name is run as code, with the target as `self`. True only when a function was called and succeeded.
    bool Fire() const;

    std::shared_ptr<Entity> target;
    std::weak_ptr<Entity> source; ///< The owner; nothing fires once it is gone.
    bool targetsSource = false;   ///< In place of a `target` through which the owner would keep itself alive.
    std::string output;
    std::string input;
};

} // namespace BrelkEngine
