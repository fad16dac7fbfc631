#pragma once

#include <memory>

struct lua_State;

namespace BrelkEngine::Lua {

/// Keeps a Lua value alive from C++. Copies share the value. It may be destroyed on any thread, and reads as nil once
/// the state it came from has been closed.
class Reference {
public:
    /// nil.
    Reference() = default;

    /// The value at a stack index, which stays on the stack.
    explicit Reference(int index);
    Reference(lua_State* thread, int index);

    void Push() const;
    void Push(lua_State* thread) const;

    /// False for nil.
    explicit operator bool() const;

private:
    struct Slot;
    std::shared_ptr<const Slot> slot;
};

} // namespace BrelkEngine::Lua
