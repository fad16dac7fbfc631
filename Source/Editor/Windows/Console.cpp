#include "Editor/Windows/Console.h"

#include "Classes/Core/Report.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Widgets/Button.h"
#include "Classes/GUI/Widgets/ListBox.h"
#include "Classes/GUI/Widgets/Tabber.h"
#include "Classes/GUI/Widgets/TextArea.h"
#include "Classes/GUI/Widgets/TextField.h"
#include "Classes/GUI/Window.h"
#include "Classes/Scripting/Lua.h"
#include "Editor/Program.h"

namespace BrelkEngine::Editor {
namespace {

constexpr int ROW_HEIGHT = 24, GAP = 4;

/// The page buttons overlap by their border.
constexpr int BUTTON_STEP = ROW_HEIGHT - 1;

constexpr Vec4 ERROR_COLOR(0.85f, 0.25f, 0.22f, 1), WARNING_COLOR(1, 0.64f, 0.13f, 1);
constexpr const char *ERROR_ICON = "icons8-cancel", *WARNING_ICON = "icons8-error";

bool IsIdentifier(const WString& text) {
    const auto isDigit = [](char16_t c) { return c >= '0' && c <= '9'; };
    const auto isLetter = [](char16_t c) { return c == '_' || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); };
    return !text.empty() && !isDigit(text[0]) &&
           std::ranges::all_of(text, [&](char16_t c) { return isDigit(c) || isLetter(c); });
}

void PrintGlobal(const WString& name) {
    const Lua::StackGuard guard;
    Lua::GetGlobal(String(name));
    const std::string type = Lua::GetTypeName();
    if (type == "number")
        Print(Lua::ToNumber());
    else if (type == "boolean")
        Print(Lua::ToBool());
    else
        Print(type == "string" ? Lua::ToString() : type);
}

/// What follows the prefix, or no value when the line does not start with it.
std::optional<WString> AfterPrefix(const WString& line, const WString& prefix) {
    return line.StartsWith(prefix) ? std::optional(line.Mid(prefix.GetSize())) : std::nullopt;
}

WString ToScript(const WString& input) {
    return input.Replace(ChrW(TextField::LINE_SEPARATOR), "\n");
}

/// Without a colour for its icon, a button is muted unless its page is shown.
void ColorPageButton(Widget& button, std::optional<Vec4> ink = std::nullopt) {
    const bool muted = button.GetState() != STATE_ON;
    button.AdaptColors([=](ColorScheme& colors) {
        if (muted) MuteText(colors);
        if (ink) colors[COLOR_FOREGROUND] = *ink;
        colors[COLOR_SELECTION] = colors[COLOR_BORDER];
    });
}

void AddEntry(Widget& list, const WString& text, const char* iconName) {
    const int index = list.AddItem(text);
    list.SelectItem(index);
    list.SetItemIcon(index, program->GetIcon(iconName));
}

} // namespace

bool Console::Initialize(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent) {
    Widget::Initialize("", x, y, width, height, parent, 0);
    const auto self = Self<Widget>();
    AdaptColors(ClearBackground);

    const int pageHeight = size.y - ROW_HEIGHT - GAP;
    log = CreateTextArea(0, 0, size.x, pageHeight, self);
    errorlog = CreateListBox(0, 0, size.x, pageHeight, self);
    warninglog = CreateListBox(0, 0, size.x, pageHeight, self);
    for (const auto& page : {log, errorlog, warninglog}) {
        page->SetLayout(1, 1, 1, 1);
        MuteText(*page);
    }

    const int buttonsX = size.x - ROW_HEIGHT - 2 * BUTTON_STEP;
    const auto prompt =
        CreateTextField(0, size.y - ROW_HEIGHT, buttonsX - GAP, ROW_HEIGHT, self, TEXTFIELD_ENTERKEYACTIONEVENT);
    prompt->KeepLineBreaks(); // which end the comments of a script
    inputfield = prompt;
    inputfield->SetLayout(1, 1, 0, 1);
    logButton = CreatePageButton(buttonsX, "icons8-multiline-text");
    warningsButton = CreatePageButton(buttonsX + BUTTON_STEP, WARNING_ICON);
    errorsButton = CreatePageButton(buttonsX + 2 * BUTTON_STEP, ERROR_ICON);
    ShowPage(logButton);

    Listen(EVENT_WIDGETACTION, inputfield);
    Listen(EVENT_KEYDOWN, GetWindow());
    Listen(EVENT_KEYREPEAT, GetWindow());
    Listen(EVENT_PRINT, nullptr);
    return true;
}

std::shared_ptr<Widget> Console::CreatePageButton(int x, const WString& iconName) {
    const auto button = CreateButton("", x, size.y - ROW_HEIGHT, ROW_HEIGHT, ROW_HEIGHT, Self<Widget>());
    button->SetLayout(0, 1, 0, 1);
    button->SetIcon(program->GetIcon(iconName));
    button->SetCornerRadius(0);
    Listen(EVENT_WIDGETACTION, button);
    return button;
}

void Console::Show() {
    UIElement::Show();
    for (auto kid = Self<Widget>(); kid->GetParent(); kid = kid->GetParent()) {
        const auto ancestor = kid->GetParent();
        ancestor->SetHidden(false);
        const auto& siblings = ancestor->GetKids();
        const int index = int(std::ranges::find(siblings, kid) - siblings.begin());
        if (ancestor->As<Tabber>() && index < ancestor->CountItems()) ancestor->SelectItem(index);
    }
}

bool Console::ProcessEvent(const Event& event) {
    switch (event.id) {
    case EVENT_KEYDOWN:
    case EVENT_KEYREPEAT:
        if (inputfield && GetInterface()->GetFocus() == inputfield) BrowseHistory(event.data);
        break;
    case EVENT_WIDGETACTION:
        if (event.source == inputfield)
            SubmitInput(event.text);
        else
            ShowPage(Cast<Widget>(event.source));
        break;
    case EVENT_PRINT: pendingEvents.push_back(event); break;
    }
    return true;
}

void Console::BrowseHistory(int key) {
    const int count = int(history.size());
    if (key == KEY_UP)
        historyCursor = std::max((historyCursor == -1 ? count : historyCursor) - 1, 0);
    else if (key == KEY_DOWN && historyCursor != -1)
        historyCursor = std::min(historyCursor + 1, count - 1);
    else
        return;
    if (historyCursor < 0 || historyCursor >= count) return;

    const WString& line = history[historyCursor];
    inputfield->SetText(line);
    inputfield->SetSelection(line.GetSize(), line.GetSize());
}

void Console::ShowPage(const std::shared_ptr<Widget>& chosen) {
    for (const auto& [button, page] :
         {std::pair(logButton, log), {warningsButton, warninglog}, {errorsButton, errorlog}}) {
        page->SetHidden(button != chosen);
        button->SetState(button == chosen);
        ColorPageButton(*button);
    }
    if (chosen == warningsButton) unseenWarnings = false;
    if (unseenWarnings) ColorPageButton(*warningsButton, WARNING_COLOR);
}

void Console::AddLine(const WString& line) {
    if (const auto message = AfterPrefix(line, "Error: ")) {
        WString entry;
        for (const WString& piece : message->Split("\n")) entry += piece.Trim();
        AddEntry(*errorlog, entry, ERROR_ICON);
        EmitEvent(EVENT_WIDGETACTION, errorsButton);
        ColorPageButton(*errorsButton, ERROR_COLOR);
        Show();
        passErrors.push_back(entry);
    } else if (const auto warning = AfterPrefix(line, "Warning: ")) {
        AddEntry(*warninglog, *warning, WARNING_ICON);
        ColorPageButton(*warningsButton, WARNING_COLOR);
        unseenWarnings = true;
    }
    log->AddText(log->text.empty() ? line : "\n" + line);
    historyCursor = -1;
}

void Console::SubmitInput(const WString& input) {
    const WString script = ToScript(input), trimmed = script.Trim();
    if (trimmed.empty()) return;
    if (IsIdentifier(trimmed)) {
        PrintGlobal(trimmed);
        history.push_back(input);
    } else {
        Print("> " + script);

        // Without a source, which would make the console own itself.
        pendingEvents.emplace_back(EVENT_CONSOLEINPUT).text = input;
    }
    inputfield->SetText("");
    EmitEvent(EVENT_WIDGETACTION, logButton);
}

void Console::ExecuteInput(const WString& command) {
    Lua::ExecuteString(ToScript(command).ToUtf8());
    history.push_back(command);
    Lua::CollectGarbage();
    program->InvalidateViews();
}

void Console::Update() {
    const bool isTyping = GetInterface()->GetFocus() == inputfield;
    for (const Event& event : std::exchange(pendingEvents, {})) {
        if (event.id == EVENT_PRINT)
            AddLine(event.text);
        else
            ExecuteInput(event.text);
    }

    const std::vector<WString> errors = std::exchange(passErrors, {});
    if (errors.size() > 1) program->SetConsoleHidden(false);
    if (!errors.empty())
        Notify(errors.size() == 1 ? errors[0] : WString(errors.size()) + " errors occurred.", "Error", true);

    // A box or dialog takes the keyboard from the whole window.
    if (isTyping && !GetInterface()->GetFocus()) {
        const int end = inputfield->GetText().GetSize();
        inputfield->Activate();
        inputfield->SetSelection(end, end);
    }
}

} // namespace BrelkEngine::Editor
