#include "Classes/Scene/Connection.h"

#include "Classes/Scene/Entity.h"
#include "Classes/Scripting/Lua.h"
#include "Classes/Scripting/ScopedGlobal.h"

namespace BrelkEngine {
namespace {

bool IsFunctionName(const std::string& text) {
    return text.find_first_of("\n\t :=.()") == std::string::npos;
}

bool CallFunction(const std::string& name, const std::shared_ptr<Entity>& target) {
    if (!target) {
        Lua::GetGlobal(name);
        return Lua::IsFunction() && Lua::Call(0, 0);
    }
    Lua::PushObject(target);
    Lua::GetField(name, -1);
    if (!Lua::IsFunction()) return false;
    Lua::PushObject(target);
    return Lua::Call(1, 0);
}

void RunCode(const std::string& code, const std::shared_ptr<Entity>& target) {
    if (!target) {
        Lua::ExecuteString(code);
        return;
    }
    Lua::PushObject(target);
    const Lua::ScopedGlobal self("self");
    Lua::ExecuteString(code);
}

} // namespace

bool Connection::Fire() const {
    const auto owner = source.lock();
    if (!owner) return false;

    const Lua::StackGuard guard;
    const auto& receiver = targetsSource ? owner : target;
    if (IsFunctionName(input)) return CallFunction(input, receiver);
    RunCode(input, receiver);
    return false;
}

} // namespace BrelkEngine
