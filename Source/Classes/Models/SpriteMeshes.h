#pragma once

#include "Classes/Models/Sprite.h"

namespace BrelkEngine {

// The geometry of sprites, without materials.

std::shared_ptr<Mesh> BuildRectangleMesh(const Vec2& size, bool wireframe, float radius);

/// One quad for each character. The font must have an atlas for the style's size.
std::shared_ptr<Mesh> BuildTextMesh(const WString& text, const Sprite::TextStyle& style);

} // namespace BrelkEngine
