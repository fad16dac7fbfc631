#include "Classes/Loaders/LegacyScene.h"

#include "Classes/Brushes/Brush.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Images/Pixmap.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Models/Model.h"
#include "Classes/Scene/Camera.h"
#include "Classes/Scene/Pivot.h"
#include "Classes/Scene/Prefab.h"
#include "Classes/Scene/Probe.h"
#include "Classes/Scene/SpotLight.h"

#include <nlohmann/json.hpp>

namespace BrelkEngine::Core {
namespace {

enum ObjectClass {
    CLASS_PIVOT = 1,
    CLASS_MODEL = 2,
    CLASS_CAMERA = 3,
    CLASS_DIRECTIONAL_LIGHT = 4,
    CLASS_SPOT_LIGHT = 5,
    CLASS_POINT_LIGHT = 6,
    CLASS_BRUSH = 13,
    CLASS_PROBE = 31,
};

/// A bit of an object's options. Any bit makes it cast shadows.
constexpr int OPTION_KEEP_BRUSH = 2;

constexpr float LIGHT_BRIGHTNESS = 2;
constexpr float LIGHT_NEAR_RANGE = 0.02f;
constexpr float LARGE_SPOT_RANGE = 15;
constexpr int LARGE_SHADOW_MAP_SIZE = 2048;

/// A probe's box grows by this much on each side, and fades out over it.
constexpr float PROBE_MARGIN = 0.16f;
constexpr int CUBE_FACES = 6;
constexpr int TEXEL_SIZE = 4;

/// A JSON material of the same name takes the place of a legacy one.
std::shared_ptr<Material> FindMaterial(const WString& path) {
    if (path.empty()) return nullptr;
    for (const WString& file : {StripExt(CleanPath(path)) + ".json", CleanPath(path)})
        if (CanReadFile(file)) return LoadMaterial(file);
    return nullptr;
}

/// Scripts have since moved from the folder "Objects" to "Components".
String RemapScriptPath(String path) {
    for (const char* folder : {"Objects", "objects"})
        for (const String slash : {"/", "\\"})
            path = path.Replace("cripts" + slash + folder + slash, "cripts" + slash + "Components" + slash);
    return path;
}

/// Finite numbers may still multiply to infinity, which can be neither drawn nor saved.
void CheckReach(const Entity& entity) {
    std::vector<Vec3> points = {Vec3(1, 1, 1)};
    if (const auto* brush = dynamic_cast<const Brush*>(&entity))
        points.insert(points.end(), brush->GetHull()->vertices.begin(), brush->GetHull()->vertices.end());
    for (const Vec3& local : points) {
        const Vec3 point = entity.GetMatrix(true) * local;
        if (!std::isfinite(point.x + point.y + point.z)) throw FormatError("an object reaches to infinity");
    }
}

/// Children that have no record come first.
void SortKids(const std::shared_ptr<Entity>& entity, std::map<std::shared_ptr<Entity>, int>& recordIndices) {
    auto kids = entity->GetKids();
    std::ranges::stable_sort(kids, {}, [&](const auto& kid) { return recordIndices[kid]; });
    if (kids == entity->GetKids()) return;
    for (const auto& kid : kids) {
        kid->SetParent(nullptr, false);
        kid->SetParent(entity, false);
    }
}

} // namespace

struct LegacyScene::Settings {
    String name, material;
    Vec4 color;
    float intensity = 1;
    bool hidden = false, obstacle = false, group = false;
    std::optional<bool> occlusionCulling;
    int physicsMode = PHYSICS_RIGIDBODY, collisionType = 0, distanceClass = VIEWDISTANCE_MAX;
};

std::shared_ptr<Entity> LegacyScene::ReadObject(const std::shared_ptr<Entity>& parent, int index, int& overrides,
                                                int depth) {
    MemReader::CheckNesting(depth);
    const uint64_t size = version >= 10 ? in.CheckCount(Int(), 1) : 0, end = in.GetPosition() + size;
    const int kind = Int(), id = Int();
    SkipWords(1);
    const int options = version >= 9 ? Int() : 1;
    const Placement placement = ReadPlacement();

    const bool placesPrefab = Int() != 0;
    const auto entity =
        placesPrefab ? ReadPrefabObject(parent, overrides) : ReadPlainObject(parent, index, kind, options, placement);
    if (!entity) {
        if (end < in.GetPosition()) throw FormatError("an object can be neither built nor skipped");
        in.Seek(end);
        return nullptr;
    }
    if (placesPrefab) {
        Place(*entity, placement, 0);
        if (version >= 42 && entity->prefab) {
            entity->SetPosition(placement.position);
            entity->SetScale(placement.scale);
        }
    }
    scene.entities.push_back(entity);
    objectsById[id] = entity;
    ReadChildren(entity, depth);
    return entity;
}

void LegacyScene::ReadChildren(const std::shared_ptr<Entity>& entity, int depth) {
    SkipWords(2, 33);
    std::map<std::shared_ptr<Entity>, int> recordIndices;
    for (int index = 0, count = Count(), overrides = 0; index < count; ++index)
        if (const auto kid = ReadObject(entity, index, overrides, depth + 1)) recordIndices[kid] = index;
    SortKids(entity, recordIndices);
}

LegacyScene::Placement LegacyScene::ReadPlacement() {
    const bool hasMatrix = version >= 21;
    Placement placement;
    if (!hasMatrix || version >= 42) placement.position = Floats<Vec3>();
    if (!hasMatrix || version >= 35) placement.angles = Floats<Vec3>();
    if (version >= 35) placement.quaternion = Floats<Quat>();
    if (!hasMatrix || version >= 42) placement.scale = Floats<Vec3>();
    if (hasMatrix) placement.matrix = Floats<Mat4>();
    return placement;
}

void LegacyScene::Place(Entity& entity, const Placement& placement, float growth) const {
    if (version >= 21) {
        entity.SetMatrix(placement.matrix, false);
    } else {
        entity.SetPosition(placement.position);
        entity.SetRotation(placement.angles);
        entity.SetScale(placement.scale);
    }
    if (growth != 0) entity.SetScale(entity.GetScale() + growth);
    if (version >= 35) entity.RestoreRotation(placement.quaternion, placement.angles);
    CheckReach(entity);
}

/// A record without a path stands for the next child of the prefab around it.
std::shared_ptr<Entity> LegacyScene::ReadPrefabObject(const std::shared_ptr<Entity>& parent, int& overrides) {
    SkipWords(1, 34);
    SkipWords(2, 24);
    std::shared_ptr<Entity> entity;
    if (const String& path = GetString(); !path.empty()) {
        entity = LoadPrefab(world, CleanPath(path), LOAD_SKIP_START_CALL | (flags & LOAD_SKIP_SCRIPTS));
        if (entity) entity->SetParent(parent, false);
    } else if (const auto kids = prefabKids.find(parent);
               kids != prefabKids.end() && overrides < std::ssize(kids->second)) {
        entity = kids->second[overrides++];
    }
    if (!entity) return nullptr;

    // A prefab within the prefab has a record with a path, and so is not counted.
    std::ranges::copy_if(entity->GetKids(), std::back_inserter(prefabKids[entity]),
                         [](const auto& kid) { return !kid->fromPrefab; });
    entity->fromPrefab = true;
    if (version >= 31) scriptBlocks.emplace_back(entity, ReadSizedScriptBlock());
    return entity;
}

std::shared_ptr<Entity> LegacyScene::ReadPlainObject(const std::shared_ptr<Entity>& parent, int index, int kind,
                                                     int options, const Placement& placement) {
    const Settings settings = ReadSettings();
    ScriptBlock scripts = version >= 10 ? ReadSizedScriptBlock() : ReadScriptBlock();
    const auto entity = ReadPayload(kind, parent, index);
    if (!entity) return nullptr;

    if (!parent && !scene.root) scene.root = entity;
    scriptBlocks.emplace_back(entity, std::move(scripts));
    entity->SetParent(parent);
    Place(*entity, placement, kind == CLASS_PROBE ? 2 * PROBE_MARGIN : 0);
    ApplySettings(entity, settings, options);
    return entity;
}

LegacyScene::Settings LegacyScene::ReadSettings() {
    Settings settings;
    settings.name = GetString();
    settings.color = Floats<Vec4>();
    if (version >= 12) settings.intensity = Floats();
    SkipWords(4 + 4);
    SkipWords(1, 12);
    SkipWords(2, 24);
    settings.material = GetString();
    settings.hidden = Int();
    settings.obstacle = Int();
    if (version >= 5) settings.physicsMode = Int();
    SkipWords(2 + 9);
    SkipWords(2, 24);
    SkipWords(2); // the collider's path is one of these
    settings.collisionType = Int();
    SkipWords(1, 8);
    if (version >= 15) settings.distanceClass = Int();
    if (version >= 19) settings.occlusionCulling = Int() != 0;
    if (version >= 29) settings.group = Int();
    return settings;
}

void LegacyScene::ApplySettings(const std::shared_ptr<Entity>& entity, const Settings& settings, int options) {
    entity->name = settings.name;
    if (settings.hidden) entity->SetHidden(true);
    entity->SetViewDistanceClass(settings.distanceClass, true);
    if (version >= 9) entity->SetShadows(options != 0);

    const Vec4 lit = settings.color * settings.intensity;
    entity->SetColor(lit.x, lit.y, lit.z, settings.color.w, true);
    if (entity->As<Light>()) entity->SetColor(lit * LIGHT_BRIGHTNESS);

    if (const auto brush = entity->As<Brush>()) {
        if (options & OPTION_KEEP_BRUSH) brush->collapse = false;
    } else if (ExtractExt(settings.material).Lower() == "mat") {
        if (auto material = GetMaterial(settings.material)) entity->SetMaterial(std::move(material), true);
    }

    if (settings.physicsMode != PHYSICS_DISABLED) entity->SetPhysicsMode(PhysicsMode(settings.physicsMode));
    entity->SetCollisionType(settings.collisionType);
    entity->SetNavigationMode(settings.obstacle);
    if (settings.occlusionCulling) entity->SetOcclusionCulling(*settings.occlusionCulling, true);
    if (settings.group) groups.insert(entity);
    entity->Sync();
}

const std::shared_ptr<Material>& LegacyScene::GetMaterial(const String& path) {
    const auto [entry, isNew] = materials.try_emplace(path);
    if (isNew) entry->second = FindMaterial(path);
    return entry->second;
}

std::shared_ptr<Entity> LegacyScene::ReadPayload(int kind, const std::shared_ptr<Entity>& parent, int index) {
    switch (kind) {
    case CLASS_PIVOT: return CreatePivot(world);
    case CLASS_MODEL: return ReadModel(parent, index);
    case CLASS_CAMERA: return ReadCamera();
    case CLASS_DIRECTIONAL_LIGHT: return ReadLight(LIGHT_DIRECTIONAL);
    case CLASS_SPOT_LIGHT: return ReadLight(LIGHT_SPOT);
    case CLASS_POINT_LIGHT: return ReadLight(LIGHT_POINT);
    case CLASS_BRUSH: return ReadBrush();
    case CLASS_PROBE: return ReadProbe();
    default: return nullptr;
    }
}

std::shared_ptr<Entity> LegacyScene::ReadModel(const std::shared_ptr<Entity>& parent, int index) {
    SkipWords(2, 24);
    const WString path = CleanPath(GetString());
    if (const bool isLimb = Int(); !isLimb) return ExtractExt(path).Lower() == "mdl" ? LoadModel(world, path) : nullptr;

    // A model file's limbs are listed last first.
    return parent && index < std::ssize(parent->GetKids()) ? parent->GetKids().rbegin()[index] : nullptr;
}

std::shared_ptr<Entity> LegacyScene::ReadCamera() {
    const auto camera = CreateCamera(world);
    camera->SetFOV(Floats());
    SkipWords(2);
    SkipWords(2, 23); // post effects, of which a new camera has none to clear
    SkipWords(1, 38);
    return camera;
}

std::shared_ptr<Entity> LegacyScene::ReadLight(int kind) {
    const auto light = CreateLight(world, kind);
    if (version < 11) return light;

    const float range = Floats();
    light->SetRange(LIGHT_NEAR_RANGE, range);
    if (const auto spot = light->As<SpotLight>()) {
        const Vec2 angles = Floats<Vec2>();
        spot->SetRenderMode(0);
        spot->SetConeAngles(angles.x, angles.y);
        if (range > LARGE_SPOT_RANGE) spot->SetShadowMapSize(LARGE_SHADOW_MAP_SIZE);
    }
    SkipWords(1, 41);
    return light;
}

std::shared_ptr<Entity> LegacyScene::ReadProbe() {
    const auto probe = CreateProbe(world);
    for (int face = 0; face < CUBE_FACES; ++face) probe->SetFaceValue(PROBE_MARGIN, face);
    SkipWords(1);
    const int size = Count();
    if (size == 0) return probe;

    std::vector<std::shared_ptr<Pixmap>> levels;
    for (int face = 0; face < CUBE_FACES; ++face) {
        const auto texels = in.Bytes(uint64_t(size) * size * TEXEL_SIZE);
        levels.push_back(CreatePixmap(size, size, TEXTURE_RGBA, CreateBuffer(texels.data(), texels.size())));
        for (int edge = size / 2; edge > 0; edge /= 2) levels.push_back(levels.back()->Resize(edge, edge));
    }
    probe->SetTexture(CreateTexture(TEXTURE_CUBE, size, size, TEXTURE_RGBA, levels, CUBE_FACES,
                                    TextureFlags(TEXTURE_BUFFER | TEXTURE_MIPMAPS), TEXTUREFILTER_LINEAR));
    return probe;
}

std::shared_ptr<Entity> LegacyScene::ReadBrush() {
    const auto brush = CreateBrush(world);
    const int vertexCount = Count(3);
    for (int i = 0; i < vertexCount; ++i) brush->AddVertex(Floats<Vec3>());
    for (int count = Count(); count > 0; --count) ReadFace(*brush->AddFace(), vertexCount);
    return brush;
}

void LegacyScene::ReadFace(Face& face, int vertexCount) {
    for (int count = Count(3); count > 0; --count) {
        const int vertex = Int();
        if (vertex < 0 || vertex >= vertexCount) throw FormatError("a face names a vertex that its brush lacks");
        face.AddVertex(vertex);
        face.legacyTexCoords.push_back(in.Read<Vec2>());
    }
    if (Int() != 0) face.Hide();
    const Vec2 offset = Floats<Vec2>();
    face.SetTextureOffset(offset.x, offset.y);
    face.SetTextureRotation(Floats());
    SkipWords(1);
    Vec2 scale = Floats<Vec2>();
    face.SetSmoothGroups(Int());
    if (version >= 26) face.textureAxes = Floats<Face::TextureAxes>();
    SkipWords(1);
    SkipWords(2, 24);
    face.SetMaterial(GetMaterial(GetString()));

    // In the older files the scale does not depend on the texture's size.
    if (version < 26) scale /= Face::GetSizeFactor(face.GetMaterial());
    face.SetTextureScale(scale.x, scale.y);
}

LegacyScene::ScriptBlock LegacyScene::ReadScriptBlock() {
    ScriptBlock block;
    for (int count = Count(2); count > 0; --count) {
        SkipWords(2, 24);
        block.paths.push_back(GetString());
        SkipWords(uint64_t{3} * Count(3)); // properties
    }
    if (version < 4) return block;

    SkipWords(3);
    for (int count = Count(6); count > 0; --count) {
        Link& link = block.links.emplace_back();
        SkipWords(1);
        link.output = GetString();
        link.target = Int();
        SkipWords(1);
        link.input = GetString();
        SkipWords(uint64_t{3} * Count(3)); // arguments
    }
    return block;
}

LegacyScene::ScriptBlock LegacyScene::ReadSizedScriptBlock() {
    const uint64_t size = in.CheckCount(Int(), 1), end = in.GetPosition() + size;
    ScriptBlock block = size == 0 || (flags & LOAD_SKIP_SCRIPTS) ? ScriptBlock() : ReadScriptBlock();
    in.Seek(end);
    return block;
}

void LegacyScene::ApplyScripts() {
    for (const auto& [entity, block] : scriptBlocks) {
        if (!block.paths.empty()) {
            if (!entity->extras || !entity->extras->is_object()) entity->extras = std::make_shared<Json>();
            (*entity->extras)["script"] = std::string(RemapScriptPath(block.paths.back()));
            if (const auto brush = entity->As<Brush>()) brush->collapse = false;
        }
        for (const Link& link : block.links)
            if (const auto target = objectsById.find(link.target); target != objectsById.end() && !prefab)
                entity->Connect(link.output, link.input, target->second);
    }
}

} // namespace BrelkEngine::Core
