#pragma once

#include "Classes/Core/Object.h"

#include <memory>
#include <vector>

namespace BrelkEngine {

class Mesh;

/// One level of detail of a model. Meshes are added through the model, which also tells the renderer.
class Lod : public Object {
    friend class Model;
    std::vector<std::shared_ptr<Mesh>> meshList;

public:
    Lod() = default;
    Lod(const Lod&) = delete;

    const std::vector<std::shared_ptr<Mesh>>& meshes = meshList;
};

} // namespace BrelkEngine
