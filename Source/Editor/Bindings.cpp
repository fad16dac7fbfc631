#include "Editor/Bindings.h"

#include "Classes/Core/GameEngine.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Stream.h"
#include "Classes/Files/Web.h"
#include "Classes/GUI/Dialogs.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Widgets/PropertyGrid.h"
#include "Classes/GUI/Widgets/SplitterPanel.h"
#include "Classes/GUI/Window.h"
#include "Classes/Images/Icon.h"
#include "Classes/Scene/Entity.h"
#include "Classes/Scene/World.h"
#include "Classes/Scripting/Binding.h"
#include "Editor/Browser/AssetBrowser.h"
#include "Editor/Panels/SceneBrowser.h"
#include "Editor/Panels/SceneObject.h"
#include "Editor/Program.h"
#include "Editor/Windows/Console.h"
#include "Editor/Windows/OptionsWindow.h"

namespace BrelkEngine::Editor {
namespace {

/// The paths from scripts' save dialogs, as the dialog spelled them, by their lower-case form.
struct SandboxAllowedFiles : std::multimap<WString, WString> {};

/// The chosen file that a script means by `path`, or empty.
WString FindAllowedFile(const WString& path) {
    const auto [first, last] = Core::Global<SandboxAllowedFiles>().equal_range(path.Lower());
    if (first == last) return {};
    return std::any_of(first, last, [&](const auto& entry) { return entry.second == path; }) ? path : first->second;
}

template <class Write>
bool WithAllowedFile(const WString& path, Write write) {
    const WString file = FindAllowedFile(path);
    return !file.empty() && write(file);
}

template <std::shared_ptr<Stream> (*OPEN)(const WString&)>
std::shared_ptr<Stream> OpenAllowedFile(const WString& path) {
    const WString file = FindAllowedFile(path);
    return file.empty() ? nullptr : OPEN(file);
}

WString RequestAndAllowFile(const WString& title, const WString& folder, const WString& filter, int index, bool save) {
    const WString path = RequestFile(title, folder, filter, index, save);
    if (save && !path.empty()) Core::Global<SandboxAllowedFiles>().emplace(path.Lower(), path);
    return path;
}

void BindFileFunctions() {
    for (const char* name :
         {"WriteFile", "OpenFile", "RequestFile", "CreateFile", "CopyFile", "CopyDir", "DownloadFile"})
        Lua::Global(name, nullptr);
    Lua::Function("WriteFile", &OpenAllowedFile<WriteFile>);
    Lua::Function("OpenFile", &OpenAllowedFile<OpenFile>);
    Lua::Function("RequestFile", &RequestAndAllowFile, "", "All Files:*", 0, false);

    Lua::Function("CreateFile", [](const WString& path) { return WithAllowedFile(path, &CreateFile); });
    Lua::Function("CopyFile", [](const WString& source, const WString& destination) {
        return WithAllowedFile(destination, [&](const WString& file) { return CopyFile(source, file); });
    });
    Lua::Function(
        "CopyDir",
        [](const WString& source, const WString& destination, bool recursive) {
            return WithAllowedFile(destination,
                                   [&](const WString& folder) { return CopyDir(source, folder, recursive); });
        },
        true);
    Lua::Function("DownloadFile", [](const WString& url, const WString& destination) {
        return WithAllowedFile(destination, [&](const WString& file) { return DownloadFile(url, file); });
    });
}

/// A field that scripts may replace, but not clear: the editor relies on it.
template <auto MEMBER, class Owner, class Base>
void BindRequired(Lua::Class<Owner, Base>& type, const char* name) {
    using Value = typename std::remove_reference_t<decltype(std::declval<Owner&>().*MEMBER)>::element_type;
    type.Property(
        name, [](Owner& owner) { return owner.*MEMBER; },
        [](Owner& owner, Value& value) { owner.*MEMBER = value.template Self<Value>(); });
}

void BindPanels() {
    Lua::Class<Console, Panel> console("Console");
    console.Constructor<>();
    BindRequired<&Console::log>(console, "log");
    BindRequired<&Console::inputfield>(console, "inputfield");
    BindRequired<&Console::errorlog>(console, "errorlog");
    BindRequired<&Console::warninglog>(console, "warninglog");
    Lua::Class<OptionsWindow, Panel> options("OptionsWindow");
    options.Constructor<>();
    BindRequired<&OptionsWindow::window>(options, "window");
    Lua::Class<PropertyGrid, Widget>("PropertyGridClass")
        .Constructor<>()
        .Method("AddGroup", &PropertyGrid::AddGroup, nullptr);

    Lua::Class<SceneObject>("SceneObject")
        .Constructor<>()
        .Method("SetSelected", &SceneObject::SetSelected)
        .Method("SetName", &SceneObject::SetName)
        .Method("GetParent", &SceneObject::GetParent);
    Lua::Function("CreateSceneObject", &CreateSceneObject, true);
}

/// An object that a script has made is not the editor, and does nothing.
template <auto METHOD>
void Command(Program& editor) {
    if (&editor == program.get()) (editor.*METHOD)();
}

void BindProgram() {
    Lua::Class<Program> type("ProgramClass");
    type.Constructor<>()
        .Method("ClearThumbnailCache", &Command<&Program::ClearThumbnailCache>)
        .Method("UpdateLayout", &Command<&Program::UpdateLayout>)
        .Method("ResetLayout", &Command<&Program::ResetLayout>)
        .Method("Quit", &Command<&Program::Quit>)
        .Field("console", &Program::console)
        .Field("scenebrowser", &Program::scenebrowser)
        .Field("subsplitter", &Program::subsplitter)
        .Field("mainsplitter", &Program::mainsplitter)
        .ReadOnlyField("title", &Program::title)
        .Property("path", [](Program&) { return AppDir(); })
        .Property("optionsdialog",
                  [](Program& editor) { return &editor == program.get() ? editor.GetOptionsWindow() : nullptr; })
        .Property("sidepanel",
                  [](Program& editor) { return editor.mainsplitter ? editor.mainsplitter->GetPane(1) : nullptr; });
    BindRequired<&Program::assetbrowser>(type, "assetbrowser");
    BindRequired<&Program::world>(type, "world");
    BindRequired<&Program::menu>(type, "menu");
    BindRequired<&Program::ui>(type, "ui");
    BindRequired<&Program::window>(type, "window");

    Lua::Global("program", program);
    Lua::Constants({BRELK_CONSTANT(EVENT_PROGRAMSTART)});
}

uint64_t RoundCount(double value) {
    return value > 0 ? std::llround(value) : 0;
}

void BindFormatting() {
    Lua::Function("FormatTime", [](double milliseconds) { return FormatTime(RoundCount(milliseconds)); });
    Lua::Function("FormatDate", [](double seconds) { return FormatDate(std::llround(seconds)); });
    Lua::Function("FormatBytes", [](double count) { return FormatBytes(RoundCount(count)); });
}

} // namespace

void InitEditorLuaBindings() {
    BindFileFunctions();
    BindPanels();
    BindProgram();
    BindFormatting();
}

} // namespace BrelkEngine::Editor
