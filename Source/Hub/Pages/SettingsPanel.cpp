#include "Hub/Pages/SettingsPanel.h"

#include "Hub/ClientSettings.h"
#include "Hub/Launcher.h"
#include "Hub/Projects/ProjectSync.h"
#include "Hub/Projects/ProjectsPanel.h"
#include "Hub/Projects/SyncPanel.h"
#include "Hub/Style.h"

#include <nlohmann/json.hpp>
#include <set>

namespace BrelkEngine::Hub {

namespace {

constexpr const char* DEFAULT_TEXT_EXTENSIONS =
    "bat, c, cpp, cs, csproj, filters, frag, geom, glsl, h, hpp, json, lua, makefile, pbxproj, props, sln, tesc, tese, "
    "txt, vcxproj, vert, xcodeproj";
constexpr const char* DEFAULT_NEVER_COPIED =
    "$PROJECTNAME.props, $PROJECTNAME.sln, $PROJECTNAME.vcxproj, $PROJECTNAME.vcxproj.filters, CMakeLists.txt, "
    "ComponentSystem.h, main.cpp, projecticon.svg";

/// A list setting as its field shows it: sorted, without duplicates, joined by commas.
WString FormatList(const char* key, const char* fallback, bool lowerCase) {
    if (!Member(ClientSettings, key).is_array()) return fallback;
    std::set<WString> entries;
    for (const WString& entry : GetListSetting(key)) entries.insert((lowerCase ? entry.Lower() : entry).Trim());

    WString text;
    for (const WString& entry : entries) text += text.empty() ? entry : ", " + entry;
    return text;
}

Json ParseExtensions(const WString& text) {
    std::set<WString> extensions;
    for (const WString& part : text.Split(",")) {
        const WString extension = part.Trim().Lower();
        extensions.insert(extension.StartsWith(".") ? extension.Mid(1).Trim() : extension);
    }
    extensions.erase(WString());

    Json list = Json::array();
    for (const WString& extension : extensions) list.push_back(WStringToJson(extension));
    return list;
}

/// Unlike other texts, these are always stored as arrays of UTF-16 units.
Json ParseNames(const WString& text) {
    Json list = Json::array();
    for (const WString& part : text.Split(",")) {
        const WString name = part.Trim();
        list.push_back(std::vector<uint16_t>(name.begin(), name.end()));
    }
    return list;
}

} // namespace

void SettingsPanel::BuildUI(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent) {
    rootPanel = CreatePage(x, y, width, height, parent, TRANSPARENT_COLOR);
    rootPanel->Hide();
    CreatePageTitle("Settings", rootPanel);

    analyticsBox = AddCheckBox("Allow usage analytics", 80, ValueOr(Member(ClientSettings, "analyticsEnabled"), true));
    manualScriptsBox =
        AddCheckBox("Run install scripts manually", 120, ValueOr(Member(ClientSettings, "manualRunScripts"), false));

    const WString diffCommand = GetTextSetting("diffCommand");
    diffCommandField = AddField("Diff command:", 160, diffCommand.empty() ? DEFAULT_DIFF_COMMAND : diffCommand);
    textExtensionsField =
        AddField("Text file extensions:", 224, FormatList("textFileExtensions", DEFAULT_TEXT_EXTENSIONS, true));
    AddField("Template files to re-copy when importing a project:", 288,
             "PropertySheet.props, Shaders/Compile Shaders.bat");
    neverCopyField =
        AddField("Files that are never updated:", 352, FormatList("neverCopyFiles", DEFAULT_NEVER_COPIED, false));
    for (const auto& field : {diffCommandField, textExtensionsField, neverCopyField}) {
        Listen(EVENT_WIDGETACTION, field);
        ProcessEvent(Event(EVENT_WIDGETACTION, field));
    }

    signOutButton = CreateButton("Sign out", 0, 416, 110, 32, rootPanel);
}

std::shared_ptr<TextField> SettingsPanel::AddField(const WString& caption, int y, const WString& content) {
    const int width = rootPanel->GetSize().x - PAGE_MARGIN;
    CreateLabel(caption, 0, y, width, 24, rootPanel);
    auto field = CreateTextField(0, y + 24, width, 30, rootPanel);
    field->SetLayout(1, 1, 1, 0);
    field->SetText(content);
    field->SetSelection(0, 0);
    return field;
}

std::shared_ptr<Button> SettingsPanel::AddCheckBox(const WString& caption, int y, bool checked) {
    auto box = CreateButton(caption, 0, y, 300, 30, rootPanel, BUTTON_CHECKBOX);
    box->SetColor(Vec4(1, 1, 1, 1), COLOR_BORDER);
    box->SetState(checked);
    Listen(EVENT_WIDGETACTION, box);
    return box;
}

bool SettingsPanel::ProcessEvent(const Event& event) {
    if (event.source == manualScriptsBox || event.source == analyticsBox) {
        ClientSettings[event.source == analyticsBox ? "analyticsEnabled" : "manualRunScripts"] = event.data == STATE_ON;
        return true;
    }

    if (event.source == diffCommandField) {
        ClientSettings["diffCommand"] = WStringToJson(diffCommandField->GetText());
    } else if (event.source == neverCopyField) {
        ClientSettings["neverCopyFiles"] = ParseNames(neverCopyField->GetText());
    } else if (event.source == textExtensionsField) {
        ClientSettings["textFileExtensions"] = ParseExtensions(textExtensionsField->GetText());
        ProjectsPage->syncPage->UpdateDiffButton();
    }
    return false;
}

} // namespace BrelkEngine::Hub
