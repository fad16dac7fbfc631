#include "Classes/Core/Report.h"
#include "Classes/Core/Time.h"
#include "Classes/Files/Language.h"
#include "Classes/Files/Utilities.h"
#include "Classes/Math/Mat4.h"
#include "Classes/Scripting/Binding.h"

#include <csignal>

namespace BrelkEngine::Lua {
namespace {

template <class T>
void PrintValue(const T& value) {
    Print(value.ToString());
}

/// Takes the flag as a boolean or as a number.
bool IsCritical(const Reference& flag) {
    return To<bool>(flag).value_or(To<double>(flag).value_or(0) != 0);
}

void BindReporting() {
    Function("Print", [](const String& text) { Print(text); });
    Function("Print", &PrintValue<Vec2>);
    Function("Print", &PrintValue<Vec3>);
    Function("Print", &PrintValue<Vec4>);
    Function("Print", &PrintValue<Mat4>);
    Function("Warn", &Warn);
    Function("DebugLog", [](const String&) {});
    Function("DebugBreak", [] { std::raise(SIGTRAP); });
    Function("RuntimeError", [](const WString& text) { RuntimeError(text); });
    Function("Assert", [](bool holds, const WString& text) { Assert(holds, text); }, "Assert failed.");
    Function(
        "Assert", [](const std::shared_ptr<Object>& object, const WString& text) { Assert(object, text); },
        "Assert failed.");

    const auto notify = [](const WString& text, const WString& title, const Reference& critical) {
        Notify(text, title, IsCritical(critical));
    };
    const auto confirm = [](const WString& text, const WString& title, const Reference& critical) {
        return Confirm(text, title, IsCritical(critical)) ? 1 : 0;
    };
    Function("Notify", notify, "", false);
    Function("Confirm", confirm, "", false);
}

} // namespace

void BindCore() {
    Class<Object>("Object").Debug(
        [](Object& object, const Table& table) { table.Set("address", object.Object::ToString()); });

    Class<Language>("Language");
    Function("LoadLanguage", &LoadLanguage);
    Function("SetLanguage", &SetLanguage);

    Function("import", &import);
    Function("RunScript", [](const WString& path) { RunScript(path); });

    Function("Find", [](const String& text, const String& sought) { return text.Find(sought) + 1; });
    Function("Chr", &Chr);

    Function("Millisecs", &Millisecs);
    Function("CurrentTime", &Millisecs);
    Function("Sleep", &Sleep);
    Function("GetMemoryUsage", &GetMemoryUsage);

    BindReporting();
}

} // namespace BrelkEngine::Lua
