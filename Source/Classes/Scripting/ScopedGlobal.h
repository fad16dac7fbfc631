#pragma once

#include "Classes/Scripting/Lua.h"
#include "Classes/Scripting/Reference.h"

namespace BrelkEngine::Lua {

/// Pops a value into a global, which gets its old value back at the end of the scope.
class ScopedGlobal {
public:
    explicit ScopedGlobal(const char* name) : name(name) {
        GetGlobal(name);
        outer = Reference(-1);
        Pop();
        SetGlobal(name);
    }

    ~ScopedGlobal() {
        outer.Push();
        SetGlobal(name);
    }

    ScopedGlobal(const ScopedGlobal&) = delete;
    ScopedGlobal& operator=(const ScopedGlobal&) = delete;

private:
    const char* name;
    Reference outer;
};

} // namespace BrelkEngine::Lua
