#pragma once

namespace BrelkEngine {

enum CameraProjectionMode : int { PROJECTION_NONE, PROJECTION_ORTHOGRAPHIC, PROJECTION_PERSPECTIVE };

/// Bits; a camera clears both at first.
enum ClearMode : int { CLEAR_NONE = 0, CLEAR_COLOR = 1, CLEAR_DEPTH = 2, CLEAR_ALL = 3 };

/// The values reach the shaders and order the lights of a light grid cell.
enum LightKind : int { LIGHT_PROBE = 0, LIGHT_SPOT = 1, LIGHT_BOX = 3, LIGHT_POINT = 4, LIGHT_DIRECTIONAL = 5 };

namespace Render {

/// The three boxes of a node.
enum BoundsSlot : int { BOUNDS_SLOT_GLOBAL, BOUNDS_SLOT_RECURSIVE, BOUNDS_SLOT_LOCAL };

/// Whether a mesh is drawn by cameras that tessellate, by those that don't, or by both.
enum DrawKind : int { DRAW_ALWAYS = 0, DRAW_UNTESSELLATED = 3, DRAW_TESSELLATED = 4 };

/// Classes 0 to 2 are seen up to 15, 30 and 100 units away, class 3 up to the far range, class 4 at any distance.
inline constexpr int VIEW_CLASS_COUNT = 5;

} // namespace Render
} // namespace BrelkEngine
