#pragma once

#include "Classes/Animation/Skeleton.h"
#include "Classes/Audio/Sound.h"
#include "Classes/Audio/Speaker.h"
#include "Classes/Files/BufferStream.h"
#include "Classes/GUI/Interface.h"
#include "Classes/GUI/SpriteCanvas.h"
#include "Classes/GUI/Widget.h"
#include "Classes/GUI/Window.h"
#include "Classes/Materials/Framebuffer.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Materials/TextureBuffer.h"
#include "Classes/Models/Lod.h"
#include "Classes/Models/Mesh.h"
#include "Classes/Models/Model.h"
#include "Classes/Navigation/NavAgent.h"
#include "Classes/Navigation/NavMesh.h"
#include "Classes/Physics/Collider.h"
#include "Classes/Physics/Joint.h"
#include "Classes/Scene/Camera.h"
#include "Classes/Scene/Scene.h"
#include "Classes/Scene/World.h"

#include <algorithm>

// For the garbage collection: what each class owns. All functions visit an object once for each pointer that owns it. A
// class or pointer that is missing here only means that circles through it are never released.

namespace BrelkEngine::Lua::Detail {

/// What leads from one entity, widget, interface or window to another.
template <class Visitor>
void VisitLinks(const Object& object, const Visitor& visit) {
    if (const auto* entity = dynamic_cast<const Entity*>(&object)) {
        std::ranges::for_each(entity->GetKids(), visit);
        for (const Connection& connection : entity->GetConnections()) visit(connection.target);
    } else if (const auto* joint = dynamic_cast<const Joint*>(&object)) {
        visit(joint->GetParent());
        visit(joint->GetChild());
    } else if (const auto* scene = dynamic_cast<const Scene*>(&object)) {
        std::ranges::for_each(scene->entities, visit);
        visit(scene->root);
    } else if (const auto* widget = dynamic_cast<const Widget*>(&object)) {
        std::ranges::for_each(widget->kids, visit);
    } else if (const auto* interface = dynamic_cast<const Interface*>(&object)) {
        visit(interface->root);
        if (const auto* canvas = interface->GetCanvas()) visit(canvas->GetWorld());
    } else if (const auto* window = dynamic_cast<const Window*>(&object)) {
        std::ranges::for_each(window->GetInterfaces(), visit);
        std::ranges::for_each(window->GetKids(), visit);
    } else if (const auto* framebuffer = dynamic_cast<const Framebuffer*>(&object)) {
        visit(framebuffer->GetWindow());
    }
}

// Parts and assets. They lead back to their owners only by script fields of their own.

template <class Visitor>
void VisitParts(const Object&, const Visitor&) {}

template <class Visitor>
void VisitParts(const Entity& entity, const Visitor& visit) {
    visit(entity.collider);
    std::ranges::for_each(entity.GetSpeakers(), visit);
}

template <class Visitor>
void VisitParts(const Model& model, const Visitor& visit) {
    VisitParts(static_cast<const Entity&>(model), visit);
    std::ranges::for_each(model.lods, visit);
    visit(model.skeleton);
}

template <class Visitor>
void VisitParts(const TextureBuffer& buffer, const Visitor& visit) {
    for (int i = 0; i < buffer.CountColorAttachments(); ++i) visit(buffer.GetColorAttachment(i));
    visit(buffer.GetDepthAttachment());
}

template <class Visitor>
void VisitParts(const Camera& camera, const Visitor& visit) {
    VisitParts(static_cast<const Entity&>(camera), visit);
    visit(camera.GetRenderTarget());
}

template <class Visitor>
void VisitParts(const Lod& lod, const Visitor& visit) {
    std::ranges::for_each(lod.meshes, visit);
}

template <class Visitor>
void VisitParts(const Mesh& mesh, const Visitor& visit) {
    visit(mesh.material);
}

template <class Visitor>
void VisitParts(const Material& material, const Visitor& visit) {
    std::ranges::for_each(material.GetTextures(), visit);
}

template <class Visitor>
void VisitParts(const Skeleton& skeleton, const Visitor& visit) {
    visit(skeleton.root);
    std::ranges::for_each(skeleton.bones, visit);
}

template <class Visitor>
void VisitParts(const Bone& bone, const Visitor& visit) {
    std::ranges::for_each(bone.kids, visit);
}

template <class Visitor>
void VisitParts(const Speaker& speaker, const Visitor& visit) {
    visit(speaker.GetSound());
}

/// Its own speaker may in turn play any sound, even this one, so it counts only for its own fields.
template <class Visitor>
void VisitParts(const Sound& sound, const Visitor& visit) {
    if (const auto& speaker = sound.GetSpeaker(); speaker && speaker->scriptFields) visit(speaker);
}

template <class Visitor>
void VisitParts(const NavAgent& agent, const Visitor& visit) {
    visit(agent.GetNavMesh());
}

template <class Visitor>
void VisitParts(const NavMesh& mesh, const Visitor& visit) {
    visit(mesh.GetWorld());
}

template <class Visitor>
void VisitParts(const BufferStream& stream, const Visitor& visit) {
    visit(stream.GetBuffer());
}

/// Whether the object or one of its parts has script fields.
template <class T>
bool LeadsToFields(const T& object) {
    bool found = object.scriptFields != nullptr;
    if (!found) VisitParts(object, [&](const auto& part) { found = found || (part && LeadsToFields(*part)); });
    return found;
}

template <class... Kinds, class Visitor>
void VisitScriptedPartsOf(const Object& object, const Visitor& visit) {
    const auto visitScripted = [&](const auto& part) {
        if (part && LeadsToFields(*part)) visit(part);
    };
    const auto visitAs = [&](const auto* kind) {
        if (kind) VisitParts(*kind, visitScripted);
        return kind != nullptr;
    };
    (visitAs(dynamic_cast<const Kinds*>(&object)) || ...);
}

/// Leaves out the parts that lead to no script fields, which are nearly all.
template <class Visitor>
void VisitScriptedParts(const Object& object, const Visitor& visit) {
    VisitScriptedPartsOf<Model, Camera, Entity, TextureBuffer, Lod, Mesh, Material, Skeleton, Bone, Speaker, Sound,
                         NavAgent, NavMesh, BufferStream>(object, visit);
}

} // namespace BrelkEngine::Lua::Detail
