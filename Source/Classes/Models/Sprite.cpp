#include "Classes/Models/Sprite.h"

#include "Classes/Core/GameEngine.h"
#include "Classes/Core/Report.h"
#include "Classes/Core/ThreadManager.h"
#include "Classes/Files/Language.h"
#include "Classes/Images/Font.h"
#include "Classes/Materials/MaterialCache.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Models/Mesh.h"
#include "Classes/Models/PickMeshes.h"
#include "Classes/Models/SpriteMeshes.h"
#include "Classes/Rendering/RenderModel.h"
#include "Classes/Scene/World.h"

namespace BrelkEngine {

using Render::RenderModel;

namespace {

struct SpriteMaterials : MaterialCache {
    SpriteMaterials() : MaterialCache("Shaders/Sprite.json") {}
};

WString Localize(const WString& text, const Sprite::TextStyle& style) {
    return GetLanguage() && !(style.alignment & TEXT_VERBATIM) ? GetLanguage()->Translate(text) : text;
}

std::shared_ptr<Sprite> MakeImage(const std::shared_ptr<World>& world, const std::shared_ptr<Texture>& texture) {
    if (!texture) return nullptr;
    auto sprite = CreateSprite(world, texture->GetWidth(), texture->GetHeight());
    sprite->SetMaterial(Core::Global<SpriteMaterials>().Get(texture, true));
    return sprite;
}

} // namespace

Sprite::Sprite(std::shared_ptr<Mesh> mesh) : mesh(std::move(mesh)) {
    renderNode = std::make_shared<RenderModel>();
    rendersItself = true;
    renderableCount = 1;
}

std::shared_ptr<Sprite> Sprite::Make(const std::shared_ptr<World>& world, std::shared_ptr<Mesh> mesh, bool listed) {
    auto sprite = std::make_shared<Sprite>(std::move(mesh));
    sprite->JoinWorld(world, listed);
    sprite->ShowMesh();
    return sprite;
}

void Sprite::ShowMesh() {
    const auto mirror = std::static_pointer_cast<RenderModel>(renderNode);
    mesh->Finalize();
    Post(&RenderModel::ClearMeshes, mirror);
    Post(&RenderModel::AddMesh, mirror, mesh->renderMesh, 0);
    UpdateBounds();
    UpdateOctree();
}

std::shared_ptr<Sprite> Sprite::MakeRectangle(const std::shared_ptr<World>& world, const Vec2& size, bool wireframe,
                                              float radius, bool listed) {
    const auto mesh = BuildRectangleMesh(size, wireframe, radius);
    mesh->SetMaterial(Core::Global<SpriteMaterials>().Get(nullptr, false));
    mesh->material->SetDepthTest(false);
    auto sprite = Make(world, mesh, listed);
    sprite->size = iVec2(size);
    sprite->radius = radius;
    return sprite;
}

std::shared_ptr<Sprite> Sprite::MakeText(const std::shared_ptr<World>& world, const WString& text,
                                         const TextStyle& style, bool listed) {
    if (!style.font) RuntimeError("Font is NULL");
    const auto atlas = style.font->GetTexture(style.size);
    if (!atlas) return nullptr;
    const auto mesh = BuildTextMesh(Localize(text, style), style);
    mesh->SetMaterial(Core::Global<SpriteMaterials>().GetForText(atlas));
    auto sprite = Make(world, mesh, listed);
    sprite->text = Localize(text, style);
    sprite->style = style;
    return sprite;
}

void Sprite::SetText(const WString& value) {
    if (value == text || !style.font || !style.font->PrepareSize(style.size)) return;
    text = value;
    const auto fresh = BuildTextMesh(Localize(text, style), style);
    const bool isShared = mesh.use_count() > 1; // an instance keeps its own text
    if (isShared || fresh->CountVertices() > mesh->CountVertices()) {
        fresh->SetMaterial(mesh->material);
        mesh = fresh;
        return ShowMesh();
    }

    // A shorter text keeps the mesh's place on the GPU; the quads that are left over collapse.
    std::vector<Vertex> vertices = fresh->vertices;
    vertices.resize(mesh->CountVertices());
    mesh->SetVertices(vertices);
    mesh->UpdateBounds();
    mesh->Finalize();
    UpdateBounds();
    UpdateOctree();
}

void Sprite::SetClipRegion(const iVec4& region) {
    Post(&Render::RenderNode::SetClipRegion, renderNode, true, region);
}

void Sprite::SetMaterial(std::shared_ptr<Material> material, bool recursive) {
    mesh->SetMaterial(material);
    Entity::SetMaterial(std::move(material), recursive);
}

Aabb Sprite::ComputeLocalBounds() {
    return mesh->bounds;
}

bool Sprite::Pick(const Vec3& start, const Vec3& end, PickInfo& info, float pickRadius, bool closest, bool recursive,
                  const PickFilter& filter, const std::shared_ptr<Object>& extra) {
    if (filter && !filter(Self<Entity>(), extra)) return false;
    const auto world = GetWorld();
    const int type = GetCollisionType();
    const bool solid = type <= COLLISION_NONE || !world || world->GetCollisionResponse(type, type) == RESPONSE_COLLIDE;
    if (pickMode != PICK_MESH || !solid || !PickMeshes(*this, {&mesh, 1}, start, end, info, pickRadius, closest))
        return Entity::Pick(start, end, info, pickRadius, closest, recursive, filter, extra);
    if (closest && recursive) PickChildren(start, info.position, info, pickRadius, closest, filter, extra);
    return true;
}

std::shared_ptr<Entity> Sprite::CopyInto(std::shared_ptr<World> world, bool recursive, bool start) {
    return Duplicate(world, CopyMode::Copy, recursive, start);
}

std::shared_ptr<Entity> Sprite::InstantiateInto(std::shared_ptr<World> world, bool recursive, bool start) {
    return Duplicate(world, CopyMode::Instance, recursive, start);
}

std::shared_ptr<Entity> Sprite::Duplicate(const std::shared_ptr<World>& world, CopyMode mode, bool recursive,
                                          bool start) {
    const auto copy = Make(world, mode == CopyMode::Copy ? mesh->Copy() : mesh, true);
    copy->size = size;
    copy->radius = radius;
    copy->text = text;
    copy->style = style;
    FinishCopy(copy, mode, recursive, start);
    return copy;
}

std::shared_ptr<Sprite> CreateSprite(const std::shared_ptr<World>& world, float width, float height, bool wireframe,
                                     float radius) {
    return Sprite::MakeRectangle(world, {width, height}, wireframe, radius, true);
}

std::shared_ptr<Sprite> CreateSprite(const std::shared_ptr<World>& world, const std::shared_ptr<Font>& font,
                                     const WString& text, int size, int alignment, float lineSpacing) {
    return Sprite::MakeText(world, text, {font, size, alignment, lineSpacing}, true);
}

std::shared_ptr<Sprite> LoadSprite(const std::shared_ptr<World>& world, const WString& path, int flags) {
    return MakeImage(world, LoadTexture(path, flags));
}

std::shared_ptr<Sprite> LoadSprite(const std::shared_ptr<World>& world, const std::shared_ptr<Stream>& stream,
                                   int flags) {
    return MakeImage(world, LoadTexture(stream, flags));
}

} // namespace BrelkEngine
