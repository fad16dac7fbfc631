#include "Classes/GUI/Widgets/PathEdit.h"

#include "Classes/Core/Event.h"
#include "Classes/Files/Path.h"
#include "Classes/GUI/Dialogs.h"
#include "Classes/GUI/Widgets/Button.h"
#include "Classes/GUI/Widgets/TextField.h"
#include "Classes/Images/Icon.h"

namespace BrelkEngine {
namespace {

constexpr float FOLDER_MUTING = 0.3f;

} // namespace

void PathEdit::CreateKids() {
    const int buttons = 1 + (style & PATHEDIT_CLEAR ? 1 : 0) + (style & PATHEDIT_STAR ? 1 : 0);
    textField = CreateTextField(0, 0, size.x - buttons * size.y, size.y, Self<Widget>(), TEXTFIELD_READONLY);
    textField->SetLayout(1, 1, 1, 1);

    browseButton = AddButton("...", [this] { Browse(); });
    if (auto folder = LoadIcon(AppDir() + "/Icons/icons8-folder.svg")) {
        browseButton->SetIcon(std::move(folder));
        browseButton->SetText("");
    }
    if (style & PATHEDIT_CLEAR) {
        const auto clearButton = AddButton("", [this] {
            SetText("");
            Report(0);
        });
        clearButton->SetIcon(LoadIcon(AppDir() + "/Icons/cross.svg"));
    }
    if (style & PATHEDIT_STAR) AddButton("*", [this] { Report(1); });
}

void PathEdit::ColorKids() {
    if (!browseButton->GetIcon()) return;
    browseButton->RestoreColors();
    browseButton->SetColor(MutedInk(FOLDER_MUTING), COLOR_FOREGROUND);
}

/// Appends a square button to the row of kids.
std::shared_ptr<Widget> PathEdit::AddButton(const WString& caption, std::function<void()> action) {
    const int x = kids.back()->GetPosition().x + kids.back()->GetSize().x;
    auto button = CreateButton(caption, x, 0, size.y, size.y, Self<Widget>());
    button->SetLayout(0, 1, 1, 0);
    Listen(EVENT_WIDGETACTION, button, [action = std::move(action)](const Event&) {
        action();
        return false;
    });
    return button;
}

void PathEdit::Browse() {
    const bool save = style & PATHEDIT_SAVE;
    const WString path = RequestFile(save ? "Save File" : "Open File", text, fileTypes, 0, save);
    if (path.empty() || path == text) return;
    SetText(path);
    Report(0);
}

void PathEdit::Report(int data) {
    EmitEvent(EVENT_WIDGETACTION, Self(), data, 0, 0, 0, 0, nullptr, text);
}

void PathEdit::SetText(const WString& path) {
    textField->SetText(StripDir(path));
    Widget::SetText(path);
}

void PathEdit::SetFontScale(float scale) {
    for (const auto& part : {textField, browseButton}) part->SetFontScale(scale);
}

void PathEdit::SetColor(float r, float g, float b, float a, int role, int fade) {
    for (const auto& part : {textField, browseButton}) part->SetColor(r, g, b, a, role, fade);
}

std::shared_ptr<PathEdit> CreatePathEdit(int x, int y, int width, int height, std::shared_ptr<Widget> parent,
                                         int style) {
    return CreateWidget<PathEdit>("", x, y, width, height, std::move(parent), style);
}

} // namespace BrelkEngine
