#pragma once

#include <map>
#include <string>
#include <vector>

namespace BrelkEngine::Lua {

/// What the bindings offer to scripts, as plain data for documentation and tests. Types are named as in error messages:
/// "number", "Vec3", "table of EntityClass".
struct Catalogue {
    enum class Role { Function, Constructor, Getter, Setter, Method };

    struct Parameter {
        std::string type;
        bool acceptsNil = false;
        std::string defaultValue; ///< As a script would write it; empty when the argument is required.
    };

    /// One way to call a name.
    struct Form {
        Role role;
        std::string owner; ///< The class; empty for a global function.
        std::string name;
        std::vector<Parameter> parameters; ///< With the object first, where there is one.
        std::string result;                ///< Empty when there is none.
    };

    /// Sorted by owner, role and name. The forms of one name are in the order in which they are tried.
    std::vector<Form> forms;

    /// Every class with its base, which is empty for Object and for the classes that are copied.
    std::map<std::string, std::string> classes;
    std::map<std::string, double> constants;
};

/// Reads the current state, so globals that scripts have changed show as they are now.
Catalogue GetCatalogue();

} // namespace BrelkEngine::Lua
