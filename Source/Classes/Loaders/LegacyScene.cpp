#include "Classes/Loaders/LegacyScene.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/Path.h"
#include "Classes/Loaders/LoaderSupport.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Scene/World.h"
#include "Classes/Terrain/Terrain.h"

#include <optional>

namespace BrelkEngine::Core {
namespace {

constexpr std::string_view IDENTIFIER = "SCEN";
constexpr int OLDEST_VERSION = 3, NEWEST_VERSION = 43;
constexpr size_t WORD_SIZE = 4;

std::shared_ptr<Texture> LoadSky(const WString& path) {
    if (path.empty()) return nullptr;
    if (ExtractExt(path).Lower() != "mat") return LoadTexture(path);
    const auto material = LoadMaterial(path);
    return material ? material->GetTexture(TEXTURE_BASE) : nullptr;
}

} // namespace

LegacyScene::LegacyScene(Scene& scene, Stream& stream, std::shared_ptr<World> world, int flags, bool prefab)
    : scene(scene), in(stream), world(std::move(world)), flags(flags), prefab(prefab) {}

int LegacyScene::Count(int wordsEach) {
    const int count = Int();
    in.CheckCount(count, wordsEach * WORD_SIZE);
    return count;
}

void LegacyScene::SkipWords(uint64_t count, int fromVersion) {
    if (version >= fromVersion) in.Skip(in.CheckCount(count, WORD_SIZE) * WORD_SIZE);
}

String LegacyScene::Line() {
    String line;
    char c = 0;
    while ((c = in.Read<char>()) != 0 && c != '\r' && c != '\n') line.push_back(c);
    if (c == '\r' && !in.Eof() && in.Read<char>() != '\n') in.Seek(in.GetPosition() - 1);
    return line;
}

const String& LegacyScene::GetString() {
    static const String none;
    const int index = Int();
    if (index < -1 || index >= std::ssize(strings)) throw FormatError("String index out of range.");
    return index < 0 ? none : strings[index];
}

bool LegacyScene::Read() {
    if (in.GetSize() < IDENTIFIER.size() || in.ReadString(IDENTIFIER.size()) != IDENTIFIER) {
        Print("Error: Scene file identifier not found.");
        return false;
    }
    version = Int();
    if (version < OLDEST_VERSION || version > NEWEST_VERSION) {
        Print("Error: Scene file version " + String(version) +
              " not supported.  Update this project in the project manager to get the latest executable, or recompile "
              "your game.");
        return false;
    }
    const int stringsOffset = Int(), objectsOffset = Int(), environmentOffset = Int();
    const auto terrainOffset = version >= 17 && !prefab ? std::optional(Int()) : std::nullopt;

    in.Seek(stringsOffset);
    for (auto count = in.CheckCount(Int(), 1); count > 0; --count) strings.push_back(in.ReadString());

    std::function<void()> applyEnvironment;
    if (world && !prefab) {
        in.Seek(environmentOffset);
        applyEnvironment = ReadEnvironment();
    }

    in.Seek(objectsOffset);
    for (int index = 0, count = Count(), overrides = 0; index < count; ++index)
        ReadObject(nullptr, index, overrides, 0);

    if (terrainOffset) {
        in.Seek(*terrainOffset);
        ReadTerrain();
    }

    // Nothing can fail from here on, so a damaged file leaves the world as it was.
    if (applyEnvironment) applyEnvironment();
    if (!(flags & LOAD_SKIP_SCRIPTS)) ApplyScripts();
    if (!prefab && !(flags & LOAD_SKIP_START_CALL))
        for (const auto& entity : scene.entities) entity->CallScriptMethod("Start");
    DissolveGroups();
    BuildBrushes();
    return true;
}

std::function<void()> LegacyScene::ReadEnvironment() {
    const int resolution = Int(), pairs = Count();
    if (pairs > 0 && resolution < 1) throw FormatError("the environment has no resolution");
    for (int64_t chain = 0; chain < int64_t{2} * pairs; ++chain)
        for (uint64_t size = resolution; size > 0; size /= 2) SkipWords(size * size);

    std::optional<Vec3> ambient;
    if (version >= 16) ambient = Floats<Vec3>();
    SkipWords(3 + 2 + 4 * (2 + 7), 16);
    if (version >= 22) Line();
    if (version == 23 || version == 24) Line();
    for (int count = version >= 25 ? Count(2) : 0; count > 0; --count) {
        Line();
        SkipWords(2);
    }
    const String sky = version >= 27 ? Line() : String();
    SkipWords(2, 27);
    SkipWords(6, 32);
    std::optional<FogSettings> fog;
    if (version >= 43)
        fog = {.enabled = Int() != 0, .color = Floats<Vec4>(), .angles = Floats<Vec2>(), .range = Floats<Vec2>()};

    return [=, this] {
        if (ambient) world->SetAmbientLight(*ambient);
        if (const auto texture = LoadSky(sky); texture && texture->GetType() == TEXTURE_CUBE)
            world->SetEnvironmentMap(texture, ENVIRONMENTMAP_BACKGROUND);
        if (fog) world->fog = *fog;
    };
}

/// Only the size and scale are taken. The heights and layers that follow have no effect.
void LegacyScene::ReadTerrain() {
    constexpr float DEFAULT_HEIGHT = 300;
    const int size = Int();
    if (size <= 0) return;
    const Vec3 scale = version >= 18 ? Floats<Vec3>() : Vec3(1, DEFAULT_HEIGHT, 1);
    in.CheckCount(uint64_t(size) * size, sizeof(uint16_t));

    const auto terrain = CreateTerrain(world, size, size);
    if (!terrain) return Print("Warning: The map's terrain of size " + String(size) + " was left out.");
    terrain->SetScale(scale);
    scene.entities.push_back(terrain);
}

std::shared_ptr<Scene> LoadLegacyScene(const std::shared_ptr<Stream>& stream, const std::shared_ptr<World>& world,
                                       int flags, bool prefab) {
    auto scene = std::make_shared<Scene>();
    scene->path = stream->GetPath();
    const auto read = [&] { return LegacyScene(*scene, *stream, world, flags, prefab).Read(); };
    return ReadOrReport(*stream, flags, read) ? scene : nullptr;
}

} // namespace BrelkEngine::Core
