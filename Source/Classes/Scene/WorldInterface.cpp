#include "Classes/Scene/WorldInterface.h"

#include "Classes/Core/Report.h"
#include "Classes/GUI/SpriteCanvas.h"
#include "Classes/GUI/Widget.h"
#include "Classes/Images/Font.h"
#include "Classes/Images/Pixmap.h"
#include "Classes/Materials/MaterialCache.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Models/Mesh.h"
#include "Classes/Models/Sprite.h"
#include "Classes/Scene/World.h"

namespace BrelkEngine {

namespace {

constexpr float LINE_SPACING = 1.5f;
constexpr float BACK_DEPTH = 0.999f;
constexpr float DEPTH_STEP = 0.0001f;

/// What all widgets of one interface share.
struct Stage {
    std::shared_ptr<World> world;
    MaterialCache materials{"Shaders/WidgetBlock.json"};
};

void Place(Sprite& sprite, const Vec3& position) {
    if (sprite.GetPosition() == position) return;
    sprite.SetPosition(position);
    sprite.Sync(); // jumps instead of gliding there
}

bool ShowsText(const WidgetBlock& block) {
    return block.istext && !block.pixmap;
}

/// The sprite's origin in the interface's pixels, y down: the point that a text is aligned to, else the bottom left.
iVec2 AnchorOf(const WidgetBlock& block) {
    if (!ShowsText(block)) return block.position + iVec2(0, block.size.y);
    const int flags = block.textflags;
    return block.position + iVec2(flags & TEXT_CENTER  ? block.size.x / 2
                                  : flags & TEXT_RIGHT ? block.size.x
                                                       : 0,
                                  flags & TEXT_MIDDLE   ? block.size.y / 2
                                  : flags & TEXT_BOTTOM ? block.size.y
                                                        : 0);
}

/// One sprite, or none, for each block of a widget.
class BlockSprites : public WidgetSprites {
public:
    explicit BlockSprites(std::shared_ptr<Stage> stage) : stage(std::move(stage)) {}

    void Build(Widget& widget) override {
        const auto interface = widget.GetInterface();
        auto& blocks = widget.GetBlocks();
        sprites.resize(blocks.size());
        for (size_t i = 0; interface && i < blocks.size(); ++i) {
            auto& sprite = sprites[i];
            if (!blocks[i].hidden && ShowsText(blocks[i]))
                UpdateText(sprite, blocks[i],
                           {interface->GetFont(), interface->GetSpriteTextSize(widget.GetFontScale()),
                            blocks[i].textflags, LINE_SPACING,
                            blocks[i].textflags & TEXT_WORDWRAP ? blocks[i].size.x : 0, widget.GetFontBold(),
                            std::max(blocks[i].size.y, 1)});
            else if (!blocks[i].hidden)
                UpdateRectangle(sprite, blocks[i]);
            if (!sprite) continue;
            sprite->SetHidden(blocks[i].hidden);
            if (!blocks[i].hidden) Arrange(*sprite, blocks[i], widget, *interface);
        }
    }

    void Hide() override {
        for (const auto& sprite : sprites)
            if (sprite) sprite->SetHidden(true);
    }

    void Show(Widget& widget) override {
        for (size_t i = 0; i < std::min(sprites.size(), widget.GetBlocks().size()); ++i)
            if (sprites[i]) sprites[i]->SetHidden(widget.GetBlocks()[i].hidden);
    }

    void UpdateDepth(Widget&, int64_t& order) override {
        for (const auto& sprite : sprites)
            if (sprite)
                Place(*sprite, {sprite->GetPosition().x, sprite->GetPosition().y, BACK_DEPTH - ++order * DEPTH_STEP});
    }

private:
    void UpdateText(std::shared_ptr<Sprite>& sprite, const WidgetBlock& block, const Sprite::TextStyle& style) {
        if (sprite && sprite->GetTextStyle() == style && style.font) return sprite->SetText(block.text);
        sprite = block.text.empty() ? nullptr : Sprite::MakeText(stage->world, block.text, style, false);
        if (sprite) sprite->SetMaterial(stage->materials.GetForText(style.font->GetTexture(style.size)));
    }

    void UpdateRectangle(std::shared_ptr<Sprite>& sprite, WidgetBlock& block) {
        const bool outline = block.outline && !block.pixmap;
        const bool fits = sprite && !sprite->GetTextStyle().font && sprite->GetSize() == block.size &&
                          sprite->GetRadius() == block.radius &&
                          (sprite->GetMesh()->polygonPoints == MESH_LINES) == outline;
        if (!fits) sprite = Sprite::MakeRectangle(stage->world, Vec2(block.size), outline, block.radius, false);

        block.texture = block.pixmap ? block.pixmap->GetTexture(block.filter) : nullptr;
        const auto material = stage->materials.Get(block.texture, block.color.w < 1 || block.texture);
        if (sprite->GetMesh()->material != material) sprite->SetMaterial(material);
    }

    static void Arrange(Sprite& sprite, const WidgetBlock& block, const Widget& widget, const Interface& interface) {
        const iVec2 origin = widget.GetPosition(true), anchor = origin + AnchorOf(block);
        Place(sprite, Vec3(anchor.x, interface.GetSize().y - anchor.y, sprite.GetPosition().z));
        sprite.SetRenderMask(interface.GetRenderMask());
        const iVec4 clip = widget.GetClipRegion();
        sprite.SetClipRegion({origin.x + clip.x, interface.GetSize().y - origin.y - clip.y - clip.w, clip.z, clip.w});

        Vec4 color = widget.GetShownColor(block);
        for (int channel = 0; channel < 4; ++channel) color[channel] = std::clamp(color[channel], 0.0f, 1.0f);
        if (color == sprite.GetColor()) return;
        sprite.SetColor(color);
        sprite.Sync();
    }

    std::shared_ptr<Stage> stage;
    std::vector<std::shared_ptr<Sprite>> sprites;
};

class WorldCanvas : public SpriteCanvas {
public:
    explicit WorldCanvas(const std::shared_ptr<World>& world) { stage->world = world; }

    const std::shared_ptr<World>& GetWorld() const override { return stage->world; }

    std::unique_ptr<WidgetSprites> CreateWidgetSprites() override { return std::make_unique<BlockSprites>(stage); }

    std::shared_ptr<Pixmap> WrapTexture(const std::shared_ptr<Texture>& texture) override {
        return CreateVirtualPixmap(texture, texture->GetWidth(), texture->GetHeight(), texture->GetFormat());
    }

private:
    std::shared_ptr<Stage> stage = std::make_shared<Stage>();
};

} // namespace

std::shared_ptr<Interface> CreateInterface(const std::shared_ptr<World>& world, const std::shared_ptr<Font>& font,
                                           const iVec2& size) {
    if (!world || !font) {
        Print("Error: An interface in a world needs the world and a font.");
        return nullptr;
    }
    auto interface = CreateInterface(std::make_unique<WorldCanvas>(world), font, size);
    world->interfaces.Add(interface);
    return interface;
}

} // namespace BrelkEngine
