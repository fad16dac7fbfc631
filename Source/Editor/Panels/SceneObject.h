#pragma once

#include "Classes/Core/Object.h"

namespace BrelkEngine {

class Entity;
class TreeViewNode;

namespace Editor {

/// Ties an entity to its node in the scene browser. It is the entity's `editorData`, and the program keeps it, and
/// with it the entity, until the scene is cleared.
class SceneObject : public Object {
public:
    ~SceneObject() override;

    /// Selecting also reveals the node.
    virtual void SetSelected(bool selected);

    /// Renames the entity and the node.
    virtual void SetName(const WString& name);

    /// The object of the entity's parent, or null.
    virtual std::shared_ptr<SceneObject> GetParent() const;

    /// Takes the node out of the tree and lets go of the entity. The object does nothing afterwards.
    void Release();

    std::shared_ptr<Entity> entity;

    /// Whether the entity had a parent, which then owned it.
    bool isPart = false;

    /// Null when there was no scene browser.
    std::shared_ptr<TreeViewNode> node;
};

/// The entity's object. A new one gets a node below that of its parent, or else below the layer, and with `recursive`
/// its descendants get theirs. Null for a null entity.
std::shared_ptr<SceneObject> CreateSceneObject(const std::shared_ptr<Entity>& entity, bool recursive = true);

} // namespace Editor
} // namespace BrelkEngine
