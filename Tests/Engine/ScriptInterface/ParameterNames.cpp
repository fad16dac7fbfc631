#include "Tests/Engine/ScriptInterface/ParameterNames.h"

#include "Tests/Support/Folders.h"

#include <algorithm>
#include <filesystem>
#include <regex>

namespace BrelkEngine::Testing {
namespace {

using Role = Lua::Catalogue::Role;

std::string Lower(std::string text) {
    std::ranges::transform(text, text.begin(), [](unsigned char letter) { return std::tolower(letter); });
    return text;
}

/// The parts of a parameter list that starts after `(`; nothing if it has no end.
std::vector<std::string> SplitParameters(std::string_view text) {
    std::vector<std::string> parts(1);
    int depth = 0;
    for (const char letter : text) {
        if (letter == ')' && depth == 0) return parts;
        if (std::strchr("(<{", letter)) ++depth;
        if (std::strchr(")>}", letter)) --depth;
        if (letter == ';') break;
        if (letter == ',' && depth == 0)
            parts.emplace_back();
        else
            parts.back() += letter;
    }
    return {};
}

bool Contains(const std::string& text, const char* part) {
    return text.find(part) != std::string::npos;
}

bool ContainsWord(const std::string& text, const std::string& word) {
    return std::regex_search(text, std::regex("\\b" + word + "\\b"));
}

/// Whether a parameter that is declared as `type` can be what scripts know as `luaType`, whose C++ class is `cppClass`.
bool Agree(const std::string& type, const std::string& luaType, const std::string& cppClass) {
    static const std::regex NUMBER(R"(\b(float|double|u?int(\d+_t)?|size_t)\b)");
    static const std::regex GENERIC(R"(\b([A-Z]\w*(Ptr|Pointer)|Object|Reference|Vector3|Vector|Row)\b)");
    if (Contains(type, "vector<") || luaType.starts_with("table of"))
        return Contains(type, "vector<") && luaType.starts_with("table");
    if (Contains(type, "tring")) return luaType == "string";
    if (Contains(type, "bool")) return luaType == "boolean";
    if (std::regex_search(type, NUMBER)) return luaType == "number";
    if (luaType == "Object") return Contains(type, "_ptr<") || std::regex_search(type, GENERIC);
    if (cppClass != luaType || std::isupper(luaType[0]))
        return ContainsWord(type, luaType) || ContainsWord(type, cppClass) || std::regex_search(type, GENERIC);
    return luaType != "string" && luaType != "boolean" &&
           !(luaType == "number" && ContainsWord(type, "[di]?Vec.|Vector.*"));
}

} // namespace

ParameterNames::ParameterNames() {
    namespace fs = std::filesystem;
    std::vector<fs::path> files;
    for (const fs::path& path : fs::recursive_directory_iterator((RepositoryFolder() + "/Source/Classes").c_str()))
        if (path.extension() == ".h" || path.parent_path().filename() == "Bindings") files.push_back(path);
    std::ranges::sort(files);
    for (const fs::path& path : files)
        ReadSource(std::regex_replace(ReadBytes(path.string()), std::regex("//[^\n]*"), ""));
}

void ParameterNames::ReadSource(const std::string& text) {
    static const std::regex CLASS(R"-((?:class|struct) (\w+)[^;{}()=]*\{|Class<(\w+)[^;()]*\("(\w+)"\))-");
    static const std::regex FUNCTION(R"-((?:\b(\w+)|(?:"(\w+)"|name),\s*\[\]|(\w+) = \[\])\()-");
    static const std::regex PARAMETER(R"(\s*([^=]*[\w>][\s&*]+)(\w+)\s*(=[^]*)?)");

    static const std::regex TARGET(R"-("(\w+)",\s*(?:Overload<[^"]*>\()?&?(?:\w+::)*(\w+)\s*[,)])-");
    for (std::sregex_iterator match(text.begin(), text.end(), TARGET), end; match != end; ++match)
        targets.emplace((*match)[1], (*match)[2]);

    std::map<size_t, std::string> scopes{{0, ""}};
    for (std::sregex_iterator match(text.begin(), text.end(), CLASS), end; match != end; ++match) {
        if ((*match)[1].matched)
            scopes[match->position()] = (*match)[1];
        else
            owners[(*match)[3]] = (*match)[2];
    }

    for (std::sregex_iterator match(text.begin(), text.end(), FUNCTION), end; match != end; ++match) {
        Declaration declaration{std::prev(scopes.upper_bound(match->position()))->second, !(*match)[1].matched, {}, {}};
        for (const std::string& part :
             SplitParameters(std::string_view(text).substr(match->position() + match->length()))) {
            std::smatch parameter;
            if (!std::regex_match(part, parameter, PARAMETER)) {
                declaration.types.clear();
                break;
            }
            declaration.types.push_back(parameter[1]);
            declaration.names.push_back(parameter[2]);
        }
        if (declaration.types.empty()) continue;
        const std::string name = (*match)[1].str() + (*match)[2].str() + (*match)[3].str();
        declarations.emplace(Lower(name), std::move(declaration));
    }
}

std::string ParameterNames::CppClass(const std::string& luaName) const {
    static const std::map<std::string, std::string> TEMPLATES = {
        {"Aabb", "BasicAabb"}, {"Plane", "BasicPlane"}, {"Quat", "Quaternion"}, {"Mat4", "Matrix4"}};
    const std::string unprefixed = luaName.substr(!luaName.empty() && std::islower(luaName[0]));
    if (unprefixed.starts_with("Vec")) return "Vector";
    if (const auto found = TEMPLATES.find(unprefixed); found != TEMPLATES.end()) return found->second;
    const auto owner = owners.find(luaName);
    return owner != owners.end() ? owner->second : luaName.substr(0, luaName.find("Class"));
}

bool ParameterNames::Matches(const Declaration& declaration, const Lua::Catalogue::Form& form) const {
    const size_t count = declaration.types.size(), wanted = form.parameters.size();
    const bool hasSelf = form.role == Role::Method && wanted && form.parameters[0].type == form.owner;
    const size_t skipped = hasSelf && !declaration.isBinding ? 1 : 0;
    if (count + skipped != wanted) return false;
    for (size_t i = 0; i < count; ++i) {
        const std::string& type = form.parameters[skipped + i].type;
        if (!Agree(declaration.types[i], type, CppClass(type))) return false;
    }
    return true;
}

std::vector<std::string> ParameterNames::Find(const Lua::Catalogue::Form& form) const {
    const std::string owner = CppClass(form.owner);
    const Declaration* best = nullptr;
    int bestScore = -1;
    std::vector<std::string> candidates{Lower(form.role == Role::Constructor ? owner : form.name)};
    const auto [firstTarget, lastTarget] = targets.equal_range(form.name);
    for (auto i = firstTarget; i != lastTarget; ++i) candidates.push_back(Lower(i->second));
    if (form.parameters.size() > 1) candidates.emplace_back(); // templates that bind under the name they are given
    for (const std::string& name : candidates) {
        const auto [first, last] = declarations.equal_range(name);
        for (auto i = first; i != last; ++i) {
            const int score = 2 * i->second.isBinding + (i->second.owner == owner);
            if (score > bestScore && Matches(i->second, form)) best = &i->second, bestScore = score;
        }
        if (best) break;
    }
    if (!best) return {};
    std::vector<std::string> names = best->names;
    if (names.size() < form.parameters.size()) names.insert(names.begin(), "self");
    return names;
}

} // namespace BrelkEngine::Testing
