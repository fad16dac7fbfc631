#include "Classes/GUI/Widget.h"

#include "Classes/Core/Event.h"
#include "Classes/Core/Report.h"
#include "Classes/Core/Time.h"
#include "Classes/Files/Language.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Rectangles.h"
#include "Classes/GUI/SpriteCanvas.h"
#include "Classes/GUI/Timer.h"
#include "Classes/Images/Icon.h"
#include "Classes/Images/Pixmap.h"

#include <algorithm>

namespace BrelkEngine {
namespace {

constexpr int FADE_TICK_MILLISECONDS = 16;

int Append(std::vector<WidgetBlock>& blocks, WidgetBlock block) {
    blocks.push_back(std::move(block));
    return int(blocks.size()) - 1;
}

} // namespace

int Widget::AddBlock(const WString& blockText, const iVec2& at, const iVec2& extent, const Vec4& color, int textflags) {
    WidgetBlock block;
    block.ShowText(blockText, at, extent, color, textflags);
    return Append(blocks, std::move(block));
}

int Widget::AddBlock(const iVec2& at, const iVec2& extent, const Vec4& color, bool outline, float radius,
                     float gradient) {
    WidgetBlock block;
    block.ShowRect(at, extent, color, int(radius), gradient);
    block.outline = outline;
    return Append(blocks, std::move(block));
}

int Widget::AddBlock(std::shared_ptr<Pixmap> image, const iVec2& at, const Vec4& color) {
    if (!image || (GetWindow() && !image->GetBitmap())) return -1;
    WidgetBlock block;
    block.ShowRect(at, image->size, color);
    block.pixmap = std::move(image);
    return Append(blocks, std::move(block));
}

int Widget::AddBlock(std::shared_ptr<Icon> image, const iVec2& at, float scale, const Vec4& color) {
    const int index = AddBlock(image ? image->Rasterize(scale * GetScale()) : nullptr, at, color);
    if (index < 0) return index;
    WidgetBlock& block = blocks[index];
    block.icon = std::move(image);
    block.iconscale = scale;
    block.rasterscale = scale * GetScale();
    return index;
}

float Widget::GetScale() const {
    const auto ui = GetInterface();
    return ui ? ui->GetScale() : 1;
}

int Widget::Scaled(float pixels) const {
    return Round(pixels * GetScale());
}

WString Widget::Translated(const WString& caption) const {
    const auto ui = GetInterface();
    return ui && !ui->GetWindow() && GetLanguage() ? GetLanguage()->Translate(caption) : caption;
}

int Widget::MeasureText(const WString& sample) const {
    const auto ui = GetInterface();
    return ui ? ui->GetTextWidth(font, fontScale, sample, bold) : 0;
}

int Widget::MeasureFontHeight() const {
    const auto ui = GetInterface();
    return std::max(ui ? ui->GetFontHeight(font, fontScale, bold) : 0, 1);
}

int Widget::MeasureLineHeight() const {
    const auto ui = GetInterface();
    return std::max(ui ? ui->GetLineHeight(font, fontScale, bold) : 0, 1);
}

void Widget::SetColor(const Vec4& color, int role, int fade) {
    SetColor(color.r, color.g, color.b, color.a, role, fade);
}

void Widget::SetColor(float r, float g, float b, float a, int role, int fade) {
    CheckIndex(role, COLOR_ROLE_COUNT);
    customColors = true;
    const Vec4 color(r, g, b, a);
    if (fade <= 0) {
        fades.erase(role);
        colors[role] = color;
        return Redraw();
    }

    const auto running = fades.find(role);
    if (running == fades.end() ? color == colors[role]
                               : color == running->second.to && fade == running->second.duration)
        return;
    fades[role] = {colors[role], color, Millisecs(), fade, CreateTimer(FADE_TICK_MILLISECONDS)};
    Listen(EVENT_TIMERTICK, fades[role].timer, [this, role](const Event&) {
        AdvanceFade(role);
        return false;
    });
}

void Widget::AdvanceFade(int role) {
    const auto running = fades.find(role);
    if (running == fades.end()) return;
    const Fade& fade = running->second;
    const float t = std::min(float(Millisecs() - fade.start) / float(fade.duration), 1.0f);
    colors[role] = fade.from * (1 - t) + fade.to * t;
    if (t == 1) fades.erase(running);
    Redraw();
}

Vec4 Widget::GetColor(int role) const {
    CheckIndex(role, COLOR_ROLE_COUNT);
    const auto running = fades.find(role);
    return running == fades.end() ? colors[role] : running->second.to;
}

void Widget::ResetColor(int role) {
    if (role != COLOR_ALL) CheckIndex(role, COLOR_ROLE_COUNT);
    const auto ui = GetInterface();
    if (customColors || !ui) return;
    if (role == COLOR_ALL || colorAdapter)
        TakeSchemeColors();
    else
        colors[role] = ui->GetColorScheme()[role];
    QueueSpriteUpdate(false);
    for (const auto& kid : std::vector(kids)) kid->ResetColor(COLOR_ALL);
    ColorKids();
}

void Widget::TakeSchemeColors() {
    const auto ui = GetInterface();
    if (!ui) return;
    colors = ui->GetColorScheme();
    if (colorAdapter) colorAdapter(colors);
}

void Widget::RestoreColors() {
    customColors = false;
    fades.clear();
    TakeSchemeColors();
    Redraw();
}

void Widget::AdaptColors(ColorAdapter adapter) {
    colorAdapter = std::move(adapter);
    RestoreColors();
}

void Widget::SetIcon(std::shared_ptr<Icon> newIcon, PixmapAlignment placement, float scale) {
    if (newIcon == icon && placement == alignment && scale == iconScale) return;
    SetPixmap(newIcon ? newIcon->Rasterize(scale * GetScale()) : nullptr, placement, TEXTUREFILTER_NEAREST);
    ownIcon = std::move(newIcon);
    iconScale = scale;
    Redraw();
}

void Widget::SetPixmap(std::shared_ptr<Pixmap> image, PixmapAlignment placement, TextureFilter filter) {
    if (image == pixmap && placement == alignment && filter == pixmapFilter) return;

    const bool isWidened = image && !GetWindow() && WidenFormat(image->format) != image->format;
    ownPixmap = isWidened ? image->Convert(WidenFormat(image->format)) : image;
    alignment = placement;
    pixmapFilter = filter;
    ownIcon.reset();
    texture.reset();
    Redraw();
}

void Widget::SetTexture(std::shared_ptr<Texture> newTexture, PixmapAlignment placement) {
    if (newTexture == texture && placement == alignment) return;
    const auto ui = GetInterface();
    if (!ui || !ui->GetCanvas()) return Print("Error: Widget::SetTexture can only be used with a 3D interface");
    SetPixmap(newTexture ? ui->GetCanvas()->WrapTexture(newTexture) : nullptr, placement, TEXTUREFILTER_LINEAR);
    texture = std::move(newTexture);
}

void Widget::SetCornerRadius(int radius) {
    if (std::exchange(cornerRadius, radius) != radius) Redraw();
}

int Widget::GetCornerRadius() const {
    return std::min({cornerRadius, size.x / 2, size.y / 2});
}

void Widget::RefreshIcons() {
    if (icon) SetIcon(std::exchange(ownIcon, nullptr), alignment, iconScale);
    for (WidgetBlock& block : blocks)
        if (block.icon) block.SetIcon(GetScale(), block.icon, block.iconscale, block.color);
    for (const auto& kid : std::vector(kids)) kid->RefreshIcons();
    if (!kids.empty()) ArrangeKids();
}

void Widget::Redraw() {
    Redraw(0, 0, size.x, size.y);
}

void Widget::Redraw(int x, int y, int width, int height) {
    if (updateCounter > 0 || hidden) return;
    QueueSpriteUpdate(false);
    for (auto ancestor = GetParent(); ancestor; ancestor = ancestor->GetParent())
        if (ancestor->updateCounter > 0) return;
    RequestPaint(x, y, width, height);
}

/// Has the widget's present rectangle painted, whatever update is in progress.
void Widget::Invalidate() {
    QueueSpriteUpdate(false);
    RequestPaint(0, 0, size.x, size.y);
}

void Widget::RequestPaint(int x, int y, int width, int height) {
    const auto ui = GetInterface();
    if (!ui || width <= 0 || height <= 0 || GetHidden(true)) return;
    const iVec2 origin = GetPosition(true);
    ui->Redraw(origin.x + x, origin.y + y, width, height);
}

void Widget::BeginUpdate() {
    ++updateCounter;
}

void Widget::EndUpdate() {
    if (updateCounter > 0 && --updateCounter == 0 && !GetHidden(true)) Redraw();
}

Vec4 Widget::GetShownColor(const WidgetBlock& block) const {
    if (!GetDisabled()) return block.color;
    return Vec4((block.color.xyz() + colors[COLOR_BACKGROUND].xyz()) * 0.5f, block.color.a);
}

void Widget::Paint(int x, int y, int width, int height) {
    const Desktop::Rect area{x, y, width, height};
    if (GlobalRect(*this).Intersection(area).Empty()) return;
    Draw(x, y, width, height);

    const Desktop::Rect inner = GlobalClientRect(*this).Intersection(area);
    if (inner.Empty() || !expanded || updateCounter > 0) return;

    // By index and by value, because drawing may add or remove kids.
    for (size_t i = 0; i < kids.size(); ++i)
        if (const auto kid = kids[i]; !kid->hidden) kid->Paint(inner.x, inner.y, inner.width, inner.height);
}

void Widget::QueueSpriteUpdate(bool recursive) {
    const auto ui = GetInterface();
    if (!ui || !ui->GetCanvas()) return;
    ui->spriteQueue.insert(Self<Widget>());
    if (recursive)
        for (const auto& kid : kids) kid->QueueSpriteUpdate(true);
}

void Widget::BuildSprites() {
    const auto ui = GetInterface();
    if (!ui || !ui->GetCanvas()) return;

    // A detached subtree still refers to its interface, but is no longer part of it.
    const auto tops = ui->GetTopLevelWidgets();
    const bool attached = std::ranges::any_of(tops, [&](const auto& top) { return top->Contains(Self<Widget>()); });
    if (!attached || GetHidden(true) || clipRegion.z == 0 || clipRegion.w == 0) {
        if (sprites) sprites->Hide();
        return;
    }

    Draw(0, 0, size.x, size.y);
    if (!sprites) sprites = ui->GetCanvas()->CreateWidgetSprites();
    sprites->Build(*this);
}

void Widget::UpdateSpriteDepth(bool recursive) {
    if (const auto ui = GetInterface(); ui && sprites) sprites->UpdateDepth(*this, ui->spriteOrder);
    if (recursive)
        for (const auto& kid : kids) kid->UpdateSpriteDepth(true);
}

} // namespace BrelkEngine
