#pragma once

#include "Classes/Core/String.h"

namespace BrelkEngine {
class Entity;
class Model;
} // namespace BrelkEngine

namespace BrelkEngine::Core {

/// Writes the finest level of a model and its descendants, each as an object of that name in the model's own space.
/// Materials go to an MTL file of the same name, and their textures are copied beside it.
bool WriteOBJ(Model& model, const WString& path);

/// Whether a collider of the model still fits the geometry in such a file, into which the model's own transform goes.
bool FitsColliderInOBJ(const Entity& model);

} // namespace BrelkEngine::Core
