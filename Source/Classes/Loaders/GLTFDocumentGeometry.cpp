#include "Classes/Loaders/GLTFDocument.h"

#include "Classes/Core/Report.h"

#include <numeric>

namespace BrelkEngine::Core {

namespace {

constexpr float FULL_WEIGHT = 255;

/// Quads are stored as two triangles, (a, b, c) and (d, a, c), which other programs can draw.
constexpr size_t INDICES_PER_QUAD = 6;

GLTFElements GetKnownElements(GLTFDocument& document, int accessor) {
    if (GetComponentSize(GLTFAt(document.accessors, accessor).componentType) == 0)
        Print("Error: Unknown component type.");
    return document.GetElements(accessor);
}

Vec4 ScaleWeights(Vec4 weights) {
    const float sum = weights.x + weights.y + weights.z + weights.w;
    if (!(sum > 0) || !std::isfinite(sum)) return {};
    for (int i = 0; i < 4; ++i) weights[i] = Clamp(std::round(weights[i] / sum * FULL_WEIGHT), 0.0f, FULL_WEIGHT);
    return weights;
}

/// The attributes of a primitive. They may differ in length; a vertex keeps its defaults where one has ended.
struct Attributes {
    Attributes(GLTFDocument& document, const GLTFPrimitive& primitive) {
        const auto find = [&](const char* name) {
            const auto entry = primitive.attributes.find(name);
            if (entry == primitive.attributes.end()) return GLTFElements();
            const GLTFElements elements = GetKnownElements(document, entry->second);
            vertexCount = Max(vertexCount, elements.count);
            return elements;
        };
        const auto findQuantized = [&](const char* name) {
            GLTFElements elements = find(name);
            if (elements.count > 0)
                elements.isFraction = !document.accessors[primitive.attributes.at(name)].holdsWholeNumbers;
            return elements;
        };
        position = findQuantized("POSITION");
        normal = findQuantized("NORMAL");
        texCoords = findQuantized("TEXCOORD_0");
        secondTexCoords = findQuantized("TEXCOORD_1");
        color = find("COLOR_0");
        joints = find("JOINTS_0");
        weights = find("WEIGHTS_0");
        displacement = find("DISPLACEMENT");
    }

    void Fill(Vertex& vertex, size_t i) {
        if (i < position.count) vertex.position = FromGLTF(MakeFinite(position.GetFloats(i).xyz(), hasInfinities));
        if (i < normal.count) vertex.normal = FromGLTF(MakeFinite(normal.GetFloats(i).xyz(), hasInfinities));
        if (i < texCoords.count) vertex.texcoords = Vec4(Vec3(texCoords.GetFloats(i).xy(), 0), 0);
        if (i < secondTexCoords.count) {
            const Vec4 value = secondTexCoords.GetFloats(i);
            vertex.texcoords = {vertex.texcoords.x, vertex.texcoords.y, value.x, value.y};
        }
        if (i < color.count) {
            vertex.color = color.GetFloats(i);
            if (color.components == 3) vertex.color.a = 1;
        }
        if (i < weights.count) vertex.boneweights = ScaleWeights(weights.GetFloats(i));
        if (i < displacement.count) {
            const Vec4 value = displacement.GetFloats(i);
            if (displacement.components >= 3) vertex.displacementNormal = value.xyz();
            if (displacement.components == 1) vertex.displacement = value.x;
            if (displacement.components == 4) vertex.displacement = value.w;
        }
    }

    GLTFElements position, normal, texCoords, secondTexCoords, color, joints, weights, displacement;
    size_t vertexCount = 0;
    bool hasInfinities = false;
};

void ReadJoints(const GLTFElements& joints, GLTFGeometry& geometry) {
    if (std::ranges::all_of(geometry.vertices, [](const Vertex& vertex) { return vertex.boneweights == Vec4(); }))
        return;
    geometry.joints.resize(geometry.vertices.size());
    for (size_t i = 0; i < joints.count; ++i) {
        for (int k = 0; k < 4; ++k) {
            geometry.joints[i][k] = joints.GetInteger(i, k);
            geometry.vertices[i].boneindices[k] = static_cast<uint8_t>(geometry.joints[i][k]);
        }
    }
}

/// Takes the corners at the positions `order` from each whole group of `groupSize` indices.
template <size_t CORNERS>
std::vector<uint32_t> ReadPolygons(const GLTFElements& source, size_t groupSize, const size_t (&order)[CORNERS],
                                   size_t vertexCount) {
    std::vector<uint32_t> indices;
    indices.reserve(source.count / groupSize * CORNERS);
    for (size_t first = 0; first + groupSize <= source.count; first += groupSize) {
        for (const size_t corner : order) {
            const uint32_t index = source.GetInteger(first + corner);
            if (index >= vertexCount) throw FormatError("vertex index out of range");
            indices.push_back(index);
        }
    }
    return indices;
}

std::vector<uint32_t> ListTriangles(size_t vertexCount) {
    std::vector<uint32_t> indices;
    indices.reserve(vertexCount);
    for (uint32_t i = 0; i + 3 <= vertexCount; i += 3) indices.insert(indices.end(), {i, i + 2, i + 1});
    return indices;
}

/// The triangles of a strip or fan, reversed like all others. Those without an area only join two strips.
std::vector<uint32_t> UnrollTriangles(const std::vector<uint32_t>& corners, bool isFan) {
    std::vector<uint32_t> indices;
    for (size_t i = 2; i < corners.size(); ++i) {
        const bool isOdd = !isFan && i % 2 == 1;
        const uint32_t a = corners[isFan ? 0 : i - 2], b = corners[i - 1], c = corners[i];
        if (a == b || b == c || c == a) continue;
        indices.insert(indices.end(), {isOdd ? b : c, isOdd ? c : b, a});
    }
    return indices;
}

} // namespace

GLTFGeometry GLTFDocument::ReadGeometry(const GLTFPrimitive& primitive) {
    GLTFGeometry geometry;
    geometry.polygonPoints = primitive.quads ? 4 : 3;
    if (primitive.mode < GLTF_TRIANGLES) return geometry;

    Attributes attributes(*this, primitive);
    const size_t count = attributes.vertexCount;
    if (count == 0) return geometry;
    const GLTFElements indices = primitive.indices < 0 ? GLTFElements() : GetKnownElements(*this, primitive.indices);
    const bool isFan = primitive.mode == GLTF_TRIANGLE_FAN;
    const bool isUnrolled = (isFan || primitive.mode == GLTF_TRIANGLE_STRIP) && !primitive.quads;
    const size_t cornerCount = indices.count == 0 ? count : indices.count;
    Claim(count * sizeof(Vertex) + cornerCount * (isUnrolled ? 4 : 1) * sizeof(uint32_t));

    // All attributes in one pass, because the vertices of a large mesh outgrow the caches.
    geometry.vertices.reserve(count);
    for (size_t i = 0; i < count; ++i) attributes.Fill(geometry.vertices.emplace_back(), i);
    if (attributes.hasInfinities) Omit(INFINITE_POSITIONS);
    geometry.hasNormals = attributes.normal.count > 0;
    geometry.hasTexCoords = attributes.texCoords.count > 0;
    if (attributes.weights.count > 0) ReadJoints(attributes.joints, geometry);

    if (primitive.quads) {
        geometry.indices = ReadPolygons(indices, INDICES_PER_QUAD, {3, 0, 1, 2}, count);
    } else if (isUnrolled) {
        std::vector<uint32_t> corners(count);
        std::iota(corners.begin(), corners.end(), 0);
        if (indices.count > 0) corners = ReadPolygons(indices, 1, {0}, count);
        geometry.indices = UnrollTriangles(corners, isFan);
    } else {
        geometry.indices = indices.count < 3 ? ListTriangles(count) : ReadPolygons(indices, 3, {2, 1, 0}, count);
    }
    // A mesh with vertices alone would take them for polygons in their order.
    if (geometry.indices.empty()) {
        geometry.vertices.clear();
        geometry.joints.clear();
    }
    return geometry;
}

} // namespace BrelkEngine::Core
