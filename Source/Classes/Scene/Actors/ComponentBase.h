#pragma once

#include "Classes/Core/Object.h"

namespace BrelkEngine {

/// One piece of native behaviour, owned by an actor.
class ComponentBase : public Object {
public:
    /// Runs once, before the component's first update.
    virtual void Start() { started = true; }

    bool started = false;
};

} // namespace BrelkEngine
