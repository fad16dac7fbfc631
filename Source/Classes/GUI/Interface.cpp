#include "Classes/GUI/Interface.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/GUI/Rectangles.h"
#include "Classes/GUI/SpriteCanvas.h"
#include "Classes/GUI/Widgets/Panel.h"
#include "Classes/GUI/Window.h"
#include "Classes/Images/Font.h"
#include "Platform/Desktop/Painter.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine {
namespace {

constexpr float SPRITE_TEXT_SIZE = 14;
constexpr float SPRITE_LINE_SPACING = 1.5f;

Vec4 ParseHexColor(const String& text) {
    const uint64_t rgb = text.HexToInt();
    return Vec4(float(rgb >> 16 & 255), float(rgb >> 8 & 255), float(rgb & 255), 255) / 255.0f;
}

} // namespace

Interface::Interface() = default;

Interface::~Interface() = default;

void Interface::CreateRoot() {
    ownRoot = std::make_shared<Panel>();
    root->Initialize("", 0, 0, GetSize().x, GetSize().y, Self<Interface>(), PANEL_DEFAULT);
    root->SetLayout(1, 1, 1, 1);
}

std::vector<std::shared_ptr<Widget>> Interface::GetTopLevelWidgets() const {
    std::vector<std::shared_ptr<Widget>> widgets;
    for (const auto& entry : topLevelWidgets)
        if (auto widget = entry.lock(); widget && !widget->GetParent()) widgets.push_back(std::move(widget));
    return widgets;
}

iVec2 Interface::GetSize() const {
    const auto owner = GetWindow();
    return owner ? owner->ClientSize() : size;
}

void Interface::SetSize(const iVec2& value) {
    if (GetWindow() || value == size) return;
    size = value;
    root->SetShape(iVec2(), size);
}

void Interface::SetScale(float value) {
    if (value == scale) return;
    BeginUpdate();
    Json layout;
    Save(layout);
    ownScale = value;
    if (!Load(layout)) Print("Error: Failed to reload user interface.");
    for (const auto& widget : GetTopLevelWidgets()) widget->RefreshIcons();
    EndUpdate();
}

void Interface::SetFont(std::shared_ptr<Font> value) {
    if (std::exchange(font, value) == value || !font) return;
    for (const auto& widget : GetTopLevelWidgets()) {
        widget->RefreshIcons(); // also lays out texts
        widget->QueueSpriteUpdate(true);
    }
}

void Interface::SetHidden(bool hide) {
    if (std::exchange(hidden, hide) == hide || hide) return;
    // The window may have changed its size while it told this interface nothing.
    root->SetShape(iVec2(), GetSize());
    RedrawAll();
}

void Interface::SetColor(const Vec4& color, int role) {
    CheckIndex(role, COLOR_ROLE_COUNT);
    schemeColors[role] = color;
    root->ResetColor(role);
    root->Redraw();
}

void Interface::SetColorScheme(const ColorScheme& colors) {
    schemeColors = colors;
    root->ResetColor(COLOR_ALL);
    root->Redraw();
}

bool Interface::LoadColorScheme(const WString& path) {
    Json document = LoadJson(path);
    if (!document.is_object() || !document["colorScheme"].is_object()) return false;

    ColorScheme colors = schemeColors;
    for (int role = 0; role < COLOR_ROLE_COUNT; ++role) {
        const Json& entry = document["colorScheme"][ColorRoleName(role)];
        if (entry.is_string()) colors[role] = ParseHexColor(entry.get<std::string>());
    }
    SetColorScheme(colors);
    return true;
}

int Interface::GetSpriteTextSize(float fontScale) const {
    return Round(fontScale * SPRITE_TEXT_SIZE * scale);
}

int Interface::GetLineHeight(const std::shared_ptr<Font>& face, float fontScale, bool bold) const {
    if (const auto owner = GetWindow()) return owner->GetLineHeight(face, fontScale * scale, bold);
    const auto& used = face ? face : font;
    return used ? int(used->GetHeight(GetSpriteTextSize(fontScale)) * SPRITE_LINE_SPACING) : 0;
}

int Interface::GetFontHeight(const std::shared_ptr<Font>& face, float fontScale, bool bold) const {
    const auto owner = GetWindow();
    if (!owner) return GetLineHeight(face, fontScale, bold);
    return owner->GetFontHeight(face, fontScale * scale, bold);
}

int Interface::GetTextWidth(const std::shared_ptr<Font>& face, float fontScale, const WString& text, bool bold) const {
    if (const auto owner = GetWindow()) return owner->GetTextWidth(face, fontScale * scale, text, bold);
    const auto& used = face ? face : font;
    return used ? used->GetTextWidth(text, GetSpriteTextSize(fontScale)) : 0;
}

void Interface::BeginUpdate() {
    ++updateCounter;
}

void Interface::EndUpdate() {
    if (--updateCounter == 0) RedrawAll();
}

void Interface::RedrawAll() {
    for (const auto& widget : GetTopLevelWidgets()) widget->Redraw();
}

void Interface::Redraw(int x, int y, int width, int height) {
    if (updateCounter > 0) return;
    if (const auto owner = GetWindow()) owner->Invalidate(x, y, width, height);
}

void Interface::UpdateLayout() {
    if (GetSize().x == 0 || GetSize().y == 0) return;
    for (const auto& widget : GetTopLevelWidgets()) {
        widget->UpdateLayout();
        widget->Redraw();
    }
}

void Interface::Paint(int x, int y, int width, int height) {
    if (updateCounter > 0 || width < 1 || height < 1) return;
    const auto owner = GetWindow();
    if (!owner) return UpdateSprites();

    const Desktop::Rect clip = owner->GetPainter().GetClipRect();
    for (const auto& widget : GetTopLevelWidgets()) {
        if (widget->GetHidden()) continue;
        widget->Paint(x, y, width, height);
        owner->PaintWidget(widget, x, y, width, height);
    }
    owner->GetPainter().SetClipRect(clip);
}

void Interface::UpdateSprites() {
    if (updateCounter > 0 || spriteQueue.empty()) return;
    for (const auto& entry : std::exchange(spriteQueue, {}))
        if (const auto widget = entry.lock()) widget->BuildSprites();
    UpdateSpriteDepths();
}

void Interface::UpdateSpriteDepths() {
    spriteOrder = 0;
    for (const auto& widget : GetTopLevelWidgets()) widget->UpdateSpriteDepth(true);
}

bool Interface::Save(Json& json, int flags) {
    Json widgets = Json::array();
    for (const auto& widget : GetTopLevelWidgets()) widget->Save(widgets.emplace_back(), flags);
    json["interface"] = {{"widgets", std::move(widgets)}, {"scale", scale}};
    return true;
}

bool Interface::Save(const WString& path, int flags) {
    Json json;
    return Save(json, flags) && SaveJson(json, path);
}

bool Interface::Save(const std::shared_ptr<Stream>& stream, int flags) {
    Json json;
    return Save(json, flags) && SaveJson(json, stream);
}

bool Interface::Load(const Json& json) {
    const auto layout = json.find("interface");
    if (layout == json.end()) return false;
    const auto entries = layout->find("widgets");
    if (entries == layout->end() || !entries->is_array()) return false;

    size_t index = 0;
    for (const auto& widget : GetTopLevelWidgets())
        if (index >= entries->size() || !widget->Load((*entries)[index++])) return false;
    return true;
}

void Interface::SetClipRect(int x, int y, int width, int height) {
    if (const auto owner = window.lock()) owner->SetClipRect(x, y, width, height);
}

std::shared_ptr<Interface> CreateInterface(std::shared_ptr<Window> window) {
    if (!window) {
        Print("Error: An interface needs a window.");
        return nullptr;
    }
    auto ui = std::make_shared<Interface>();
    ui->window = window;
    ui->CreateRoot();
    window->interfaces.push_back(ui);
    window->SetDoubleBuffer(true);
    return ui;
}

std::shared_ptr<Interface> CreateInterface(std::unique_ptr<SpriteCanvas> canvas, std::shared_ptr<Font> font,
                                           const iVec2& size) {
    if (!canvas) return nullptr;
    auto ui = std::make_shared<Interface>();
    ui->canvas = std::move(canvas);
    ui->font = std::move(font);
    ui->size = size;
    ui->CreateRoot();
    return ui;
}

} // namespace BrelkEngine
