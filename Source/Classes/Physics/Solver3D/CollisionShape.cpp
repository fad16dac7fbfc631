#include "Classes/Physics/Solver3D/CollisionShape.h"

#include "Classes/Core/Report.h"
#include "Classes/Physics/HeightSamples.h"
#include "Classes/Physics/PhysicsShape.h"
#include "Classes/Physics/Solver3D/FlatSides.h"
#include "Classes/Physics/Solver3D/TriangleTree.h"

#include <BulletCollision/CollisionShapes/btHeightfieldTerrainShape.h>
#include <LinearMath/btConvexHullComputer.h>
#include <btBulletCollisionCommon.h>

#include <algorithm>
#include <span>

namespace BrelkEngine::Physics {
namespace {

/// A triangle whose height is a smaller share of its longest edge has no area worth the name, and no sure normal.
constexpr float MIN_FLATNESS = 1e-6f;

constexpr float SHAPELESS_INERTIA = 0.001f;
constexpr float MIN_INERTIA = 1e-6f;
constexpr float MIN_VOLUME = 1e-12f;

btMatrix3x3 Diagonal(const btVector3& v) {
    return btMatrix3x3::getIdentity().scaled(v);
}

btMatrix3x3 Outer(const btVector3& v) {
    return {v * v.x(), v * v.y(), v * v.z()};
}

std::vector<btVector3> ScaledPoints(const std::vector<float>& floats, const Vec3& scale) {
    std::vector<btVector3> points;
    points.reserve(floats.size() / 3);
    for (size_t i = 0; i + 2 < floats.size(); i += 3)
        points.push_back(ToBullet(Vec3(floats[i], floats[i + 1], floats[i + 2]) * scale));
    return points;
}

bool HasArea(const btVector3& a, const btVector3& b, const btVector3& c) {
    const float longest = std::max({a.distance2(b), b.distance2(c), c.distance2(a)});
    return (b - a).cross(c - a).length() > longest * MIN_FLATNESS;
}

float FindInnerRadius(const btConvexShape& shape) {
    constexpr float SHARE = 0.6f; // since only a few directions are tried
    static const std::vector<btVector3> ways = [] {
        std::vector<btVector3> found;
        for (int way = 0; way < 27; ++way) found.emplace_back(way % 3 - 1, way / 3 % 3 - 1, way / 9 - 1);
        std::erase_if(found, [](const btVector3& way) { return way.isZero(); });
        for (btVector3& way : found) way.normalize();
        return found;
    }();
    float least = SIMD_INFINITY;
    for (const btVector3& way : ways) least = Min(least, shape.localGetSupportingVertex(way).dot(way));
    return least * SHARE;
}

template <class Visit>
void ForEachTriangle(const FlatSides& hull, Visit visit) {
    for (const FlatSides::Face& face : hull.faces) {
        const auto outline = hull.GetOutline(face);
        for (size_t i = 2; i < outline.size(); ++i)
            visit(hull.corners[outline[0]], hull.corners[outline[i - 1]], hull.corners[outline[i]]);
    }
}

/// Reads the shared samples under their lock, and leaves out the holes. Cells are split from (x, y) to
/// (x + 1, y + 1), as a terrain draws them. Bullet knows no mirrored fields, so it is asked about the other side.
class HeightfieldShape : public btHeightfieldTerrainShape {
public:
    HeightfieldShape(std::shared_ptr<HeightSamples> field, const btVector3& scale)
        : btHeightfieldTerrainShape(field->width + 1, field->height + 1, field->elevations.data(), 0.0f, 1.0f, 1, true),
          field(std::move(field)), scale(scale), mirror(scale / scale.absolute()) {
        setLocalScaling(scale.absolute());
    }

    void processAllTriangles(btTriangleCallback* callback, const btVector3& low, const btVector3& high) const override {
        btVector3 least = low * mirror, most = least;
        least.setMin(high * mirror);
        most.setMax(high * mirror);
        HoleFilter filter(*this, *callback);
        std::shared_lock lock(field->mutex);
        btHeightfieldTerrainShape::processAllTriangles(&filter, least, most);
    }

    const btVector3& getLocalScaling() const override { return scale; }

private:
    struct HoleFilter : btTriangleCallback {
        HoleFilter(const HeightfieldShape& shape, btTriangleCallback& next) : shape(shape), next(next) {}

        void processTriangle(btVector3* corners, int part, int index) override {
            const HeightSamples& field = *shape.field;
            btVector3 placed[] = {corners[0] * shape.mirror, corners[1] * shape.mirror, corners[2] * shape.mirror};
            const btVector3 center = (placed[0] + placed[1] + placed[2]) / 3 / shape.scale;
            const int x = Clamp(Floor(center.x() + field.width / 2.0f), 0, field.width);
            const int y = Clamp(Floor(center.z() + field.height / 2.0f), 0, field.height);
            if (field.attributes[field.IndexOf(x, y)] == 0) next.processTriangle(placed, part, index);
        }

        const HeightfieldShape& shape;
        btTriangleCallback& next;
    };

    const std::shared_ptr<HeightSamples> field;
    const btVector3 scale, mirror;
};

/// Has its tree of children built in one go: Bullet adds them one by one, which takes very long where many lie in one
/// place.
class CompoundShape : public btCompoundShape {
public:
    CompoundShape() : btCompoundShape(false) {}

    void BuildTree() {
        std::vector<btDbvtNode*> leaves;
        for (const btCompoundShapeChild& child : std::span(getChildList(), getNumChildShapes())) {
            btVector3 low, high;
            child.m_childShape->getAabb(child.m_transform, low, high);
            btDbvtNode* const leaf = leaves.emplace_back(MakeNode(btDbvtVolume::FromMM(low, high)));
            leaf->dataAsInt = std::ssize(leaves) - 1;
        }
        m_dynamicAabbTree = new (btAlignedAlloc(sizeof(btDbvt), alignof(btDbvt))) btDbvt;
        m_dynamicAabbTree->m_leaves = std::ssize(leaves);
        m_dynamicAabbTree->m_root = Join(leaves);
    }

private:
    static btDbvtNode* MakeNode(const btDbvtVolume& volume) {
        auto node = new (btAlignedAlloc(sizeof(btDbvtNode), alignof(btDbvtNode))) btDbvtNode{};
        node->volume = volume;
        return node;
    }

    /// Halves the nodes along the longest side of the box around them, and so on.
    static btDbvtNode* Join(std::span<btDbvtNode*> nodes) {
        if (nodes.size() == 1) return nodes.front();
        btDbvtVolume whole = nodes.front()->volume;
        for (const btDbvtNode* node : nodes) Merge(whole, node->volume, whole);
        const int axis = whole.Lengths().maxAxis();
        const size_t half = nodes.size() / 2;
        std::ranges::nth_element(nodes, nodes.begin() + half, {},
                                 [axis](const btDbvtNode* node) { return node->volume.Center()[axis]; });

        btDbvtNode* const parent = MakeNode(whole);
        parent->childs[0] = Join(nodes.first(half));
        parent->childs[1] = Join(nodes.subspan(half));
        for (btDbvtNode* child : parent->childs) child->parent = parent;
        return parent;
    }
};

} // namespace

std::shared_ptr<const CollisionShape> CreateCollisionShape(PhysicsShape& source, const Vec3& scale, bool hasSkin) {
    return std::make_shared<CollisionShape>(source, scale, hasSkin ? CollisionShape::SOLVER_MARGIN : 0);
}

const Aabb& GetBounds(const CollisionShape& shape) {
    return shape.GetBounds();
}

std::vector<Vec3> FindHullTriangles(const std::vector<float>& points) {
    std::vector<Vec3> triangles;
    ForEachTriangle(FindHull(ScaledPoints(points, Vec3(1))),
                    [&](const auto&... corners) { (triangles.push_back(FromBullet(corners)), ...); });
    return triangles;
}

/// Solids of one density, merged one by one.
struct CollisionShape::MassSum {
    /// `solidSpread` is the mean of p * p^T over the solid, with p measured from its own centre.
    void Add(float solidVolume, const btVector3& solidCenter, const btMatrix3x3& solidSpread) {
        if (!(solidVolume > MIN_VOLUME)) return;
        volume += solidVolume;
        const float share = solidVolume / volume;
        const btVector3 shift = solidCenter - center;
        center += shift * share;
        spread = spread * (1 - share) + solidSpread * share + Outer(shift) * (share * (1 - share));
    }

    void AddTetrahedron(const std::array<btVector3, 4>& corners) {
        const auto& [a, b, c, d] = corners;
        const btVector3 middle = (a + b + c + d) / 4;
        const btMatrix3x3 sum = Outer(a - middle) + Outer(b - middle) + Outer(c - middle) + Outer(d - middle);
        Add(Abs((b - a).triple(c - a, d - a)) / 6, middle, sum * (1 / 20.0f));
    }

    float volume = 0;
    btVector3 center{0, 0, 0};
    btMatrix3x3 spread = Diagonal({0, 0, 0});
};

int CollisionShape::Part::GetFace(int triangle) const {
    const bool isMesh = shape->getShapeType() == TriangleTree::TYPE;
    return isMesh && triangle >= 0 ? static_cast<const TriangleTree&>(*shape).GetFace(triangle) : 0;
}

CollisionShape::CollisionShape(PhysicsShape& source, const Vec3& scale, float margin) : margin(margin) {
    MassSum mass;
    Add(source, scale, mass);
    FindBounds();
    FindMassFrame(mass);
    Combine();
}

CollisionShape::~CollisionShape() = default;

bool CollisionShape::HasSurface() const {
    return std::ranges::any_of(parts, [](const Part& part) { return part.shape->isConcave(); });
}

float CollisionShape::GetInnerRadius() const {
    return parts.empty() ? 0 : std::ranges::min_element(parts, {}, &Part::innerRadius)->innerRadius;
}

void CollisionShape::Add(PhysicsShape& source, const Vec3& scale, MassSum& mass) {
    switch (source.kind) {
    case ShapeKind::Box:
    case ShapeKind::Cylinder:
    case ShapeKind::Cone:
    case ShapeKind::Sphere: return AddPrimitive(source, scale, mass);
    case ShapeKind::ConvexHull: return AddHull(source, scale, mass);
    case ShapeKind::Mesh: return AddMesh(source, scale);
    case ShapeKind::Heightfield: return AddHeightfield(source, scale);
    case ShapeKind::Compound:
        for (const auto& member : source.subShapes) Add(*member, scale, mass);
        return;
    default: return;
    }
}

void CollisionShape::AddPart(std::unique_ptr<btCollisionShape> shape, const btTransform& placement) {
    parts.push_back({std::move(shape), placement, nullptr});
}

void CollisionShape::AddPart(std::unique_ptr<btConvexShape> shape, const btTransform& placement, FlatSides sides) {
    const float innerRadius = FindInnerRadius(*shape);
    auto own = std::make_unique<FlatSides>(std::move(sides));
    shape->setUserPointer(own.get());
    parts.push_back({std::move(shape), placement, std::move(own), innerRadius});
}

void CollisionShape::AddPrimitive(const PhysicsShape& source, const Vec3& scale, MassSum& mass) {
    const Vec3 size = Abs(source.size * scale);
    const float radius = size.x / 2, height = size.y, disc = PI * radius * radius;
    const btTransform placement = ToBullet(Mat4(source.offset * scale, Quat(source.rotation)));

    const auto add = [&](std::unique_ptr<btConvexShape> shape, float volume, const Vec3& spread, float centerY = 0) {
        const bool growsByIt = source.kind == ShapeKind::Cone;
        if (source.kind != ShapeKind::Sphere)
            shape->setMargin(growsByIt ? 0 : std::min({margin, size.x / 4, size.y / 4, size.z / 4}));
        FlatSides sides = FindFlatSides(*shape);
        AddPart(std::move(shape), placement, std::move(sides));
        const btMatrix3x3& axes = placement.getBasis();
        mass.Add(volume, placement * btVector3(0, centerY, 0), axes.scaled(ToBullet(spread)) * axes.transpose());
    };

    const Vec3 squares(radius * radius, height * height, radius * radius);
    if (source.kind == ShapeKind::Box)
        add(std::make_unique<btBoxShape>(ToBullet(size / 2)), size.x * size.y * size.z, size * size / 12);
    else if (source.kind == ShapeKind::Sphere)
        add(std::make_unique<btSphereShape>(radius), disc * radius * 4 / 3, Vec3(squares.x / 5));
    else if (source.kind == ShapeKind::Cylinder)
        add(std::make_unique<btCylinderShape>(btVector3(radius, height / 2, radius)), disc * height,
            squares / Vec3(4, 12, 4));
    else
        add(std::make_unique<btConeShape>(radius, height), disc * height / 3, squares * 3 / Vec3(20, 80, 20),
            -height / 4);
}

void CollisionShape::AddHull(const PhysicsShape& source, const Vec3& scale, MassSum& mass) {
    FlatSides hull = FindHull(ScaledPoints(source.vertices, scale));
    auto& corners = hull.corners;
    if (corners.empty()) return;
    MassSum own;
    ForEachTriangle(hull, [&](const auto&... triangle) { own.AddTetrahedron({corners.front(), triangle...}); });
    mass.Add(own.volume, own.center, own.spread);

    for (btVector3& corner : corners) corner -= own.center;
    for (FlatSides::Face& face : hull.faces) face.height -= face.normal.dot(own.center);
    auto shape = std::make_unique<btConvexHullShape>(corners.front().m_floats, corners.size());
    shape->setMargin(0);
    AddPart(std::move(shape), Translation(FromBullet(own.center)), std::move(hull));
}

void CollisionShape::AddMesh(const PhysicsShape& source, const Vec3& scale) {
    const auto points = ScaledPoints(source.vertices, scale);
    const size_t count = points.size() / 3;
    std::vector<TriangleTree::Triangle> triangles;
    triangles.reserve(count);
    for (size_t i = 0; i < count; ++i) {
        const btVector3 &a = points[3 * i], &b = points[3 * i + 1], &c = points[3 * i + 2];
        if (!HasArea(a, b, c)) continue;
        const auto list = [](const btVector3& v) { return std::array{v.x(), v.y(), v.z()}; };
        const int face = source.faceAttributes.size() == count ? source.faceAttributes[i] : int(i);
        triangles.push_back({{list(a), list(b), list(c)}, face});
    }
    if (triangles.empty()) return Warn("Warning: A mesh collider is empty, since its triangles have no area.");

    AddPart(std::make_unique<TriangleTree>(std::move(triangles)), btTransform::getIdentity());
}

void CollisionShape::AddHeightfield(PhysicsShape& source, const Vec3& scale) {
    const Vec3 size(scale.x, Abs(scale.y * source.size.y), scale.z);
    if (source.gridWidth < 1 || source.gridHeight < 1 || size.x * size.y * size.z == 0) return;
    samples = source.GetSamples();
    auto shape = std::make_unique<HeightfieldShape>(samples, ToBullet(size));

    // Bullet centres the field on its bounds, while ours starts at height 0 and at a whole number of cells.
    AddPart(std::move(shape), Translation(Vec3(source.gridWidth % 2, 1, source.gridHeight % 2) * size / 2));
}

void CollisionShape::FindBounds() {
    for (const Part& part : parts) {
        btVector3 low, high;
        part.shape->getAabb(part.placement, low, high);

        // Bullet's boxes around turned and round shapes are loose.
        for (int axis = 0; axis < 3 && part.shape->isConvex(); ++axis) {
            const auto& convex = static_cast<const btConvexShape&>(*part.shape);
            const btVector3 direction = part.placement.getBasis().getRow(axis);
            low[axis] = (part.placement * convex.localGetSupportingVertex(-direction))[axis];
            high[axis] = (part.placement * convex.localGetSupportingVertex(direction))[axis];
        }
        const Aabb box(FromBullet(low), FromBullet(high));
        if (&part == &parts.front()) bounds = box;
        bounds.Expand(box);
    }
}

void CollisionShape::FindMassFrame(const MassSum& mass) {
    if (parts.size() == 1) massFrame = parts.front().placement;

    btMatrix3x3 spread = Diagonal(ToBullet(bounds.size * bounds.size / 12)); // for surfaces, which have no volume
    if (mass.volume > 0) {
        massFrame.setOrigin(mass.center);
        spread = massFrame.getBasis().transposeTimes(mass.spread) * massFrame.getBasis();
        constexpr float TOLERANCE = 1e-4f;
        constexpr int MAX_TURNS = 20;
        const float skew = Abs(spread[0][1]) + Abs(spread[0][2]) + Abs(spread[1][2]);
        if (skew > TOLERANCE * (spread[0][0] + spread[1][1] + spread[2][2])) {
            btMatrix3x3 axes;
            spread.diagonalize(axes, TOLERANCE, MAX_TURNS);
            massFrame.setBasis(massFrame.getBasis() * axes);
        }
    }

    const float x = spread[0][0], y = spread[1][1], z = spread[2][2];
    inertia = ToBullet(parts.empty() ? Vec3(SHAPELESS_INERTIA) : Max(Vec3(y + z, x + z, x + y), Vec3(MIN_INERTIA)));
}

void CollisionShape::Combine() {
    if (parts.empty()) {
        combined = std::make_unique<btEmptyShape>();
    } else if (parts.size() > 1 || !(parts.front().placement == massFrame)) {
        auto compound = std::make_unique<CompoundShape>();
        for (const Part& part : parts)
            compound->addChildShape(massFrame.inverseTimes(part.placement), part.shape.get());
        if (parts.size() > 1) compound->BuildTree();
        combined = std::move(compound);
    }
}

} // namespace BrelkEngine::Physics
