#include "Tests/Engine/Support/RunLua.h"

#include "Classes/Scripting/Lua.h"

#include <lua.hpp>

namespace BrelkEngine::Testing {
namespace {

constexpr const char* HELPERS = R"lua(
    local function numbers(value)
        if type(value) == "number" then return {value} end
        return {value.x, value.y, value.z, value.w}
    end

    function near(a, b, tolerance)
        local actual, expected = numbers(a), numbers(b)
        for i = 1, math.max(#actual, #expected) do
            if not (actual[i] and expected[i] and math.abs(actual[i] - expected[i]) <= (tolerance or 1e-4)) then
                error(tostring(a) .. " is not near " .. tostring(b), 2)
            end
        end
        return true
    end

    function fails(action, text)
        local succeeded, message = pcall(action)
        if succeeded then error("no error was raised", 2) end
        if not tostring(message):find(text or "", 1, true) then error("another error: " .. tostring(message), 2) end
        return true
    end
)lua";

} // namespace

testing::AssertionResult RunLua(const std::string& code) {
    Lua::SetErrorsFatal(false);
    const Lua::StackGuard guard;
    Lua::ExecuteString(HELPERS);
    lua_State* L = Lua::GetState();
    if (luaL_loadbuffer(L, code.data(), code.size(), "=line") == 0 && lua_pcall(L, 0, 0, 0) == 0)
        return testing::AssertionSuccess();
    return testing::AssertionFailure() << Lua::ToString();
}

} // namespace BrelkEngine::Testing
