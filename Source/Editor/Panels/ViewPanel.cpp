#include "Editor/Panels/ViewPanel.h"

#include "Classes/Core/Time.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Window.h"
#include "Editor/Panels/Viewport.h"

namespace BrelkEngine::Editor {
namespace {

constexpr float DIVIDER_THICKNESS = 4;
constexpr float MIN_SPLIT = 0.25f, EVEN_SPLIT = 0.5f, MAX_SPLIT = 0.75f;

/// Flight speeds are per step, so steps must not come as fast as the machine can draw.
constexpr uint32_t STEP_MILLISECONDS = 16;

constexpr ViewKind VIEW_KINDS[] = {ViewKind::Perspective, ViewKind::Side, ViewKind::Top, ViewKind::Front};

} // namespace

bool ViewPanel::Initialize(int x, int y, int width, int height, const std::shared_ptr<Widget>& parent) {
    if (!Initialize("", x, y, width, height, parent, PANEL_DEFAULT)) return false;
    SetLayout(1, 1, 1, 1);

    for (size_t i = 0; i < viewports.size(); ++i) {
        viewports[i] = std::make_shared<Viewport>();
        viewports[i]->Initialize(Self<ViewPanel>(), int(i));
        viewports[i]->SetViewKind(VIEW_KINDS[i]);
    }
    horizontalDivider = CreateDivider(CURSOR_SIZE_NS);
    verticalDivider = CreateDivider(CURSOR_SIZE_WE);
    centerHandle = CreateDivider(CURSOR_SIZE_ALL);
    Listen(EVENT_WINDOWDEACTIVATE, GetWindow());

    viewports[0]->Activate();
    UpdateLayout();
    return true;
}

std::shared_ptr<Panel> ViewPanel::CreateDivider(int pointerShape) {
    const auto divider = CreatePanel(0, 0, 0, 0, Self<Widget>());
    divider->SetCursor(pointerShape);
    divider->AdaptColors(ClearBackground);
    for (const int id : {EVENT_MOUSEDOWN, EVENT_MOUSEUP, EVENT_MOUSEMOVE, EVENT_DOUBLECLICK}) Listen(id, divider);
    return divider;
}

void ViewPanel::UpdateLayout() {
    UIElement::UpdateLayout();
    if (!centerHandle) return;

    const bool single = layout == Layout::Single;
    BeginUpdate();
    HighlightActiveView();
    if (single)
        viewports[0]->frame->SetShape(iVec2(), size);
    else
        PlaceFourViews();
    for (const auto& divider : {horizontalDivider, verticalDivider, centerHandle}) divider->SetHidden(single);
    for (const auto& viewport : viewports) viewport->frame->SetHidden(single && viewport != viewports[0]);
    EndUpdate();

    for (const auto& viewport : viewports) viewport->UpdateLayout();
}

void ViewPanel::PlaceFourViews() {
    const int gap = Scaled(DIVIDER_THICKNESS / 2), thickness = Scaled(DIVIDER_THICKNESS);
    const auto firstLength = [&](int axis) {
        return size[axis] / 2 - gap + Round((split[axis] - EVEN_SPLIT) * float(size[axis]));
    };
    const iVec2 first(firstLength(0), firstLength(1));
    const iVec2 corner = first + iVec2(thickness, thickness), second = size - corner;

    viewports[0]->frame->SetShape(0, 0, first.x, first.y);
    viewports[1]->frame->SetShape(corner.x, 0, second.x, first.y);
    viewports[2]->frame->SetShape(corner.x, corner.y, second.x, second.y);
    viewports[3]->frame->SetShape(0, corner.y, first.x, second.y);
    horizontalDivider->SetShape(0, first.y, size.x, thickness);
    verticalDivider->SetShape(first.x, 0, thickness, size.y);
    centerHandle->SetShape(first.x, first.y, thickness, thickness);
}

void ViewPanel::SetActiveIndex(int index) {
    activeIndex = index;
    HighlightActiveView();
}

void ViewPanel::HighlightActiveView() {
    for (int i = 0; i < std::ssize(viewports); ++i) {
        const bool lit = layout == Layout::Four && i == activeIndex;
        viewports[i]->frame->AdaptColors([lit](ColorScheme& colors) {
            if (lit) colors[COLOR_BORDER] = colors[COLOR_SELECTION];
        });
    }
}

bool ViewPanel::ProcessEvent(const Event& event) {
    const auto divider = Cast<Widget>(event.source);
    switch (event.id) {
    case EVENT_MOUSEDOWN:
        draggedDivider = divider;
        dragAnchor = event.position;
        break;
    case EVENT_MOUSEMOVE:
        if (divider == draggedDivider && size.x > 0 && size.y > 0) {
            const iVec2 middle = divider->GetPosition() + event.position - dragAnchor + divider->GetSize() / 2;
            MoveDivider(divider, Vec2(middle) / Vec2(size));
        }
        break;
    case EVENT_DOUBLECLICK:
        draggedDivider = nullptr;
        MoveDivider(divider, Vec2(EVEN_SPLIT, EVEN_SPLIT));
        break;
    case EVENT_MOUSEUP:
    case EVENT_WINDOWDEACTIVATE: draggedDivider = nullptr; break;
    }
    return true;
}

void ViewPanel::MoveDivider(const std::shared_ptr<Widget>& divider, const Vec2& shares) {
    if (divider != horizontalDivider) split.x = Clamp(shares.x, MIN_SPLIT, MAX_SPLIT);
    if (divider != verticalDivider) split.y = Clamp(shares.y, MIN_SPLIT, MAX_SPLIT);
    UpdateLayout();
}

void ViewPanel::Invalidate() {
    for (const auto& viewport : viewports) viewport->Invalidate();
}

void ViewPanel::RenderPending() {
    for (const auto& viewport : viewports)
        if (viewport->NeedsRender()) viewport->Render(false);
}

void ViewPanel::SetSuspended(bool suspend) {
    for (const auto& viewport : viewports) viewport->SetSuspended(suspend);
}

void ViewPanel::SetToolbarsHidden(bool hide) {
    for (const auto& viewport : viewports) viewport->SetToolbarHidden(hide);
}

void ViewPanel::Update() {
    if (std::ranges::any_of(viewports, &Viewport::IsNavigating)) {
        const uint32_t elapsed = Millisecs() - lastStepTime;
        if (elapsed < STEP_MILLISECONDS) Sleep(STEP_MILLISECONDS - elapsed);
        lastStepTime = Millisecs();
        for (const auto& viewport : viewports) viewport->Update();
    }
    RenderPending();
}

} // namespace BrelkEngine::Editor
