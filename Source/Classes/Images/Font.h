#pragma once

#include "Classes/Files/Asset.h"
#include "Classes/Math/Vector.h"

#include <map>
#include <memory>

namespace BrelkEngine {

class Pixmap;
class Stream;
class Texture;

/// A font file, turned into glyphs and an atlas one pixel size at a time. One thread at a time.
class Font : public Asset {
public:
    /// Lengths are pixels.
    struct Glyph {
        float texcoords[4] = {}; ///< left, top, right and bottom in the atlas, 0 to 1
        uint32_t charcode = 0;
        int advance = 0;
        int bearingx = 0; ///< from the pen to the left edge
        int bearingy = 0; ///< from the baseline up to the top edge
        int width = 0;
        int height = 0;
        int atlasx = 0;
        int atlasy = 0;
    };
    using GlyphMap = std::map<uint32_t, Glyph>;

    ~Font() override;

    void Unload() override;
    bool Reload(int flags = LOAD_DEFAULT) override;
    bool Load(const std::shared_ptr<Stream>& stream, int flags = LOAD_DEFAULT) override;
    /// Shares the face and the sizes prepared so far.
    std::shared_ptr<Asset> Copy() override;

    /// Measures every glyph of the font at this size and gives it a place in the atlas, once. The functions below call
    /// it.
    bool PrepareSize(int size);

    /// By character code; empty when the size cannot be prepared. Valid until the font is unloaded.
    const GlyphMap& GetGlyphs(int size);

    /// White RGBA with the glyphs' coverage as alpha; null when the size cannot be prepared.
    std::shared_ptr<Pixmap> GetAtlas(int size);
    /// The width and height of the atlas in pixels; 0 when the size cannot be prepared.
    int GetAtlasSide(int size);
    /// The atlas on the GPU. It stays the same for as long as something shows it.
    std::shared_ptr<Texture> GetTexture(int size);

    /// Line height in pixels: two thirds of the extent from ascender to descender. 0 when the size cannot be prepared.
    float GetHeight(int size);

    /// What the font reserves for letters above the baseline and below it. Some accents and tails need more.
    float GetAscent(int size);
    float GetDescent(int size);

    /// How far the letters of the western European languages, and those of a text, reach above the baseline (x) and
    /// below it (y); at least the above.
    Vec2 GetReach(int size, const WString& text = {});

    /// The sum of the advances of the widest line, without kerning.
    int GetTextWidth(const WString& text, int size);

    /// The name under which a window's painter asks the desktop for this font, such as "Liberation Sans".
    String GetFamilyName() const;

private:
    struct FontLib;
    struct FontFace;

    struct PreparedSize {
        GlyphMap glyphs;
        float ascent = 0, descent = 0;
        Vec2 reach;
        int atlasSide = 0;
        std::weak_ptr<Pixmap> atlas;
        std::shared_ptr<Texture> texture;
    };

    bool LoadGlyph(uint32_t charcode, Glyph& glyph) const;
    void DrawGlyph(const Glyph& glyph, Pixmap& atlas) const;
    bool SelectSize(int size) const;
    void ReleaseSpareTextures();

    std::shared_ptr<FontFace> face;
    std::map<int, PreparedSize> sizes;
};

std::shared_ptr<Font> LoadFont(const WString& path, int flags = LOAD_DEFAULT);
std::shared_ptr<Font> LoadFont(const std::shared_ptr<Stream>& stream, int flags = LOAD_DEFAULT);

} // namespace BrelkEngine
