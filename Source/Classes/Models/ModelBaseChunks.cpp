// What the chunks of a legacy model file mean. Docs/Loaders.md gives their layout.

#include "Classes/Models/ModelBase.h"

#include "Classes/Animation/Skeleton.h"
#include "Classes/Core/Report.h"
#include "Classes/Files/FileSystem.h"
#include "Classes/Loaders/Chunk.h"
#include "Classes/Loaders/LoaderSupport.h"
#include "Classes/Materials/Material.h"
#include "Classes/Models/Model.h"
#include "PluginSDK/MemReader.h"

namespace BrelkEngine {

using namespace Core;

namespace {

constexpr int FIRST_VERSION = 1, VERSION_WITH_ANIMATION_NAMES = 2;
constexpr float SECONDS_PER_KEY = 1.0f / 60;

/// Instances of a file with a longer index array are worth an occlusion test.
constexpr size_t MAX_INDICES_WITHOUT_OCCLUSION = 8000;

enum VertexComponent : int32_t { POSITION = 1, NORMAL = 2, TEXCOORDS = 3, BONE_INDICES = 7, BONE_WEIGHTS = 8 };
enum DataType : int32_t { UNSIGNED_BYTE = 2, SHORT = 3, UNSIGNED_SHORT = 4, INT = 7 };

struct Surface {
    std::vector<Vertex> vertices;
    std::vector<uint32_t> indices;
    std::shared_ptr<Material> material;
    bool hasTexCoords = false;
    bool skinned = false;
    bool hasInfinities = false;
};

/// What the enclosing chunk made: at most one of these.
struct Parent {
    std::shared_ptr<Model> model = nullptr;
    std::shared_ptr<Bone> bone = nullptr;
    Surface* surface = nullptr;
};

template <class Pointer>
auto& Require(const Pointer& parent) {
    if (!parent) throw FormatError("a chunk is out of place");
    return *parent;
}

/// Ends at a zero, a line end or the end of the chunk.
std::string ReadPropertyText(MemReader& in) {
    std::string text;
    char next = in.Read<char>();
    for (; next != '\0' && next != '\n' && next != '\r'; next = in.Eof() ? '\0' : in.Read<char>()) text += next;
    if (next == '\r' && !in.Eof() && in.Read<char>() != '\n') in.Seek(in.GetPosition() - 1);
    return text;
}

void ReadVertexArray(MemReader in, Surface& surface) {
    struct Header {
        int32_t count;
        VertexComponent component;
        int32_t dataType, elements;
    };
    using Bytes = std::array<uint8_t, 4>;
    const auto header = in.Read<Header>();
    surface.vertices.resize(in.CheckCount(header.count, 1));
    if (header.component == TEXCOORDS && std::exchange(surface.hasTexCoords, true)) return;
    if (header.component == BONE_INDICES) surface.skinned = true;

    for (Vertex& vertex : surface.vertices) {
        switch (header.component) {
        case POSITION: vertex.position = MakeFinite(in.Read<Vec3>(), surface.hasInfinities); break;
        case NORMAL: vertex.normal = in.Read<Vec3>(); break;
        case TEXCOORDS: vertex.texcoords = Vec4(Vec3(in.Read<Vec2>(), 0), 0); break;
        case BONE_INDICES: vertex.boneindices = in.Read<Bytes>(); break;
        case BONE_WEIGHTS: vertex.boneweights = std::make_from_tuple<Vec4>(in.Read<Bytes>()) / 255.0f; break;
        default: return;
        }
    }
}

std::vector<uint32_t> ReadIndexArray(MemReader in) {
    struct Header {
        int32_t count, unused;
        DataType type;
    };
    const auto header = in.Read<Header>();
    const auto widen = [](const auto& values) { return std::vector<uint32_t>(values.begin(), values.end()); };
    switch (header.type) {
    case UNSIGNED_BYTE: return widen(in.Array<uint8_t>(header.count));
    case SHORT:
    case UNSIGNED_SHORT: return widen(in.Array<uint16_t>(header.count));
    case INT: return in.Array<uint32_t>(header.count);
    default: throw FormatError("unknown index type");
    }
}

class ChunkReader {
public:
    ChunkReader(const WString& path, int flags) : path(path), flags(flags) {}

    void Read(const Chunk& chunk, const Parent& parent) {
        const MemReader in(chunk.data);
        switch (chunk.id) {
        case CHUNK_FILE: ReadVersion(in); break;
        case CHUNK_NODE:
        case CHUNK_MESH: return ReadNode(chunk, parent);
        case CHUNK_BONE: return ReadBone(chunk, parent);
        case CHUNK_SURFACE: return ReadSurface(chunk, Require(parent.model));
        case CHUNK_VERTEX_ARRAY: ReadVertexArray(in, Require(parent.surface)); break;
        case CHUNK_INDEX_ARRAY: Require(parent.surface).indices = ReadIndexArray(in); break;
        case CHUNK_PROPERTIES: ReadProperties(in, parent); break;
        case CHUNK_ANIMATION_KEYS: ReadAnimationKeys(in, Require(parent.bone)); break;
        default: Print("Unknown chunk in model file.");
        }
        ReadChildren(chunk, {});
    }

    std::shared_ptr<Model> root;
    bool occlusionCulling = false;
    Omissions omissions;

private:
    void ReadChildren(const Chunk& chunk, const Parent& parent) {
        for (const Chunk& child : chunk.children) Read(child, parent);
    }

    void ReadVersion(MemReader in) {
        version = in.Read<int32_t>();
        if (version < FIRST_VERSION || version > VERSION_WITH_ANIMATION_NAMES) throw FormatError("unknown version");
    }

    void ReadNode(const Chunk& chunk, const Parent& parent) {
        const auto model = CreateModel();
        if (!root) root = model;
        const Mat4 matrix = MemReader(chunk.data).Read<Mat4>();
        model->SetColor(1 - matrix.i.w, 1 - matrix.j.w, 1 - matrix.k.w, matrix.t.w);
        model->SetMatrix(matrix, false);

        // Children end up in the reverse of the file's order, which saved scenes count on.
        const size_t firstKid = waitingKids.size();
        ReadChildren(chunk, {.model = model});
        for (; waitingKids.size() > firstKid; waitingKids.pop_back()) waitingKids.back()->SetParent(model, false);
        if (parent.model) waitingKids.push_back(model);
        if (model->skeleton) model->skeleton->CaptureBindPose();
    }

    void ReadBone(const Chunk& chunk, const Parent& parent) {
        MemReader in(chunk.data);
        const auto matrix = in.Read<Mat4>();
        const auto id = in.Read<int32_t>();
        if (id < 0 || id >= MAX_SKELETON_BONES) throw FormatError("bone id out of range");

        if (!parent.bone) Require(parent.model).SetSkeleton(CreateSkeleton());
        const auto skeleton = parent.bone ? parent.bone->GetSkeleton() : parent.model->skeleton;
        const auto bone = skeleton->AddBone(parent.bone, id);
        bone->InitPose({matrix.GetPosition(), matrix.GetScale().x, matrix.GetQuaternion()});
        ReadChildren(chunk, {.bone = bone});
    }

    void ReadSurface(const Chunk& chunk, Model& model) {
        if (flags & LOAD_SKIP_MESHES) return;
        Surface surface;
        ReadChildren(chunk, {.surface = &surface});
        if (surface.hasInfinities) omissions.try_emplace(INFINITE_POSITIONS);
        occlusionCulling |= surface.indices.size() > MAX_INDICES_WITHOUT_OCCLUSION;
        surface.indices.resize(surface.indices.size() / MESH_TRIANGLES * MESH_TRIANGLES);

        const auto mesh = CreateMesh(MESH_TRIANGLES, std::move(surface.vertices), std::move(surface.indices));
        if (!mesh) throw FormatError("vertex index out of range");
        mesh->SetMaterial(surface.material);
        mesh->SetSkinned(surface.skinned);
        mesh->UpdateTangents();
        model.AddMesh(mesh);
    }

    void ReadProperties(MemReader in, const Parent& parent) const {
        for (auto pairs = in.Read<int32_t>(); pairs > 0; --pairs) {
            const std::string key = ReadPropertyText(in), value = ReadPropertyText(in);
            if (key == "name" && parent.model) parent.model->name = value;
            if (key == "name" && parent.bone) parent.bone->name = value;
            if (key != "material" || !parent.surface || value.empty()) continue;
            const WString file = PathBeside(path, value);
            if (const auto material = CanReadFile(file) ? LoadMaterial(file, flags) : nullptr)
                parent.surface->material = material;
        }
    }

    void ReadAnimationKeys(MemReader in, Bone& bone) {
        occlusionCulling = true;
        const auto count = in.Read<int32_t>();
        if (count < 1) return;
        auto track = std::make_shared<Sequence>();
        for (const Mat4& key : in.Array<Mat4>(count))
            track->keyframes.push_back({key.GetPosition(), bone.GetScale(), key.GetQuaternion()});
        track->duration = count * SECONDS_PER_KEY;
        if (version >= VERSION_WITH_ANIMATION_NAMES) track->name = in.ReadString(in.GetRemaining());
        bone.InitAnimation(std::move(track));
    }

    const WString path;
    const int flags;
    int version = 0;
    std::vector<std::shared_ptr<Model>> waitingKids; // finished nodes whose parent is still being read
};

} // namespace

bool ModelBase::ReadChunk(const Chunk& file, const WString& filePath, int flags) {
    ChunkReader reader(filePath, flags);
    reader.Read(file, {});
    if (!reader.root) return false;
    SetRoot(reader.root);
    occlusionCulling = reader.occlusionCulling;
    ReportOmissions(reader.omissions, *this, flags);
    return true;
}

} // namespace BrelkEngine
