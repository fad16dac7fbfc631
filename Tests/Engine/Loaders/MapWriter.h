#pragma once

#include "Classes/Brushes/Brush.h"
#include "Tests/Engine/Loaders/Fixtures.h"

// Writes legacy maps and prefabs of any version.

namespace BrelkEngine::Testing {

enum { PIVOT = 1, MODEL = 2, CAMERA = 3, SPOT = 5, BRUSH = 13, UNKNOWN = 18, PROBE = 31 };

struct MapObject {
    int kind = PIVOT;
    std::string name = {};
    Vec3 position = {};
    std::string file = {}; ///< Of a model (none: a limb), or the material of a brush.
    std::optional<std::string> prefab = {};
    std::string script = {}; ///< Comes with a connection to the first object of the file.
    Vec4 color = Vec4(1, 1, 1, 1);
    int options = 1;
    bool group = false;
    std::vector<MapObject> kids = {};
};

/// Reserved fields are filled with a value that is neither a count nor a string, to show up a reader that is astray.
class MapWriter {
public:
    explicit MapWriter(int version) : version(version) {}

    std::string Write(const std::vector<MapObject>& objects, int terrainSize = 0) {
        const std::string environment = Environment(), list = List(objects), terrain = Terrain(terrainSize);
        const int start = 20 + Reserved(2, 17).size() + Reserved(1, 28).size();
        const int listStart = start + environment.size(), terrainStart = listStart + list.size();
        return "SCEN" + Pack(version, int(terrainStart + terrain.size()), listStart, start) +
               From(17, Pack(terrainStart, 0)) + Reserved(1, 28) + environment + list + terrain + Pack(stringCount) +
               strings;
    }

private:
    std::string From(int first, const std::string& bytes) const { return version >= first ? bytes : ""; }
    std::string Reserved(int words, int first = 0) const { return From(first, std::string(words * 4, '\x7f')); }
    static std::string Sized(const std::string& bytes) { return Pack(int(bytes.size())) + bytes; }

    std::string Text(const std::string& text) {
        if (text.empty()) return Pack(-1);
        strings += text + '\0';
        return Pack(stringCount++);
    }

    std::string Environment() const {
        return Pack(6, 1) + Reserved(2 * (36 + 9 + 1)) + From(16, Pack(0.1f, 0.2f, 0.3f) + Reserved(41)) +
               From(22, "a\r\n") + (version == 23 || version == 24 ? "b;c\r" : "") +
               From(25, Pack(1) + "d\n" + Reserved(2)) + From(27, "\r\n" + Reserved(2)) + Reserved(6, 32) +
               From(43, Pack(1, Vec4(1, 0, 0, 1), Vec2(1, 2), Vec2(3, 4)));
    }

    std::string Terrain(int size) const {
        if (size == 0) return Pack(0);
        std::string bytes = Pack(size) + From(18, Pack(2.0f, 50.0f, 3.0f)) + std::string(size * size * 2, 0);
        const std::string slot = "\n" + Reserved(2, 24);
        for (int layer = 0; layer < 16; ++layer)
            bytes += Pack(1.0f) + Reserved(6) + Reserved(1, 36) + Reserved(2, 37) + slot + slot + slot;
        return bytes + From(40, Pack(0)) + Pack(0, 0, 0, 0);
    }

    std::string List(const std::vector<MapObject>& objects) {
        std::string bytes = Pack(int(objects.size()));
        for (const MapObject& object : objects) bytes += Record(object);
        return bytes;
    }

    std::string Record(const MapObject& object) {
        const Vec3 one(1, 1, 1);
        std::string bytes = Pack(object.kind, objectCount++, 0) + From(9, Pack(object.options));
        bytes += version < 21 ? Pack(object.position, Vec3(), one)
                              : From(42, Pack(object.position)) + From(35, Pack(Vec3(0, 360, 0), Quat())) +
                                    From(42, Pack(one)) + Pack(Mat4(object.position, Quat(), one));
        bytes += object.prefab ? Pack(1) + From(34, Pack(-1)) + Reserved(2, 24) + Text(*object.prefab) +
                                     From(31, Sized(Scripts(object)))
                               : Pack(0) + Settings(object) + Payload(object);
        bytes += From(33, Pack(-1, 0)) + List(object.kids);
        return version >= 10 ? Sized(bytes) : bytes;
    }

    std::string Settings(const MapObject& object) {
        return Text(object.name) + Pack(object.color) + From(12, Pack(object.kind == SPOT ? 2.0f : 1.0f)) +
               Reserved(4) + Reserved(1, 12) + Reserved(4) + Reserved(2, 24) + Pack(-1, 0, 1) + From(5, Pack(1)) +
               Reserved(11) + Reserved(2, 24) + Pack(-1, 0, int{COLLISION_SCENE}) + Reserved(1, 8) + From(15, Pack(2)) +
               From(19, Pack(0)) + From(29, Pack(int{object.group})) +
               (version >= 10 ? Sized(Scripts(object)) : Scripts(object));
    }

    std::string Scripts(const MapObject& object) {
        if (object.script.empty()) return Pack(0) + From(4, Reserved(3) + Pack(0));
        return Pack(1) + Reserved(2, 24) + Text(object.script) + Pack(1) + Text("speed") + Pack(1, 99) +
               From(4, Reserved(3) + Pack(1, -1) + Text("Use") + Pack(0, -1) + Text("Open") + Pack(1, 0, -1, -1));
    }

    std::string Payload(const MapObject& object) {
        switch (object.kind) {
        case MODEL: return Reserved(2, 24) + Text(object.file) + Pack(int{object.file.empty()});
        case CAMERA: return Pack(50.0f) + Reserved(2) + From(23, Pack(0, -1)) + From(38, Pack(-1));
        case SPOT: return From(11, Pack(20.0f, 40.0f, 50.0f)) + Reserved(1, 41);
        case PROBE: return Reserved(1) + Pack(2) + Reserved(6 * 4);
        case UNKNOWN: return Reserved(4);
        case BRUSH: return Cube(object.file);
        default: return {};
        }
    }

    /// Two units wide; the first face is hidden.
    std::string Cube(const std::string& material) {
        const auto hull = CreateBoxHull(2, 2, 2);
        std::string bytes = Pack(8);
        for (const Vec3& vertex : hull->vertices) bytes += Pack(vertex);
        bytes += Pack(6);
        for (const auto& face : hull->faces) {
            bytes += Pack(4);
            for (const int index : face->GetIndices()) bytes += Pack(index, Vec2());
            bytes += Pack(int{face == hull->faces[0]}, Vec2(0.5f, 0), 0.0f, 0.0f, Vec2(2, 2), 0) +
                     From(26, Pack(Face::ChooseTextureAxes(face->plane.GetNormal()))) + Reserved(1) + Reserved(2, 24) +
                     Text(material);
        }
        return bytes;
    }

    const int version;
    std::string strings;
    int stringCount = 0, objectCount = 0;
};

} // namespace BrelkEngine::Testing
