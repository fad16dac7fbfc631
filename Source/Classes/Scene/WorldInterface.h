#pragma once

#include "Classes/GUI/Interface.h"

namespace BrelkEngine {

class World;

/// An interface whose widgets are sprites in a world, which it keeps alive. It covers (0, 0) to `size` in the X-Y
/// plane, just before Z = 1, and is meant for an orthographic camera at its centre. Pass it the window's events with
/// Interface::ProcessEvent(). Null without a world or a font.
std::shared_ptr<Interface> CreateInterface(const std::shared_ptr<World>& world, const std::shared_ptr<Font>& font,
                                           const iVec2& size);

} // namespace BrelkEngine
