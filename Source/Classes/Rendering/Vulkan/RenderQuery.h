#pragma once

#include "Classes/Core/Object.h"
#include "Classes/Math/Aabb.h"

namespace BrelkEngine::Render {

/// The state of a yes-or-no question about a box. It records no GPU commands, so an ended query stays pending.
class RenderQuery : public Object {
public:
    enum class State { Idle, Begun, Pending, Complete };

    explicit RenderQuery(const std::shared_ptr<Object>& owner) : owner(owner) {}

    void Begin() { state = State::Begun; }
    void End() { state = State::Pending; }

    void Reset() {
        state = State::Idle;
        result = false;
    }

    State GetState() const { return state; }

    /// The answer of the last completed query.
    bool GetResult() const { return result; }

    std::shared_ptr<Object> GetOwner() const { return owner.lock(); }

    Aabb bounds;

private:
    std::weak_ptr<Object> owner;
    State state = State::Idle;
    bool result = false;
};

} // namespace BrelkEngine::Render
