#pragma once

#include "Classes/Core/String.h"

#include <algorithm>
#include <memory>
#include <vector>

namespace BrelkEngine {

class Entity;
class Material;
class Texture;

namespace Editor {

/// What a model consists of, at its first level of detail.
struct ModelStatistics {
    /// Adds an entity and its descendants.
    void GatherStatistics(const std::shared_ptr<Entity>& entity);

    /// The kinds of the textures' files, such as "DDS, PNG"; "--" without any.
    WString DescribeTextureFormats() const;

    int64_t vertexCount = 0, polygonCount = 0, indexCount = 0;
    int limbCount = 0, meshCount = 0;

    /// Each once, in the order in which they were met.
    std::vector<std::shared_ptr<Material>> materials;
    std::vector<std::shared_ptr<Texture>> textures;
};

/// Appends an object that is neither null nor in the list.
template <class T>
void AddOnce(std::vector<std::shared_ptr<T>>& list, const std::shared_ptr<T>& object) {
    if (object && std::ranges::find(list, object) == list.end()) list.push_back(object);
}

} // namespace Editor
} // namespace BrelkEngine
