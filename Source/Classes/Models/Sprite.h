#pragma once

#include "Classes/Files/Flags.h"
#include "Classes/GUI/WidgetBlock.h"
#include "Classes/Scene/Entity.h"

namespace BrelkEngine {

class Font;
class Stream;

/// A flat rectangle or text in the entity's X-Y plane, facing -Z. It is unlit until it gets a material with another
/// shader family. One unit is one pixel for an orthographic camera of zoom 1. Main thread only.
class Sprite : public Entity {
public:
    /// How a text sprite is set.
    struct TextStyle {
        std::shared_ptr<Font> font;
        int size = 0;
        int alignment = TEXT_LEFT; ///< TextAlignment bits: where the text lies from the sprite's origin
        float lineSpacing = 1;
        int wrapWidth = 0; ///< wider lines are broken, unless it is 0
        bool bold = false;
        int boxHeight = 0; ///< of a widget, which shows letters whole, with their accents and tails, where it has room

        bool operator==(const TextStyle&) const = default;
    };

    /// Use CreateSprite() or LoadSprite().
    explicit Sprite(std::shared_ptr<Mesh> mesh);

    const std::shared_ptr<Mesh>& GetMesh() const { return mesh; }

    /// Of a rectangle; zero for a text.
    iVec2 GetSize() const { return size; }
    float GetRadius() const { return radius; }

    /// Does nothing on a rectangle.
    void SetText(const WString& value);
    const WString& GetText() const { return text; }
    const TextStyle& GetTextStyle() const { return style; }

    /// Draws only inside a rectangle of the target: x, y, width and height in pixels from its top left.
    void SetClipRegion(const iVec4& region);

    void SetMaterial(std::shared_ptr<Material> material, bool recursive = false) override;
    bool Pick(const Vec3& start, const Vec3& end, PickInfo& info, float pickRadius = 0, bool closest = false,
              bool recursive = true, const PickFilter& filter = {}, const std::shared_ptr<Object>& extra = {}) override;
    std::shared_ptr<Entity> CopyInto(std::shared_ptr<World> world, bool recursive = true, bool start = true) override;
    std::shared_ptr<Entity> InstantiateInto(std::shared_ptr<World> world, bool recursive = true,
                                            bool start = true) override;

    /// The factories' work. Sprites that only serve a widget are not `listed` among the world's entities.
    static std::shared_ptr<Sprite> MakeRectangle(const std::shared_ptr<World>& world, const Vec2& size, bool wireframe,
                                                 float radius, bool listed);
    static std::shared_ptr<Sprite> MakeText(const std::shared_ptr<World>& world, const WString& text,
                                            const TextStyle& style, bool listed);

protected:
    Aabb ComputeLocalBounds() override;
    bool TransformGeometry(const Mat4&) override { return false; }

private:
    static std::shared_ptr<Sprite> Make(const std::shared_ptr<World>& world, std::shared_ptr<Mesh> mesh, bool listed);
    std::shared_ptr<Entity> Duplicate(const std::shared_ptr<World>& world, CopyMode mode, bool recursive, bool start);
    void ShowMesh();

    std::shared_ptr<Mesh> mesh;
    iVec2 size;
    float radius = 0;
    WString text;
    TextStyle style;
};

/// A rectangle from the origin to (width, height), filled or as lines. A radius of 2 or more rounds the corners.
std::shared_ptr<Sprite> CreateSprite(const std::shared_ptr<World>& world, float width, float height,
                                     bool wireframe = false, float radius = 0);

/// A text in the current language; `size` is in pixels. Null when the font cannot be set in that size.
std::shared_ptr<Sprite> CreateSprite(const std::shared_ptr<World>& world, const std::shared_ptr<Font>& font,
                                     const WString& text, int size, int alignment = TEXT_LEFT,
                                     float lineSpacing = 1.5f);

/// A rectangle of the image's size that shows it, or null.
std::shared_ptr<Sprite> LoadSprite(const std::shared_ptr<World>& world, const WString& path, int flags = LOAD_DEFAULT);
std::shared_ptr<Sprite> LoadSprite(const std::shared_ptr<World>& world, const std::shared_ptr<Stream>& stream,
                                   int flags = LOAD_DEFAULT);

} // namespace BrelkEngine
