#pragma once

#include "Classes/Scripting/Catalogue.h"

namespace BrelkEngine::Testing {

/// What the sources call the parameters of bound functions. Compiled bindings know only their types.
class ParameterNames {
public:
    /// Reads the engine's headers and bindings.
    ParameterNames();

    /// One name for each parameter, or none where no declaration has these parameters.
    std::vector<std::string> Find(const Lua::Catalogue::Form& form) const;

private:
    struct Declaration {
        std::string owner; ///< The C++ class that it stands in.
        bool isBinding;    ///< A lambda that takes the object first, where there is one.
        std::vector<std::string> types, names;
    };

    void ReadSource(const std::string& text);
    std::string CppClass(const std::string& luaName) const;
    bool Matches(const Declaration& declaration, const Lua::Catalogue::Form& form) const;

    std::multimap<std::string, Declaration> declarations; ///< By name in lower case.
    std::multimap<std::string, std::string> targets;      ///< C++ functions by the names that they are bound under.
    std::map<std::string, std::string> owners;            ///< C++ classes by their names in Lua.
};

} // namespace BrelkEngine::Testing
