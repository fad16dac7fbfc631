#pragma once

#include <cstdint>
#include <memory>

namespace BrelkEngine {

class Pixmap;
class Texture;
class Widget;
class World;

/// The sprites that show one widget's blocks in a world. The widget owns them.
class WidgetSprites {
public:
    virtual ~WidgetSprites() = default;

    /// Brings the sprites in step with the freshly drawn blocks of a visible widget, hiding any that are left over.
    virtual void Build(Widget& widget) = 0;

    virtual void Hide() = 0;

    /// Shows the sprites of the blocks that are not hidden.
    virtual void Show(Widget& widget) = 0;

    /// Puts each sprite in front of those before it; `order` counts the interface's sprites so far.
    virtual void UpdateDepth(Widget& widget, int64_t& order) = 0;
};

/// Where an interface without a window is shown. The engine layer implements it for worlds; the interface owns it.
class SpriteCanvas {
public:
    virtual ~SpriteCanvas() = default;

    virtual const std::shared_ptr<World>& GetWorld() const = 0;

    virtual std::unique_ptr<WidgetSprites> CreateWidgetSprites() = 0;

    /// A pixmap without pixels whose texture, for every filter, is the given one.
    virtual std::shared_ptr<Pixmap> WrapTexture(const std::shared_ptr<Texture>& texture) = 0;
};

} // namespace BrelkEngine
