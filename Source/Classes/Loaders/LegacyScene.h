#pragma once

#include "Classes/Files/BinaryReader.h"
#include "Classes/Math/Mat4.h"
#include "Classes/Math/Quat.h"
#include "Classes/Scene/Scene.h"

#include <array>
#include <bit>
#include <cmath>
#include <functional>
#include <set>

namespace BrelkEngine {
class Brush;
class Face;
class Material;
class Model;
} // namespace BrelkEngine

namespace BrelkEngine::Core {

/// One read of a legacy map or prefab file into a Scene. Docs/SceneFiles.md describes what becomes of its contents.
/// Fields that have no effect are skipped by their size; `version` decides which ones a file has.
class LegacyScene {
public:
    LegacyScene(Scene& scene, Stream& stream, std::shared_ptr<World> world, int flags, bool prefab);

    /// False, with an error line, for a foreign file or an unknown version. Throws FormatError for a damaged one.
    bool Read();

private:
    struct Placement {
        Vec3 position, angles, scale;
        Quat quaternion;
        Mat4 matrix;
    };

    /// The fields of an object that is described in full, as opposed to a placed prefab.
    struct Settings;

    struct Link {
        String output, input;
        int target;
    };

    struct ScriptBlock {
        std::vector<String> paths;
        std::vector<Link> links;
    };

    // Fields, and the blocks around the objects (LegacyScene.cpp)

    int Int() { return in.Read<int32_t>(); }

    /// Floats, or a record of them. All must be finite.
    template <class T = float>
    T Floats() {
        const auto values = in.Read<std::array<float, sizeof(T) / sizeof(float)>>();
        for (const float value : values)
            if (!std::isfinite(value)) throw FormatError("a number is not finite");
        return std::bit_cast<T>(values);
    }

    /// A number of things that follow, each of at least `wordsEach` ints or floats.
    int Count(int wordsEach = 1);
    void SkipWords(uint64_t count, int fromVersion = 0);
    String Line();
    const String& GetString();

    /// Reads the block, and gives what applies it to the world.
    std::function<void()> ReadEnvironment();
    void ReadTerrain();

    // Objects (LegacySceneObjects.cpp). Whatever makes an entity gives null when it cannot.

    /// `index` is the record's place among its siblings; `overrides` counts those before it that matched a child of
    /// the enclosing prefab.
    std::shared_ptr<Entity> ReadObject(const std::shared_ptr<Entity>& parent, int index, int& overrides, int depth);
    void ReadChildren(const std::shared_ptr<Entity>& entity, int depth);
    Placement ReadPlacement();
    void Place(Entity& entity, const Placement& placement, float growth) const;
    std::shared_ptr<Entity> ReadPrefabObject(const std::shared_ptr<Entity>& parent, int& overrides);
    std::shared_ptr<Entity> ReadPlainObject(const std::shared_ptr<Entity>& parent, int index, int kind, int options,
                                            const Placement& placement);
    Settings ReadSettings();

    /// Null when there is none. Looked for once, since that may take a search through the whole folder.
    const std::shared_ptr<Material>& GetMaterial(const String& path);
    void ApplySettings(const std::shared_ptr<Entity>& entity, const Settings& settings, int options);
    std::shared_ptr<Entity> ReadPayload(int kind, const std::shared_ptr<Entity>& parent, int index);
    std::shared_ptr<Entity> ReadModel(const std::shared_ptr<Entity>& parent, int index);
    std::shared_ptr<Entity> ReadCamera();
    std::shared_ptr<Entity> ReadLight(int kind);
    std::shared_ptr<Entity> ReadProbe();
    std::shared_ptr<Entity> ReadBrush();
    void ReadFace(Face& face, int vertexCount);
    ScriptBlock ReadScriptBlock();
    ScriptBlock ReadSizedScriptBlock();
    void ApplyScripts();

    // After the read (LegacySceneBrushes.cpp)

    void DissolveGroups();
    void BuildBrushes();
    void MergeFaces(Brush& brush);
    Model& GetGroupModel(const Brush& brush);

    Scene& scene;
    BinaryReader in;
    const std::shared_ptr<World> world;
    const int flags;
    const bool prefab;
    int version = 0;
    std::vector<String> strings;
    std::map<String, std::shared_ptr<Material>> materials; // by the path that the file names
    std::map<int, std::shared_ptr<Entity>> objectsById;
    std::vector<std::pair<std::shared_ptr<Entity>, ScriptBlock>> scriptBlocks;
    std::map<std::shared_ptr<Entity>, std::vector<std::shared_ptr<Entity>>> prefabKids; // as the prefab supplied them
    std::set<std::shared_ptr<Entity>> groups;
    std::vector<std::shared_ptr<Model>> groupModels;
};

/// Reads a map, or with `prefab` only a file's objects. Null, with an error line, on failure. `world` may be null.
std::shared_ptr<Scene> LoadLegacyScene(const std::shared_ptr<Stream>& stream, const std::shared_ptr<World>& world,
                                       int flags, bool prefab);

} // namespace BrelkEngine::Core
