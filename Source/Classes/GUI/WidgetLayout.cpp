#include "Classes/GUI/Widget.h"

#include "Classes/Core/Report.h"
#include "Classes/Core/ScopedFlag.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/Rectangles.h"
#include "Classes/GUI/SpriteCanvas.h"

#include <algorithm>
#include <nlohmann/json.hpp>

namespace BrelkEngine {
namespace {

/// Saved distances beyond this are damage, and would overflow when added up.
constexpr double LARGEST_DISTANCE = 1e8;

/// Start and length along one axis.
struct Span {
    int start, length;
};

/// Places a span in a container, keeping the distance to its near edge, its far edge or both.
Span Anchor(Span span, bool keepNear, bool keepFar, int nearDistance, int farDistance, int container) {
    if (keepNear) span.start = nearDistance;
    if (keepFar && keepNear) span.length = container - farDistance - span.start;
    if (keepFar && !keepNear) span.start = container - farDistance - span.length;
    return span;
}

Json ToJson(const Edges& edges) {
    return {edges.left, edges.right, edges.top, edges.bottom};
}

/// The first `count` numbers of an array member, scaled and rounded; empty when there are too few.
std::vector<int> ReadDistances(const Json& json, const char* key, size_t count, float factor) {
    const auto member = json.find(key);
    if (member == json.end() || !member->is_array() || member->size() < count) return {};
    std::vector<int> distances;
    for (size_t i = 0; i < count; ++i) {
        if (!(*member)[i].is_number()) return {};
        const double distance = (*member)[i].get<double>() * factor;
        if (!(std::abs(distance) < LARGEST_DISTANCE)) return {};
        distances.push_back(Round(float(distance)));
    }
    return distances;
}

} // namespace

iVec2 Widget::GetPosition(bool global) const {
    const auto container = global ? GetParent() : nullptr;
    if (!container) return position;
    return container->GetPosition(true) + iVec2(container->padding.left, container->padding.top) + position;
}

iVec2 Widget::ClientSize() const {
    return size - iVec2(padding.left + padding.right, padding.top + padding.bottom);
}

void Widget::SetPadding(int left, int right, int top, int bottom) {
    padding = {LimitPixels(left), LimitPixels(right), LimitPixels(top), LimitPixels(bottom)};
    for (const auto& kid : kids) kid->UpdateClipRegion();
    QueueSpriteUpdate(true);
    Redraw();
}

iVec4 Widget::GetPadding() const {
    return {padding.left, padding.right, padding.top, padding.bottom};
}

iVec2 Widget::ContainerSize() const {
    if (const auto container = GetParent()) return container->Widget::ClientSize();
    const auto ui = GetInterface();
    return ui ? ui->GetSize() : iVec2();
}

void Widget::MeasureEdgeDistances() {
    const iVec2 rest = ContainerSize() - position - size;
    edgeDistance = {position.x, rest.x, position.y, rest.y};
}

void Widget::SetShape(int x, int y, int width, int height) {
    const bool forced = std::exchange(shapeForced, false);
    if (!forced && position == iVec2(x, y) && size == iVec2(width, height)) return;

    Invalidate();
    ownPosition = LimitPixels(x, y);
    ownSize = LimitPixels(width, height);
    Invalidate();
    MeasureEdgeDistances();
    for (const auto& kid : std::vector(kids)) kid->UpdateLayout();
    QueueSpriteUpdate(true);
    UpdateClipRegion();
    if (!kids.empty()) ArrangeKids();
    RefreshHover();
}

void Widget::SetShape(const iVec2& newPosition, const iVec2& newSize) {
    SetShape(newPosition.x, newPosition.y, newSize.x, newSize.y);
}

/// Runs SetShape, with its overrides, even for an unchanged shape.
void Widget::ForceShape(const iVec2& newPosition, const iVec2& newSize) {
    const ScopedFlag guard(shapeForced);
    SetShape(newPosition, newSize);
}

void Widget::SetLayout(int left, int right, int top, int bottom) {
    const Edges anchors{left, right, top, bottom};
    if (std::exchange(layout, anchors) != anchors) MeasureEdgeDistances();
}

void Widget::UpdateLayout() {
    const iVec2 container = ContainerSize();
    const Span across = Anchor({position.x, size.x}, layout.left == 1, layout.right == 1, edgeDistance.left,
                               edgeDistance.right, container.x);
    const Span down = Anchor({position.y, size.y}, layout.top == 1, layout.bottom == 1, edgeDistance.top,
                             edgeDistance.bottom, container.y);

    ownPosition = iVec2(across.start, down.start);
    const iVec2 oldSize = std::exchange(ownSize, iVec2(across.length, down.length));
    UpdateClipRegion();
    if (size != oldSize)
        for (const auto& kid : std::vector(kids)) kid->UpdateLayout();
    if (!kids.empty()) ArrangeKids();
    RefreshHover();
}

void Widget::UpdateClipRegion() {
    Desktop::Rect visible = ToRect({}, size);
    if (const auto container = GetParent()) {
        const Edges& inset = container->padding;
        const iVec4& outer = container->clipRegion;
        const iVec2 clientCorner(inset.left, inset.top);
        const Desktop::Rect outerClip = ToRect(outer.xy() - clientCorner - position, iVec2(outer.z, outer.w));
        visible = visible.Intersection(outerClip).Intersection(ToRect(-position, container->Widget::ClientSize()));
    }

    const iVec4 region(visible.x, visible.y, visible.width, visible.height);
    if (std::exchange(clipRegion, region) == region) return;
    if (sprites && visible.Empty()) sprites->Hide();
    QueueSpriteUpdate(false);
    for (const auto& kid : kids) kid->UpdateClipRegion();
}

bool Widget::Save(Json& json, int flags) {
    json["type"] = std::string(String(className).Upper());
    json["position"] = {position.x, position.y};
    json["size"] = {size.x, size.y};
    json["scale"] = GetScale();
    json["style"] = style;
    json["alignment"] = ToJson(layout);
    json["edgedistance"] = ToJson(edgeDistance);
    if (!text.empty() && !HasSecretText()) json["text"] = WStringToJson(text);

    Json savedItems;
    for (const WidgetItem& item : items) {
        Json& entry = savedItems.emplace_back();
        entry["state"] = int(item.state);
        if (!item.text.empty()) entry["text"] = WStringToJson(item.text);
    }
    if (!items.empty()) json["items"] = std::move(savedItems);

    if (!kids.empty()) json["kids"] = Json::array();
    return std::ranges::all_of(kids, [&](const auto& kid) { return kid->Save(json["kids"].emplace_back(), flags); });
}

bool Widget::Load(const Json& json) {
    const auto savedScale = json.find("scale");
    const float factor =
        savedScale != json.end() && savedScale->is_number() ? GetScale() / savedScale->get<float>() : 1;
    const auto edges = ReadDistances(json, "edgedistance", 4, factor);
    const auto extent = ReadDistances(json, "size", 2, factor);
    if (GetParent() && !edges.empty() && !extent.empty()) {
        const iVec2 container = ContainerSize();
        const Span across =
            Anchor({edges[0], extent[0]}, layout.left == 1, layout.right == 1, edges[0], edges[1], container.x);
        const Span down =
            Anchor({edges[2], extent[1]}, layout.top == 1, layout.bottom == 1, edges[2], edges[3], container.y);
        ForceShape(iVec2(across.start, down.start), iVec2(across.length, down.length));
    }

    const auto entries = json.find("kids");
    if (entries == json.end() || !entries->is_array()) return true;
    if (entries->size() != kids.size()) {
        Print("Error: kids list does not match");
        return false;
    }
    size_t index = 0;
    for (const auto& kid : std::vector(kids)) kid->Load((*entries)[index++]);
    return true;
}

} // namespace BrelkEngine
