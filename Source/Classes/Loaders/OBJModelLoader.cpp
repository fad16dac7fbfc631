#include "Classes/Loaders/OBJModelLoader.h"

#include "Classes/Core/Report.h"
#include "Classes/Core/Settings.h"
#include "Classes/Files/Buffer.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Files/Stream.h"
#include "Classes/Files/WordReader.h"
#include "Classes/Loaders/LoaderSupport.h"
#include "Classes/Materials/Material.h"
#include "Classes/Materials/Texture.h"
#include "Classes/Models/Model.h"
#include "Classes/Models/ModelBase.h"

#include <charconv>
#include <map>
#include <optional>

namespace BrelkEngine::Core {

namespace {

using MaterialLibrary = std::map<std::string, std::shared_ptr<Material>, std::less<>>;

constexpr uint32_t NONE = UINT32_MAX;

/// After these, the rest of the line is a name, which may hold blanks and "#", and then perhaps a comment.
constexpr std::string_view NAMING[] = {"o", "g", "usemtl", "mtllib"};

std::string_view TrimEnd(std::string_view text) {
    return text.substr(0, text.find_last_not_of(" \t") + 1);
}

/// Only a "#" between blanks opens a comment here: that of "Door #2" belongs to the name.
std::string_view WithoutComment(std::string_view name) {
    const auto isBlank = [&](size_t place) {
        return place >= name.size() || name[place] == ' ' || name[place] == '\t';
    };
    for (size_t mark = name.find('#'); mark != std::string_view::npos; mark = name.find('#', mark + 1))
        if (isBlank(mark - 1) && isBlank(mark + 1)) return TrimEnd(name.substr(0, mark));
    return name;
}

/// The longest part of a line's name, up to its end or a "#", that is known; if none is, the name without its comment.
template <class Known>
std::string_view FindKnown(std::string_view text, Known isKnown) {
    std::string_view name = text;
    for (size_t end = text.size(); end != std::string_view::npos; end = name.rfind('#')) {
        name = TrimEnd(name.substr(0, end));
        if (isKnown(name)) return name;
    }
    return WithoutComment(text);
}

/// The file that a statement names, blanks and all; if only the one is there that its first word names, that one.
WString FindFileOf(const WordReader& line, const WString& modelPath) {
    const auto isThere = [&](std::string_view name) { return CanReadFile(PathBeside(modelPath, WString(name))); };
    const std::string_view name = FindKnown(line.GetName(), isThere), first = line.words[1];
    return PathBeside(modelPath, WString(!isThere(name) && isThere(first) ? first : name));
}

/// False for a setting that materials have no place for.
bool ReadMaterialStatement(const WordReader& line, Material& material, const WString& modelPath) {
    constexpr std::pair<std::string_view, TextureSlot> MAPS[] = {{"map_Kd", TEXTURE_BASE},
                                                                 {"map_Bump", TEXTURE_NORMAL},
                                                                 {"map_Kn", TEXTURE_NORMAL},
                                                                 {"map_Ke", TEXTURE_EMISSION}};
    const std::string_view keyword = line.words[0];
    for (const auto& [name, slot] : MAPS) {
        if (keyword != name) continue;
        const WString file = FindFileOf(line, modelPath);
        material.SetTexture(LoadTexture(file), slot);
        if (!material.GetTexture(slot)) material.SetMissingTexture(file, slot);
        return true;
    }

    const Vec4 color = material.GetColor();
    if (keyword == "Kd" && line.words.size() > 3) material.SetColor(Vec4(line.GetVec3(), color.a));
    if (keyword == "Ke" && line.words.size() > 3) material.SetEmission(line.GetVec3());
    if (keyword == "d") material.SetColor(Vec4(color.xyz(), line.GetFloat(1)));
    if (keyword == "Tr") material.SetColor(Vec4(color.xyz(), 1 - Clamp(line.GetFloat(1), 0.0f, 1.0f)));
    return keyword == "Kd" || keyword == "Ke" || keyword == "d" || keyword == "Tr";
}

/// False when some settings were left out.
bool ReadLibrary(const WString& modelPath, const WString& path, MaterialLibrary& library) {
    const auto text = LoadBuffer(path, LOAD_QUIET);
    if (!text) return true;
    bool isComplete = true;
    std::shared_ptr<Material> material;
    for (WordReader line(*text, false); line.Next();) {
        if (line.words.size() < 2) continue;
        if (line.words[0] == "newmtl") {
            const std::string_view name = WithoutComment(line.GetName());
            material = library[std::string(line.GetName())] = CreateMaterial();
            if (name != line.GetName()) library.try_emplace(std::string(name), material);
            material->name = material->nameInLibrary = WString(name);
            material->SetPath(material->name);
        } else if (material) {
            isComplete &= ReadMaterialStatement(line, *material, modelPath);
        }
    }
    return isComplete;
}

/// Indices into the file's three lists.
struct Corner {
    uint32_t position = NONE, texCoords = NONE, normal = NONE;
    auto operator<=>(const Corner&) const = default;
};

/// The distinct corners of one mesh, numbered in order of appearance.
///
/// Those that share a position form a short chain. Neighbouring faces use neighbouring positions, so this stays in
/// the processor's caches where a hash table would not.
class CornerCache {
public:
    struct Entry {
        Corner corner;
        uint32_t next;
    };

    uint32_t Add(const Corner& corner) {
        if (corner.position >= heads.size()) heads.resize(Max<size_t>(corner.position + 1, heads.size() * 2), NONE);
        uint32_t& head = heads[corner.position];
        int length = 0;
        for (uint32_t i = head; i != NONE; i = entries[i].next, ++length)
            if (entries[i].corner == corner) return i;

        const auto index = static_cast<uint32_t>(entries.size());
        if (length < MAX_CHAIN)
            entries.push_back({corner, std::exchange(head, index)});
        else if (const auto [known, added] = overflow.try_emplace(corner, index); added)
            entries.push_back({corner, NONE});
        else
            return known->second;
        return index;
    }

    const std::vector<Entry>& GetEntries() const { return entries; }

    void Clear() {
        for (const Entry& entry : entries) heads[entry.corner.position] = NONE;
        entries.clear();
        overflow.clear();
    }

private:
    static constexpr int MAX_CHAIN = 16;

    std::vector<Entry> entries;
    std::vector<uint32_t> heads; // by position
    std::map<Corner, uint32_t> overflow;
};

/// Takes one index, up to its "/", off the front of a corner. NONE for an empty one; nothing for one outside the list.
std::optional<uint32_t> TakeIndex(std::string_view& text, size_t listSize) {
    const char *at = text.data(), *const end = at + text.size();
    const bool empty = at == end || *at == '/';
    int64_t number = 0;
    if (!empty) at = std::from_chars(at + (*at == '+'), end, number).ptr;
    while (at != end && *at++ != '/') {
    }
    text = {at, end};

    if (empty) return NONE;
    const auto index = static_cast<uint64_t>(number < 0 ? number + static_cast<int64_t>(listSize) : number - 1);
    return index < listSize ? std::optional<uint32_t>(index) : std::nullopt;
}

class OBJReader {
public:
    explicit OBJReader(const WString& path) : path(path) {}

    std::shared_ptr<Model> Read(const Buffer& text) {
        for (WordReader line(text, true, NAMING); line.Next();) ReadStatement(line);
        FinishMeshes();
        if (!positions.empty() && model->lods[0]->meshes.empty()) omissions.try_emplace("points and lines");
        return model;
    }

    /// Whether a library has more to say of some material than its name, and that is not among these.
    bool HasFurtherMaterials(const std::vector<std::shared_ptr<Material>>& used) const {
        constexpr std::string_view NAME[] = {"name"};
        return std::ranges::any_of(library, [&](const auto& entry) {
            const auto& [name, candidate] = entry;
            return std::ranges::count(used, candidate) == 0 &&
                   (!Material::GetSettings().FindLosses(*candidate, NAME).empty() ||
                    std::ranges::count(candidate->GetTextures(), nullptr) < TEXTURE_SLOT_COUNT);
        });
    }

    Omissions omissions;
    FileTimes libraryFiles;
    bool isLibraryComplete = true;
    bool hasGroups = false; ///< Within an object.

private:
    struct OpenMesh {
        std::shared_ptr<Mesh> mesh;
        CornerCache corners;
        std::vector<uint32_t> indices;
    };

    void ReadStatement(const WordReader& line) {
        const auto is = [&](std::string_view keyword, size_t arguments) {
            return line.words.size() > arguments && line.StartsWith(keyword);
        };
        const auto isNamed = [&](std::string_view keyword) {
            return is(keyword, 1) && !WithoutComment(line.GetName()).empty();
        };
        if (is("f", 2)) {
            ReadFace(std::span(line.words).subspan(1));
        } else if (is("v", 3)) {
            positions.push_back(line.GetVec3() * MIRROR);
            if (line.words.size() > 6) omissions.try_emplace("vertex colours");
        } else if (is("vt", 2)) {
            texCoords.emplace_back(line.GetFloat(1), 1 - line.GetFloat(2));
        } else if (is("vn", 3)) {
            normals.push_back(line.GetVec3() * MIRROR);
        } else if (is("o", 0)) {
            FinishMeshes();
            objectName = line.words.size() > 1 ? WString(WithoutComment(line.GetName())) : WString();
        } else if (isNamed("usemtl")) {
            const auto isKnown = [this](std::string_view name) { return library.contains(name); };
            const auto entry = library.find(FindKnown(line.GetName(), isKnown));
            UseMaterial(entry == library.end() ? nullptr : entry->second);
        } else if (isNamed("mtllib")) {
            const WString file = FindFileOf(line, path);
            libraryFiles.Note(file);
            isLibraryComplete &= ReadLibrary(path, file, library);
            UseMaterial(nullptr);
        } else if (isNamed("g")) {
            hasGroups |= triangles.mesh || quads.mesh;
        } else if (is("p", 0) || is("l", 0)) {
            omissions.try_emplace("points and lines");
        }
    }

    void UseMaterial(std::shared_ptr<Material> value) {
        if (value != material) FinishMeshes();
        material = std::move(value);
    }

    std::optional<Corner> ReadCorner(std::string_view text) const {
        const auto position = TakeIndex(text, positions.size());
        const auto uv = TakeIndex(text, texCoords.size());
        const auto normal = TakeIndex(text, normals.size());
        if (position.value_or(NONE) == NONE || !uv || !normal) return std::nullopt;
        return Corner{*position, *uv, *normal};
    }

    /// Mirroring turns polygons inside out. Triangles are reversed for that; quads wind the other way to begin with.
    void ReadFace(std::span<const std::string_view> words) {
        const bool isQuad = words.size() == MESH_QUADS;
        OpenMesh& target = isQuad ? quads : triangles;
        face.clear();
        for (size_t i = words.size(); i-- > 0;)
            if (const auto corner = ReadCorner(words[i])) face.push_back(target.corners.Add(*corner));
        if (!target.mesh && !face.empty()) target.mesh = model->AddMesh(isQuad ? MESH_QUADS : MESH_TRIANGLES);

        if (!isQuad)
            for (size_t i = 2; i < face.size(); ++i) AddPolygon(target, {face[0], face[i - 1], face[i]});
        else if (face.size() == MESH_QUADS)
            AddPolygon(target, {face[3], face[2], face[1], face[0]});
    }

    template <size_t N>
    static void AddPolygon(OpenMesh& target, const uint32_t (&corners)[N]) {
        for (size_t i = 1; i < N; ++i)
            for (size_t j = 0; j < i; ++j)
                if (corners[i] == corners[j]) return Print("Error: Polygon uses same vertex multiple times");
        for (const uint32_t corner : corners) target.indices.push_back(corner);
    }

    void FinishMeshes() {
        for (OpenMesh* open : {&triangles, &quads})
            if (open->mesh) Finish(*open);
    }

    void Finish(OpenMesh& open) const {
        std::vector<Vertex> vertices;
        vertices.reserve(open.corners.GetEntries().size());
        bool hasNormals = false;
        for (const auto& [corner, next] : open.corners.GetEntries()) {
            hasNormals |= corner.normal != NONE;
            vertices.emplace_back(positions[corner.position], corner.normal == NONE ? Vec3() : normals[corner.normal],
                                  corner.texCoords == NONE ? Vec2() : texCoords[corner.texCoords]);
        }
        open.corners.Clear();
        if (open.indices.empty()) vertices.clear(); // or the mesh would take them for polygons in their order

        const auto mesh = std::exchange(open.mesh, nullptr);
        mesh->name = objectName;
        mesh->SetGeometry(std::move(vertices), std::exchange(open.indices, {}));
        mesh->SetMaterial(material);
        if (!hasNormals && !mesh->indices.empty()) mesh->UpdateNormals();
    }

    static constexpr Vec3 MIRROR{-1, 1, 1};

    const WString path;
    const std::shared_ptr<Model> model = CreateModel();
    std::vector<Vec3> positions, normals;
    std::vector<Vec2> texCoords;
    MaterialLibrary library;
    std::shared_ptr<Material> material;
    WString objectName;
    OpenMesh triangles, quads;
    std::vector<uint32_t> face;
};

} // namespace

bool OBJModelLoader::Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Asset>& asset, int flags) {
    const auto model = asset->As<ModelBase>();
    if (!model || ExtractExt(stream->GetPath()).Lower() != "obj") return false;
    OBJReader reader(stream->GetPath());
    model->SetRoot(reader.Read(*ReadFast(*stream)));
    model->sideFiles = reader.libraryFiles;
    ReportOmissions(reader.omissions, *model, flags);

    // Nearly every file has such things, so only a save speaks of them.
    if (reader.hasGroups) model->missing.insert("groups of faces");
    if (!reader.isLibraryComplete) model->missing.insert("further material settings");
    if (reader.HasFurtherMaterials(model->materials)) model->missing.insert("unused materials");
    return true;
}

} // namespace BrelkEngine::Core
