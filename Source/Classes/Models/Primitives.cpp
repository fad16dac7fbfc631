#include "Classes/Models/Primitives.h"

#include "Classes/Core/Report.h"
#include "Classes/Physics/Collider.h"

namespace BrelkEngine {

namespace {

constexpr int CREASE_0 = 1, CREASE_1 = 2, CREASE_2 = 4;

/// Adds the cell of a grid, filled row by row, whose last corner is the vertex `last`.
void AddGridCell(Mesh& mesh, uint32_t last, int columns, int flags) {
    const uint32_t before = last - 1, below = last - columns - 1, opposite = below - 1;
    if (mesh.polygonPoints == MESH_QUADS) {
        mesh.AddPrimitive(last, before, opposite, below, flags);
    } else {
        mesh.AddPrimitive(before, last, opposite, flags);
        mesh.AddPrimitive(opposite, last, below, flags);
    }
}

/// Adds a grid of cells; vertexAt(column, row) supplies each corner.
template <class VertexAt>
void AddGrid(Mesh& mesh, int columns, int rows, int flags, VertexAt vertexAt) {
    for (int row = 0; row <= rows; ++row)
        for (int column = 0; column <= columns; ++column) {
            const uint32_t vertex = mesh.AddVertex(vertexAt(column, row));
            if (column > 0 && row > 0) AddGridCell(mesh, vertex, columns, flags);
        }
}

/// Says so when a shape has too few segments, or so many cells that they must be a mistake and would take all memory.
bool CheckSegments(bool enough, double cells) {
    constexpr double MAX_CELLS = 1 << 22;
    if (enough && cells <= MAX_CELLS) return true;
    Print("Error: A shape cannot have so " + String(enough ? "many" : "few") + " segments.");
    return false;
}

/// Borders are not displaced, so that neighbouring faces stay joined, unless there is nothing but border.
bool IsBorder(int index, int segments) {
    return segments > 1 && (index == 0 || index == segments);
}

float Fraction(int index, int count) {
    return static_cast<float>(index) / static_cast<float>(count);
}

/// The horizontal direction of a column; the last column repeats the first exactly.
Vec3 Spoke(int column, int sides) {
    const float angle = 360 * Fraction(column % sides, sides);
    return {Cos(angle), 0, Sin(angle)};
}

std::shared_ptr<Mesh> BuildBox(const Vec3& size, const iVec3& segments, MeshPrimitives polygonPoints) {
    struct Side {
        Vec3 normal, right, up;
        int columns, rows;
    };
    const Side sides[] = {
        {{1, 0, 0}, {0, 0, 1}, {0, 1, 0}, segments.z, segments.y},
        {{-1, 0, 0}, {0, 0, -1}, {0, 1, 0}, segments.z, segments.y},
        {{0, 1, 0}, {1, 0, 0}, {0, 0, 1}, segments.x, segments.z},
        {{0, -1, 0}, {-1, 0, 0}, {0, 0, 1}, segments.x, segments.z},
        {{0, 0, 1}, {-1, 0, 0}, {0, 1, 0}, segments.x, segments.y},
        {{0, 0, -1}, {1, 0, 0}, {0, 1, 0}, segments.x, segments.y},
    };

    const dVec3 counts(segments);
    const double cells = 2 * (counts.x * counts.y + counts.y * counts.z + counts.z * counts.x);
    if (!CheckSegments(segments.x >= 1 && segments.y >= 1 && segments.z >= 1, cells)) return nullptr;

    std::vector<Vertex> vertices;
    std::vector<uint32_t> indices;
    vertices.reserve(static_cast<size_t>(cells) + 4 * (segments.x + segments.y + segments.z) + std::size(sides));
    indices.reserve(static_cast<size_t>(cells) * 6);
    auto mesh = CreateMesh(polygonPoints, std::move(vertices), std::move(indices));
    if (!mesh) return nullptr;
    for (const Side& side : sides)
        AddGrid(*mesh, side.columns, side.rows, 0, [&](int column, int row) {
            const float u = Fraction(column, side.columns), v = Fraction(row, side.rows);
            const Vec3 position = side.normal / 2 + side.right * (u - 0.5f) + side.up * (v - 0.5f);
            const bool pinned = IsBorder(row, side.rows) || (side.normal.y != 0 && IsBorder(column, side.columns));
            return Vertex(position * size, side.normal, Vec2(u, 1 - v), pinned ? 0 : 1);
        });
    return mesh;
}

/// Polygon flags of a cap: of the polygons along its rim, and of those further in.
struct CapFlags {
    int rim, inner;
};

/// Adds a disc of concentric rings at height `y` that faces up or down.
void AddCap(Mesh& mesh, float radius, float y, bool facesUp, int sides, int rings, CapFlags capFlags) {
    const Vec3 normal(0, facesUp ? 1 : -1, 0);
    const auto flagsOf = [&](int ring) { return ring == 1 ? capFlags.rim : capFlags.inner; };

    for (int ring = 0; ring < rings; ++ring)
        for (int column = 0; column <= sides; ++column) {
            const Vec3 offset = Spoke(column, sides) * (radius * (1 - Fraction(ring, rings)));
            Vertex vertex(offset + Vec3(0, y, 0), normal, offset.xz() + 0.5f, ring == 0 ? 0 : 1);
            if (ring == 0) vertex.displacementNormal = offset.Normalize();
            const uint32_t last = mesh.AddVertex(vertex), outer = last - sides - 1;
            if (ring == 0 || column == 0) continue;
            if (facesUp) {
                mesh.AddPrimitive(last - 1, last, outer, 0);
                mesh.AddPrimitive(last - 1, outer, outer - 1, flagsOf(ring));
            } else {
                // A cone's cap is flat all over, and marks only the outer triangle of each cell.
                mesh.AddPrimitive(last, last - 1, outer, capFlags.inner == 0 ? flagsOf(ring) : 0);
                mesh.AddPrimitive(last - 1, outer - 1, outer, flagsOf(ring));
            }
        }

    const uint32_t center = mesh.AddVertex(Vec3(0, y, 0), normal, Vec2(0.5f, 0.5f));
    for (uint32_t corner = center - sides; corner < center; ++corner) {
        if (facesUp)
            mesh.AddPrimitive(center, corner, corner - 1, flagsOf(rings));
        else
            mesh.AddPrimitive(corner, center, corner - 1, flagsOf(rings));
    }
}

void AddConeSide(Mesh& mesh, float radius, float height, int sides, int rows, bool capped) {
    for (int row = 0; row <= rows; ++row) {
        const float rise = Fraction(row, rows);
        const bool pinned = (capped && row == 0) || row >= rows - 1;
        for (int column = 0; column <= sides; ++column) {
            const Vec3 spoke = Spoke(column, sides);
            Vertex vertex(spoke * (radius * (1 - rise)) + Vec3(0, (rise - 0.5f) * height, 0),
                          (spoke * height + Vec3(0, radius, 0)).Normalize(),
                          Vec2(2 * Fraction(column, sides), 1 - Fraction(row + 1, rows)), pinned ? 0 : 1);
            if (row == 0) vertex.displacementNormal = spoke;
            const uint32_t last = mesh.AddVertex(vertex), below = last - sides - 1;
            if (row == 0 || column == 0) continue;
            if (row == rows) {
                mesh.AddPrimitive(last, below, below - 1, CREASE_1 | CREASE_2);
            } else {
                mesh.AddPrimitive(last, below - 1, last - 1, CREASE_0 | CREASE_1 | CREASE_2);
                mesh.AddPrimitive(below - 1, last, below, CREASE_0 | CREASE_1 | CREASE_2);
            }
        }
    }
}

/// Builds a sphere of `rows` bands of latitude, in which every polygon has vertices of its own.
class SphereBuilder {
public:
    SphereBuilder(float radius, int rows) : radius(radius), rows(rows) {}

    std::shared_ptr<Mesh> Build() {
        for (int column = 0; column < 2 * rows; ++column) AddCaps(column);
        for (int column = 0; column < 2 * rows; ++column)
            for (int row = 1; row < rows - 1; ++row) AddQuad(column, row);
        return mesh;
    }

private:
    /// `column` is fractional for a pole, which sits midway between two meridians of the texture.
    uint32_t AddPoint(float column, int row) {
        const bool isPole = row == 0 || row == rows;
        const float polar = 180 * Fraction(row, rows), longitude = 90 + Mod(180 * column / rows, 360);
        const float ring = isPole ? 0 : Sin(polar);
        const Vec3 direction(-ring * Cos(longitude), Cos(polar), ring * Sin(longitude));
        const bool pinned = isPole || (rows > 2 && (row == 1 || row == rows - 1));
        return mesh->AddVertex(direction * radius, direction, Vec2(2 - column / rows, Fraction(row, rows)),
                               pinned ? 0 : 1);
    }

    void AddCaps(int column) {
        const uint32_t north = AddPoint(column + 0.5f, 0), south = AddPoint(column + 0.5f, rows);
        const uint32_t upperLeft = AddPoint(column, 1);
        const uint32_t lowerLeft = rows > 2 ? AddPoint(column, rows - 1) : upperLeft;
        const uint32_t upperRight = AddPoint(column + 1, 1);
        const uint32_t lowerRight = rows > 2 ? AddPoint(column + 1, rows - 1) : upperRight;
        mesh->AddPrimitive(north, upperLeft, upperRight, 0);
        mesh->AddPrimitive(lowerRight, lowerLeft, south, 0);
    }

    void AddQuad(int column, int row) {
        const uint32_t upperLeft = AddPoint(column, row), lowerLeft = AddPoint(column, row + 1);
        const uint32_t upperRight = AddPoint(column + 1, row), lowerRight = AddPoint(column + 1, row + 1);
        mesh->AddPrimitive(upperRight, upperLeft, lowerLeft, 0);
        mesh->AddPrimitive(lowerRight, upperRight, lowerLeft, 0);
    }

    std::shared_ptr<Mesh> mesh = CreateMesh();
    float radius;
    int rows;
};

/// A model of the finished meshes; null ones are left out.
std::shared_ptr<Model> Assemble(std::shared_ptr<World> world, std::initializer_list<std::shared_ptr<Mesh>> meshes,
                                std::shared_ptr<Collider> collider = {}) {
    auto model = CreateModel(std::move(world));
    for (const auto& mesh : meshes) {
        if (!mesh) continue;
        mesh->UpdateBounds();
        mesh->UpdateTangents();
        model->AddMesh(mesh);
    }
    model->UpdateBounds();
    model->UpdateOctree();
    model->SetCollider(std::move(collider));
    return model;
}

} // namespace

std::shared_ptr<Model> CreateBox(std::shared_ptr<World> world, float width, float height, float depth, int xsegs,
                                 int ysegs, int zsegs, MeshPrimitives polygonPoints) {
    const auto mesh = BuildBox(Vec3(width, height, depth), iVec3(xsegs, ysegs, zsegs), polygonPoints);
    if (!mesh) return nullptr;
    return Assemble(std::move(world), {mesh}, CreateBoxCollider(width, height, depth));
}

std::shared_ptr<Model> CreateBox(std::shared_ptr<World> world, float size) {
    return CreateBox(std::move(world), size, size, size);
}

std::shared_ptr<Model> CreatePlane(std::shared_ptr<World> world, float width, float height, int xsegs, int ysegs,
                                   MeshPrimitives polygonPoints) {
    if (!CheckSegments(xsegs >= 1 && ysegs >= 1, double(xsegs) * ysegs)) return nullptr;
    const auto mesh = CreateMesh(polygonPoints == MESH_QUADS ? MESH_QUADS : MESH_TRIANGLES);
    AddGrid(*mesh, xsegs, ysegs, PRIMITIVE_ALL_CREASES, [&](int column, int row) {
        const float u = Fraction(column, xsegs), v = Fraction(row, ysegs);
        const bool pinned = IsBorder(column, xsegs) || IsBorder(row, ysegs);
        return Vertex(Vec3((u - 0.5f) * width, 0, (v - 0.5f) * height), Vec3(0, 1, 0), Vec2(u, v), pinned ? 0 : 1);
    });
    return Assemble(std::move(world), {mesh});
}

std::shared_ptr<Model> CreateCone(std::shared_ptr<World> world, float radius, float height, int sides,
                                  int heightSegments, int capSegments) {
    if (!CheckSegments(sides >= 3 && heightSegments >= 1, sides * (double(heightSegments) + Max(capSegments, 0))))
        return nullptr;
    const auto mesh = CreateMesh();
    if (capSegments > 0)
        AddCap(*mesh, radius, -height / 2, false, sides, capSegments, {PRIMITIVE_FLAT | CREASE_1, PRIMITIVE_FLAT});
    AddConeSide(*mesh, radius, height, sides, heightSegments, capSegments > 0);
    mesh->UpdateNormals();
    return Assemble(std::move(world), {mesh});
}

std::shared_ptr<Model> CreateCylinder(std::shared_ptr<World> world, float radius, float height, int sides,
                                      int heightSegments, int capSegments) {
    if (!CheckSegments(sides >= 3 && heightSegments >= 1, sides * (heightSegments + 2.0 * Max(capSegments, 0))))
        return nullptr;
    const auto caps = capSegments > 0 ? CreateMesh() : nullptr;
    if (caps) {
        AddCap(*caps, radius, height / 2, true, sides, capSegments, {PRIMITIVE_FLAT | CREASE_0, 0});
        AddCap(*caps, radius, -height / 2, false, sides, capSegments, {PRIMITIVE_FLAT | CREASE_1, 0});
    }

    const auto side = CreateMesh(MESH_QUADS);
    AddGrid(*side, sides, heightSegments, CREASE_0 | CREASE_2, [&](int column, int row) {
        const Vec3 spoke = Spoke(column, sides);
        return Vertex(spoke * radius + Vec3(0, (Fraction(row, heightSegments) - 0.5f) * height, 0), spoke,
                      Vec2(2 * Fraction(column, sides), 1 - Fraction(row + 1, heightSegments)),
                      caps && IsBorder(row, heightSegments) ? 0 : 1);
    });
    return Assemble(std::move(world), {caps, side}, CreateCylinderCollider(radius, height));
}

std::shared_ptr<Model> CreateSphere(std::shared_ptr<World> world, float radius, int segments) {
    if (!CheckSegments(segments >= 2, 2.0 * segments * segments)) return nullptr;
    return Assemble(std::move(world), {SphereBuilder(radius, segments).Build()}, CreateSphereCollider(radius));
}

std::shared_ptr<Model> CreateCubeSphere(std::shared_ptr<World> world, float radius, int segments,
                                        MeshPrimitives polygonPoints) {
    const auto mesh = BuildBox(Vec3(2 * radius), iVec3(segments), polygonPoints);
    if (!mesh) return nullptr;
    for (Vertex& vertex : mesh->EditVertices()) {
        vertex.normal = vertex.position.Normalize();
        vertex.position = vertex.normal * radius;
        vertex.displacement = 1;
    }
    return Assemble(std::move(world), {mesh}, CreateSphereCollider(radius));
}

} // namespace BrelkEngine
