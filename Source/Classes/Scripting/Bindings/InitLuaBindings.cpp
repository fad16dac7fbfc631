#include "Classes/Scripting/VirtualMachine.h"

// One entry for each binding file. Math comes first, since other files use its values as default arguments.
// clang-format off
#define BRELK_BINDINGS(X) \
    X(BindVectors) \
    X(BindGeometry) \
    X(BindMathFunctions) \
    X(BindCore) \
    X(BindEvents) \
    X(BindFileSystem) \
    X(BindStreams) \
    X(BindAssets)                                                                                                    \
    X(BindEntities) \
    X(BindWorlds)                                                                                                    \
    X(BindAssets) \
    X(BindImages)                                                                                                    \
    // clang-format on

namespace BrelkEngine {

namespace Lua {
#define BRELK_DECLARE(function) void function();
BRELK_BINDINGS(BRELK_DECLARE)
} // namespace Lua

void Core::InitLuaBindings() {
#define BRELK_CALL(function) Lua::function();
    BRELK_BINDINGS(BRELK_CALL)
}

} // namespace BrelkEngine
