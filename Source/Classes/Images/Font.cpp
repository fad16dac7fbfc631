#include "Classes/Images/Font.h"

#include "Classes/Core/Report.h"
#include "Classes/Files/AssetLoading.h"
#include "Classes/Files/Path.h"
#include "Classes/Files/Stream.h"
#include "Classes/Images/Pixmap.h"
#include "Classes/Images/TextureTarget.h"

#include <ft2build.h>
#include FT_FREETYPE_H

namespace BrelkEngine {
namespace {

constexpr int MIN_ATLAS_SIDE = 256;
constexpr int MAX_ATLAS_SIDE = 16384;

/// A larger glyph is damaged, and could claim a gigabyte of atlas at any font size.
constexpr int MAX_GLYPH_EMS = 32;
constexpr int ATLAS_MARGIN = 1;
constexpr int GLYPH_GAP = 2;

/// FreeType measures in sixty-fourths of a pixel.
constexpr float UNITS_PER_PIXEL = 64;
constexpr float LINE_HEIGHT_FACTOR = 2.0f / 3;

constexpr uint32_t LAST_LATIN_LETTER = 0x17F;

/// How many pixels of atlases stay on the GPU for texts that may come back.
constexpr int64_t MOST_SPARE_PIXELS = 1 << 26;

/// Places the glyphs on shelves in the order of their codes; false when they do not fit.
bool PlaceGlyphs(Font::GlyphMap& glyphs, int side) {
    int x = ATLAS_MARGIN, y = ATLAS_MARGIN, bottom = ATLAS_MARGIN;
    for (auto& [code, glyph] : glyphs) {
        const auto overhangs = [&] { return x + glyph.width + ATLAS_MARGIN > side; };
        if (overhangs()) {
            x = ATLAS_MARGIN;
            y = bottom = bottom + GLYPH_GAP;
        }
        if (overhangs() || y + glyph.height > side) return false;

        glyph.atlasx = x;
        glyph.atlasy = y;
        const int edges[] = {x, y, x + glyph.width, y + glyph.height};
        for (int i = 0; i < 4; ++i) glyph.texcoords[i] = float(edges[i]) / side;
        bottom = Max(bottom, y + glyph.height);
        x += glyph.width + GLYPH_GAP;
    }
    return true;
}

/// Widens what is reached above the baseline (x) and below it (y).
void Extend(Vec2& reach, const Font::Glyph& glyph) {
    reach.x = Max(reach.x, float(glyph.bearingy));
    reach.y = Max(reach.y, float(glyph.height - glyph.bearingy));
}

int GetCoverage(const FT_Bitmap& bitmap, int x, int y) {
    const uint8_t* row = bitmap.buffer + ptrdiff_t(y) * bitmap.pitch;
    if (bitmap.pixel_mode == FT_PIXEL_MODE_MONO) return row[x / 8] & 0x80 >> x % 8 ? 255 : 0;
    return bitmap.pixel_mode == FT_PIXEL_MODE_GRAY ? row[x] : 0;
}

} // namespace

/// The FreeType library, shared by all fonts and open while there are any.
struct Font::FontLib {
    ~FontLib() {
        if (handle) FT_Done_FreeType(handle);
    }

    static std::shared_ptr<FontLib> Acquire() {
        static std::weak_ptr<FontLib> current;
        if (auto library = current.lock()) return library;

        auto library = std::make_shared<FontLib>();
        if (const FT_Error error = FT_Init_FreeType(&library->handle)) {
            Print("Error: failed to initialize FreeType (" + String(error) + ").");
            return nullptr;
        }
        current = library;
        return library;
    }

    FT_Library handle = nullptr;
};

/// A face with everything that it must not outlive.
struct Font::FontFace {
    ~FontFace() {
        if (handle) FT_Done_Face(handle);
    }

    std::shared_ptr<FontLib> library;
    std::vector<uint8_t> file;
    FT_Face handle = nullptr;
};

Font::~Font() {
    if (!path.empty()) Print("Deleting font \"" + WithoutAppDir(path) + "\"");
}

void Font::Unload() {
    face.reset();
    sizes.clear();
}

bool Font::Reload(int flags) {
    if (path.empty()) return false;
    Unload();
    Print("Loading font \"" + WithoutAppDir(path) + "\"");
    return Load(OpenSource(flags), flags);
}

bool Font::Load(const std::shared_ptr<Stream>& stream, int) {
    if (!stream) return false;
    Unload();
    auto opened = std::make_shared<FontFace>();
    opened->library = FontLib::Acquire();
    if (!opened->library) return false;

    opened->file.resize(stream->GetSize());
    stream->Seek(0);
    Assert(stream->Read(opened->file.data(), opened->file.size()) == opened->file.size());
    if (FT_New_Memory_Face(opened->library->handle, opened->file.data(), FT_Long(opened->file.size()), 0,
                           &opened->handle)) {
        Print("Error: Failed to load font.");
        return false;
    }
    face = std::move(opened);
    return true;
}

std::shared_ptr<Asset> Font::Copy() {
    auto copy = std::make_shared<Font>();
    copy->face = face;
    copy->sizes = sizes;
    return copy;
}

// Only measures, so that a size too big for any atlas is refused before anything is rendered.
bool Font::LoadGlyph(uint32_t charcode, Glyph& glyph) const {
    const FT_UInt index = FT_Get_Char_Index(face->handle, charcode);
    if (index == 0 || FT_Load_Glyph(face->handle, index, FT_LOAD_DEFAULT)) return false;

    const FT_GlyphSlot slot = face->handle->glyph;
    const unsigned longestSide = Min(MAX_GLYPH_EMS * face->handle->size->metrics.y_ppem, int{UINT16_MAX});
    if (Max(slot->bitmap.width, slot->bitmap.rows) > longestSide) return false;
    glyph.charcode = charcode;
    glyph.advance = Round(slot->metrics.horiAdvance / UNITS_PER_PIXEL);
    glyph.bearingx = Round(slot->metrics.horiBearingX / UNITS_PER_PIXEL);
    glyph.bearingy = Round(slot->metrics.horiBearingY / UNITS_PER_PIXEL);
    glyph.width = int(slot->bitmap.width);
    glyph.height = int(slot->bitmap.rows);
    return true;
}

void Font::DrawGlyph(const Glyph& glyph, Pixmap& atlas) const {
    if (FT_Load_Char(face->handle, glyph.charcode, FT_LOAD_RENDER)) return;
    const FT_Bitmap& bitmap = face->handle->glyph->bitmap;
    if (!bitmap.buffer) return; // a damaged bitmap font can state a size and give no rows
    const int width = Min(glyph.width, int(bitmap.width)), height = Min(glyph.height, int(bitmap.rows));
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            atlas.WritePixel(glyph.atlasx + x, glyph.atlasy + y, Rgba(255, 255, 255, GetCoverage(bitmap, x, y)));
}

bool Font::SelectSize(int size) const {
    if (face && size >= 0 && !FT_Set_Pixel_Sizes(face->handle, 0, size)) return true;
    Print("Error: Error setting font size.");
    return false;
}

bool Font::PrepareSize(int size) {
    if (sizes.contains(size)) return true;
    if (!SelectSize(size)) return false;

    PreparedSize prepared;
    const FT_Size_Metrics& metrics = face->handle->size->metrics;
    prepared.ascent = metrics.ascender / UNITS_PER_PIXEL;
    prepared.descent = -metrics.descender / UNITS_PER_PIXEL;
    FT_UInt index = 0;
    for (FT_ULong code = FT_Get_First_Char(face->handle, &index); index != 0;
         code = FT_Get_Next_Char(face->handle, code, &index))
        if (Glyph glyph; LoadGlyph(uint32_t(code), glyph)) prepared.glyphs[glyph.charcode] = glyph;
    prepared.reach = Vec2(prepared.ascent, prepared.descent);
    for (const auto& [code, glyph] : prepared.glyphs) {
        if (code > LAST_LATIN_LETTER) break;
        Extend(prepared.reach, glyph);
    }

    int& side = prepared.atlasSide = MIN_ATLAS_SIDE;
    while (!PlaceGlyphs(prepared.glyphs, side)) side *= 2;
    if (side > MAX_ATLAS_SIDE) {
        Print("Font texture atlas size (" + String(side) + ") is too big to create.");
        return false;
    }
    sizes[size] = std::move(prepared);
    return true;
}

const Font::GlyphMap& Font::GetGlyphs(int size) {
    static const GlyphMap NONE;
    return PrepareSize(size) ? sizes[size].glyphs : NONE;
}

std::shared_ptr<Pixmap> Font::GetAtlas(int size) {
    if (!PrepareSize(size)) return nullptr;
    PreparedSize& prepared = sizes[size];
    auto atlas = prepared.atlas.lock();
    if (atlas || !SelectSize(size)) return atlas;

    prepared.atlas = atlas = CreatePixmap(prepared.atlasSide, prepared.atlasSide, TEXTURE_RGBA);
    atlas->Fill(Rgba(255, 255, 255, 0));
    for (const auto& [code, glyph] : prepared.glyphs) DrawGlyph(glyph, *atlas);
    return atlas;
}

int Font::GetAtlasSide(int size) {
    return PrepareSize(size) ? sizes[size].atlasSide : 0;
}

std::shared_ptr<Texture> Font::GetTexture(int size) {
    if (!PrepareSize(size)) return nullptr;
    PreparedSize& prepared = sizes[size];
    if (!prepared.texture) {
        ReleaseSpareTextures();
        prepared.texture = CreateTextureFromPixmap(GetAtlas(size), TEXTURE_DEFAULT, TEXTUREFILTER_LINEAR, false);
    }
    return prepared.texture;
}

/// A text that grows and shrinks needs a texture for each of its sizes, again and again. The small ones stay, as many
/// of them fit.
void Font::ReleaseSpareTextures() {
    int64_t pixels = 0;
    for (auto& [size, prepared] : sizes) {
        if (prepared.texture.use_count() != 1) continue;
        pixels += int64_t{prepared.atlasSide} * prepared.atlasSide;
        if (pixels > MOST_SPARE_PIXELS) prepared.texture.reset();
    }
}

float Font::GetHeight(int size) {
    return PrepareSize(size) ? (sizes[size].ascent + sizes[size].descent) * LINE_HEIGHT_FACTOR : 0;
}

float Font::GetAscent(int size) {
    return PrepareSize(size) ? sizes[size].ascent : 0;
}

float Font::GetDescent(int size) {
    return PrepareSize(size) ? sizes[size].descent : 0;
}

Vec2 Font::GetReach(int size, const WString& text) {
    if (!PrepareSize(size)) return {};
    const PreparedSize& prepared = sizes[size];
    Vec2 reach = prepared.reach;
    for (const char16_t character : text)
        if (const auto glyph = prepared.glyphs.find(character); glyph != prepared.glyphs.end())
            Extend(reach, glyph->second);
    return reach;
}

int Font::GetTextWidth(const WString& text, int size) {
    const GlyphMap& glyphs = GetGlyphs(size);
    int widest = 0;
    for (const WString& line : text.Split("\n")) {
        int width = 0;
        for (char16_t character : line)
            if (const auto glyph = glyphs.find(character); glyph != glyphs.end()) width += glyph->second.advance;
        widest = Max(widest, width);
    }
    return widest;
}

String Font::GetFamilyName() const {
    return face && face->handle->family_name ? face->handle->family_name : "";
}

std::shared_ptr<Font> LoadFont(const std::shared_ptr<Stream>& stream, int flags) {
    auto font = std::make_shared<Font>();
    return font->Load(stream, flags) ? font : nullptr;
}

std::shared_ptr<Font> LoadFont(const WString& path, int flags) {
    const bool cached = !(flags & LOAD_UNMANAGED);
    if (const auto asset = cached ? FindCachedAsset(path) : nullptr) return CastCachedAsset<Font>(asset, flags);

    auto font = std::make_shared<Font>();
    font->SetPath(path);
    if (!font->Reload(flags)) {
        Warn("Error: Failed to load font \"" + WithoutAppDir(path) + "\"");
        font->SetPath({}); // it was never there, so it goes without a "Deleting" line
        return nullptr;
    }
    if (cached) font->AddToCache();
    return font;
}

} // namespace BrelkEngine
