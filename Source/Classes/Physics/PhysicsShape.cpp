#include "Classes/Physics/PhysicsShape.h"

#include "Classes/Core/Report.h"
#include "Classes/Physics/HeightSamples.h"
#include "Classes/Physics/ShapeQueries.h"

namespace BrelkEngine::Physics {
namespace {

/// The far corners of the last cells have no values of their own, and repeat those before them.
template <class T, class Write>
void Patch(HeightSamples& samples, int x, int y, int columns, int rows, const std::shared_ptr<std::vector<T>>& values,
           Write write) {
    if (columns <= 0 || rows <= 0) return;
    Assert(values && values->size() >= size_t(columns) * rows);

    for (int row = Max(y, 0); row <= samples.height; ++row) {
        const int64_t j = int64_t{Min(row, samples.height - 1)} - y;
        if (j < 0 || j >= rows) break;
        for (int column = Max(x, 0); column <= samples.width; ++column) {
            const int64_t i = int64_t{Min(column, samples.width - 1)} - x;
            if (i < 0 || i >= columns) break;
            write(samples.IndexOf(column, row), (*values)[i + j * columns]);
        }
    }
}

/// The rectangle as it is now, one sample wider at the high ends.
std::shared_ptr<HeightEdit> RecordElevations(const HeightSamples& samples, int x, int y, int columns, int rows) {
    auto edit = std::make_shared<HeightEdit>(HeightEdit{Max(x, 0), Max(y, 0), 0, 0, {}});
    edit->columns = Max(Min(int64_t{x} + columns, samples.width) + 1 - edit->x, 0);
    edit->rows = Max(Min(int64_t{y} + rows, samples.height) + 1 - edit->y, 0);
    for (int row = 0; row < edit->rows; ++row) {
        const auto first = samples.elevations.begin() + samples.IndexOf(edit->x, edit->y + row);
        edit->elevations.insert(edit->elevations.end(), first, first + edit->columns);
    }
    return edit;
}

void Announce(HeightSamples& samples, const std::shared_ptr<const HeightEdit>& edit) {
    constexpr size_t MAX_UNSEEN = 64; // a world that stands still must not gather them for ever
    for (auto& [body, edits] : samples.unseenEdits) {
        if (edits.size() >= MAX_UNSEEN) edits.erase(edits.begin());
        edits.push_back(edit);
    }
}

} // namespace

bool PhysicsShape::HasUsableNumbers() const {
    constexpr float MOST = 1e9f;
    const auto isUsable = [](float value) { return Abs(value) <= MOST; }; // false for NaN
    return std::ranges::all_of(vertices, isUsable) && isUsable(size.Length() + offset.Length() + rotation.Length());
}

std::shared_ptr<const CollisionShape> PhysicsShape::GetCollision(const Vec3& scale) {
    if (kind == ShapeKind::Compound && subShapes.size() == 1) return subShapes.front()->GetCollision(scale);

    std::scoped_lock lock(mutex);
    std::erase_if(collisions, [](const auto& entry) { return entry.second.expired(); });
    auto& cached = collisions[scale];
    auto collision = cached.lock();
    if (!collision) cached = collision = CreateCollisionShape(*this, scale, true);
    return collision;
}

std::shared_ptr<HeightSamples> PhysicsShape::GetSamples() {
    std::scoped_lock lock(mutex);
    if (!samples) samples = std::make_shared<HeightSamples>(Max(gridWidth, 0), Max(gridHeight, 0));
    return samples;
}

void PhysicsShape::SetElevations(int x, int y, int columns, int rows, std::shared_ptr<std::vector<uint16_t>> values) {
    HeightSamples& field = *GetSamples();
    std::scoped_lock lock(field.mutex);
    Announce(field, RecordElevations(field, x, y, columns, rows));
    Patch(field, x, y, columns, rows, values,
          [&](size_t index, uint16_t value) { field.elevations[index] = value / float{UINT16_MAX}; });
}

void PhysicsShape::SetAttributes(int x, int y, int columns, int rows, std::shared_ptr<std::vector<uint8_t>> values) {
    HeightSamples& field = *GetSamples();
    std::scoped_lock lock(field.mutex);
    Announce(field, std::make_shared<HeightEdit>());
    Patch(field, x, y, columns, rows, values, [&](size_t index, uint8_t value) { field.attributes[index] = value; });
}

} // namespace BrelkEngine::Physics
