#pragma once

#include "Classes/Core/Json.h"
#include "Classes/Files/FileTimes.h"
#include "Classes/Images/TextureFormat.h"
#include "Classes/Loaders/GLTFAccessor.h"
#include "Classes/Loaders/LoaderSupport.h"
#include "Classes/Math/Mat4.h"
#include "Classes/Models/Vertex.h"
#include "PluginSDK/MemReader.h"

#include <map>
#include <memory>
#include <optional>
#include <set>

namespace BrelkEngine {
class Buffer;
class Stream;
} // namespace BrelkEngine

// The records of a glTF file. They refer to each other by index, with -1 for none; follow an index with GLTFAt().

namespace BrelkEngine::Core {

/// The engine's space is glTF's mirrored in x.
constexpr Vec3 FromGLTF(const Vec3& v) {
    return {-v.x, v.y, v.z};
}
constexpr Quat RotationFromGLTF(const Vec4& q) {
    return {-q.x, q.y, q.z, q.w};
}
/// Takes sixteen numbers in the order of the file.
Mat4 MatrixFromGLTF(std::span<const float> m);

struct GLTFBuffer {
    std::string uri;            ///< Empty for the binary chunk of a GLB.
    bool isPlaceholder = false; ///< For data that only another extension can unpack.
};

struct GLTFBufferView {
    int buffer = -1;
    uint64_t byteOffset = 0;
    uint64_t byteLength = 0;
    uint32_t byteStride = 0; ///< 0 when the elements are tightly packed.
};

struct GLTFImage {
    std::string uri;
    std::string mimeType;
    int bufferView = -1;
};

struct GLTFTexture {
    std::string name;
    int source = -1;
    std::shared_ptr<Json> extras; ///< Without the engine's own member.
    std::vector<int> numbers;     ///< See ModelBase::GetEmbeddedTextures().

    // From its sampler
    TextureFlags clamp = TEXTURE_DEFAULT;
    bool isMirrored = false;
    bool isUnfiltered = false;
};

struct GLTFTextureInfo {
    int index = -1;
    Vec2 scale{1, 1};
    Vec2 offset;
};

/// With the specular-glossiness extension, its diffuse and specular-glossiness values take the place of the base
/// colour and metallic-roughness ones.
struct GLTFMaterial {
    std::string name;
    std::string alphaMode = "OPAQUE";
    Vec4 color{1, 1, 1, 1}; ///< As Material::SetColor() takes it.
    Vec3 emission;
    Vec3 specular{1, 1, 1};
    float metalness = 1;
    float roughness = 1;
    float glossiness = 1;
    Vec2 displacement{0.1f, 0}; ///< Strength and offset.
    std::string shaderFamily;   ///< One of the engine's own, as "PBR"; empty when the file names none.
    GLTFTextureInfo baseColorTexture, metallicRoughnessTexture, normalTexture, emissiveTexture, occlusionTexture,
        displacementTexture;
    bool specularGlossiness = false;
    bool unlit = false;
    bool doubleSided = false;
    std::shared_ptr<Json> extras;   ///< Without the engine's own member.
    std::shared_ptr<Json> settings; ///< That member: what glTF has no place for, as in a material file.
};

enum GLTFMode : int { GLTF_TRIANGLES = 4, GLTF_TRIANGLE_STRIP = 5, GLTF_TRIANGLE_FAN = 6 };

struct GLTFPrimitive {
    std::map<std::string, int> attributes;
    int indices = -1;
    int material = -1;
    GLTFMode mode = GLTF_TRIANGLES; ///< Less for points and lines, which are not loaded.
    bool quads = false;
    std::shared_ptr<Json> settings; ///< The engine's own, or null.
};

struct GLTFMesh {
    std::string name;
    std::vector<GLTFPrimitive> primitives;
};

/// The transform is local and in the engine's space, whichever way the file states it.
struct GLTFNode {
    std::string name;
    int mesh = -1;
    int skin = -1;
    std::vector<int> children;
    Vec3 position;
    Quat rotation;
    Vec3 scale{1, 1, 1};
    std::shared_ptr<Json> extras;
};

struct GLTFScene {
    std::vector<int> nodes;
};

struct GLTFSkin {
    int inverseBindMatrices = -1;
    std::vector<int> joints; ///< Nodes.
};

/// A channel together with its sampler.
struct GLTFChannel {
    int node = -1;
    std::string path;
    std::string interpolation; ///< "LINEAR", "STEP" or "CUBICSPLINE"
    int input = -1;
    int output = -1;
};

struct GLTFAnimation {
    std::string name;
    std::vector<GLTFChannel> channels;
};

/// A node in its place in the scene. A node that is listed twice has two places.
struct GLTFPlacement {
    int node = -1;
    int parent = -1; ///< An earlier placement.
    int depth = 0;
    Mat4 matrix; ///< Global, in the engine's space.
};

/// A primitive in the engine's space and winding. Every index is below the vertex count.
struct GLTFGeometry {
    int polygonPoints = 3;
    std::vector<Vertex> vertices; ///< Bone weights are whole numbers up to 255.
    std::vector<uint32_t> indices;
    std::vector<std::array<uint32_t, 4>> joints; ///< Positions in a skin's joints, per vertex; empty without weights.
    bool hasNormals = false;
    bool hasTexCoords = false;
};

/// Throws FormatError when there is no such record.
template <class T>
const T& GLTFAt(const std::vector<T>& records, int index) {
    if (static_cast<size_t>(index) >= records.size()) throw FormatError("reference to a missing element");
    return records[index];
}

/// A parsed glTF 2.0 or GLB file. It makes no engine objects, so any one thread may use it. All its operations throw
/// FormatError for a damaged file.
class GLTFDocument {
public:
    /// Reads the rest of the stream. Nothing when that is not glTF 2.0.
    static std::optional<GLTFDocument> Read(Stream& stream);

    /// The nodes of the default scene, depth first; empty when there is no such scene.
    std::vector<GLTFPlacement> PlaceNodes() const;

    /// A buffer's file is read, or its data URI decoded, on first use. An accessor without a buffer view, or of an
    /// unknown type, has no elements.
    GLTFElements GetElements(int accessor);
    std::span<const uint8_t> GetViewBytes(int bufferView);

    GLTFGeometry ReadGeometry(const GLTFPrimitive& primitive);

    /// One for each joint, in the engine's space; identities where the file has none or unusable ones.
    std::vector<Mat4> ReadInverseBindMatrices(const GLTFSkin& skin);

    /// Of the file itself; empty when it did not come from one.
    const WString& GetPath() const { return path; }

    /// The file that an image names; empty for an embedded image.
    WString GetImagePath(const GLTFImage& image) const;

    /// The buffer files that were read so far, or looked for in vain.
    const FileTimes& GetBufferFiles() const { return bufferFiles; }

    /// The bytes of an embedded image file, valid as long as the document; null when it is of no known kind.
    std::shared_ptr<Stream> OpenEmbeddedImage(const GLTFImage& image);

    /// Call before allocating memory for its contents. Records can share data, so a small file could ask for any
    /// amount; this throws once the sum is out of all proportion to the bytes that were read.
    void Claim(uint64_t bytes);

    std::vector<GLTFBuffer> buffers;
    std::vector<GLTFBufferView> bufferViews;
    std::vector<GLTFAccessor> accessors;
    std::vector<GLTFImage> images;
    std::vector<GLTFTexture> textures;
    std::vector<GLTFMaterial> materials;
    std::vector<GLTFMesh> meshes;
    std::vector<GLTFNode> nodes;
    std::vector<GLTFScene> scenes;
    std::vector<GLTFSkin> skins;
    std::vector<GLTFAnimation> animations;
    int defaultScene = 0;

    /// Notes something that the file has and loading leaves out.
    void Omit(const std::string& what) { omissions.try_emplace(what); }
    Omissions omissions;

    /// The same for what is of no use to the engine, so that only a save needs to speak of it.
    std::set<String> quietOmissions;
    std::string copyright;  ///< The author's notice, or empty.
    int textureNumbers = 0; ///< How many numbers the engine has given to textures, some of which may have gone.

private:
    void ReadRecords(const Json& root);
    void NoteExtensions(const Json& root);
    void NoteCustomProperties(const Json& root);
    WString FindFileOf(const std::string& uri) const;
    std::span<const uint8_t> GetBufferBytes(int buffer);

    WString path;
    std::shared_ptr<Buffer> file;
    std::span<const uint8_t> binaryChunk;
    std::map<int, std::shared_ptr<Buffer>> openedBuffers;
    FileTimes bufferFiles;
    uint64_t bytesRead = 0;
    uint64_t bytesClaimed = 0;
};

} // namespace BrelkEngine::Core
