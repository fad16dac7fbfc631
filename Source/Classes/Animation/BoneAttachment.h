#pragma once

#include "Classes/Math/Mat4.h"

#include <memory>

namespace BrelkEngine {

class Bone;
class Entity;
class Model;

/// Makes an entity follow a bone of a model. The bone keeps it.
struct BoneAttachment {
    std::weak_ptr<Model> model;
    std::weak_ptr<Entity> entity;
    std::weak_ptr<Bone> bone;
    Mat4 offset; ///< of the entity, relative to the bone
    int index = 0;
};

} // namespace BrelkEngine
