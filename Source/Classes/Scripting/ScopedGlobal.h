#pragma once

#include "Classes/Scripting/Reference.h"

namespace BrelkEngine::Lua {

/// Pops a value into a global, which gets its old value back at the end of the scope. Works past the metatable that a
/// game may have given its globals to find misspelt names.
class ScopedGlobal {
public:
    explicit ScopedGlobal(const char* name);
    ~ScopedGlobal();

    ScopedGlobal(const ScopedGlobal&) = delete;
    ScopedGlobal& operator=(const ScopedGlobal&) = delete;

private:
    const char* name;
    Reference outer;
};

} // namespace BrelkEngine::Lua
