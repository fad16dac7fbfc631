#pragma once

#include "Classes/Core/String.h"

namespace BrelkEngine {

class Asset;
class Entity;
class Mesh;
class Model;

namespace Editor {

/// The name, else the file's name (without extension for a material), else "<unnamed>".
WString AssetDisplayName(const Asset& asset);
WString EntityDisplayName(const Entity& entity);

/// The name, else "Mesh" and its place in the model, followed by the material's name if it has one.
WString MeshDisplayName(const Model& model, const Mesh& mesh);

} // namespace Editor
} // namespace BrelkEngine
