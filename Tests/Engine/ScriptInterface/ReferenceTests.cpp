#include "Tests/Engine/ScriptInterface/ParameterNames.h"
#include "Tests/Support/Folders.h"

#include <fstream>
#include <gmock/gmock.h>
#include <sstream>

namespace BrelkEngine::Testing {
namespace {

using Lua::Catalogue;
using Role = Catalogue::Role;

constexpr std::string_view MARKER = "<!-- Generated from the bindings: do not edit below this line. -->\n";

bool IsCalledWithColon(const Catalogue::Form& form) {
    return form.role == Role::Method && !form.name.starts_with("__") && !form.parameters.empty() &&
           form.parameters[0].type == form.owner;
}

/// The type is left out where it is a number or the default value shows it.
std::string Describe(const Catalogue::Parameter& parameter, const std::string& name) {
    const auto& [type, acceptsNil, defaultValue] = parameter;
    const bool isPlain = type == "number" || (!defaultValue.empty() && defaultValue != "nil");
    std::string text = name.empty() ? type : isPlain ? name : name + ": " + type;
    if (acceptsNil) text += "?";
    return defaultValue.empty() ? text : text + " = " + defaultValue;
}

std::string Signature(const Catalogue::Form& form) {
    static const ParameterNames allNames;
    std::vector<std::string> names;
    if (!form.name.starts_with("__")) names = allNames.Find(form);
    names.resize(form.parameters.size());

    const size_t first = IsCalledWithColon(form) ? 1 : 0;
    std::string text = (first ? ":" : form.role == Role::Method ? "." : "") + form.name + "(";
    for (size_t i = first; i < form.parameters.size(); ++i)
        text += (i > first ? ", " : "") + Describe(form.parameters[i], names[i]);
    return text + ")" + (form.result.empty() ? "" : " -> " + form.result);
}

std::string ListForms(const Catalogue& catalogue, const std::string& owner) {
    std::string text;
    for (const Catalogue::Form& form : catalogue.forms) {
        if (form.owner != owner || form.role == Role::Setter) continue;
        if (form.role != Role::Getter) {
            text += Signature(form) + "\n";
        } else if (form.name != "debug") {
            const bool writable = std::ranges::any_of(catalogue.forms, [&](const Catalogue::Form& other) {
                return other.role == Role::Setter && other.owner == owner && other.name == form.name;
            });
            text += "." + form.name + ": " + form.result + (writable ? "\n" : ", read-only\n");
        }
    }
    return text.empty() ? "" : "\n```\n" + text + "```\n";
}

std::string ListConstants(const Catalogue& catalogue) {
    std::ostringstream text;
    std::string lastFamily;
    for (const auto& [name, value] : catalogue.constants) {
        const std::string family = name.substr(0, name.find('_'));
        text << (family == lastFamily ? ", `" : "\n- `") << name << "` " << int64_t(value);
        lastFamily = family;
    }
    return text.str() + "\n";
}

std::string WriteReference(const Catalogue& catalogue) {
    std::string text = "\n## Functions\n" + ListForms(catalogue, "") + "\n## Classes\n";
    for (const auto& [name, base] : catalogue.classes)
        text += "\n### " + name + (base.empty() ? "" : " (" + base + ")") + "\n" + ListForms(catalogue, name);
    return text + "\n## Constants\n" + ListConstants(catalogue);
}

TEST(ScriptReference, TheDocumentListsWhatIsBound) {
    const String path = RepositoryFolder() + "/Docs/Scripting.md";
    const std::string document = ReadBytes(path);
    const size_t marker = document.find(MARKER);
    ASSERT_NE(marker, std::string::npos);

    const std::string expected = document.substr(0, marker + MARKER.size()) + WriteReference(Lua::GetCatalogue());
    if (std::getenv("BRELK_UPDATE_DOCS"))
        ASSERT_TRUE(std::ofstream(path) << expected << std::flush);
    else
        EXPECT_TRUE(document == expected) << "Run BRELK_UPDATE_DOCS=1 ./test -R ScriptReference";
}

TEST(ScriptReference, EveryTypeInAFormIsOneThatScriptsKnow) {
    const Catalogue catalogue = Lua::GetCatalogue();
    const auto isKnown = [&](const String& type) {
        const String element = type.Replace("table of ", "");
        return element.empty() || std::islower(element[0]) || catalogue.classes.contains(element);
    };
    for (const Catalogue::Form& form : catalogue.forms) {
        if (form.name == "AddPostEffect") continue; // only C++ can load an effect and hand it to a script
        EXPECT_TRUE(isKnown(form.result)) << form.owner << " " << Signature(form);
        for (const auto& parameter : form.parameters)
            EXPECT_TRUE(isKnown(parameter.type)) << form.owner << " " << Signature(form);
    }
}

} // namespace
} // namespace BrelkEngine::Testing
