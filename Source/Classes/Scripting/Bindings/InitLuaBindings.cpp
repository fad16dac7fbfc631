#include "Classes/Scripting/VirtualMachine.h"

namespace BrelkEngine {

namespace Lua {
#define X(function) void function();
#include "Classes/Scripting/Bindings/BindingList.inc"
#undef X
} // namespace Lua

void Core::InitLuaBindings() {
#define X(function) Lua::function();
#include "Classes/Scripting/Bindings/BindingList.inc"
#undef X
}

} // namespace BrelkEngine
